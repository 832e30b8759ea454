#pragma once

#include "kernel/image/picture_bytes.h"
#include "kernel/image/pixeltype.h"

// JPEG pictures as packed DIBs, which QvDibFree frees: 8-bit grey or 24-bit colour.

struct QVJPEGFILEOPTIONS {
    LONG quality;  ///< 0 to 100
    LONG progressive;
};

extern "C" {
HRESULT QvLoadJpegDib(HQVLANG lang, LPCSTR name, DWORD flags, BITMAPINFOHEADER** dib);
BITMAPINFOHEADER* QvLoadResourceJpegDib(HQVLANG lang, LPCSTR name);
HRESULT QvLoadResourceJpegDibEx(HQVLANG lang, LPCSTR name, BITMAPINFOHEADER** dib);
BITMAPINFOHEADER* QvLoadDiskJpegDib(LPCSTR path);
HRESULT QvLoadDiskJpegDibEx(LPCSTR path, BITMAPINFOHEADER** dib);
/// Without options the quality is 75.
HRESULT QvSaveDiskJpegDib(LPCSTR path, const BITMAPINFOHEADER* dib, const void* pixels,
                          const QVJPEGFILEOPTIONS* options);
}
