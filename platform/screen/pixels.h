#pragma once

#include <algorithm>

#include "platform/base/types.h"

// Internal to the drawing side: rectangles and colours as plain values.

constexpr bool IsEmpty(const RECT& r) { return r.left >= r.right || r.top >= r.bottom; }

/// From two corners, whichever they are.
constexpr RECT InOrder(int left, int top, int right, int bottom) {
    return {std::min(left, right), std::min(top, bottom), std::max(left, right), std::max(top, bottom)};
}

constexpr RECT Common(const RECT& a, const RECT& b) {
    return {std::max(a.left, b.left), std::max(a.top, b.top), std::min(a.right, b.right), std::min(a.bottom, b.bottom)};
}

constexpr RECT CommonBox(const RECT& a, const RECT& b) {
    return {std::min(a.left, b.left), std::min(a.top, b.top), std::max(a.right, b.right), std::max(a.bottom, b.bottom)};
}

constexpr RECT Moved(const RECT& r, int x, int y) { return {r.left + x, r.top + y, r.right + x, r.bottom + y}; }

constexpr RECT Scaled(const RECT& r, int scale) {
    return {r.left * scale, r.top * scale, r.right * scale, r.bottom * scale};
}

constexpr bool Covers(const RECT& outer, const RECT& inner) {
    return outer.left <= inner.left && outer.top <= inner.top && outer.right >= inner.right &&
           outer.bottom >= inner.bottom;
}

/// Surfaces hold 0x00RRGGBB, colours of the program 0x00BBGGRR. The way back is the same.
constexpr std::uint32_t PixelOf(COLORREF colour) {
    return GetRValue(colour) << 16 | GetGValue(colour) << 8 | GetBValue(colour);
}
constexpr COLORREF ColourOf(std::uint32_t pixel) { return PixelOf(pixel); }

constexpr std::uint32_t BlackPixel = 0x000000;
constexpr std::uint32_t WhitePixel = 0xFFFFFF;

/// The nearer of the two that a one-bit picture has.
constexpr std::uint32_t BlackOrWhite(std::uint32_t pixel) {
    const std::uint32_t brightness = (pixel >> 16 & 0xFF) * 299 + (pixel >> 8 & 0xFF) * 587 + (pixel & 0xFF) * 114;
    return brightness >= 127500 ? WhitePixel : BlackPixel;
}
