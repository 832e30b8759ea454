#include "kernel/image/picture_png.h"
#include "platform/base/module.h"
#include "platform/screen/icon_image.h"
#include "platform/screen/image_list.h"
#include "tests/platform/screen/canvas.h"

namespace {

constexpr COLORREF Magenta = RGB(255, 0, 255);
constexpr COLORREF Bar = RGB(247, 248, 250);

struct Strip {
    DWORD bitmap;
    int size;
    int rows;
    COLORREF ground;
    std::vector<int> places;  ///< that the program uses
};
const Strip Strips[] = {
    {91, 18, 3, Bar, {0, 1, 2, 3, 7, 8, 9, 17, 43, 44, 45, 70, 71, 98, 108}},
    {385, 18, 3, Bar, {0, 1, 2, 3, 4, 5, 6, 7, 8, 9}},
    {386, 16, 1, RGB(255, 255, 255), {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12}},
    {392, 16, 1, RGB(255, 255, 255), {4, 5, 12, 13, 16, 17}},
};

HINSTANCE Module() { return GetModuleHandle(nullptr); }

void Fill(const Canvas& canvas, const RECT& area, COLORREF colour) {
    const HBRUSH brush = CreateSolidBrush(colour);
    FillRect(canvas.dc, &area, brush);
    DeleteObject(brush);
}

int PixelsThatDiffer(const Canvas& canvas, const RECT& area, COLORREF ground) {
    int count = 0;
    for (LONG y = area.top; y < area.bottom; ++y)
        for (LONG x = area.left; x < area.right; ++x) count += GetPixel(canvas.dc, x, y) != ground;
    return count;
}

/// Each glyph with its states below it.
void DrawStrip(const Canvas& canvas, const Strip& strip, int top) {
    constexpr int Gap = 8;
    const HIMAGELIST list =
        ImageList_LoadImage(Module(), MAKEINTRESOURCE(strip.bitmap), strip.size, 0, Magenta, IMAGE_BITMAP, 0);
    ASSERT_NE(list, nullptr) << strip.bitmap;
    Fill(canvas, {0, top, canvas.surface->Width(), top + strip.size * strip.rows + Gap}, strip.ground);
    LONG left = Gap;
    for (const int place : strip.places) {
        EXPECT_TRUE(ImageList_Draw(list, place, canvas.dc, left, top + Gap / 2, ILD_TRANSPARENT));
        for (int row = 0; row < strip.rows; ++row) {
            const LONG y = top + Gap / 2 + row * strip.size;
            const int drawn = PixelsThatDiffer(canvas, {left, y, left + strip.size, y + strip.size}, strip.ground);
            EXPECT_GT(drawn, 5) << strip.bitmap << ": " << place << ", row " << row;
        }
        left += strip.size + Gap;
    }
    ImageList_Destroy(list);
}

TEST(ProgramPictures, ButtonsAndIconsAreDrawnForBothKindsOfScreens) {
    for (const int scale : {1, 2}) {
        SetScreen({1280, 1024}, scale);
        Canvas canvas(440, 330, scale);
        int top = 0;
        for (const Strip& strip : Strips) {
            DrawStrip(canvas, strip, top);
            top += strip.size * strip.rows + 12;
        }
        const HICON program = LoadIcon(Module(), MAKEINTRESOURCE(73));
        int left = 8;
        for (const int size : {16, 24, 32, 48, 64, 128}) {
            EXPECT_TRUE(DrawIconEx(canvas.dc, left, top, program, size, size, 0, nullptr, DI_NORMAL));
            left += size + 8;
        }
        DestroyIcon(program);
        for (const DWORD id : {74, 80}) {
            const HICON icon = LoadIcon(Module(), MAKEINTRESOURCE(id));
            const int size = id == 74 ? 16 : 32;
            EXPECT_TRUE(DrawIconEx(canvas.dc, left, top, icon, size, size, 0, nullptr, DI_NORMAL)) << id;
            left += size + 8;
            DestroyIcon(icon);
        }
        SetScreen({1280, 1024}, 1);
        canvas.Save("glyphs" + std::string(scale == 1 ? "" : "@2"));
    }
}

TEST(ProgramPictures, SplashAndAboutPicturesLoadAsTheProgramReadsThem) {
    HQVLANG language = nullptr;
    ASSERT_EQ(QvLang_Open(&language, Module(), 0x409, 0), S_OK);
    const UniqueDib splash(QvLoadResourcePngDib(language, MAKEINTRESOURCE(388)));
    ASSERT_NE(splash, nullptr);
    Canvas canvas(splash->biWidth, splash->biHeight);
    StretchDIBits(canvas.dc, 0, 0, splash->biWidth, splash->biHeight, 0, 0, splash->biWidth, splash->biHeight,
                  splash.get() + 1, reinterpret_cast<const BITMAPINFO*>(splash.get()), DIB_RGB_COLORS, SRCCOPY);
    EXPECT_GT(canvas.CountOf(0xFFFFFF), 0);
    canvas.Save("splash");
    for (const DWORD id : {1, 3}) {
        DWORD size = 0;
        const auto* about =
            static_cast<const BITMAPINFOHEADER*>(QvLoadResourceCustom(language, MAKEINTRESOURCE(id), RT_BITMAP, &size));
        ASSERT_NE(about, nullptr);
        EXPECT_EQ(about->biBitCount, 8) << "the program changes a colour of its palette";
    }
    QvLang_Close(language);
}

}  // namespace
