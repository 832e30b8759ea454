#include "plugins/framework/film_sources.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "kernel/image/pixeltype.h"
#include "kernel/runtime/results.h"

namespace {

constexpr double RateTolerance = 0.001;  ///< in frames of the source

/// Streams tell rates that were made of whole 100-ns units: at 29.97 a picture would be lost within half a minute.
double ExactRate(double rate) {
    for (const double unit : {1.0, 1000.0 / 1001}) {
        const double exact = std::round(rate / unit) * unit;
        if (std::abs(exact - rate) < rate * 1e-5) return exact;
    }
    return rate;
}

}  // namespace

HRESULT PictureSource::Open(ComPtr<IQvVideoStream> stream, FrameRate rate, bool wantsBitmaps) {
    stream_ = std::move(stream);
    if (!wantsBitmaps) pictures_ = stream_.As<IQvPictureStream>();
    rate_ = rate;
    if (!stream_) return S_OK;
    DWORD size = 0, extraSize = 0;
    QVVIDEO_FORMAT_EXTRA extra{};
    HRESULT hr = stream_->GetFormat(nullptr, 0, &size, nullptr, 0, nullptr);
    if (FAILED(hr)) return hr;
    format_.resize(std::max<std::size_t>(size, sizeof(BITMAPINFOHEADER)));
    hr = stream_->GetFormat(reinterpret_cast<BITMAPINFO*>(format_.data()), size, &size, &extra, sizeof extra,
                            &extraSize);
    if (extra.pixelAspect > 0) pixelAspect_ = extra.pixelAspect;
    if (SUCCEEDED(hr)) hr = stream_->GetFrameRate(&sourceRate_);
    if (SUCCEEDED(hr)) hr = stream_->GetFrameCount(&sourceFrames_);
    // A still shows for a second.
    sourceRate_ = sourceRate_ > 0 ? ExactRate(sourceRate_) : 1;
    return hr;
}

DWORD PictureSource::ImageBytes() const {
    return static_cast<DWORD>(PaddedRowSize(Format()) * std::abs(Format()->biHeight));
}

LONGLONG PictureSource::FrameCount() const {
    return static_cast<LONGLONG>(std::llround(static_cast<double>(sourceFrames_) / sourceRate_ * Rate()));
}

/// Films of cinemas repeat pictures on discs to reach the rate of television. Where fewer are wanted, the next one
/// takes the place of a repeated one, or it would be left out.
HRESULT PictureSource::NextPicture(LONGLONG frame, LONGLONG sourceFrame) {
    ComPtr<IMediaPicture> picture;
    const HRESULT hr = pictures_->ReadPicture(sourceFrame, picture.Out());
    if (hr != S_OK) return hr;
    const double end = static_cast<double>(frame + 1) / Rate() * sourceRate_ - RateTolerance;
    const bool wantsFewer = sourceRate_ > Rate();
    while (wantsFewer && picture.Get() == shown_.Get() && static_cast<double>(++sourceFrame) < end) {
        ComPtr<IMediaPicture> next;
        if (pictures_->ReadPicture(sourceFrame, next.Out()) != S_OK) break;
        picture = std::move(next);
    }
    shown_ = std::move(picture);
    return S_OK;
}

HRESULT PictureSource::WithFrame(LONGLONG frame, const Take& take) {
    const auto sourceFrame = static_cast<LONGLONG>(static_cast<double>(frame) / Rate() * sourceRate_ + RateTolerance);
    if (pictures_) {
        const HRESULT hr = NextPicture(frame, sourceFrame);
        return hr == S_OK ? take(shown_.Get(), nullptr) : hr;
    }
    void* bits = nullptr;
    LONG pitch = 0;
    HRESULT hr = stream_->ReadFrame(sourceFrame, &bits, &pitch, nullptr, nullptr, nullptr, 0, nullptr);
    if (hr != S_OK) return hr;
    hr = take(nullptr, InOrder(static_cast<const BYTE*>(bits), pitch));
    stream_->UnlockFrame(1);
    return hr;
}

/// The rows from the bottom up, each padded to whole DWORDs.
const void* PictureSource::InOrder(const BYTE* bits, LONG pitch) {
    const LONG rows = std::abs(Format()->biHeight), rowBytes = PaddedRowSize(Format()), distance = std::abs(pitch);
    if (pitch == 0 || pitch == rowBytes) return bits;
    ordered_.resize(static_cast<std::size_t>(rows) * static_cast<std::size_t>(rowBytes));
    for (LONG row = 0; row < rows; ++row)
        std::memcpy(ordered_.data() + LONGLONG{row} * rowBytes,
                    bits + LONGLONG{pitch < 0 ? rows - 1 - row : row} * distance,
                    static_cast<std::size_t>(std::min(rowBytes, distance)));
    return ordered_.data();
}

HRESULT SoundSource::Open(ComPtr<IQvAudioStream> stream, FrameRate rate) {
    stream_ = std::move(stream);
    rate_ = rate;
    if (!stream_) return S_OK;
    DWORD size = 0;
    HRESULT hr = stream_->GetFormat(&format_, sizeof format_, &size, nullptr, 0, nullptr);
    if (SUCCEEDED(hr)) hr = stream_->GetSampleCount(&samples_);
    return FAILED(hr) ? hr : format_.nBlockAlign && format_.nSamplesPerSec ? S_OK : E_INVALIDARG;
}

LONGLONG SoundSource::FrameCount() const {
    return static_cast<LONGLONG>(std::llround(static_cast<double>(samples_) / format_.nSamplesPerSec * rate_.Value()));
}

HRESULT SoundSource::ReadFrame(LONGLONG frame, std::vector<BYTE>* buffer) {
    const double end = static_cast<double>(frame + 1) * format_.nSamplesPerSec * rate_.denominator / rate_.numerator;
    return ReadTo(std::llround(end), true, buffer);
}

HRESULT SoundSource::ReadSecond(std::vector<BYTE>* buffer) {
    return ReadTo(position_ + format_.nSamplesPerSec, false, buffer);
}

HRESULT SoundSource::ReadTo(LONGLONG end, bool isFilled, std::vector<BYTE>* buffer) {
    const auto wanted = static_cast<DWORD>(std::max<LONGLONG>(end - position_, 0));
    buffer->assign(std::size_t{wanted} * format_.nBlockAlign, format_.wBitsPerSample == 8 ? 128 : 0);
    DWORD got = 0;
    while (got < wanted && !hasEnded_) {
        DWORD read = 0;
        const HRESULT hr = stream_->ReadSamples(
            position_ + got, buffer->data() + std::size_t{got} * format_.nBlockAlign, wanted - got, &read);
        if (FAILED(hr)) return hr;
        got += read;
        hasEnded_ = hr == S_FALSE || read == 0;
    }
    if (!isFilled) buffer->resize(std::size_t{got} * format_.nBlockAlign);
    position_ += isFilled ? wanted : got;
    return S_OK;
}

HRESULT BeginFilmPass(IQvRenderSink& sink, LPCWSTR text, LONGLONG total) {
    if (const auto regions = ComPtr(&sink).As<IQvRenderSinkRegions>()) {
        const QVRENDER_REGION whole{0, total, total, 0, {}};
        regions->SetRegionCount(1);
        regions->SetRegion(0, &whole);
    }
    return sink.BeginPass(text, total);
}

LONGLONG FrameCount(const PictureSource& pictures, const SoundSource& sound) {
    return pictures ? pictures.FrameCount() : sound ? sound.FrameCount() : 0;
}

HRESULT FeedFilm(PictureSource& pictures, SoundSource& sound, const PictureSource::Take& takePicture,
                 const SoundSource::Take& takeSound) {
    std::vector<BYTE> buffer;
    bool isEmpty = true;
    const auto pass = [&](HRESULT hr) {
        isEmpty &= buffer.empty();
        return SUCCEEDED(hr) && !buffer.empty() ? takeSound(buffer.data(), static_cast<DWORD>(buffer.size())) : hr;
    };
    for (LONGLONG frame = 0; pictures; ++frame) {
        HRESULT hr = pictures.WithFrame(frame, takePicture);
        if (FAILED(hr)) return hr;
        if (hr != S_OK) break;
        isEmpty = false;
        if (sound) hr = pass(sound.ReadFrame(frame, &buffer));
        if (FAILED(hr)) return hr;
    }
    while (sound && !sound.HasEnded())
        if (const HRESULT hr = pass(sound.ReadSecond(&buffer)); FAILED(hr)) return hr;
    return isEmpty ? QV_E_READ : S_OK;
}
