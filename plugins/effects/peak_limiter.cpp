/*
 * Delays sound in a ring for each channel and turns it down before a loud peak comes out. Process
 * swaps a frame into the rings, takes the loudest level of all channels, has GainFor turn it into
 * a wanted gain and moves the current gain towards that. Start must come first, since it clears
 * the rings and sets the release for the rate.
 */
#include "plugins/effects/peak_limiter.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <utility>

namespace {

// The share of the old gain kept per frame when turning down. Over the 64 frames of delay the
// remaining difference shrinks to 0.8^64, less than a millionth.
constexpr double Attack = 0.8;

// Between these peaks the gain bends: below it is 1, above it brings the peak to full scale.
const double KneeStart = std::pow(10, -0.15);
const double KneeEnd = std::pow(10, 0.15);

}  // namespace

void PeakLimiter::Start(WORD channels, DWORD rate) {
    channels_ = {};
    channelCount_ = std::min(channels, MostChannels);
    place_ = 0;
    gain_ = 1;
    // The distance to the wanted gain shrinks to a tenth in half a second: 22050 frames at 44100.
    // The lower bound of 1 prevents a division by zero.
    release_ = std::pow(0.1, 1.0 / std::max((rate + 1) / 2, DWORD{1}));
}

void PeakLimiter::Process(double* frame) {
    double peak = 0;
    for (WORD i = 0; i < channelCount_; ++i) {
        frame[i] = channels_[i].Exchange(place_, frame[i]);
        peak = std::max(peak, channels_[i].loudest);
    }
    place_ = (place_ + 1) % Delay;
    const double wanted = GainFor(peak);
    const double inertia = wanted < gain_ ? Attack : release_;
    gain_ = (1 - inertia) * wanted + inertia * gain_;
    // One gain for both channels keeps their balance.
    for (WORD i = 0; i < channelCount_; ++i) frame[i] *= gain_;
}

double PeakLimiter::Channel::Exchange(unsigned place, double sample) {
    // The level found when the loudest frame left counts from this frame on; the leaving frame
    // itself was still judged by its own level.
    if (next >= 0) loudest = std::exchange(next, -1);
    const double level = std::abs(sample);
    if (isRising && level < previous) {
        // The level has just begun to fall, so the peak is the frame before this one; adding Delay
        // - 1 steps back around the ring.
        peaks |= std::uint64_t{1} << (place + Delay - 1) % Delay;
        isRising = false;
    } else if (level > previous) {
        isRising = true;
    }
    previous = level;
    peaks &= ~(std::uint64_t{1} << place);
    const double leaving = std::exchange(line[place], sample);
    if (level >= loudest)
        loudest = level;
    else if (std::abs(leaving) >= loudest)
        next = LoudestAfter(std::abs(leaving), place);
    return leaving;
}

double PeakLimiter::Channel::LoudestAfter(double leaving, unsigned place) const {
    double level = 0;
    // Clearing the lowest set bit each time visits just the marked places.
    for (std::uint64_t left = peaks; left != 0; left &= left - 1)
        level = std::max(level, std::abs(line[static_cast<unsigned>(std::countr_zero(left))]));
    // On a falling slope the next frame is the loudest, and no peak.
    return leaving > level ? std::abs(line[(place + 1) % Delay]) : level;
}

double PeakLimiter::GainFor(double peak) {
    if (peak <= KneeStart) return 1;
    if (peak > KneeEnd) return 1 / peak;
    const double height = 1 - KneeStart, slope = (KneeEnd - KneeStart) / height;
    const double x = (peak - KneeStart) / (KneeEnd - KneeStart);
    // A cubic for the output level, divided by the peak to give a gain. It leaves KneeStart with
    // slope 1 and reaches 1 at KneeEnd with slope 0, so it joins both neighbours without a corner.
    return (KneeStart + x * (x * (x * (slope - 2) + (3 - 2 * slope)) + slope) * height) / peak;
}
