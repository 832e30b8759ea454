#pragma once

#include "platform/media/ffmpeg/track_coder.h"
#include "platform/media/windowsmedia/profile.h"

// Internal to this folder: the encoder of one stream.

/// 16-bit sound goes in as floating point, in the codec's rate and channels. The first frame is one of silence.
/// Songs are coded on all processors; beside pictures, sound is soon coded.
std::unique_ptr<CodecCoder> OpenSoundEncoder(const WM_STREAM_CONFIG& stream, bool isSong);
/// Leaves pictures out where the bit rate can't hold them.
std::unique_ptr<CodecCoder> OpenPictureEncoder(const WM_STREAM_CONFIG& stream, AVRational rate, double pixelAspect);
