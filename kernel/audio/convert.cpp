#include "kernel/audio/convert.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>
#include <tuple>

#include "kernel/audio/sample_layout.h"
#include "platform/base/vector_clones.h"

namespace {

constexpr LONG ChunkSamples = 512;

// Calls work(first sample, count) for pieces of a conversion in the order in which a buffer can be converted in
// place: from its end when the samples grow.
template <typename Work>
void ForEachChunk(LONG samples, bool backwards, Work&& work) {
    for (LONG done = 0; done < samples; done += ChunkSamples) {
        const LONG count = std::min(ChunkSamples, samples - done);
        work(backwards ? samples - done - count : done, count);
    }
}

template <typename To, typename From>
[[gnu::always_inline]] inline void ConvertPlainly(To* __restrict dst, const From* __restrict src, LONG samples) {
    for (LONG i = 0; i < samples; ++i) dst[i] = ConvertExactly<To>(src[i]);
}

constexpr LONG BlockSamples = 64;

/// False for numbers from full scale on and for what is not a number.
template <typename From>
[[gnu::always_inline]] inline bool IsBlockWithinScale(const From* src) {
    using Pattern = std::conditional_t<sizeof(From) == 4, std::int32_t, std::int64_t>;
    Pattern highest = 0;
    for (LONG i = 0; i < BlockSamples; ++i)
        highest = std::max(highest, std::bit_cast<Pattern>(src[i].Get()) & std::numeric_limits<Pattern>::max());
    return highest < std::bit_cast<Pattern>(typename From::Number(1));
}

// Clipping costs more than the conversion, and most sound never needs it.
template <typename To, typename From>
[[gnu::always_inline]] inline void ConvertRealsToIntegers(To* __restrict dst, const From* __restrict src,
                                                          LONG samples) {
    constexpr auto Scale = static_cast<typename From::Number>(FullScale<To>);
    LONG done = 0;
    for (; done + BlockSamples <= samples; done += BlockSamples) {
        if (IsBlockWithinScale(src + done)) {
            for (LONG i = done; i < done + BlockSamples; ++i)
                dst[i].Set(static_cast<std::int32_t>(src[i].Get() * Scale));
        } else {
            ConvertPlainly(dst + done, src + done, BlockSamples);
        }
    }
    ConvertPlainly(dst + done, src + done, samples - done);
}

template <typename To, typename From>
QV_VECTOR_CLONES void ConvertInVectors(To* __restrict dst, const From* __restrict src, LONG samples) {
    if constexpr (IsReal<From> && !IsReal<To>)
        ConvertRealsToIntegers(dst, src, samples);
    else
        ConvertPlainly(dst, src, samples);
}

/// The samples before the next address at which no vector crosses a cache line; those cost twice.
template <typename Layout>
LONG SamplesToBoundary(const Layout* at) {
    constexpr std::uintptr_t Line = 64;
    const std::uintptr_t bytes = -reinterpret_cast<std::uintptr_t>(at) % Line;
    return bytes % sizeof(Layout) == 0 ? static_cast<LONG>(bytes / sizeof(Layout)) : 0;
}

// The layouts that sound is decoded to, processed in and written as.
template <typename Layout>
constexpr bool IsCommon = IsReal<Layout> || std::is_same_v<Layout, Pcm8> || std::is_same_v<Layout, Pcm16> ||
                          std::is_same_v<Layout, Pcm24> || std::is_same_v<Layout, Pcm32>;

// Packed samples become 32-bit ones four at a time: the compiler finds no good way through three bytes by itself.
QV_VECTOR_CLONES void Unpack(Pcm32* __restrict dst, const Pcm24* __restrict src, LONG samples) {
    using Bytes [[gnu::vector_size(16)]] = std::uint8_t;
    constexpr Bytes Order{0, 0, 1, 2, 0, 3, 4, 5, 0, 6, 7, 8, 0, 9, 10, 11};
    constexpr Bytes Used{0, 255, 255, 255, 0, 255, 255, 255, 0, 255, 255, 255, 0, 255, 255, 255};
    constexpr LONG SamplesReached = 6;  // by 16 bytes
    LONG i = 0;
    for (; i + SamplesReached <= samples; i += 4) {
        Bytes bytes;
        std::memcpy(&bytes, src + i, sizeof bytes);
        bytes = __builtin_shuffle(bytes, Order) & Used;
        std::memcpy(dst + i, &bytes, sizeof bytes);
    }
    for (; i < samples; ++i) dst[i] = ConvertExactly<Pcm32>(src[i]);
}

template <typename To>
void ConvertPacked(To* dst, const Pcm24* src, LONG samples) {
    if constexpr (std::is_same_v<To, Pcm32>) return Unpack(dst, src, samples);
    ForEachChunk(samples, false, [&](LONG first, LONG count) {
        Pcm32 unpacked[ChunkSamples];
        Unpack(unpacked, src + first, count);
        ConvertInVectors(dst + first, unpacked, count);
    });
}

template <typename To, typename From>
void ConvertRun(To* dst, const From* src, LONG samples) {
    if constexpr (IsCommon<To> && std::is_same_v<From, Pcm24>) {
        ConvertPacked(dst, src, samples);
    } else if constexpr (IsCommon<To> && IsCommon<From>) {
        const LONG head =
            std::min(samples, sizeof(To) > sizeof(From) ? SamplesToBoundary(dst) : SamplesToBoundary(src));
        ConvertPlainly(dst, src, head);
        ConvertInVectors(dst + head, src + head, samples - head);
    } else {
        ConvertPlainly(dst, src, samples);
    }
}

template <typename From>
QV_VECTOR_CLONES void LoadScaled(double* __restrict dst, const From* __restrict src, LONG samples, double gain) {
    for (LONG i = 0; i < samples; ++i) dst[i] = src[i].Get() * (1.0 / FullScale<From>)*gain;
}

template <typename To>
QV_VECTOR_CLONES void StoreScaled(To* __restrict dst, const double* __restrict src, LONG samples) {
    for (LONG i = 0; i < samples; ++i) {
        if constexpr (IsReal<To>)
            dst[i].Set(static_cast<typename To::Number>(src[i]));
        else
            dst[i].Set(Truncate<To>(src[i] * FullScale<To>));
    }
}

template <typename To, typename From>
void ConvertScaled(void* dst, const void* src, LONG samples, float gain) {
    ForEachChunk(samples, sizeof(To) > sizeof(From), [&](LONG first, LONG count) {
        double scaled[ChunkSamples];
        LoadScaled(scaled, static_cast<const From*>(src) + first, count, gain);
        StoreScaled(static_cast<To*>(dst) + first, scaled, count);
    });
}

// A gain that is not a number counts as 1.0.
bool IsUnity(float gain) { return !(gain < 1.0f || gain > 1.0f); }

template <typename Layout>
void CopySamples(void* dst, const void* src, LONG samples, float gain) {
    if (samples <= 0) return;
    if (!IsUnity(gain)) return ConvertScaled<Layout, Layout>(dst, src, samples, gain);
    if (dst != src) std::memcpy(dst, src, samples * sizeof(Layout));
}

template <typename To, typename From>
void ConvertSamples(void* dst, const void* src, LONG samples, float gain) {
    if (!IsUnity(gain)) return ConvertScaled<To, From>(dst, src, samples, gain);
    auto* to = static_cast<To*>(dst);
    const auto* from = static_cast<const From*>(src);
    if (dst != src) return ConvertRun(to, from, samples);
    ForEachChunk(samples, sizeof(To) > sizeof(From), [&](LONG first, LONG count) {
        From piece[ChunkSamples];
        std::copy_n(from + first, count, piece);
        ConvertRun(to + first, piece, count);
    });
}

template <typename To, typename From>
void ConvertTowardZero(void* dst, const void* src, LONG samples, float gain) {
    ConvertScaled<To, From>(dst, src, samples, IsUnity(gain) ? 1.0f : gain);
}

using Layouts =
    std::tuple<Pcm8, Pcm16, Pcm24, Pcm32, Float32, Float64, Unpacked24, Signed8, BigEndian16, BigEndian24, BigEndian32>;
constexpr std::size_t LayoutCount = std::tuple_size_v<Layouts>;

// What each destination (row) takes from each source (column), both in the order of Layouts: '+' converts, 'z'
// makes integers narrower by truncating toward zero instead of shifting, '-' is not to be had.
constexpr const char* Conversions[LayoutCount] = {
    "++++++++---",  // 8-bit
    "++++++++++-",  // 16-bit
    "++++++++-+-",  // 24-bit
    "++++++++--+",  // 32-bit
    "+++++++++++",  // float
    "++++++++++-",  // double
    "++++++++---",  // 24-bit unpacked
    "++++++++zz-",  // 8-bit signed
    "++z+++-++z-",  // 16-bit big endian
    "++++++-+++-",  // 24-bit big endian
    "-+++++----+",  // 32-bit big endian
};

template <std::size_t Pair>
constexpr tQVAUDIOCOPYFUNC KernelOfPair() {
    constexpr std::size_t Row = Pair / LayoutCount, Column = Pair % LayoutCount;
    using To = std::tuple_element_t<Row, Layouts>;
    using From = std::tuple_element_t<Column, Layouts>;
    constexpr char Conversion = Conversions[Row][Column];
    if constexpr (Conversion == '-')
        return nullptr;
    else if constexpr (Row == Column)
        return CopySamples<To>;
    else if constexpr (Conversion == 'z')
        return ConvertTowardZero<To, From>;
    else
        return ConvertSamples<To, From>;
}

constexpr auto Kernels = []<std::size_t... Pairs>(std::index_sequence<Pairs...>) {
    return std::array{KernelOfPair<Pairs>()...};
}
(std::make_index_sequence<LayoutCount * LayoutCount>());

template <typename Layout, std::size_t Index = 0>
constexpr std::size_t IndexOf() {
    if constexpr (std::is_same_v<Layout, std::tuple_element_t<Index, Layouts>>)
        return Index;
    else
        return IndexOf<Layout, Index + 1>();
}

std::size_t IndexOfType(QVSAMPLETYPE type) {
    return WithLayout(type, LayoutCount, []<typename Layout>(Layout) { return IndexOf<Layout>(); });
}

}  // namespace

tQVAUDIOCOPYFUNC QvAudio_GetCopyFunction2(QVSAMPLETYPE dstType, QVSAMPLETYPE srcType) {
    const std::size_t row = IndexOfType(dstType), column = IndexOfType(srcType);
    return row < LayoutCount && column < LayoutCount ? Kernels[row * LayoutCount + column] : nullptr;
}

tQVAUDIOCOPYFUNC QvAudio_GetCopyFunction(const WAVEFORMATEX* dst, const WAVEFORMATEX* src) {
    return QvAudio_GetCopyFunction2(QvAudio_GetSampleType(dst), QvAudio_GetSampleType(src));
}

HRESULT QvAudio_Copy(const WAVEFORMATEX* dstFormat, void* dst, const WAVEFORMATEX* srcFormat, const void* src,
                     LONG frames, float gain) {
    if (frames == 0) return S_OK;
    const tQVAUDIOCOPYFUNC copy = QvAudio_GetCopyFunction(dstFormat, srcFormat);
    if (!copy) return E_NOTIMPL;
    copy(dst, src, frames * srcFormat->nChannels, gain);
    return S_OK;
}
