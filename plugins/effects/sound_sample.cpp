/*
 * Carries sound between media samples and vectors of doubles, and decides which media types can
 * make that trip. A filter checks a type with IsEffectSound, reads its format with SoundFormatOf
 * and loads frames with LoadSound; DeliverPieces converts the result back into as many output
 * buffers as it takes. SampleMarks holds time stamps and flags between input and output, because
 * the two need not match one to one.
 */
#include "plugins/effects/sound_sample.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "kernel/audio/convert.h"

namespace {

constexpr ULONG PlainFormatBytes = 16;  // a format may end before its last field
constexpr double LoudestNumber = 1e30;
constexpr float FullLevel = 1.0f;

// Channels and rate stay the same, so QvAudio_Copy has only the sample type to convert.
WAVEFORMATEX NumbersOf(const WAVEFORMATEX& format) {
    return FormatOfSampleType(QVSAMPLE_FLOAT64, format.nChannels, format.nSamplesPerSec);
}

}  // namespace

bool HasSoundFormat(const AM_MEDIA_TYPE& type) {
    return type.majortype == MEDIATYPE_Audio && !type.bTemporalCompression && type.cbFormat >= PlainFormatBytes &&
           type.pbFormat;
}

// Goes by the format tag, not the subtype. PCM of 24 bits and extensible formats are refused.
bool IsEffectSound(const AM_MEDIA_TYPE& type) {
    if (!HasSoundFormat(type)) return false;
    const WAVEFORMATEX format = SoundFormatOf(type);
    if (format.nChannels < 1 || format.nChannels > 2 || format.nSamplesPerSec == 0) return false;
    if (format.wFormatTag == WAVE_FORMAT_PCM)
        return format.wBitsPerSample == 8 || format.wBitsPerSample == 16 || format.wBitsPerSample == 32;
    return format.wFormatTag == WAVE_FORMAT_IEEE_FLOAT && (format.wBitsPerSample == 32 || format.wBitsPerSample == 64);
}

// Call it only after HasSoundFormat, since it reads pbFormat unchecked. A block of 16 bytes leaves
// cbSize at 0. Block size and byte rate are worked out anew: 16-bit stereo at 44100 gives 4 and
// 176400, whatever the type claimed.
WAVEFORMATEX SoundFormatOf(const AM_MEDIA_TYPE& type) {
    WAVEFORMATEX format{};
    std::memcpy(&format, type.pbFormat, std::min<std::size_t>(type.cbFormat, sizeof format));
    format.nBlockAlign = static_cast<WORD>(format.wBitsPerSample / 8 * format.nChannels);
    format.nAvgBytesPerSec = format.nSamplesPerSec * format.nBlockAlign;
    format.cbSize = 0;
    return format;
}

MediaType WithSoundFormat(const MediaType& type, const WAVEFORMATEX& format) {
    MediaType changed(type.Get().majortype, type.Get().subtype, type.Get().formattype, format);
    changed.Get().bFixedSizeSamples = type.Get().bFixedSizeSamples;
    // One frame counts as a sample here, so the size must follow the new format and not the old
    // type.
    changed.Get().lSampleSize = format.nBlockAlign;
    return changed;
}

HRESULT LoadSound(const WAVEFORMATEX& format, const void* frames, LONG count, std::vector<double>& sound) {
    const WAVEFORMATEX numbers = NumbersOf(format);
    sound.resize(static_cast<std::size_t>(count) * format.nChannels);
    const HRESULT hr = QvAudio_Copy(&numbers, sound.data(), &format, frames, count, FullLevel);
    // A comparison with NaN is false, so NaN, infinity and anything beyond the limit all become 0.
    // This also runs when the copy failed; the caller has to look at the result.
    for (double& number : sound) number = std::abs(number) <= LoudestNumber ? number : 0;
    return hr;
}

HRESULT StoreSound(const WAVEFORMATEX& format, const double* sound, LONG count, void* frames) {
    const WAVEFORMATEX numbers = NumbersOf(format);
    return QvAudio_Copy(&format, frames, &numbers, sound, count, FullLevel);
}

// Several inputs may come before one output. The latest times replace earlier ones, a sample
// without times leaves them standing, and the flags add up.
void SampleMarks::Take(IMediaSample& from) {
    Span span{};
    if (SUCCEEDED(from.GetTime(&span.start, &span.end))) time_ = span;
    if (SUCCEEDED(from.GetMediaTime(&span.start, &span.end))) mediaTime_ = span;
    isSyncPoint_ |= from.IsSyncPoint() == S_OK;
    isDiscontinuity_ |= from.IsDiscontinuity() == S_OK;
}

// Each mark is given once and then forgotten. Of several pieces from one input just the first gets
// the times; the others get null, which also clears stamps left in a reused sample.
void SampleMarks::Give(IMediaSample& to) {
    const auto set = [&to](const std::optional<Span>& span, auto setter) {
        (to.*setter)(span ? &span->start : nullptr, span ? &span->end : nullptr);
    };
    set(std::exchange(time_, {}), &IMediaSample::SetTime);
    set(std::exchange(mediaTime_, {}), &IMediaSample::SetMediaTime);
    to.SetSyncPoint(std::exchange(isSyncPoint_, false));
    to.SetDiscontinuity(std::exchange(isDiscontinuity_, false));
}

HRESULT DeliverPieces(TransformOutputPin& output, const WAVEFORMATEX& format, const std::vector<double>& sound,
                      const std::function<void(IMediaSample&)>& finish) {
    const auto frames = static_cast<LONG>(sound.size() / format.nChannels);
    // Empty sound returns S_OK without asking for a buffer.
    for (LONG done = 0; done < frames;) {
        ComPtr<IMediaSample> sample;
        HRESULT hr = output.GetDeliveryBuffer(sample.Out(), nullptr, nullptr);
        if (FAILED(hr)) return hr;
        BYTE* data = nullptr;
        hr = sample->GetPointer(&data);
        if (FAILED(hr)) return hr;
        // With 1000 frames of 16-bit stereo and buffers of 2048 bytes, the pieces are 512 and 488
        // frames.
        const LONG piece = std::min(frames - done, sample->GetSize() / format.nBlockAlign);
        // A buffer smaller than one frame would otherwise keep the loop going for ever.
        if (piece <= 0) return VFW_E_BUFFER_NOTSET;
        hr = StoreSound(format, sound.data() + static_cast<std::ptrdiff_t>(done) * format.nChannels, piece, data);
        if (FAILED(hr)) return hr;
        sample->SetActualDataLength(piece * format.nBlockAlign);
        // Comes after the data and its length are set, and before the sample leaves for the next
        // filter.
        finish(*sample.Get());
        // Anything but S_OK: nobody wants more.
        hr = output.Deliver(*sample.Get());
        if (hr != S_OK) return hr;
        done += piece;
    }
    return S_OK;
}
