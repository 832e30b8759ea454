#include "app/conversion/audio_render_source.h"

#include <algorithm>

#include "app/conversion/plain_format.h"

HRESULT AudioRenderSource::Init(IUnknown* stream) {
    HRESULT hr = stream->QueryInterface(InterfaceId<IQvAudioStream>, stream_.OutVoid());
    if (FAILED(hr)) return hr;
    if (hr = stream_->GetSampleCount(&sourceFrames_); FAILED(hr)) return hr;
    DWORD size = 0;
    if (hr = stream_->GetFormat(&format_, sizeof format_, &size, nullptr, 0, nullptr); FAILED(hr)) return hr;
    const bool isPlain = IsPlainFormat(format_);
    format_ = PlainFormat(format_);
    if (!isPlain) hr = stream_->SetOutputFormat(&format_, nullptr);
    sourceFrames_ = std::max<LONGLONG>(sourceFrames_, 0);
    totalFrames_ = sourceFrames_;
    return FAILED(hr) ? hr : S_OK;
}

void AudioRenderSource::SetRange(LONGLONG start, LONGLONG length) {
    const LONGLONG left = std::max<LONGLONG>(sourceFrames_ - start, 0);
    totalFrames_ = length > 0 ? std::min(length, left) : left;
}

HRESULT AudioRenderSource::Read(LONGLONG position, void* buffer, DWORD frames, DWORD* framesRead) {
    *framesRead = 0;
    const HRESULT hr = stream_->ReadSamples(position, buffer, frames, framesRead);
    if (SUCCEEDED(hr)) position_ += *framesRead;
    return hr;
}
