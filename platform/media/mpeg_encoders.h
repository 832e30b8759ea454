#pragma once

#include "platform/media/ffmpeg.h"
#include "platform/media/gomotion.h"

// From the fields of the MPEG encoder to codecs of FFmpeg.

/// Bits that a decoder must be able to hold back, and the highest rate at which they come.
struct StreamLimits {
    int bufferBits;
    int highestRate;
};

bool IsMpeg2(const GOMOTION_VIDEO_BLOCK& settings);
StreamLimits LimitsOf(const GOMOTION_VIDEO_BLOCK& settings);

/// An opened encoder for pictures of that size. `fieldOrder` as in GOMOTION_STREAM_BLOCK.
CodecPtr OpenPictureEncoder(const GOMOTION_VIDEO_BLOCK& settings, DWORD fieldOrder, int width, int height);
CodecPtr OpenSoundEncoder(const GOMOTION_VIDEO_BLOCK& settings);
