/*
 * Declares the functions that load PNG pictures from resources or disk files and the one that
 * saves a DIB to disk.
 */
#pragma once

#include "kernel/image/picture_bytes.h"
#include "kernel/image/pixeltype.h"

// PNG pictures as packed DIBs, which QvDibFree frees.

struct QVPNGFILEOPTIONS {
    LONG pixelType;  ///< RGB32 or RGBA32
    LONG interlaced;
};

extern "C" {
HRESULT QvLoadPngDib(HQVLANG lang, LPCSTR name, DWORD flags, BITMAPINFOHEADER** dib);
BITMAPINFOHEADER* QvLoadResourcePngDib(HQVLANG lang, LPCSTR name);
HRESULT QvLoadResourcePngDibEx(HQVLANG lang, LPCSTR name, BITMAPINFOHEADER** dib);
BITMAPINFOHEADER* QvLoadDiskPngDib(LPCSTR path);
HRESULT QvLoadDiskPngDibEx(LPCSTR path, BITMAPINFOHEADER** dib);
// Options are required: without them, or with another pixelType, the result is E_INVALIDARG.
HRESULT QvSaveDiskPngDib(LPCSTR path, const BITMAPINFOHEADER* dib, const void* pixels, const QVPNGFILEOPTIONS* options);
}
