#include "platform/shell/folder_reading.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <mutex>

#include "platform/base/file.h"
#include "platform/base/folder_list.h"
#include "platform/base/slow_work.h"
#include "platform/base/sync.h"
#include "platform/base/text.h"

struct FolderReading::Findings {
    Lock lock;
    std::vector<FolderItem> items;
    std::vector<std::string> userPlaces;
    std::atomic<Time> changed{Time{}};
    std::atomic<std::size_t> asked = 0;
    bool isNews = false;
    std::atomic<bool> isOver = false;
};

bool DiskAnswers(const std::string& path) {
    const auto ask = [path] { return GetFileAttributes(path.c_str()) != INVALID_FILE_ATTRIBUTES; };
    return AskSlowDisk(LongestDiskAnswer, ask).has_value();
}

bool FolderItem::IsBefore(const FolderItem& other) const {
    return isFolder != other.isFolder ? isFolder : lstrcmpi(shown.c_str(), other.shown.c_str()) < 0;
}

FolderReading FolderReading::Start(const std::string& folder, const std::vector<std::string>& patterns, Time known) {
    FolderReading reading;
    reading.found_ = std::make_shared<Findings>();
    reading.thread_ = StartSlowWork([found = reading.found_, known, folder, patterns] {
        const std::string native = ToNativePath(folder);
        std::error_code failure;
        const Time changed = std::filesystem::last_write_time(native, failure);
        std::vector<FolderEntry> all;
        found->isNews = changed != known;
        if (found->isNews) all = ListFolder(native).value_or(std::vector<FolderEntry>());
        // Memory cards count in steps of two seconds.
        if (changed < Time::clock::now() - std::chrono::seconds(3)) found->changed = changed;
        // Where a link leads to a disk that falls silent, all else is there.
        std::ranges::stable_partition(all, [](const FolderEntry& entry) { return entry.type != DT_LNK; });
        for (const FolderEntry& entry : all) {
            if (entry.name.starts_with('.')) continue;
            const bool isFolder = IsFolderEntry(native + '/' + entry.name, entry.type);
            ++found->asked;
            const std::string shown = ReadablePath(entry.held);
            const auto fits = [&](const std::string& pattern) { return FitsPattern(shown, pattern); };
            if (!isFolder && std::ranges::none_of(patterns, fits)) continue;
            const std::lock_guard guard(found->lock);
            found->items.push_back({entry.held, shown, isFolder});
        }
        found->userPlaces = ::UserPlaces();
        found->isOver = true;
    });
    return reading;
}

FolderReading FolderReading::Finish(const std::string& folder, const std::vector<std::string>& patterns) {
    const FolderReading reading = Start(folder, patterns, {});
    const std::atomic<std::size_t>& asked = reading.found_->asked;
    std::size_t before = 0;
    while (WaitForSingleObject(reading.thread_, LongestDiskAnswer) == WAIT_TIMEOUT && asked != before) before = asked;
    return reading;
}

bool FolderReading::IsOver() const { return found_->isOver; }

bool FolderReading::IsNews() const { return found_->isNews; }

std::vector<FolderItem> FolderReading::Items() const {
    const std::lock_guard guard(found_->lock);
    std::vector<FolderItem> items = found_->items;
    std::ranges::sort(items, &FolderItem::IsBefore);
    return items;
}

FolderReading::Time FolderReading::Changed() const { return found_->changed; }

const std::vector<std::string>& FolderReading::UserPlaces() const { return found_->userPlaces; }
