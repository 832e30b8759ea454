#pragma once

#include "platform/screen/device_context.h"

// Internal to the drawing side: the geometry of lines and round shapes, shared by drawing and regions.

struct RowSpan {
    int left, right;
};
/// The pixels of row `y` of a rectangle whose corners are quarters of an ellipse of this size.
RowSpan RoundedRow(const RECT& box, SIZE corners, int y);
inline RowSpan EllipseRow(const RECT& box, int y) {
    return RoundedRow(box, {box.right - box.left, box.bottom - box.top}, y);
}

/// Draws connected lines with the current pen, in surface coordinates, without the last pixel of thin ones.
void DrawLines(Drawing& drawing, const POINT* points, int count);
