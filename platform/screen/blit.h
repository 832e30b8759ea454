#pragma once

#include "platform/screen/device_context.h"

// Internal to the drawing side: the one road by which pixels get from one picture into another.

/// A rectangle whose width and height may be negative: then it is mirrored.
struct Placement {
    int x, y, width, height;
};

/// The rules between one-bit pictures and colour.
struct PixelConversion {
    enum class Kind { None, OneBitToColour, ColourToOneBit };
    Kind kind = Kind::None;
    std::uint32_t zero = 0;  ///< what a 0 becomes
    std::uint32_t one = 0;   ///< what a 1 becomes, or the colour that becomes 1

    std::uint32_t Convert(std::uint32_t pixel) const;
};

/// Both places are in the units of their surfaces.
void Transfer(Drawing& drawing, const Placement& to, const Surface& source, const Placement& from,
              const PixelConversion& conversion, RasterOperation operation);
