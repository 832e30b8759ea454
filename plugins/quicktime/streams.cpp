#include "plugins/quicktime/streams.h"

#include <algorithm>
#include <cmath>
#include <mutex>
#include <tuple>

#include "kernel/runtime/results.h"
#include "platform/base/text.h"
#include "platform/media/quicktime/codes.h"
#include "plugins/framework/mutex_guard.h"
#include "plugins/framework/server.h"
#include "plugins/quicktime/class_ids.h"

namespace {

constexpr DWORD LongestClose = 2000;
constexpr UINT UncompressedText = 430;
constexpr DWORD ExternalData = 4;

}  // namespace

// ---- Sound

HRESULT CQTAudioStream::Open(const Movie& movie, LONG number, LONG numberInKind) {
    std::lock_guard guard(lock_);
    const MovieTrack& track = movie.tracks[static_cast<std::size_t>(number)];
    const HRESULT hr = MovieSound::Open(movie, static_cast<std::size_t>(number), &sound_);
    if (FAILED(hr)) return hr == E_OUTOFMEMORY ? hr : QV_E_AUDIOCODEC;
    facts_ = {.number = number,
              .numberInKind = numberInKind,
              .flags = 1 | (track.isElsewhere ? ExternalData : 0),
              .byteRate = track.byteRate,
              .codec = track.codec.empty() ? WidePlugInText(UncompressedText) : ToWide(track.codec)};
    SetFormat(track.channels, track.sampleRate, track.sampleBits, track.count);
    return S_OK;
}

HRESULT CQTAudioStream::Close() {
    std::lock_guard guard(lock_);
    sound_.reset();
    return S_OK;
}

HRESULT CQTAudioStream::ReadSamples(LONGLONG position, void* buffer, DWORD frames, DWORD* framesRead) {
    std::lock_guard guard(lock_);
    *framesRead = 0;
    if (!sound_) return QV_E_OPEN;
    if (position < 0) return E_INVALIDARG;
    if (position >= facts_.count) return S_FALSE;
    frames = static_cast<DWORD>(std::min<LONGLONG>(frames, facts_.count - position));
    const HRESULT hr = sound_->Read(position, buffer, frames);
    if (FAILED(hr)) return hr == E_FAIL ? QV_E_SAMPLES : hr;
    *framesRead = frames;
    return S_OK;
}

HRESULT CQTAudioStream::GetInfo(const void** record, DWORD* size) {
    *record = &information_;
    *size = sizeof information_;
    return S_OK;
}

// ---- Pictures

HRESULT CQTVideoStream::Open(const Movie& movie, LONG number, LONG numberInKind, DWORD byteRate) {
    const MutexGuard guard(frameLock_.get());
    shown_.Reset();
    const MovieTrack& track = movie.tracks[static_cast<std::size_t>(number)];
    const HRESULT hr = MoviePictures::Open(movie, static_cast<std::size_t>(number), &pictures_);
    if (FAILED(hr)) return hr == E_OUTOFMEMORY ? hr : QV_E_VIDEOCODEC;
    facts_ = {.number = number,
              .numberInKind = numberInKind,
              .flags = track.isElsewhere ? ExternalData : 0,
              .byteRate = byteRate,
              .codec = ToWide(track.codec)};
    const auto bytes = static_cast<DWORD>(track.width) * static_cast<DWORD>(track.height) * 4;
    const BITMAPINFOHEADER header{.biSize = sizeof header,
                                  .biWidth = track.width,
                                  .biHeight = track.height,
                                  .biPlanes = 1,
                                  .biBitCount = 32,
                                  .biSizeImage = bytes};
    const double rate = static_cast<double>(track.rateNumerator) / track.rateDenominator;
    SetFormat(header, rate, track.pixelAspect, track.fieldOrder, track.count);
    extra_.alpha = track.depth == 32 ? -1 : 0;  // movies don't say of which kind
    isAllKeys_ = track.isAllKeys;
    stored_.clear();
    compressed_ = {};
    compressed_.common = {.size = sizeof compressed_.common,
                          .family = CLSID_QTReaderClass,
                          .codec = track.code,
                          .bitsPerPixel = static_cast<DWORD>(track.depth),
                          .width = track.width,
                          .height = track.height,
                          .reserved1 = 0,
                          .pixelAspect = track.pixelAspect,
                          .familyValue = -1,
                          .familyWord = 0,
                          .reserved2 = 0,
                          .privateSize = QVQT_PRIVATESIZE,
                          .reserved3 = 0};
    return S_OK;
}

HRESULT CQTVideoStream::Close() {
    const MutexGuard guard(frameLock_.get(), LongestClose);
    if (!guard) return QV_E_BUSY;
    pictures_.reset();
    shown_.Reset();
    bits_ = {};
    return S_OK;
}

HRESULT CQTVideoStream::QueryCodec() { return compressed_.common.codec == MovieCode("SVQ1") ? S_FALSE : S_OK; }

HRESULT CQTVideoStream::ReadPicture(LONGLONG frame, IMediaPicture** picture) {
    const MutexGuard guard(frameLock_.get());
    if (!pictures_) return QV_E_OPEN;
    const HRESULT hr = pictures_->Read(frame, picture);
    return hr == E_FAIL ? QV_E_SAMPLES : hr;
}

HRESULT CQTVideoStream::ReadFrame(LONGLONG frame, void** bits, LONG* pitch, const BITMAPINFO** format,
                                  const QVVIDEO_FORMAT_EXTRA** extra, LONGLONG* delivered, DWORD flags,
                                  const QVVIDEO_COMPRESSED_FORMAT* wanted) {
    *bits = nullptr;
    const bool isStored = flags & QVREADFRAME_COMPRESSED;
    if (isStored && !IsStoredAs(wanted)) return S_FALSE;
    MutexGuard guard(frameLock_.get());
    ComPtr<IMediaPicture> picture;
    HRESULT hr = !pictures_ ? QV_E_OPEN
                 : isStored ? pictures_->ReadStored(frame, &stored_)
                            : ReadPicture(frame, picture.Out());
    if (hr != S_OK) return hr;
    if (!isStored && picture.Get() != shown_.Get()) {
        shown_.Reset();
        bits_.resize(Format().biSizeImage);
        if (hr = picture->CopyBits(bits_.data(), 32); FAILED(hr)) return hr;
        shown_ = std::move(picture);
    }
    *bits = isStored ? stored_.data() : bits_.data();
    if (pitch) *pitch = isStored ? static_cast<LONG>(stored_.size()) : 0;
    if (format) *format = reinterpret_cast<const BITMAPINFO*>(format_.data());
    if (extra) *extra = &extra_;
    if (delivered) *delivered = frame;
    guard.Keep();
    return S_OK;
}

HRESULT CQTVideoStream::UnlockFrame(DWORD unlock) {
    if (unlock) stored_.clear();
    return VideoStreamBase::UnlockFrame(unlock);
}

/// Whether a writer of that form could take the pictures over as they are. What either side leaves open fits.
bool CQTVideoStream::IsStoredAs(const QVVIDEO_COMPRESSED_FORMAT* wanted) const {
    const QVVIDEO_COMPRESSED_FORMAT& own = compressed_.common;
    if (!isAllKeys_ || !wanted || wanted->size == 0) return false;
    const auto facts = [](const QVVIDEO_COMPRESSED_FORMAT& format) {
        return std::tie(format.size, format.codec, format.bitsPerPixel, format.width, format.height);
    };
    const bool fitsValue = wanted->familyValue == own.familyValue || wanted->familyValue == -1 || own.familyValue == -1;
    const bool fitsWord = wanted->familyWord == own.familyWord || !wanted->familyWord || !own.familyWord;
    return wanted->family == own.family && facts(*wanted) == facts(own) && fitsValue && fitsWord;
}

HRESULT CQTVideoStream::GetCompressedFrameInfo(LONGLONG, void** information) {
    storedBytes_ = static_cast<DWORD>(stored_.size());
    *information = &storedBytes_;
    return stored_.empty() ? S_FALSE : S_OK;
}

HRESULT CQTVideoStream::GetCompressedFormat(const QVVIDEO_COMPRESSED_FORMAT** format, DWORD* size) {
    if (!compressed_.common.size) return E_FAIL;
    *format = &compressed_.common;
    *size = sizeof compressed_;
    return S_OK;
}
