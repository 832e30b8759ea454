#pragma once

#include <cstring>
#include <random>
#include <vector>

#include "kernel/image/pixeltype.h"

// Pictures for the tests.

inline UniqueDib MakeDib(QVPIXELTYPE type, LONG width, LONG height, const std::vector<RGBQUAD>& palette = {}) {
    BITMAPINFOHEADER* dib = nullptr;
    QvDibAlloc(&dib, type, width, height, palette.empty() ? nullptr : palette.data(), static_cast<LONG>(palette.size()),
               QVDIB_ZEROINIT);
    return UniqueDib(dib);
}

inline BYTE* PixelsOf(const UniqueDib& dib) { return RowsOfDib(dib.get(), static_cast<void*>(nullptr), 0).bottom; }
inline std::vector<BYTE> BytesOf(const UniqueDib& dib) { return {PixelsOf(dib), PixelsOf(dib) + dib->biSizeImage}; }

/// Random pixels; floats reach a little beyond their range, and some are no numbers.
inline void FillAtRandom(const UniqueDib& dib, std::mt19937& random) {
    BYTE* pixels = PixelsOf(dib);
    const QVPIXELTYPE type = QvGetPixelType(dib.get());
    if (type != QVPIXEL_GREYFLOAT && type != QVPIXEL_RGBAFLOAT) {
        for (DWORD i = 0; i < dib->biSizeImage; ++i) pixels[i] = static_cast<BYTE>(random());
        return;
    }
    for (DWORD i = 0; i < dib->biSizeImage; i += sizeof(float)) {
        const float value = random() % 50 ? static_cast<float>(random() % 15000) / 10000 - 0.25f : __builtin_nanf("");
        std::memcpy(pixels + i, &value, sizeof value);
    }
}

inline std::vector<RGBQUAD> RandomPalette(QVPIXELTYPE type, std::mt19937& random) {
    if (!HasPalette(type)) return {};
    std::vector<RGBQUAD> palette(type == QVPIXEL_PALETTE4 ? 16 : 1 + random() % 256);
    for (RGBQUAD& colour : palette)
        colour = {static_cast<BYTE>(random()), static_cast<BYTE>(random()), static_cast<BYTE>(random()), 0};
    return palette;
}
