#include "plugins/effects/normalize.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr double Headroom = 0.999;
constexpr double LeastMeasured = 1e-10;
constexpr double LoudestDither = 4 / 32768.0;
constexpr double PowerSeconds = 0.2;
const double LeastPower = std::pow(10, -4.5);  // pauses don't count

}  // namespace

void NormalizeParams::Limit() {
    mode = std::clamp(mode, 0, 1);
    level = std::clamp(level, -6000, 0);
}

void NormalizeCore::Start(const WAVEFORMATEX& format, const Params& params, Measurement known) {
    format_ = format;
    params_ = params;
    inertia_ = std::pow(0.1, 1 / (PowerSeconds * format.nSamplesPerSec));
    power_ = peak_ = powerSum_ = 0;
    powerCount_ = 0;
    limiter_.Start(format.nChannels, format.nSamplesPerSec);
    silentFrames_ = PeakLimiter::Delay;
    Change(params, known);
}

void NormalizeCore::Change(const Params& params, Measurement known) {
    if (params.mode != params_.mode) return Start(format_, params, known);
    params_ = params;
    const double measured = IsByLoudness() && known > 0 ? std::sqrt(known) : known;
    gain_ = std::pow(10, params.level / 2000.0) / (measured > LeastMeasured ? measured : 1) * Headroom;
}

void NormalizeCore::Process(std::vector<double>& sound) {
    for (double& sample : sound) sample *= gain_;
    if (!IsByLoudness()) return;
    for (std::size_t i = 0; i < sound.size(); i += format_.nChannels) limiter_.Process(&sound[i]);
    const std::size_t frames = sound.size() / format_.nChannels;
    const auto silent = static_cast<unsigned>(std::min<std::size_t>(frames, silentFrames_));
    silentFrames_ -= silent;
    sound.erase(sound.begin(), sound.begin() + silent * format_.nChannels);
}

void NormalizeCore::Drain(std::vector<double>& sound) {
    sound.assign(IsByLoudness() ? PeakLimiter::Delay * format_.nChannels : 0, 0.0);
    Process(sound);
}

void NormalizeCore::Measure(const std::vector<double>& sound) {
    if (!IsByLoudness()) {
        for (const double sample : sound) peak_ = std::max(peak_, std::abs(sample));
        return;
    }
    for (std::size_t i = 0; i < sound.size(); i += format_.nChannels) {
        double power = 0;
        for (WORD channel = 0; channel < format_.nChannels; ++channel) power += sound[i + channel] * sound[i + channel];
        power_ = power / format_.nChannels * (1 - inertia_) + inertia_ * power_;
        if (power_ <= LeastPower) continue;
        powerSum_ += power_;
        ++powerCount_;
    }
}

NormalizeCore::Measurement NormalizeCore::Finish() const {
    // What holds nothing but a pause stays as it is: by loudness it would become quieter still, and by its peak the
    // dither of an empty track as loud as music.
    const double target = std::pow(10, params_.level / 2000.0) * Headroom;
    if (IsByLoudness() && powerCount_ == 0 && power_ > 0) return static_cast<float>(target * target);
    if (!IsByLoudness() && peak_ > 0 && peak_ <= LoudestDither) return static_cast<float>(target);
    const double level = IsByLoudness() ? powerSum_ / static_cast<double>(std::max<LONGLONG>(powerCount_, 1)) : peak_;
    return level > 0 ? static_cast<float>(level) : 1.0f;
}
