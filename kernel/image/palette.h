#pragma once

#include "kernel/image/pixeltype.h"
#include "platform/base/memory.h"

// Palettes: the entry that stands for a colour, and the colours that stand for a picture.

extern "C" {
/// Gives a global block of 32768 bytes: the palette index for each colour of 5 bits a channel.
HRESULT QvDibCreateColorQuantizer(BYTE** map, const BITMAPINFOHEADER* dib);
/// Chooses the palette of `destination` from the colours of the source rectangle.
HRESULT QvDibQuantizePalette(BITMAPINFOHEADER* destination, const BITMAPINFOHEADER* source, const void* sourcePixels,
                             const RECT* sourceRect, LONG sourceStride, DWORD flags);
}

using InverseMap = UniqueGlobal<BYTE>;

/// Of a picture whose type needs one to be written, else none.
HRESULT MakeInverseMap(const BITMAPINFOHEADER* dib, InverseMap* map);

/// The cell of a colour in the map: the upper five bits of each channel.
constexpr LONG ColourCell(LONG blue, LONG green, LONG red) { return (red >> 3) << 10 | (green >> 3) << 5 | blue >> 3; }
