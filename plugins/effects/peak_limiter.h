#pragma once

#include <array>
#include <cstdint>

#include "platform/base/types.h"

/// Keeps loud peaks below full scale. It hears the sound 64 frames before it gives it, and so is down in time.
class PeakLimiter {
public:
    static constexpr unsigned Delay = 64;  ///< in frames
    static constexpr WORD MostChannels = 2;

    void Start(WORD channels, DWORD rate);
    /// Takes a frame, and puts the one of 64 frames ago in its place.
    void Process(double* frame);

private:
    struct Channel {
        std::array<double, Delay> line{};
        std::uint64_t peaks = 0;  ///< a bit for each place of the line that is louder than its neighbours
        double loudest = 0;       ///< in the line
        double next = -1;         ///< what the loudest is from the next frame on; below 0 when it stays
        double previous = 0;
        bool isRising = true;

        double Exchange(unsigned place, double sample);
        double LoudestAfter(double leaving, unsigned place) const;
    };
    static double GainFor(double peak);

    std::array<Channel, MostChannels> channels_;
    WORD channelCount_ = 0;
    unsigned place_ = 0;
    double gain_ = 1;
    double release_ = 0;
};
