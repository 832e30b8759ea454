#pragma once

#include <string>

#include "platform/media/ffmpeg/media_file.h"

/// What FFmpeg shall see in place of those titles, artists and the like that it passes over.
FilePatches MendedTitles(const std::string& path);
