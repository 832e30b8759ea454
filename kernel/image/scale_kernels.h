#pragma once

#include <vector>

#include "kernel/image/fixed.h"
#include "kernel/image/scale.h"

// What the interpolating and the averaging kernels share.

constexpr LONG ChannelCount = 4;

enum class ScaleFilter { Linear, Cubic };

struct ScaleJob {
    const QVSCALEPARAM& geometry;
    SIZE sourceSize;
    bool hardEdges;
};

/// Keys' cubic convolution with parameter -0.5, for each of 4096 positions between two pixels.
struct CubicWeights {
    CubicWeights();
    float real[4096][4];
    LONG fixed[4096][4];  ///< the same of 16384
};
const CubicWeights& GetCubicWeights();

/// The first of the four pixels that a cubic position mixes, and its place in the table of weights.
constexpr LONG FirstCubicTap(LONG position) { return (position >> 14) - 2; }
constexpr LONG CubicPhase(LONG position) { return (position & FixedFraction) >> 2; }

/// Source positions for a row of destination pixels; `share(i)` is the part of the step that leads from pixel i to
/// the next one.
template <class Share>
std::vector<LONG> WalkSource(LONG count, LONG start, LONG step, Share share) {
    std::vector<LONG> positions(count, start);
    for (LONG i = 1; i < count; ++i) positions[i] = positions[i - 1] + FixedMultiply(share(i - 1), step);
    return positions;
}

/// Lays a value over what a partly covered pixel holds.
inline BYTE MixCovered(BYTE old, LONG value, LONG coverage) {
    return static_cast<BYTE>(old + coverage * 255 / FixedOne * (value - old) / 256);
}
inline float MixCovered(float old, float value, float coverage) { return old + coverage * (value - old); }

template <class Channel>
const Channel* SourceRow(const QVSCALEPARAM& geometry, LONG y) {
    return reinterpret_cast<const Channel*>(geometry.source + std::ptrdiff_t{y} * geometry.sourceStride);
}
template <class Channel>
Channel* DestinationRow(const QVSCALEPARAM& geometry, LONG y) {
    return reinterpret_cast<Channel*>(geometry.destination + std::ptrdiff_t{y} * geometry.destinationStride);
}
