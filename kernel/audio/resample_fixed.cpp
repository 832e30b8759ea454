#include <algorithm>
#include <vector>

#include "kernel/audio/resample_stream.h"
#include "kernel/audio/sample_layout.h"

// Blocks of which both lengths are given.

namespace {

// Every source frame pays the destination's length; an output frame is due whenever the account is overdrawn.
template <typename Layout>
void Shorten(Layout* dst, LONG dstFrames, const Layout* src, LONG srcFrames, LONG channels) {
    LONGLONG account = 0;
    for (LONG i = 0; i < srcFrames - 1; ++i, src += channels) {
        account -= dstFrames;
        if (account >= 0) continue;
        account += srcFrames;
        for (LONG c = 0; c < channels; ++c) dst[c] = Between(src[c], src[channels + c], account, srcFrames);
        dst += channels;
    }
}

// The block ends on its last source frame and begins behind the last one of the block before. From the end on, so
// that it can grow in place.
template <typename Layout>
void Lengthen(Layout* dst, LONG dstFrames, const Layout* src, LONG srcFrames, LONG channels, const Layout* previous) {
    LONG frame = srcFrames - 1;
    LONGLONG part = dstFrames;
    for (LONG i = dstFrames - 1; i >= 0; --i) {
        const Layout* behind = src + static_cast<std::ptrdiff_t>(frame) * channels;
        const Layout* before = frame > 0 ? behind - channels : previous;
        Layout* out = dst + static_cast<std::ptrdiff_t>(i) * channels;
        for (LONG c = 0; c < channels; ++c) out[c] = Between(before[c], behind[c], part, dstFrames);
        part -= srcFrames;
        if (part >= 0) continue;
        part += dstFrames;
        --frame;
    }
}

// Without source frames the block leads to the frame that follows it.
template <typename Layout>
void Bridge(Layout* dst, LONG dstFrames, const Layout* next, LONG channels, const Layout* previous) {
    for (LONG i = 1; i <= dstFrames; ++i)
        for (LONG c = 0; c < channels; ++c) *dst++ = Between(previous[c], next[c], i, dstFrames + 1);
}

template <typename Layout>
LONG FitBlock(tQVRESAMPLEINSTANCE& stream, Layout* dst, LONG dstFrames, const Layout* src, LONG srcFrames) {
    const LONG channels = stream.channels;
    const auto remember = [&](const Layout* frame) {
        for (LONG c = 0; c < channels; ++c) stream.previous[1][c] = frame[c].Get();
    };
    const auto frameAt = [&](LONG index) { return src + static_cast<std::ptrdiff_t>(index) * channels; };

    if (dstFrames == srcFrames) {
        if (dst != src) std::copy(src, frameAt(srcFrames), dst);
        return dstFrames;
    }
    if (dstFrames == 0) {
        remember(frameAt(srcFrames));
        return 0;
    }
    if (dstFrames < srcFrames) {
        if (stream.IsFiltered()) {
            stream.scratch.resize(static_cast<std::size_t>(srcFrames) * channels * sizeof(Layout));
            FilterFrames(stream, stream.scratch.data(), src, srcFrames);
            src = reinterpret_cast<const Layout*>(stream.scratch.data());
        }
        Shorten(dst, dstFrames, src, srcFrames, channels);
        return dstFrames;
    }

    Layout previous[QVRESAMPLE_MAXCHANNELS];
    for (LONG c = 0; c < channels; ++c) previous[c].Set(static_cast<typename Layout::Number>(stream.previous[1][c]));
    if (srcFrames < 1) {
        Bridge(dst, dstFrames, src, channels, previous);
    } else {
        remember(frameAt(srcFrames - 1));
        Lengthen(dst, dstFrames, src, srcFrames, channels, previous);
    }
    if (stream.IsFiltered()) FilterFrames(stream, dst, dst, dstFrames);
    return dstFrames;
}

}  // namespace

LONG QvAudio_ResampleStupid(tQVRESAMPLEINSTANCE* stream, void* dst, LONG dstFrames, const void* src, LONG srcFrames) {
    if (stream->type == QVSAMPLE_SIGNED8 || stream->type >= QVSAMPLE_BIGENDIAN16) return -1;
    return WithLayout(stream->type, -1, [&]<typename Layout>(Layout) {
        return FitBlock(*stream, static_cast<Layout*>(dst), std::max(dstFrames, 0), static_cast<const Layout*>(src),
                        std::max(srcFrames, 0));
    });
}
