#pragma once

#include "platform/media/ffmpeg/ffmpeg.h"

/// Phones store several frames of speech in one packet, and its decoders take the first alone. Gives the others, or
/// NULL.
PacketPtr TakeOtherFrames(AVPacket& packet, const AVStream& stream);
