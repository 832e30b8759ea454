#include "platform/base/module.h"
#include "platform/base/resource.h"
#include "platform/screen/icon_image.h"
#include "tests/platform/screen/canvas.h"

namespace {

HMODULE ThisProgram() { return GetModuleHandle(nullptr); }

TEST(ResourcePictures, OneBitPicturesStayOneBit) {
    const HBITMAP mask = LoadBitmap(ThisProgram(), MAKEINTRESOURCE(2)),
                  strip = LoadBitmap(ThisProgram(), MAKEINTRESOURCE(1));
    BITMAP description{};
    GetObject(mask, sizeof(description), &description);
    EXPECT_EQ(description.bmBitsPixel, 1);
    EXPECT_EQ(description.bmWidth, 8);
    GetObject(strip, sizeof(description), &description);
    EXPECT_EQ(description.bmBitsPixel, 32);
    DeleteObject(mask);
    DeleteObject(strip);
    EXPECT_EQ(LoadBitmap(ThisProgram(), MAKEINTRESOURCE(99)), nullptr);
}

TEST(ResourcePictures, StripIsReplacedByItsTwinOnLargeScreens) {
    const auto* strip =
        static_cast<BYTE*>(LoadResource(nullptr, FindResource(ThisProgram(), MAKEINTRESOURCE(1), RT_BITMAP)));
    ASSERT_NE(strip, nullptr);
    const auto* info = reinterpret_cast<const BITMAPINFO*>(strip);
    const BYTE* bits = strip + sizeof(BITMAPINFOHEADER) + 256 * sizeof(RGBQUAD);
    for (const int scale : {1, 2}) {
        Canvas canvas(4, 2, scale);
        StretchDIBits(canvas.dc, 0, 0, 4, 2, 0, 0, 4, 2, bits, info, DIB_RGB_COLORS, SRCCOPY);
        EXPECT_EQ(canvas.At(0, 0), 0xFF00FFu);
        EXPECT_EQ(canvas.surface->Row(scale == 1 ? 0 : 1)[scale == 1 ? 1 : 3], scale == 1 ? 0xFF0000u : 0x0000FFu);
        EXPECT_EQ(canvas.CountOf(0xFF0000), scale == 1);
    }
    SetScreen({1280, 1024}, 2);
    const HBITMAP loaded = LoadBitmap(ThisProgram(), MAKEINTRESOURCE(1));
    SetScreen({1280, 1024}, 1);
    BITMAP description{};
    GetObject(loaded, sizeof(description), &description);
    EXPECT_EQ(description.bmWidth, 4);
    DeleteObject(loaded);
}

TEST(ResourcePictures, IconsShowTheSizeThatWasDrawnForThePlace) {
    const HICON icon = LoadIcon(ThisProgram(), MAKEINTRESOURCE(3));
    Canvas canvas(40, 40);
    DrawIcon(canvas.dc, 0, 0, icon);
    EXPECT_EQ(canvas.At(15, 31), 0x0000FFu);
    EXPECT_EQ(canvas.At(16, 0), 0xFFFFFFu);
    canvas.Clear();
    DrawIconEx(canvas.dc, 0, 0, icon, 16, 16, 0, nullptr, DI_NORMAL);
    EXPECT_EQ(canvas.At(7, 15), 0x00FF00u);
    EXPECT_EQ(canvas.At(8, 0), 0xFFFFFFu);
    Canvas large(16, 16, 2);
    DrawIconEx(large.dc, 0, 0, icon, 16, 16, 0, nullptr, DI_NORMAL);
    EXPECT_EQ(large.At(7, 15), 0x0000FFu);
    DestroyIcon(icon);

    const HCURSOR cursor = LoadCursor(ThisProgram(), MAKEINTRESOURCE(4));
    for (const int scale : {1, 2}) {
        const auto image = ImageOfIcon(cursor, {}, scale);
        EXPECT_EQ(image->size.cx, 16);
        EXPECT_EQ(image->hotspot.x, 3);
        EXPECT_EQ(image->hotspot.y, 5);
    }
    DestroyCursor(cursor);
    EXPECT_EQ(LoadCursor(nullptr, MAKEINTRESOURCE(4)), nullptr);
    EXPECT_EQ(LoadCursor(ThisProgram(), MAKEINTRESOURCE(5)), nullptr);
}

}  // namespace
