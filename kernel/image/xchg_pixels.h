#pragma once

#include "kernel/image/xchg_select.h"

// The kernels that read and write the pixel types. Each has a 16-bit working form; the types with 8 bits a channel
// have an 8-bit one as well.

struct PixelReaders {
    QVXCHGKERNEL one, interpolated, shrinking, vertical, block, four;
};
struct PixelWriters {
    QVXCHGKERNEL one, four;
};

constexpr bool HasNarrowKernels(QVPIXELTYPE type) {
    return type == QVPIXEL_PALETTE8 || (type >= QVPIXEL_RGB24 && type <= QVPIXEL_RGBA32);
}
const PixelReaders& ReadersOf(QVPIXELTYPE type, bool narrow, bool interpolate);
const PixelWriters& WritersOf(QVPIXELTYPE type, bool narrow);
