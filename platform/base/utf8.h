#pragma once

#include <unicode/utf8.h>

#include <string_view>

#include "platform/base/types.h"

constexpr char32_t ReplacementCharacter = 0xFFFD;

/// The character at `position`, which moves behind it. A byte that belongs to no character counts as one.
inline char32_t NextCharacter(std::string_view text, std::size_t& position, bool* valid = nullptr) {
    const std::size_t start = position;
    const std::size_t length = text.size();
    UChar32 character;
    U8_NEXT(text.data(), position, length, character);
    if (valid) *valid = character >= 0;
    if (character >= 0) return static_cast<char32_t>(character);
    position = start + 1;
    return ReplacementCharacter;
}
