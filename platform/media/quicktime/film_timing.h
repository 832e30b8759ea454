#pragma once

#include "platform/media/ffmpeg/ffmpeg.h"
#include "platform/media/quicktime/edits.h"

// When a movie and its tracks begin and end, and at which steady rate its pictures are read.

/// Of the film on the file's own clock, in microseconds.
LONGLONG BeginOf(const AVFormatContext& container);
/// How long it lasts from there, in 100-ns units.
LONGLONG DurationOf(const AVFormatContext& container, LONGLONG begin);
/// Where a track ends, in seconds from there.
double EndOf(const AVFormatContext& container, AVStream& stream, LONGLONG begin);

/// The steady rate at which a track's pictures are read, and how many they are at it. Movies can show each one for any
/// time: those of phones wander, and slides stay.
struct PictureTiming {
    AVRational rate;  ///< its numerator is 0 for a still
    LONGLONG count;
    double delay = 0;  ///< behind the frames that the first picture begins, in the track's unit
};
/// `end`: of the track, as above. `edits`: NULL where FFmpeg follows them.
PictureTiming TimingOf(AVFormatContext& container, AVStream& stream, double end, const TrackEdits* edits = nullptr);
