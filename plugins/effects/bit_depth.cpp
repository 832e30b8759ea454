#include "plugins/effects/bit_depth.h"

#include <algorithm>
#include <cmath>

#include "kernel/audio/sample_types.h"
#include "platform/base/clock.h"

namespace {

constexpr double AmplitudeOfDither[] = {0, 1, 2, 2, 2, 2147483647};
constexpr double DrawScale = 1.0 / (1LL << 33);
constexpr double ShapedAmplitude = 0.6;
constexpr double HighpassWeight = 0.99;
constexpr DWORD HighestUnshapedRate = 32000;  // below it the noise would be moved to where it is heard

LONG SignificantBits(LONG type) {
    return type == QVSAMPLE_FLOAT32 ? 24 : QvAudio_BitsFromSampleType(static_cast<QVSAMPLETYPE>(type));
}

double Rounded(double value) { return std::trunc(value + std::copysign(0.5, value)); }

}  // namespace

void BitDepthParams::Limit() {
    sampleType = std::clamp<LONG>(sampleType, QVSAMPLE_PCM8, QVSAMPLE_FLOAT64);
    const bool isNone = sampleType > QVSAMPLE_PCM32 && sampleType < QVSAMPLE_FLOAT32;
    if (isNone) sampleType = QVSAMPLE_PCM16;
    dither = std::clamp<LONG>(dither, DITHER_NONE, DITHER_GAUSSIAN);
    noiseShaping = std::clamp<LONG>(noiseShaping, SHAPING_OFF, SHAPING_LOUDNESS);
}

WAVEFORMATEX BitDepthCore::OutputFormat(const WAVEFORMATEX& input, const Params& params) {
    return FormatOfSampleType(static_cast<QVSAMPLETYPE>(params.sampleType), input.nChannels, input.nSamplesPerSec);
}

LONG BitDepthCore::OutputBytes(LONG inputBytes, const WAVEFORMATEX&, const Params&) { return inputBytes; }

void BitDepthCore::Start(const WAVEFORMATEX& format, const Params& params) {
    format_ = format;
    Change(params);
}

void BitDepthCore::Change(const Params& params) {
    params_ = params;
    if (format_.nSamplesPerSec <= HighestUnshapedRate) params_.noiseShaping = SHAPING_OFF;
    steps_ = params.sampleType == QVSAMPLE_FLOAT64 ? 0 : std::ldexp(1, SignificantBits(params.sampleType) - 1);
    amplitude_ = AmplitudeOfDither[params.dither] * DrawScale;
    if (params_.noiseShaping != SHAPING_OFF) amplitude_ *= ShapedAmplitude;
    lastNoise_ = 0;
    random_ = Random(GetTickCount());
    errors_.assign(format_.nChannels, {});
}

void BitDepthCore::Process(std::vector<double>& sound) {
    if (steps_ == 0) return;
    for (std::size_t frame = 0; frame < sound.size(); frame += format_.nChannels) {
        const double noise = Noise();
        for (WORD channel = 0; channel < format_.nChannels; ++channel)
            sound[frame + channel] = Round(sound[frame + channel] * steps_, noise, errors_[channel]) / steps_;
    }
}

/// In steps.
double BitDepthCore::Noise() {
    switch (params_.dither) {
        case DITHER_NONE:
            return 0;
        case DITHER_TRIANGULAR:
            return (CentredDraw() + CentredDraw()) * amplitude_;
        case DITHER_HIGHPASS:
            return lastNoise_ = CentredDraw() * amplitude_ - HighpassWeight * lastNoise_;
        case DITHER_GAUSSIAN:
            return GaussianDraw() * amplitude_;
        default:
            return CentredDraw() * amplitude_;
    }
}

double BitDepthCore::GaussianDraw() {
    const auto draw = [this] { return (random_.Draw() & 0xFFFF) * 2 / 65535.0 - 1; };
    for (;;) {
        const double u = draw(), v = draw(), square = u * u + v * v;
        if (square < 1 && square > 0) return v * std::sqrt(-2 * std::log(square) / square);
    }
}

/// The errors of the samples before are taken back, so that what is left of them lies where ears are dull.
double BitDepthCore::Round(double sample, double noise, Errors& errors) const {
    if (params_.noiseShaping == SHAPING_OFF) return Rounded(sample + noise);
    double wanted = sample - errors.last;
    if (params_.noiseShaping == SHAPING_LOUDNESS) {
        wanted += errors.older;
        errors.older = 0.75 * errors.last;
    }
    const double rounded = Rounded(wanted + noise);
    errors.last = rounded - wanted;
    return rounded;
}
