#include "kernel/image/dibops.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "kernel/image/xchg_select.h"
#include "tests/kernel/image/pictures.h"

namespace {

DibRows Rows(const UniqueDib& dib) { return RowsOfDib(dib.get(), static_cast<void*>(nullptr), 0); }

/// Rows from the top, every byte of a row alike.
UniqueDib Striped(QVPIXELTYPE type, LONG width, const std::vector<BYTE>& values) {
    UniqueDib dib = MakeDib(type, width, static_cast<LONG>(values.size()));
    for (std::size_t y = 0; y < values.size(); ++y)
        std::fill_n(Rows(dib)[static_cast<LONG>(y)], PaddedRowSize(dib.get()), values[y]);
    return dib;
}

std::vector<BYTE> FirstBytes(const UniqueDib& dib) {
    std::vector<BYTE> bytes;
    for (LONG y = 0; y < dib->biHeight; ++y) bytes.push_back(*Rows(dib)[y]);
    return bytes;
}

TEST(DibSet, FillsTheRectangleInEveryType) {
    const RECT area{1, 1, 8, 3};
    for (QVPIXELTYPE type = QVPIXEL_FIRST; type <= QVPIXEL_LAST; ++type) {
        const std::vector<RGBQUAD> palette{{0, 0, 0, 0}, {255, 255, 255, 0}};
        const UniqueDib dib = MakeDib(type, 11, 4, HasPalette(type) ? palette : std::vector<RGBQUAD>{});
        ASSERT_EQ(QvDibSet(dib.get(), nullptr, &area, 0, 1, 1, 1, 1, 3), S_OK);
        for (LONG y = 0; y < 4; ++y) {
            for (LONG x = 0; x < 11; ++x) {
                QVRGBA16 pixel;
                ASSERT_EQ(QvDibGetPixel(dib.get(), nullptr, 0, x, y, &pixel), S_OK);
                const bool inside = x >= 1 && x < 8 && y >= 1 && y < 3;
                EXPECT_EQ(pixel.green > 60000, inside) << type << " at " << x << ", " << y;
            }
        }
    }
}

TEST(DibSet, CutsFractionsAndWrapsWhatIsTooBright) {
    const UniqueDib dib = MakeDib(QVPIXEL_RGB32, 1, 1);
    QvDibSet(dib.get(), nullptr, nullptr, 0, 1.5f, 0.5f, 0.0f, 1.0f, 0);
    EXPECT_EQ(BytesOf(dib), (std::vector<BYTE>{0, 127, 126, 255}));
    const UniqueDib noColours = MakeDib(QVPIXEL_PALETTE8, 1, 1);
    noColours->biClrUsed = 0;
    EXPECT_EQ(QvDibSet(noColours.get(), nullptr, nullptr, 0, 0, 0, 0, 0, 0), E_INVALIDARG);
}

TEST(DibPixel, IsSetAndReadFromTheTopLeft) {
    for (const QVPIXELTYPE type : {QVPIXEL_GREY1, QVPIXEL_RGB565, QVPIXEL_RGB24, QVPIXEL_RGBA64}) {
        const UniqueDib dib = MakeDib(type, 9, 2);
        const QVRGBA16 white{65535, 65535, 65535, 65535};
        ASSERT_EQ(QvDibSetPixel(dib.get(), nullptr, 0, 8, 0, &white), S_OK);
        QVRGBA16 read;
        QvDibGetPixel(dib.get(), nullptr, 0, 8, 0, &read);
        EXPECT_GT(read.red, 60000);
        QvDibGetPixel(dib.get(), nullptr, 0, 8, 1, &read);
        EXPECT_EQ(read.red, 0);
        EXPECT_EQ(QvDibGetPixel(dib.get(), nullptr, 0, 9, 0, &read), E_NOTIMPL);
        EXPECT_EQ(QvDibSetPixel(dib.get(), nullptr, 0, 0, -1, &white), E_INVALIDARG);
    }
    const UniqueDib palettised = MakeDib(QVPIXEL_PALETTE8, 1, 1);
    const QVRGBA16 black{};
    EXPECT_EQ(QvDibSetPixel(palettised.get(), nullptr, 0, 0, 0, &black), E_NOTIMPL);
}

TEST(DibFlip, TurnsRowsAround) {
    const UniqueDib dib = Striped(QVPIXEL_RGB24, 3, {1, 2, 3});
    EXPECT_EQ(QvDibFlip(dib.get(), nullptr, nullptr, 0, 0, FALSE), S_OK);
    EXPECT_EQ(FirstBytes(dib), (std::vector<BYTE>{1, 2, 3}));
    EXPECT_EQ(QvDibFlip(dib.get(), nullptr, nullptr, 0, 0, TRUE), S_OK);
    EXPECT_EQ(FirstBytes(dib), (std::vector<BYTE>{3, 2, 1}));
    EXPECT_EQ(QvDibFlip(MakeDib(QVPIXEL_GREY8, 1, 1).get(), nullptr, nullptr, 0, 0, TRUE), E_NOTIMPL);

    std::vector<BYTE> unpadded{1, 1, 1, 2, 2, 2, 3, 3, 3, 4};  // and a stranger's byte
    QvDibFlip(MakeDib(QVPIXEL_RGB24, 1, 3).get(), unpadded.data(), nullptr, 3, 0, TRUE);
    EXPECT_EQ(unpadded, (std::vector<BYTE>{3, 3, 3, 2, 2, 2, 1, 1, 1, 4}));
}

TEST(DibSwapRB, ExchangesRedAndBlue) {
    const UniqueDib dib = MakeDib(QVPIXEL_RGB24, 1, 1);
    PixelsOf(dib)[0] = 1, PixelsOf(dib)[2] = 3;
    EXPECT_EQ(QvDibSwapRB(dib.get(), nullptr, nullptr, 0), S_OK);
    EXPECT_EQ(BytesOf(dib), (std::vector<BYTE>{3, 0, 1, 0}));
    EXPECT_EQ(QvDibSwapRB(MakeDib(QVPIXEL_RGB565, 1, 1).get(), nullptr, nullptr, 0), E_NOTIMPL);
}

TEST(DibFade, FadesByWhatTheRectangleCovers) {
    const QVDIBPIXEL black{};
    const RECT halfway{0x2000, 0, 0xA000, 0x4000};
    const UniqueDib bytes = Striped(QVPIXEL_RGB32, 4, {255});
    QvDibFadeToColor(bytes.get(), nullptr, &halfway, 0, &black, 1.0f, 0, QVDIB_FIXEDPOINT);
    const BYTE* row = Rows(bytes)[0];
    EXPECT_EQ((std::vector<BYTE>{row[0], row[4], row[8], row[12]}), (std::vector<BYTE>{129, 1, 129, 255}));

    const UniqueDib floats = MakeDib(QVPIXEL_RGBAFLOAT, 4, 1);
    auto* pixels = reinterpret_cast<QVDIBPIXEL*>(PixelsOf(floats));
    std::fill_n(pixels, 4, QVDIBPIXEL{1, 1, 1, 1});
    QvDibFadeToColor(floats.get(), nullptr, &halfway, 0, &black, 1.0f, 0, QVDIB_FIXEDPOINT);
    EXPECT_FLOAT_EQ(pixels[0].red, 0.5f);
    EXPECT_FLOAT_EQ(pixels[1].red, 0.0f);
    EXPECT_FLOAT_EQ(pixels[3].red, 1.0f);
}

TEST(Interlace, FillsTheOtherFieldWithMeans) {
    const struct {
        LONG field;
        std::vector<BYTE> rows;
    } cases[] = {{1, {10, 20, 30, 35}}, {0, {15, 20, 30, 40}}};
    const UniqueDib from = Striped(QVPIXEL_RGB32, 7, {10, 20, 30, 40});
    for (const auto& c : cases) {
        const UniqueDib to = MakeDib(QVPIXEL_RGB32, 7, 4);
        EXPECT_EQ(QvDibCopyInterlace(to.get(), nullptr, nullptr, 0, from.get(), nullptr, nullptr, 0, c.field, 0), S_OK);
        EXPECT_EQ(FirstBytes(to), c.rows);
    }
    const RECT outside{0, 0, 7, 5}, smaller{0, 0, 7, 3};
    EXPECT_EQ(QvDibCopyInterlace(from.get(), nullptr, &outside, 0, from.get(), nullptr, &outside, 0, 1, 0),
              E_INVALIDARG);
    EXPECT_EQ(QvDibCopyInterlace(from.get(), nullptr, &smaller, 0, from.get(), nullptr, nullptr, 0, 1, 0), E_NOTIMPL);
}

TEST(Interlace, MergesTwoFieldsIntoOneFrame) {
    for (const LONG height : {4, 5}) {
        const UniqueDib even = Striped(QVPIXEL_GREY1, 9, std::vector<BYTE>(height, 0xAA));
        const UniqueDib odd = Striped(QVPIXEL_GREY1, 9, std::vector<BYTE>(height, 0x55)), to = MakeDib(17, 9, height);
        EXPECT_EQ(QvDibMergeFields(to.get(), nullptr, 0, even.get(), nullptr, 0, 1, 0), S_OK);
        EXPECT_EQ(QvDibMergeFields(to.get(), nullptr, 0, odd.get(), nullptr, 0, 0, 0), S_OK);
        for (LONG y = 0; y < height; ++y) EXPECT_EQ(Rows(to)[y][1], y % 2 ? 0x55 : 0xAA) << y << " of " << height;
    }
    EXPECT_EQ(QvDibMergeFields(MakeDib(27, 1, 1).get(), nullptr, 0, MakeDib(28, 1, 1).get(), nullptr, 0, 0, 0),
              E_NOTIMPL);
}

}  // namespace
