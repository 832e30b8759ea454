#include "app/conversion/list/media_cache.h"

#include <algorithm>
#include <mutex>

#include "app/conversion/list/item_details.h"
#include "kernel/runtime/results.h"
#include "platform/base/file.h"
#include "platform/base/text.h"

Lock& ListLock() {
    static Lock lock;
    return lock;
}

bool PathOrder::operator()(const std::string& a, const std::string& b) const {
    const int order = lstrcmpi(a.c_str(), b.c_str());
    return order ? order < 0 : lstrcmp(a.c_str(), b.c_str()) < 0;
}

MediaCache& MediaCache_Get() {
    static MediaCache cache;
    return cache;
}

void MediaCache_Destroy() { MediaCache_Get().clear(); }

std::string MediaCache_Spelling(const std::string& path) {
    const std::string native = ToNativePath(path);
    return native.empty() ? path : FromNativePath(native);
}

namespace {

MediaCacheEntry* Find(const std::string& path) {
    MediaCache& cache = MediaCache_Get();
    const auto found = cache.find(path);
    return found == cache.end() ? nullptr : &found->second;
}

}  // namespace

HRESULT MediaCache_AddFile(std::unique_ptr<MediaFileRecord> record, MediaFileRecord** added) {
    const std::string path = record->path;
    const auto [entry, isNew] = MediaCache_Get().try_emplace(path);
    *added = nullptr;
    if (!isNew) return E_ACCESSDENIED;
    *added = record.get();
    entry->second.record = std::move(record);
    return S_OK;
}

HRESULT MediaCache_RefreshFile(std::unique_ptr<MediaFileRecord> record) {
    MediaFileRecord* const old = MediaCache_Find(record->path);
    if (!old) return QV_E_NOTFOUND;
    record->id = old->id;
    record->order = old->order;
    record->rangeStart = old->rangeStart;
    record->rangeLength = old->rangeLength;
    record->flags |= old->flags & MEDIAFILE_PREVIEWED;
    *old = std::move(*record);
    return S_OK;
}

MediaFileRecord* MediaCache_Find(const std::string& path) {
    const MediaCacheEntry* entry = Find(path);
    return entry ? entry->record.get() : nullptr;
}

bool MediaCache_HoldsFile(const std::string& path, LONGLONG size) {
    // On a network the disk takes seconds for a thousand songs, so it's asked only about those that can be the file.
    const auto canBe = [&](const std::string& name, const MediaFileRecord* record) {
        return !record || !record->details || record->details->size == size || EqualNoCase(name, path);
    };
    FileIdentity wanted;
    if (!GetFileIdentity(path.c_str(), &wanted)) return false;
    std::vector<std::string> names;
    {
        std::lock_guard guard(ListLock());  // for no longer: the window would wait for sleeping disks
        for (const auto& [name, entry] : MediaCache_Get())
            if (canBe(name, entry.record.get())) names.push_back(name);
    }
    return std::any_of(names.begin(), names.end(), [&](const std::string& name) {
        FileIdentity own;
        return GetFileIdentity(name.c_str(), &own) && own == wanted;
    });
}

LONG MediaCache_AddRef(const std::string& path) {
    MediaCacheEntry* entry = Find(path);
    if (!entry) return -1;
    entry->record->flags |= MEDIAFILE_CHANGED;
    return ++entry->useCount;
}

LONG MediaCache_GetUseCount(const std::string& path) {
    const MediaCacheEntry* entry = Find(path);
    return entry ? entry->useCount : -1;
}

HRESULT MediaCache_Release(const std::string& path, bool remove, LONG* count) {
    MediaCacheEntry* entry = Find(path);
    if (!entry) return QV_E_NOTFOUND;
    entry->record->flags |= MEDIAFILE_CHANGED;
    const LONG left = --entry->useCount;
    if (count) *count = left;
    if (left > 0) return S_OK;
    if (remove) return MediaCache_Remove(path);
    MediaFile_Close(*entry->record);
    return S_OK;
}

HRESULT MediaCache_Remove(const std::string& path) {
    // The path may be the record's own.
    const std::string key = path;
    return MediaCache_Get().erase(key) ? S_OK : QV_E_NOTFOUND;
}

HRESULT MediaCache_CloseFile(const std::string& path) {
    MediaFileRecord* const record = MediaCache_Find(path);
    if (!record) return QV_E_NOTFOUND;
    MediaFile_Close(*record);
    return S_OK;
}
