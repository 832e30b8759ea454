#pragma once

#include <span>

#include "platform/media/ffmpeg/ffmpeg.h"
#include "platform/media/gomotion/gomotion.h"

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

/// Writes the code into the sequence header that a picture may begin with. Encoders only take an aspect ratio, and
/// several codes can mean the same.
void SetAspectCode(std::span<BYTE> picture, LONG code);
