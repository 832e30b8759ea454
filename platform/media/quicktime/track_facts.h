#pragma once

#include "platform/media/ffmpeg/track_reader.h"
#include "platform/media/quicktime/movie_reader.h"

// Internal to this folder: how the tracks of movies are read.

/// Nothing else may open a file: with FFmpeg's other readers a play list would open whatever it names.
constexpr const char* MovieReaders = "mov,dv";

TrackFacts FactsOf(const Movie& movie, const MovieTrack& track);
