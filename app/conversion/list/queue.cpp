#include "app/conversion/list/queue.h"

#include <algorithm>
#include <unordered_map>

#include "app/conversion/batch.h"
#include "app/conversion/job/engine.h"
#include "app/conversion/script/script_document.h"
#include "kernel/runtime/results.h"

namespace {

LONG nextOrder = 1;
LONG doneCount = 0;

void LeaveQueue(MediaFileRecord& record) {
    nextOrder = std::max(nextOrder - 1, 1);
    record.order = 0;
}

/// Under the list lock: everything behind moves up.
void CloseGaps(std::vector<LONG> orders) {
    std::ranges::sort(orders);
    for (const auto& item : MediaPool_Items())
        if (item->IsWaiting())
            item->record->order -=
                static_cast<LONG>(std::ranges::lower_bound(orders, item->record->order) - orders.begin());
}

void Reset(ConversionItem& item) {
    if (!item.record || item.IsWaiting() || item.IsRunning()) return;
    doneCount = std::max(doneCount - 1, 0);
    item.outputPath.clear();
    item.status = ItemStatus::None;
    Item_UpdateStatusText(item);
    Queue_Join(*item.record);
}

/// Only jobs that the engine has already need to know of their new place.
void SetOrder(ConversionItem& item, LONG order) {
    if (item.record->order == order) return;
    item.record->order = order;
    auto position = static_cast<WORD>(order);
    if (item.status == ItemStatus::Pending && program.engine) Engine_MoveJob(program.engine, item.cookie, &position);
}

}  // namespace

LONG Queue_DoneCount() { return doneCount; }

void Queue_CountDone() {
    const PoolItems& items = MediaPool_Items();
    doneCount = static_cast<LONG>(
        std::count_if(items.begin(), items.end(), [](const auto& item) { return !item->IsWaiting(); }));
}

void Queue_Join(MediaFileRecord& record) {
    record.order = nextOrder++;
    Batch_OnFileWaits();
}

void Queue_TakeStarted(ConversionItem& item) {
    std::lock_guard guard(ListLock());
    const LONG order = item.record->order;
    LeaveQueue(*item.record);
    ++doneCount;
    CloseGaps({order});
    NoteChange(CHANGE_ROWS);
}

void Queue_Requeue(DWORD cookie) {
    std::lock_guard guard(ListLock());
    ConversionItem* item = MediaPool_FindItemByCookie(cookie);
    if (!item || !item->record || item->IsWaiting() || (item->record->flags & MEDIAFILE_PREVIEWED)) return;
    for (const auto& other : MediaPool_Items())
        if (other->IsWaiting()) ++other->record->order;
    item->record->order = 1;
    doneCount = std::max(doneCount - 1, 0);
    ++nextOrder;
    NoteChange(CHANGE_ROWS);
}

void Queue_ResetItem(ConversionItem& item) {
    std::lock_guard guard(ListLock());
    Reset(item);
    NoteChange(CHANGE_ROWS);
}

void Queue_ResetAll() {
    std::lock_guard guard(ListLock());
    for (const auto& item : MediaPool_Items()) Reset(*item);
    NoteChange(CHANGE_ROWS);
}

HRESULT Queue_RemoveRecords(const std::vector<MediaFileRecord*>& records) {
    if (!program.script) return E_INVALIDARG;
    if (records.empty()) return S_OK;
    HRESULT hr = S_OK;
    {
        std::lock_guard guard(ListLock());
        Script_Lock(program.script, TRUE);
        std::unordered_map<const MediaFileRecord*, ConversionItem*> items;
        for (const auto& item : MediaPool_Items()) items[item->record] = item.get();
        std::vector<LONG> gaps;
        for (MediaFileRecord* record : records) {
            ConversionItem* item = items[record];
            const LONG order = record->order;
            if (order) {
                LeaveQueue(*record);
                gaps.push_back(order);
            } else {
                doneCount = std::max(doneCount - 1, 0);
            }
            if (item && program.engine && (order || item->status != ItemStatus::None))
                Engine_RemoveJob(program.engine, item->cookie);
            if (item) item->record = nullptr;
            if (hr = MediaCache_ReleaseRecord(*record, true); FAILED(hr)) break;
        }
        CloseGaps(std::move(gaps));
        Script_Unlock(program.script, TRUE);
    }
    NoteChange(CHANGE_FILES);
    return hr;
}

void Queue_Clear() {
    std::lock_guard guard(ListLock());  // at the program's end, old working folders may still be looked through
    MediaPool_Items().clear();
    MediaCache_Destroy();
    nextOrder = 1;
    doneCount = 0;
}

void Queue_ReorderBySort() {
    std::lock_guard guard(ListLock());
    LONG order = 0;
    for (const auto& item : MediaPool_Items())
        if (item->IsWaiting()) SetOrder(*item, ++order);
    NoteChange(CHANGE_FILES);
}

HRESULT Queue_MoveItems(int targetRow, const std::vector<MediaFileRecord*>& records) {
    std::lock_guard guard(ListLock());
    const PoolItems& items = MediaPool_Items();
    const int count = static_cast<int>(items.size());
    if (targetRow < -1 || targetRow >= count) return E_INVALIDARG;
    const bool isAscending = MediaPool_Sort().isAscending;
    const auto waitsAt = [&](int row) {
        return row >= 0 && row < count && items[static_cast<std::size_t>(row)]->IsWaiting();
    };
    const auto isMoved = [&](const ConversionItem* item) {
        return std::find(records.begin(), records.end(), item->record) != records.end();
    };
    // The waiting rows are one run: below the others in an ascending list, above them in a descending one.
    if (targetRow >= 0 && isMoved(items[static_cast<std::size_t>(targetRow)].get())) return E_INVALIDARG;
    if (!waitsAt(targetRow) && (isAscending ? !waitsAt(targetRow + 1) : targetRow >= 0)) return E_INVALIDARG;

    std::vector<ConversionItem*> moved;
    for (MediaFileRecord* record : records) {
        ConversionItem* item = MediaPool_FindItem(record);
        if (!item || !item->IsWaiting()) return E_INVALIDARG;
        moved.push_back(item);
    }
    std::vector<ConversionItem*> rows;
    if (!waitsAt(targetRow)) rows = moved;
    for (int row = 0; row < count; ++row) {
        ConversionItem* item = items[static_cast<std::size_t>(row)].get();
        if (!item->IsWaiting() || isMoved(item)) continue;
        rows.push_back(item);
        if (row == targetRow) rows.insert(rows.end(), moved.begin(), moved.end());
    }
    if (!isAscending) std::reverse(rows.begin(), rows.end());
    LONG order = 0;
    for (ConversionItem* item : rows) SetOrder(*item, ++order);
    NoteChange(CHANGE_FILES);
    return S_OK;
}
