#pragma once

#include <string>

#include "platform/media/ffmpeg/media_file.h"

/// What FFmpeg shall see in place of those descriptions of sound that it gets wrong.
FilePatches MendedSoundHeaders(const std::string& path);
