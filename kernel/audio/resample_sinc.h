#pragma once

#include "kernel/audio/resample_stream.h"

/// How many frames behind an output frame take part in it.
constexpr LONG SincLookahead = 12;

/// Begins a stream with silence before its first frame.
void ResetSinc(tQVRESAMPLEINSTANCE& stream);
/// Prepares the weights for a new rate.
void PrepareSinc(tQVRESAMPLEINSTANCE& stream);
/// The next output frames of a float or double stream, as many as the source yields and the destination holds.
LONG ResampleSinc(tQVRESAMPLEINSTANCE& stream, void* dst, LONG dstFrames, const void* src, LONG srcFrames);
/// Output frames up to the end of the sound so far.
LONG FlushSinc(tQVRESAMPLEINSTANCE& stream, void* dst, LONG dstFrames);
