#pragma once

#include <optional>
#include <string>
#include <vector>

#include "platform/base/clock.h"
#include "platform/base/file.h"

// What files are known by again: whoever finds something else there knows that somebody has been at work.

/// What shows that somebody has written to a file.
struct FileState {
    LONGLONG size = -1;  ///< of one that can't be read
    WriteTime written;
    bool operator==(const FileState&) const = default;

    static FileState Of(HANDLE file);
    static FileState At(const std::string& path);
};

struct FileStamp {
    std::string name;
    FileIdentity identity;
    FileState state;
    bool operator==(const FileStamp&) const = default;
};
/// Files alone. The folder ends with a backslash.
std::vector<FileStamp> FilesLike(const std::string& folder, const std::string& pattern);
std::optional<FileStamp> FileAt(const std::string& folder, const std::string& name);
bool Exists(const std::string& path);  ///< also a folder
/// The superuser may open a protected file, but not replace it.
bool IsWritable(const std::string& path);
