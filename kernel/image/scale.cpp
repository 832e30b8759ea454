#include "kernel/image/scale.h"

#include <algorithm>
#include <climits>
#include <cstring>

#include "kernel/image/pixel_rows.h"
#include "kernel/image/scale_area.h"

namespace {

constexpr LONG FloatPixelBytes = 16;
constexpr LONG PlainPixelBytes = 3;

/// The last whole pixel that 18.14 fixed point can name.
constexpr LONG LargestPicture = INT_MAX / FixedOne;

struct Range {
    LONGLONG low, high;

    LONGLONG Size() const { return high - low; }
    Range CutTo(LONG size) const {
        return {std::max<LONGLONG>(low, 0), std::min(high, LONGLONG{std::min(size, LargestPicture)} * FixedOne)};
    }
};

struct Axis {
    Range destination, source, sample;  // the first two inside their pictures
    LONG step, scale;
};

/// False when nothing is left to draw.
bool PrepareAxis(Range destination, LONG destinationSize, Range source, LONG sourceSize, Axis* axis) {
    axis->source = source.CutTo(sourceSize);
    axis->destination = destination.CutTo(destinationSize);
    if (axis->source.Size() < FixedOne || axis->destination.Size() < FixedOne) return false;

    axis->scale = static_cast<LONG>(axis->source.Size() * FixedOne / destination.Size());
    const auto toSource = [&](LONGLONG position) {
        return axis->source.low + ((position - destination.low) * axis->scale >> 14);
    };
    axis->sample = {toSource(axis->destination.low), toSource(axis->destination.high)};

    // A strong enlargement of which little is seen may sample less than a pixel: then there is nowhere to step to.
    const LONGLONG steps = axis->destination.Size() - FixedOne;
    const LONGLONG way = std::max<LONGLONG>(axis->sample.Size() - FixedOne, 0);
    axis->step = steps >= FixedOne ? static_cast<LONG>(way * FixedOne / steps) : 0;
    return true;
}

RECT Rectangle(const Range& x, const Range& y) {
    return {static_cast<LONG>(x.low), static_cast<LONG>(y.low), static_cast<LONG>(x.high), static_cast<LONG>(y.high)};
}

/// Partly covered pixels are as close to their neighbours as they are covered.
std::vector<LONG> WalkEvenly(const CoveredPixels& covered, LONG start, LONG step) {
    return WalkSource(covered.count, start, step, [&](LONG i) {
        return i > 0 && i + 1 == covered.count - 1 ? covered.lastCoverage : covered.Coverage(i);
    });
}

// ---- Bilinear interpolation

std::vector<PixelPair> BilinearPairs(const CoveredPixels& covered, LONG low, LONG high, LONG step) {
    const LONG last = std::max(low >> 14, FixedCeil(high) - 1);
    std::vector<PixelPair> pairs;
    for (const LONG position : WalkEvenly(covered, low, step)) {
        const LONG first = std::min(position >> 14, last);
        pairs.push_back({first, std::min(first + 1, last), position & FixedFraction});
    }
    return pairs;
}

/// Stores a pixel on the edge of the destination rectangle.
template <class Channel, class Number>
void StoreEdge(Channel* out, const Number* value, LONG coverageX, LONG coverageY, bool hardEdges) {
    for (LONG c = 0; c < ChannelCount; ++c) {
        if (hardEdges)
            out[c] = static_cast<Channel>(value[c]);
        else if constexpr (std::is_same_v<Channel, float>)
            out[c] = MixCovered(out[c], value[c], (coverageX / float{FixedOne}) * (coverageY / float{FixedOne}));
        else
            out[c] = MixCovered(out[c], value[c], FixedMultiply(coverageX, coverageY));
    }
}

template <class Pixel>
void ScaleBilinear(const ScaleJob& job) {
    using Channel = decltype(Pixel::blue);
    const QVSCALEPARAM& geometry = job.geometry;
    const RECT &clip = geometry.clippedDestination, &sample = geometry.sample;
    const CoveredPixels columns(clip.left, clip.right), rows(clip.top, clip.bottom);
    const std::vector<PixelPair> pairsX = BilinearPairs(columns, sample.left, sample.right, geometry.edgeStepX);
    const std::vector<PixelPair> pairsY = BilinearPairs(rows, sample.top, sample.bottom, geometry.edgeStepY);

    for (LONG y = 0; y < rows.count; ++y) {
        const Pixel* upper = SourceRow<Pixel>(geometry, pairsY[y].first);
        const Pixel* lower = SourceRow<Pixel>(geometry, pairsY[y].second);
        const LONG fractionY = pairsY[y].fraction;
        Pixel* out = DestinationRow<Pixel>(geometry, rows.first + y) + columns.first;
        const auto drawEdge = [&](LONG x) {
            Pixel value;
            MixPixelRows(&pairsX[x], 1, upper, lower, fractionY, &value);
            StoreEdge(reinterpret_cast<Channel*>(out + x), reinterpret_cast<const Channel*>(&value),
                      columns.Coverage(x), rows.Coverage(y), job.hardEdges);
        };

        if (rows.IsEdge(y)) {
            for (LONG x = 0; x < columns.count; ++x) drawEdge(x);
            continue;
        }
        drawEdge(0);
        if (columns.count > 2) MixPixelRowsQuickly(&pairsX[1], columns.count - 2, upper, lower, fractionY, out + 1);
        if (columns.count > 1) drawEdge(columns.count - 1);
    }
}

// ---- Bicubic interpolation

struct FixedCubic {
    using Number = LONG;
    static const LONG* Weights(LONG position) { return GetCubicWeights().fixed[CubicPhase(position)]; }
    static LONG Reduce(LONG sum) { return (sum + FixedOne / 2) / FixedOne; }
    static LONG Finish(LONG value) { return std::clamp(value, 0, 255); }
};

struct FloatCubic {
    using Number = float;
    static const float* Weights(LONG position) { return GetCubicWeights().real[CubicPhase(position)]; }
    static float Reduce(float sum) { return sum; }
    static float Finish(float value) { return value > 0 ? std::min(value, 1.0f) : 0.0f; }
};

template <class Cubic, class Channel>
void ScaleBicubic(const ScaleJob& job) {
    using Number = typename Cubic::Number;
    const QVSCALEPARAM& geometry = job.geometry;
    const RECT& clip = geometry.clippedDestination;
    const CoveredPixels columns(clip.left, clip.right), rows(clip.top, clip.bottom);
    const auto walk = [](const CoveredPixels& covered, LONG low, LONG scale) {
        return WalkEvenly(covered, low + scale / 2 + FixedOne / 2, scale);
    };
    const std::vector<LONG> positionsX = walk(columns, geometry.sample.left, geometry.scaleX);
    const std::vector<LONG> positionsY = walk(rows, geometry.sample.top, geometry.scaleY);

    // Each destination row mixes four source rows into one that reaches two pixels beyond the picture.
    const LONG width = job.sourceSize.cx, height = job.sourceSize.cy;
    const auto inside = [](LONG index, LONG size) { return std::clamp(index, 0, size - 1); };
    const LONG firstColumn = inside(FirstCubicTap(positionsX.front()), width);
    const LONG lastColumn = inside(FirstCubicTap(positionsX.back()) + 3, width);
    std::vector<Number> mixed((lastColumn - firstColumn + 1) * ChannelCount);

    for (LONG y = 0; y < rows.count; ++y) {
        const Channel* taps[4];
        for (LONG t = 0; t < 4; ++t)
            taps[t] = SourceRow<Channel>(geometry, inside(FirstCubicTap(positionsY[y]) + t, height)) +
                      firstColumn * ChannelCount;
        const Number* weights = Cubic::Weights(positionsY[y]);
        for (std::size_t i = 0; i < mixed.size(); ++i)
            mixed[i] = Cubic::Reduce(weights[0] * taps[0][i] + weights[1] * taps[1][i] + weights[2] * taps[2][i] +
                                     weights[3] * taps[3][i]);

        Channel* out = DestinationRow<Channel>(geometry, rows.first + y) + columns.first * ChannelCount;
        for (LONG x = 0; x < columns.count; ++x, out += ChannelCount) {
            const Number* across = Cubic::Weights(positionsX[x]);
            Number value[ChannelCount] = {};
            for (LONG t = 0; t < 4; ++t) {
                const LONG column = inside(FirstCubicTap(positionsX[x]) + t, width) - firstColumn;
                for (LONG c = 0; c < ChannelCount; ++c) value[c] += across[t] * mixed[column * ChannelCount + c];
            }
            for (Number& channel : value) channel = Cubic::Finish(Cubic::Reduce(channel));
            if (columns.IsEdge(x) || rows.IsEdge(y))
                StoreEdge(out, value, columns.Coverage(x), rows.Coverage(y), job.hardEdges);
            else
                std::copy_n(value, ChannelCount, out);
        }
    }
}

void Draw(const ScaleJob& job, ScaleFilter filter, LONG bytesPerPixel, BOOL areaAverage) {
    const bool floats = bytesPerPixel == FloatPixelBytes;
    const bool averages = areaAverage && (job.geometry.scaleX > FixedOne || job.geometry.scaleY > FixedOne);
    if (bytesPerPixel == PlainPixelBytes) return AveragePlainBytes(job, filter);
    if (averages) return floats ? AverageFloats(job, filter) : AverageBytes(job, filter);
    if (filter == ScaleFilter::Cubic)
        return floats ? ScaleBicubic<FloatCubic, float>(job) : ScaleBicubic<FixedCubic, BYTE>(job);
    return floats ? ScaleBilinear<QVRGBAFLOAT>(job) : ScaleBilinear<QVRGBA>(job);
}

/// Copies without filtering when no axis changes its size.
HRESULT ScaleWholePixels(QVDIBSCALE subPixel, void* destination, const SIZE* destinationSize, LONG destinationStride,
                         const RECT* destinationRect, const void* source, const SIZE* sourceSize, LONG sourceStride,
                         const RECT* sourceRect, LONG bytesPerPixel, BOOL areaAverage, BOOL hardEdges) {
    RECT fixedDestination, fixedSource;
    if (destinationRect) destinationRect = &(fixedDestination = ToFixed(*destinationRect));
    if (sourceRect) sourceRect = &(fixedSource = ToFixed(*sourceRect));
    QVSCALEPARAM geometry;
    if (!QvPrepareSubpixelParam(&geometry, destination, destinationSize, destinationStride, destinationRect, source,
                                sourceSize, sourceStride, sourceRect))
        return S_OK;
    if (geometry.scaleX != FixedOne || geometry.scaleY != FixedOne)
        return subPixel(destination, destinationSize, destinationStride, destinationRect, source, sourceSize,
                        sourceStride, sourceRect, bytesPerPixel, areaAverage, hardEdges);

    const RECT &clip = geometry.clippedDestination, &sample = geometry.sample;
    const std::size_t rowBytes = std::size_t(FixedCeil(clip.right - clip.left)) * bytesPerPixel;
    const LONG rows = FixedCeil(clip.bottom - clip.top);
    BYTE* out = DestinationRow<BYTE>(geometry, clip.top >> 14) + std::ptrdiff_t{clip.left >> 14} * bytesPerPixel;
    const BYTE* in = SourceRow<BYTE>(geometry, sample.top >> 14) + std::ptrdiff_t{sample.left >> 14} * bytesPerPixel;
    for (LONG y = 0; y < rows; ++y, out += destinationStride, in += sourceStride) std::memcpy(out, in, rowBytes);
    return S_OK;
}

}  // namespace

CubicWeights::CubicWeights() {
    for (LONG i = 0; i < 4096; ++i) {
        const double a = i / 4096.0, t = 1 + a, u = 1 - a, v = 2 - a;
        const double weights[4] = {((-0.5 * t + 2.5) * t - 4) * t + 2, (1.5 * a - 2.5) * a * a + 1,
                                   (1.5 * u - 2.5) * u * u + 1, ((-0.5 * v + 2.5) * v - 4) * v + 2};
        for (LONG k = 0; k < 4; ++k) {
            real[i][k] = static_cast<float>(weights[k]);
            fixed[i][k] = static_cast<LONG>(real[i][k] * FixedOne);
        }
    }
}

const CubicWeights& GetCubicWeights() {
    static const CubicWeights weights;
    return weights;
}

BOOL QvPrepareSubpixelParam(QVSCALEPARAM* parameters, void* destination, const SIZE* destinationSize,
                            LONG destinationStride, const RECT* destinationRect, const void* source,
                            const SIZE* sourceSize, LONG sourceStride, const RECT* sourceRect) {
    *parameters = {};
    const auto whole = [](LONG size) { return Range{0, LONGLONG{size} * FixedOne}; };
    const RECT *to = destinationRect, *from = sourceRect;
    const Range toX = to ? Range{to->left, to->right} : whole(destinationSize->cx);
    const Range toY = to ? Range{to->top, to->bottom} : whole(destinationSize->cy);
    const Range fromX = from ? Range{from->left, from->right} : whole(sourceSize->cx);
    const Range fromY = from ? Range{from->top, from->bottom} : whole(sourceSize->cy);
    Axis x, y;
    if (!PrepareAxis(toX, destinationSize->cx, fromX, sourceSize->cx, &x) ||
        !PrepareAxis(toY, destinationSize->cy, fromY, sourceSize->cy, &y))
        return FALSE;

    *parameters = {.destination = static_cast<BYTE*>(destination),
                   .destinationStride = destinationStride,
                   .clippedDestination = Rectangle(x.destination, y.destination),
                   .destinationRect = Rectangle(toX, toY),
                   .source = static_cast<const BYTE*>(source),
                   .sourceStride = sourceStride,
                   .sample = Rectangle(x.sample, y.sample),
                   .clippedSource = Rectangle(x.source, y.source),
                   .edgeStepX = x.step,
                   .edgeStepY = y.step,
                   .scaleX = x.scale,
                   .scaleY = y.scale};
    return TRUE;
}

HRESULT QvDibScale_BilinearSubPixel(void* destination, const SIZE* destinationSize, LONG destinationStride,
                                    const RECT* destinationRect, const void* source, const SIZE* sourceSize,
                                    LONG sourceStride, const RECT* sourceRect, LONG bytesPerPixel, BOOL areaAverage,
                                    BOOL hardEdges) {
    QVSCALEPARAM geometry;
    if (QvPrepareSubpixelParam(&geometry, destination, destinationSize, destinationStride, destinationRect, source,
                               sourceSize, sourceStride, sourceRect))
        Draw({geometry, *sourceSize, hardEdges != FALSE}, ScaleFilter::Linear, bytesPerPixel, areaAverage);
    return S_OK;
}

HRESULT QvDibScale_BiCubicSubPixel(void* destination, const SIZE* destinationSize, LONG destinationStride,
                                   const RECT* destinationRect, const void* source, const SIZE* sourceSize,
                                   LONG sourceStride, const RECT* sourceRect, LONG bytesPerPixel, BOOL areaAverage,
                                   BOOL hardEdges) {
    QVSCALEPARAM geometry;
    if (QvPrepareSubpixelParam(&geometry, destination, destinationSize, destinationStride, destinationRect, source,
                               sourceSize, sourceStride, sourceRect))
        Draw({geometry, *sourceSize, hardEdges != FALSE}, ScaleFilter::Cubic, bytesPerPixel, areaAverage);
    return S_OK;
}

HRESULT QvDibScale_Bilinear(void* destination, const SIZE* destinationSize, LONG destinationStride,
                            const RECT* destinationRect, const void* source, const SIZE* sourceSize, LONG sourceStride,
                            const RECT* sourceRect, LONG bytesPerPixel, BOOL areaAverage, BOOL hardEdges) {
    return ScaleWholePixels(QvDibScale_BilinearSubPixel, destination, destinationSize, destinationStride,
                            destinationRect, source, sourceSize, sourceStride, sourceRect, bytesPerPixel, areaAverage,
                            hardEdges);
}

HRESULT QvDibScale_BiCubic(void* destination, const SIZE* destinationSize, LONG destinationStride,
                           const RECT* destinationRect, const void* source, const SIZE* sourceSize, LONG sourceStride,
                           const RECT* sourceRect, LONG bytesPerPixel, BOOL areaAverage, BOOL hardEdges) {
    return ScaleWholePixels(QvDibScale_BiCubicSubPixel, destination, destinationSize, destinationStride,
                            destinationRect, source, sourceSize, sourceStride, sourceRect, bytesPerPixel, areaAverage,
                            hardEdges);
}
