#pragma once

#include "kernel/fileio/contract/records.h"
#include "platform/com/stream.h"
#include "platform/media/picture.h"

// A file being read, its streams and its metadata. Texts are UTF-16 with their room in characters; times are
// counted in 100-ns units. S_FALSE from a read means that the stream has ended, and nothing else.

struct IQvReadFileClass;
struct IQvReadFile;
struct IQvEditFileClass;
struct IQvRenderFileClass;

struct IQvFileStream : IUnknown {
    virtual HRESULT GetClass(IQvReadFileClass** readerClass) = 0;
    virtual IQvReadFile* GetReadFile() = 0;  ///< with a reference
    virtual HRESULT GetFlags(DWORD* flags) = 0;
    virtual HRESULT GetStreamId(DWORD* kind, LONG* numberInKind, LONG* number) = 0;
    virtual HRESULT GetDuration(LONGLONG* duration) = 0;
    virtual HRESULT GetStart(LONGLONG* start) = 0;
    virtual HRESULT SetOwnerThread(DWORD threadId) = 0;
    virtual HRESULT Close() = 0;
};

struct IQvAudioStream : IQvFileStream {
    virtual HRESULT GetSampleCount(LONGLONG* frames) = 0;
    /// Either buffer may be NULL. A format buffer that is too small but holds 18 bytes gets those, without extra.
    virtual HRESULT GetFormat(WAVEFORMATEX* format, DWORD formatSize, DWORD* formatNeeded, QVAUDIO_FORMAT_EXTRA* extra,
                              DWORD extraSize, DWORD* extraNeeded) = 0;
    /// S_OK when it is the stream's own format, S_FALSE when samples will be converted.
    virtual HRESULT SetOutputFormat(const WAVEFORMATEX* format, const QVAUDIO_FORMAT_EXTRA* extra) = 0;
    virtual HRESULT GetFormatPointers(const WAVEFORMATEX** format, const QVAUDIO_FORMAT_EXTRA** extra) = 0;
    /// Position and counts are sample frames.
    virtual HRESULT ReadSamples(LONGLONG position, void* buffer, DWORD frames, DWORD* framesRead) = 0;
    virtual HRESULT ReservedAudio1(DWORD_PTR, DWORD_PTR, DWORD_PTR) = 0;
    virtual HRESULT ReservedAudio2(DWORD_PTR) = 0;
};

/// The record begins with its own size and a tag of the family it belongs to.
struct IQvAudioStreamInfo : IUnknown {
    virtual HRESULT GetInfo(const void** record, DWORD* size) = 0;
};

constexpr DWORD QVREADFRAME_COMPRESSED = 2;

struct IQvVideoStream : IQvFileStream {
    virtual HRESULT QueryCodec() = 0;
    virtual HRESULT GetFrameRate(double* rate) = 0;
    virtual HRESULT GetFrameCount(LONGLONG* frames) = 0;
    virtual HRESULT GetFormat(BITMAPINFO* format, DWORD formatSize, DWORD* formatNeeded, QVVIDEO_FORMAT_EXTRA* extra,
                              DWORD extraSize, DWORD* extraNeeded) = 0;
    /// `pitch`: 0 or positive for rows from the bottom up, negative for rows from the top down; of a picture as it is
    /// stored the size in bytes. After S_OK the stream stays locked, and the picture valid, until UnlockFrame.
    virtual HRESULT ReadFrame(LONGLONG frame, void** bits, LONG* pitch, const BITMAPINFO** format,
                              const QVVIDEO_FORMAT_EXTRA** extra, LONGLONG* delivered, DWORD flags,
                              const QVVIDEO_COMPRESSED_FORMAT* wanted) = 0;
    virtual HRESULT UnlockFrame(DWORD unlock) = 0;
    virtual HRESULT ReservedVideo(DWORD_PTR, DWORD_PTR, DWORD_PTR) = 0;
    virtual HRESULT GetCompressedFormat(const QVVIDEO_COMPRESSED_FORMAT** format, DWORD* size) = 0;
    virtual HRESULT GetCompressedFrameInfo(LONGLONG frame, void** information) = 0;
    virtual HRESULT ReadCompressed(DWORD_PTR, DWORD_PTR) = 0;
    virtual HRESULT GetAspect(double* aspect) = 0;
};

/// Optional, of video streams whose pictures come out of the media layer. Writers that code with it take them as they
/// are; nobody else needs to know. Pictures keep the size they have in the file, whatever the stream's format says.
struct IQvPictureStream : IUnknown {
    /// S_FALSE behind the last one. Nothing stays locked: the picture lives as long as its references.
    virtual HRESULT ReadPicture(LONGLONG frame, IMediaPicture** picture) = 0;
};

/// Each list is one stream that is handed out again without rewinding: seek to 0 first.
struct IQvSummaryInfo : IUnknown {
    virtual HRESULT GetMarkers(IStream** rows) = 0;
    virtual HRESULT GetCommands(IStream** rows) = 0;
    virtual HRESULT GetThirdList(IStream** rows) = 0;
    virtual HRESULT GetText(DWORD id, LPWSTR out, LONG size) = 0;
    virtual HRESULT GetTextItems(IStream** rows) = 0;
};

struct IQvZolvMetadata : IUnknown {
    virtual HRESULT GetChunk(void* chunk) = 0;
    virtual HRESULT GetStretchChunk(void* chunk) = 0;
    virtual HRESULT GetStretchList(IStream** rows) = 0;
};

constexpr LONG QVINFO_FORMATNAME = 1;
constexpr LONG QVINFO_BYTERATE = 2;
constexpr LONG QVINFO_MISSINGFILE = 3;  ///< the name of another file that it needs, and that isn't there

struct IQvReadFile : IUnknown {
    virtual HRESULT GetClass(IQvReadFileClass** readerClass) = 0;
    virtual HRESULT GetInfoText(LPWSTR out, LONG size, LONG kind) = 0;
    virtual HRESULT GetStreamText(LPWSTR out, LONG size, LONG stream, LONG kind) = 0;
    virtual HRESULT GetAverageRate(void* out, DWORD size, LONG kind) = 0;
    virtual HRESULT GetStreamInfo(void* out, DWORD size, LONG stream, LONG kind) = 0;
    virtual HRESULT ReservedRead(DWORD_PTR) = 0;
    virtual HRESULT Close() = 0;
    virtual HRESULT IsClosed() = 0;  ///< S_OK (0) while open, S_FALSE (1) when closed
    virtual HRESULT Open(DWORD reserved, DWORD mode) = 0;
    virtual HRESULT SetPath(LPCWSTR path) = 0;
    virtual HRESULT GetPath(LPWSTR out, LONG size) = 0;
    virtual HRESULT GetDuration(LONGLONG* duration) = 0;
    virtual HRESULT GetStreamCount(LONG* count) = 0;
    virtual HRESULT GetStreamType(DWORD* type) = 0;  ///< of the class: bits for sound and pictures
    virtual HRESULT GetStreamFormats(QVSTREAM_FORMAT_ENTRY* entries, LONG first, LONG count) = 0;
    virtual HRESULT GetStreamKind(LONG stream, DWORD* kind, LONG* numberInKind) = 0;
    virtual HRESULT FindStream(LONG ordinal, DWORD kind, LONG* stream) = 0;
    virtual HRESULT GetStream(IQvFileStream** stream, LONG kind, LONG number, DWORD_PTR, DWORD_PTR, DWORD_PTR) = 0;
    virtual HRESULT SetStreamOutput(LONG stream, DWORD_PTR, DWORD_PTR, const QVRENDER_SETTINGS* settings) = 0;
    virtual HRESULT GetSummary(IQvSummaryInfo** summary) = 0;
};

struct IQvEditFile : IUnknown {
    virtual HRESULT GetClass(IQvEditFileClass** editorClass) = 0;
    virtual HRESULT Close() = 0;
    virtual HRESULT IsClosed() = 0;
    virtual HRESULT Open(DWORD access, DWORD share) = 0;
    virtual HRESULT SetPath(LPCWSTR path) = 0;
    virtual HRESULT GetPath(LPWSTR out, LONG size) = 0;
    virtual HRESULT GetDuration(LONGLONG* duration) = 0;
    virtual HRESULT GetFlags(DWORD* flags) = 0;
    virtual HRESULT GetStreamType(DWORD* type) = 0;
    virtual HRESULT GetStreamKind(LONG stream, DWORD* kind, LONG* numberInKind) = 0;
    virtual HRESULT GetStreamDuration(LONG stream, LONGLONG* duration) = 0;
    virtual HRESULT GetFrameSize(LONG* width, LONG* height) = 0;
    virtual HRESULT GetByteRate(LONGLONG* rate) = 0;
    virtual HRESULT ReservedEdit1(DWORD_PTR) = 0;
    virtual HRESULT GetSummary(IQvSummaryInfo** summary) = 0;
    virtual HRESULT ReservedEdit2(DWORD_PTR, DWORD_PTR, DWORD_PTR) = 0;
    virtual HRESULT ReservedEdit3(DWORD_PTR, DWORD_PTR) = 0;
    virtual HRESULT ReservedEdit4(DWORD_PTR, DWORD_PTR) = 0;
    virtual HRESULT ReservedEdit5(DWORD_PTR, DWORD_PTR) = 0;
    virtual HRESULT ReservedEdit6(DWORD_PTR) = 0;
};

struct IQvNetReadCallback : IUnknown {
    virtual HRESULT OnStatus(DWORD code, const void* data, DWORD size) = 0;
};

struct IQvNetReadFile : IUnknown {
    virtual HRESULT Open(DWORD reserved, HANDLE cancelEvent) = 0;
    virtual HRESULT Close() = 0;
    virtual HRESULT SetRate(double rate) = 0;
    virtual BOOL IsSeekable() = 0;
    virtual HRESULT Start(LONGLONG start, DWORD_PTR, DWORD_PTR, LONGLONG* actualStart) = 0;
    virtual HRESULT Stop() = 0;
    virtual HRESULT PauseResume(DWORD reserved) = 0;
    virtual HRESULT SetCallback(IQvNetReadCallback* callback) = 0;
    virtual HRESULT SetURL(LPCWSTR url) = 0;
    virtual HRESULT GetDuration(LONGLONG* duration) = 0;
    virtual HRESULT GetStreamCount(LONG* count) = 0;
    virtual HRESULT GetStreamType(DWORD* type) = 0;
    virtual HRESULT GetStreamKind(LONG stream, DWORD* kind) = 0;
    virtual HRESULT GetStreamInfo(void* out, DWORD size, LONG stream, LONG kind) = 0;
    virtual HRESULT GetAttributeText(DWORD id, LPWSTR out, LONG* size) = 0;
    virtual HRESULT GetStream(IUnknown** stream, LONG number) = 0;
};

template <>
inline constexpr IID InterfaceId<IQvReadFile>{
    0x8632B6A1, 0x7717, 0x11D3, {0xA4, 0x83, 0x00, 0x10, 0x5A, 0x24, 0xAA, 0x37}};
template <>
inline constexpr IID InterfaceId<IQvFileStream>{
    0x60FD1C41, 0x7825, 0x11D3, {0xA4, 0x83, 0x00, 0x10, 0x5A, 0x24, 0xAA, 0x37}};
template <>
inline constexpr IID InterfaceId<IQvAudioStream>{
    0x8EBC1B81, 0x775E, 0x11D3, {0xA4, 0x83, 0x00, 0x10, 0x5A, 0x24, 0xAA, 0x37}};
template <>
inline constexpr IID InterfaceId<IQvVideoStream>{
    0x60FD1C42, 0x7825, 0x11D3, {0xA4, 0x83, 0x00, 0x10, 0x5A, 0x24, 0xAA, 0x37}};
template <>
inline constexpr IID InterfaceId<IQvPictureStream>{
    0xB4A8D0C2, 0x57E1, 0x4C36, {0x92, 0x0F, 0x1D, 0x6A, 0xE8, 0x40, 0x7B, 0x95}};
template <>
inline constexpr IID InterfaceId<IQvAudioStreamInfo>{
    0xCB3C619D, 0x7760, 0x4376, {0x83, 0xF2, 0xBE, 0x0D, 0x7B, 0xF5, 0xC8, 0x42}};
template <>
inline constexpr IID InterfaceId<IQvSummaryInfo>{
    0x001420E1, 0x938C, 0x11D3, {0xA4, 0x83, 0x00, 0x10, 0x5A, 0x24, 0xAA, 0x37}};
template <>
inline constexpr IID InterfaceId<IQvZolvMetadata>{
    0xF0345341, 0xBAF2, 0x11D4, {0xB2, 0x6A, 0x00, 0xA0, 0xD2, 0x18, 0x83, 0x87}};
template <>
inline constexpr IID InterfaceId<IQvEditFile>{
    0x71A6D441, 0xF5ED, 0x11D4, {0xB2, 0x6A, 0x00, 0xA0, 0xD2, 0x18, 0x83, 0x87}};
template <>
inline constexpr IID InterfaceId<IQvNetReadFile>{
    0x3404280D, 0x5838, 0x11D4, {0xBB, 0x62, 0x00, 0x50, 0xDA, 0x1A, 0x5B, 0x06}};
