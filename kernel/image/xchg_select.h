#pragma once

#include "kernel/image/colorspace.h"
#include "kernel/image/pixeltype.h"

// Exchange kernels: small functions that read pixels of one type into a common working form, blend them there, and
// write them as another type. They are chosen once for a pair of types; the loops around them never ask for a type.

struct QVXCHGFUNCS;
using QVXCHGKERNEL = void (*)(QVXCHGFUNCS* exchange);
using QVXCHGBLENDFOUR = void (*)(QVXCHGFUNCS* first, QVXCHGFUNCS* second);

/// A pixel in flight, in the working form of the chosen kernels.
union QVXCHGPIXEL {
    QVRGBA16 wide;
    QVRGBA narrow;
};
static_assert(sizeof(QVXCHGPIXEL) == 8);

/// What the blend operations read. A caller that may get either working form fills both halves.
struct QVXCHGPARAMS {
    LONG operation;  ///< 0 to 19
    QVRGBA16 key;
    LONG threshold;
    WORD factor;  ///< of 65536
    WORD secondFactor;
    QVRGBA key8;
    SHORT threshold8;
    BYTE factor8;  ///< of 256
    BYTE secondFactor8;
};

struct QVXCHGFUNCS {
    DWORD flags;
    QVPIXELTYPE sourceType;
    QVPIXELTYPE destinationType;

    QVXCHGKERNEL readOne;           ///< slot 0; moves on by one pixel
    QVXCHGKERNEL writeOne;          ///< slot 0; moves on by one pixel
    QVXCHGKERNEL readInterpolated;  ///< slot 0 from the pixel, its right neighbour and the two below; stays
    QVXCHGKERNEL readBlock;         ///< the same four pixels in slots 0 to 3
    QVXCHGKERNEL readFour;
    QVXCHGKERNEL writeFour;
    QVXCHGKERNEL readVertical;  ///< slot 0 from the pixel and the one below, for the last column; stays
    QVXCHGKERNEL blendOne;      ///< slot 0 with slot 1
    QVXCHGBLENDFOUR blendFour;
    QVXCHGKERNEL keyMask;
    QVXCHGKERNEL keySample;
    QVXCHGKERNEL readShrinking;

    QVXCHGPIXEL pixels[4];
    const BYTE* source;
    LONG sourceBit;  ///< of the pixel in its byte, from the most significant bit
    BYTE* destination;
    LONG destinationBit;
    LONG rowOffset;  ///< bytes to the row that counts as the one below; 0 on the last row
    LONG fractionX;  ///< weight of the right neighbour, of 16384
    LONG fractionY;  ///< weight of the row below, of 16384
    LONG areaWidth;  ///< for the reader of areas, whose left and top edges are the fractions
    LONG areaHeight;
    DWORD flagByte;
    const RGBQUAD* sourcePalette;  ///< 256 entries
    const RGBQUAD* destinationPalette;
    const BYTE* inverseMap;  ///< a palette index for each colour of 5 bits a channel
    QVXCHGPARAMS parameters;
    const BYTE* table8;
    const WORD* table16;
};

// The flag word of the copying functions.
constexpr DWORD QVDIB_QUALITY = 0x0000000F;
constexpr DWORD QVDIB_WIDE = 0x00000010;         ///< 16 bits a channel in flight, whatever the types
constexpr DWORD QVDIB_INTERPOLATE = 0x00000020;  ///< readers mix neighbouring pixels
constexpr DWORD QVDIB_FINEBLEND = 0x00000040;
constexpr DWORD QVDIB_FLOORBLEND = 0x00000080;
constexpr DWORD QVDIB_FEATHERTOP = 0x00001000;
constexpr DWORD QVDIB_FEATHERBOTTOM = 0x00002000;
constexpr DWORD QVDIB_FEATHERLEFT = 0x00004000;
constexpr DWORD QVDIB_FEATHERRIGHT = 0x00008000;
constexpr DWORD QVDIB_FEATHER = 0x0000F000;
constexpr DWORD QVDIB_FIXEDPOINT = 0x01000000;  ///< rectangles in 18.14
constexpr DWORD QVDIB_AREA = 0x02000000;        ///< average areas where a picture shrinks
constexpr DWORD QVDIB_BICUBIC = 0x04000000;
constexpr DWORD QVDIB_HARDEDGES = 0x08000000;  ///< store partly covered pixels instead of mixing them

constexpr DWORD QVDIB_QUALITY_SMOOTH = 3;  ///< from here on scaled copies interpolate

/// Points the cursors at a pixel of a row.
void SetSource(QVXCHGFUNCS& exchange, const BYTE* row, LONGLONG x);
void SetDestination(QVXCHGFUNCS& exchange, BYTE* row, LONGLONG x);

extern "C" {
/// Chooses the kernels for a pair of types, and those of a blend operation when there are parameters.
HRESULT QvXCHGGetFunctionPointers(QVPIXELTYPE destinationType, QVPIXELTYPE sourceType, DWORD flags,
                                  QVXCHGFUNCS* exchange, const QVXCHGPARAMS* parameters);
}
