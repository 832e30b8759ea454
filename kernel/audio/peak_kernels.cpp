#include "kernel/audio/peak_kernels.h"

#include <algorithm>
#include <cstring>
#include <limits>

#include "kernel/audio/convert.h"
#include "kernel/audio/sample_layout.h"
#include "platform/base/vector_clones.h"

namespace {

template <typename Layout>
struct Peak {
    Layout lowest, highest;
};
static_assert(sizeof(Peak<Pcm24>) == 6);

template <typename Layout>
void Widen(Peak<Layout>& peak, const Peak<Layout>& other) {
    if (other.lowest.Get() < peak.lowest.Get()) peak.lowest = other.lowest;
    if (other.highest.Get() > peak.highest.Get()) peak.highest = other.highest;
}

template <typename Layout>
QV_VECTOR_CLONES void Fold(Peak<Layout>* running, const Layout* samples, LONG frames, LONG channels) {
    for (LONG c = 0; c < channels; ++c) {
        auto lowest = running[c].lowest.Get(), highest = running[c].highest.Get();
        for (LONG i = 0; i < frames; ++i) {
            const auto value = samples[i * channels + c].Get();
            lowest = value < lowest ? value : lowest;
            highest = value > highest ? value : highest;
        }
        running[c].lowest.Set(lowest);
        running[c].highest.Set(highest);
    }
}

template <typename To, typename From>
To PeakValue(From sample) {
    // Peaks of 24-bit sound are made of its upper 16 bits.
    if constexpr (std::is_same_v<From, Pcm24>)
        return ConvertExactly<To>(ConvertExactly<Pcm16>(sample));
    else
        return ConvertExactly<To>(sample);
}

template <typename To, typename From>
LONG MakePeak(tQVAUDIOPEAK_SAMPLESMINMAX* peaks, LONG index, DWORD blockSize, const void** cursor, LONG* available,
              DWORD* position, LONG channels, tQVAUDIOPEAK_SAMPLESMINMAX* running) {
    auto* const current = reinterpret_cast<Peak<From>*>(running);
    const auto* samples = static_cast<const From*>(*cursor);
    const DWORD room = blockSize > *position ? blockSize - *position : 0;
    const LONG missing = static_cast<LONG>((room + QVAUDIOPEAK_FRAMEUNIT - 1) / QVAUDIOPEAK_FRAMEUNIT);
    const LONG taken = std::clamp(*available, 0, missing);
    Fold(current, samples, taken, channels);
    samples += static_cast<std::ptrdiff_t>(taken) * channels;
    *cursor = samples;
    *available -= taken;
    *position += taken * QVAUDIOPEAK_FRAMEUNIT;
    if (taken < missing) return 0;

    *position -= blockSize;
    auto* const out = reinterpret_cast<Peak<To>*>(peaks) + index;
    for (LONG c = 0; c < channels; ++c) {
        out[c] = {PeakValue<To>(current[c].lowest), PeakValue<To>(current[c].highest)};
        if (taken > 0) current[c].lowest = current[c].highest = samples[c - channels];
    }
    return 1;
}

template <typename Layout>
void Resample(void* dst, LONG outUnit, LONG inUnit, LONG startOffset, const void* src, LONG count, LONG channels) {
    for (LONG c = 0; c < channels; ++c) {
        const auto* in = static_cast<const Peak<Layout>*>(src) + c;
        auto* out = static_cast<Peak<Layout>*>(dst) + c;
        LONGLONG left = LONGLONG{outUnit} - startOffset;
        Peak<Layout> peak{};
        for (LONG i = 0; i < count; ++i, in += channels) {
            Widen(peak, *in);
            left -= inUnit;
            if (left >= 0 && i != count - 1) continue;
            *out = peak;
            out += channels;
            peak = {};
            left += outUnit;
        }
    }
}

/// Calls `work` with the layout of a peak type; 0 stands for 16-bit peaks.
template <typename Work, typename Result>
Result WithPeakLayout(QVSAMPLETYPE type, Result otherwise, Work&& work) {
    switch (type) {
        case QVSAMPLE_NONE:
        case QVSAMPLE_PCM16:
            return work(Pcm16{});
        case QVSAMPLE_PCM32:
            return work(Pcm32{});
        case QVSAMPLE_FLOAT32:
            return work(Float32{});
        case QVSAMPLE_SIGNED8:
            return work(Signed8{});
        default:
            return otherwise;
    }
}

bool IsPeakSource(QVSAMPLETYPE type) { return type < QVSAMPLE_BIGENDIAN16 && type != QVSAMPLE_UNPACKED24; }

}  // namespace

HRESULT QvAudioPeak_InitMinMaxArray(QVSAMPLETYPE type, LONG count, tQVAUDIOPEAK_SAMPLESMINMAX* peaks) {
    // Big-endian sound is converted before its peaks are made, so its empty peaks are little-endian too.
    const bool isBigEndian = type >= QVSAMPLE_BIGENDIAN16 && type <= QVSAMPLE_BIGENDIAN32;
    const auto plainType = isBigEndian ? static_cast<QVSAMPLETYPE>(type - QVSAMPLE_BIGENDIAN16 + QVSAMPLE_PCM16) : type;
    if (type == QVSAMPLE_UNPACKED24) return S_OK;
    return WithLayout(plainType, S_OK, [&]<typename Layout>(Layout) {
        Peak<Layout> empty;
        if constexpr (IsReal<Layout>) {
            empty.lowest.Set(std::numeric_limits<typename Layout::Number>::max());
            empty.highest.Set(std::numeric_limits<typename Layout::Number>::lowest());
        } else {
            empty.lowest.Set(Highest<Layout>);
            empty.highest.Set(Lowest<Layout>);
        }
        std::fill_n(reinterpret_cast<Peak<Layout>*>(peaks), std::max(count, 0), empty);
        return S_OK;
    });
}

tQVAUDIOPEAKFUNC QvAudioPeak_GetMinMaxFunction(QVSAMPLETYPE peakType, QVSAMPLETYPE sourceType) {
    constexpr tQVAUDIOPEAKFUNC None = nullptr;
    if (peakType == QVSAMPLE_PCM32 || !IsPeakSource(sourceType)) return None;
    return WithPeakLayout(peakType, None, [&]<typename To>(To) {
        return WithLayout(sourceType, None, []<typename From>(From) -> tQVAUDIOPEAKFUNC { return MakePeak<To, From>; });
    });
}

LONG QvAudioPeak_CalcMinMax(QVSAMPLETYPE sourceType, QVSAMPLETYPE peakType, tQVAUDIOPEAK_SAMPLESMINMAX* peaks,
                            LONG index, DWORD blockSize, const void** cursor, LONG* available, DWORD* position,
                            LONG channels, tQVAUDIOPEAK_SAMPLESMINMAX* running) {
    const tQVAUDIOPEAKFUNC make = QvAudioPeak_GetMinMaxFunction(peakType, sourceType);
    return make ? make(peaks, index, blockSize, cursor, available, position, channels, running) : S_FALSE;
}

HRESULT QvAudioPeak_PrimeMinMaxArray(QVSAMPLETYPE dstType, DWORD count, tQVAUDIOPEAK_SAMPLESMINMAX* dst,
                                     QVSAMPLETYPE srcType, const void* src) {
    if (srcType != QVSAMPLE_PCM16 && srcType != QVSAMPLE_PCM32 && srcType != QVSAMPLE_FLOAT32 &&
        srcType != QVSAMPLE_SIGNED8)
        return E_INVALIDARG;
    std::memmove(dst, src, std::size_t{count} * 2 * QvAudio_BytesFromSampleType(srcType));
    if (dstType == srcType) return S_FALSE;
    const tQVAUDIOCOPYFUNC copy = QvAudio_GetCopyFunction2(dstType, srcType);
    if (!copy) return E_FAIL;
    copy(dst, dst, static_cast<LONG>(count * 2), 1.0f);
    return S_OK;
}

tQVAUDIOPEAKRESAMPLEFUNC QvAudioPeak_GetPeakResampleFunction(QVSAMPLETYPE peakType, BOOL finer) {
    constexpr tQVAUDIOPEAKRESAMPLEFUNC None = nullptr;
    if (finer) return None;
    return WithPeakLayout(peakType, None,
                          []<typename Layout>(Layout) -> tQVAUDIOPEAKRESAMPLEFUNC { return Resample<Layout>; });
}

HRESULT QvAudioPeak_Resample(QVSAMPLETYPE peakType, void* dst, LONG outUnit, LONG inUnit, LONG startOffset,
                             const void* src, LONG count, LONG channels) {
    const auto resample = QvAudioPeak_GetPeakResampleFunction(peakType, outUnit < inUnit);
    if (!resample) return E_UNEXPECTED;
    resample(dst, outUnit, inUnit, startOffset, src, count, channels);
    return S_OK;
}

HRESULT ExpandToPeaks(QVSAMPLETYPE peakType, void* samples, LONG count) {
    return WithPeakLayout(peakType, E_INVALIDARG, [&]<typename Layout>(Layout) {
        const auto* in = static_cast<const Layout*>(samples);
        auto* out = static_cast<Peak<Layout>*>(samples);
        for (LONG i = count - 1; i >= 0; --i) {
            const Layout sample = in[i];
            out[i] = {sample, sample};
        }
        return S_OK;
    });
}

HRESULT MergePeaks(QVSAMPLETYPE peakType, void* peaks, const void* others, LONG count) {
    return WithPeakLayout(peakType, E_INVALIDARG, [&]<typename Layout>(Layout) {
        for (LONG i = 0; i < count; ++i)
            Widen(static_cast<Peak<Layout>*>(peaks)[i], static_cast<const Peak<Layout>*>(others)[i]);
        return S_OK;
    });
}
