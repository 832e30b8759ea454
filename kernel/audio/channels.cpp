#include "kernel/audio/channels.h"

#include <algorithm>
#include <cstring>

#include "kernel/audio/convert.h"
#include "kernel/audio/sample_layout.h"

namespace {

enum class Mix { Sum, Average };

// Wide enough for any number of channels.
template <typename Layout>
using Total = std::conditional_t<IsReal<Layout>, double, std::int64_t>;

template <typename Layout>
Total<Layout> AddUp(const Layout* frame, LONG channels) {
    Total<Layout> total = 0;
    for (LONG c = 0; c < channels; ++c) total += frame[c].Get();
    return total;
}

template <typename Layout>
Layout Combine(const Layout* frame, LONG channels, Mix mix) {
    Total<Layout> total = AddUp(frame, channels);
    Layout result;
    if constexpr (IsReal<Layout>) {
        result.Set(static_cast<typename Layout::Number>(mix == Mix::Average ? total / channels : total));
        return result;
    } else {
        if (mix == Mix::Average) {
            // Unsigned 8-bit sound is averaged to 1/256 and then rounded down.
            total = std::is_same_v<Layout, Pcm8> ? total * 256 / channels >> 8 : total / channels;
        }
        result.Set(static_cast<std::int32_t>(std::clamp<std::int64_t>(total, Lowest<Layout>, Highest<Layout>)));
        return result;
    }
}

HRESULT Spread(void* dst, LONG channels, const void* src, QVSAMPLETYPE type, LONG frames) {
    return WithLayout(type, S_OK, [&]<typename Layout>(Layout) {
        auto* to = static_cast<Layout*>(dst);
        const auto* from = static_cast<const Layout*>(src);
        for (LONG i = frames - 1; i >= 0; --i) {
            const Layout sample = from[i];
            std::fill_n(to + static_cast<std::ptrdiff_t>(i) * channels, channels, sample);
        }
        return S_OK;
    });
}

HRESULT MixDown(void* dst, const void* src, QVSAMPLETYPE type, LONG channels, LONG frames, Mix mix) {
    if (type == QVSAMPLE_UNPACKED24) return E_FAIL;
    return WithLayout(type, E_FAIL, [&]<typename Layout>(Layout) {
        auto* to = static_cast<Layout*>(dst);
        const auto* from = static_cast<const Layout*>(src);
        for (LONG i = 0; i < frames; ++i, from += channels) to[i] = Combine(from, channels, mix);
        return S_OK;
    });
}

HRESULT ChangeChannels(void* dst, LONG dstChannels, const void* src, const WAVEFORMATEX* format, LONG frames, Mix mix) {
    const LONG channels = format->nChannels;
    const QVSAMPLETYPE type = QvAudio_GetSampleType(format);
    if (dstChannels == channels) return QvAudio_Copy(format, dst, format, src, frames, 1.0f);
    if (channels == 1 && dstChannels > 1) return Spread(dst, dstChannels, src, type, frames);
    if (dstChannels == 1 && channels > 1) return MixDown(dst, src, type, channels, frames, mix);
    return E_FAIL;
}

/// Calls `work` for the layouts whose channels can be taken apart.
template <typename Work>
HRESULT WithPlainLayout(QVSAMPLETYPE type, Work&& work) {
    const bool plain = (type >= QVSAMPLE_PCM8 && type <= QVSAMPLE_PCM32) || type == QVSAMPLE_FLOAT32;
    return plain ? WithLayout(type, E_FAIL, work) : E_FAIL;
}

}  // namespace

HRESULT QvAudio_FillSilenceChannel(const WAVEFORMATEX* format, void* buffer, LONG channel, LONG frames) {
    if (channel < 0 || channel >= format->nChannels) return E_FAIL;
    if (frames <= 0) return S_OK;
    if (format->nChannels == 1) return QvAudio_FillSilence(format, buffer, frames);

    const WORD bits = format->wBitsPerSample, tag = format->wFormatTag;
    const bool isFloat = tag == WAVE_FORMAT_IEEE_FLOAT;
    const bool isKnown = isFloat ? bits == 32 || bits == 64 : bits == 8 || bits == 16 || bits == 24 || bits == 32;
    if (!IsNativeFormatTag(tag) || !isKnown) return E_FAIL;

    const std::size_t width = bits / 8, frameBytes = width * format->nChannels;
    const int silence = bits == 8 && tag != QVWAVE_FORMAT_SIGNED ? 0x80 : 0;
    BYTE* sample = static_cast<BYTE*>(buffer) + channel * width;
    for (LONG i = 0; i < frames; ++i) std::memset(sample + i * frameBytes, silence, width);
    return S_OK;
}

HRESULT QvAudio_ChannelChange(void* dst, LONG dstChannels, const void* src, const WAVEFORMATEX* srcFormat,
                              LONG frames) {
    return ChangeChannels(dst, dstChannels, src, srcFormat, frames, Mix::Sum);
}

HRESULT QvAudio_ChannelChangeAvg(void* dst, LONG dstChannels, const void* src, const WAVEFORMATEX* srcFormat,
                                 LONG frames) {
    return ChangeChannels(dst, dstChannels, src, srcFormat, frames, Mix::Average);
}

HRESULT QvAudio_ExtractChannel(void* dst, LONG channel, const void* src, const WAVEFORMATEX* srcFormat, LONG frames) {
    const LONG channels = srcFormat->nChannels;
    if (channels == 1) return QvAudio_Copy(srcFormat, dst, srcFormat, src, frames, 1.0f);
    if (channel < 0 || channel >= channels) return E_FAIL;
    return WithPlainLayout(QvAudio_GetSampleType(srcFormat), [&]<typename Layout>(Layout) {
        auto* to = static_cast<Layout*>(dst);
        const auto* from = static_cast<const Layout*>(src) + channel;
        for (LONG i = 0; i < frames; ++i, from += channels) to[i] = *from;
        return S_OK;
    });
}

HRESULT QvAudio_MonoChannel(void* dst, const void* src, const WAVEFORMATEX* format, LONG frames) {
    const LONG channels = format->nChannels;
    if (channels == 1) return QvAudio_Copy(format, dst, format, src, frames, 1.0f);
    return WithPlainLayout(QvAudio_GetSampleType(format), [&]<typename Layout>(Layout) {
        auto* to = static_cast<Layout*>(dst);
        const auto* from = static_cast<const Layout*>(src);
        for (LONG i = 0; i < frames; ++i, from += channels, to += channels)
            std::fill_n(to, channels, Combine(from, channels, Mix::Average));
        return S_OK;
    });
}
