#include "kernel/fileio/render_settings.h"

#include <algorithm>
#include <cstring>

#include "kernel/runtime/results.h"
#include "platform/base/memory.h"

namespace {

constexpr DWORD HighestVersion = 0x01FFFFFF;
constexpr DWORD CodecFormatBytes = sizeof(WAVEFORMATEX);
constexpr DWORD PictureFormatBytes = sizeof(BITMAPINFOHEADER);
constexpr DWORD BitMaskBytes = 12;
constexpr DWORD LargestBlock = 64 << 20;       ///< far beyond any plug-in's settings
constexpr ULONGLONG MostSamples = 10'000'000;  ///< a second, of all channels: beyond any recording

DWORD FormatGeneration(DWORD version) { return version >> 24; }

template <typename T = void>
T* AllocateBlock(std::size_t bytes) {
    return static_cast<T*>(GlobalLock(GlobalAlloc(GHND, bytes)));
}

template <typename T>
void FreeBlock(T*& block) {
    if (block) GlobalFree(block);
    block = nullptr;
}

void FreeAudio(QVRENDER_SETTINGS* settings) {
    if (!settings->audio) return;
    FreeBlock(settings->audio->codecFormat);
    FreeBlock(settings->audio->own);
    FreeBlock(settings->audio);
}

void FreeVideo(QVRENDER_SETTINGS* settings) {
    if (!settings->video) return;
    FreeBlock(settings->video->format);
    FreeBlock(settings->video->secondFormat);
    FreeBlock(settings->video->own);
    FreeBlock(settings->video);
}

bool HasExtraBytes(const WAVEFORMATEX& format) {
    return format.wFormatTag != WAVE_FORMAT_PCM && format.wFormatTag != WAVE_FORMAT_IEEE_FLOAT;
}

/// What these formats say of extra bytes is never stored with them.
void DropExtraSize(WAVEFORMATEX* format) {
    if (format && !HasExtraBytes(*format)) format->cbSize = 0;
}

DWORD SizeOf(const WAVEFORMATEX* format) {
    if (!format) return 0;
    return CodecFormatBytes + (HasExtraBytes(*format) ? format->cbSize : 0);
}

DWORD SizeOf(const BITMAPINFOHEADER* format) {
    if (!format) return 0;
    return format->biSize + (format->biCompression == BI_BITFIELDS ? BitMaskBytes : format->biClrUsed * 4);
}

template <typename Format>
HRESULT CopyFormat(Format*& destination, const Format* source) {
    FreeBlock(destination);
    const DWORD size = SizeOf(source);
    if (size == 0) return S_OK;
    destination = AllocateBlock<Format>(size);
    if (!destination) return E_OUTOFMEMORY;
    std::memcpy(static_cast<void*>(destination), source, size);
    return S_OK;
}

/// A block that is large enough stays, with its size. What else it held may be texts that somebody has cancelled.
HRESULT CopyOwnBlock(void*& destination, DWORD& destinationSize, const void* source, DWORD size) {
    if (!source || size == 0) {
        FreeBlock(destination);
        destinationSize = 0;
        return S_OK;
    }
    if (!destination || destinationSize < size) {
        FreeBlock(destination);
        destination = AllocateBlock(size);
        destinationSize = destination ? size : 0;
        if (!destination) return E_OUTOFMEMORY;
    }
    std::memcpy(destination, source, size);
    std::memset(static_cast<BYTE*>(destination) + size, 0, destinationSize - size);
    return S_OK;
}

HRESULT CopyAudio(QVRENDER_SETTINGS* destination, const QVAUDIO_SETTINGS& source) {
    if (!destination->audio) destination->audio = AllocateBlock<QVAUDIO_SETTINGS>(sizeof(QVAUDIO_SETTINGS));
    if (!destination->audio) return E_OUTOFMEMORY;
    QVAUDIO_SETTINGS& audio = *destination->audio;
    audio.format = source.format;
    audio.value = source.value;
    audio.extra = source.extra;
    if (const HRESULT hr = CopyFormat(audio.codecFormat, source.codecFormat); FAILED(hr)) return hr;
    DropExtraSize(audio.codecFormat);
    return CopyOwnBlock(audio.own, audio.ownSize, source.own, source.ownSize);
}

HRESULT CopyVideo(QVRENDER_SETTINGS* destination, const QVVIDEO_SETTINGS& source) {
    if (!destination->video) destination->video = AllocateBlock<QVVIDEO_SETTINGS>(sizeof(QVVIDEO_SETTINGS));
    if (!destination->video) return E_OUTOFMEMORY;
    QVVIDEO_SETTINGS& video = *destination->video;
    video.value = source.value;
    video.extra = source.extra;
    video.secondValue = source.secondValue;
    video.secondExtra = source.secondExtra;
    if (const HRESULT hr = CopyFormat(video.format, source.format); FAILED(hr)) return hr;
    if (const HRESULT hr = CopyFormat(video.secondFormat, source.secondFormat); FAILED(hr)) return hr;
    return CopyOwnBlock(video.own, video.ownSize, source.own, source.ownSize);
}

bool IsSound(const WAVEFORMATEX& format, DWORD size) { return size >= CodecFormatBytes && size >= SizeOf(&format); }

bool IsSound(const BITMAPINFOHEADER& format, DWORD size) {
    return size >= PictureFormatBytes && format.biSize >= PictureFormatBytes && format.biSize <= size &&
           format.biClrUsed <= 256 && SizeOf(&format) <= size;
}

/// Reads and writes one after the other; the first failure stays the result.
class Transfer {
public:
    explicit Transfer(IStream* stream) : stream_(stream) {}

    void Write(const void* data, DWORD bytes) {
        ULONG written = 0;
        if (SUCCEEDED(result_) && (FAILED(stream_->Write(data, bytes, &written)) || written != bytes))
            result_ = QV_E_WRITE;
    }
    void Read(void* data, DWORD bytes) {
        ULONG read = 0;
        if (SUCCEEDED(result_) && (FAILED(stream_->Read(data, bytes, &read)) || read != bytes)) result_ = QV_E_FORMAT;
    }
    template <typename Record>
    void Write(const Record& record) {
        Write(&record, sizeof record);
    }
    template <typename Record>
    Record Read() {
        Record record{};
        Read(&record, sizeof record);
        return record;
    }
    void WriteSized(const void* data, DWORD bytes) {
        Write(bytes);
        if (bytes) Write(data, bytes);
    }
    /// A block of the size that stands in front of it, which must really be there.
    template <typename T>
    DWORD ReadSized(T*& block) {
        const auto size = Read<DWORD>();
        FreeBlock(block);
        if (FAILED(result_) || size == 0) return 0;
        if (size > LargestBlock || size > BytesLeft()) {
            result_ = QV_E_FORMAT;
            return 0;
        }
        block = AllocateBlock<T>(size);
        if (!block) {
            result_ = E_OUTOFMEMORY;
            return 0;
        }
        Read(block, size);
        if (FAILED(result_)) FreeBlock(block);
        return block ? size : 0;
    }
    /// Only a format whose own sizes fit its block is kept: later copies go by them.
    template <typename Format>
    void ReadFormat(Format*& format) {
        const DWORD size = ReadSized(format);
        if (!format || IsSound(*format, size)) return;
        FreeBlock(format);
        Fail(QV_E_FORMAT);
    }
    void Fail(HRESULT hr) {
        if (SUCCEEDED(result_)) result_ = hr;
    }
    HRESULT Result() const { return result_; }

private:
    ULONGLONG BytesLeft() {
        ULONGLONG position = 0, end = 0;
        if (FAILED(stream_->Seek(0, STREAM_SEEK_CUR, &position)) || FAILED(stream_->Seek(0, STREAM_SEEK_END, &end)))
            return 0;
        stream_->Seek(static_cast<LONGLONG>(position), STREAM_SEEK_SET, nullptr);
        return end > position ? end - position : 0;
    }

    IStream* stream_;
    HRESULT result_ = S_OK;
};

void LoadAudio(QVRENDER_SETTINGS* settings, Transfer& from) {
    if (!settings->audio) settings->audio = AllocateBlock<QVAUDIO_SETTINGS>(sizeof(QVAUDIO_SETTINGS));
    if (!settings->audio) return from.Fail(E_OUTOFMEMORY);
    QVAUDIO_SETTINGS& audio = *settings->audio;
    audio.format = from.Read<WAVEFORMATEX>();
    if (ULONGLONG{audio.format.nSamplesPerSec} * audio.format.nChannels > MostSamples) return from.Fail(QV_E_FORMAT);
    audio.value = from.Read<DWORD>();
    from.ReadFormat(audio.codecFormat);
    DropExtraSize(audio.codecFormat);
    audio.extra = from.Read<QVAUDIO_FORMAT_EXTRA>();
    audio.ownSize = from.ReadSized(audio.own);
}

void LoadVideoFormat(BITMAPINFOHEADER*& format, DWORD& value, QVVIDEO_FORMAT_EXTRA& extra, Transfer& from) {
    from.ReadFormat(format);
    if (!format) return from.Fail(E_UNEXPECTED);
    value = from.Read<DWORD>();
    extra = from.Read<QVVIDEO_FORMAT_EXTRA>();
}

void LoadVideo(QVRENDER_SETTINGS* settings, Transfer& from) {
    if (!settings->video) settings->video = AllocateBlock<QVVIDEO_SETTINGS>(sizeof(QVVIDEO_SETTINGS));
    if (!settings->video) return from.Fail(E_OUTOFMEMORY);
    QVVIDEO_SETTINGS& video = *settings->video;
    LoadVideoFormat(video.format, video.value, video.extra, from);
    if (FAILED(from.Result())) return;
    LoadVideoFormat(video.secondFormat, video.secondValue, video.secondExtra, from);
    if (FAILED(from.Result())) return;
    video.ownSize = from.ReadSized(video.own);
}

}  // namespace

HRESULT AllocRenderSettings(QVRENDER_SETTINGS** out) {
    *out = nullptr;
    UniqueRenderSettings settings(AllocateBlock<QVRENDER_SETTINGS>(sizeof(QVRENDER_SETTINGS)));
    if (!settings) return E_OUTOFMEMORY;
    settings->size = QVRENDER_SETTINGS_SIZE;
    settings->audio = AllocateBlock<QVAUDIO_SETTINGS>(sizeof(QVAUDIO_SETTINGS));
    settings->video = AllocateBlock<QVVIDEO_SETTINGS>(sizeof(QVVIDEO_SETTINGS));
    if (!settings->audio || !settings->video) return E_OUTOFMEMORY;
    *out = settings.release();
    return S_OK;
}

void FreeRenderSettings(QVRENDER_SETTINGS* settings) {
    if (!settings) return;
    FreeAudio(settings);
    FreeVideo(settings);
    GlobalFree(settings);
}

HRESULT CopyRenderSettings(QVRENDER_SETTINGS* destination, const QVRENDER_SETTINGS* source) {
    if (!destination || !source) return E_INVALIDARG;
    destination->size = QVRENDER_SETTINGS_SIZE;
    destination->version = source->version;
    destination->ownValue = source->ownValue;
    std::copy(std::begin(source->name), std::end(source->name), destination->name);
    std::copy(std::begin(source->description), std::end(source->description), destination->description);
    HRESULT hr = S_OK;
    if (source->audio)
        hr = CopyAudio(destination, *source->audio);
    else
        FreeAudio(destination);
    if (FAILED(hr)) return hr;
    if (source->video) return CopyVideo(destination, *source->video);
    FreeVideo(destination);
    return S_OK;
}

HRESULT SaveRenderSettings(const QVRENDER_SETTINGS* settings, IStream* stream) {
    if (FormatGeneration(settings->version) > 1) return QV_E_FORMAT;
    Transfer to(stream);
    to.Write(settings->size);
    to.Write(settings->version);
    to.Write(settings->name);
    to.Write(settings->description);

    to.Write(DWORD{settings->audio != nullptr});
    if (const QVAUDIO_SETTINGS* audio = settings->audio) {
        to.Write(audio->format);
        to.Write(audio->value);
        to.WriteSized(audio->codecFormat, SizeOf(audio->codecFormat));
        to.Write(audio->extra);
        to.WriteSized(audio->own, audio->own ? audio->ownSize : 0);
    }

    to.Write(DWORD{settings->video != nullptr});
    if (const QVVIDEO_SETTINGS* video = settings->video) {
        const DWORD size = SizeOf(video->format), secondSize = SizeOf(video->secondFormat);
        if (size == 0 || secondSize == 0) return E_UNEXPECTED;
        to.WriteSized(video->format, size);
        to.Write(video->value);
        to.Write(video->extra);
        to.WriteSized(video->secondFormat, secondSize);
        to.Write(video->secondValue);
        to.Write(video->secondExtra);
        to.WriteSized(video->own, video->own ? video->ownSize : 0);
    }
    return to.Result();
}

HRESULT LoadRenderSettings(QVRENDER_SETTINGS* settings, IStream* stream, DWORD acceptedVersion) {
    Transfer from(stream);
    from.Read<DWORD>();  // the size of the record that was saved
    settings->version = from.Read<DWORD>();
    if (FormatGeneration(settings->version) > FormatGeneration(acceptedVersion) || settings->version > HighestVersion)
        return QV_E_FORMAT;
    from.Read(settings->name, sizeof settings->name);
    from.Read(settings->description, sizeof settings->description);
    settings->name[MAX_PATH - 1] = settings->description[MAX_PATH - 1] = 0;

    const auto hasAudio = from.Read<DWORD>();
    if (FAILED(from.Result()) || hasAudio > 1) return QV_E_FORMAT;
    if (hasAudio)
        LoadAudio(settings, from);
    else
        FreeAudio(settings);

    const auto hasVideo = from.Read<DWORD>();
    if (FAILED(from.Result())) return from.Result();
    if (hasVideo > 1) return QV_E_FORMAT;
    if (hasVideo)
        LoadVideo(settings, from);
    else
        FreeVideo(settings);
    return from.Result();
}
