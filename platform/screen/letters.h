#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "platform/base/types.h"

// Internal to the drawing side: which letters of a text have to be set together.

/// Of scripts whose letters join or change places: they can't be set one by one.
bool NeedsRun(char32_t character);
/// For a text that begins with such a letter: up to the last one of them, with the spaces and signs between its words.
std::size_t RunLength(std::string_view text);

struct TextPart {
    std::size_t begin, end;
};
/// What is written from right to left, in its order in a text that as a whole goes from left to right. Numbers, signs
/// and brackets belong to it as the Unicode standard says, but the folders of a path keep their places.
std::vector<TextPart> PartsFromRightToLeft(std::string_view text);

/// The first letter with all that joins it: names of files from a Mac have their accents apart.
std::size_t LetterLength(std::string_view text);
/// Every mark that joins the letter before it begins with this byte or a higher one.
constexpr BYTE FirstJoiningByte = 0xCC;
