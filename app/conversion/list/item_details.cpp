#include "app/conversion/list/item_details.h"

#include <algorithm>

#include "app/program_texts.h"
#include "kernel/runtime/path.h"
#include "platform/base/file.h"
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
