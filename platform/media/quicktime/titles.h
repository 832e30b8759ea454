#pragma once

#include "platform/media/ffmpeg/file_patch.h"
#include "platform/media/quicktime/atoms.h"

/// What FFmpeg shall see in place of those titles, artists and the like that it passes over.
FilePatches MendedTitles(Atoms& movie);
