#pragma once

#include "kernel/image/colorspace.h"
#include "kernel/image/pixeltype.h"

// Operations on single pictures in place, and on the two fields of interlaced ones. Rectangles count from the top
// left; a null one stands for the whole picture. Flags are those of QvDibCopy.

extern "C" {
HRESULT QvDibSet(const BITMAPINFOHEADER* dib, void* pixels, const RECT* rectangle, LONG stride, float red, float green,
                 float blue, float alpha, DWORD flags);
HRESULT QvDibFillRect(const BITMAPINFOHEADER* dib, void* pixels, const RECT* rectangle, LONG stride,
                      const QVDIBPIXEL* colour, DWORD flags);
/// Not available.
HRESULT QvDibFillRectChannel(const BITMAPINFOHEADER* dib, void* pixels, const RECT* rectangle, LONG stride,
                             const QVDIBPIXEL* colour, LONG channel, DWORD flags);
/// Turns as many rows upside down as the rectangle is high, from the lowest one on.
HRESULT QvDibFlip(const BITMAPINFOHEADER* dib, void* pixels, const RECT* rectangle, LONG stride, LONG reserved,
                  BOOL vertical);
/// Exchanges red and blue in a part as large as the rectangle, from the lowest row's first pixel on.
HRESULT QvDibSwapRB(const BITMAPINFOHEADER* dib, void* pixels, const RECT* rectangle, LONG stride);
HRESULT QvDibGetPixel(const BITMAPINFOHEADER* dib, const void* pixels, LONG stride, LONG x, LONG y, QVRGBA16* pixel);
HRESULT QvDibSetPixel(const BITMAPINFOHEADER* dib, void* pixels, LONG stride, LONG x, LONG y, const QVRGBA16* pixel);
HRESULT QvDibFadeToColor(const BITMAPINFOHEADER* dib, void* pixels, const RECT* rectangle, LONG stride,
                         const QVDIBPIXEL* colour, float amount, LONG reserved, DWORD flags);

// Field 1 has the rows 0, 2, 4, ... from the top, field 0 the others.

/// Copies one field and fills the other's rows with the mean of their neighbours.
HRESULT QvDibCopyInterlace(const BITMAPINFOHEADER* destinationDib, void* destinationPixels, const RECT* destinationRect,
                           LONG destinationStride, const BITMAPINFOHEADER* sourceDib, const void* sourcePixels,
                           const RECT* sourceRect, LONG sourceStride, LONG field, DWORD flags);
/// Copies one field and leaves the other alone.
HRESULT QvDibMergeFields(const BITMAPINFOHEADER* destinationDib, void* destinationPixels, LONG destinationStride,
                         const BITMAPINFOHEADER* sourceDib, const void* sourcePixels, LONG sourceStride, LONG field,
                         LONG reserved);
}
