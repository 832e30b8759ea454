#include "plugins/windowsmedia/streams.h"

#include <algorithm>
#include <cstring>
#include <mutex>

#include "kernel/runtime/results.h"
#include "platform/base/time_units.h"
#include "platform/media/windowsmedia/codecs.h"
#include "plugins/framework/mutex_guard.h"
#include "plugins/windowsmedia/class_ids.h"

namespace {

constexpr DWORD LongestClose = 5000;
/// So many pictures are passed over; beyond that a seek is quicker.
constexpr LONGLONG NearFrames = 90;

/// What writers put down for "as the codec likes it".
constexpr DWORD UsualBufferWindow = 3000;

struct OpenedStream {
    WM_OUTPUT_PROPS output;
    WM_STREAM_CONFIG stream;
    std::u16string codec;
    LONGLONG duration = 0;
    DWORD bitrate = 0;  ///< of the stream, or else of the file
};

HRESULT OpenReader(CWMReaderCallback& delivery, const std::string& path, DWORD rights, LONG number, bool isSound,
                   OpenedStream* opened) {
    if (const HRESULT hr = delivery.Open(path, rights); FAILED(hr)) return hr;
    const ComPtr<IWMReader> reader(delivery.Reader());
    const auto output = static_cast<DWORD>(number);
    HRESULT hr = reader->GetOutputProps(output, &opened->output);
    if (SUCCEEDED(hr) && opened->output.isSound != isSound) hr = E_UNEXPECTED;
    if (SUCCEEDED(hr) && !opened->output.hasDecoder) hr = isSound ? QV_E_AUDIOCODEC : QV_E_VIDEOCODEC;
    if (SUCCEEDED(hr)) hr = reader.As<IWMProfile>()->GetStream(output, &opened->stream);
    if (SUCCEEDED(hr)) hr = delivery.Select(output);
    if (FAILED(hr)) {
        delivery.Close();
        return hr;
    }
    const auto header = reader.As<IWMHeaderInfo>();
    WMAttribute value;
    if (SUCCEEDED(header->GetAttributeByName(0, u"Duration", &value)))
        opened->duration = static_cast<LONGLONG>(value.AsNumber());
    opened->bitrate = opened->stream.bitrate;
    if (!opened->bitrate && SUCCEEDED(header->GetAttributeByName(0, u"Bitrate", &value)))
        opened->bitrate = static_cast<DWORD>(value.AsNumber());
    opened->codec = isSound ? NameOfSound(opened->stream.sound.wFormatTag) : NameOfVideo(opened->stream.compression);
    return S_OK;
}

}  // namespace

// ---- Sound

HRESULT CWMAudioStream::Open(const std::string& path, LONG number, LONG numberInKind, DWORD rights) {
    std::lock_guard guard(lock_);
    position_ = -1;
    DropSample();
    OpenedStream opened;
    if (const HRESULT hr = OpenReader(*delivery_.Get(), path, rights, number, true, &opened); FAILED(hr)) return hr;
    const WAVEFORMATEX& format = opened.output.sound;
    information_.codec = opened.stream.sound.wFormatTag;
    information_.bitrate = opened.bitrate;
    information_.sampleRate = format.nSamplesPerSec;
    information_.channels = format.nChannels;
    facts_ = {.number = number,
              .numberInKind = numberInKind,
              .flags = 2,
              .byteRate = opened.bitrate / 8,
              .codec = opened.codec};
    SetFormat(format.nChannels, format.nSamplesPerSec, format.wBitsPerSample,
              static_cast<LONGLONG>(static_cast<double>(opened.duration) * 1e-7 * format.nSamplesPerSec + 0.5));
    facts_.duration = opened.duration;
    return S_OK;
}

HRESULT CWMAudioStream::Close() {
    delivery_->Interrupt();
    std::lock_guard guard(lock_);
    delivery_->Close();
    DropSample();
    position_ = -1;
    return S_OK;
}

void CWMAudioStream::DropSample() {
    sample_ = {};
    taken_ = 0;
}

LONGLONG CWMAudioStream::TimeOf(LONGLONG sample) const { return TimeOfCount(sample, Format().nSamplesPerSec); }

HRESULT CWMAudioStream::ReadSamples(LONGLONG position, void* buffer, DWORD frames, DWORD* framesRead) {
    std::lock_guard guard(lock_);
    *framesRead = 0;
    if (!delivery_->Reader()) return QV_E_OPEN;
    if (position < 0) return E_INVALIDARG;
    if (position >= facts_.count) return S_FALSE;
    frames = static_cast<DWORD>(std::min<LONGLONG>(frames, facts_.count - position));
    if (frames == 0) return S_OK;
    if (position != position_) {
        DropSample();
        position_ = -1;
        if (const HRESULT hr = delivery_->Start(TimeOf(position), TimeOf(frames)); FAILED(hr)) return hr;
        position_ = position;
    }
    const DWORD block = Format().nBlockAlign;
    auto* out = static_cast<BYTE*>(buffer);
    while (*framesRead < frames) {
        BYTE* bytes = nullptr;
        DWORD length = 0;
        if (sample_.buffer) sample_.buffer->GetBufferAndLength(&bytes, &length);
        const DWORD count = std::min((length - taken_) / block, frames - *framesRead);
        if (count == 0) {
            DropSample();
            const HRESULT hr = delivery_->Next(&sample_);
            if (hr == S_OK) continue;
            if (FAILED(hr)) position_ = -1;
            return *framesRead && hr == S_FALSE ? S_OK : hr;
        }
        std::memcpy(out, bytes + taken_, std::size_t{count} * block);
        out += std::size_t{count} * block;
        taken_ += count * block;
        *framesRead += count;
        position_ += count;
    }
    return S_OK;
}

HRESULT CWMAudioStream::GetInfo(const void** record, DWORD* size) {
    *record = &information_;
    *size = sizeof information_;
    return S_OK;
}

// ---- Pictures

HRESULT CWMVideoStream::Open(const std::string& path, LONG number, LONG numberInKind, DWORD rights) {
    const MutexGuard guard(frameLock_.get());
    sample_ = {};
    OpenedStream opened;
    if (const HRESULT hr = OpenReader(*delivery_.Get(), path, rights, number, false, &opened); FAILED(hr)) return hr;
    const BITMAPINFOHEADER& picture = opened.output.picture;
    averageTime_ = opened.output.averageTime;
    const double rate = UnitsPerSecond / static_cast<double>(averageTime_);
    facts_ = {.number = number, .numberInKind = numberInKind, .byteRate = opened.bitrate / 8, .codec = opened.codec};
    // A single picture can be shorter than the rate says.
    const auto count = static_cast<LONGLONG>(static_cast<double>(opened.duration) * 1e-7 * rate + 0.00001);
    SetFormat(picture, rate, opened.output.pixelAspect, -1, std::max<LONGLONG>(count, opened.duration > 0));
    facts_.duration = opened.duration;

    const WM_STREAM_CONFIG& stream = opened.stream;
    compressed_ = {};
    compressed_.size = 72;
    compressed_.family = CLSID_WMReaderClass;
    compressed_.codec = stream.compression;
    compressed_.bitsPerPixel = picture.biBitCount;
    compressed_.width = picture.biWidth;
    compressed_.height = picture.biHeight;
    compressed_.pixelAspect = opened.output.pixelAspect;
    compressed_.familyValue[0] = compressed_.familyValue[1] = -1;
    compressed_.privateSize = QVWMF_PRIVATESIZE;
    compressed_.frameRate = rate;
    compressed_.bitrate = opened.bitrate;
    compressed_.quality = stream.quality;
    const LONGLONG spacing = stream.keyFrameSpacing > 0 ? stream.keyFrameSpacing : UnitsPerSecond;
    compressed_.secondsPerKeyFrame = static_cast<DWORD>(std::max<LONGLONG>(spacing / UnitsPerSecond, 1));
    compressed_.bufferWindow = stream.bufferWindow == WM_DEFAULT_BUFFER ? UsualBufferWindow : stream.bufferWindow;
    return S_OK;
}

HRESULT CWMVideoStream::Close() {
    delivery_->Interrupt();
    const MutexGuard guard(frameLock_.get(), LongestClose);
    if (!guard) return QV_E_BUSY;
    delivery_->Close();
    sample_ = {};
    return S_OK;
}

/// Makes the picture that shows at that frame the pending one.
HRESULT CWMVideoStream::MoveTo(LONGLONG frame) {
    if (!delivery_->Reader()) return QV_E_OPEN;
    if (frame < 0) return E_INVALIDARG;
    if (frame >= facts_.count) return S_FALSE;
    const LONGLONG time = frame * averageTime_;
    if (!sample_.buffer || time < sample_.start || time >= sample_.start + NearFrames * averageTime_) {
        sample_ = {};
        if (const HRESULT hr = delivery_->Start(time, averageTime_); FAILED(hr)) return hr;
    }
    while (!sample_.buffer || sample_.end <= time) {
        WMSample next;
        const HRESULT hr = delivery_->Next(&next);
        sample_ = std::move(next);
        if (hr != S_OK) return hr;
    }
    return S_OK;
}

HRESULT CWMVideoStream::ReadFrame(LONGLONG frame, void** bits, LONG* pitch, const BITMAPINFO** format,
                                  const QVVIDEO_FORMAT_EXTRA** extra, LONGLONG* delivered, DWORD flags,
                                  const QVVIDEO_COMPRESSED_FORMAT*) {
    if (flags & QVREADFRAME_COMPRESSED) return S_FALSE;
    MutexGuard guard(frameLock_.get());
    BYTE* buffer = nullptr;
    DWORD length = 0;
    HRESULT hr = MoveTo(frame);
    if (hr == S_OK) hr = sample_.buffer->GetBufferAndLength(&buffer, &length);
    if (hr != S_OK) return hr;
    *bits = buffer;
    if (pitch) *pitch = 0;
    if (format) *format = reinterpret_cast<const BITMAPINFO*>(format_.data());
    if (extra) *extra = &extra_;
    if (delivered) *delivered = sample_.start / averageTime_;
    guard.Keep();
    return S_OK;
}

HRESULT CWMVideoStream::ReadPicture(LONGLONG frame, IMediaPicture** picture) {
    const MutexGuard guard(frameLock_.get());
    const HRESULT hr = MoveTo(frame);
    if (hr == S_OK) *picture = sample_.buffer.As<IMediaPicture>().Detach();
    return hr;
}

HRESULT CWMVideoStream::GetCompressedFormat(const QVVIDEO_COMPRESSED_FORMAT** format, DWORD* size) {
    *format = reinterpret_cast<const QVVIDEO_COMPRESSED_FORMAT*>(&compressed_);
    *size = sizeof compressed_;
    return S_OK;
}
