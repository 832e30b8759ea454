#pragma once

#include "kernel/image/pixeltype.h"
#include "kernel/image/xchg_select.h"

// Copying between pictures of any pixel type and size. Rectangles count from the top left of the picture; a null one
// stands for all of it. Without pixels those behind the header are meant.

/// Both pictures of a copy that is placed by parts of a pixel. Rows run from the top down.
struct QVDIBSUBPIXELPARAM {
    const BITMAPINFOHEADER* destinationDib;
    BYTE* destination;
    LONG destinationStep;
    const RGBQUAD* destinationPalette;
    RECT clippedDestination;
    RECT destinationRect;
    const BITMAPINFOHEADER* sourceDib;
    const BYTE* source;
    LONG sourceStep;
    const RGBQUAD* sourcePalette;
    RECT sample;
    RECT clippedSource;
    LONG stepX;
    LONG stepY;
    LONG scaleX;
    LONG scaleY;
    BYTE* inverseMap;
    DWORD flags;
};

extern "C" {
HRESULT QvDibCopy(const BITMAPINFOHEADER* destinationDib, void* destinationPixels, const RECT* destinationRect,
                  LONG destinationStride, const BITMAPINFOHEADER* sourceDib, const void* sourcePixels,
                  const RECT* sourceRect, LONG sourceStride, DWORD flags);

/// Cuts both rectangles to their pictures, each along with the other. `trims` receives what the source lost on each
/// side.
void QvDibPrepareRects(const BITMAPINFOHEADER* destinationDib, RECT* destinationOut, const RECT* destinationRect,
                       const BITMAPINFOHEADER* sourceDib, RECT* sourceOut, const RECT* sourceRect, RECT* trims);

BOOL DibPrepareSubpixelParam(QVDIBSUBPIXELPARAM* parameters, const BITMAPINFOHEADER* destinationDib,
                             void* destinationPixels, const RECT* destinationRect, LONG destinationStride,
                             const BITMAPINFOHEADER* sourceDib, const void* sourcePixels, const RECT* sourceRect,
                             LONG sourceStride, DWORD flags);
void DibCleanupSubpixelParam(QVDIBSUBPIXELPARAM* parameters);
}
