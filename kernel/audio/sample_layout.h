#pragma once

#include <algorithm>
#include <limits>
#include <type_traits>

#include "kernel/audio/sample_types.h"

// One record for each sample layout, so that what works on samples is written once. Buffers come at any address.
// Integer layouts give and take whole numbers of `Bits` bits, the others real numbers between -1.0 and 1.0.

struct [[gnu::packed, gnu::may_alias]] Pcm8 {
    using Number = std::int32_t;
    static constexpr int Bits = 8;
    std::uint8_t stored;
    Number Get() const { return stored - 128; }
    void Set(Number value) { stored = static_cast<std::uint8_t>(value + 128); }
};

struct [[gnu::packed, gnu::may_alias]] Signed8 {
    using Number = std::int32_t;
    static constexpr int Bits = 8;
    std::int8_t stored;
    Number Get() const { return stored; }
    void Set(Number value) { stored = static_cast<std::int8_t>(value); }
};

struct [[gnu::packed, gnu::may_alias]] Pcm16 {
    using Number = std::int32_t;
    static constexpr int Bits = 16;
    std::int16_t stored;
    Number Get() const { return stored; }
    void Set(Number value) { stored = static_cast<std::int16_t>(value); }
};

struct [[gnu::packed, gnu::may_alias]] Pcm24 {
    using Number = std::int32_t;
    static constexpr int Bits = 24;
    std::uint8_t stored[3];
    Number Get() const { return stored[0] | stored[1] << 8 | static_cast<std::int8_t>(stored[2]) * 65536; }
    void Set(Number value) {
        stored[0] = static_cast<std::uint8_t>(value);
        stored[1] = static_cast<std::uint8_t>(value >> 8);
        stored[2] = static_cast<std::uint8_t>(value >> 16);
    }
};

struct [[gnu::packed, gnu::may_alias]] Pcm32 {
    using Number = std::int32_t;
    static constexpr int Bits = 32;
    std::int32_t stored;
    Number Get() const { return stored; }
    void Set(Number value) { stored = value; }
};

/// Files may hold values beyond 24 bits here. Whoever needs them in range clips them.
struct [[gnu::packed, gnu::may_alias]] Unpacked24 {
    using Number = std::int32_t;
    static constexpr int Bits = 24;
    std::int32_t stored;
    Number Get() const { return stored; }
    void Set(Number value) { stored = value; }
};

struct [[gnu::packed, gnu::may_alias]] BigEndian16 {
    using Number = std::int32_t;
    static constexpr int Bits = 16;
    std::uint16_t stored;
    Number Get() const { return static_cast<std::int16_t>(__builtin_bswap16(stored)); }
    void Set(Number value) { stored = __builtin_bswap16(static_cast<std::uint16_t>(value)); }
};

struct [[gnu::packed, gnu::may_alias]] BigEndian24 {
    using Number = std::int32_t;
    static constexpr int Bits = 24;
    std::uint8_t stored[3];
    Number Get() const { return stored[2] | stored[1] << 8 | static_cast<std::int8_t>(stored[0]) * 65536; }
    void Set(Number value) {
        stored[2] = static_cast<std::uint8_t>(value);
        stored[1] = static_cast<std::uint8_t>(value >> 8);
        stored[0] = static_cast<std::uint8_t>(value >> 16);
    }
};

struct [[gnu::packed, gnu::may_alias]] BigEndian32 {
    using Number = std::int32_t;
    static constexpr int Bits = 32;
    std::uint32_t stored;
    Number Get() const { return static_cast<std::int32_t>(__builtin_bswap32(stored)); }
    void Set(Number value) { stored = __builtin_bswap32(static_cast<std::uint32_t>(value)); }
};

struct [[gnu::packed, gnu::may_alias]] Float32 {
    using Number = float;
    static constexpr int Bits = 32;
    float stored;
    Number Get() const { return stored; }
    void Set(Number value) { stored = value; }
};

struct [[gnu::packed, gnu::may_alias]] Float64 {
    using Number = double;
    static constexpr int Bits = 64;
    double stored;
    Number Get() const { return stored; }
    void Set(Number value) { stored = value; }
};

template <typename Layout>
constexpr bool IsReal = !std::is_same_v<typename Layout::Number, std::int32_t>;

/// What maps a layout's samples to the range -1.0 to 1.0.
template <typename Layout>
constexpr double FullScale = IsReal<Layout> ? 1.0 : static_cast<double>(1ULL << (Layout::Bits - 1));

template <typename Layout>
constexpr std::int32_t Highest = static_cast<std::int32_t>(FullScale<Layout> - 1.0);
template <typename Layout>
constexpr std::int32_t Lowest = -Highest<Layout> - 1;

/// The whole number that a scaled sample becomes: toward zero, clipped to the layout's range, and 0 for what is
/// not a number. Written without branches, so that loops over it can be vectorised.
template <typename Layout, typename Real>
inline std::int32_t Truncate(Real value) {
    constexpr Real Limit = static_cast<Real>(FullScale<Layout>);
    value = value == value ? value : Real(0);
    value = value > -Limit ? value : -Limit;
    if constexpr (std::numeric_limits<Real>::digits >= Layout::Bits) {
        constexpr Real Top = Limit - 1;
        return static_cast<std::int32_t>(value < Top ? value : Top);
    } else {
        const auto inRange = static_cast<std::int32_t>(value < Limit ? value : Real(0));
        return value < Limit ? inRange : Highest<Layout>;
    }
}

/// A sample in another layout. Integers are shifted, so narrower ones are rounded down.
template <typename To, typename From>
inline To ConvertExactly(From sample) {
    const auto value = sample.Get();
    To result;
    if constexpr (IsReal<To> && IsReal<From>) {
        result.Set(static_cast<typename To::Number>(value));
    } else if constexpr (IsReal<To>) {
        constexpr auto Scale = static_cast<typename To::Number>(1.0 / FullScale<From>);
        result.Set(static_cast<typename To::Number>(value) * Scale);
    } else if constexpr (IsReal<From>) {
        result.Set(Truncate<To>(value * static_cast<typename From::Number>(FullScale<To>)));
    } else {
        constexpr bool MayExceed = std::is_same_v<From, Unpacked24>;
        const std::int32_t whole = MayExceed ? std::clamp(value, Lowest<From>, Highest<From>) : value;
        if constexpr (To::Bits >= From::Bits)
            result.Set(whole << (To::Bits - From::Bits));
        else
            result.Set(whole >> (From::Bits - To::Bits));
    }
    return result;
}

/// The sample that lies `part` of `whole` of the way from one to the next.
template <typename Layout>
inline Layout Between(Layout a, Layout b, LONGLONG part, LONGLONG whole) {
    Layout result;
    if constexpr (IsReal<Layout>) {
        const double fraction = static_cast<double>(part) / static_cast<double>(whole);
        const double from = a.Get(), to = b.Get();
        result.Set(static_cast<typename Layout::Number>(from + (to - from) * fraction));
    } else {
        const LONGLONG from = a.Get(), to = b.Get();
        result.Set(static_cast<std::int32_t>(from + (to - from) * part / whole));
    }
    return result;
}

/// Calls `work` with a value of the layout that the type names; `otherwise` when there is none.
template <typename Work, typename Result>
Result WithLayout(QVSAMPLETYPE type, Result otherwise, Work&& work) {
    switch (type) {
        case QVSAMPLE_PCM8:
            return work(Pcm8{});
        case QVSAMPLE_PCM16:
            return work(Pcm16{});
        case QVSAMPLE_PCM24:
            return work(Pcm24{});
        case QVSAMPLE_PCM32:
            return work(Pcm32{});
        case QVSAMPLE_FLOAT32:
            return work(Float32{});
        case QVSAMPLE_FLOAT64:
            return work(Float64{});
        case QVSAMPLE_UNPACKED24:
            return work(Unpacked24{});
        case QVSAMPLE_SIGNED8:
            return work(Signed8{});
        case QVSAMPLE_BIGENDIAN16:
            return work(BigEndian16{});
        case QVSAMPLE_BIGENDIAN24:
            return work(BigEndian24{});
        case QVSAMPLE_BIGENDIAN32:
            return work(BigEndian32{});
        default:
            return otherwise;
    }
}
