#pragma once

#include <atomic>
#include <string>

#include "platform/base/sync.h"

// Internal to the shell side: copying and moving whole folders, on any thread. All paths are native.

class CopyTask {
public:
    /// Into a folder, under a free name.
    bool Copy(const std::string& from, const std::string& folder);
    /// Within a volume it only changes its place; else the source goes when the copy is whole.
    bool Move(const std::string& from, const std::string& folder);

    void Cancel() { isCancelled_ = true; }
    bool IsCancelled() const { return isCancelled_; }
    std::string Current();  ///< the file at hand

private:
    bool CopyEntry(const std::string& from, const std::string& to);
    bool CopyBytes(const std::string& from, const std::string& to);
    void SetCurrent(const std::string& name);

    std::atomic<bool> isCancelled_ = false;
    Lock lock_;
    std::string current_;
};

/// "song.wav", "song (2).wav" and so on: the first that isn't there.
std::string FreeName(const std::string& folder, const std::string& name);
