#pragma once

#include "platform/media/quicktime/atoms.h"

/// Whether only who has a licence may see or hear one of the movie's tracks. FFmpeg decodes them to noise.
bool IsProtected(Atoms& movie);
