#include "kernel/image/pixel_rows.h"

#include <cstring>

#include "kernel/image/fixed.h"
#include "kernel/image/palette.h"

void ReadPixelRow(QVPIXELTYPE type, const RGBQUAD* palette, const BYTE* from, LONG count, QVRGBA* out) {
    switch (type) {
        case QVPIXEL_RGB24:
            for (LONG i = 0; i < count; ++i) out[i] = {from[i * 3], from[i * 3 + 1], from[i * 3 + 2], 255};
            break;
        case QVPIXEL_PALETTE8:
            for (LONG i = 0; i < count; ++i) {
                const RGBQUAD colour = palette[from[i]];
                out[i] = {colour.rgbBlue, colour.rgbGreen, colour.rgbRed, 255};
            }
            break;
        default:
            std::memcpy(out, from, count * sizeof *out);
    }
}

void WritePixelRow(QVPIXELTYPE type, const BYTE* inverseMap, const QVRGBA* from, LONG count, BYTE* out) {
    switch (type) {
        case QVPIXEL_RGB24:
            for (LONG i = 0; i < count; ++i) {
                out[i * 3] = from[i].blue;
                out[i * 3 + 1] = from[i].green;
                out[i * 3 + 2] = from[i].red;
            }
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
    for (LONG i = 0; i < count; ++i) {
        const LONG first = columns[i].first, second = columns[i].second;
        const BilinearWeights weights(columns[i].fraction, fractionY);
        const auto mix = [&](BYTE QVRGBA::*channel) {
            return static_cast<BYTE>(weights.Mix(upper[first].*channel, upper[second].*channel, lower[first].*channel,
                                                 lower[second].*channel));
        };
        out[i] = {mix(&QVRGBA::blue), mix(&QVRGBA::green), mix(&QVRGBA::red), mix(&QVRGBA::alpha)};
    }
}

void MixPixelRowsQuickly(const PixelPair* columns, LONG count, const QVRGBA* upper, const QVRGBA* lower, LONG fractionY,
                         QVRGBA* out) {
    const LONG restY = FixedFraction - fractionY;
    for (LONG i = 0; i < count; ++i) {
        const LONG first = columns[i].first, second = columns[i].second, x = columns[i].fraction;
        const LONG restX = FixedFraction - x;
        const LONG here = restX * restY >> 14, right = x * restY >> 14;
        const LONG below = restX * fractionY >> 14, belowRight = x * fractionY >> 14;
        const auto mix = [&](BYTE QVRGBA::*channel) {
            const LONG sum = (upper[first].*channel * 32 * here >> 16) + (upper[second].*channel * 32 * right >> 16) +
                             (lower[first].*channel * 32 * below >> 16) +
                             (lower[second].*channel * 32 * belowRight >> 16);
            return static_cast<BYTE>(sum >> 3);
        };
        out[i] = {mix(&QVRGBA::blue), mix(&QVRGBA::green), mix(&QVRGBA::red), mix(&QVRGBA::alpha)};
    }
}

void MixPixelRows(const PixelPair* columns, LONG count, const QVRGBAFLOAT* upper, const QVRGBAFLOAT* lower,
                  LONG fractionY, QVRGBAFLOAT* out) {
    const float y = static_cast<float>(fractionY) / FixedOne;
    for (LONG i = 0; i < count; ++i) {
        const LONG first = columns[i].first, second = columns[i].second;
        const float x = static_cast<float>(columns[i].fraction) / FixedOne;
        const float here = (1 - x) * (1 - y), right = x * (1 - y), below = (1 - x) * y, belowRight = x * y;
        const auto mix = [&](float QVRGBAFLOAT::*channel) {
            return here * upper[first].*channel + right * upper[second].*channel + below * lower[first].*channel +
                   belowRight * lower[second].*channel;
        };
        out[i] = {mix(&QVRGBAFLOAT::blue), mix(&QVRGBAFLOAT::green), mix(&QVRGBAFLOAT::red), mix(&QVRGBAFLOAT::alpha)};
    }
}
