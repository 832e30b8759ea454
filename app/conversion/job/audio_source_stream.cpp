#include "app/conversion/job/audio_source_stream.h"

#include <algorithm>
#include <cstring>
#include <numeric>

#include "app/conversion/job/channel_mix.h"
#include "kernel/audio/convert.h"
#include "kernel/audio/sample_types.h"

namespace {

/// Source frames that are interpolated at once.
constexpr DWORD BlockFrames = 4096;
/// Interpolation after a jump begins this much earlier, so that its filters have settled.
constexpr LONGLONG SettlingFrames = 2048;

constexpr float FullLevel = 1.0f;

}  // namespace

HRESULT AudioSourceStream::Init(ComPtr<AudioRenderSource> source, const WAVEFORMATEX& format, LONGLONG start,
                                LONGLONG length) {
    const WAVEFORMATEX& from = source->OutputFormat();
    if (!format.nSamplesPerSec || !from.nSamplesPerSec) return E_INVALIDARG;
    if (!CanMixChannels(from.nChannels, format.nChannels)) return E_NOTIMPL;
    if (!QvAudio_GetCopyFunction(&format, &from)) return E_NOTIMPL;
    const LONGLONG common = std::gcd<LONGLONG, LONGLONG>(from.nSamplesPerSec, format.nSamplesPerSec);
    upper_ = from.nSamplesPerSec / common;
    lower_ = format.nSamplesPerSec / common;
    format_ = format;
    format_.cbSize = 0;
    length_ = std::max<LONGLONG>(length, 0);
    source_ = std::move(source);
    SetStart(start);
    isPartOfRecording_ = start_ > 0 && length_ > 0 && FramesInRange() > 0;
    return S_OK;
}

void AudioSourceStream::SetStart(LONGLONG start) {
    start_ = std::max<LONGLONG>(start, 0);
    source_->SetRange(start_ * upper_ / lower_, length_ * upper_ / lower_);
}

void* AudioSourceStream::FindInterface(REFIID iid) {
    if (iid == InterfaceId<IQvFileStream>) return static_cast<IQvFileStream*>(this);
    return ComObject::FindInterface(iid);
}

HRESULT AudioSourceStream::GetStreamId(DWORD* kind, LONG* numberInKind, LONG* number) {
    if (kind) *kind = QVSTREAM_AUDIO;
    if (numberInKind) *numberInKind = 0;
    if (number) *number = 0;
    return S_OK;
}

LONGLONG AudioSourceStream::FramesInRange() const {
    const LONGLONG left = std::max<LONGLONG>(source_->SourceFrames() * lower_ / upper_ - start_, 0);
    return length_ > 0 ? std::min(length_, left) : left;
}

HRESULT AudioSourceStream::GetSampleCount(LONGLONG* frames) {
    *frames = FramesInRange();
    return S_OK;
}

HRESULT AudioSourceStream::GetFormat(WAVEFORMATEX* format, DWORD formatSize, DWORD* formatNeeded, QVAUDIO_FORMAT_EXTRA*,
                                     DWORD, DWORD* extraNeeded) {
    if (format && formatSize >= sizeof format_) *format = format_;
    if (formatNeeded) *formatNeeded = sizeof format_;
    if (extraNeeded) *extraNeeded = 0;
    return S_OK;
}

HRESULT AudioSourceStream::GetFormatPointers(const WAVEFORMATEX** format, const QVAUDIO_FORMAT_EXTRA** extra) {
    return source_->Stream()->GetFormatPointers(format, extra);
}

HRESULT AudioSourceStream::GetInfo(const void** record, DWORD* size) {
    ComPtr<IQvAudioStreamInfo> information;
    const HRESULT hr = source_->Stream()->QueryInterface(InterfaceId<IQvAudioStreamInfo>, information.OutVoid());
    return FAILED(hr) ? hr : information->GetInfo(record, size);
}

/// Fills sourceBytes_ with as many frames as are asked for, or with the last ones of the source.
HRESULT AudioSourceStream::ReadSource(LONGLONG position, DWORD frames, DWORD* framesRead) {
    const std::size_t alignment = source_->OutputFormat().nBlockAlign;
    sourceBytes_.resize(frames * alignment);
    *framesRead = 0;
    while (*framesRead < frames) {
        DWORD got = 0;
        const HRESULT hr = source_->Read(position + *framesRead, sourceBytes_.data() + *framesRead * alignment,
                                         frames - *framesRead, &got);
        if (FAILED(hr)) return hr;
        *framesRead += got;
        if (hr == S_FALSE || got == 0) break;
    }
    return S_OK;
}

HRESULT AudioSourceStream::ReadSourceNumbers(LONGLONG position, DWORD frames, Frames& out) {
    DWORD got = 0;
    const HRESULT hr = ReadSource(position, frames, &got);
    if (FAILED(hr)) return hr;
    const WAVEFORMATEX& format = source_->OutputFormat();
    const tQVAUDIOCOPYFUNC toNumbers = QvAudio_GetCopyFunction2(QVSAMPLE_FLOAT64, QvAudio_GetSampleType(&format));
    if (!toNumbers) return E_NOTIMPL;
    out.resize(std::size_t{got} * format.nChannels);
    toNumbers(out.data(), sourceBytes_.data(), static_cast<LONG>(out.size()), FullLevel);
    return S_OK;
}

/// Begins where a frame of the source and one of ours fall together.
HRESULT AudioSourceStream::SeekInterpolated(LONGLONG position) {
    const LONG channels = source_->OutputFormat().nChannels;
    if (!resampler_) {
        // Tones above half the new rate would come back lower. From 48,000 to 44,100 Hz hardly anything lies there,
        // and the filter would change more than it saves.
        const DWORD filter = lower_ * 10 < upper_ * 9 ? QVRESAMPLE_FILTER6 : 0;
        tQVRESAMPLEINSTANCE* stream = nullptr;
        const HRESULT hr = QvAudio_ResampleOpen(&stream, QVSAMPLE_FLOAT64, static_cast<LONG>(upper_),
                                                static_cast<LONG>(lower_), channels, QVRESAMPLE_SINC | filter);
        if (FAILED(hr)) return hr;
        resampler_.reset(stream);
    } else if (const HRESULT hr = QvAudio_ResampleReset(resampler_.get(), QVSAMPLE_NONE, 0, 0, 0, TRUE); FAILED(hr)) {
        resampler_.release();
        return hr;
    }
    const LONGLONG block = std::max<LONGLONG>(position - SettlingFrames, 0) / lower_;
    waiting_.clear();
    waitingPosition_ = block * lower_;
    sourcePosition_ = block * upper_;
    hasEnded_ = false;
    return S_OK;
}

HRESULT AudioSourceStream::InterpolateNextBlock() {
    Frames source;
    const HRESULT hr = ReadSourceNumbers(sourcePosition_, BlockFrames, source);
    if (FAILED(hr)) return hr;
    const std::size_t channels = source_->OutputFormat().nChannels;
    const LONG got = static_cast<LONG>(source.size() / channels);
    sourcePosition_ += got;

    const std::size_t before = waiting_.size();
    const LONG room = static_cast<LONG>((got + 64) * lower_ / upper_ + 64);
    waiting_.resize(before + static_cast<std::size_t>(room) * channels);
    double* const out = waiting_.data() + before;
    LONGLONG made = got ? QvAudio_ResampleEx(resampler_.get(), out, source.data(), got) : 0;
    if (static_cast<DWORD>(got) < BlockFrames) {
        hasEnded_ = true;
        made += QvAudio_Resample_Sinc(QVSAMPLE_FLOAT64, static_cast<LONG>(channels),
                                      out + made * static_cast<LONGLONG>(channels), room - static_cast<LONG>(made),
                                      nullptr, 0, resampler_.get());
    }
    waiting_.resize(before + static_cast<std::size_t>(std::max<LONGLONG>(made, 0)) * channels);
    return S_OK;
}

HRESULT AudioSourceStream::ReadInterpolated(LONGLONG position, DWORD frames) {
    const std::size_t channels = source_->OutputFormat().nChannels;
    const auto waitingEnd = [&] { return waitingPosition_ + static_cast<LONGLONG>(waiting_.size() / channels); };
    if (waitingPosition_ < 0 || position < waitingPosition_ || position > waitingEnd() + BlockFrames) {
        if (const HRESULT hr = SeekInterpolated(position); FAILED(hr)) return hr;
    }
    while (!hasEnded_ && waitingEnd() < position + frames) {
        if (const HRESULT hr = InterpolateNextBlock(); FAILED(hr)) return hr;
    }
    const auto offsetOf = [&](LONGLONG frame) {
        return std::min(static_cast<std::size_t>(frame - waitingPosition_) * channels, waiting_.size());
    };
    const auto from = waiting_.begin() + static_cast<std::ptrdiff_t>(offsetOf(position));
    const auto to = waiting_.begin() + static_cast<std::ptrdiff_t>(offsetOf(position + frames));
    frames_.assign(from, to);
    waitingPosition_ += (to - waiting_.begin()) / static_cast<std::ptrdiff_t>(channels);
    waiting_.erase(waiting_.begin(), to);
    return S_OK;
}

HRESULT AudioSourceStream::ReadSamples(LONGLONG position, void* buffer, DWORD frames, DWORD* framesRead) {
    DWORD ignored = 0;
    if (!framesRead) framesRead = &ignored;
    *framesRead = 0;
    if (position < 0) return E_INVALIDARG;
    if (length_ > 0) frames = static_cast<DWORD>(std::clamp<LONGLONG>(length_ - position, 0, frames));
    if (frames == 0) return S_FALSE;
    const bool mayBeBehind = position == 0 && isPartOfRecording_;
    const HRESULT hr = ReadFrom(start_ + position, buffer, frames, framesRead);
    if (hr != S_FALSE || !mayBeBehind) return hr;
    // Whoever listens to a part sees how long the recording is, not how much of it effects cut: what would begin behind
    // the rest is the end of it.
    SetStart(source_->SourceFrames() * lower_ / upper_ - length_);
    return ReadFrom(start_, buffer, frames, framesRead);
}

HRESULT AudioSourceStream::ReadFrom(LONGLONG position, void* buffer, DWORD frames, DWORD* framesRead) {
    const WAVEFORMATEX& from = source_->OutputFormat();
    if (upper_ == lower_ && from.nChannels == format_.nChannels) {
        DWORD got = 0;
        if (const HRESULT hr = ReadSource(position, frames, &got); FAILED(hr)) return hr;
        if (got) QvAudio_Copy(&format_, buffer, &from, sourceBytes_.data(), static_cast<LONG>(got), FullLevel);
        *framesRead = got;
        return got ? S_OK : S_FALSE;
    }

    const HRESULT hr =
        upper_ == lower_ ? ReadSourceNumbers(position, frames, frames_) : ReadInterpolated(position, frames);
    if (FAILED(hr)) return hr;
    const std::size_t got = frames_.size() / from.nChannels;
    if (got == 0) return S_FALSE;
    mixed_.resize(got * format_.nChannels);
    MixChannels(frames_.data(), from.nChannels, mixed_.data(), format_.nChannels, got);
    QvAudio_GetCopyFunction2(QvAudio_GetSampleType(&format_), QVSAMPLE_FLOAT64)(
        buffer, mixed_.data(), static_cast<LONG>(mixed_.size()), FullLevel);
    *framesRead = static_cast<DWORD>(got);
    return S_OK;
}
