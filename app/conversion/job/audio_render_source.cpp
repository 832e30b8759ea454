#include "app/conversion/job/audio_render_source.h"

#include <algorithm>
#include <cstring>

#include "app/conversion/job/channel_mix.h"
#include "app/conversion/job/plain_format.h"
#include "kernel/audio/convert.h"
#include "kernel/runtime/results.h"
#include "platform/base/text.h"

namespace {

constexpr WORD MostEffectChannels = 2;
constexpr float FullLevel = 1.0f;

bool IsActive(const FxCopy& effect) { return !effect.isBypassed; }

/// Never more than there is room for, also where a plug-in counts bytes instead of frames.
HRESULT ReadFrames(IQvAudioStream& stream, LONGLONG position, void* buffer, DWORD frames, DWORD* framesRead) {
    const HRESULT hr = stream.ReadSamples(position, buffer, frames, framesRead);
    *framesRead = std::min(*framesRead, frames);
    return hr;
}

}  // namespace

HRESULT AudioRenderSource::Init(IUnknown* stream) {
    HRESULT hr = stream->QueryInterface(InterfaceId<IQvAudioStream>, stream_.OutVoid());
    if (FAILED(hr)) return hr;
    if (hr = stream_->GetSampleCount(&sourceFrames_); FAILED(hr)) return hr;
    DWORD size = 0;
    if (hr = stream_->GetFormat(&format_, sizeof format_, &size, nullptr, 0, nullptr); FAILED(hr)) return hr;
    const bool isPlain = IsPlainFormat(format_);
    format_ = PlainFormat(format_);
    if (!isPlain) hr = stream_->SetOutputFormat(&format_, nullptr);
    sourceFrames_ = inputFrames_ = std::max<LONGLONG>(sourceFrames_, 0);
    inputFormat_ = format_;
    return FAILED(hr) ? hr : S_OK;
}

void AudioRenderSource::SetRange(LONGLONG start, LONGLONG length) {
    start_ = start;
    length_ = length;
}

LONGLONG AudioRenderSource::SourceFrames() const {
    if (passes_.empty()) return sourceFrames_;
    if (hasEnded_) return KeptEnd();
    return static_cast<LONGLONG>(static_cast<double>(inputFrames_) * OutputFormat().nSamplesPerSec /
                                 inputFormat_.nSamplesPerSec);
}

LONGLONG AudioRenderSource::TotalFrames() const {
    const LONGLONG left = std::max<LONGLONG>(SourceFrames() - start_, 0);
    return length_ > 0 ? std::min(length_, left) : left;
}

WAVEFORMATEX AudioRenderSource::FormatLikeSource() const {
    const WAVEFORMATEX& output = OutputFormat();
    const QVSAMPLETYPE type = QvAudio_GetSampleType(&output);
    if (type != QVSAMPLE_FLOAT32) return output;
    return FormatOfSampleType(QvAudio_GetSampleType(&format_), output.nChannels, output.nSamplesPerSec);
}

HRESULT AudioRenderSource::Read(LONGLONG position, void* buffer, DWORD frames, DWORD* framesRead) {
    *framesRead = 0;
    const HRESULT hr = passes_.empty() ? ReadFrames(*stream_.Get(), position, buffer, frames, framesRead)
                                       : ReadProcessed(position, buffer, frames, framesRead);
    if (SUCCEEDED(hr)) position_ += *framesRead;
    return hr;
}

// ---- Effects

HRESULT AudioRenderSource::SetEffects(const std::vector<FxCopy>& effects, const std::string& folder,
                                      LONGLONG bufferDuration) {
    Close();
    folder_ = folder;
    if (effects.empty()) return S_OK;
    const bool isWorkedOn = std::any_of(effects.begin(), effects.end(), IsActive);
    // Effects take one channel or two.
    const WORD channels = isWorkedOn ? std::min(format_.nChannels, MostEffectChannels) : format_.nChannels;
    inputFormat_ = FormatOfSampleType(QVSAMPLE_FLOAT32, channels, format_.nSamplesPerSec);
    const HRESULT hr = BuildPasses(effects, bufferDuration);
    if (FAILED(hr)) Close();
    return hr;
}

HRESULT AudioRenderSource::BuildPasses(const std::vector<FxCopy>& effects, LONGLONG bufferDuration) {
    WAVEFORMATEX format = inputFormat_;
    const auto begin = [&] { return passes_.emplace_back(std::make_unique<EffectPass>())->Create(); };
    const auto open = [&] {
        const HRESULT hr = passes_.back()->Open(format, bufferDuration);
        format = passes_.back()->Output();
        return hr;
    };
    HRESULT hr = begin();
    for (auto effect = effects.begin(); SUCCEEDED(hr) && effect != effects.end(); ++effect) {
        if (!IsActive(*effect)) continue;
        bool measures = false;
        hr = passes_.back()->Add(*effect, &measures);
        if (FAILED(hr) || !measures) continue;
        hr = open();
        if (SUCCEEDED(hr)) hr = begin();
        if (SUCCEEDED(hr)) hr = passes_.back()->AddMeasured(*effect);
    }
    return FAILED(hr) ? hr : open();
}

void AudioRenderSource::KeepLength() {
    for (const auto& pass : passes_) pass->KeepLength();
}

/// An effect may fail hard while it goes: then it isn't there any more for another try.
void AudioRenderSource::Close() {
    file_.reset();
    kept_.clear();
    const auto passes = std::exchange(passes_, {});
    for (const auto& pass : passes) pass->Close();
}

HRESULT AudioRenderSource::RunPrescans(IQvRenderSink& sink) {
    for (std::size_t i = 0; i + 1 < passes_.size(); ++i)
        if (const HRESULT hr = RunPrescan(i, sink); FAILED(hr)) return hr;
    return S_OK;
}

HRESULT AudioRenderSource::RunPrescan(std::size_t index, IQvRenderSink& sink) {
    EffectPass& pass = *passes_[index];
    // An effect that only measures leaves the sound as it is: the next pass reads the same again.
    auto output = pass.EffectCount() > 1 ? std::make_unique<PassFile>(folder_) : nullptr;
    char text[64];
    FormatBounded(text, sizeof text, "Prescan Pass %d", static_cast<int>(index) + 1);
    HRESULT hr = sink.BeginPass(ToWide(text).c_str(), inputFrames_);
    if (SUCCEEDED(hr)) hr = pass.Start();

    std::vector<BYTE> made;
    LONGLONG written = 0;
    const auto store = [&] {
        written += static_cast<LONGLONG>(made.size() / pass.Output().nBlockAlign);
        const HRESULT result = output ? output->Write(made) : S_OK;
        made.clear();
        return result;
    };
    for (LONGLONG position = 0; SUCCEEDED(hr);) {
        hr = ReadInput(position, inputFormat_.nSamplesPerSec);
        if (FAILED(hr) || inputRead_ == 0) break;
        position += inputRead_;
        hr = pass.Process(input_.data(), inputRead_, made);
        if (SUCCEEDED(hr)) hr = store();
        if (SUCCEEDED(hr)) hr = sink.Progress(position);
    }
    if (SUCCEEDED(hr)) hr = pass.End(made);
    if (SUCCEEDED(hr)) hr = store();
    ComPtr<IStream> measurement;
    if (SUCCEEDED(hr)) hr = pass.GetMeasurement(measurement);
    if (FAILED(hr)) return hr;
    passes_[index + 1]->SetMeasurement(std::move(measurement));
    if (output) {
        file_ = std::move(output);
        inputFormat_ = pass.Output();
        inputFrames_ = written;
    }
    return S_OK;
}

HRESULT AudioRenderSource::Rewind() {
    position_ = 0;
    if (passes_.empty()) return S_OK;
    // Nobody needs the effects that have measured any more.
    while (passes_.size() > 1) {
        const std::unique_ptr<EffectPass> measured = std::move(passes_.front());
        passes_.erase(passes_.begin());
        measured->Close();
    }
    return StartLastPass();
}

HRESULT AudioRenderSource::StartLastPass() {
    kept_.clear();
    keptStart_ = inputPosition_ = 0;
    hasEnded_ = false;
    return failure_ = passes_.back()->Start();
}

LONGLONG AudioRenderSource::KeptEnd() const {
    return keptStart_ + static_cast<LONGLONG>(kept_.size() / OutputFormat().nBlockAlign);
}

HRESULT AudioRenderSource::ProcessMore() {
    HRESULT hr = ReadInput(inputPosition_, inputFormat_.nSamplesPerSec);
    if (FAILED(hr)) return hr;
    inputPosition_ += inputRead_;
    if (inputRead_ > 0) return passes_.back()->Process(input_.data(), inputRead_, kept_);
    hr = passes_.back()->End(kept_);
    hasEnded_ = SUCCEEDED(hr);
    return hr;
}

/// Keeps a second, and moves the rest only when another one has gathered.
void AudioRenderSource::ForgetBefore(LONGLONG position) {
    const WAVEFORMATEX& format = OutputFormat();
    const LONGLONG second = format.nSamplesPerSec, unneeded = std::min(position, KeptEnd()) - second - keptStart_;
    if (unneeded < second) return;
    kept_.erase(kept_.begin(), kept_.begin() + unneeded * format.nBlockAlign);
    keptStart_ += unneeded;
}

HRESULT AudioRenderSource::ReadProcessed(LONGLONG position, void* buffer, DWORD frames, DWORD* framesRead) {
    if (FAILED(failure_)) return failure_;
    if (position < keptStart_)
        if (const HRESULT hr = StartLastPass(); FAILED(hr)) return hr;
    while (!hasEnded_ && KeptEnd() < position + frames) {
        ForgetBefore(position);
        if (failure_ = ProcessMore(); FAILED(failure_)) return failure_;
    }
    const std::size_t alignment = OutputFormat().nBlockAlign;
    *framesRead = static_cast<DWORD>(std::clamp<LONGLONG>(KeptEnd() - position, 0, frames));
    if (*framesRead == 0) return S_FALSE;
    std::memcpy(buffer, kept_.data() + static_cast<std::size_t>(position - keptStart_) * alignment,
                *framesRead * alignment);
    ForgetBefore(position);
    return S_OK;
}

// ---- What a pass reads

/// Into input_; no frames at the end.
HRESULT AudioRenderSource::ReadInput(LONGLONG position, DWORD frames) {
    inputRead_ = 0;
    input_.resize(std::size_t{frames} * inputFormat_.nBlockAlign);
    if (!file_) return ReadSource(position, frames);
    DWORD bytes = 0;
    const HRESULT hr =
        file_->Read(position * inputFormat_.nBlockAlign, input_.data(), static_cast<DWORD>(input_.size()), &bytes);
    inputRead_ = bytes / inputFormat_.nBlockAlign;
    return hr;
}

HRESULT AudioRenderSource::ReadSource(LONGLONG position, DWORD frames) {
    sourceBytes_.resize(std::size_t{frames} * format_.nBlockAlign);
    DWORD read = 0;
    const HRESULT hr = ReadFrames(*stream_.Get(), position, sourceBytes_.data(), frames, &read);
    if (FAILED(hr)) return hr;
    inputRead_ = read;
    if (read == 0) return S_OK;
    if (format_.nChannels == inputFormat_.nChannels)
        return QvAudio_Copy(&inputFormat_, input_.data(), &format_, sourceBytes_.data(), static_cast<LONG>(read),
                            FullLevel);
    const tQVAUDIOCOPYFUNC toNumbers = QvAudio_GetCopyFunction2(QVSAMPLE_FLOAT64, QvAudio_GetSampleType(&format_));
    if (!toNumbers) return E_NOTIMPL;
    numbers_.resize(std::size_t{read} * format_.nChannels);
    mixed_.resize(std::size_t{read} * inputFormat_.nChannels);
    toNumbers(numbers_.data(), sourceBytes_.data(), static_cast<LONG>(numbers_.size()), FullLevel);
    MixChannels(numbers_.data(), format_.nChannels, mixed_.data(), inputFormat_.nChannels, read);
    QvAudio_GetCopyFunction2(QVSAMPLE_FLOAT32, QVSAMPLE_FLOAT64)(input_.data(), mixed_.data(),
                                                                 static_cast<LONG>(mixed_.size()), FullLevel);
    return S_OK;
}
