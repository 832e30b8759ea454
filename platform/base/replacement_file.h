#pragma once

#include <string>

#include "platform/base/file.h"

/// A new version of a file, written beside the old one, which stays whole until Commit puts the new one in its place.
/// Without a Commit that succeeds nothing is left behind. The last error says why something failed.
class ReplacementFile {
public:
    explicit ReplacementFile(const std::string& path);
    ~ReplacementFile();
    ReplacementFile(const ReplacementFile&) = delete;
    ReplacementFile& operator=(const ReplacementFile&) = delete;

    /// False when the place can't be written: the folder or the old file is protected, or somebody is writing it.
    explicit operator bool() const { return bool(file_); }
    HANDLE get() const { return file_.get(); }  ///< for reading and writing
    bool Commit();

private:
    std::string target_, fresh_;  // native paths
    UniqueFile file_;
};
