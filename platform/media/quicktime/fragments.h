#pragma once

#include "platform/media/ffmpeg/file_patch.h"
#include "platform/media/quicktime/atoms.h"

/// Of a movie whose pictures and sound all come in fragments: what hides the lengths that were stated before these were
/// there. They can be those of a broadcast that goes on, or of a film of which only a part was loaded. Without them
/// FFmpeg counts the fragments. So it does without the last one's indexes.
FilePatches HiddenLengths(Atoms& movie);

/// Where something was inserted in front of a film, its fragments look beside their data. Gives the places that they
/// have now: each fragment's data begin with those behind it.
FilePatches MendedPlaces(Atoms& movie);
