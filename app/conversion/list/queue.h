#pragma once

#include <vector>

#include "app/conversion/list/pool_items.h"

// Which files wait to be converted, and in which order: their records carry the numbers 1 to P, without gaps. All of
// this belongs to the window's thread.

LONG Queue_DoneCount();  ///< items that no longer wait
void Queue_CountDone();
/// A new record goes to the end.
void Queue_Join(MediaFileRecord& record);
/// The item has begun, or failed before it could.
void Queue_TakeStarted(ConversionItem& item);
/// A cancelled item is the next one again.
void Queue_Requeue(DWORD cookie);
void Queue_ResetItem(ConversionItem& item);
void Queue_ResetAll();
HRESULT Queue_RemoveRecords(const std::vector<MediaFileRecord*>& records);
/// All files are gone, as before the first one.
void Queue_Clear();
void Queue_ReorderBySort();
/// Puts waiting records behind a row of the list, or at its top for -1, while it is sorted by order. E_INVALIDARG, with
/// nothing changed, where that makes no sense.
HRESULT Queue_MoveItems(int targetRow, const std::vector<MediaFileRecord*>& records);
