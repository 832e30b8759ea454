#include "plugins/framework/stream.h"

#include <cstring>

#include "platform/base/time_units.h"

namespace {

LONGLONG DurationOf(LONGLONG count, double rate) { return rate > 0 ? TimeOfCount(count, rate) : 0; }

}  // namespace

void AudioStreamBase::SetFormat(WORD channels, DWORD rate, WORD bits, LONGLONG sampleCount) {
    const auto alignment = static_cast<WORD>(channels * bits / 8);
    format_ = {WAVE_FORMAT_PCM, channels, rate, alignment * rate, alignment, bits, 0};
    facts_.count = sampleCount;
    facts_.duration = DurationOf(sampleCount, rate);
}

HRESULT AudioStreamBase::GetSampleCount(LONGLONG* frames) {
    *frames = facts_.count;
    return S_OK;
}

HRESULT AudioStreamBase::GetFormat(WAVEFORMATEX* format, DWORD formatSize, DWORD* formatNeeded,
                                   QVAUDIO_FORMAT_EXTRA* extra, DWORD extraSize, DWORD* extraNeeded) {
    if (formatNeeded) *formatNeeded = sizeof format_;
    if (extraNeeded) *extraNeeded = sizeof extra_;
    if ((format && formatSize < sizeof format_) || (extra && extraSize < sizeof extra_)) return E_OUTOFMEMORY;
    if (format) *format = format_;
    if (extra) *extra = extra_;
    return S_OK;
}

HRESULT AudioStreamBase::SetOutputFormat(const WAVEFORMATEX* format, const QVAUDIO_FORMAT_EXTRA*) {
    const bool isOwn = !format || (format->wFormatTag == format_.wFormatTag && format->nChannels == format_.nChannels &&
                                   format->nSamplesPerSec == format_.nSamplesPerSec &&
                                   format->wBitsPerSample == format_.wBitsPerSample);
    return isOwn ? S_OK : S_FALSE;
}

HRESULT AudioStreamBase::GetFormatPointers(const WAVEFORMATEX** format, const QVAUDIO_FORMAT_EXTRA** extra) {
    if (format) *format = &format_;
    if (extra) *extra = &extra_;
    return S_OK;
}

VideoStreamBase::VideoStreamBase(IQvReadFile& file)
    : FileStreamBase(file), frameLock_(CreateMutex(nullptr, FALSE, nullptr)) {}

void VideoStreamBase::SetFormat(const BITMAPINFOHEADER& header, double rate, double pixelAspect, LONG fieldOrder,
                                LONGLONG frameCount) {
    const DWORD behind =
        header.biCompression == BI_BITFIELDS ? 3 * DWORD{sizeof(DWORD)} : header.biClrUsed * DWORD{sizeof(RGBQUAD)};
    const auto* bytes = reinterpret_cast<const BYTE*>(&header);
    format_.assign(bytes, bytes + header.biSize + behind);
    extra_ = {sizeof extra_, -1, 0, fieldOrder, rate, pixelAspect > 0 ? pixelAspect : 1.0, {}};
    facts_.count = frameCount;
    facts_.duration = DurationOf(frameCount, rate);
}

void* VideoStreamBase::FindInterface(REFIID iid) {
    return iid == InterfaceId<IQvPictureStream> && !GivesPictures() ? nullptr : FileStreamBase::FindInterface(iid);
}

HRESULT VideoStreamBase::GetFrameRate(double* rate) {
    *rate = extra_.frameRate;
    return S_OK;
}

HRESULT VideoStreamBase::GetFrameCount(LONGLONG* frames) {
    *frames = facts_.count;
    return S_OK;
}

HRESULT VideoStreamBase::GetFormat(BITMAPINFO* format, DWORD formatSize, DWORD* formatNeeded,
                                   QVVIDEO_FORMAT_EXTRA* extra, DWORD extraSize, DWORD* extraNeeded) {
    if (format_.empty()) return E_FAIL;
    if (formatNeeded) *formatNeeded = static_cast<DWORD>(format_.size());
    if (extraNeeded) *extraNeeded = sizeof extra_;
    if ((format && formatSize < format_.size()) || (extra && extraSize < sizeof extra_)) return E_OUTOFMEMORY;
    if (format) std::memcpy(format, format_.data(), format_.size());
    if (extra) *extra = extra_;
    return S_OK;
}

HRESULT VideoStreamBase::UnlockFrame(DWORD unlock) {
    if (unlock) ReleaseMutex(frameLock_.get());
    return S_OK;
}

HRESULT VideoStreamBase::GetAspect(double* aspect) {
    *aspect = 1.0;
    return S_OK;
}
