#pragma once

#include <string>
#include <string_view>

/// A text of a song's ID3 tag as FFmpeg gives it. Old programs wrote the code page of their computer, whatever the tag
/// said of it: such a text is read by the old page of the user's language, unless a Western one can be meant.
std::string TextOfOldSong(std::string_view text);
