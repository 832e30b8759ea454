#pragma once

#include "platform/media/ffmpeg/file_patch.h"
#include "platform/media/quicktime/atoms.h"

/// What FFmpeg shall see in place of those descriptions of sound that it gets wrong.
FilePatches MendedSoundHeaders(Atoms& movie);
