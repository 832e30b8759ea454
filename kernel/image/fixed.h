#pragma once

#include "platform/base/types.h"

// 18.14 fixed point, in which pictures are placed and scaled by parts of a pixel.

constexpr LONG FixedOne = 0x4000;
constexpr LONG FixedFraction = FixedOne - 1;

constexpr RECT ToFixed(const RECT& rectangle) {
    const auto fixed = [](LONG pixels) { return static_cast<LONG>(LONGLONG{pixels} * FixedOne); };
    return {fixed(rectangle.left), fixed(rectangle.top), fixed(rectangle.right), fixed(rectangle.bottom)};
}
/// Leaves out the parts of pixels.
constexpr RECT ToWholePixels(const RECT& rectangle) {
    return {rectangle.left / FixedOne, rectangle.top / FixedOne, rectangle.right / FixedOne,
            rectangle.bottom / FixedOne};
}

constexpr LONG FixedCeil(LONGLONG value) { return static_cast<LONG>((value + FixedFraction) >> 14); }
constexpr LONG FixedMultiply(LONGLONG a, LONG b) { return static_cast<LONG>((a * b) >> 14); }

/// The pixels that a range of one axis touches, and how much of each it covers.
struct CoveredPixels {
    constexpr CoveredPixels(LONG low, LONG high)
        : first(low >> 14),
          count(FixedCeil(high) - first),
          firstCoverage(count > 1 ? (first + 1) * FixedOne - low : high - low),
          lastCoverage(count > 1 ? high - (first + count - 1) * FixedOne : firstCoverage) {}

    constexpr bool IsEmpty() const { return count == 0; }
    constexpr bool IsEdge(LONG index) const { return index == 0 || index == count - 1; }
    constexpr LONG Coverage(LONG index) const {
        if (index == 0) return firstCoverage;
        return index == count - 1 ? lastCoverage : FixedOne;
    }

    LONG first, count, firstCoverage, lastCoverage;
};

/// The shares of a pixel, its right neighbour and the two below them. Each is cut to whole steps, so their sum may
/// lie a little below one.
struct BilinearWeights {
    constexpr BilinearWeights(LONG x, LONG y)
        : here((FixedOne - x) * (FixedOne - y) / FixedOne),
          right(x * (FixedOne - y) / FixedOne),
          below((FixedOne - x) * y / FixedOne),
          belowRight(x * y / FixedOne) {}

    constexpr LONG Mix(LONG atHere, LONG atRight, LONG atBelow, LONG atBelowRight) const {
        return (here * atHere + right * atRight + below * atBelow + belowRight * atBelowRight) >> 14;
    }

    LONG here, right, below, belowRight;
};
