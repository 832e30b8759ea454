#pragma once

#include <filesystem>
#include <memory>
#include <string>
#include <vector>

#include "platform/base/types.h"

// Internal to the shell side: disks that may be slow, or fall silent for ever, don't hold up the dialogs.

/// False when the disk of a path says nothing for a while, not even that there is no such file.
bool DiskAnswers(const std::string& path);

struct FolderItem {
    std::string name;   ///< in C:\... paths
    std::string shown;  ///< as people know it
    bool isFolder;

    bool operator==(const FolderItem&) const = default;
    /// Folders come first, each kind in the user's order.
    bool IsBefore(const FolderItem& other) const;
};

/// What a thread of its own finds in a folder.
class FolderReading {
public:
    using Time = std::filesystem::file_time_type;

    /// All folders, and the files that fit one of the patterns. Nothing when the folder hasn't changed since the known
    /// time.
    static FolderReading Start(const std::string& folder, const std::vector<std::string>& patterns, Time known);
    /// However slow a disk is, all its files are found; only one that falls silent is given up.
    static FolderReading Finish(const std::string& folder, const std::vector<std::string>& patterns);

    bool IsOver() const;
    bool IsNews() const;  ///< once it is over
    std::vector<FolderItem> Items() const;
    /// When the folder last changed; unknown as long as it may go on.
    Time Changed() const;
    const std::vector<std::string>& UserPlaces() const;  ///< once it is over

private:
    struct Findings;

    std::shared_ptr<Findings> found_;
    HANDLE thread_ = nullptr;  ///< only until other slow work begins
};
