#include "kernel/image/dibops.h"

#include <algorithm>
#include <climits>
#include <cmath>
#include <cstring>

#include "kernel/image/fixed.h"
#include "kernel/image/palette.h"
#include "kernel/image/xchg_select.h"
#include "platform/screen/gdi.h"

namespace {

constexpr DWORD SinglePixelFlags = QVDIB_QUALITY_SMOOTH | QVDIB_WIDE;

/// The rectangle in whole pixels, or the whole picture.
RECT InPixels(const BITMAPINFOHEADER* dib, const RECT* rectangle, DWORD flags) {
    if (!rectangle) return WholeRect(dib);
    return flags & QVDIB_FIXEDPOINT ? ToWholePixels(*rectangle) : *rectangle;
}

/// The same cut to the picture; empty when nothing is left.
RECT Inside(const BITMAPINFOHEADER* dib, const RECT* rectangle, DWORD flags = 0) {
    const RECT whole = WholeRect(dib), asked = InPixels(dib, rectangle, flags);
    RECT inside;
    IntersectRect(&inside, &whole, &asked);
    return inside;
}

/// What the pixels of a row take. Rows may follow each other without padding.
std::size_t RowBytes(LONG width, LONG bitsPerPixel) {
    return static_cast<std::size_t>((LONGLONG{width} * bitsPerPixel + 7) / 8);
}

bool Contains(const BITMAPINFOHEADER* dib, const RECT& rectangle) {
    return rectangle.left >= 0 && rectangle.top >= 0 && rectangle.right <= dib->biWidth &&
           rectangle.bottom <= dib->biHeight;
}

bool Contains(const BITMAPINFOHEADER* dib, LONG x, LONG y) {
    return x >= 0 && y >= 0 && x < dib->biWidth && y < dib->biHeight;
}

/// Values beyond the full range keep their low bits.
LONGLONG Channel(float value, LONG full) {
    const float scaled = value * static_cast<float>(full);
    return std::abs(scaled) < 1e15f ? static_cast<LONGLONG>(scaled) : 0;
}

QVRGBA ToBytes(const QVDIBPIXEL& colour) {
    const auto channel = [](float value) { return static_cast<BYTE>(Channel(value, 255)); };
    return {channel(colour.blue), channel(colour.green), channel(colour.red), channel(colour.alpha)};
}

QVRGBA16 ToWords(const QVDIBPIXEL& colour) {
    const auto channel = [](float value) { return static_cast<WORD>(Channel(value, 65535)); };
    return {channel(colour.blue), channel(colour.green), channel(colour.red), channel(colour.alpha)};
}

/// The part of a picture that a rectangle in 18.14 covers along one axis.
CoveredPixels Covered(LONGLONG low, LONGLONG high, LONG size) {
    constexpr LONGLONG Last = INT_MAX & ~FixedFraction;
    high = std::min({high, LONGLONG{size} * FixedOne, Last});
    low = std::clamp<LONGLONG>(low, 0, std::max<LONGLONG>(high, 0));
    return {static_cast<LONG>(low), static_cast<LONG>(std::max(low, high))};
}

// ---- Fading

struct ByteFade {
    using Pixel = QVRGBA;

    ByteFade(const QVDIBPIXEL& target, float share)
        : colour(ToBytes(target)), amount(static_cast<LONG>(share * FixedOne)) {
        const auto whole = static_cast<LONG>(share * 255);
        for (LONG i = 0; i < 256; ++i) table[i] = Mix({ToByte(i), ToByte(i), ToByte(i), ToByte(i)}, whole);
    }

    static BYTE ToByte(LONG value) { return static_cast<BYTE>(value); }
    QVRGBA Mix(const QVRGBA& old, LONG share) const {
        const auto mix = [&](BYTE from, BYTE to) { return ToByte(from + (to - from) * share / 256); };
        return {mix(old.blue, colour.blue), mix(old.green, colour.green), mix(old.red, colour.red),
                mix(old.alpha, colour.alpha)};
    }
    QVRGBA Apply(const QVRGBA& old, LONG coverageX, LONG coverageY) const {
        const LONG share = FixedMultiply(FixedMultiply(amount, coverageY), coverageX);
        if (share != amount) return Mix(old, share * 255 / FixedOne);
        return {table[old.blue].blue, table[old.green].green, table[old.red].red, table[old.alpha].alpha};
    }

    QVRGBA colour;
    LONG amount;
    QVRGBA table[256];
};

struct FloatFade {
    using Pixel = QVDIBPIXEL;

    FloatFade(const QVDIBPIXEL& target, float share) : colour(target), amount(share) {}

    QVDIBPIXEL Apply(const QVDIBPIXEL& old, LONG coverageX, LONG coverageY) const {
        const float share = amount * (coverageY / float{FixedOne}) * (coverageX / float{FixedOne});
        const auto mix = [&](float from, float to) { return from + share * (to - from); };
        return {mix(old.blue, colour.blue), mix(old.green, colour.green), mix(old.red, colour.red),
                mix(old.alpha, colour.alpha)};
    }

    QVDIBPIXEL colour;
    float amount;
};

template <class Fade>
void FadePixels(const Fade& fade, const DibRows& rows, const CoveredPixels& across, const CoveredPixels& down) {
    for (LONG y = 0; y < down.count; ++y) {
        auto* pixels = reinterpret_cast<typename Fade::Pixel*>(rows[down.first + y]) + across.first;
        for (LONG x = 0; x < across.count; ++x) pixels[x] = fade.Apply(pixels[x], across.Coverage(x), down.Coverage(y));
    }
}

// ---- Fields

void Average(QVXCHGFUNCS& into, const QVXCHGFUNCS& other) {
    const bool wide = into.flags & QVDIB_WIDE;
    for (int i = 0; i < 4; ++i) {
        const auto mean = [](auto& a, const auto& b) {
            using Value = decltype(a.blue);
            const auto half = [](LONG x, LONG y) { return static_cast<Value>((x + y) / 2); };
            a = {half(a.blue, b.blue), half(a.green, b.green), half(a.red, b.red), half(a.alpha, b.alpha)};
        };
        if (wide)
            mean(into.pixels[i].wide, other.pixels[i].wide);
        else
            mean(into.pixels[i].narrow, other.pixels[i].narrow);
    }
}

}  // namespace

HRESULT QvDibSet(const BITMAPINFOHEADER* dib, void* pixels, const RECT* rectangle, LONG stride, float red, float green,
                 float blue, float alpha, DWORD flags) {
    const QVDIBPIXEL colour{blue, green, red, alpha};
    return QvDibFillRect(dib, pixels, rectangle, stride, &colour, flags);
}

HRESULT QvDibFillRect(const BITMAPINFOHEADER* dib, void* pixels, const RECT* rectangle, LONG stride,
                      const QVDIBPIXEL* colour, DWORD flags) {
    const QVPIXELTYPE type = QvGetPixelType(dib);
    if (!IsPixelType(type)) return E_NOTIMPL;
    const RECT area = Inside(dib, rectangle, flags);
    if (IsRectEmpty(&area)) return S_OK;
    InverseMap map;
    const HRESULT hr = MakeInverseMap(dib, &map);
    if (FAILED(hr)) return hr;

    QVXCHGFUNCS exchange;
    QvXCHGGetFunctionPointers(type, type, flags & ~QVDIB_FIXEDPOINT, &exchange, nullptr);
    exchange.inverseMap = map.get();
    for (QVXCHGPIXEL& pixel : exchange.pixels) {
        if (exchange.flags & QVDIB_WIDE)
            pixel.wide = ToWords(*colour);
        else
            pixel.narrow = ToBytes(*colour);
    }
    const DibRows rows = RowsOfDib(dib, pixels, stride);
    const LONG width = area.right - area.left;
    for (LONG y = area.top; y < area.bottom; ++y) {
        SetDestination(exchange, rows[y], area.left);
        for (LONG i = 0; i < width / 4; ++i) exchange.writeFour(&exchange);
        for (LONG i = 0; i < width % 4; ++i) exchange.writeOne(&exchange);
    }
    return S_OK;
}

HRESULT QvDibFillRectChannel(const BITMAPINFOHEADER*, void*, const RECT*, LONG, const QVDIBPIXEL*, LONG, DWORD) {
    return E_NOTIMPL;
}

HRESULT QvDibFlip(const BITMAPINFOHEADER* dib, void* pixels, const RECT* rectangle, LONG stride, LONG, BOOL vertical) {
    const QVPIXELTYPE type = QvGetPixelType(dib);
    if (type < QVPIXEL_PALETTE4 || type == QVPIXEL_RGB10 || type == QVPIXEL_RGBAFLOAT) return E_NOTIMPL;
    if (!vertical) return S_OK;
    const RECT area = Inside(dib, rectangle);
    const DibRows rows = RowsOfDib(dib, pixels, stride);
    BYTE *low = rows.bottom, *high = rows.bottom + (area.bottom - area.top - 1) * rows.stride;
    for (LONG i = 0; i < (area.bottom - area.top) / 2; ++i, low += rows.stride, high -= rows.stride)
        std::swap_ranges(low, low + RowBytes(dib->biWidth, BitsPerPixel(type)), high);
    return S_OK;
}

HRESULT QvDibSwapRB(const BITMAPINFOHEADER* dib, void* pixels, const RECT* rectangle, LONG stride) {
    const QVPIXELTYPE type = QvGetPixelType(dib);
    if (type < QVPIXEL_RGB24 || type > QVPIXEL_RGBA32) return E_NOTIMPL;
    const RECT area = Inside(dib, rectangle);
    const LONG bytes = BitsPerPixel(type) / 8;
    const DibRows rows = RowsOfDib(dib, pixels, stride);
    BYTE* row = rows.bottom;
    for (LONG y = area.top; y < area.bottom; ++y, row += rows.stride)
        for (LONG x = 0; x < area.right - area.left; ++x) std::swap(row[x * bytes], row[x * bytes + 2]);
    return S_OK;
}

HRESULT QvDibGetPixel(const BITMAPINFOHEADER* dib, const void* pixels, LONG stride, LONG x, LONG y, QVRGBA16* pixel) {
    const QVPIXELTYPE type = QvGetPixelType(dib);
    if (!IsPixelType(type) || !Contains(dib, x, y)) return E_NOTIMPL;
    QVXCHGFUNCS exchange;
    QvXCHGGetFunctionPointers(type, type, SinglePixelFlags, &exchange, nullptr);
    const DibPalette palette(dib);
    exchange.sourcePalette = palette.colours;
    SetSource(exchange, RowsOfDib(dib, pixels, stride)[y], x);
    exchange.readOne(&exchange);
    *pixel = exchange.pixels[0].wide;
    return S_OK;
}

HRESULT QvDibSetPixel(const BITMAPINFOHEADER* dib, void* pixels, LONG stride, LONG x, LONG y, const QVRGBA16* pixel) {
    const QVPIXELTYPE type = QvGetPixelType(dib);
    if (!IsPixelType(type) || HasPalette(type)) return E_NOTIMPL;
    if (!Contains(dib, x, y)) return E_INVALIDARG;
    QVXCHGFUNCS exchange;
    QvXCHGGetFunctionPointers(type, type, SinglePixelFlags, &exchange, nullptr);
    exchange.pixels[0].wide = *pixel;
    SetDestination(exchange, RowsOfDib(dib, pixels, stride)[y], x);
    exchange.writeOne(&exchange);
    return S_OK;
}

HRESULT QvDibFadeToColor(const BITMAPINFOHEADER* dib, void* pixels, const RECT* rectangle, LONG stride,
                         const QVDIBPIXEL* colour, float amount, LONG, DWORD flags) {
    const QVPIXELTYPE type = QvGetPixelType(dib);
    if (type != QVPIXEL_RGB32 && type != QVPIXEL_RGBA32 && type != QVPIXEL_RGBAFLOAT) return E_NOTIMPL;
    const RECT area = rectangle ? *rectangle : WholeRect(dib);
    const LONGLONG unit = rectangle && (flags & QVDIB_FIXEDPOINT) ? 1 : FixedOne;
    const CoveredPixels across = Covered(area.left * unit, area.right * unit, dib->biWidth);
    const CoveredPixels down = Covered(area.top * unit, area.bottom * unit, dib->biHeight);
    if (across.IsEmpty() || down.IsEmpty()) return S_OK;

    const float share = amount > 0 ? std::min(amount, 1.0f) : 0.0f;
    const DibRows rows = RowsOfDib(dib, pixels, stride);
    if (type == QVPIXEL_RGBAFLOAT)
        FadePixels(FloatFade(*colour, share), rows, across, down);
    else
        FadePixels(ByteFade(*colour, share), rows, across, down);
    return S_OK;
}

HRESULT QvDibCopyInterlace(const BITMAPINFOHEADER* destinationDib, void* destinationPixels, const RECT* destinationRect,
                           LONG destinationStride, const BITMAPINFOHEADER* sourceDib, const void* sourcePixels,
                           const RECT* sourceRect, LONG sourceStride, LONG field, DWORD flags) {
    const QVPIXELTYPE sourceType = QvGetPixelType(sourceDib), destinationType = QvGetPixelType(destinationDib);
    if (!IsPixelType(sourceType) || !IsPixelType(destinationType)) return E_NOTIMPL;
    const RECT from = InPixels(sourceDib, sourceRect, flags), to = InPixels(destinationDib, destinationRect, flags);
    if (IsRectEmpty(&from) || IsRectEmpty(&to)) return S_OK;
    if (!Contains(sourceDib, from) || !Contains(destinationDib, to)) return E_INVALIDARG;
    const LONG width = from.right - from.left, height = from.bottom - from.top;
    if (to.right - to.left != width || to.bottom - to.top != height) return E_NOTIMPL;
    InverseMap map;
    const HRESULT hr = MakeInverseMap(destinationDib, &map);
    if (FAILED(hr)) return hr;

    QVXCHGFUNCS exchange;
    QvXCHGGetFunctionPointers(destinationType, sourceType, flags, &exchange, nullptr);
    const DibPalette palette(sourceDib);
    exchange.sourcePalette = palette.colours;
    exchange.inverseMap = map.get();
    QVXCHGFUNCS above = exchange;

    const ConstDibRows sourceRows = RowsOfDib(sourceDib, sourcePixels, sourceStride);
    const DibRows rows = RowsOfDib(destinationDib, destinationPixels, destinationStride);
    for (LONG y = from.bottom - 1; y >= from.top; --y) {
        const bool copied = ((y + 1) & 1) == field;
        SetSource(exchange, sourceRows[copied ? y : std::min(y + 1, from.bottom - 1)], from.left);
        SetSource(above, sourceRows[std::max(y - 1, from.top)], from.left);
        SetDestination(exchange, rows[to.top + y - from.top], to.left);
        const auto move = [&](QVXCHGKERNEL read, QVXCHGKERNEL write) {
            read(&exchange);
            if (!copied) {
                read(&above);
                Average(exchange, above);
            }
            write(&exchange);
        };
        for (LONG i = 0; i < width / 4; ++i) move(exchange.readFour, exchange.writeFour);
        for (LONG i = 0; i < width % 4; ++i) move(exchange.readOne, exchange.writeOne);
    }
    return S_OK;
}

HRESULT QvDibMergeFields(const BITMAPINFOHEADER* destinationDib, void* destinationPixels, LONG destinationStride,
                         const BITMAPINFOHEADER* sourceDib, const void* sourcePixels, LONG sourceStride, LONG field,
                         LONG) {
    const LONG bits = BitsPerPixel(QvGetPixelType(destinationDib));
    if (bits != BitsPerPixel(QvGetPixelType(sourceDib)) || destinationDib->biHeight != sourceDib->biHeight ||
        destinationDib->biWidth != sourceDib->biWidth)
        return E_NOTIMPL;
    const DibRows to = RowsOfDib(destinationDib, destinationPixels, destinationStride);
    const ConstDibRows from = RowsOfDib(sourceDib, sourcePixels, sourceStride);
    const std::size_t rowSize = RowBytes(destinationDib->biWidth, bits);
    for (LONG y = field == 1 ? 0 : 1; y < to.height; y += 2) std::memcpy(to[y], from[y], rowSize);
    return S_OK;
}
