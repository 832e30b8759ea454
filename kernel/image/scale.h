#pragma once

#include "platform/base/types.h"

// Stretching and shrinking pictures of four 8-bit channels (4 bytes a pixel) or four floats (16 bytes). Areas are also
// averaged in pictures of three channels (3 bytes). Here a picture is given by its top row, and the stride leads to the
// row below. All coordinates of the "SubPixel" functions and of the record are 18.14 fixed point.

struct QVSCALEPARAM {
    LONG reserved1;
    BYTE* destination;
    LONG destinationStride;
    LONG reserved2;
    RECT clippedDestination;  ///< what is written, each pixel that it touches
    RECT destinationRect;     ///< as it was passed
    LONG reserved3;
    const BYTE* source;
    LONG sourceStride;
    LONG reserved4;
    RECT sample;         ///< what lands on the clipped destination
    RECT clippedSource;  ///< the source rectangle inside its picture
    LONG edgeStepX;      ///< leads from the first sample column to the last, one destination column at a time
    LONG edgeStepY;
    LONG scaleX;  ///< source pixels for one of the destination; above one the axis shrinks
    LONG scaleY;
    LONG reserved5[2];
};

extern "C" {
/// 0 when there is nothing to draw. A null rectangle stands for its whole picture.
BOOL QvPrepareSubpixelParam(QVSCALEPARAM* parameters, void* destination, const SIZE* destinationSize,
                            LONG destinationStride, const RECT* destinationRect, const void* source,
                            const SIZE* sourceSize, LONG sourceStride, const RECT* sourceRect);

HRESULT QvDibScale_Bilinear(void* destination, const SIZE* destinationSize, LONG destinationStride,
                            const RECT* destinationRect, const void* source, const SIZE* sourceSize, LONG sourceStride,
                            const RECT* sourceRect, LONG bytesPerPixel, BOOL areaAverage, BOOL hardEdges);
HRESULT QvDibScale_BilinearSubPixel(void* destination, const SIZE* destinationSize, LONG destinationStride,
                                    const RECT* destinationRect, const void* source, const SIZE* sourceSize,
                                    LONG sourceStride, const RECT* sourceRect, LONG bytesPerPixel, BOOL areaAverage,
                                    BOOL hardEdges);
HRESULT QvDibScale_BiCubic(void* destination, const SIZE* destinationSize, LONG destinationStride,
                           const RECT* destinationRect, const void* source, const SIZE* sourceSize, LONG sourceStride,
                           const RECT* sourceRect, LONG bytesPerPixel, BOOL areaAverage, BOOL hardEdges);
HRESULT QvDibScale_BiCubicSubPixel(void* destination, const SIZE* destinationSize, LONG destinationStride,
                                   const RECT* destinationRect, const void* source, const SIZE* sourceSize,
                                   LONG sourceStride, const RECT* sourceRect, LONG bytesPerPixel, BOOL areaAverage,
                                   BOOL hardEdges);
}
using QVDIBSCALE = decltype(&QvDibScale_Bilinear);
