#pragma once

#include "platform/screen/surface.h"

// Internal to the core.

/// What the screen shows in an area, which is narrowed to the monitors. Where the desktop keeps the pixels of other
/// programs to itself, only our own windows are there.
std::shared_ptr<Surface> PictureOfScreen(RECT& area);
