#pragma once

#include "platform/window/window.h"

/// The frame and floating panes are found again as they were left, and in one piece: they may have been placed on a
/// larger screen.
void FitStoredPlacement(WINDOWPLACEMENT& placement);
