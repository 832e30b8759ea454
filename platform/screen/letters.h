#pragma once

#include <string>
#include <string_view>

#include "platform/base/types.h"

// Internal to the drawing side: which letters of a text have to be set together.

/// Of scripts whose letters join, change places or run from right to left: they can't be set one by one.
bool NeedsRun(char32_t character);
/// For a text that begins with such a letter: up to the last one of them. Spaces and signs between its words belong to
/// the run. So do the numbers of texts from right to left, with their brackets: what follows such a number stands on
/// its left.
std::size_t RunLength(std::string_view text);

/// The first letter with all that joins it: names of files from a Mac have their accents apart.
std::size_t LetterLength(std::string_view text);
/// Every mark that joins the letter before it begins with this byte or a higher one.
constexpr BYTE FirstJoiningByte = 0xCC;
/// A letter as one character, where there is one.
std::string Composed(std::string_view letter);
