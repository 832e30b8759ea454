#include "app/conversion/pool_items.h"

#include <algorithm>
#include <unordered_map>

#include "app/conversion/errors.h"
#include "app/preferences.h"
#include "app/program_texts.h"
#include "kernel/runtime/path.h"
#include "platform/base/text.h"
#include "platform/shell/file_info.h"

namespace {

constexpr std::size_t LongestLine = 254;
constexpr LONGLONG LargestKilobitRate = 250'000;

const char* FieldOrderText(LONG order) {
    static constexpr const char* Texts[] = {"None (progressive scan)", "Upper field first", "Lower field first",
                                            "Interlace (One Field/Half Height)", "Interlace (One Field/Doubled)"};
    return order >= 0 && order < 5 ? Texts[order] : "Unknown";
}

const char* AlphaText(LONG alpha) {
    static constexpr const char* Texts[] = {"None", "Straight (unmatted)", "Premultiplied", "Premultiplied (dirty)"};
    return alpha >= 0 && alpha < 4 ? Texts[alpha] : "Undefined";
}

std::string RateText(LONGLONG rate) {
    if (rate <= 0) return {};
    const auto bytes = static_cast<double>(rate);
    return rate <= LargestKilobitRate ? FormatProgramText("$.3f KBits/sec", bytes * 8 * 0.001)
                                      : FormatProgramText("$.3f MBytes/sec", bytes * 0.000001);
}

std::string DateText(const FILETIME& written) {
    FILETIME local;
    SYSTEMTIME time;
    FileTimeToLocalFileTime(&written, &local);
    FileTimeToSystemTime(&local, &time);
    return DateTimeText(time);
}

std::string TypeText(const std::string& path, const SHFILEINFO& information) {
    if (*information.szTypeName) return information.szTypeName;
    const std::string extension = ReadablePath(path.substr(ExtensionStart(path)));
    const char* p = extension.c_str();
    if (!*p++ || !*p) return {};
    std::string upper;
    while (*p) {
        int length = 0;
        char encoded[4];
        const char32_t character = UpperCaseCharacter(DecodeCharacter(p, &length));
        upper.append(encoded, EncodeCharacter(character, encoded));
        p += length;
    }
    return FormatProgramText(ProgramText(TEXT_FILETYPE), upper.c_str());
}

void AddLine(ItemDetails& details, std::string line, const std::string& format) {
    if (details.lines.size() >= 2) return;
    if (!format.empty()) line += FormatProgramText("$, %s", format.c_str());
    line.resize(CutAtCharacter(line, LongestLine));
    details.lines.push_back(std::move(line));
}

std::string AttributesText(MediaFileRecord& record, const MediaStreamEntry& stream) {
    const std::string text = MediaStream_GetAttributesText(record, stream);
    return text.empty() ? "Unknown Attributes" : text;
}

void DescribeAudio(MediaFileRecord& record, const MediaStreamEntry& stream, ItemDetails& details) {
    const std::string format = MediaFile_GetStreamFormatName(record, stream.streamIndex);
    if (!details.hasAudio) {
        details.hasAudio = true;
        details.sampleRate = stream.audioFormat.nSamplesPerSec;
        details.bits = stream.sourceBits;
        details.channels = stream.audioFormat.nChannels;
        details.audioRate = MediaStream_GetAverageRate(record, stream);
        details.texts[COLUMN_SAMPLERATE] = FormatProgramText("$u", details.sampleRate);
        if (details.bits) details.texts[COLUMN_BITDEPTH] = std::to_string(details.bits);
        details.texts[COLUMN_CHANNELS] = std::to_string(details.channels);
        details.texts[COLUMN_AUDIORATE] = RateText(details.audioRate);
        details.texts[COLUMN_AUDIOFORMAT] = format;
    }
    AddLine(details,
            FormatProgramText("%s: %s$, %s", "Audio", AttributesText(record, stream).c_str(),
                              LengthText(stream.duration).c_str()),
            format);
}

void DescribeVideo(MediaFileRecord& record, const MediaStreamEntry& stream, ItemDetails& details) {
    const std::string format = MediaFile_GetStreamFormatName(record, stream.streamIndex);
    const double rate = stream.videoExtra.frameRate;
    const char* const fieldOrder = FieldOrderText(stream.videoExtra.pictureProperty);
    const char* const alpha = AlphaText(stream.videoExtra.alpha);
    if (!details.hasVideo) {
        const BITMAPINFOHEADER& header = stream.VideoHeader();
        details.hasVideo = true;
        details.frameRate = rate;
        details.pixelAspect = stream.videoExtra.pixelAspect;
        details.width = header.biWidth;
        details.height = std::abs(header.biHeight);
        details.colourBits = header.biBitCount;
        details.videoRate = MediaStream_GetAverageRate(record, stream);
        details.texts[COLUMN_FRAMERATE] = FormatProgramText("$.3f", rate);
        details.texts[COLUMN_FIELDORDER] = fieldOrder;
        details.texts[COLUMN_ALPHA] = alpha;
        details.texts[COLUMN_PIXELASPECT] = FormatProgramText("$.3f", details.pixelAspect);
        details.texts[COLUMN_FRAMESIZE] = FormatProgramText("%ux%u", details.width, details.height);
        details.texts[COLUMN_COLOURDEPTH] = std::to_string(details.colourBits);
        details.texts[COLUMN_VIDEORATE] = RateText(details.videoRate);
        details.texts[COLUMN_VIDEOFORMAT] = format;
    }
    const std::string attributes = AttributesText(record, stream);
    AddLine(details,
            rate == 0 ? FormatProgramText(ProgramText(TEXT_STILLLINE), "Still", attributes.c_str(), alpha, fieldOrder)
                      : FormatProgramText(ProgramText(TEXT_VIDEOLINE), "Video", attributes.c_str(), rate,
                                          LengthText(stream.duration).c_str(), alpha, fieldOrder),
            format);
}

void DescribeStreams(MediaFileRecord& record, ItemDetails& details) {
    for (const MediaStreamEntry& stream : record.streams) {
        if (MediaStream_IsUnavailable(record, stream)) continue;
        details.length = std::max(details.length, stream.duration);
        if (stream.kind == MEDIASTREAM_AUDIO) DescribeAudio(record, stream, details);
        if (stream.kind == MEDIASTREAM_VIDEO) DescribeVideo(record, stream, details);
    }
    details.texts[COLUMN_LENGTH] = LengthText(details.length);
    details.totalRate = MediaFile_GetAverageRate(record);
    details.texts[COLUMN_TOTALRATE] = RateText(details.totalRate);
}

}  // namespace

std::shared_ptr<const ItemDetails> Item_Describe(MediaFileRecord& record) {
    auto details = std::make_shared<ItemDetails>();
    details->texts[COLUMN_NAME] = ReadablePath(QvGetFileNamePtrA(record.path.c_str()));
    details->texts[COLUMN_PATH] = ReadablePath(record.path);
    const UniqueFile file(CreateFile(record.path.c_str(), GENERIC_READ, FILE_SHARE_READ | FILE_SHARE_WRITE, nullptr,
                                     OPEN_EXISTING, 0, nullptr));
    if (file) {
        FILETIME written{};
        char text[32];
        details->size = GetFileSize64(file.get());
        QvGetByteSizeText(details->size, text);
        details->texts[COLUMN_SIZE] = text;
        GetFileTime(file.get(), nullptr, nullptr, &written);
        details->modified = FileTimeValue(written);
        details->texts[COLUMN_MODIFIED] = DateText(written);
    }
    SHFILEINFO information{};
    SHGetFileInfo(record.path.c_str(), FILE_ATTRIBUTE_NORMAL, &information, sizeof information,
                  SHGFI_USEFILEATTRIBUTES | SHGFI_TYPENAME | SHGFI_SYSICONINDEX | SHGFI_SMALLICON);
    details->icon = information.iIcon;
    details->texts[COLUMN_TYPE] = TypeText(record.path, information);

    if (record.flags & MEDIAFILE_CLOSED) MediaFile_Refresh(record);
    if (record.flags & MEDIAFILE_CLOSED)
        details->lines.push_back(ProgramText(TEXT_OFFLINE));
    else
        DescribeStreams(record, *details);
    MediaFile_Close(record);
    return details;
}

std::string Item_GetColumnText(const ConversionItem& item, int column) {
    if (column < 0 || column >= POOLCOLUMN_COUNT) return {};
    if (column == COLUMN_STATUS) return item.statusText;
    if (column == COLUMN_ORDER) return item.record && item.record->order ? std::to_string(item.record->order) : " ";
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
    std::stable_sort(items.begin(), items.end(),
                     [](const auto& a, const auto& b) { return MediaPool_Sort().Less(*a, *b); });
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
