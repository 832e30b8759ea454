#include "kernel/image/palette.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <set>

#include "kernel/image/dibcopy.h"
#include "tests/kernel/image/pictures.h"

namespace {

InverseMap MapOf(const std::vector<RGBQUAD>& palette) {
    InverseMap map;
    EXPECT_EQ(MakeInverseMap(MakeDib(QVPIXEL_PALETTE8, 1, 1, palette).get(), &map), S_OK);
    return map;
}

TEST(InverseMap, GivesTheNearestColour) {
    const InverseMap map = MapOf({{0, 0, 0, 0}, {255, 255, 255, 0}});
    for (int cell = 0; cell < 32768; ++cell) {
        const int steps = (cell & 31) + (cell >> 5 & 31) + (cell >> 10);
        ASSERT_EQ(map.get()[cell], steps <= 46 ? 0 : 1) << cell;
    }
}

TEST(InverseMap, TheFirstOfEqualColoursWins) {
    std::vector<RGBQUAD> palette(8, {0, 0, 0, 0});
    palette[3] = palette[7] = {200, 100, 50, 0};
    const InverseMap map = MapOf(palette);
    EXPECT_EQ(map.get()[ColourCell(200, 100, 50)], 3);
    EXPECT_EQ(std::count(map.get(), map.get() + 32768, 7), 0);
}

TEST(InverseMap, Entry255IsAColourLikeAnyOther) {
    std::vector<RGBQUAD> palette(256, {0, 0, 0, 0});
    palette[255] = {255, 255, 255, 0};
    const InverseMap map = MapOf(palette);
    for (int cell = 0; cell < 32768; ++cell) {
        const int steps = (cell & 31) + (cell >> 5 & 31) + (cell >> 10);
        ASSERT_EQ(map.get()[cell], steps <= 46 ? 0 : 255) << cell;
    }
}

std::vector<RGBQUAD> Quantize(const UniqueDib& picture, std::size_t colours) {
    const UniqueDib to = MakeDib(QVPIXEL_PALETTE8, 1, 1, std::vector<RGBQUAD>(colours, {1, 2, 3, 4}));
    EXPECT_EQ(QvDibQuantizePalette(to.get(), picture.get(), nullptr, nullptr, 0, 3), S_OK);
    const RGBQUAD* palette = ColoursOfDib(to.get());
    return {palette, palette + colours};
}

bool IsUntouched(const RGBQUAD& colour) { return colour.rgbReserved == 4; }

TEST(QuantizePalette, ChoosesTheColoursThatOccur) {
    const UniqueDib white = MakeDib(QVPIXEL_RGB24, 4, 4);
    std::fill_n(PixelsOf(white), white->biSizeImage, BYTE{255});
    const std::vector<RGBQUAD> one = Quantize(white, 16);
    EXPECT_EQ(one[0].rgbBlue, 248);
    EXPECT_TRUE(IsUntouched(one[1]));

    const UniqueDib five = MakeDib(QVPIXEL_RGB24, 5, 1);
    for (int i = 0; i < 15; ++i) PixelsOf(five)[i] = static_cast<BYTE>(i / 3 * 48 + i % 3 * 8);
    const std::vector<RGBQUAD> several = Quantize(five, 16);
    EXPECT_EQ(std::count_if(several.begin(), several.end(), IsUntouched), 11);
    EXPECT_EQ(several[4].rgbBlue, 192);
    EXPECT_EQ(several[4].rgbGreen, 200);
    EXPECT_EQ(several[4].rgbRed, 208);
}

TEST(QuantizePalette, EndsWhenNoShapeFits) {
    const UniqueDib gradient = MakeDib(QVPIXEL_RGB24, 32, 1);  // from red to green: no box holds two of these
    for (int i = 0; i < 32; ++i) PixelsOf(gradient)[i * 3 + 1] = i * 8, PixelsOf(gradient)[i * 3 + 2] = 248 - i * 8;
    const std::vector<RGBQUAD> palette = Quantize(gradient, 2);
    EXPECT_FALSE(IsUntouched(palette[1]));
}

TEST(QuantizePalette, RefusesWhatItCantServe) {
    const UniqueDib picture = MakeDib(QVPIXEL_RGB24, 4, 4), palettised = MakeDib(QVPIXEL_PALETTE8, 1, 1);
    const RECT nothing{9, 9, 12, 12};
    EXPECT_EQ(QvDibQuantizePalette(palettised.get(), picture.get(), nullptr, &nothing, 0, 3), S_OK);
    EXPECT_EQ(QvDibQuantizePalette(picture.get(), picture.get(), nullptr, nullptr, 0, 3), E_NOTIMPL);
    palettised->biClrUsed = 0;
    EXPECT_EQ(QvDibQuantizePalette(palettised.get(), picture.get(), nullptr, nullptr, 0, 3), E_INVALIDARG);
}

}  // namespace
