#include "kernel/image/xchg_pixels.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <utility>

#include "kernel/image/fixed.h"
#include "kernel/image/palette.h"

namespace {

constexpr LONG Full16 = 65535;
constexpr BYTE Full8 = 255;

template <class T>
T Fetch(const BYTE* from) {
    T value;
    std::memcpy(&value, from, sizeof value);
    return value;
}

template <class T>
void Put(BYTE* to, const T& value) {
    std::memcpy(to, &value, sizeof value);
}

/// A float channel on the scale of 16 bits; what is no number counts as 0.
float Scaled(float value) {
    value *= Full16;
    return value > 0 ? std::min<float>(value, Full16) : 0.0f;
}

constexpr float ToFloat = 1.0f / Full16;

/// Replaces the bits of one pixel in a byte that holds several.
template <int Bits>
void PutBits(BYTE* to, LONG bit, DWORD value) {
    const int shift = 8 - Bits - bit;
    const int mask = ((1 << Bits) - 1) << shift;
    *to = static_cast<BYTE>((*to & ~mask) | value << shift);
}

template <int Bits>
DWORD GetBits(const BYTE* from, LONG bit) {
    return (*from >> (8 - Bits - bit)) & ((1 << Bits) - 1);
}

// ---- One load and one store for each pixel type

QVRGBA16 Grey(DWORD value) {
    const auto grey = static_cast<WORD>(value);
    return {grey, grey, grey, Full16};
}
DWORD Sum(const QVRGBA16& pixel) { return DWORD{pixel.blue} + pixel.green + pixel.red; }

template <int BitsPerPixel>
struct PackedGrey {
    using Form = QVRGBA16;
    static constexpr int Bits = BitsPerPixel;
    static constexpr bool HasAlpha = false;

    static Form Load(const QVXCHGFUNCS&, const BYTE* from, LONG bit) {
        return Grey(GetBits<Bits>(from, bit) * (Full16 / ((1 << Bits) - 1)));
    }
    static void Store(const QVXCHGFUNCS&, BYTE* to, LONG bit, const Form& pixel) {
        PutBits<Bits>(to, bit, Sum(pixel) / (196608 >> Bits));
    }
};

template <int Widening>
struct Grey8 {
    using Form = QVRGBA16;
    static constexpr int Bits = 8;
    static constexpr bool HasAlpha = false;

    static Form Load(const QVXCHGFUNCS&, const BYTE* from, LONG) { return Grey(DWORD{*from} * Widening); }
    static void Store(const QVXCHGFUNCS&, BYTE* to, LONG, const Form& pixel) {
        *to = static_cast<BYTE>(Sum(pixel) / 768);
    }
};

struct Grey16 {
    using Form = QVRGBA16;
    static constexpr int Bits = 16;
    static constexpr bool HasAlpha = false;

    static Form Load(const QVXCHGFUNCS&, const BYTE* from, LONG) { return Grey(Fetch<WORD>(from)); }
    static void Store(const QVXCHGFUNCS&, BYTE* to, LONG, const Form& pixel) {
        Put(to, static_cast<WORD>(Sum(pixel) / 3));
    }
};

struct GreyFloat {
    using Form = QVRGBA16;
    static constexpr int Bits = 32;
    static constexpr bool HasAlpha = false;

    static Form Load(const QVXCHGFUNCS&, const BYTE* from, LONG) {
        return Grey(static_cast<DWORD>(Scaled(Fetch<float>(from))));
    }
    static void Store(const QVXCHGFUNCS&, BYTE* to, LONG, const Form& pixel) {
        Put(to, static_cast<float>(Sum(pixel) / 3) * ToFloat);
    }
};

struct Rgb555 {
    using Form = QVRGBA16;
    static constexpr int Bits = 16;
    static constexpr bool HasAlpha = false;

    static Form Load(const QVXCHGFUNCS&, const BYTE* from, LONG) {
        const DWORD value = Fetch<WORD>(from);
        return {static_cast<WORD>(value << 11), static_cast<WORD>((value >> 5) << 11),
                static_cast<WORD>((value >> 10) << 11), Full16};
    }
    static void Store(const QVXCHGFUNCS&, BYTE* to, LONG, const Form& pixel) {
        Put(to, static_cast<WORD>((pixel.red >> 11) << 10 | (pixel.green >> 11) << 5 | pixel.blue >> 11));
    }
};

struct Rgb565 {
    using Form = QVRGBA16;
    static constexpr int Bits = 16;
    static constexpr bool HasAlpha = false;

    static Form Load(const QVXCHGFUNCS&, const BYTE* from, LONG) {
        const DWORD value = Fetch<WORD>(from);
        return {static_cast<WORD>(value << 11), static_cast<WORD>((value >> 5) << 10),
                static_cast<WORD>((value >> 11) << 11), Full16};
    }
    static void Store(const QVXCHGFUNCS&, BYTE* to, LONG, const Form& pixel) {
        Put(to, static_cast<WORD>((pixel.red >> 11) << 11 | (pixel.green >> 10) << 5 | pixel.blue >> 11));
    }
};

struct Rgb10 {
    using Form = QVRGBA16;
    static constexpr int Bits = 32;
    static constexpr bool HasAlpha = true;

    static Form Load(const QVXCHGFUNCS&, const BYTE* from, LONG) {
        const auto value = Fetch<DWORD>(from);
        return {static_cast<WORD>(value << 6), static_cast<WORD>((value >> 10) << 6),
                static_cast<WORD>((value >> 20) << 6), static_cast<WORD>((value >> 30) * 21845)};
    }
    static void Store(const QVXCHGFUNCS&, BYTE* to, LONG, const Form& pixel) {
        Put(to, DWORD{pixel.blue} >> 6 | (DWORD{pixel.green} >> 6) << 10 | (DWORD{pixel.red} >> 6) << 20 |
                    (DWORD{pixel.alpha} >> 14) << 30);
    }
};

struct Rgba64 {
    using Form = QVRGBA16;
    static constexpr int Bits = 64;
    static constexpr bool HasAlpha = true;

    static Form Load(const QVXCHGFUNCS&, const BYTE* from, LONG) { return Fetch<Form>(from); }
    static void Store(const QVXCHGFUNCS&, BYTE* to, LONG, const Form& pixel) { Put(to, pixel); }
};

struct RgbaFloat {
    using Form = QVRGBA16;
    static constexpr int Bits = 128;
    static constexpr bool HasAlpha = true;

    static Form Load(const QVXCHGFUNCS&, const BYTE* from, LONG) {
        const auto value = Fetch<QVRGBAFLOAT>(from);
        return {static_cast<WORD>(Scaled(value.blue)), static_cast<WORD>(Scaled(value.green)),
                static_cast<WORD>(Scaled(value.red)), static_cast<WORD>(Scaled(value.alpha))};
    }
    static void Store(const QVXCHGFUNCS&, BYTE* to, LONG, const Form& pixel) {
        Put(to, QVRGBAFLOAT{pixel.blue * ToFloat, pixel.green * ToFloat, pixel.red * ToFloat, pixel.alpha * ToFloat});
    }
};

template <int BitsPerPixel>
struct Palette {
    using Form = QVRGBA;
    static constexpr int Bits = BitsPerPixel;
    static constexpr bool HasAlpha = false;

    static Form Load(const QVXCHGFUNCS& exchange, const BYTE* from, LONG bit) {
        const RGBQUAD colour = exchange.sourcePalette[GetBits<Bits>(from, bit)];
        return {colour.rgbBlue, colour.rgbGreen, colour.rgbRed, Full8};
    }
    static void Store(const QVXCHGFUNCS& exchange, BYTE* to, LONG bit, const Form& pixel) {
        PutBits<Bits>(to, bit, exchange.inverseMap[ColourCell(pixel.blue, pixel.green, pixel.red)]);
    }
};

struct Rgb24 {
    using Form = QVRGBA;
    static constexpr int Bits = 24;
    static constexpr bool HasAlpha = false;

    static Form Load(const QVXCHGFUNCS&, const BYTE* from, LONG) { return {from[0], from[1], from[2], Full8}; }
    static void Store(const QVXCHGFUNCS&, BYTE* to, LONG, const Form& pixel) {
        to[0] = pixel.blue;
        to[1] = pixel.green;
        to[2] = pixel.red;
    }
};

struct Rgba32 {
    using Form = QVRGBA;
    static constexpr int Bits = 32;
    static constexpr bool HasAlpha = true;

    static Form Load(const QVXCHGFUNCS&, const BYTE* from, LONG) { return Fetch<Form>(from); }
    static void Store(const QVXCHGFUNCS&, BYTE* to, LONG, const Form& pixel) { Put(to, pixel); }
};

/// A type with 8 bits a channel in the 16-bit form: times 257 is exact, times 256 the quick way.
template <class Type, int Widening>
struct Widened {
    using Form = QVRGBA16;
    static constexpr int Bits = Type::Bits;
    static constexpr bool HasAlpha = Type::HasAlpha;

    static Form Load(const QVXCHGFUNCS& exchange, const BYTE* from, LONG bit) {
        const QVRGBA pixel = Type::Load(exchange, from, bit);
        return {static_cast<WORD>(pixel.blue * Widening), static_cast<WORD>(pixel.green * Widening),
                static_cast<WORD>(pixel.red * Widening), static_cast<WORD>(HasAlpha ? pixel.alpha * Widening : Full16)};
    }
    static void Store(const QVXCHGFUNCS& exchange, BYTE* to, LONG bit, const Form& pixel) {
        Type::Store(exchange, to, bit,
                    {HIBYTE(pixel.blue), HIBYTE(pixel.green), HIBYTE(pixel.red), HIBYTE(pixel.alpha)});
    }
};

// ---- The kernels, made from those

template <class Form>
Form& Slot(QVXCHGFUNCS* exchange, int index) {
    if constexpr (std::is_same_v<Form, QVRGBA>)
        return exchange->pixels[index].narrow;
    else
        return exchange->pixels[index].wide;
}

template <class Type, class Byte>
void Advance(Byte*& cursor, LONG& bit) {
    if constexpr (Type::Bits >= 8) {
        cursor += Type::Bits / 8;
    } else {
        bit += Type::Bits;
        if (bit < 8) return;
        bit = 0;
        ++cursor;
    }
}

template <class Type>
void ReadOne(QVXCHGFUNCS* exchange) {
    Slot<typename Type::Form>(exchange, 0) = Type::Load(*exchange, exchange->source, exchange->sourceBit);
    Advance<Type>(exchange->source, exchange->sourceBit);
}

template <class Type>
void ReadFour(QVXCHGFUNCS* exchange) {
    for (int i = 0; i < 4; ++i) {
        Slot<typename Type::Form>(exchange, i) = Type::Load(*exchange, exchange->source, exchange->sourceBit);
        Advance<Type>(exchange->source, exchange->sourceBit);
    }
}

template <class Type>
void WriteOne(QVXCHGFUNCS* exchange) {
    Type::Store(*exchange, exchange->destination, exchange->destinationBit, Slot<typename Type::Form>(exchange, 0));
    Advance<Type>(exchange->destination, exchange->destinationBit);
}

/// A single black or white pixel turns white one step earlier than the same pixel in a run of four.
template <>
void WriteOne<PackedGrey<1>>(QVXCHGFUNCS* exchange) {
    PutBits<1>(exchange->destination, exchange->destinationBit, Sum(exchange->pixels[0].wide) >= 98303);
    Advance<PackedGrey<1>>(exchange->destination, exchange->destinationBit);
}

template <class Type>
void WriteFour(QVXCHGFUNCS* exchange) {
    for (int i = 0; i < 4; ++i) {
        Type::Store(*exchange, exchange->destination, exchange->destinationBit, Slot<typename Type::Form>(exchange, i));
        Advance<Type>(exchange->destination, exchange->destinationBit);
    }
}

/// The pixel at the cursor, its right neighbour, and the two below them.
template <class Type>
std::array<typename Type::Form, 4> Block(const QVXCHGFUNCS& exchange) {
    const BYTE* right = exchange.source;
    LONG rightBit = exchange.sourceBit;
    Advance<Type>(right, rightBit);
    const LONG below = exchange.rowOffset;
    return {Type::Load(exchange, exchange.source, exchange.sourceBit), Type::Load(exchange, right, rightBit),
            Type::Load(exchange, exchange.source + below, exchange.sourceBit),
            Type::Load(exchange, right + below, rightBit)};
}

template <class Type>
void ReadBlock(QVXCHGFUNCS* exchange) {
    const auto block = Block<Type>(*exchange);
    for (int i = 0; i < 4; ++i) Slot<typename Type::Form>(exchange, i) = block[i];
}

/// Applies `mix` to each channel; what has no alpha stays opaque.
template <class Type, class Mix>
typename Type::Form MixChannels(Mix mix) {
    using Form = typename Type::Form;
    using Channel = decltype(Form::blue);
    const auto channel = [&](Channel Form::*member) { return static_cast<Channel>(mix(member)); };
    return {channel(&Form::blue), channel(&Form::green), channel(&Form::red),
            Type::HasAlpha ? channel(&Form::alpha) : static_cast<Channel>(~Channel{0})};
}

template <class Type>
void ReadInterpolated(QVXCHGFUNCS* exchange) {
    const auto block = Block<Type>(*exchange);
    const BilinearWeights weights(exchange->fractionX, exchange->fractionY);
    Slot<typename Type::Form>(exchange, 0) = MixChannels<Type>([&](auto channel) {
        return weights.Mix(block[0].*channel, block[1].*channel, block[2].*channel, block[3].*channel);
    });
}

template <class Type>
void ReadVertical(QVXCHGFUNCS* exchange) {
    const auto here = Type::Load(*exchange, exchange->source, exchange->sourceBit);
    const auto below = Type::Load(*exchange, exchange->source + exchange->rowOffset, exchange->sourceBit);
    const LONG fraction = exchange->fractionY;
    Slot<typename Type::Form>(exchange, 0) = MixChannels<Type>(
        [&](auto channel) { return (here.*channel * (FixedOne - fraction) + below.*channel * fraction) / FixedOne; });
}

// Float greys keep their fractions until the neighbours are mixed.
template <>
void ReadInterpolated<GreyFloat>(QVXCHGFUNCS* exchange) {
    const auto at = [&](LONG offset) { return double{Scaled(Fetch<float>(exchange->source + offset))}; };
    const BilinearWeights weights(exchange->fractionX, exchange->fractionY);
    const LONG row = exchange->rowOffset;
    const double sum =
        weights.here * at(0) + weights.right * at(4) + weights.below * at(row) + weights.belowRight * at(row + 4);
    exchange->pixels[0].wide = Grey(static_cast<DWORD>(sum / FixedOne));
}

template <>
void ReadVertical<GreyFloat>(QVXCHGFUNCS* exchange) {
    const auto at = [&](LONG offset) { return double{Scaled(Fetch<float>(exchange->source + offset))}; };
    const LONG fraction = exchange->fractionY;
    const double sum = at(0) * (FixedOne - fraction) + at(exchange->rowOffset) * fraction;
    exchange->pixels[0].wide = Grey(static_cast<DWORD>(sum / FixedOne));
}

/// The mean of the whole pixels inside an area; here the row offset counts pixels.
void ReadArea(QVXCHGFUNCS* exchange) {
    const LONG left = FixedCeil(exchange->fractionX), top = FixedCeil(exchange->fractionY);
    const LONG right = (exchange->fractionX + exchange->areaWidth) >> 14;
    const LONG bottom = (exchange->fractionY + exchange->areaHeight) >> 14;
    exchange->pixels[0].narrow = {0, 0, 0, Full8};
    if (right <= left || bottom <= top) return;

    ULONGLONG sums[3] = {};
    for (LONG y = top; y < bottom; ++y) {
        const BYTE* pixel = exchange->source + (std::ptrdiff_t{y} * exchange->rowOffset + left) * 3;
        for (LONG x = left; x < right; ++x)
            for (ULONGLONG& sum : sums) sum += *pixel++;
    }
    const ULONGLONG count = ULONGLONG(right - left) * ULONGLONG(bottom - top);
    exchange->pixels[0].narrow = {static_cast<BYTE>(sums[0] / count), static_cast<BYTE>(sums[1] / count),
                                  static_cast<BYTE>(sums[2] / count), Full8};
}

// ---- The tables

struct TypeKernels {
    PixelReaders nearest, interpolating;
    PixelWriters writers;
};

/// `Quick` and `Exact` differ only where 8-bit channels are widened.
template <class Quick, class Exact = Quick>
constexpr TypeKernels KernelsFor() {
    return {
        .nearest = {ReadOne<Quick>, ReadOne<Quick>, ReadOne<Quick>, ReadOne<Quick>, ReadBlock<Exact>, ReadFour<Quick>},
        .interpolating = {ReadOne<Exact>, ReadInterpolated<Exact>, ReadInterpolated<Exact>, ReadVertical<Exact>,
                          ReadBlock<Exact>, ReadFour<Exact>},
        .writers = {WriteOne<Quick>, WriteFour<Quick>}};
}

constexpr TypeKernels WithAreaReader(TypeKernels kernels) {
    kernels.interpolating.shrinking = ReadArea;
    return kernels;
}

constexpr TypeKernels WideKernels[] = {
    KernelsFor<PackedGrey<1>>(),
    KernelsFor<PackedGrey<1>>(),
    KernelsFor<PackedGrey<2>>(),
    KernelsFor<PackedGrey<4>>(),
    KernelsFor<Grey8<256>, Grey8<257>>(),
    KernelsFor<Grey16>(),
    KernelsFor<GreyFloat>(),
    KernelsFor<Widened<Palette<4>, 256>>(),
    KernelsFor<Widened<Palette<8>, 256>>(),
    KernelsFor<Rgb555>(),
    KernelsFor<Rgb565>(),
    KernelsFor<Widened<Rgb24, 256>, Widened<Rgb24, 257>>(),
    KernelsFor<Widened<Rgba32, 256>, Widened<Rgba32, 257>>(),
    KernelsFor<Widened<Rgba32, 256>, Widened<Rgba32, 257>>(),
    KernelsFor<Rgb10>(),
    KernelsFor<Rgba64>(),
    KernelsFor<RgbaFloat>(),
};
static_assert(std::size(WideKernels) == QVPIXEL_LAST - QVPIXEL_FIRST + 1);

constexpr TypeKernels NarrowPalette8 = KernelsFor<Palette<8>>();
constexpr TypeKernels NarrowRgb24 = WithAreaReader(KernelsFor<Rgb24>());
constexpr TypeKernels NarrowRgba32 = KernelsFor<Rgba32>();

const TypeKernels& KernelsOf(QVPIXELTYPE type, bool narrow) {
    if (!narrow) return WideKernels[type - QVPIXEL_FIRST];
    if (type == QVPIXEL_PALETTE8) return NarrowPalette8;
    return type == QVPIXEL_RGB24 ? NarrowRgb24 : NarrowRgba32;
}

}  // namespace

const PixelReaders& ReadersOf(QVPIXELTYPE type, bool narrow, bool interpolate) {
    const TypeKernels& kernels = KernelsOf(type, narrow);
    return interpolate ? kernels.interpolating : kernels.nearest;
}

const PixelWriters& WritersOf(QVPIXELTYPE type, bool narrow) { return KernelsOf(type, narrow).writers; }
