#include "app/conversion/list/media_file.h"

#include <algorithm>
#include <atomic>
#include <cstring>

#include "app/conversion/job/plain_format.h"
#include "kernel/runtime/numtext.h"
#include "kernel/runtime/results.h"
#include "platform/base/file.h"
#include "platform/base/text.h"

namespace {

constexpr char VirtualMedia[] = "META:\\";
constexpr DWORD OpenMode = 32;
constexpr DWORD TapeText = FourCC("TAPE");
constexpr DWORD TimeCodeText = FourCC("TCOD");
constexpr LONG LongestFormatText = 260;

std::atomic<DWORD> lastRecordId = 0;

/// What the reader's table tells of one stream.
struct StreamFormat {
    std::vector<BYTE> format;
    std::vector<BYTE> extra;
};

bool ReadStreamFormat(IQvReadFile* reader, LONG stream, StreamFormat* out) {
    QVSTREAM_FORMAT_ENTRY entry{};
    if (FAILED(reader->GetStreamFormats(&entry, stream, 1))) return false;
    out->format.assign(entry.formatBytes, 0);
    out->extra.assign(entry.extraBytes, 0);
    entry.format = out->format.data();
    entry.formatCapacity = entry.formatBytes;
    entry.extra = out->extra.data();
    entry.extraCapacity = entry.extraBytes;
    return SUCCEEDED(reader->GetStreamFormats(&entry, stream, 1));
}

template <typename Record>
bool CopyExtra(const std::vector<BYTE>& bytes, Record* out) {
    DWORD size = 0;
    if (bytes.size() < sizeof *out) return false;
    std::memcpy(&size, bytes.data(), sizeof size);
    if (size != sizeof *out) return false;
    std::memcpy(out, bytes.data(), sizeof *out);
    return true;
}

HRESULT OpenAudio(IQvReadFile* reader, const StreamFormat& table, MediaStreamEntry& entry) {
    if (table.format.size() < sizeof(WAVEFORMATEX)) return E_FAIL;
    std::memcpy(&entry.audioFormat, table.format.data(), sizeof entry.audioFormat);
    entry.sourceBits = entry.audioFormat.wBitsPerSample;
    entry.isConverted = !IsPlainFormat(entry.audioFormat);
    entry.audioFormat = PlainFormat(entry.audioFormat);
    if (!CopyExtra(table.extra, &entry.audioExtra)) entry.audioExtra = {sizeof entry.audioExtra, 0, {}};

    QVAUDIO_SETTINGS wanted{};
    wanted.format = entry.audioFormat;
    QVRENDER_SETTINGS settings{};
    settings.size = QVRENDER_SETTINGS_SIZE;
    settings.audio = &wanted;
    HRESULT hr = reader->SetStreamOutput(entry.streamIndex, 0, 0, &settings);
    if (FAILED(hr)) return hr;
    hr = reader->GetStream(entry.stream.Out(), -1, entry.streamIndex, 0, 0, reinterpret_cast<DWORD_PTR>(&settings));
    if (FAILED(hr)) return hr;
    const auto audio = entry.stream.As<IQvAudioStream>();
    if (!audio) return E_NOINTERFACE;
    entry.stream->GetStart(&entry.start);
    if (hr = entry.stream->GetDuration(&entry.duration); FAILED(hr)) return hr;
    return audio->GetSampleCount(&entry.sampleCount);
}

HRESULT OpenVideo(IQvReadFile* reader, const StreamFormat& table, MediaStreamEntry& entry) {
    if (table.format.size() < sizeof(BITMAPINFOHEADER)) return E_FAIL;
    entry.videoFormat = table.format;
    QVVIDEO_SETTINGS wanted{};
    wanted.format = reinterpret_cast<BITMAPINFOHEADER*>(entry.videoFormat.data());
    QVRENDER_SETTINGS settings{};
    settings.size = QVRENDER_SETTINGS_SIZE;
    settings.video = &wanted;
    HRESULT hr =
        reader->GetStream(entry.stream.Out(), -1, entry.streamIndex, 0, 0, reinterpret_cast<DWORD_PTR>(&settings));
    if (FAILED(hr)) return hr;
    const auto video = entry.stream.As<IQvVideoStream>();
    if (!video) return E_NOINTERFACE;
    entry.stream->GetStart(&entry.start);
    if (hr = entry.stream->GetDuration(&entry.duration); FAILED(hr)) return hr;
    if (hr = video->GetFrameCount(&entry.frameCount); FAILED(hr)) return hr;
    double rate = 0;
    if (hr = video->GetFrameRate(&rate); FAILED(hr)) return hr;
    if (!CopyExtra(table.extra, &entry.videoExtra))
        entry.videoExtra = {sizeof entry.videoExtra, -1, 0, -1, rate, 1.0, {}};
    ComPtr<IQvReadFileClass> readerClass;
    CLSID clsid{};
    if (SUCCEEDED(entry.stream->GetClass(readerClass.Out()))) {
        if (hr = readerClass->GetClassID(&clsid); FAILED(hr)) return hr;
        if (entry.videoExtra.pictureProperty == -1) entry.videoExtra.pictureProperty = 0;
    }
    return S_OK;
}

/// Failed entries stay pending: nobody uses them.
HRESULT OpenStream(IQvReadFile* reader, const StreamFormat& table, MediaStreamEntry& entry) {
    const HRESULT hr = entry.kind == MEDIASTREAM_AUDIO   ? OpenAudio(reader, table, entry)
                       : entry.kind == MEDIASTREAM_VIDEO ? OpenVideo(reader, table, entry)
                                                         : MakeHresult(0x8004E035);
    if (FAILED(hr)) {
        entry.stream.Reset();
        entry.flags |= MEDIASTREAM_FAILED;
    } else {
        entry.flags &= ~(MEDIASTREAM_PENDING | MEDIASTREAM_FAILED);
    }
    return hr;
}

/// The entry of an earlier scan, or a new one.
MediaStreamEntry& EntryFor(MediaFileRecord& record, DWORD kind, LONG ordinal) {
    if (MediaStreamEntry* entry = MediaFile_FindStreamOfKind(record, kind, ordinal)) return *entry;
    return record.streams.emplace_back();
}

DWORD KindOfStream(DWORD pluginKind) {
    return pluginKind == QVSTREAM_AUDIO   ? MEDIASTREAM_AUDIO
           : pluginKind == QVSTREAM_VIDEO ? MEDIASTREAM_VIDEO
                                          : MEDIASTREAM_UNKNOWN;
}

}  // namespace

HRESULT MediaFile_Create(const std::string& path, LONGLONG rangeStart, LONGLONG rangeLength,
                         std::unique_ptr<MediaFileRecord>* record) {
    *record = std::make_unique<MediaFileRecord>();
    MediaFileRecord& made = **record;
    made.id = ++lastRecordId;
    made.path = path;
    made.rangeStart = rangeStart;
    made.rangeLength = rangeLength;
    HRESULT hr = MediaFile_CheckFileTime(made);
    if (SUCCEEDED(hr)) hr = MediaFile_Scan(made);
    if (FAILED(hr)) made.flags |= MEDIAFILE_CLOSED;
    return hr;
}

HRESULT MediaFile_CheckFileTime(MediaFileRecord& record) {
    if (record.path.starts_with(VirtualMedia)) return 1;
    const UniqueFile file(
        CreateFile(record.path.c_str(), GENERIC_READ, FILE_SHARE_READ, nullptr, OPEN_EXISTING, 0, nullptr));
    if (!file) return GetFileAttributes(record.path.c_str()) == INVALID_FILE_ATTRIBUTES ? QV_E_NOTFOUND : QV_E_OPEN;
    FILETIME written{};
    if (!GetFileTime(file.get(), nullptr, nullptr, &written)) return E_FAIL;
    const bool isSame = CompareFileTime(&written, &record.lastWrite) == 0;
    record.lastWrite = written;
    return isSame ? 1 : 0;
}

HRESULT MediaFile_GetReader(MediaFileRecord& record, ComPtr<IQvReadFile>* reader) {
    if (!record.reader) {
        const HRESULT hr = program.fileIO->OpenFile(ToWide(record.path).c_str(), record.reader.Out());
        if (FAILED(hr)) return hr;
    }
    *reader = record.reader;
    return S_OK;
}

HRESULT MediaFile_Scan(MediaFileRecord& record) {
    ComPtr<IQvReadFile> reader;
    LONG count = 0;
    HRESULT hr = MediaFile_GetReader(record, &reader);
    if (SUCCEEDED(hr)) hr = reader->GetStreamCount(&count);
    if (FAILED(hr)) return hr;
    if (!record.streams.empty() && record.streams.size() != static_cast<std::size_t>(count)) return QV_E_FORMAT;
    record.streams.reserve(static_cast<std::size_t>(count));

    bool isWhole = true;
    LONG unknown = 0;
    for (LONG stream = 0; stream < count; ++stream) {
        DWORD pluginKind = 0;
        LONG ordinal = 0;
        const bool hasKind = SUCCEEDED(reader->GetStreamKind(stream, &pluginKind, &ordinal));
        const DWORD kind = hasKind ? KindOfStream(pluginKind) : MEDIASTREAM_UNKNOWN;
        MediaStreamEntry& entry = EntryFor(record, kind, kind == MEDIASTREAM_UNKNOWN ? unknown++ : ordinal);
        entry.kind = kind;
        entry.kindOrdinal = hasKind ? ordinal : -1;
        entry.streamIndex = stream;
        entry.flags = MEDIASTREAM_PENDING;
        if (!hasKind) continue;
        StreamFormat table;
        if (!ReadStreamFormat(reader.Get(), stream, &table))
            entry.flags |= MEDIASTREAM_FAILED;
        else
            OpenStream(reader.Get(), table, entry);
        isWhole &= !(entry.flags & MEDIASTREAM_FAILED);
    }
    record.flags &= ~MEDIAFILE_CLOSED;
    record.isOffline = false;
    MediaFile_ReadTimeCode(record);
    return isWhole ? S_OK : MEDIAFILE_PARTIAL;
}

HRESULT MediaFile_ReadTimeCode(MediaFileRecord& record) {
    ComPtr<IQvReadFile> reader;
    ComPtr<IQvSummaryInfo> summary;
    HRESULT hr = MediaFile_GetReader(record, &reader);
    if (SUCCEEDED(hr)) hr = reader->GetSummary(summary.Out());
    if (FAILED(hr) || !summary) return hr;
    WCHAR text[100]{};
    // The time code counts only beside the name of its tape.
    if (hr = summary->GetText(TapeText, text, 100); FAILED(hr)) return hr;
    if (hr = summary->GetText(TimeCodeText, text, 100); FAILED(hr)) return hr;
    record.startTimeCode = std::max<LONGLONG>(QvTextToLongLongToken(FromWide(text).c_str(), nullptr), 0);
    return S_OK;
}

HRESULT MediaFile_Refresh(MediaFileRecord& record) {
    const HRESULT isSame = MediaFile_CheckFileTime(record);
    ComPtr<IQvReadFile> reader;
    HRESULT hr = FAILED(isSame) ? isSame : MediaFile_GetReader(record, &reader);
    if (SUCCEEDED(hr) && reader->IsClosed() == S_FALSE) hr = reader->Open(0, OpenMode);
    record.isOffline = FAILED(hr);
    if (FAILED(hr)) return hr;
    record.flags = (record.flags & ~MEDIAFILE_CLOSED) | MEDIAFILE_CHANGED;
    return isSame == 0 ? MediaFile_Scan(record) : S_OK;
}

HRESULT MediaFile_Close(MediaFileRecord& record) {
    for (MediaStreamEntry& entry : record.streams) entry.stream.Reset();
    const HRESULT hr = record.reader ? record.reader->Close() : S_OK;
    if (SUCCEEDED(hr)) record.flags |= MEDIAFILE_CHANGED | MEDIAFILE_CLOSED;
    return hr;
}

namespace {

std::string StreamText(MediaFileRecord& record, LONG stream, LONG kind) {
    ComPtr<IQvReadFile> reader;
    WCHAR text[LongestFormatText]{};
    if (FAILED(MediaFile_GetReader(record, &reader)) ||
        FAILED(reader->GetStreamText(text, LongestFormatText, stream, kind)))
        return {};
    return FromWide(text);
}

}  // namespace

std::string MediaFile_GetStreamFormatName(MediaFileRecord& record, LONG stream) {
    return StreamText(record, stream, 1);
}

std::string MediaStream_GetAttributesText(MediaFileRecord& record, const MediaStreamEntry& entry) {
    return StreamText(record, entry.streamIndex, 2);
}

LONGLONG MediaFile_GetAverageRate(MediaFileRecord& record) {
    ComPtr<IQvReadFile> reader;
    LONGLONG rate = 0;
    if (SUCCEEDED(MediaFile_GetReader(record, &reader))) reader->GetAverageRate(&rate, sizeof rate, 1);
    return rate;
}

LONGLONG MediaStream_GetAverageRate(MediaFileRecord& record, const MediaStreamEntry& entry) {
    ComPtr<IQvReadFile> reader;
    LONGLONG rate = 0;
    if (SUCCEEDED(MediaFile_GetReader(record, &reader)))
        reader->GetStreamInfo(&rate, sizeof rate, entry.streamIndex, QVINFO_BYTERATE);
    return rate;
}

MediaStreamEntry* MediaFile_FindStream(MediaFileRecord& record, DWORD kind) {
    return MediaFile_FindStreamOfKind(record, kind, 0);
}

MediaStreamEntry* MediaFile_FindStreamOfKind(MediaFileRecord& record, DWORD kind, LONG number) {
    for (MediaStreamEntry& entry : record.streams)
        if (entry.kind == kind && number-- == 0) return &entry;
    return nullptr;
}
