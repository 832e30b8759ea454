#include "kernel/audio/resample_sinc.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <cstring>
#include <numbers>

#include "kernel/audio/sample_layout.h"
#include "kernel/audio/weigh_up.h"
#include "platform/base/vector_clones.h"

namespace {

constexpr LONG Taps = 2 * SincLookahead + 1;
constexpr LONG WeightCount = PaddedTaps(Taps);

// Source frames go through a window of this many at a time. Before them stay those that the next output frames still
// need: it lies two frames back at most.
constexpr LONG FramesKept = Taps + 1;
constexpr LONG PieceFrames = 1024;
constexpr LONG WindowFrames = FramesKept + PieceFrames + WeightCount - Taps;

// Beyond this many different positions between two source frames their weights are worked out one by one.
constexpr LONGLONG MostPhases = 1024;

constexpr LONG TableSize = 1000;
constexpr double TableStep = TableSize / 13.0;  ///< entries for each source frame of distance

using SincTable = std::array<double, TableSize>;

SincTable MakeSincTable() {
    constexpr double Pi = std::numbers::pi;
    SincTable table{1.0};
    for (LONG k = 1; k < TableSize; ++k) {
        const double angle = Pi * k * 0.013;
        const double x = Pi + angle / 13;
        const double window = 0.35875 - 0.48829 * std::cos(x) + 0.14128 * std::cos(2 * x) - 0.01168 * std::cos(3 * x);
        table[k] = window * std::sin(angle) / angle;
    }
    return table;
}

double WeightAt(double distance) {
    static const SincTable Table = MakeSincTable();
    const double place = distance * TableStep;
    const LONG index = std::min(static_cast<LONG>(std::nearbyint(place)), TableSize - 2);
    return Table[index] + (Table[index + 1] - Table[index]) * (place - index);
}

// For an output frame this far behind the source frame in the middle; the oldest source frame comes first.
void FillWeights(double* weights, double fraction) {
    for (LONG tap = 0; tap < Taps; ++tap) weights[tap] = WeightAt(std::abs(tap - SincLookahead - fraction));
    std::fill(weights + Taps, weights + WeightCount, 0.0);
}

template <typename Layout>
void LoadPiece(double* window, const Layout* src, LONG frames, LONG channels) {
    for (LONG c = 0; c < channels; ++c, window += WindowFrames) {
        for (LONG i = 0; i < frames; ++i) window[i] = src ? src[i * channels + c].Get() : 0;
        // The padding weighs nothing, but what is no number would still show.
        std::fill_n(window + frames, WeightCount - Taps, 0.0);
    }
}

// The filter runs over the window's own copy of the source, each channel by itself.
void FilterPiece(tQVRESAMPLEINSTANCE& stream, double* window, LONG frames) {
    for (LONG c = 0; c < stream.channels; ++c, window += WindowFrames)
        QvIIR_ProcessDouble(window, window, frames, 1, &stream.filters[c]);
}

template <typename Layout>
QV_VECTOR_CLONES LONG WriteFrames(tQVRESAMPLEINSTANCE& stream, Layout* dst, LONG room, LONG frames) {
    double ownWeights[WeightCount];
    // Counted from the frames that were kept, no position is negative.
    const LONGLONG start = stream.position + 2 * stream.unit;
    LONGLONG newest = start / stream.unit, part = start % stream.unit;
    const LONGLONG wholeStep = stream.step / stream.unit, partStep = stream.step % stream.unit;
    LONG written = 0;
    for (; written < room && newest < frames + 2; ++written) {
        const double* weights = ownWeights;
        if (stream.phaseWeights.empty())
            FillWeights(ownWeights, static_cast<double>(part) / static_cast<double>(stream.unit));
        else
            weights = &stream.phaseWeights[part * WeightCount];
        const double* samples = stream.history.data() + newest;
        for (LONG c = 0; c < stream.channels; ++c, samples += WindowFrames)
            (dst++)->Set(static_cast<typename Layout::Number>(WeighUp<WeightCount>(weights, samples)));
        newest += wholeStep;
        part += partStep;
        if (part < stream.unit) continue;
        part -= stream.unit;
        ++newest;
    }
    stream.position += stream.step * written;
    return written;
}

// Moves the window on to the end of the piece.
void KeepLastFrames(tQVRESAMPLEINSTANCE& stream, LONG frames) {
    for (LONG c = 0; c < stream.channels; ++c) {
        double* window = &stream.history[c * WindowFrames];
        std::memmove(window, window + frames, FramesKept * sizeof(double));
    }
    stream.position -= frames * stream.unit;
    // Output frames that found no room are left out.
    while (stream.position < -2 * stream.unit) stream.position += stream.step;
}

template <typename Layout>
LONG ResampleFrames(tQVRESAMPLEINSTANCE& stream, Layout* dst, LONG dstFrames, const Layout* src, LONG srcFrames) {
    const bool isFiltered = stream.IsFiltered();
    LONG written = 0;
    do {
        const LONG frames = std::min(PieceFrames, srcFrames);
        double* piece = stream.history.data() + FramesKept;
        LoadPiece(piece, src, frames, stream.channels);
        if (isFiltered && stream.step > stream.unit) FilterPiece(stream, piece, frames);
        written += WriteFrames(stream, dst + static_cast<std::ptrdiff_t>(written) * stream.channels,
                               dstFrames - written, frames);
        KeepLastFrames(stream, frames);
        if (src) src += static_cast<std::ptrdiff_t>(frames) * stream.channels;
        srcFrames -= frames;
    } while (srcFrames > 0);
    if (isFiltered && stream.step < stream.unit) FilterFrames(stream, dst, dst, written);
    return written;
}

// Without a source, silence.
LONG ResampleType(tQVRESAMPLEINSTANCE& stream, void* dst, LONG dstFrames, const void* src, LONG srcFrames) {
    if (stream.type == QVSAMPLE_FLOAT32)
        return ResampleFrames(stream, static_cast<Float32*>(dst), dstFrames, static_cast<const Float32*>(src),
                              srcFrames);
    return ResampleFrames(stream, static_cast<Float64*>(dst), dstFrames, static_cast<const Float64*>(src), srcFrames);
}

}  // namespace

void ResetSinc(tQVRESAMPLEINSTANCE& stream) {
    stream.history.assign(static_cast<std::size_t>(WindowFrames) * stream.channels, 0.0);
    stream.position = SincLookahead * stream.unit;
    stream.silentFrames = 0;
}

void PrepareSinc(tQVRESAMPLEINSTANCE& stream) {
    stream.phaseWeights.clear();
    if (stream.unit > MostPhases) return;
    stream.phaseWeights.resize(stream.unit * WeightCount);
    for (LONGLONG part = 0; part < stream.unit; ++part)
        FillWeights(&stream.phaseWeights[part * WeightCount],
                    static_cast<double>(part) / static_cast<double>(stream.unit));
}

LONG ResampleSinc(tQVRESAMPLEINSTANCE& stream, void* dst, LONG dstFrames, const void* src, LONG srcFrames) {
    stream.silentFrames = 0;
    return ResampleType(stream, dst, dstFrames, src, srcFrames);
}

LONG FlushSinc(tQVRESAMPLEINSTANCE& stream, void* dst, LONG dstFrames) {
    const LONGLONG wanted = (stream.position + stream.step * (dstFrames - 1)) / stream.unit + 1;
    const LONG frames = static_cast<LONG>(std::clamp<LONGLONG>(wanted, 0, SincLookahead - stream.silentFrames));
    stream.silentFrames += frames;
    return ResampleType(stream, dst, dstFrames, nullptr, frames);
}
