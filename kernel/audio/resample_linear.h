#pragma once

#include "kernel/audio/resample_stream.h"

/// The next `dstFrames` of a stream, each between its two neighbours in the source. `srcUsed` frames of the block are
/// done with afterwards. Both buffers may be the same when the rate rises.
void ResampleLinear(tQVRESAMPLEINSTANCE& stream, void* dst, LONG dstFrames, const void* src, LONG srcFrames,
                    LONG srcUsed);

/// All of a single block. Behind the source its last frame is held.
void ResampleWholeBlock(tQVRESAMPLEINSTANCE& stream, void* dst, LONG dstFrames, const void* src, LONG srcFrames);
