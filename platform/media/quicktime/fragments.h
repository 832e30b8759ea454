#pragma once

#include <string>

#include "platform/media/ffmpeg/media_file.h"

/// Of a movie whose pictures and sound all come in fragments: what hides the lengths that were stated before these were
/// there. They can be those of a broadcast that goes on, or of a film of which only a part was loaded. Without them
/// FFmpeg counts the fragments.
FilePatches HiddenLengths(const std::string& path);
