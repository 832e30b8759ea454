#include "kernel/image/colorspace.h"

#include <algorithm>
#include <cmath>

namespace {

// ---- Hue, saturation and luminance

QVHSL ToHsl(double blue, double green, double red, double alpha) {
    const double high = std::max({red, green, blue}), low = std::min({red, green, blue});
    const double luminance = (high + low) / 2, delta = high - low;
    if (luminance <= 0 || delta == 0) return {0, 0, luminance, alpha};

    const double saturation = delta / (luminance <= 0.5 ? high + low : 2 - high - low);
    const double r = (high - red) / delta, g = (high - green) / delta, b = (high - blue) / delta;
    double hue;
    if (red == high)
        hue = green == low ? 5 + b : 1 - g;
    else if (green == high)
        hue = blue == low ? 1 + r : 3 - b;
    else
        hue = red == low ? 3 + g : 5 - r;
    return {hue / 6, saturation, luminance, alpha};
}

struct Colour {
    double blue, green, red;
};

/// False for a hue beyond the circle.
bool FromHsl(const QVHSL& hsl, Colour* colour) {
    const double l = hsl.luminance, s = hsl.saturation;
    const double v = l <= 0.5 ? l * (1 + s) : l + s - l * s;
    if (v <= 0) {
        *colour = {};
        return true;
    }
    const double m = 2 * l - v, range = v - m, position = hsl.hue * 6;
    const auto sextant = static_cast<int>(std::clamp(position, -10.0, 10.0));
    const double rising = m + range * (position - sextant), falling = v - range * (position - sextant);
    switch (sextant) {
        case 0:
        case 6:
            *colour = {.blue = m, .green = rising, .red = v};
            return true;
        case 1:
            *colour = {.blue = m, .green = v, .red = falling};
            return true;
        case 2:
            *colour = {.blue = rising, .green = v, .red = m};
            return true;
        case 3:
            *colour = {.blue = v, .green = falling, .red = m};
            return true;
        case 4:
            *colour = {.blue = v, .green = m, .red = rising};
            return true;
        case 5:
            *colour = {.blue = falling, .green = m, .red = v};
            return true;
        default:
            return false;
    }
}

// ---- The composite video signal

using Matrix = float[3][3];

/// Luma and two chroma components from gamma-corrected blue, green and red, and back.
struct Signal {
    Matrix encode, decode;
};

constexpr Signal Yuv = {
    {{0.114f, 0.587f, 0.299f}, {0.436798f, -0.289391f, -0.147407f}, {-0.099978f, -0.514799f, 0.614777f}},
    {{1.0f, 2.028398f, 0.0f}, {1.0f, -0.393931f, -0.580809f}, {1.0f, 0.0f, 1.140251f}},
};
constexpr Signal Yiq = {
    {{0.114f, 0.587f, 0.299f}, {-0.321746f, -0.274133f, 0.595879f}, {0.311878f, -0.523083f, 0.211205f}},
    {{1.0f, -1.104744f, 1.701157f}, {1.0f, -0.272558f, -0.646709f}, {1.0f, 0.956295f, 0.621025f}},
};

/// What a television system lets through: `peak` is the signal's limit, `scale` and `offset` place it.
struct System {
    const Signal& signal;
    float limit;
    float scale, offset;
};
constexpr System NtscYiq = {Yiq, 1.2162163f, 0.925f, 0.075f};
constexpr System NtscYuv = {Yuv, 1.2162163f, 0.925f, 0.075f};
constexpr System PalYuv = {Yuv, 1.2f, 1.0f, 0.0f};
constexpr float SafePeak = 1.15f;

struct Components {
    double first, second, third;
};

Components Apply(const Matrix& matrix, const Components& value) {
    const auto row = [&](int i) {
        return matrix[i][0] * value.first + matrix[i][1] * value.second + matrix[i][2] * value.third;
    };
    return {row(0), row(1), row(2)};
}

double ToSignal(double value) { return value >= 0.018f ? 1.099 * std::pow(value, 0.45) - 0.099 : 4.5f * value; }

float FromSignal(double value) {
    const double linear = value >= 0.081f ? std::pow((value + 0.099) * (1 / 1.099), 1 / 0.45) : value * 0.22222222f;
    return linear > 0 ? static_cast<float>(std::min(linear, 1.0)) : 0.0f;
}

Components Encode(const QVDIBPIXEL& colour, const System& system) {
    return Apply(system.signal.encode, {ToSignal(colour.blue), ToSignal(colour.green), ToSignal(colour.red)});
}

bool IsHot(const Components& signal, const System& system) {
    const double room = system.limit - signal.first;
    return signal.second * signal.second + signal.third * signal.third > room * room;
}

/// Takes chroma away until the signal's peak is safe; luma stays.
BOOL Cool(QVDIBPIXEL* colour, const System& system) {
    Components signal = Encode(*colour, system);
    if (!IsHot(signal, system)) return FALSE;
    const double chroma = std::hypot(signal.second, signal.third) * system.scale;
    const double room = SafePeak - (system.scale * signal.first + system.offset);
    const double share = std::min(room / chroma, 1.0);
    signal.second *= share;
    signal.third *= share;
    const Components safe = Apply(system.signal.decode, signal);
    colour->blue = FromSignal(safe.first);
    colour->green = FromSignal(safe.second);
    colour->red = FromSignal(safe.third);
    return TRUE;
}

}  // namespace

void QVRGBA_To_QVHSL(QVHSL* out, const QVRGBA* colour) {
    *out = ToHsl(colour->blue / 255.0, colour->green / 255.0, colour->red / 255.0, colour->alpha / 255.0);
}

void QVDIBPIXEL_To_QVHSL(QVHSL* out, const QVDIBPIXEL* colour) {
    *out = ToHsl(colour->blue, colour->green, colour->red, colour->alpha);
}

void QVRGBAFLOAT_To_QVHSL(QVHSL* out, const QVRGBAFLOAT* colour) { QVDIBPIXEL_To_QVHSL(out, colour); }

void QVHSL_To_QVRGBA(QVRGBA* out, const QVHSL* hsl) {
    const auto toByte = [](double value) { return static_cast<BYTE>(static_cast<int>(value * 255)); };
    out->alpha = toByte(std::clamp(hsl->alpha, 0.0, 1.0));
    Colour colour;
    if (!FromHsl(*hsl, &colour)) return;
    out->blue = toByte(colour.blue);
    out->green = toByte(colour.green);
    out->red = toByte(colour.red);
}

void QVHSL_To_QVDIBPIXEL(QVDIBPIXEL* out, const QVHSL* hsl) {
    out->alpha = static_cast<float>(hsl->alpha);
    Colour colour;
    if (!FromHsl(*hsl, &colour)) return;
    out->blue = static_cast<float>(colour.blue);
    out->green = static_cast<float>(colour.green);
    out->red = static_cast<float>(colour.red);
}

void QVHSL_To_QVRGBAFLOAT(QVRGBAFLOAT* out, const QVHSL* hsl) { QVHSL_To_QVDIBPIXEL(out, hsl); }

BOOL HotCheckNTSCYIQ(const QVDIBPIXEL* colour) { return IsHot(Encode(*colour, NtscYiq), NtscYiq); }
BOOL HotCheckNTSCYUV(const QVDIBPIXEL* colour) { return IsHot(Encode(*colour, NtscYuv), NtscYuv); }
BOOL HotCheckPALYUV(const QVDIBPIXEL* colour) { return IsHot(Encode(*colour, PalYuv), PalYuv); }
BOOL HotCheckNTSCYIQReturn(QVDIBPIXEL* colour) { return Cool(colour, NtscYiq); }
BOOL HotCheckNTSCYUVReturn(QVDIBPIXEL* colour) { return Cool(colour, NtscYuv); }
BOOL HotCheckPALYUVReturn(QVDIBPIXEL* colour) { return Cool(colour, PalYuv); }
