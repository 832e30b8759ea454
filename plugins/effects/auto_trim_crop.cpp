#include "plugins/effects/auto_trim_crop.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr LONG Off = -8000;

/// Without a threshold silence counts as sound, too.
double Amplitude(LONG level) { return level > Off ? std::pow(10, level / 2000.0) : -1; }

}  // namespace

void AutoTrimCropParams::Limit() {
    function = std::clamp<LONG>(function, TRIM_ENDS, TRIM_LENGTH);
    for (LONG* fade : {&fadeIn, &fadeOut}) *fade = std::clamp(*fade, 0, 5000);
    for (LONG* level : {&attack, &release}) *level = std::clamp(*level, Off, 0);
    silence = std::clamp(silence, 0, 600);
    length = std::clamp(length, 0, 48000);
}

WAVEFORMATEX AutoTrimCropCore::OutputFormat(const WAVEFORMATEX& input, const Params&) { return input; }

LONG AutoTrimCropCore::OutputBytes(LONG inputBytes, const WAVEFORMATEX&, const Params&) { return inputBytes * 4; }

void AutoTrimCropCore::Start(const WAVEFORMATEX& format, const Params& params, const Measurement& known) {
    format_ = format;
    frame_ = 0;
    measured_ = windowStart_ = 0;
    firstLoud_ = lastLoud_ = -1;
    phrases_.clear();
    isInPhrase_ = false;
    windowPeak_ = 0;
    Change(params, known);
}

void AutoTrimCropCore::Change(const Params& params, const Measurement& known) {
    params_ = params;
    const LONGLONG rate = format_.nSamplesPerSec;
    fadeIn_ = std::max<LONGLONG>(params.fadeIn * rate / 1000, 1);
    fadeOut_ = std::max<LONGLONG>(params.fadeOut * rate / 1000, 1);
    attack_ = Amplitude(params.attack);
    release_ = Amplitude(params.release);
    known_ = known;
    region_ = 0;
}

// Measuring

void AutoTrimCropCore::Measure(const std::vector<double>& sound) {
    for (std::size_t i = 0; i < sound.size(); i += format_.nChannels) {
        double peak = 0;
        for (WORD channel = 0; channel < format_.nChannels; ++channel)
            peak = std::max(peak, std::abs(sound[i + channel]));
        MeasureFrame(peak);
    }
}

void AutoTrimCropCore::MeasureFrame(double peak) {
    if (firstLoud_ < 0 && peak > attack_) firstLoud_ = measured_;
    if (peak > release_) lastLoud_ = measured_;
    windowPeak_ = std::max(windowPeak_, peak);
    ++measured_;
    if (measured_ - windowStart_ >= format_.nSamplesPerSec / 10) EndWindow();
}

/// Phrases begin and end with a tenth of a second. None ends where the next one would begin at once: with the release
/// above the attack every second piece of quiet speech would be cut.
void AutoTrimCropCore::EndWindow() {
    if (isInPhrase_ && windowPeak_ < std::min(attack_, release_)) {
        phrases_.back().last = windowStart_;
        isInPhrase_ = false;
    } else if (!isInPhrase_ && windowPeak_ >= attack_) {
        const LONGLONG pause = params_.silence * LONGLONG{format_.nSamplesPerSec} / 10;
        const bool goesOn = !phrases_.empty() && windowStart_ - phrases_.back().last < pause;
        if (!goesOn) phrases_.push_back({windowStart_, windowStart_});
        isInPhrase_ = true;
    }
    windowStart_ = measured_;
    windowPeak_ = 0;
}

AutoTrimCropCore::Measurement AutoTrimCropCore::Finish() const {
    if (measured_ == 0) return known_;
    switch (params_.function) {
        case TRIM_ENDS:
            return {AudiblePart(), measured_};
        case TRIM_PAUSES:
            return {Phrases(), measured_};
        default:
            return {Excerpt(), measured_};
    }
}

/// None in a recording that never gets loud enough: it is better kept as it is than lost.
std::vector<TrimRegion> AutoTrimCropCore::AudiblePart() const {
    if (firstLoud_ < 0 || lastLoud_ < 0) return {};
    return {{std::max<LONGLONG>(firstLoud_ - fadeIn_, 0), std::min(lastLoud_ + fadeOut_, measured_)}};
}

std::vector<TrimRegion> AutoTrimCropCore::Phrases() const {
    std::vector<TrimRegion> phrases = phrases_;
    if (isInPhrase_) phrases.back().last = measured_;
    return phrases;
}

std::vector<TrimRegion> AutoTrimCropCore::Excerpt() const {
    const LONGLONG rate = format_.nSamplesPerSec, length = rate * std::max(params_.length, 1);
    const LONGLONG start = params_.silence * rate / 10;
    if (start + length <= measured_) return {{start, start + length}};
    return {{std::max<LONGLONG>(measured_ - length, 0), measured_}};
}

// Cutting

void AutoTrimCropCore::Process(std::vector<double>& sound) {
    if (known_.list.empty()) return;
    auto kept = sound.begin();
    for (std::size_t i = 0; i < sound.size(); i += format_.nChannels, ++frame_) {
        while (region_ + 1 < known_.list.size() && known_.list[region_].last < frame_) ++region_;
        const TrimRegion& region = known_.list[region_];
        const bool isKept = region.first <= frame_ && frame_ <= region.last;
        if (!isKept && !keepsLength_) continue;
        const double gain = isKept ? GainAt(frame_, region) : 0;
        for (WORD channel = 0; channel < format_.nChannels; ++channel) *kept++ = sound[i + channel] * gain;
    }
    sound.erase(kept, sound.end());
}

double AutoTrimCropCore::GainAt(LONGLONG frame, const TrimRegion& region) const {
    const LONGLONG length = std::max<LONGLONG>(region.last - region.first, 1);
    const auto part = [length](LONGLONG frames, LONGLONG fade) {
        return frames < fade ? static_cast<double>(frames) / static_cast<double>(std::min(fade, length)) : 1.0;
    };
    return part(frame - region.first, fadeIn_) * part(region.last - frame, fadeOut_);
}
