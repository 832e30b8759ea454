#pragma once

#include <memory>

#include "platform/media/ffmpeg/track_coder.h"
#include "platform/media/gomotion/gomotion.h"

// From the fields of the MPEG encoder to coders of FFmpeg.

bool IsMpeg2(const GOMOTION_VIDEO_BLOCK& settings);

enum class Disc { None, VideoCd, SuperVideoCd, Dvd };
/// On which a film with such pictures goes.
Disc DiscOf(const GOMOTION_VIDEO_BLOCK& settings, const AVCodecContext& codec);

/// For pictures of that size. `fieldOrder` as in GOMOTION_STREAM_BLOCK.
std::unique_ptr<CodecCoder> OpenPictureCoder(const GOMOTION_VIDEO_BLOCK& settings, DWORD fieldOrder, int width,
                                             int height);
/// Songs are coded on all processors; beside pictures, sound is soon coded.
std::unique_ptr<CodecCoder> OpenSoundCoder(const GOMOTION_VIDEO_BLOCK& settings, bool isSong);
