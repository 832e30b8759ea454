#pragma once

#include "platform/base/types.h"

// Between the planes that films are coded in and the packed pixels of the program, exact to the rounding of each value.
// FFmpeg's quick converters darken pictures a little each time, and its exact ones take 20 times as long.

enum class ColourMatrix { Bt601, Bt709, Bt2020 };  ///< of standard, high and ultra-high definition

/// What the numbers in planes mean.
struct ColourCode {
    ColourMatrix matrix = ColourMatrix::Bt601;
    bool isFullRange = false;  ///< black is 0 and white 255, not 16 and 235
    bool operator==(const ColourCode&) const = default;
};

/// 8 bits a sample, one pair of colour samples for two by two pixels.
struct PlanarPicture {
    BYTE* planes[3];  ///< brightness, blue difference, red difference
    std::ptrdiff_t strides[3];
    int width;
    int height;
    int colourLines = 2;  ///< how many lines share their colour samples; only PlanarToPacked takes 1
};

/// Packed blue, green and red bytes, with a fourth byte that nobody reads or without it. Bottom-up pictures begin with
/// their last row and have a negative stride.
template <typename Byte>
struct PackedPicture {
    Byte* rows;
    std::ptrdiff_t stride;
    int pixelBytes;
};

void PlanarToPacked(const PlanarPicture& from, const PackedPicture<BYTE>& to, ColourCode code);  ///< fourth byte 255
void PackedToPlanar(const PackedPicture<const BYTE>& from, const PlanarPicture& to, ColourCode code);
/// The same colours in other numbers, without the way through pixels.
void ChangeCode(const PlanarPicture& picture, ColourCode from, ColourCode to);

// Interlaced pictures are two fields, whose colour samples belong to their own rows only.
PlanarPicture FieldOf(const PlanarPicture& picture, int field);
/// For a progressive picture that becomes an interlaced one.
void MixFieldColours(const PlanarPicture& picture);
template <typename Byte>
PackedPicture<Byte> FieldOf(const PackedPicture<Byte>& picture, int field) {
    return {picture.rows + field * picture.stride, picture.stride * 2, picture.pixelBytes};
}
