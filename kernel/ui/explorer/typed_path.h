#pragma once

#include <string>
#include <string_view>
#include <vector>

// Tree paths, and what users type in their place.

/// A component that begins with a star runs to the next one, and may hold backslashes.
std::vector<std::string> SplitTreePath(std::string_view path);
/// Without the last component; empty when there is only one.
std::string ParentTreePath(std::string_view path);
/// Above is nothing for an empty path.
std::string JoinTreePath(const std::string& above, std::string_view below);

/// Where typed paths begin, in the tree of files.
struct TypedRoots {
    std::string desktop;
    std::string computer;
    std::string network;
};

struct TypedTarget {
    std::string path;    ///< the tree path to go to; empty: look at the tree anew
    std::string server;  ///< of a network path, which may lie elsewhere
    std::string share;   ///< what follows the two backslashes
};
/// "C:", "Music\", "..", "..\Music", "\", "\\server\share": seen from the folder that is shown.
TypedTarget ReadTypedPath(std::string_view text, std::string_view current, const TypedRoots& roots);

struct TypedPatterns {
    std::string folder;
    std::vector<std::string> patterns;  ///< in lower case
};
/// "/home/anna/*.wav;*.MP3" is a folder with two patterns.
TypedPatterns SplitPatterns(std::string_view text);
