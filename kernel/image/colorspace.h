#pragma once

#include "platform/base/types.h"

// Colours as single values: 8 and 16 bits a channel, floats, and hue, saturation and luminance; and whether a colour
// stays inside the range of a composite video signal.

struct QVRGBA {
    BYTE blue, green, red, alpha;
    bool operator==(const QVRGBA&) const = default;
};

struct QVRGBA16 {
    WORD blue, green, red, alpha;
    bool operator==(const QVRGBA16&) const = default;
};

/// 0.0 to 1.0 for the full range.
struct QVDIBPIXEL {
    float blue, green, red, alpha;
};
using QVRGBAFLOAT = QVDIBPIXEL;

/// Hue runs from 0.0 to 1.0 around the colour circle: red at 0 and 1, green at 1/3, blue at 2/3.
struct QVHSL {
    double hue, saturation, luminance, alpha;
};

extern "C" {
void QVRGBA_To_QVHSL(QVHSL* out, const QVRGBA* colour);
void QVRGBAFLOAT_To_QVHSL(QVHSL* out, const QVRGBAFLOAT* colour);
void QVDIBPIXEL_To_QVHSL(QVHSL* out, const QVDIBPIXEL* colour);
/// A hue beyond the circle leaves blue, green and red as they were.
void QVHSL_To_QVRGBA(QVRGBA* out, const QVHSL* colour);
void QVHSL_To_QVRGBAFLOAT(QVRGBAFLOAT* out, const QVHSL* colour);
void QVHSL_To_QVDIBPIXEL(QVDIBPIXEL* out, const QVHSL* colour);

/// TRUE for a colour outside the range that broadcasters accept.
BOOL HotCheckNTSCYIQ(const QVDIBPIXEL* colour);
BOOL HotCheckNTSCYUV(const QVDIBPIXEL* colour);
BOOL HotCheckPALYUV(const QVDIBPIXEL* colour);
// The same, and pull such a colour back inside; its alpha stays.
BOOL HotCheckNTSCYIQReturn(QVDIBPIXEL* colour);
BOOL HotCheckNTSCYUVReturn(QVDIBPIXEL* colour);
BOOL HotCheckPALYUVReturn(QVDIBPIXEL* colour);
}
