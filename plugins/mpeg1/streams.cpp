#include "plugins/mpeg1/streams.h"

#include "kernel/runtime/results.h"
#include "plugins/mpeg1/params.h"

namespace {

constexpr DWORD LongestClose = 2000;
/// So many frames are decoded and dropped; beyond that a seek is quicker.
constexpr LONGLONG NearFrames = 100;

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
    if (hr == VFW_E_NO_DECOMPRESSOR) return kind == QVSTREAM_AUDIO ? QV_E_AUDIOCODEC : QV_E_VIDEOCODEC;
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
    position_ = 0;
    LONGLONG sampleCount = 0;
    HRESULT hr = graph_.Open(path, QVSTREAM_AUDIO, numberInKind);
    if (SUCCEEDED(hr)) hr = AxFuncGetNumSamples(&graph_.Info(), &sampleCount);
    if (FAILED(hr)) return hr;
    const WAVEFORMATEX& decoded = *graph_.Info().audioFormat;
    information_.bitrate = graph_.Info().bitrate;
    facts_ = {.number = number, .numberInKind = numberInKind, .byteRate = information_.bitrate / 8, .codec = u"MPEG"};
    SetFormat(decoded.nChannels, decoded.nSamplesPerSec, 16, sampleCount);
    return S_OK;
}

HRESULT CMpegAudioStream::Close() {
    std::lock_guard guard(lock_);
    graph_.Close();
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

HRESULT CMpegVideoStream::Open(const std::string& path, LONG number, LONG numberInKind, const PictureFacts& facts) {
    WaitForSingleObject(frameLock_.get(), INFINITE);
    nextFrame_ = 0;
    lastFrame_ = -1;
    LONGLONG frameCount = 0;
    HRESULT hr = graph_.Open(path, QVSTREAM_VIDEO, numberInKind);
    if (SUCCEEDED(hr)) hr = AxFuncGetNumSamples(&graph_.Info(), &frameCount);
    if (SUCCEEDED(hr)) {
        const AXFUNC_INFO& information = graph_.Info();
        const BITMAPINFOHEADER& header = *information.videoFormat;
        facts_ = {.number = number,
                  .numberInKind = numberInKind,
                  .byteRate = information.bitrate / 8,
                  .codec = information.isMpeg2 ? u"MPEG 2" : u"MPEG 1"};
        SetFormat(header, information.frameRate, facts.pixelAspect, facts.fieldOrder, frameCount);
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
    ReleaseMutex(frameLock_.get());
    return hr;
}

HRESULT CMpegVideoStream::Close() {
    const bool isOurs = WaitForSingleObject(frameLock_.get(), LongestClose) != WAIT_TIMEOUT;
    if (!isOurs) return QV_E_BUSY;
    graph_.Close();
    lastFrame_ = -1;
    lastPicture_.Reset();
    ReleaseMutex(frameLock_.get());
    return S_OK;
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
    WaitForSingleObject(frameLock_.get(), INFINITE);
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
        ReleaseMutex(frameLock_.get());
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
    WaitForSingleObject(frameLock_.get(), INFINITE);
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
    ReleaseMutex(frameLock_.get());
    return hr;
}

HRESULT CMpegVideoStream::GetCompressedFormat(const QVVIDEO_COMPRESSED_FORMAT** format, DWORD* size) {
    *format = reinterpret_cast<const QVVIDEO_COMPRESSED_FORMAT*>(&compressed_);
    *size = sizeof compressed_;
    return S_OK;
}
