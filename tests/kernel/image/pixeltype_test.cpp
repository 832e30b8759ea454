#include "kernel/image/pixeltype.h"

#include <gtest/gtest.h>

#include <string>

#include "tests/kernel/image/pictures.h"

namespace {

struct HeaderWithMasks {
    BITMAPINFOHEADER header{.biSize = sizeof(BITMAPINFOHEADER), .biWidth = 1, .biHeight = 1, .biPlanes = 1};
    DWORD masks[3] = {};
};

TEST(PixelType, ComesFromCompressionBitsAndMasks) {
    constexpr DWORD MotionJpeg = FourCC("MJPG");
    const struct {
        DWORD compression;
        WORD bits;
        DWORD red, green, blue;
        QVPIXELTYPE type;
        BOOL isCompressed;
    } cases[] = {
        {BI_RGB, 1, 0, 0, 0, 16, FALSE},
        {BI_RGB, 4, 0, 0, 0, 23, FALSE},
        {BI_RGB, 24, 0, 0, 0, 27, FALSE},
        {BI_RGB, 2, 0, 0, 0, 0, TRUE},
        {BI_BITFIELDS, 16, 0x7C00, 0x03E0, 0x001F, 25, FALSE},
        {BI_BITFIELDS, 16, 0xF800, 0x07E0, 0x001F, 26, FALSE},
        {BI_BITFIELDS, 16, 0xF800, 0x07E0, 0x003F, 0, TRUE},
        {BI_BITFIELDS, 32, 0xFF, 0xFF000000, 0xFF00, 28, FALSE},
        {BI_BITFIELDS, 24, 0xFF, 0xFF00, 0xFF0000, 0, TRUE},
        {BI_QVRGBA, 32, 0, 0, 0, 29, FALSE},
        {BI_QVRGBA, 24, 0, 0, 0, 0, TRUE},
        {BI_QVGREY, 16, 0, 0, 0, 21, FALSE},
        {BI_QVGREY, 24, 0, 0, 0, 0, TRUE},
        {MotionJpeg, 24, 0, 0, 0, 27, TRUE},
    };
    for (const auto& c : cases) {
        HeaderWithMasks info;
        info.header.biCompression = c.compression;
        info.header.biBitCount = c.bits;
        info.masks[0] = c.red, info.masks[1] = c.green, info.masks[2] = c.blue;
        EXPECT_EQ(QvGetPixelType(&info.header), c.type) << std::hex << c.compression << " " << std::dec << c.bits;
        EXPECT_EQ(QvVideo_IsCompressed(&info.header), c.isCompressed);
    }
}

TEST(PixelType, EveryTypeSurvivesItsOwnHeader) {
    for (QVPIXELTYPE type = QVPIXEL_FIRST; type <= QVPIXEL_LAST; ++type) {
        const UniqueDib dib = MakeDib(type, 3, 2);
        ASSERT_TRUE(dib) << type;
        EXPECT_EQ(QvGetPixelType(dib.get()), type);
        EXPECT_EQ(dib->biSizeImage, static_cast<DWORD>((3 * BitsPerPixel(type) + 31) / 32 * 8));
    }
}

TEST(PixelType, MasksAndAttributes) {
    EXPECT_EQ(QvCreateBitMask(20, 10), 0x3FF00000u);
    EXPECT_EQ(QvCreateBitMask(0, 32), 0xFFFFFFFFu);
    EXPECT_EQ(QvCreateBitMask(4, -1), 0u);
    EXPECT_EQ(QvCountBits(0), 0);

    DWORD compression, masks[3];
    QVBITATTRIBS attributes;
    EXPECT_EQ(QvPixelTypeToBitAttribs(QVPIXEL_RGB10, &compression, &attributes, sizeof attributes, masks), 32);
    EXPECT_EQ(masks[0], 0x3FF00000u);
    EXPECT_EQ(masks[1], 0x000FFC00u);
    EXPECT_EQ(masks[2], 0x000003FFu);
    EXPECT_EQ(attributes.size, 64);
    EXPECT_EQ(QvPixelTypeToBitAttribs(QVPIXEL_RGB10, nullptr, &attributes, 63, nullptr), 0);
    EXPECT_EQ(QvPixelTypeToBitAttribs(33, nullptr, nullptr, 0, nullptr), 0);
}

TEST(PixelType, TextsRespectTheirBuffer) {
    char text[16] = "untouched";
    QvVideo_GetFormatText(BI_QVGREY, text, 0);
    EXPECT_STREQ(text, "untouched");
    QvVideo_GetFormatText(FourCC("MJPG"), text, 4);
    EXPECT_STREQ(text, "MJP");
    QvVideo_GetFormatText(BI_BITFIELDS, text, sizeof text);
    EXPECT_STREQ(text, "RGB (bitfields)");
    QvVideo_GetFormatText(FourCC("MJPG"), nullptr, 4);

    const UniqueDib dib = MakeDib(QVPIXEL_RGB24, 720, 576);
    QvVideo_GetAttribsTextEx(dib.get(), 0, text, sizeof text, 0);
    EXPECT_STREQ(text, "720x576x24");
}

TEST(DibAlloc, LeavesRoomForColoursOrMasks) {
    const UniqueDib palettised = MakeDib(QVPIXEL_PALETTE8, 3, 2);
    EXPECT_EQ(palettised->biClrUsed, 255u);
    EXPECT_EQ(PixelsOf(palettised), reinterpret_cast<BYTE*>(palettised.get()) + 1060);
    const UniqueDib masked = MakeDib(QVPIXEL_RGB565, 3, 2);
    EXPECT_EQ(masked->biClrUsed, 0u);
    EXPECT_EQ(PixelsOf(masked), reinterpret_cast<BYTE*>(masked.get()) + 52);
}

TEST(DibAlloc, RefusesWhatCantBe) {
    const std::vector<RGBQUAD> palette(257);
    const struct {
        QVPIXELTYPE type;
        LONG width, height, colours;
        HRESULT result;
    } cases[] = {
        {33, 1, 1, 0, E_INVALIDARG},
        {QVPIXEL_RGB24, -1, 1, 0, E_INVALIDARG},
        {QVPIXEL_RGB24, 1, -1, 0, E_INVALIDARG},
        {QVPIXEL_PALETTE8, 1, 1, 257, E_INVALIDARG},
        {QVPIXEL_RGB32, 0x10001, 0x10001, 0, E_OUTOFMEMORY},  // would wrap to a small size
        {QVPIXEL_RGBAFLOAT, 0x7FFFFFFF, 0x7FFFFFFF, 0, E_OUTOFMEMORY},
        {QVPIXEL_RGB32, 0, 0, 0, S_OK},
    };
    for (const auto& c : cases) {
        BITMAPINFOHEADER* dib;
        EXPECT_EQ(QvDibAlloc(&dib, c.type, c.width, c.height, palette.data(), c.colours, 0), c.result);
        EXPECT_EQ(dib != nullptr, c.result == S_OK);
        QvDibFree(dib, 0);
    }
}

}  // namespace
