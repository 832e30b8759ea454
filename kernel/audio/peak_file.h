#pragma once

#include "kernel/audio/peak_reader.h"
#include "platform/com/object.h"

// The peaks of a sound file, kept in a file beside it (.qvk), so that any stretch of a long recording can be drawn
// without reading it.

#pragma pack(push, 1)
struct QVAUDIOPEAKHEADER {
    DWORD magic;  ///< "QVPK"
    DWORD version;
    DWORD headerSize;  ///< the peaks begin here
    DWORD sourceTime;  ///< when the source was last written, as a DOS date and time
    DWORD bits;        ///< of a peak value: 16 or 8
    DWORD channels;
    DWORD framesPerBlock;
    LONGLONG frames;  ///< of the source; 0 while the peaks are made
    BYTE reserved[28];
};
#pragma pack(pop)
static_assert(sizeof(QVAUDIOPEAKHEADER) == 64);

// Flags for creating.
constexpr DWORD QVPEAK_READONLY = 0x01;
constexpr DWORD QVPEAK_TEMPORARY = 0x02;
constexpr DWORD QVPEAK_COPYTOTEMPORARY = 0x08;  ///< with QVPEAK_TEMPORARY
constexpr DWORD QVPEAK_SHAREWRITING = 0x10;     ///< with QVPEAK_READONLY
constexpr DWORD QVPEAK_MEMORYONLY = 0x80000000;

// Flags for building.
constexpr DWORD QVPEAK_BUILD16BIT = 0x01;
constexpr DWORD QVPEAK_BUILDREPLACE8BIT = 0x20000000;     ///< with QVPEAK_BUILD16BIT
constexpr DWORD QVPEAK_BUILDSERVECANCELLED = 0x40000000;  ///< a cancelled build leaves an object that reads the sound
constexpr DWORD QVPEAK_BUILDALWAYS = 0x80000000;

/// The existing peaks were kept.
constexpr HRESULT QV_S_PEAKSKEPT = 0x4E00F;

/// Hears of a build. `Begin` and `Step` answer 0 to cancel it.
struct IQvAudioPeakProgress {
    virtual LONG Reserved() = 0;
    virtual LONG Begin(LPCSTR name, LONGLONG total, LONG reserved) = 0;
    virtual LONG Step(LONGLONG progress) = 0;
    virtual LONG End(HRESULT result) = 0;

protected:
    ~IQvAudioPeakProgress() = default;
};

struct IQvAudioPeak : IUnknown {
    virtual LONG IsUpToDate() = 0;
    virtual HRESULT GetPeakFileName(LPSTR text, LONG size) = 0;
    virtual HRESULT BuildPeaks(DWORD flags, IQvAudioPeakProgress* progress) = 0;
    /// Makes the peaks of frames anew that the caller has just written.
    virtual HRESULT UpdateRange(const void* frames, LONGLONG start, LONG count, QVSAMPLETYPE sampleType) = 0;
    virtual HRESULT SetLength(LONGLONG frames) = 0;
    virtual HRESULT Reserved(void* unused) = 0;
    virtual HRESULT GetReader(CQvAudioPeakStreamReader** out) = 0;
    virtual HRESULT GetHeader(void* buffer, LONG size) = 0;
    virtual HRESULT SetKeepOpen(BOOL keep, BOOL open) = 0;
    virtual HRESULT GetPeakInfo(QVSAMPLETYPE* sourceType, LONG* framesPerBlock, QVSAMPLETYPE* peakType,
                                LONG* overviewFramesPerBlock, QVSAMPLETYPE* overviewPeakType) = 0;
    /// `count` points spread over `span` frames, one peak for each channel.
    virtual HRESULT GetPeaks16(LONGLONG start, LONGLONG span, void* out, LONG count, LONG* produced) = 0;
    virtual HRESULT GetPeaks(LONGLONG start, LONGLONG span, QVSAMPLETYPE peakType, void* out, LONG count,
                             LONG* produced) = 0;
    /// `count` points of `unit` frames each.
    virtual HRESULT GetPeaksAtUnit(LONGLONG start, LONGLONG unit, QVSAMPLETYPE outType, void* out, LONG count,
                                   LONG* produced) = 0;
    virtual HRESULT ReadAudio(LONGLONG position, QVSAMPLETYPE sampleType, void* buffer, LONG frames,
                              LONG* framesRead) = 0;
    virtual HRESULT RefreshHeader() = 0;
};

template <>
inline constexpr IID InterfaceId<IQvAudioPeak>{
    0x36AB925F, 0x079A, 0x11D2, {0x8F, 0x84, 0x00, 0x00, 0xB4, 0x52, 0x9B, 0x0E}};

extern "C" {
/// S_OK when there are peaks that match the source, S_FALSE when they have to be built. Without a reader the object
/// opens `audioPath` itself; a given one must outlive it.
HRESULT QvAudioPeak_CreateInstance(IQvAudioPeak** out, CQvAudioPeakStreamReader* reader, LPCSTR audioPath,
                                   LPCSTR tempFolder, LONG framesPerBlock, LONG overviewFramesPerBlock, DWORD flags);
/// Without a file, over frames in memory.
HRESULT QvAudioPeak_CreateMemoryInstance(IQvAudioPeak** out, CQvAudioPeakStreamReader* reader,
                                         const WAVEFORMATEX* format, const void* data, LONGLONG frames,
                                         LONG framesPerBlock, DWORD flags);
}
