#pragma once

#include <memory>
#include <vector>

#include "platform/media/quicktime/atoms.h"

struct TrackCodings;

/// For each track whose clips were joined as they were, and have different codings: those; else nothing. Of such tracks
/// FFmpeg reads the clips in the first coding alone.
std::vector<std::shared_ptr<const TrackCodings>> FindMixedCodings(Atoms& movie);
