#pragma once

#include <cstdint>

#include "platform/window/window.h"

// The values of a slider, the steps between them, and the line of pixels that stands for them.

struct SliderRange {
    LONG minimum = 0;
    LONG maximum = 100;

    /// Owners may set a minimum above the maximum, if only until their next message.
    LONG Clamp(std::int64_t value) const {
        if (value < minimum) return minimum;
        return value > maximum ? maximum : static_cast<LONG>(value);
    }
    std::int64_t Span() const { return std::int64_t{maximum} - minimum; }
    LONG Tenths(int count) const { return static_cast<LONG>(minimum + Span() * count / 10); }
};

/// Where a double click leads: zero when the range spans it.
LONG HomeOf(const SliderRange& range, LONG middle);

enum class SliderStepping {
    Upward,          ///< "up" adds
    UpwardWithZero,  ///< and the first way home is zero
    Rightward        ///< "up" is left and takes away
};
/// What a scroll code makes of a position. A page of 0 is a tenth of the range.
LONG StepSlider(int code, LONG position, const SliderRange& range, LONG line, LONG page, SliderStepping stepping);

/// A range whose values may lie closer together at its far ends. Both ends keep their places.
class SliderScale {
public:
    enum class Curve { Straight, Audio, Logarithmic };

    SliderScale() = default;
    SliderScale(const SliderRange& range, Curve curve);
    LONG PlaceOf(LONG value) const;
    LONG ValueAt(LONG place) const;

    SliderRange range;

private:
    Curve curve_ = Curve::Straight;
    std::int64_t offset_ = 0;
    std::int64_t span_ = 1;
};

/// The pixels that stand for a scale. A vertical one begins at its bottom.
struct SliderLine {
    LONG begin = 0;
    LONG length = 0;
    bool isVertical = false;

    LONG PixelOf(const SliderScale& scale, LONG value) const;
    LONG ValueAt(const SliderScale& scale, LONG pixel) const;
};
