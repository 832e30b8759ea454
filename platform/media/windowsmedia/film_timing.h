#pragma once

#include "platform/base/time_units.h"
#include "platform/media/ffmpeg/media_file.h"
#include "platform/media/windowsmedia/film.h"

// Internal to this folder: when a film begins and ends, and at which steady rate its pictures are read. Its own times
// are whole milliseconds, and what its header says of them can be missing, or of a time before the film was cut off.

/// That of the header, or else what the packets suggest.
AVRational RateOf(const AsfStream& facts, const AVStream& stream);

/// Where pictures don't come steadily, or a time is damaged, FFmpeg knows no rate. Then it is that of the shortest time
/// between pictures that isn't rare.
void MeasureRates(const MediaContainer& container, const std::string& path, const FilePatches& patches);

/// Whatever begins later was recorded from a broadcast, and counts from the beginning of that.
constexpr LONGLONG LatestBegin = UnitsPerSecond;

/// In 100-ns units of the file.
struct FilmTiming {
    LONGLONG begin;
    LONGLONG length;
};
FilmTiming TimingOf(const MediaContainer& container, const AsfHeader& header, const std::vector<AsfTrack>& tracks);
