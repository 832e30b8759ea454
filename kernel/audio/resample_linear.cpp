#include "kernel/audio/resample_linear.h"

#include <algorithm>
#include <cstring>

#include "kernel/audio/sample_layout.h"

namespace {

/// A way through source frames in equal steps, counted in whole parts of a frame.
struct Track {
    LONGLONG unit, step, start;
};

// Output frames `first` to `end`, from the end on, so that a block can grow in place.
template <typename Layout>
void InterpolateFrames(Layout* dst, const Layout* src, Track track, LONG first, LONG end, LONG channels) {
    const LONGLONG position = track.start + track.step * (end - 1LL);
    const LONGLONG wholeStep = track.step / track.unit, partStep = track.step % track.unit;
    LONGLONG frame = position / track.unit, part = position % track.unit;
    for (LONG i = end - 1; i >= first; --i) {
        const Layout* before = src + frame * channels;
        const Layout* behind = before + (part ? channels : 0);
        Layout* out = dst + static_cast<std::ptrdiff_t>(i) * channels;
        for (LONG c = 0; c < channels; ++c) out[c] = Between(before[c], behind[c], part, track.unit);
        part -= partStep;
        const LONGLONG borrowed = part < 0;
        part += borrowed * track.unit;
        frame -= wholeStep + borrowed;
    }
}

// The frames around the start of a block: the two before it and its first one.
template <typename Layout>
struct Edge {
    static constexpr LONG FramesBefore = 2;
    Layout frames[(FramesBefore + 1) * QVRESAMPLE_MAXCHANNELS];

    Edge(const tQVRESAMPLEINSTANCE& stream, const Layout* src, LONG srcFrames) {
        for (LONG c = 0; c < stream.channels; ++c) {
            for (LONG i = 0; i < FramesBefore; ++i)
                frames[i * stream.channels + c].Set(static_cast<typename Layout::Number>(stream.previous[i][c]));
            if (srcFrames > 0) frames[FramesBefore * stream.channels + c] = src[c];
        }
    }
};

template <typename Layout>
void Remember(tQVRESAMPLEINSTANCE& stream, const Layout* src, LONG frames) {
    if (frames <= 0) return;
    const Layout* last = src + (frames - 1) * std::ptrdiff_t{stream.channels};
    for (LONG c = 0; c < stream.channels; ++c) {
        stream.previous[0][c] = frames > 1 ? last[c - stream.channels].Get() : stream.previous[1][c];
        stream.previous[1][c] = last[c].Get();
    }
}

template <typename Layout>
void Interpolate(tQVRESAMPLEINSTANCE& stream, Layout* dst, LONG dstFrames, const Layout* src, LONG srcFrames,
                 LONG srcUsed) {
    const Track track{stream.unit, stream.step, stream.position};
    const LONGLONG before = track.start < 0 ? (track.step - 1 - track.start) / track.step : 0;
    const LONG leading = static_cast<LONG>(std::min<LONGLONG>(dstFrames, before));
    const Edge<Layout> edge(stream, src, srcFrames);
    Remember(stream, src, srcUsed);

    InterpolateFrames(dst, src, track, leading, dstFrames, stream.channels);
    const Track early{track.unit, track.step, track.start + edge.FramesBefore * track.unit};
    InterpolateFrames(dst, edge.frames, early, 0, leading, stream.channels);
}

/// The source as the interpolation reads it: filtered where the rate falls, and in a place of its own where writing
/// from the end on would overtake it.
const void* PrepareSource(tQVRESAMPLEINSTANCE& stream, const void* dst, const void* src, LONG frames) {
    if (stream.step <= stream.unit) return src;
    const bool filters = stream.IsFiltered() && (dst == src || !stream.keepsSource);
    if (!filters && dst != src) return src;
    const std::size_t bytes =
        static_cast<std::size_t>(frames) * stream.channels * QvAudio_BytesFromSampleType(stream.type);
    stream.scratch.resize(bytes);
    if (filters)
        FilterFrames(stream, stream.scratch.data(), src, frames);
    else if (bytes != 0)
        std::memcpy(stream.scratch.data(), src, bytes);
    return stream.scratch.data();
}

void FilterResult(tQVRESAMPLEINSTANCE& stream, void* dst, LONG frames) {
    if (stream.step < stream.unit && stream.IsFiltered()) FilterFrames(stream, dst, dst, frames);
}

}  // namespace

void ResampleLinear(tQVRESAMPLEINSTANCE& stream, void* dst, LONG dstFrames, const void* src, LONG srcFrames,
                    LONG srcUsed) {
    src = PrepareSource(stream, dst, src, srcFrames);
    WithLayout(stream.type, 0, [&]<typename Layout>(Layout) {
        Interpolate(stream, static_cast<Layout*>(dst), dstFrames, static_cast<const Layout*>(src), srcFrames, srcUsed);
        return 0;
    });
    FilterResult(stream, dst, dstFrames);
    stream.position += stream.step * dstFrames - stream.unit * srcUsed;
}

void ResampleWholeBlock(tQVRESAMPLEINSTANCE& stream, void* dst, LONG dstFrames, const void* src, LONG srcFrames) {
    const std::size_t frameBytes = stream.channels * QvAudio_BytesFromSampleType(stream.type);
    WithLayout(stream.type, 0, [&]<typename Layout>(Layout) {
        for (LONG c = 0; c < stream.channels; ++c)
            SettleFilter(stream.filters[c], static_cast<const Layout*>(src)[c].Get());
        return 0;
    });
    src = PrepareSource(stream, dst, src, srcFrames);
    const BYTE* last = static_cast<const BYTE*>(src) + (srcFrames - 1) * frameBytes;
    const std::vector<BYTE> held(last, last + frameBytes);

    const Track track{stream.unit, stream.step, 0};
    const LONG covered = std::min(dstFrames, static_cast<LONG>((srcFrames - 1) * track.unit / track.step + 1));
    WithLayout(stream.type, 0, [&]<typename Layout>(Layout) {
        InterpolateFrames(static_cast<Layout*>(dst), static_cast<const Layout*>(src), track, 0, covered,
                          stream.channels);
        return 0;
    });
    for (LONG i = covered; i < dstFrames; ++i)
        std::copy(held.begin(), held.end(), static_cast<BYTE*>(dst) + i * frameBytes);
    FilterResult(stream, dst, dstFrames);
}
