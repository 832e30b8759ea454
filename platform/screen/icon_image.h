#pragma once

#include <memory>
#include <vector>

#include "platform/screen/gdi.h"

// Internal to the layer: the pictures inside icons and cursors, for whoever shows them on the screen.

/// Premultiplied 0xAARRGGBB pixels. Where the opacity is 0, a colour that is left inverts what lies below.
struct IconImage {
    SIZE size{};  ///< in units; each is `scale` pixels wide and high
    int scale = 1;
    POINT hotspot{};
    std::vector<std::uint32_t> pixels;

    int Stride() const { return size.cx * scale; }
};

/// The picture of an icon or cursor, made for this scale. A size of 0 is its own. Null for dead handles.
std::shared_ptr<const IconImage> ImageOfIcon(HICON icon, SIZE size, int scale);
/// Which of the system's cursors (IDC_ARROW, ...) this is, so that a desktop can show its own; 0 for others.
int SystemCursorId(HCURSOR cursor);
