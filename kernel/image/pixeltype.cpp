/*
 * Ties pixel types to the header fields of DIBs, and builds, measures and frees DIBs. The Layouts
 * table serves both directions: QvPixelTypeToBitAttribs turns a type into bit count, compression
 * and masks, and QvGetPixelType searches for the type of a header. QvDibAlloc has
 * QvVideo_InitBitmapInfo write the header and what follows it, then puts header, masks or colours,
 * and pixels into one block. RowsOfDib finds the pixels by the same layout, so the size rules on
 * both sides must change together.
 */
#include "kernel/image/pixeltype.h"

#include <algorithm>
#include <bit>
#include <climits>
#include <cstring>
#include <new>

#include "kernel/runtime/numtext.h"
#include "kernel/runtime/printf.h"
#include "platform/base/memory.h"
#include "platform/base/text.h"
#include "platform/screen/gdi.h"

namespace {

// bits is the size of a stored pixel, not the sum of the channels: palette types have 8 bits a
// channel in their colours but 4 or 8 in a pixel.
struct PixelLayout {
    BYTE channels[4];  // blue, green, red, fourth
    LONG bits;
    DWORD compression;
};

// The order must follow the QVPIXEL constants, because LayoutOf uses the type as index. The
// assertion below catches a missing entry but not a swapped one.
constexpr PixelLayout Layouts[] = {
    {{0, 0, 0, 1}, 1, BI_RGB},         {{0, 0, 0, 1}, 1, BI_QVGREY},       {{0, 0, 0, 2}, 2, BI_QVGREY},
    {{0, 0, 0, 4}, 4, BI_QVGREY},      {{0, 0, 0, 8}, 8, BI_QVGREY},       {{0, 0, 0, 16}, 16, BI_QVGREY},
    {{0, 0, 0, 32}, 32, BI_QVGREY},    {{8, 8, 8, 0}, 4, BI_RGB},          {{8, 8, 8, 0}, 8, BI_RGB},
    {{5, 5, 5, 1}, 16, BI_RGB},        {{5, 6, 5, 0}, 16, BI_BITFIELDS},   {{8, 8, 8, 0}, 24, BI_RGB},
    {{8, 8, 8, 8}, 32, BI_RGB},        {{8, 8, 8, 8}, 32, BI_QVRGBA},      {{10, 10, 10, 2}, 32, BI_BITFIELDS},
    {{16, 16, 16, 16}, 64, BI_QVRGBA}, {{32, 32, 32, 32}, 128, BI_QVRGBA},
};
static_assert(std::size(Layouts) == QVPIXEL_LAST - QVPIXEL_FIRST + 1);

constexpr LONG MaxColours = 256;
constexpr LONG MaskBytes = 3 * sizeof(DWORD);

const PixelLayout* LayoutOf(QVPIXELTYPE type) { return IsPixelType(type) ? &Layouts[type - QVPIXEL_FIRST] : nullptr; }

LONG PaletteSize(const BITMAPINFOHEADER* dib) {
    if (dib->biClrUsed != 0) return static_cast<LONG>(std::min<DWORD>(dib->biClrUsed, MaxColours));
    return dib->biBitCount >= 1 && dib->biBitCount <= 8 ? 1 << dib->biBitCount : 0;
}

// The count isn't capped at 256 here, since all colours that the header announces lie before the
// pixels. A count of 0 means a full palette only for BI_RGB; for other codes it means none.
const BYTE* PixelsBehindHeader(const BITMAPINFOHEADER* dib) {
    if (dib->biCompression == BI_BITFIELDS) return reinterpret_cast<const BYTE*>(dib) + sizeof *dib + MaskBytes;
    DWORD colours = dib->biClrUsed;
    if (colours == 0 && dib->biCompression == BI_RGB) colours = static_cast<DWORD>(PaletteSize(dib));
    return reinterpret_cast<const BYTE*>(ColoursOfDib(dib) + colours);
}

// The masks lie right behind the header in the order red, green, blue, and are compared by their
// number of bits alone. RGB555 and RGB32 are found here too, although the table lists them under
// BI_RGB.
QVPIXELTYPE TypeFromMasks(const BITMAPINFOHEADER* header) {
    DWORD masks[3];
    std::memcpy(masks, header + 1, sizeof masks);
    const auto counts = [&](LONG red, LONG green, LONG blue) {
        return QvCountBits(masks[0]) == red && QvCountBits(masks[1]) == green && QvCountBits(masks[2]) == blue;
    };
    if (header->biBitCount == 16 && counts(5, 5, 5)) return QVPIXEL_RGB555;
    if (header->biBitCount == 16 && counts(5, 6, 5)) return QVPIXEL_RGB565;
    if (header->biBitCount == 32 && counts(8, 8, 8)) return QVPIXEL_RGB32;
    if (header->biBitCount == 32 && counts(10, 10, 10)) return QVPIXEL_RGB10;
    return QVPIXEL_NONE;
}

// Header and colours lie together, so QvVideo_InitBitmapInfo can write masks or a palette at
// header + 1.
struct BitmapInfo {
    BITMAPINFOHEADER header;
    RGBQUAD colours[MaxColours];
};

}  // namespace

LONG BitsPerPixel(QVPIXELTYPE type) { return LayoutOf(type) ? LayoutOf(type)->bits : 0; }

LONG QvCountBits(DWORD value) { return std::popcount(value); }

DWORD QvCreateBitMask(LONG firstBit, LONG count) {
    if (count <= 0) return 0;
    // Shifting a DWORD by 32 is undefined, so a full mask is made apart. Example: firstBit 11 and
    // count 5 give 31 << 11 = 0xF800.
    const DWORD bits = count >= 32 ? ~DWORD{0} : (DWORD{1} << count) - 1;
    return firstBit >= 0 && firstBit < 32 ? bits << firstBit : 0;
}

QVPIXELTYPE QvGetPixelType(const BITMAPINFOHEADER* header) {
    if (header->biCompression == BI_BITFIELDS) return TypeFromMasks(header);
    // Any other code is read by its bit count alone, as plain RGB is.
    const DWORD compression =
        header->biCompression == BI_QVRGBA || header->biCompression == BI_QVGREY ? header->biCompression : BI_RGB;
    // No two entries share both compression and bit count, so the order of the search doesn't
    // matter. 16 bits under BI_RGB are RGB555; RGB565 needs masks.
    for (QVPIXELTYPE type = QVPIXEL_FIRST; type <= QVPIXEL_LAST; ++type) {
        const PixelLayout& layout = *LayoutOf(type);
        if (layout.compression == compression && layout.bits == header->biBitCount) return type;
    }
    return QVPIXEL_NONE;
}

BOOL QvVideo_IsCompressed(const BITMAPINFOHEADER* header) {
    switch (header->biCompression) {
        case BI_RGB:
        case BI_BITFIELDS:
        case BI_QVRGBA:
        case BI_QVGREY:
            // A known code isn't enough: BI_RGB with 2 bits has no type and counts as compressed.
            return QvGetPixelType(header) == QVPIXEL_NONE;
        default:
            return TRUE;
    }
}

// bits must have room for four bytes: blue, green, red, fourth. An unknown type gives zeros and
// returns 0.
LONG QvGetPixelBitsPerChannel(QVPIXELTYPE type, BYTE* bits) {
    const PixelLayout* layout = LayoutOf(type);
    const PixelLayout none{};
    std::memcpy(bits, layout ? layout->channels : none.channels, sizeof none.channels);
    return layout ? layout->bits : 0;
}

LONG QvPixelTypeToBitAttribs(QVPIXELTYPE type, DWORD* compression, QVBITATTRIBS* attributes, LONG attributesSize,
                             DWORD* masks) {
    if (attributes && attributesSize < static_cast<LONG>(sizeof *attributes)) return 0;
    const PixelLayout none{};
    const PixelLayout& layout = LayoutOf(type) ? *LayoutOf(type) : none;
    if (compression) *compression = layout.compression;
    if (attributes) {
        *attributes = {.size = sizeof *attributes,
                       .format = layout.compression == BI_QVGREY ? 4096 : -1,
                       .reserved2 = -1,
                       .scale = 1.0};
    }
    if (masks) {
        const bool hasMasks = layout.compression == BI_BITFIELDS;
        const auto [blue, green, red, fourth] = layout.channels;
        // Blue takes the lowest bits, then come green and red. RGB565 gives 0xF800, 0x07E0 and
        // 0x001F.
        masks[0] = hasMasks ? QvCreateBitMask(blue + green, red) : 0;
        masks[1] = hasMasks ? QvCreateBitMask(blue, green) : 0;
        masks[2] = hasMasks ? QvCreateBitMask(0, blue) : 0;
    }
    return layout.bits;
}

HRESULT QvVideo_GetFormatText(DWORD compression, LPSTR text, LONG size) {
    if (!text || size <= 0) return S_OK;
    char code[5];
    LPCSTR name = code;
    switch (compression) {
        case BI_RGB:
            name = "RGB";
            break;
        case BI_BITFIELDS:
            name = "RGB (bitfields)";
            break;
        case BI_QVRGBA:
            name = "RGBA";
            break;
        case BI_QVGREY:
            name = "Grayscale";
            break;
        default:
            QvFourCCToString(compression, code);
    }
    lstrcpyn(text, name, size);
    return S_OK;
}

HRESULT QvVideo_GetAttribsText(const BITMAPINFOHEADER* header, LPSTR text, LONG size) {
    if (text && size > 0) FormatText(text, size, "%dx%dx%d", header->biWidth, header->biHeight, header->biBitCount);
    return S_OK;
}

HRESULT QvVideo_GetAttribsTextEx(const BITMAPINFOHEADER* header, LONG, LPSTR text, LONG size, LONG) {
    return QvVideo_GetAttribsText(header, text, size);
}

void QvVideo_PaletteRGBAFromEntry(RGBQUAD* out, const PALETTEENTRY* entries, LONG count) {
    for (LONG i = 0; i < count; ++i) out[i] = {entries[i].peBlue, entries[i].peGreen, entries[i].peRed, 0};
}

void QvVideo_PaletteEntryFromRGBA(PALETTEENTRY* out, const RGBQUAD* colours, LONG count) {
    for (LONG i = 0; i < count; ++i) out[i] = {colours[i].rgbRed, colours[i].rgbGreen, colours[i].rgbBlue, 0};
}

// The caller must have room behind the header for three masks or for the given colours, as
// BitmapInfo has.
HRESULT QvVideo_InitBitmapInfo(BITMAPINFOHEADER* header, QVPIXELTYPE type, LONG width, LONG height,
                               const RGBQUAD* palette, LONG colours, DWORD* imageSize) {
    DWORD compression, masks[3];
    const LONG bits = QvPixelTypeToBitAttribs(type, &compression, nullptr, 0, masks);
    if (bits == 0 || !header || width < 0 || height < 0 || colours > MaxColours) return E_INVALIDARG;

    const bool hasMasks = compression == BI_BITFIELDS;
    LONG count = hasMasks ? 0 : std::max(colours, 0);
    if (!hasMasks && !palette && count == 0 && bits <= 8) count = (1 << bits) - 1;

    // Rows are padded to 32 bits: 5 pixels of 24 bits are 120 bits, and (120 + 31) / 32 * 4 = 16
    // bytes. The sum is done in 64 bits so that a large width can't overflow it.
    const LONGLONG rowSize = (LONGLONG{bits} * width + 31) / 32 * 4;
    // Keeps the image size within INT_MAX. A height of 0 must not reach the division, and gives a
    // size of 0.
    if (height != 0 && rowSize > INT_MAX / height) return E_OUTOFMEMORY;
    const auto size = static_cast<DWORD>(rowSize * height);
    if (imageSize) *imageSize = size;

    *header = {.biSize = sizeof *header,
               .biWidth = width,
               .biHeight = height,
               .biPlanes = 1,
               .biBitCount = static_cast<WORD>(bits),
               .biCompression = compression,
               .biSizeImage = size,
               .biClrUsed = static_cast<DWORD>(count)};
    if (hasMasks) std::memcpy(header + 1, masks, sizeof masks);
    if (!hasMasks && palette && count > 0) std::memcpy(header + 1, palette, count * sizeof *palette);
    return S_OK;
}

HRESULT QvDibAlloc(BITMAPINFOHEADER** dib, QVPIXELTYPE type, LONG width, LONG height, const RGBQUAD* palette,
                   LONG colours, DWORD flags) {
    *dib = nullptr;
    BitmapInfo info;
    DWORD imageSize;
    const HRESULT hr = QvVideo_InitBitmapInfo(&info.header, type, width, height, palette, colours, &imageSize);
    if (FAILED(hr)) return hr;

    const bool hasMasks = info.header.biCompression == BI_BITFIELDS;
    const std::size_t colourBytes = hasMasks ? MaskBytes : info.header.biClrUsed * sizeof(RGBQUAD);
    const std::size_t bytes = sizeof info.header + colourBytes + imageSize;
    if (bytes > INT_MAX) return E_OUTOFMEMORY;
    const HGLOBAL block = GlobalAlloc(flags & QVDIB_ZEROINIT ? GHND : GMEM_MOVEABLE, bytes);
    if (!block) return E_OUTOFMEMORY;

    *dib = static_cast<BITMAPINFOHEADER*>(GlobalLock(block));
    **dib = info.header;
    // Without a palette info.colours was never filled, so the entries keep what GlobalAlloc gave:
    // zeros with QVDIB_ZEROINIT, otherwise undefined content.
    if (hasMasks || palette) std::memcpy(*dib + 1, info.colours, colourBytes);
    return S_OK;
}

// A null dib is accepted and gives S_OK. QVDIB_CHECKHANDLE has the handle looked up from the
// address first.
HRESULT QvDibFree(BITMAPINFOHEADER* dib, DWORD flags) {
    const HGLOBAL block = flags & QVDIB_CHECKHANDLE ? GlobalHandle(dib) : dib;
    if (!block) return S_OK;
    GlobalUnlock(block);
    GlobalFree(block);
    return S_OK;
}

HRESULT QvVideoDSP_ForceExternRef() { return S_OK; }

LONG PaddedRowSize(const BITMAPINFOHEADER* dib) {
    return static_cast<LONG>((LONGLONG{dib->biBitCount} * dib->biWidth + 31) / 32 * 4);
}

const RGBQUAD* ColoursOfDib(const BITMAPINFOHEADER* dib) {
    return reinterpret_cast<const RGBQUAD*>(reinterpret_cast<const BYTE*>(dib) + dib->biSize);
}

// Null pixels stand for those behind the header, and a stride of 0 for rows padded to 32 bits.
ConstDibRows RowsOfDib(const BITMAPINFOHEADER* dib, const void* pixels, LONG stride) {
    return {pixels ? static_cast<const BYTE*>(pixels) : PixelsBehindHeader(dib), stride ? stride : PaddedRowSize(dib),
            dib->biHeight};
}

// With null pixels the rows point into dib itself, so its memory must be writable although the
// parameter is const.
DibRows RowsOfDib(const BITMAPINFOHEADER* dib, void* pixels, LONG stride) {
    const ConstDibRows rows = RowsOfDib(dib, static_cast<const void*>(pixels), stride);
    return {const_cast<BYTE*>(rows.bottom), rows.stride, rows.height};
}

DibPalette::DibPalette(const BITMAPINFOHEADER* dib) {
    // At most 256 colours are copied, whatever biClrUsed says; for types without a palette none
    // are.
    if (HasPalette(QvGetPixelType(dib))) std::copy_n(ColoursOfDib(dib), PaletteSize(dib), colours);
}
