#include "app/conversion/list/refresh_file.h"

#include <mutex>

#include "app/background.h"
#include "app/conversion/list/item_details.h"
#include "app/conversion/list/media_cache.h"

namespace {

class RefreshOperation final : public BgOp {
public:
    explicit RefreshOperation(const MediaFileRecord& record) {
        flags = BGOP_COUNTED | BGOP_UNASKED;
        path = known_.path = record.path;
        known_.lastWrite = record.lastWrite;
        known_.isOffline = record.isOffline;
    }

    HRESULT Run(int phase) override {
        if (phase == 0) {
            if (MediaFile_CheckFileTime(known_) == 1 && !known_.isOffline) return S_OK;
            MediaFile_Create(path, 0, 0, &record_);
            record_->details = Item_Describe(*record_);  // also of a file that is gone
            return S_OK;
        }
        if (!record_) return S_OK;
        std::lock_guard guard(ListLock());
        if (SUCCEEDED(MediaCache_RefreshFile(std::move(record_)))) NoteChange(CHANGE_FILES);
        return S_OK;
    }

private:
    MediaFileRecord known_;
    std::unique_ptr<MediaFileRecord> record_;
};

}  // namespace

void MediaPool_RefreshFile(const std::string& path) {
    if (const MediaFileRecord* const record = MediaCache_Find(MediaCache_Spelling(path)))
        MediaPool_RefreshRecord(*record);
}

void MediaPool_RefreshRecord(const MediaFileRecord& record) { BgOp_Enqueue(new RefreshOperation(record)); }
