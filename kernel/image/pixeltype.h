#pragma once

#include <memory>

#include "platform/screen/dib.h"

// What the pixels of an uncompressed picture look like, and packed pictures in memory.

struct PALETTEENTRY;

/// 16 to 22 are greyscale, 23 to 32 colour; 0 is a layout that we don't know.
using QVPIXELTYPE = LONG;
constexpr QVPIXELTYPE QVPIXEL_NONE = 0;
constexpr QVPIXELTYPE QVPIXEL_PALETTE1 = 16;  ///< handled as GREY1, without its palette
constexpr QVPIXELTYPE QVPIXEL_GREY1 = 17;
constexpr QVPIXELTYPE QVPIXEL_GREY2 = 18;
constexpr QVPIXELTYPE QVPIXEL_GREY4 = 19;
constexpr QVPIXELTYPE QVPIXEL_GREY8 = 20;
constexpr QVPIXELTYPE QVPIXEL_GREY16 = 21;
constexpr QVPIXELTYPE QVPIXEL_GREYFLOAT = 22;
constexpr QVPIXELTYPE QVPIXEL_PALETTE4 = 23;
constexpr QVPIXELTYPE QVPIXEL_PALETTE8 = 24;
constexpr QVPIXELTYPE QVPIXEL_RGB555 = 25;
constexpr QVPIXELTYPE QVPIXEL_RGB565 = 26;
constexpr QVPIXELTYPE QVPIXEL_RGB24 = 27;
constexpr QVPIXELTYPE QVPIXEL_RGB32 = 28;  ///< the fourth byte is read and written as alpha, as in RGBA32
constexpr QVPIXELTYPE QVPIXEL_RGBA32 = 29;
constexpr QVPIXELTYPE QVPIXEL_RGB10 = 30;  ///< ten bits a colour and two of alpha
constexpr QVPIXELTYPE QVPIXEL_RGBA64 = 31;
constexpr QVPIXELTYPE QVPIXEL_RGBAFLOAT = 32;
constexpr QVPIXELTYPE QVPIXEL_FIRST = QVPIXEL_PALETTE1;
constexpr QVPIXELTYPE QVPIXEL_LAST = QVPIXEL_RGBAFLOAT;

constexpr bool IsPixelType(QVPIXELTYPE type) { return type >= QVPIXEL_FIRST && type <= QVPIXEL_LAST; }
constexpr bool HasPalette(QVPIXELTYPE type) { return type == QVPIXEL_PALETTE4 || type == QVPIXEL_PALETTE8; }

LONG BitsPerPixel(QVPIXELTYPE type);

// The compressions of our own layouts.
constexpr DWORD BI_QVRGBA = FourCC("QVDB");
constexpr DWORD BI_QVGREY = FourCC("QVGS");

struct QVBITATTRIBS {
    LONG size;
    LONG format;  ///< 4096 for greyscale, else -1
    LONG reserved1;
    LONG reserved2;
    LONG reserved3[2];
    double scale;
    BYTE reserved4[32];
};
static_assert(sizeof(QVBITATTRIBS) == 64);

constexpr DWORD QVDIB_ZEROINIT = 0x00000001;
constexpr DWORD QVDIB_CHECKHANDLE = 0x80000000;  ///< free only what is the start of a live block

extern "C" {
LONG QvCountBits(DWORD value);
DWORD QvCreateBitMask(LONG firstBit, LONG count);

QVPIXELTYPE QvGetPixelType(const BITMAPINFOHEADER* header);
BOOL QvVideo_IsCompressed(const BITMAPINFOHEADER* header);
/// The bits of blue, green, red and the fourth channel; the result is the bits of a pixel.
LONG QvGetPixelBitsPerChannel(QVPIXELTYPE type, BYTE* bits);
/// The bits of a pixel; every out pointer may be null. `masks` are red, green and blue.
LONG QvPixelTypeToBitAttribs(QVPIXELTYPE type, DWORD* compression, QVBITATTRIBS* attributes, LONG attributesSize,
                             DWORD* masks);

HRESULT QvVideo_GetFormatText(DWORD compression, LPSTR text, LONG size);
HRESULT QvVideo_GetAttribsText(const BITMAPINFOHEADER* header, LPSTR text, LONG size);
HRESULT QvVideo_GetAttribsTextEx(const BITMAPINFOHEADER* header, LONG reserved1, LPSTR text, LONG size, LONG reserved2);

void QvVideo_PaletteRGBAFromEntry(RGBQUAD* out, const PALETTEENTRY* entries, LONG count);
void QvVideo_PaletteEntryFromRGBA(PALETTEENTRY* out, const RGBQUAD* colours, LONG count);

/// Fills a header and the palette or masks behind it. Without a palette, types of up to 8 bits get room for one.
HRESULT QvVideo_InitBitmapInfo(BITMAPINFOHEADER* header, QVPIXELTYPE type, LONG width, LONG height,
                               const RGBQUAD* palette, LONG colours, DWORD* imageSize);
HRESULT QvDibAlloc(BITMAPINFOHEADER** dib, QVPIXELTYPE type, LONG width, LONG height, const RGBQUAD* palette,
                   LONG colours, DWORD flags);
HRESULT QvDibFree(BITMAPINFOHEADER* dib, DWORD flags);

HRESULT QvVideoDSP_ForceExternRef();
}

struct DibDeleter {
    void operator()(BITMAPINFOHEADER* dib) const { QvDibFree(dib, 0); }
};
using UniqueDib = std::unique_ptr<BITMAPINFOHEADER, DibDeleter>;

/// The rows of a picture as every function here addresses them: `bottom` is the lowest row and `stride` the signed
/// distance to the row above, so a buffer that runs from the top down comes as its last row and a negative stride.
template <class Byte>
struct BasicDibRows {
    Byte* bottom;
    std::ptrdiff_t stride;
    LONG height;

    /// A row by its place in the picture, 0 being the top one.
    Byte* operator[](LONG y) const { return bottom + (height - 1 - y) * stride; }
};
using DibRows = BasicDibRows<BYTE>;
using ConstDibRows = BasicDibRows<const BYTE>;

inline RECT WholeRect(const BITMAPINFOHEADER* dib) { return {0, 0, dib->biWidth, dib->biHeight}; }

/// Without pixels those behind the header are meant, with a stride of 0 rows padded to whole 32-bit words.
DibRows RowsOfDib(const BITMAPINFOHEADER* dib, void* pixels, LONG stride);
ConstDibRows RowsOfDib(const BITMAPINFOHEADER* dib, const void* pixels, LONG stride);
LONG PaddedRowSize(const BITMAPINFOHEADER* dib);
const RGBQUAD* ColoursOfDib(const BITMAPINFOHEADER* dib);

/// The colours of a palettised picture, black behind the last one, so that any index is safe.
struct DibPalette {
    explicit DibPalette(const BITMAPINFOHEADER* dib);
    RGBQUAD colours[256] = {};
};
