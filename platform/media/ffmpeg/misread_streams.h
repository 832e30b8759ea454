#pragma once

#include "platform/media/ffmpeg/ffmpeg.h"

// What FFmpeg's readers get wrong about the streams of a container that they have just opened.

/// Tapes begin with blank pictures, and only pictures that have sound tell of it.
void FindLateSound(AVFormatContext& tape);

/// Cameras write movies in fragments so that only the end of the last one is lost with the power. Those of a broadcast
/// can begin hours after the zero of their clock, and FFmpeg takes their end for their length. True when the end of a
/// recording is missing.
bool MeasureFragments(AVFormatContext& movie);

/// Whether the index has packets that go beyond the file.
bool HasDamagedSizes(const AVFormatContext& movie);
