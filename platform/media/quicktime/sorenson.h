#pragma once

#include <memory>

#include "platform/media/ffmpeg/track_coder.h"
#include "platform/media/quicktime/compressors.h"

/// Codes pictures for Sorenson Video at the wanted sizes or data rate, or else at the quality of the codec. That is
/// open already. Uses several processors where there is enough to do for them.
std::unique_ptr<TrackCoder> NewSorensonCoder(CodecPtr codec, const PictureCompression& compression);
