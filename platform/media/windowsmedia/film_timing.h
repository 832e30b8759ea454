#pragma once

#include "platform/base/time_units.h"
#include "platform/media/ffmpeg/media_file.h"
#include "platform/media/ffmpeg/steady_rate.h"
#include "platform/media/windowsmedia/film.h"

// Internal to this folder: when a film begins and ends, and at which steady rate its pictures are read. Its own times
// are whole milliseconds, and what its header says of them can be missing, or of a time before the film was cut off.

/// What the header says of a stream, or else what its first packets suggest.
AVRational AnnouncedRate(const AsfStream& facts, const AVStream& stream);

/// At which the pictures of a track really come. The track also gets the distance of its key frames, and the container
/// is at its beginning again then.
SteadyRate MeasuredRate(const MediaContainer& container, const AsfHeader& header, AsfTrack& track);

/// Whatever begins later was recorded from a broadcast, and counts from the beginning of that.
constexpr LONGLONG LatestBegin = UnitsPerSecond;

/// In 100-ns units of the file.
struct FilmTiming {
    LONGLONG begin;
    LONGLONG length;
};
FilmTiming TimingOf(const MediaContainer& container, const AsfHeader& header, const std::vector<AsfTrack>& tracks);
