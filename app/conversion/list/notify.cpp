#include "app/conversion/list/notify.h"

#include "app/conversion/batch.h"
#include "app/conversion/job/engine.h"
#include "app/conversion/list/queue.h"
#include "app/conversion/list/refresh_file.h"
#include "app/preferences.h"
#include "kernel/runtime/results.h"

namespace {

void SetStatus(ConversionItem& item, ItemStatus status, int percentage = 0, HRESULT error = S_OK) {
    item.status = status;
    item.percentage = percentage;
    Item_UpdateStatusText(item, error);
    NoteChange(CHANGE_ROWS);
}

/// The first report of a waiting file: it is being converted. One that is only previewed goes on waiting.
void LeaveQueue(ConversionItem& item) {
    if (item.IsWaiting() && !(item.record->flags & MEDIAFILE_PREVIEWED)) Queue_TakeStarted(item);
}

void OnProgress(ConversionItem& item, ItemStatus status, int percentage) {
    LeaveQueue(item);
    SetStatus(item, status, percentage);
    Batch_OnProgress(percentage);
    NoteChange(CHANGE_DISK);  // long films take its space for hours
}

void OnComplete(ConversionItem& item) {
    LeaveQueue(item);
    SetStatus(item, ItemStatus::Complete);
    Batch_OnFileConverted();
    MediaFileRecord* const record = item.record;
    if (preferences.removesConverted && record && !(record->flags & MEDIAFILE_PREVIEWED)) Queue_RemoveRecords({record});
    NoteChange(CHANGE_DISK);
}

void OnError(ConversionItem& item, HRESULT error, const std::string& missingFile) {
    LeaveQueue(item);
    SetStatus(item, ItemStatus::Error, 0, error);
    // The column may have room for the name alone.
    if (!missingFile.empty()) item.statusText = missingFile + " is missing. " + item.statusText;
    if (item.record) MediaPool_RefreshRecord(*item.record);
    NoteChange(CHANGE_DISK);
}

void OnNotice(WORD code, const EngineNotifyRecord& notice) {
    ConversionItem* const item = MediaPool_FindItemByCookie(notice.cookie);
    if (code == ENGINE_OUTPUTPATH) MediaPool_RefreshFile(notice.text);
    if (!item) return;
    switch (code) {
        case ENGINE_ERROR:
            OnError(*item, notice.result, notice.text);
            break;
        case ENGINE_OUTPUTPATH:
            item->outputPath = notice.text;
            item->convertedState = notice.source;
            // When it was added it may still have been copied, or its disk has been away since.
            if (item->record) MediaPool_RefreshRecord(*item->record);
            break;
        case ENGINE_STATUSTEXT:
            item->progressText = notice.text;
            break;
        default:
            break;
    }
}

}  // namespace

LRESULT MediaPool_OnEngineNotify(WPARAM wParam, LPARAM lParam) {
    const WORD code = LOWORD(wParam);
    if (code == ENGINE_BATCHDONE) {
        Batch_OnFinished();
        return 0;
    }
    if (code == ENGINE_ERROR || code == ENGINE_OUTPUTPATH || code == ENGINE_STATUSTEXT) {
        const std::unique_ptr<const EngineNotifyRecord> notice(reinterpret_cast<const EngineNotifyRecord*>(lParam));
        OnNotice(code, *notice);
        return 0;
    }
    // The row may have left the list meanwhile.
    ConversionItem* const item = MediaPool_FindItemByCookie(static_cast<DWORD>(lParam));
    if (!item) return 0;
    switch (code) {
        case ENGINE_QUEUED:
            // A short job may have ended before its place is told.
            if (Engine_IsWaiting(program.engine, item->cookie)) SetStatus(*item, ItemStatus::Pending);
            break;
        case ENGINE_SCANNING:
            OnProgress(*item, ItemStatus::Scanning, HIWORD(wParam));
            break;
        case ENGINE_PROGRESS:
            OnProgress(*item, ItemStatus::Converting, HIWORD(wParam));
            break;
        case ENGINE_COMPLETE:
            OnComplete(*item);
            break;
        case ENGINE_CANCELLED:
            SetStatus(*item, ItemStatus::None);
            Queue_Requeue(item->cookie);
            break;
        case ENGINE_REMOVED:
            SetStatus(*item, ItemStatus::None);
            break;
        default:
            break;
    }
    return 0;
}
