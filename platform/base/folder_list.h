#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Internal to the layer: the names in a folder, as they lie on the disk and as the program sees them.

struct FolderEntry {
    std::string name;   ///< the bytes on the disk
    std::string shown;  ///< the name in C:\... paths
};

/// A name on the disk may hold what a path can't. Such characters have full-width forms or symbols, and bytes
/// that aren't UTF-8 are read as Windows-1252.
std::string ShownName(std::string_view name);

/// Everything in the folder but "." and "..", sorted without case. An entry whose shown form another one already
/// has is left out, so that nobody reaches the wrong file by it. Nothing, with errno set, when it can't be read.
std::optional<std::vector<FolderEntry>> ListFolder(const std::string& nativeFolder);

/// "*" stands for any text, "?" for one character, and "*.*" for every name, also one without a dot.
bool FitsPattern(std::string_view shown, std::string_view foldedPattern);

enum class NameMatch { Exact, WithoutCase };
/// For a name that isn't on the disk as it is written: the entry that is shown so, else the first that differs in
/// case.
std::optional<std::string> FindName(const std::string& nativeFolder, std::string_view shown, NameMatch match);
