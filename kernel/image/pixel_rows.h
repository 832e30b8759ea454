#pragma once

#include "kernel/image/colorspace.h"
#include "kernel/image/pixeltype.h"

// Whole rows of pixels with 8 bits a channel, where most pictures spend their time. They give the same values as the
// exchange kernels, pixel by pixel.

/// A pixel with its right neighbour, or with itself, and the share of the neighbour, of 16384.
struct PixelPair {
    LONG first, second, fraction;

    bool HasNeighbour() const { return first != second; }
};

/// Reads a row of RGB24, RGB32, RGBA32 or an 8-bit palette.
void ReadPixelRow(QVPIXELTYPE type, const RGBQUAD* palette, const BYTE* from, LONG count, QVRGBA* out);
/// Writes a row of one of those types.
void WritePixelRow(QVPIXELTYPE type, const BYTE* inverseMap, const QVRGBA* from, LONG count, BYTE* out);

/// Mixes two rows at the given pairs of columns.
void MixPixelRows(const PixelPair* columns, LONG count, const QVRGBA* upper, const QVRGBA* lower, LONG fractionY,
                  QVRGBA* out);
/// The same with 14-bit weights that leave out the last step: quicker, and up to one below the exact values.
void MixPixelRowsQuickly(const PixelPair* columns, LONG count, const QVRGBA* upper, const QVRGBA* lower, LONG fractionY,
                         QVRGBA* out);

// Floats have no quick form.
void MixPixelRows(const PixelPair* columns, LONG count, const QVRGBAFLOAT* upper, const QVRGBAFLOAT* lower,
                  LONG fractionY, QVRGBAFLOAT* out);
inline void MixPixelRowsQuickly(const PixelPair* columns, LONG count, const QVRGBAFLOAT* upper,
                                const QVRGBAFLOAT* lower, LONG fractionY, QVRGBAFLOAT* out) {
    MixPixelRows(columns, count, upper, lower, fractionY, out);
}
