#pragma once

#include "platform/window/window.h"

// Internal to the window side: menus, lists and tips, which float over other windows.

/// Without the outermost pixels of its corners a window looks round, also where the desktop can't blend them.
void RoundCorners(HWND window, SIZE size);
