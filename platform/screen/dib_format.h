#pragma once

#include <array>
#include <memory>
#include <optional>
#include <span>

#include "platform/screen/gdi.h"
#include "platform/screen/surface.h"

// Internal to the drawing side: how the pixels of a picture in memory lie, for all depths and both row orders.

constexpr int MaximumSide = 1 << 16;  ///< of a picture

struct DibFormat {
    int width = 0;
    int height = 0;
    bool isTopDown = false;
    int bits = 0;
    DWORD compression = BI_RGB;
    DWORD packedSize = 0;                      ///< of run-length coded pictures
    std::array<std::uint32_t, 3> masks{};      ///< red, green and blue, with 16 and 32 bits
    std::array<std::uint32_t, 256> colours{};  ///< as pixels
    int colourCount = 0;

    std::size_t Stride() const { return (static_cast<std::size_t>(width) * bits + 31) / 32 * 4; }
    std::size_t Size() const { return Stride() * height; }
    /// Where a row, counted from the top, begins.
    std::size_t RowOffset(int y) const { return Stride() * (isTopDown ? y : height - 1 - y); }

    void ReadRow(const BYTE* row, std::uint32_t* pixels) const;
    /// Only the pixels from `left` to `right`; `pixels` is the whole row.
    void WriteRow(BYTE* row, const std::uint32_t* pixels, int left, int right) const;
};

/// None for headers that describe no picture that we know.
std::optional<DibFormat> FormatOfDib(const BITMAPINFO* info);

/// How far the bits of a picture in one piece lie behind the start of its header: there are colours or masks in
/// between. None when the header isn't whole.
std::optional<std::size_t> StartOfBits(std::span<const BYTE> header);
/// The picture with scale 1. A damaged packed form gives what could be read.
std::shared_ptr<Surface> SurfaceFromDib(const DibFormat& format, const void* bits);
/// A bitmap resource that was drawn anew for this scale; null when `info` isn't one, or has no such twin.
std::shared_ptr<Surface> ScaledTwinOf(const void* info, int scale);
