#pragma once

#include <array>
#include <memory>
#include <string>
#include <vector>

#include "app/conversion/media_cache.h"

// The rows of the list "Files to Convert".

enum PoolColumn : int {
    COLUMN_NAME,
    COLUMN_ORDER,
    COLUMN_STATUS,
    COLUMN_SIZE,
    COLUMN_LENGTH,
    COLUMN_MODIFIED,
    COLUMN_PATH,
    COLUMN_TYPE,
    COLUMN_TOTALRATE,
    COLUMN_SAMPLERATE,
    COLUMN_BITDEPTH,
    COLUMN_CHANNELS,
    COLUMN_AUDIORATE,
    COLUMN_AUDIOFORMAT,
    COLUMN_FRAMERATE,
    COLUMN_FIELDORDER,
    COLUMN_ALPHA,
    COLUMN_PIXELASPECT,
    COLUMN_FRAMESIZE,
    COLUMN_COLOURDEPTH,
    COLUMN_VIDEORATE,
    COLUMN_VIDEOFORMAT,
    POOLCOLUMN_COUNT,
    POOLCOLUMN_NONE = POOLCOLUMN_COUNT,
};

/// What a row shows of its file. Made together with the record, on the thread that scans.
struct ItemDetails {
    LONGLONG size = 0;
    ULONGLONG modified = 0;  ///< a file time
    LONGLONG length = 0;     ///< of the longest stream, in 100-ns units
    LONGLONG totalRate = 0;  ///< rates in bytes a second
    LONGLONG audioRate = 0;
    LONGLONG videoRate = 0;
    bool hasAudio = false;
    bool hasVideo = false;
    DWORD sampleRate = 0;
    DWORD bits = 0;
    DWORD channels = 0;
    double frameRate = 0;
    double pixelAspect = 0;
    LONG width = 0;
    LONG height = 0;
    DWORD colourBits = 0;
    int icon = -1;  ///< in the system's list of small images
    std::array<std::string, POOLCOLUMN_COUNT> texts;
    std::vector<std::string> lines;  ///< up to two streams, described in the strip below the list
};
/// Opens the file when need be, and closes it.
std::shared_ptr<const ItemDetails> Item_Describe(MediaFileRecord& record);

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
    bool isSeen = false;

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
/// Takes over the records of codes 7, 10 and 11.
LRESULT MediaPool_OnEngineNotify(WPARAM wParam, LPARAM lParam);
