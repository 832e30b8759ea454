#pragma once

#include <memory>
#include <string>

/// A folder that somebody may rename or move while we use it.
class FollowedFolder {
public:
    FollowedFolder() = default;
    explicit FollowedFolder(const std::string& path);  ///< ends with a backslash, as all answers do

    /// As it was given, while that leads there; else where the folder is now. One in the trash counts as deleted. Empty
    /// for a disk that was removed and has left the folder in which it was mounted: that one is on another disk.
    std::string Path() const;
    /// Leads there whatever it is called. Only in this process, and while this object lives.
    std::string LastingPath() const;
    /// False when what was made or removed there didn't reach the disk: one that was pulled may still take both.
    bool Flush() const;

private:
    std::string path_;
    std::shared_ptr<const class Descriptor> folder_;
};
