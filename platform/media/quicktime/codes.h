#pragma once

#include <string>

#include "platform/base/types.h"

// Four-character codes as movies have them: the first letter is the highest byte.

constexpr DWORD MovieCode(const char (&letters)[5]) {
    DWORD code = 0;
    for (int i = 0; i < 4; ++i) code = code << 8 | static_cast<BYTE>(letters[i]);
    return code;
}

/// What people call it; empty for one that nobody knows.
std::string NameOfPictureCode(DWORD code);
/// Empty for samples that aren't compressed, too.
std::string NameOfSoundCode(DWORD code);
bool IsPlainSound(DWORD code);
