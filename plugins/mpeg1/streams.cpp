#include "plugins/mpeg1/streams.h"

#include <cstring>

#include "kernel/runtime/printf.h"
#include "kernel/runtime/results.h"
#include "platform/base/text.h"
#include "plugins/framework/server.h"
#include "plugins/mpeg1/params.h"

namespace {

constexpr UINT AudioText = 431;
constexpr UINT MonoText = 432;
constexpr UINT StereoText = 433;
constexpr UINT PictureText = 435;
constexpr UINT ByteRateText = 70;
constexpr double UnitsPerSecond = 1e7;
constexpr DWORD LongestClose = 2000;
/// So many frames are decoded and dropped; beyond that a seek is quicker.
constexpr LONGLONG NearFrames = 100;

LONGLONG DurationOf(LONGLONG count, double rate) {
    return rate > 0 ? static_cast<LONGLONG>(static_cast<double>(count) / rate * UnitsPerSecond + 0.5) : 0;
}

template <typename... Arguments>
std::u16string Formatted(UINT id, Arguments... arguments) {
    char text[128];
    FormatText(text, sizeof text, PlugInText(id).c_str(), arguments...);
    return ToWide(text);
}

}  // namespace

HRESULT StreamGraph::Open(const std::string& path, DWORD kind, LONG numberInKind) {
    Close();
    HRESULT hr = AxFuncOpenRaw(path.c_str(), &info_, AXFUNC_READ);
    if (FAILED(hr)) return hr;
    isOpen_ = true;
    hr = AxFuncAddFilter(&info_, CLSID_MpegSplitterDecoder, AXFUNC_READ);
    if (SUCCEEDED(hr)) {
        info_.streamType = kind;
        info_.streamNumber = numberInKind;
        hr = AxFuncStartRaw(&info_);
    }
    if (FAILED(hr)) Close();
    return hr;
}

void StreamGraph::Close() {
    if (!std::exchange(isOpen_, false)) return;
    AxFuncStopRaw(&info_);
    AxFuncClose(&info_);
    AxFuncFreeStruct(&info_);
}

// ---- Sound

HRESULT CMpegAudioStream::Open(const std::string& path, LONG number, LONG numberInKind) {
    std::lock_guard guard(lock_);
    number_ = number;
    numberInKind_ = numberInKind;
    position_ = 0;
    HRESULT hr = graph_.Open(path, QVSTREAM_AUDIO, numberInKind);
    if (SUCCEEDED(hr)) hr = AxFuncGetNumSamples(&graph_.Info(), &sampleCount_);
    if (FAILED(hr)) return hr;
    const WAVEFORMATEX& decoded = *graph_.Info().audioFormat;
    const auto alignment = static_cast<WORD>(decoded.nChannels * 2);
    format_ = {WAVE_FORMAT_PCM,
               decoded.nChannels,
               decoded.nSamplesPerSec,
               alignment * decoded.nSamplesPerSec,
               alignment,
               16,
               0};
    duration_ = DurationOf(sampleCount_, format_.nSamplesPerSec);
    information_.bitrate = graph_.Info().bitrate;
    return S_OK;
}

std::u16string CMpegAudioStream::Text(LONG kind) const {
    switch (kind) {
        case 1:
            return u"MPEG";
        case 2:
            return Formatted(AudioText, format_.nSamplesPerSec,
                             PlugInText(format_.nChannels == 1 ? MonoText : StereoText).c_str());
        case 3:
            return Formatted(ByteRateText, information_.bitrate / 8);
        default:
            return {};
    }
}

HRESULT CMpegAudioStream::QueryInterface(REFIID iid, void** object) {
    *object = nullptr;
    if (iid == IID_IUnknown || iid == InterfaceId<IQvFileStream> || iid == InterfaceId<IQvAudioStream>)
        *object = static_cast<IQvAudioStream*>(this);
    else if (iid == InterfaceId<IQvAudioStreamInfo>)
        *object = static_cast<IQvAudioStreamInfo*>(this);
    if (!*object) return E_NOINTERFACE;
    AddRef();
    return S_OK;
}

HRESULT CMpegAudioStream::GetFlags(DWORD* flags) {
    *flags = 0;
    return S_OK;
}

HRESULT CMpegAudioStream::GetStreamId(DWORD* kind, LONG* numberInKind, LONG* number) {
    if (kind) *kind = QVSTREAM_AUDIO;
    if (numberInKind) *numberInKind = numberInKind_;
    if (number) *number = number_;
    return S_OK;
}

HRESULT CMpegAudioStream::GetDuration(LONGLONG* duration) {
    *duration = duration_;
    return S_OK;
}

HRESULT CMpegAudioStream::GetStart(LONGLONG* start) {
    *start = 0;
    return S_OK;
}

HRESULT CMpegAudioStream::SetOwnerThread(DWORD) { return S_OK; }

HRESULT CMpegAudioStream::Close() {
    std::lock_guard guard(lock_);
    graph_.Close();
    return S_OK;
}

HRESULT CMpegAudioStream::GetSampleCount(LONGLONG* frames) {
    *frames = sampleCount_;
    return S_OK;
}

HRESULT CMpegAudioStream::GetFormat(WAVEFORMATEX* format, DWORD formatSize, DWORD* formatNeeded,
                                    QVAUDIO_FORMAT_EXTRA* extra, DWORD extraSize, DWORD* extraNeeded) {
    return PutAudioFormat(format_, extra_, format, formatSize, formatNeeded, extra, extraSize, extraNeeded);
}

/// The samples stay as they are decoded.
HRESULT CMpegAudioStream::SetOutputFormat(const WAVEFORMATEX* format, const QVAUDIO_FORMAT_EXTRA*) {
    const bool isOwn = !format || (format->wFormatTag == format_.wFormatTag && format->nChannels == format_.nChannels &&
                                   format->nSamplesPerSec == format_.nSamplesPerSec &&
                                   format->wBitsPerSample == format_.wBitsPerSample);
    return isOwn ? S_OK : S_FALSE;
}

HRESULT CMpegAudioStream::GetFormatPointers(const WAVEFORMATEX** format, const QVAUDIO_FORMAT_EXTRA** extra) {
    if (format) *format = &format_;
    if (extra) *extra = &extra_;
    return S_OK;
}

HRESULT CMpegAudioStream::ReadSamples(LONGLONG position, void* buffer, DWORD frames, DWORD* framesRead) {
    std::lock_guard guard(lock_);
    *framesRead = 0;
    if (!graph_) return QV_E_OPEN;
    if (position != position_) {
        const HRESULT hr = AxFuncSeekStream(&graph_.Info(), position, nullptr, 0);
        if (FAILED(hr)) return hr;
        position_ = position;
    }
    const HRESULT hr = AxFuncReadAudioSamples(&graph_.Info(), buffer, frames, framesRead);
    if (FAILED(hr)) return hr;
    position_ += *framesRead;
    return *framesRead ? S_OK : S_FALSE;
}

HRESULT CMpegAudioStream::GetInfo(const void** record, DWORD* size) {
    *record = &information_;
    *size = sizeof information_;
    return S_OK;
}

// ---- Pictures

CMpegVideoStream::CMpegVideoStream(IQvReadFile& file)
    : OwnedStream(file), mutex_(CreateMutex(nullptr, FALSE, nullptr)) {}
CMpegVideoStream::~CMpegVideoStream() { graph_.Close(); }

HRESULT CMpegVideoStream::Open(const std::string& path, LONG number, LONG numberInKind, const PictureFacts& facts) {
    WaitForSingleObject(mutex_.get(), INFINITE);
    number_ = number;
    numberInKind_ = numberInKind;
    nextFrame_ = 0;
    lastFrame_ = -1;
    HRESULT hr = graph_.Open(path, QVSTREAM_VIDEO, numberInKind);
    if (SUCCEEDED(hr)) hr = AxFuncGetNumSamples(&graph_.Info(), &frameCount_);
    if (SUCCEEDED(hr)) {
        const AXFUNC_INFO& information = graph_.Info();
        const BITMAPINFOHEADER& header = *information.videoFormat;
        const auto* bytes = reinterpret_cast<const BYTE*>(&header);
        format_.assign(bytes, bytes + header.biSize + header.biClrUsed * sizeof(RGBQUAD));
        isMpeg2_ = information.isMpeg2;
        duration_ = DurationOf(frameCount_, information.frameRate);
        const double aspect = facts.pixelAspect > 0 ? facts.pixelAspect : 1.0;
        extra_ = {sizeof extra_, -1, 0, facts.fieldOrder, information.frameRate, aspect, {}};
        compressed_ = {};
        compressed_.size = 72;
        compressed_.family = CLSID_MpegReaderClass;
        compressed_.bitsPerPixel = header.biBitCount;
        compressed_.planes = header.biPlanes;
        compressed_.width = static_cast<DWORD>(header.biWidth);
        compressed_.height = static_cast<DWORD>(header.biHeight);
        compressed_.familyValue[0] = compressed_.familyValue[1] = -1;
        compressed_.privateSize = QVMPEG_PRIVATESIZE;
        compressed_.isMpeg2 = facts.isMpeg2;
        compressed_.frameRate = information.frameRate;
        compressed_.pixelAspect = facts.pixelAspect;
        compressed_.fieldOrder = static_cast<DWORD>(facts.fieldOrder);
        compressed_.bitrate = information.bitrate;
        compressed_.profile = information.profile;
        compressed_.level = information.level;
    }
    ReleaseMutex(mutex_.get());
    return hr;
}

std::u16string CMpegVideoStream::Text(LONG kind) const {
    const auto& header = *reinterpret_cast<const BITMAPINFOHEADER*>(format_.data());
    switch (kind) {
        case 1:
            return isMpeg2_ ? u"MPEG 2" : u"MPEG 1";
        case 2:
            return Formatted(PictureText, header.biWidth, header.biHeight, static_cast<LONG>(header.biBitCount));
        default:
            return {};
    }
}

HRESULT CMpegVideoStream::QueryInterface(REFIID iid, void** object) {
    *object = nullptr;
    if (iid == IID_IUnknown || iid == InterfaceId<IQvFileStream> || iid == InterfaceId<IQvVideoStream>)
        *object = static_cast<IQvVideoStream*>(this);
    else if (iid == InterfaceId<IQvPictureStream>)
        *object = static_cast<IQvPictureStream*>(this);
    if (!*object) return E_NOINTERFACE;
    AddRef();
    return S_OK;
}

HRESULT CMpegVideoStream::GetFlags(DWORD* flags) {
    *flags = 0;
    return S_OK;
}

HRESULT CMpegVideoStream::GetStreamId(DWORD* kind, LONG* numberInKind, LONG* number) {
    if (kind) *kind = QVSTREAM_VIDEO;
    if (numberInKind) *numberInKind = numberInKind_;
    if (number) *number = number_;
    return S_OK;
}

HRESULT CMpegVideoStream::GetDuration(LONGLONG* duration) {
    *duration = duration_;
    return S_OK;
}

HRESULT CMpegVideoStream::GetStart(LONGLONG* start) {
    *start = 0;
    return S_OK;
}

HRESULT CMpegVideoStream::SetOwnerThread(DWORD) { return S_OK; }

HRESULT CMpegVideoStream::Close() {
    const bool isOurs = WaitForSingleObject(mutex_.get(), LongestClose) != WAIT_TIMEOUT;
    if (!isOurs) return QV_E_BUSY;
    graph_.Close();
    lastFrame_ = -1;
    lastPicture_.Reset();
    ReleaseMutex(mutex_.get());
    return S_OK;
}

HRESULT CMpegVideoStream::GetFrameRate(double* rate) {
    *rate = extra_.frameRate;
    return S_OK;
}

HRESULT CMpegVideoStream::GetFrameCount(LONGLONG* frames) {
    *frames = frameCount_;
    return S_OK;
}

HRESULT CMpegVideoStream::GetFormat(BITMAPINFO* format, DWORD formatSize, DWORD* formatNeeded,
                                    QVVIDEO_FORMAT_EXTRA* extra, DWORD extraSize, DWORD* extraNeeded) {
    if (format_.empty()) return E_FAIL;
    return PutVideoFormat(reinterpret_cast<const BITMAPINFOHEADER*>(format_.data()), extra_, format, formatSize,
                          formatNeeded, extra, extraSize, extraNeeded);
}

/// Makes the wanted frame the next one of the graph.
HRESULT CMpegVideoStream::MoveTo(LONGLONG frame) {
    if (frame < nextFrame_ || frame >= nextFrame_ + NearFrames) {
        const HRESULT hr = AxFuncSeekStream(&graph_.Info(), frame, nullptr, 0);
        if (SUCCEEDED(hr)) nextFrame_ = frame;
        return hr;
    }
    for (; nextFrame_ < frame; ++nextFrame_) {
        ComPtr<IMediaPicture> skipped;
        const HRESULT hr = AxFuncGetPicture(&graph_.Info(), skipped.Out());
        if (hr != S_OK) return hr;
    }
    return S_OK;
}

HRESULT CMpegVideoStream::ReadFrame(LONGLONG frame, void** bits, LONG* pitch, const BITMAPINFO** format,
                                    const QVVIDEO_FORMAT_EXTRA** extra, LONGLONG* delivered, DWORD flags,
                                    const QVVIDEO_COMPRESSED_FORMAT*) {
    if (flags & QVREADFRAME_COMPRESSED) return S_FALSE;
    WaitForSingleObject(mutex_.get(), INFINITE);
    HRESULT hr = graph_ ? S_OK : QV_E_OPEN;
    if (SUCCEEDED(hr) && (frame != lastFrame_ || !lastBits_)) {
        DWORD size = 0;
        lastFrame_ = -1;
        lastPicture_.Reset();
        hr = MoveTo(frame);
        if (hr == S_OK) hr = AxFuncGetFrameBits(&graph_.Info(), &lastBits_, &size);
        if (hr == S_OK) {
            lastFrame_ = frame;
            nextFrame_ = frame + 1;
        }
    }
    if (hr != S_OK) {
        ReleaseMutex(mutex_.get());
        return hr;
    }
    *bits = lastBits_;
    if (pitch) *pitch = 0;
    if (format) *format = reinterpret_cast<const BITMAPINFO*>(format_.data());
    if (extra) *extra = &extra_;
    if (delivered) *delivered = frame;
    return S_OK;
}

HRESULT CMpegVideoStream::ReadPicture(LONGLONG frame, IMediaPicture** picture) {
    WaitForSingleObject(mutex_.get(), INFINITE);
    HRESULT hr = graph_ ? S_OK : QV_E_OPEN;
    if (SUCCEEDED(hr) && (frame != lastFrame_ || !lastPicture_)) {
        lastFrame_ = -1;
        lastBits_ = nullptr;
        hr = MoveTo(frame);
        if (hr == S_OK) hr = AxFuncGetPicture(&graph_.Info(), lastPicture_.Out());
        if (hr == S_OK) {
            lastFrame_ = frame;
            nextFrame_ = frame + 1;
        }
    }
    if (hr == S_OK) *picture = ComPtr(lastPicture_).Detach();
    ReleaseMutex(mutex_.get());
    return hr;
}

HRESULT CMpegVideoStream::UnlockFrame(DWORD unlock) {
    if (unlock) ReleaseMutex(mutex_.get());
    return S_OK;
}

HRESULT CMpegVideoStream::GetCompressedFormat(const QVVIDEO_COMPRESSED_FORMAT** format, DWORD* size) {
    *format = reinterpret_cast<const QVVIDEO_COMPRESSED_FORMAT*>(&compressed_);
    *size = sizeof compressed_;
    return S_OK;
}

HRESULT CMpegVideoStream::GetAspect(double* aspect) {
    *aspect = 1.0;
    return S_OK;
}
