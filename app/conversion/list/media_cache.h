#pragma once

#include <map>

#include "app/conversion/list/media_file.h"
#include "platform/base/sync.h"

// Every media file that the program knows, by its path. The window's thread alone changes it, and holds the list lock
// while it does; other threads read it under that lock. The calls are kept whole for whoever uses a file, though the
// list needs only some of them.

/// Held while the cache, the rows of the list or the numbers of the queue change. Taken before the engine's job lock.
Lock& ListLock();

/// Linguistic order without case; files that differ only in case are two files.
struct PathOrder {
    bool operator()(const std::string& a, const std::string& b) const;
};

struct MediaCacheEntry {
    std::unique_ptr<MediaFileRecord> record;
    LONG useCount = 0;
};
using MediaCache = std::map<std::string, MediaCacheEntry, PathOrder>;

MediaCache& MediaCache_Get();
void MediaCache_Destroy();
/// The path as its folder spells it. On a desktop that ignores case, both would name one file.
std::string MediaCache_Spelling(const std::string& path);

/// Enters a file that has been scanned; E_ACCESSDENIED when its path is there already.
HRESULT MediaCache_AddFile(std::unique_ptr<MediaFileRecord> record, MediaFileRecord** added);
/// What is new about a file takes the place of the old; its row keeps its number and range.
HRESULT MediaCache_RefreshFile(std::unique_ptr<MediaFileRecord> record);
MediaFileRecord* MediaCache_Find(const std::string& path);
/// Whether the path leads to one of the files, under whatever name. `size` is what the file there has. For any thread.
bool MediaCache_HoldsFile(const std::string& path, LONGLONG size);
// The count that there is then, or -1 when the path isn't there.
LONG MediaCache_AddRef(const std::string& path);
LONG MediaCache_GetUseCount(const std::string& path);
/// At 0 the record goes with `remove`, else its file is closed.
HRESULT MediaCache_Release(const std::string& path, bool remove, LONG* count = nullptr);
HRESULT MediaCache_Remove(const std::string& path);
/// For whoever deletes or replaces it: its record stays.
HRESULT MediaCache_CloseFile(const std::string& path);

// The same for whoever has the record.
inline LONG MediaCache_AddRefRecord(const MediaFileRecord& record) { return MediaCache_AddRef(record.path); }
inline LONG MediaCache_GetRecordUseCount(const MediaFileRecord& record) { return MediaCache_GetUseCount(record.path); }
inline HRESULT MediaCache_ReleaseRecord(const MediaFileRecord& record, bool remove, LONG* count = nullptr) {
    return MediaCache_Release(record.path, remove, count);
}
inline HRESULT MediaCache_RemoveRecord(const MediaFileRecord& record) { return MediaCache_Remove(record.path); }
