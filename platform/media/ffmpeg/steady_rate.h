#pragma once

#include <span>

#include "platform/media/ffmpeg/ffmpeg.h"

/// At which SteadyPictures reads a track. Films can show each picture for any time: those of phones wander, and slides
/// stay.
struct SteadyRate {
    AVRational rate;   ///< its numerator is 0 where the times tell none
    double delay = 0;  ///< of most pictures behind the frames that the first one begins, in the track's unit
};

/// Of two pictures at least. `times`: when they begin, and `length`: until the last one ends, in the track's unit.
/// `likely`: what the film says itself, and what others make of it, with the numerator 0 where they know nothing.
SteadyRate SteadyRateOf(std::span<const std::int64_t> times, std::int64_t length, AVRational unit,
                        std::span<const AVRational> likely = {});
