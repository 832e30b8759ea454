/*
 * Converts rows of DIB pixels to and from QVRGBA, and blends two rows into one by bilinear
 * weights. The 8-bit mixing loops hand each pixel that has a right neighbour to a functor,
 * VectorMix or QuickVectorMix, and the others to the scalar functions. With SSE2 the functors work
 * on all channels at once; without it, functors of the same names call the scalar functions, so
 * the loops stay the same. Both forms must agree, since one row can mix them.
 */
#include "kernel/image/pixel_rows.h"

#ifdef __SSE2__
#include <emmintrin.h>
#endif

#include <bit>
#include <cstring>

#include "kernel/image/fixed.h"
#include "kernel/image/palette.h"
#include "platform/base/vector_clones.h"

namespace {

static_assert(std::endian::native == std::endian::little, "pixels are moved as whole words");

constexpr DWORD Opaque = 0xFF000000;

DWORD LoadWord(const void* from) {
    DWORD word;
    std::memcpy(&word, from, sizeof word);
    return word;
}
void StoreWord(void* to, DWORD word) { std::memcpy(to, &word, sizeof word); }

// Four pixels at a time: three words become four, and four become three.

QV_VECTOR_CLONES void WidenRow(const BYTE* from, LONG count, QVRGBA* out) {
    LONG i = 0;
    for (; i + 4 <= count; i += 4) {
        // The words hold B0G0R0B1, G1R1B2G2 and R2B3G3R3, lowest byte first. Bits of the next
        // pixel that a shift leaves in the fourth byte vanish under Opaque. Exactly 12 bytes are
        // read for four pixels, so nothing past the row is touched.
        const DWORD a = LoadWord(from + i * 3), b = LoadWord(from + i * 3 + 4), c = LoadWord(from + i * 3 + 8);
        StoreWord(out + i, a | Opaque);
        StoreWord(out + i + 1, a >> 24 | b << 8 | Opaque);
        StoreWord(out + i + 2, b >> 16 | c << 16 | Opaque);
        StoreWord(out + i + 3, c >> 8 | Opaque);
    }
    for (; i < count; ++i) out[i] = {from[i * 3], from[i * 3 + 1], from[i * 3 + 2], 255};
}

QV_VECTOR_CLONES void NarrowRow(const QVRGBA* from, LONG count, BYTE* out) {
    LONG i = 0;
    for (; i + 4 <= count; i += 4) {
        // The fourth bytes of a, b and c must be cleared, or they would spill into the next
        // pixel's blue; that of d is shifted out.
        const DWORD a = LoadWord(from + i) & ~Opaque, b = LoadWord(from + i + 1) & ~Opaque;
        const DWORD c = LoadWord(from + i + 2) & ~Opaque, d = LoadWord(from + i + 3);
        StoreWord(out + i * 3, a | b << 24);
        StoreWord(out + i * 3 + 4, b >> 8 | c << 16);
        StoreWord(out + i * 3 + 8, c >> 16 | d << 8);
    }
    for (; i < count; ++i) {
        out[i * 3] = from[i].blue;
        out[i * 3 + 1] = from[i].green;
        out[i * 3 + 2] = from[i].red;
    }
}

/// Applies `mix` to the four values that each channel has around a position.
template <class Pixel, class Mix>
Pixel MixChannels(const PixelPair& column, const Pixel* upper, const Pixel* lower, Mix mix) {
    using Channel = decltype(Pixel::blue);
    const Pixel &here = upper[column.first], &right = upper[column.second];
    const Pixel &below = lower[column.first], &belowRight = lower[column.second];
    const auto channel = [&](Channel Pixel::*c) {
        return static_cast<Channel>(mix(here.*c, right.*c, below.*c, belowRight.*c));
    };
    return {channel(&Pixel::blue), channel(&Pixel::green), channel(&Pixel::red), channel(&Pixel::alpha)};
}

QVRGBA MixPixel(const PixelPair& column, const QVRGBA* upper, const QVRGBA* lower, LONG fractionY) {
    const BilinearWeights weights(column.fraction, fractionY);
    return MixChannels(column, upper, lower, [&](LONG here, LONG right, LONG below, LONG belowRight) {
        return weights.Mix(here, right, below, belowRight);
    });
}

QVRGBA MixPixelQuickly(const PixelPair& column, const QVRGBA* upper, const QVRGBA* lower, LONG fractionY) {
    const LONG x = column.fraction, restX = FixedFraction - x, restY = FixedFraction - fractionY;
    // Each share keeps three bits more than the result, so less is lost before the four are added.
    // Example: 200 at a weight of 8192 gives 200 * 32 * 8192 >> 16 = 800, and 800 >> 3 = 100.
    const auto share = [](LONG channel, LONG weight) { return channel * 32 * (weight >> 14) >> 16; };
    return MixChannels(column, upper, lower, [&](LONG here, LONG right, LONG below, LONG belowRight) {
        return (share(here, restX * restY) + share(right, x * restY) + share(below, restX * fractionY) +
                share(belowRight, x * fractionY)) >>
               3;
    });
}

#ifdef __SSE2__

// The same for a pixel that has a right neighbour, all channels at once: a product's upper 16 bits are all that is
// needed of it when both factors carry one bit more.

__m128i LoadTwoPixels(const QVRGBA* from) { return _mm_loadl_epi64(reinterpret_cast<const __m128i*>(from)); }

QVRGBA FirstPixel(__m128i pixels) { return std::bit_cast<QVRGBA>(_mm_cvtsi128_si32(pixels)); }

struct VectorMix {
    // Weights are doubled so that the upper 16 bits of a product of two are a 14-bit weight again:
    // (16384 * 2) * (16384 * 2) >> 16 = 16384. The largest, 32768, turns negative as a SHORT, but
    // _mm_mulhi_epu16 reads it as unsigned.
    explicit VectorMix(LONG fractionY)
        : upperWeight(_mm_set1_epi16(static_cast<SHORT>((FixedOne - fractionY) * 2))),
          lowerWeight(_mm_set1_epi16(static_cast<SHORT>(fractionY * 2))) {}

    QVRGBA operator()(const PixelPair& column, const QVRGBA* upper, const QVRGBA* lower) const {
        // Each 32-bit lane holds a channel of both pixels, and so both weights.
        const __m128i weights = _mm_set1_epi32((FixedOne - column.fraction) * 2 | column.fraction << 17);
        const auto mix = [&](const QVRGBA* row, __m128i rowWeight) {
            // Loads the pixel at first and the one right after it, without looking at second, so a
            // pair with a neighbour must have second = first + 1.
            const __m128i pixels = LoadTwoPixels(row + column.first);
            // Interleaves the bytes of the two pixels, so that _mm_madd_epi16 adds both weighted
            // values of a channel within one lane.
            const __m128i pairs = _mm_unpacklo_epi8(pixels, _mm_srli_epi64(pixels, 32));
            return _mm_madd_epi16(_mm_unpacklo_epi8(pairs, _mm_setzero_si128()), _mm_mulhi_epu16(weights, rowWeight));
        };
        // The shift takes the 14-bit scale of the weights out again. Half way in both directions
        // each weight is 4096, and four times 200 * 4096 comes back as 200.
        const __m128i sum = _mm_srli_epi32(_mm_add_epi32(mix(upper, upperWeight), mix(lower, lowerWeight)), 14);
        const __m128i words = _mm_packs_epi32(sum, sum);
        return FirstPixel(_mm_packus_epi16(words, words));
    }

    __m128i upperWeight, lowerWeight;
};

struct QuickVectorMix {
    // The doubled weights fit a signed SHORT here, which the signed _mm_mulhi_epi16 needs.
    explicit QuickVectorMix(LONG fractionY)
        : upperWeight(_mm_set1_epi16(static_cast<SHORT>((FixedFraction - fractionY) * 2))),
          lowerWeight(_mm_set1_epi16(static_cast<SHORT>(fractionY * 2))) {}

    QVRGBA operator()(const PixelPair& column, const QVRGBA* upper, const QVRGBA* lower) const {
        // The lower half weights the pixel, the upper one its neighbour: one share is the other with its bits turned.
        const __m128i turn =
            _mm_set_epi32(0, 0, FixedFraction << 17 | FixedFraction << 1, FixedFraction << 17 | FixedFraction << 1);
        // Taking a fraction from FixedFraction is the same as turning all its bits, so the xor
        // leaves the rest in the four lower words and the neighbour's share in the four upper
        // ones.
        const __m128i weights = _mm_xor_si128(_mm_set1_epi32(column.fraction << 17 | column.fraction << 1), turn);
        const auto mix = [&](const QVRGBA* row, __m128i rowWeight) {
            const __m128i channels = _mm_unpacklo_epi8(LoadTwoPixels(row + column.first), _mm_setzero_si128());
            return _mm_mulhi_epi16(_mm_slli_epi16(channels, 5), _mm_mulhi_epi16(weights, rowWeight));
        };
        const __m128i sum = _mm_add_epi16(mix(upper, upperWeight), mix(lower, lowerWeight));
        const __m128i words = _mm_srli_epi16(_mm_add_epi16(sum, _mm_unpackhi_epi64(sum, sum)), 3);
        return FirstPixel(_mm_packus_epi16(words, words));
    }

    __m128i upperWeight, lowerWeight;
};

#else

// An aggregate, so that the loops can build it with the same braces as the form that has a
// constructor.
struct VectorMix {
    QVRGBA operator()(const PixelPair& column, const QVRGBA* upper, const QVRGBA* lower) const {
        return MixPixel(column, upper, lower, fractionY);
    }
    LONG fractionY;
};

struct QuickVectorMix {
    QVRGBA operator()(const PixelPair& column, const QVRGBA* upper, const QVRGBA* lower) const {
        return MixPixelQuickly(column, upper, lower, fractionY);
    }
    LONG fractionY;
};

#endif

}  // namespace

void ReadPixelRow(QVPIXELTYPE type, const RGBQUAD* palette, const BYTE* from, LONG count, QVRGBA* out) {
    switch (type) {
        case QVPIXEL_RGB24:
            WidenRow(from, count, out);
            break;
        case QVPIXEL_PALETTE8:
            for (LONG i = 0; i < count; ++i) {
                // The index isn't checked, so palette must have an entry for each one in the row.
                const RGBQUAD colour = palette[from[i]];
                out[i] = {colour.rgbBlue, colour.rgbGreen, colour.rgbRed, 255};
            }
            break;
        default:
            // RGB32 and RGBA32 already have the layout of QVRGBA; the fourth byte is copied as it
            // is, for RGB32 too.
            std::memcpy(out, from, count * sizeof *out);
    }
}

void WritePixelRow(QVPIXELTYPE type, const BYTE* inverseMap, const QVRGBA* from, LONG count, BYTE* out) {
    switch (type) {
        case QVPIXEL_RGB24:
            NarrowRow(from, count, out);
            break;
        case QVPIXEL_PALETTE8:
            for (LONG i = 0; i < count; ++i) out[i] = inverseMap[ColourCell(from[i].blue, from[i].green, from[i].red)];
            break;
        default:
            std::memcpy(out, from, count * sizeof *from);
    }
}

void MixPixelRows(const PixelPair* columns, LONG count, const QVRGBA* upper, const QVRGBA* lower, LONG fractionY,
                  QVRGBA* out) {
    const VectorMix mix{fractionY};
    for (LONG i = 0; i < count; ++i) {
        const PixelPair& column = columns[i];
        // In a pair without a neighbour, first may be the last pixel of the row, where loading two
        // would read past its end.
        out[i] = column.HasNeighbour() ? mix(column, upper, lower) : MixPixel(column, upper, lower, fractionY);
    }
}

void MixPixelRowsQuickly(const PixelPair* columns, LONG count, const QVRGBA* upper, const QVRGBA* lower, LONG fractionY,
                         QVRGBA* out) {
    const QuickVectorMix mix{fractionY};
    for (LONG i = 0; i < count; ++i) {
        const PixelPair& column = columns[i];
        out[i] = column.HasNeighbour() ? mix(column, upper, lower) : MixPixelQuickly(column, upper, lower, fractionY);
    }
}

void MixPixelRows(const PixelPair* columns, LONG count, const QVRGBAFLOAT* upper, const QVRGBAFLOAT* lower,
                  LONG fractionY, QVRGBAFLOAT* out) {
    const float y = static_cast<float>(fractionY) / FixedOne;
    for (LONG i = 0; i < count; ++i) {
        const float x = static_cast<float>(columns[i].fraction) / FixedOne;
        // The four weights add up to 1: x = 0.25 and y = 0.5 give 0.375, 0.125, 0.375 and 0.125.
        // Without a neighbour, second is first, so the pixel is mixed with itself and needs no
        // special case.
        const float here = (1 - x) * (1 - y), right = x * (1 - y), below = (1 - x) * y, belowRight = x * y;
        out[i] = MixChannels(columns[i], upper, lower, [&](float a, float b, float c, float d) {
            return here * a + right * b + below * c + belowRight * d;
        });
    }
}
