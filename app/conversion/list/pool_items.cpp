#include "app/conversion/list/pool_items.h"

#include <algorithm>
#include <unordered_map>

#include "app/conversion/errors.h"
#include "app/program_texts.h"
#include "platform/base/text.h"

std::string Item_GetColumnText(const ConversionItem& item, int column) {
    if (column < 0 || column >= POOLCOLUMN_COUNT) return {};
    if (column == COLUMN_STATUS) return item.statusText;
    if (column == COLUMN_ORDER) return item.IsWaiting() ? std::to_string(item.record->order) : " ";
    return item.details ? item.details->texts[static_cast<std::size_t>(column)] : std::string();
}

// ---- Order

namespace {

template <typename T>
int Compare(const T& a, const T& b) {
    return a < b ? -1 : b < a ? 1 : 0;
}

int Sign(int value) { return Compare(value, 0); }

/// Items without such a stream come first, and are equal.
template <typename Value>
int CompareStream(const ItemDetails& a, const ItemDetails& b, bool ItemDetails::*has, Value value) {
    return a.*has && b.*has ? Compare(value(a), value(b)) : Compare(a.*has, b.*has);
}

}  // namespace

int Item_CompareColumn(const ConversionItem& first, const ConversionItem& second, int column) {
    static const ItemDetails none;
    const ItemDetails& a = first.details ? *first.details : none;
    const ItemDetails& b = second.details ? *second.details : none;
    const auto audio = [&](auto value) { return CompareStream(a, b, &ItemDetails::hasAudio, value); };
    const auto video = [&](auto value) { return CompareStream(a, b, &ItemDetails::hasVideo, value); };
    switch (column) {
        case COLUMN_ORDER:
            return Compare(first.record ? first.record->order : 0, second.record ? second.record->order : 0);
        case COLUMN_SIZE:
            return Compare(a.size, b.size);
        case COLUMN_LENGTH:
            return Compare(a.length, b.length);
        case COLUMN_MODIFIED:
            return Compare(a.modified, b.modified);
        case COLUMN_TOTALRATE:
            return Compare(a.totalRate, b.totalRate);
        case COLUMN_AUDIORATE:
            return Compare(a.audioRate, b.audioRate);
        case COLUMN_VIDEORATE:
            return Compare(a.videoRate, b.videoRate);
        case COLUMN_SAMPLERATE:
            return audio([](const ItemDetails& item) { return item.sampleRate; });
        case COLUMN_BITDEPTH:
            return audio([](const ItemDetails& item) { return item.bits; });
        case COLUMN_CHANNELS:
            return audio([](const ItemDetails& item) { return item.channels; });
        case COLUMN_FRAMERATE:
            return video([](const ItemDetails& item) { return item.frameRate; });
        case COLUMN_PIXELASPECT:
            return video([](const ItemDetails& item) { return item.pixelAspect; });
        case COLUMN_FRAMESIZE:
            return video([](const ItemDetails& item) { return std::pair(item.width, item.height); });
        case COLUMN_COLOURDEPTH:
            return video([](const ItemDetails& item) { return item.colourBits; });
        default:
            return Sign(lstrcmp(Item_GetColumnText(first, column).c_str(), Item_GetColumnText(second, column).c_str()));
    }
}

void PoolSort::Set(int newColumn, bool ascending) {
    column = newColumn;
    isAscending = isSecondAscending = ascending;
    const bool isEnough = column == COLUMN_NAME || column == COLUMN_STATUS || column == COLUMN_PATH;
    secondColumn = isEnough ? POOLCOLUMN_NONE : COLUMN_NAME;
}

bool PoolSort::Less(const ConversionItem& a, const ConversionItem& b) const {
    if (const int order = Item_CompareColumn(a, b, column)) return (order < 0) == isAscending;
    if (secondColumn == POOLCOLUMN_NONE) return false;
    const int order = Item_CompareColumn(a, b, secondColumn);
    return order && (order < 0) == isSecondAscending;
}

// ---- The status

namespace {

std::string ErrorText(HRESULT error) {
    const std::string text = Convert_ErrorText(error);
    return text.empty() ? ProgramText(TEXT_ERROR) : text;
}

}  // namespace

void Item_UpdateStatusText(ConversionItem& item, HRESULT error) {
    switch (item.status) {
        case ItemStatus::Pending:
            item.statusText = ProgramText(TEXT_PENDING);
            break;
        case ItemStatus::Scanning:
            item.statusText = FormatProgramText(ProgramText(TEXT_SCANNED), item.percentage);
            break;
        case ItemStatus::Converting:
            item.statusText = item.progressText.empty()
                                  ? FormatProgramText(ProgramText(TEXT_CONVERTED), item.percentage)
                                  : std::to_string(item.percentage) + "% " + item.progressText;
            break;
        case ItemStatus::Complete:
            item.statusText = ProgramText(TEXT_COMPLETE);
            break;
        case ItemStatus::Error:
            item.statusText = ErrorText(error);
            break;
        case ItemStatus::None:
            item.statusText.clear();
    }
}

// ---- All items

PoolItems& MediaPool_Items() {
    static PoolItems items;
    return items;
}

PoolSort& MediaPool_Sort() {
    static PoolSort sort;
    return sort;
}

ConversionItem* MediaPool_FindItemByCookie(DWORD cookie, int* row) {
    const PoolItems& items = MediaPool_Items();
    const auto found =
        std::find_if(items.begin(), items.end(), [&](const auto& item) { return item->cookie == cookie; });
    if (found == items.end()) return nullptr;
    if (row) *row = static_cast<int>(found - items.begin());
    return found->get();
}

ConversionItem* MediaPool_FindItem(const MediaFileRecord* record) {
    for (const auto& item : MediaPool_Items())
        if (item->record == record) return item.get();
    return nullptr;
}

void MediaPool_SortItems() {
    std::lock_guard guard(ListLock());
    PoolItems& items = MediaPool_Items();
    const auto isBefore = [](const auto& a, const auto& b) { return MediaPool_Sort().Less(*a, *b); };
    // While thousands of files are added, some at a time, all but the last ones are in order already.
    const auto added = std::is_sorted_until(items.begin(), items.end(), isBefore);
    std::stable_sort(added, items.end(), isBefore);
    std::inplace_merge(items.begin(), added, items.end(), isBefore);
}

bool MediaPool_RebuildItems() {
    static DWORD lastCookie = 0;
    std::lock_guard guard(ListLock());
    PoolItems& items = MediaPool_Items();
    std::unordered_map<DWORD, ConversionItem*> byRecord;
    for (const auto& item : items) {
        item->isSeen = false;
        byRecord[item->recordId] = item.get();
    }
    bool hasChanged = false;
    for (auto& [path, entry] : MediaCache_Get()) {
        MediaFileRecord& record = *entry.record;
        ConversionItem*& item = byRecord[record.id];
        if (!item) {
            items.push_back(std::make_unique<ConversionItem>());
            item = items.back().get();
            item->cookie = ++lastCookie;
            item->recordId = record.id;
            item->record = &record;
        } else if (!(record.flags & MEDIAFILE_CHANGED)) {
            item->isSeen = true;
            continue;
        }
        item->details = record.details;
        item->isSeen = true;
        record.flags &= ~MEDIAFILE_CHANGED;
        hasChanged = true;
    }
    hasChanged |= std::erase_if(items, [](const auto& item) { return !item->isSeen; }) != 0;
    if (hasChanged) MediaPool_SortItems();
    return hasChanged;
}
