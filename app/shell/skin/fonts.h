#pragma once

#include <vector>

#include "platform/base/types.h"

/// The program's own typefaces, "QvHandle" and "QvLogo". Any window can use them by name meanwhile.
class ProgramFonts {
public:
    ProgramFonts();
    ~ProgramFonts();
    ProgramFonts(const ProgramFonts&) = delete;
    ProgramFonts& operator=(const ProgramFonts&) = delete;

    static bool AreUsable();

private:
    std::vector<HANDLE> fonts_;
};
