#include "plugins/effects/dc_offset.h"

#include <algorithm>
#include <cmath>

#include "kernel/audio/sample_types.h"

namespace {

constexpr float OffsetStep = 3.0518509e-5f;  // the float just below 1/32767

/// An offset in whole steps of the samples, so that it is the same for all of them.
double WholeSteps(double offset, const WAVEFORMATEX& format) {
    if (format.wFormatTag != WAVE_FORMAT_PCM) return offset;
    const double fullScale = QvAudio_GetNormalizeFactor(format.wBitsPerSample);
    const double steps = format.wBitsPerSample == 16 ? 32767.0 : fullScale;
    return std::trunc(offset * steps) / fullScale;
}

}  // namespace

void DCOffsetParams::Limit() {
    mode = std::clamp(mode, 0, 1);
    offset8 = std::clamp(offset8, -128, 127);
    offset16 = std::clamp(offset16, -32768, 32767);
    offset = std::clamp(offset, -8388608, 8388607);
}

void DCOffsetCore::Start(const WAVEFORMATEX& format, const Params& params, const Measurement& known) {
    format_ = format;
    Change(params, known);
}

void DCOffsetCore::Change(const Params& params, const Measurement& known) {
    sums_ = {};
    framesMeasured_ = 0;
    const float fixed = static_cast<float>(params.offset) * OffsetStep;
    for (WORD channel = 0; channel < MostChannels; ++channel)
        offsets_[channel] = WholeSteps(params.mode == 1 ? -known[channel] : fixed, format_);
}

void DCOffsetCore::Process(std::vector<double>& sound) {
    for (std::size_t frame = 0; frame < sound.size(); frame += format_.nChannels)
        for (WORD channel = 0; channel < format_.nChannels; ++channel) sound[frame + channel] += offsets_[channel];
}

void DCOffsetCore::Measure(const std::vector<double>& sound) {
    for (std::size_t frame = 0; frame < sound.size(); frame += format_.nChannels)
        for (WORD channel = 0; channel < format_.nChannels; ++channel) sums_[channel] += sound[frame + channel];
    framesMeasured_ += static_cast<LONGLONG>(sound.size() / format_.nChannels);
}

DCOffsetCore::Measurement DCOffsetCore::Finish() const {
    Measurement means{};
    if (framesMeasured_ > 0)
        for (WORD channel = 0; channel < MostChannels; ++channel)
            means[channel] = static_cast<float>(sums_[channel] / static_cast<double>(framesMeasured_));
    return means;
}
