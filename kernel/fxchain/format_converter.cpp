#include "kernel/fxchain/format_converter.h"

#include <algorithm>

#include "kernel/audio/channels.h"
#include "kernel/audio/convert.h"

FormatConverter::FormatConverter(const WAVEFORMATEX& from, const WAVEFORMATEX& to, ComPtr<ChainAllocator> allocator)
    : from_(from), to_(to), allocator_(std::move(allocator)) {}

/// The rate changes in the layout and with the channels that the sound has.
HRESULT FormatConverter::Resample(const BYTE*& data, LONG& frames, bool isDiscontinuous) {
    const QVSAMPLETYPE type = QvAudio_GetSampleType(&from_);
    const auto srcRate = static_cast<LONG>(from_.nSamplesPerSec), dstRate = static_cast<LONG>(to_.nSamplesPerSec);
    HRESULT hr = S_OK;
    if (!stream_) {
        tQVRESAMPLEINSTANCE* opened = nullptr;
        hr = QvAudio_ResampleOpen(&opened, type, srcRate, dstRate, from_.nChannels, QVRESAMPLE_LINEAR);
        stream_.reset(opened);
    } else if (isDiscontinuous) {
        hr = QvAudio_ResampleReset(stream_.get(), type, srcRate, dstRate, from_.nChannels, TRUE);
        if (FAILED(hr)) stream_.release();  // closed already
    }
    if (FAILED(hr)) return hr;
    const auto most = static_cast<std::size_t>(static_cast<LONGLONG>(frames) * dstRate / srcRate + 3);
    resampled_.resize(most * from_.nBlockAlign);
    frames = static_cast<LONG>(QvAudio_ResampleEx(stream_.get(), resampled_.data(), data, frames));
    data = resampled_.data();
    return S_OK;
}

HRESULT FormatConverter::ConvertFrames(BYTE* out, const BYTE* in, LONG frames) {
    if (from_.nChannels == to_.nChannels) return QvAudio_Copy(&to_, out, &from_, in, frames, 1.0f);
    const bool isReduced = from_.nChannels > to_.nChannels;
    const WAVEFORMATEX middle = FormatOfSampleType(QvAudio_GetSampleType(isReduced ? &from_ : &to_),
                                                   std::min(from_.nChannels, to_.nChannels), to_.nSamplesPerSec);
    between_.resize(static_cast<std::size_t>(frames) * middle.nBlockAlign);
    if (isReduced) {
        const HRESULT hr = QvAudio_ChannelChange(between_.data(), to_.nChannels, in, &from_, frames);
        return FAILED(hr) ? hr : QvAudio_Copy(&to_, out, &middle, between_.data(), frames, 1.0f);
    }
    const HRESULT hr = QvAudio_Copy(&middle, between_.data(), &from_, in, frames, 1.0f);
    return FAILED(hr) ? hr : QvAudio_ChannelChange(out, to_.nChannels, between_.data(), &middle, frames);
}

HRESULT FormatConverter::Convert(IMediaSample& sample, const std::function<HRESULT(IMediaSample&)>& take) {
    BYTE* data = nullptr;
    HRESULT hr = sample.GetPointer(&data);
    if (FAILED(hr)) return hr;
    bool isDiscontinuous = sample.IsDiscontinuity() == S_OK;
    const BYTE* next = data;
    LONG frames = sample.GetActualDataLength() / from_.nBlockAlign;
    const LONG frameSize = from_.nBlockAlign;
    if (from_.nSamplesPerSec != to_.nSamplesPerSec) hr = Resample(next, frames, isDiscontinuous);
    while (SUCCEEDED(hr) && frames > 0) {
        ComPtr<ChainSample> converted;
        hr = allocator_->Take(converted);
        if (FAILED(hr)) return hr;
        BYTE* out = nullptr;
        converted->GetPointer(&out);
        const LONG count = std::min(frames, converted->GetSize() / to_.nBlockAlign);
        if (count <= 0) return E_UNEXPECTED;
        hr = ConvertFrames(out, next, count);
        if (FAILED(hr)) return hr;
        converted->SetActualDataLength(count * to_.nBlockAlign);
        converted->SetDiscontinuity(std::exchange(isDiscontinuous, false));
        next += static_cast<std::size_t>(count) * static_cast<std::size_t>(frameSize);
        frames -= count;
        hr = take(*converted.Get());
    }
    return hr;
}
