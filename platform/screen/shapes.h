#pragma once

#include "platform/screen/device_context.h"

// Internal to the drawing side: lines, as shapes draw them too.

/// Draws connected lines with the current pen, in surface coordinates, without the last pixel of thin ones.
void DrawLines(Drawing& drawing, const POINT* points, int count);
