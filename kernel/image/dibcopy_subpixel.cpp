#include "kernel/image/dibcopy_subpixel.h"

#include <algorithm>
#include <utility>

#include "kernel/image/fixed.h"
#include "kernel/image/palette.h"
#include "kernel/image/scale.h"
#include "kernel/image/scale_kernels.h"

namespace {

/// Source positions along one axis, from the first pixel to the last.
struct Samples {
    Samples(const CoveredPixels& covered, LONG low, LONG high, LONG step)
        : last(std::max(low >> 14, FixedCeil(high) - 1)),
          single(high - low <= FixedOne),
          positions(WalkSource(covered.count, low, step,
                               [&](LONG i) { return i == 0 ? covered.firstCoverage : FixedOne; })) {}

    LONG Pixel(LONG i) const { return std::min(positions[i] >> 14, last); }
    bool HasNeighbour(LONG i) const { return Pixel(i) < last; }
    LONG Fraction(LONG i) const { return positions[i] & FixedFraction; }

    LONG last;
    bool single;
    std::vector<LONG> positions;
};

/// Lays slot 0 over the pixel that the destination holds.
void MixWithOld(QVXCHGFUNCS& exchange, const QVXCHGPIXEL& old, LONG coverage) {
    if (exchange.flags & QVDIB_WIDE) {
        const LONGLONG share = LONGLONG{coverage} * 65535 / FixedOne;
        const auto mix = [&](WORD from, WORD to) { return static_cast<WORD>(from + ((to - from) * share >> 16)); };
        QVRGBA16& pixel = exchange.pixels[0].wide;
        pixel = {mix(old.wide.blue, pixel.blue), mix(old.wide.green, pixel.green), mix(old.wide.red, pixel.red),
                 mix(old.wide.alpha, pixel.alpha)};
    } else {
        QVRGBA& pixel = exchange.pixels[0].narrow;
        pixel = {MixCovered(old.narrow.blue, pixel.blue, coverage), MixCovered(old.narrow.green, pixel.green, coverage),
                 MixCovered(old.narrow.red, pixel.red, coverage), MixCovered(old.narrow.alpha, pixel.alpha, coverage)};
    }
}

}  // namespace

void CopySubPixel(const QVDIBSUBPIXELPARAM& parameters) {
    const DibPalette sourceColours(parameters.sourceDib), destinationColours(parameters.destinationDib);
    const QVPIXELTYPE type = QvGetPixelType(parameters.destinationDib);
    QVXCHGFUNCS exchange, old;
    QvXCHGGetFunctionPointers(type, QvGetPixelType(parameters.sourceDib), parameters.flags, &exchange, nullptr);
    QvXCHGGetFunctionPointers(type, type, exchange.flags, &old, nullptr);
    exchange.sourcePalette = sourceColours.colours;
    exchange.destinationPalette = old.sourcePalette = destinationColours.colours;
    exchange.inverseMap = parameters.inverseMap;

    const RECT &clip = parameters.clippedDestination, &sample = parameters.sample;
    const CoveredPixels columns(clip.left, clip.right), rows(clip.top, clip.bottom);
    const Samples across(columns, sample.left, sample.right, parameters.stepX);
    const Samples down(rows, sample.top, sample.bottom, parameters.stepY);
    const bool hardEdges = parameters.flags & QVDIB_HARDEDGES;
    const LONG inFours = (columns.count - 2) / 4 * 4;

    for (LONG y = 0; y < rows.count; ++y) {
        const BYTE* from = parameters.source + std::ptrdiff_t{down.Pixel(y)} * parameters.sourceStep;
        exchange.rowOffset = down.HasNeighbour(y) ? parameters.sourceStep : 0;
        exchange.fractionY = down.Fraction(y);
        SetDestination(exchange, parameters.destination + std::ptrdiff_t{rows.first + y} * parameters.destinationStep,
                       columns.first);

        const auto read = [&](LONG x) {
            SetSource(exchange, from, across.Pixel(x));
            exchange.fractionX = across.Fraction(x);
            const bool mixes = across.HasNeighbour(x) && !across.single;
            (mixes ? exchange.readInterpolated : exchange.readVertical)(&exchange);
        };
        LONG x = 0;
        while (x < columns.count) {
            const bool isEdge = columns.IsEdge(x) || rows.IsEdge(y);
            if (!isEdge && x <= inFours) {
                for (LONG i = 3; i >= 0; --i) {
                    read(x + i);
                    exchange.pixels[i] = exchange.pixels[0];
                }
                exchange.writeFour(&exchange);
                x += 4;
                continue;
            }
            read(x);
            if (isEdge && !hardEdges) {
                old.source = exchange.destination;
                old.sourceBit = exchange.destinationBit;
                old.readOne(&old);
                MixWithOld(exchange, old.pixels[0], FixedMultiply(columns.Coverage(x), rows.Coverage(y)));
            }
            exchange.writeOne(&exchange);
            ++x;
        }
    }
}

BOOL DibPrepareSubpixelParam(QVDIBSUBPIXELPARAM* parameters, const BITMAPINFOHEADER* destinationDib,
                             void* destinationPixels, const RECT* destinationRect, LONG destinationStride,
                             const BITMAPINFOHEADER* sourceDib, const void* sourcePixels, const RECT* sourceRect,
                             LONG sourceStride, DWORD flags) {
    *parameters = {};
    if (!IsPixelType(QvGetPixelType(destinationDib)) || !IsPixelType(QvGetPixelType(sourceDib))) return FALSE;
    const DibRows to = RowsOfDib(destinationDib, destinationPixels, destinationStride);
    const ConstDibRows from = RowsOfDib(sourceDib, sourcePixels, sourceStride);
    const SIZE toSize{destinationDib->biWidth, destinationDib->biHeight};
    const SIZE fromSize{sourceDib->biWidth, sourceDib->biHeight};
    QVSCALEPARAM geometry;
    if (!QvPrepareSubpixelParam(&geometry, to[0], &toSize, static_cast<LONG>(-to.stride), destinationRect, from[0],
                                &fromSize, static_cast<LONG>(-from.stride), sourceRect))
        return FALSE;

    *parameters = {.destinationDib = destinationDib,
                   .destination = to[0],
                   .destinationStep = geometry.destinationStride,
                   .destinationPalette = destinationDib->biClrUsed ? ColoursOfDib(destinationDib) : nullptr,
                   .clippedDestination = geometry.clippedDestination,
                   .destinationRect = geometry.destinationRect,
                   .sourceDib = sourceDib,
                   .source = from[0],
                   .sourceStep = geometry.sourceStride,
                   .sourcePalette = sourceDib->biClrUsed ? ColoursOfDib(sourceDib) : nullptr,
                   .sample = geometry.sample,
                   .clippedSource = geometry.clippedSource,
                   .stepX = geometry.edgeStepX,
                   .stepY = geometry.edgeStepY,
                   .scaleX = geometry.scaleX,
                   .scaleY = geometry.scaleY,
                   .flags = flags};
    InverseMap map;
    if (FAILED(MakeInverseMap(destinationDib, &map))) return FALSE;
    parameters->inverseMap = map.release();
    return TRUE;
}

void DibCleanupSubpixelParam(QVDIBSUBPIXELPARAM* parameters) {
    if (parameters) InverseMap(std::exchange(parameters->inverseMap, nullptr));
}
