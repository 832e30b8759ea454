#pragma once

#include <functional>
#include <string>

#include "platform/base/types.h"

/// Something that a program of the desktop is to open.
struct DesktopOpening {
    std::function<bool()> open;
    std::string failure;  ///< what the user is told when that program isn't there
};

/// Without waiting for it: some desktops take seconds to find out that they have no program for it.
void OpenOnDesktop(DesktopOpening opening);

constexpr UINT FRM_NOTOPENED = 1539;  ///< the frame owns the DesktopOpening in lParam
