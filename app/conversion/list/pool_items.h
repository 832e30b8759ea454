#pragma once

#include <memory>
#include <string>
#include <vector>

#include "app/conversion/job/file_stamp.h"
#include "app/conversion/list/item_details.h"
#include "app/conversion/list/media_cache.h"

// The rows of the list "Files to Convert".

enum class ItemStatus { None = 0, Pending = 1, Scanning = 3, Converting = 4, Complete = 5, Error = 7 };

struct ConversionItem {
    MediaFileRecord* record = nullptr;
    DWORD recordId = 0;
    DWORD cookie = 0;  ///< by which the engine names the item
    std::shared_ptr<const ItemDetails> details;
    ItemStatus status = ItemStatus::None;
    int percentage = 0;
    std::string progressText;  ///< of the running job; empty for the usual one
    std::string statusText;
    std::string outputPath;
    FileState convertedState;  ///< of the file, when the output was made of it
    bool isSeen = false;

    bool IsWaiting() const { return record && record->order != 0; }
    /// It neither waits nor has it ended.
    bool IsRunning() const { return status == ItemStatus::Scanning || status == ItemStatus::Converting; }
};

std::string Item_GetColumnText(const ConversionItem& item, int column);
int Item_CompareColumn(const ConversionItem& a, const ConversionItem& b, int column);
void Item_UpdateStatusText(ConversionItem& item, HRESULT error = S_OK);

struct PoolSort {
    int column = COLUMN_NAME;
    bool isAscending = true;
    int secondColumn = POOLCOLUMN_NONE;
    bool isSecondAscending = true;

    /// The second key is the name, except where the first one says as much.
    void Set(int newColumn, bool ascending);
    bool Less(const ConversionItem& a, const ConversionItem& b) const;
};

/// The items in display order. Changed by the window's thread alone, under the list lock.
using PoolItems = std::vector<std::unique_ptr<ConversionItem>>;
PoolItems& MediaPool_Items();
PoolSort& MediaPool_Sort();
ConversionItem* MediaPool_FindItemByCookie(DWORD cookie, int* row = nullptr);
ConversionItem* MediaPool_FindItem(const MediaFileRecord* record);
/// Brings the items in step with the media cache; true when rows came, changed or went.
bool MediaPool_RebuildItems();
void MediaPool_SortItems();
