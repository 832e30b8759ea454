#include "platform/media/ffmpeg/colours.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "platform/base/vector_clones.h"

namespace {

constexpr int FractionBits = 14;
constexpr int Half = 1 << (FractionBits - 1);

/// The shares that red and blue have in brightness, and how far the numbers reach.
struct Scale {
    double red, blue;
    int black, luma, colour;

    constexpr explicit Scale(ColourCode code)
        : red(code.matrix == ColourMatrix::Bt601   ? 0.299
              : code.matrix == ColourMatrix::Bt709 ? 0.2126
                                                   : 0.2627),
          blue(code.matrix == ColourMatrix::Bt601   ? 0.114
               : code.matrix == ColourMatrix::Bt709 ? 0.0722
                                                    : 0.0593),
          black(code.isFullRange ? 0 : 16),
          luma(code.isFullRange ? 255 : 219),
          colour(code.isFullRange ? 255 : 224) {}
};

constexpr int Fixed(double value) { return static_cast<int>(value * (1 << FractionBits) + (value < 0 ? -0.5 : 0.5)); }

/// Fixed-point factors between pixels and planes.
struct Factors {
    int black, luma, redFromV, greenFromU, greenFromV, blueFromU;
    int lumaFromBlue, lumaFromGreen, lumaFromRed;
    // These serve the sum of four pixels.
    int uFromBlue, uFromGreen, uFromRed;
    int vFromBlue, vFromGreen, vFromRed;

    constexpr explicit Factors(ColourCode code) : Factors(Scale(code)) {}

private:
    constexpr explicit Factors(const Scale& s)
        : black(s.black),
          luma(Fixed(255.0 / s.luma)),
          redFromV(Fixed(2 * (1 - s.red) * 255 / s.colour)),
          greenFromU(Fixed(-2 * (1 - s.blue) * s.blue / (1 - s.red - s.blue) * 255 / s.colour)),
          greenFromV(Fixed(-2 * (1 - s.red) * s.red / (1 - s.red - s.blue) * 255 / s.colour)),
          blueFromU(Fixed(2 * (1 - s.blue) * 255 / s.colour)),
          lumaFromBlue(Fixed(s.blue * s.luma / 255)),
          lumaFromGreen(Fixed(s.luma / 255.0) - Fixed(s.blue * s.luma / 255) - Fixed(s.red * s.luma / 255)),
          lumaFromRed(Fixed(s.red * s.luma / 255)),
          uFromBlue(Fixed(0.5 * s.colour / 255)),
          uFromGreen(-Fixed(0.5 * s.colour / 255) + Fixed(s.red / (1 - s.blue) * 0.5 * s.colour / 255)),
          uFromRed(-Fixed(s.red / (1 - s.blue) * 0.5 * s.colour / 255)),
          vFromBlue(-Fixed(s.blue / (1 - s.red) * 0.5 * s.colour / 255)),
          vFromGreen(-Fixed(0.5 * s.colour / 255) + Fixed(s.blue / (1 - s.red) * 0.5 * s.colour / 255)),
          vFromRed(Fixed(0.5 * s.colour / 255)) {}
};

/// From one code to another.
struct CodeChange {
    int luma, base, lumaFromU, lumaFromV, uFromU, uFromV, vFromU, vFromV;

    CodeChange(const Scale& from, const Scale& to) {
        const double green = (1 - to.red - to.blue) / (1 - from.red - from.blue);
        const double blueFromU = 2 * (1 - from.blue), redFromV = 2 * (1 - from.red);
        // What a colour that the old matrix calls grey has in the new one.
        const double yu = blueFromU * (to.blue - green * from.blue), yv = redFromV * (to.red - green * from.red);
        const double lumaScale = static_cast<double>(to.luma) / from.luma;
        const double colourScale = static_cast<double>(to.colour) / from.colour;
        luma = Fixed(lumaScale);
        base = Fixed(to.black - from.black * lumaScale) + Half;
        lumaFromU = Fixed(yu * to.luma / from.colour);
        lumaFromV = Fixed(yv * to.luma / from.colour);
        uFromU = Fixed((blueFromU - yu) / (2 * (1 - to.blue)) * colourScale);
        uFromV = Fixed(-yv / (2 * (1 - to.blue)) * colourScale);
        vFromU = Fixed(-yu / (2 * (1 - to.red)) * colourScale);
        vFromV = Fixed((redFromV - yv) / (2 * (1 - to.red)) * colourScale);
    }
};

const Factors& FactorsOf(ColourCode code) {
    using enum ColourMatrix;
    static constexpr Factors factors[][2] = {{Factors({Bt601, false}), Factors({Bt601, true})},
                                             {Factors({Bt709, false}), Factors({Bt709, true})},
                                             {Factors({Bt2020, false}), Factors({Bt2020, true})}};
    return factors[static_cast<int>(code.matrix)][code.isFullRange];
}

BYTE Clamp(int value) { return static_cast<BYTE>(std::clamp(value, 0, 255)); }

/// What a row of colour samples adds to red, green and blue, for each pixel of its two rows.
QV_VECTOR_CLONES void SpreadColours(const BYTE* __restrict u, const BYTE* __restrict v, int samples, const Factors& f,
                                    int* __restrict red, int* __restrict green, int* __restrict blue) {
    for (int i = 0; i < samples; ++i) {
        const int us = u[i] - 128, vs = v[i] - 128;
        red[2 * i] = red[2 * i + 1] = f.redFromV * vs;
        green[2 * i] = green[2 * i + 1] = f.greenFromU * us + f.greenFromV * vs;
        blue[2 * i] = blue[2 * i + 1] = f.blueFromU * us;
    }
}

QV_VECTOR_CLONES void PackRow3(const BYTE* __restrict y, const int* __restrict red, const int* __restrict green,
                               const int* __restrict blue, int width, const Factors& f, BYTE* __restrict out) {
    for (int x = 0; x < width; ++x) {
        const int level = (y[x] - f.black) * f.luma + Half;
        out[3 * x] = Clamp((level + blue[x]) >> FractionBits);
        out[3 * x + 1] = Clamp((level + green[x]) >> FractionBits);
        out[3 * x + 2] = Clamp((level + red[x]) >> FractionBits);
    }
}

/// Whole words: compilers make little of four bytes.
QV_VECTOR_CLONES void PackRow4(const BYTE* __restrict y, const int* __restrict red, const int* __restrict green,
                               const int* __restrict blue, int width, const Factors& f, BYTE* __restrict out) {
    for (int x = 0; x < width; ++x) {
        const int level = (y[x] - f.black) * f.luma + Half;
        const std::uint32_t pixel = 0xFF000000u | std::uint32_t{Clamp((level + red[x]) >> FractionBits)} << 16 |
                                    std::uint32_t{Clamp((level + green[x]) >> FractionBits)} << 8 |
                                    Clamp((level + blue[x]) >> FractionBits);
        std::memcpy(out + 4 * x, &pixel, sizeof(pixel));
    }
}

template <int PixelBytes>
inline void SplitPixels(const BYTE* __restrict pixels, int width, BYTE* __restrict blue, BYTE* __restrict green,
                        BYTE* __restrict red) {
    for (int x = 0; x < width; ++x) {
        blue[x] = pixels[PixelBytes * x];
        green[x] = pixels[PixelBytes * x + 1];
        red[x] = pixels[PixelBytes * x + 2];
    }
}
QV_VECTOR_CLONES void SplitRow3(const BYTE* pixels, int width, BYTE* blue, BYTE* green, BYTE* red) {
    SplitPixels<3>(pixels, width, blue, green, red);
}
QV_VECTOR_CLONES void SplitRow4(const BYTE* pixels, int width, BYTE* blue, BYTE* green, BYTE* red) {
    SplitPixels<4>(pixels, width, blue, green, red);
}

/// One row of pixels as three rows of one colour each, with one more that repeats the last when the width is odd.
struct SplitRow {
    explicit SplitRow(int width) : blue(width + 1), green(width + 1), red(width + 1) {}
    std::vector<BYTE> blue, green, red;

    void Read(const BYTE* pixels, int width, int pixelBytes) {
        (pixelBytes == 4 ? SplitRow4 : SplitRow3)(pixels, width, blue.data(), green.data(), red.data());
        for (std::vector<BYTE>* row : {&blue, &green, &red}) (*row)[width] = (*row)[width - 1];
    }
};

QV_VECTOR_CLONES void MixLuma(const BYTE* __restrict blue, const BYTE* __restrict green, const BYTE* __restrict red,
                              int width, const Factors& f, BYTE* __restrict y) {
    const int base = (f.black << FractionBits) + Half;
    for (int x = 0; x < width; ++x)
        y[x] = static_cast<BYTE>(
            (blue[x] * f.lumaFromBlue + green[x] * f.lumaFromGreen + red[x] * f.lumaFromRed + base) >> FractionBits);
}

QV_VECTOR_CLONES void AddPairs(const BYTE* __restrict upper, const BYTE* __restrict lower, int samples,
                               int* __restrict sums) {
    for (int i = 0; i < samples; ++i) sums[i] = upper[2 * i] + upper[2 * i + 1] + lower[2 * i] + lower[2 * i + 1];
}

QV_VECTOR_CLONES void MixColours(const int* __restrict blue, const int* __restrict green, const int* __restrict red,
                                 int samples, const Factors& f, BYTE* __restrict u, BYTE* __restrict v) {
    const int base = (128 << (FractionBits + 2)) + (Half << 2);
    for (int i = 0; i < samples; ++i) {
        u[i] =
            Clamp((blue[i] * f.uFromBlue + green[i] * f.uFromGreen + red[i] * f.uFromRed + base) >> (FractionBits + 2));
        v[i] =
            Clamp((blue[i] * f.vFromBlue + green[i] * f.vFromGreen + red[i] * f.vFromRed + base) >> (FractionBits + 2));
    }
}

/// Changes a row of colours, and tells what each adds to the brightness of its pixels.
QV_VECTOR_CLONES void ChangeColours(BYTE* __restrict u, BYTE* __restrict v, int samples, const CodeChange& f,
                                    int* __restrict luma) {
    const int base = (128 << FractionBits) + Half;
    for (int i = 0; i < samples; ++i) {
        const int us = u[i] - 128, vs = v[i] - 128;
        luma[2 * i] = luma[2 * i + 1] = f.lumaFromU * us + f.lumaFromV * vs + f.base;
        u[i] = Clamp((f.uFromU * us + f.uFromV * vs + base) >> FractionBits);
        v[i] = Clamp((f.vFromU * us + f.vFromV * vs + base) >> FractionBits);
    }
}

QV_VECTOR_CLONES void ChangeLuma(BYTE* __restrict y, const int* __restrict added, int width, int factor) {
    for (int x = 0; x < width; ++x) y[x] = Clamp((y[x] * factor + added[x]) >> FractionBits);
}

QV_VECTOR_CLONES void Average(BYTE* __restrict upper, BYTE* __restrict lower, int samples) {
    for (int i = 0; i < samples; ++i) upper[i] = lower[i] = static_cast<BYTE>((upper[i] + lower[i] + 1) / 2);
}

}  // namespace

void ChangeCode(const PlanarPicture& picture, ColourCode from, ColourCode to) {
    if (from == to) return;
    const CodeChange change{Scale(from), Scale(to)};
    const int samples = (picture.width + 1) / 2;
    std::vector<int> luma(samples * 2);
    for (int y = 0; y < picture.height; ++y) {
        if (y % 2 == 0)
            ChangeColours(picture.planes[1] + y / 2 * picture.strides[1],
                          picture.planes[2] + y / 2 * picture.strides[2], samples, change, luma.data());
        ChangeLuma(picture.planes[0] + y * picture.strides[0], luma.data(), picture.width, change.luma);
    }
}

void MixFieldColours(const PlanarPicture& picture) {
    for (int plane = 1; plane < 3; ++plane)
        for (int row = 0; row + 1 < (picture.height + 1) / 2; row += 2) {
            BYTE* const upper = picture.planes[plane] + row * picture.strides[plane];
            Average(upper, upper + picture.strides[plane], (picture.width + 1) / 2);
        }
}

void PlanarToPacked(const PlanarPicture& from, const PackedPicture<BYTE>& to, ColourCode code) {
    const Factors& factors = FactorsOf(code);
    const int samples = (from.width + 1) / 2;
    std::vector<int> red(samples * 2), green(samples * 2), blue(samples * 2);
    for (int y = 0; y < from.height; ++y) {
        const int row = y / from.colourLines;
        if (y % from.colourLines == 0)
            SpreadColours(from.planes[1] + row * from.strides[1], from.planes[2] + row * from.strides[2], samples,
                          factors, red.data(), green.data(), blue.data());
        (to.pixelBytes == 4 ? PackRow4 : PackRow3)(from.planes[0] + y * from.strides[0], red.data(), green.data(),
                                                   blue.data(), from.width, factors, to.rows + y * to.stride);
    }
}

void PackedToPlanar(const PackedPicture<const BYTE>& from, const PlanarPicture& to, ColourCode code) {
    const Factors& factors = FactorsOf(code);
    const int samples = (to.width + 1) / 2;
    SplitRow upper(to.width), lower(to.width);
    std::vector<int> blue(samples), green(samples), red(samples);
    for (int y = 0; y < to.height; y += 2) {
        const int next = std::min(y + 1, to.height - 1);
        upper.Read(from.rows + y * from.stride, to.width, from.pixelBytes);
        lower.Read(from.rows + next * from.stride, to.width, from.pixelBytes);
        MixLuma(upper.blue.data(), upper.green.data(), upper.red.data(), to.width, factors,
                to.planes[0] + y * to.strides[0]);
        MixLuma(lower.blue.data(), lower.green.data(), lower.red.data(), to.width, factors,
                to.planes[0] + next * to.strides[0]);
        AddPairs(upper.blue.data(), lower.blue.data(), samples, blue.data());
        AddPairs(upper.green.data(), lower.green.data(), samples, green.data());
        AddPairs(upper.red.data(), lower.red.data(), samples, red.data());
        MixColours(blue.data(), green.data(), red.data(), samples, factors, to.planes[1] + y / 2 * to.strides[1],
                   to.planes[2] + y / 2 * to.strides[2]);
    }
}

PlanarPicture FieldOf(const PlanarPicture& picture, int field) {
    PlanarPicture result = picture;
    for (int i = 0; i < 3; ++i) {
        result.planes[i] += field * picture.strides[i];
        result.strides[i] *= 2;
    }
    result.height = (picture.height + 1 - field) / 2;
    return result;
}
