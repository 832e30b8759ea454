#pragma once

#include <dirent.h>

#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Internal to the layer: the names in a folder, as they lie on the disk and as the program sees them.

struct FolderEntry {
    std::string name;  ///< the bytes on the disk
    std::string held;  ///< the name in C:\... paths
    /// As the folder tells it. Not every one does, and a link may lead to anything.
    unsigned char type = DT_UNKNOWN;
};

/// Everything in the folder but "." and "..", sorted without case. Nothing, with errno set, when it can't be read.
std::optional<std::vector<FolderEntry>> ListFolder(const std::string& nativeFolder);

/// Asks the disk of the entry itself only where its folder doesn't tell.
bool IsFolderEntry(const std::string& native, unsigned char type);

/// "*" stands for any text, "?" for one character, and "*.*" for every name, also one without a dot.
bool FitsPattern(std::string_view held, std::string_view foldedPattern);

/// For a name that isn't on the disk as it is written: the entry that had this form in paths of earlier versions, else
/// the first that differs in case.
std::optional<std::string> FindName(const std::string& nativeFolder, std::string_view held);
