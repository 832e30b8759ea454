#pragma once

#include <cstdint>

#include "platform/screen/gdi.h"

// Internal to the drawing side: the raster operations, bit by bit.

/// What becomes of a pixel for every combination of pattern, source and destination.
class RasterOperation {
public:
    /// As BitBlt names it: the third byte holds the eight results.
    constexpr explicit RasterOperation(DWORD operation) : code_(static_cast<BYTE>(operation >> 16)) {}

    constexpr bool UsesPattern() const { return (code_ >> 4) != (code_ & 0x0F); }
    constexpr bool UsesSource() const { return (code_ >> 2 & 0x33) != (code_ & 0x33); }
    constexpr bool CopiesPattern() const { return code_ == 0xF0; }
    constexpr bool CopiesSource() const { return code_ == 0xCC; }

    /// Rows that the operation doesn't use may be null.
    void Apply(std::uint32_t* destination, const std::uint32_t* source, const std::uint32_t* pattern, int count) const;

private:
    BYTE code_;
};

inline constexpr RasterOperation CopyPattern{PATCOPY};
inline constexpr RasterOperation InvertDestination{DSTINVERT};
