#pragma once

#include "platform/media/ffmpeg/ffmpeg.h"

/// The steady rate at which a track's pictures are read, and how many they are at it. Movies can show each one for any
/// time: those of phones wander, and slides stay.
struct PictureTiming {
    AVRational rate;  ///< its numerator is 0 for a still
    LONGLONG count;
};

/// `end`: of the track, in seconds from the film's beginning on.
PictureTiming TimingOf(AVFormatContext& container, AVStream& stream, double end);
