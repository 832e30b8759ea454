#include "platform/media/colours.h"

#include <algorithm>
#include <vector>

#include "platform/base/vector_clones.h"

namespace {

constexpr int FractionBits = 14;
constexpr int Half = 1 << (FractionBits - 1);

/// Fixed-point factors between full-range pixels and planes with head room (brightness 16 to 235, colours 16 to 240).
struct Factors {
    int luma, redFromV, greenFromU, greenFromV, blueFromU;
    int lumaFromBlue, lumaFromGreen, lumaFromRed;
    // These serve the sum of four pixels.
    int uFromBlue, uFromGreen, uFromRed;
    int vFromBlue, vFromGreen, vFromRed;

    constexpr Factors(double red, double blue)
        : luma(Fixed(255.0 / 219)),
          redFromV(Fixed(2 * (1 - red) * 255 / 224)),
          greenFromU(Fixed(-2 * (1 - blue) * blue / (1 - red - blue) * 255 / 224)),
          greenFromV(Fixed(-2 * (1 - red) * red / (1 - red - blue) * 255 / 224)),
          blueFromU(Fixed(2 * (1 - blue) * 255 / 224)),
          lumaFromBlue(Fixed(blue * 219 / 255)),
          lumaFromGreen(Fixed(219.0 / 255) - Fixed(blue * 219 / 255) - Fixed(red * 219 / 255)),
          lumaFromRed(Fixed(red * 219 / 255)),
          uFromBlue(Fixed(0.5 * 224 / 255)),
          uFromGreen(-Fixed(0.5 * 224 / 255) + Fixed(red / (1 - blue) * 0.5 * 224 / 255)),
          uFromRed(-Fixed(red / (1 - blue) * 0.5 * 224 / 255)),
          vFromBlue(-Fixed(blue / (1 - red) * 0.5 * 224 / 255)),
          vFromGreen(-Fixed(0.5 * 224 / 255) + Fixed(blue / (1 - red) * 0.5 * 224 / 255)),
          vFromRed(Fixed(0.5 * 224 / 255)) {}

    static constexpr int Fixed(double value) {
        return static_cast<int>(value * (1 << FractionBits) + (value < 0 ? -0.5 : 0.5));
    }
};

constexpr Factors Bt601(0.299, 0.114);
constexpr Factors Bt709(0.2126, 0.0722);

const Factors& FactorsOf(ColourMatrix matrix) { return matrix == ColourMatrix::Bt709 ? Bt709 : Bt601; }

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

QV_VECTOR_CLONES void PackRow(const BYTE* __restrict y, const int* __restrict red, const int* __restrict green,
                              const int* __restrict blue, int width, int luma, BYTE* __restrict out) {
    for (int x = 0; x < width; ++x) {
        const int level = (y[x] - 16) * luma + Half;
        out[3 * x] = Clamp((level + blue[x]) >> FractionBits);
        out[3 * x + 1] = Clamp((level + green[x]) >> FractionBits);
        out[3 * x + 2] = Clamp((level + red[x]) >> FractionBits);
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
    const int base = (16 << FractionBits) + Half;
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
        u[i] = static_cast<BYTE>((blue[i] * f.uFromBlue + green[i] * f.uFromGreen + red[i] * f.uFromRed + base) >>
                                 (FractionBits + 2));
        v[i] = static_cast<BYTE>((blue[i] * f.vFromBlue + green[i] * f.vFromGreen + red[i] * f.vFromRed + base) >>
                                 (FractionBits + 2));
    }
}

}  // namespace

void PlanarToPacked(const PlanarPicture& from, const PackedPicture<BYTE>& to, ColourMatrix matrix) {
    const Factors& factors = FactorsOf(matrix);
    const int samples = (from.width + 1) / 2;
    std::vector<int> red(samples * 2), green(samples * 2), blue(samples * 2);
    for (int y = 0; y < from.height; ++y) {
        if (y % 2 == 0)
            SpreadColours(from.planes[1] + y / 2 * from.strides[1], from.planes[2] + y / 2 * from.strides[2], samples,
                          factors, red.data(), green.data(), blue.data());
        PackRow(from.planes[0] + y * from.strides[0], red.data(), green.data(), blue.data(), from.width, factors.luma,
                to.rows + y * to.stride);
    }
}

void PackedToPlanar(const PackedPicture<const BYTE>& from, const PlanarPicture& to, ColourMatrix matrix) {
    const Factors& factors = FactorsOf(matrix);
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
