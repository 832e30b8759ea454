#pragma once

#include <memory>
#include <string>
#include <vector>

#include "app/program.h"
#include "platform/base/clock.h"

// What the program knows of a media file. A record is made and scanned on any thread, and belongs to one at a time.

// Kinds of stream in a record; the plug-ins count theirs from 1.
constexpr DWORD MEDIASTREAM_UNKNOWN = 0;
constexpr DWORD MEDIASTREAM_AUDIO = 2;
constexpr DWORD MEDIASTREAM_VIDEO = 3;

constexpr DWORD MEDIASTREAM_PENDING = 0x01;  ///< not usable yet
constexpr DWORD MEDIASTREAM_FAILED = 0x02;

constexpr HRESULT MEDIAFILE_PARTIAL = 0x0004E008;  ///< some of its streams can't be opened

struct MediaStreamEntry {
    DWORD kind = MEDIASTREAM_UNKNOWN;
    LONG kindOrdinal = -1;
    LONG streamIndex = 0;
    LONGLONG start = 0;  ///< times in 100-ns units
    LONGLONG duration = 0;
    DWORD flags = MEDIASTREAM_PENDING;
    ComPtr<IQvFileStream> stream;

    WAVEFORMATEX audioFormat{};  ///< in which the samples are delivered
    QVAUDIO_FORMAT_EXTRA audioExtra{sizeof(QVAUDIO_FORMAT_EXTRA), 0, {}};
    LONGLONG sampleCount = 0;
    bool isConverted = false;  ///< the reader is asked for 16-bit samples
    WORD sourceBits = 0;

    std::vector<BYTE> videoFormat;  ///< a BITMAPINFO
    QVVIDEO_FORMAT_EXTRA videoExtra{};
    LONGLONG frameCount = 0;

    const BITMAPINFOHEADER& VideoHeader() const {
        return *reinterpret_cast<const BITMAPINFOHEADER*>(videoFormat.data());
    }
};

constexpr DWORD MEDIAFILE_CHANGED = 0x10;  ///< its row must be filled anew
constexpr DWORD MEDIAFILE_CLOSED = 0x20;
constexpr DWORD MEDIAFILE_PREVIEWED = 0x400;

struct MediaFileRecord {
    LONG order = 0;  ///< place in the conversion queue, from 1; 0 when the file doesn't wait
    DWORD id = 0;    ///< never used again
    DWORD flags = MEDIAFILE_CHANGED | MEDIAFILE_CLOSED;
    bool isOffline = false;  ///< the last refresh failed
    std::string path;
    FILETIME lastWrite{};
    LONGLONG startTimeCode = 0;
    LONGLONG rangeStart = 0;
    LONGLONG rangeLength = 0;  ///< 0 with a start of 0: the whole file
    std::vector<MediaStreamEntry> streams;
    ComPtr<IQvReadFile> reader;                         ///< kept, open or closed, once the file has been opened
    std::shared_ptr<const struct ItemDetails> details;  ///< what its row shows
};

/// Opens and scans a file. MEDIAFILE_PARTIAL is a success, too.
HRESULT MediaFile_Create(const std::string& path, LONGLONG rangeStart, LONGLONG rangeLength,
                         std::unique_ptr<MediaFileRecord>* record);
/// Notices whether the file has changed since, and then scans it again.
HRESULT MediaFile_Refresh(MediaFileRecord& record);
HRESULT MediaFile_Close(MediaFileRecord& record);
HRESULT MediaFile_Scan(MediaFileRecord& record);
/// 1 when the time of the last write is still the same, 0 when not.
HRESULT MediaFile_CheckFileTime(MediaFileRecord& record);
HRESULT MediaFile_GetReader(MediaFileRecord& record, ComPtr<IQvReadFile>* reader);
HRESULT MediaFile_ReadTimeCode(MediaFileRecord& record);

std::string MediaFile_GetStreamFormatName(MediaFileRecord& record, LONG stream);
LONGLONG MediaFile_GetAverageRate(MediaFileRecord& record);  ///< bytes a second; 0 when unknown
MediaStreamEntry* MediaFile_FindStream(MediaFileRecord& record, DWORD kind);
MediaStreamEntry* MediaFile_FindStreamOfKind(MediaFileRecord& record, DWORD kind, LONG number);
std::string MediaStream_GetAttributesText(MediaFileRecord& record, const MediaStreamEntry& entry);
LONGLONG MediaStream_GetAverageRate(MediaFileRecord& record, const MediaStreamEntry& entry);
inline bool MediaStream_IsUnavailable(const MediaFileRecord& record, const MediaStreamEntry& entry) {
    return (record.flags & MEDIAFILE_CLOSED) != 0 || (entry.flags & MEDIASTREAM_PENDING) != 0;
}
