#pragma once

#include <string>
#include <vector>

#include "platform/base/memory.h"
#include "platform/window/window.h"

/// The memory block behind WM_DROPFILES, which programs read themselves: this record, then the names, each ended by
/// NUL, and an empty one.
struct DROPFILES {
    DWORD pFiles;  ///< where the names begin
    POINT pt;      ///< in client coordinates
    BOOL fNC;      ///< outside the client area
    BOOL fWide;
};

/// NULL when there is no memory.
HGLOBAL NewDropFiles(const std::vector<std::string>& nativePaths, POINT client, bool isInFrame);
