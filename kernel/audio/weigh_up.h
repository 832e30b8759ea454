#pragma once

#include "platform/base/types.h"

constexpr LONG WeighLanes = 4;
/// How many weights and samples WeighUp reads for so many taps.
constexpr LONG PaddedTaps(LONG taps) { return (taps + WeighLanes - 1) / WeighLanes * WeighLanes; }

/// The sum of samples by their weights. Several sums run side by side, so that no addition waits for the last one.
template <LONG Padded>
[[gnu::always_inline]] inline double WeighUp(const double* weights, const double* samples) {
    using Vector [[gnu::vector_size(WeighLanes * sizeof(double)), gnu::aligned(alignof(double)), gnu::may_alias]] =
        double;
    Vector sums{};
    for (LONG tap = 0; tap < Padded; tap += WeighLanes)
        sums += *reinterpret_cast<const Vector*>(weights + tap) * *reinterpret_cast<const Vector*>(samples + tap);
    return (sums[0] + sums[2]) + (sums[1] + sums[3]);
}
