#pragma once

#include <string>

#include "platform/media/ffmpeg/track_reader.h"

/// Movies say in which order they store the channels of a track. This puts those of plain sound into the order of WAVE
/// files, as the decoders of compressed sound do. Nothing where they have it.
PacketMend ChannelSorterFor(const std::string& path, int track);
