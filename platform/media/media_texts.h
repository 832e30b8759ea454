#pragma once

#include <string>
#include <vector>

#include "platform/base/types.h"

/// What a song or a film says of itself, such as its title.
struct MediaText {
    std::string name;  ///< FFmpeg's, whatever the file calls it: "album"
    std::string text;
};

/// None for files that are no songs.
std::vector<MediaText> ReadSongTexts(LPCSTR path);
