#include <cstring>

#include "platform/screen/draw_dib.h"
#include "tests/platform/screen/canvas.h"

namespace {

/// A packed picture: header, masks or colours, and rows as they are stored.
struct PackedDib {
    BITMAPINFOHEADER header{};
    DWORD table[256]{};
    std::vector<BYTE> bits;

    PackedDib(int width, int height, int depth, std::initializer_list<DWORD> colours, std::vector<BYTE> rows,
              DWORD compression = BI_RGB)
        : bits(std::move(rows)) {
        header = {sizeof(header), width, height, 1, static_cast<WORD>(depth), compression};
        header.biSizeImage = static_cast<DWORD>(bits.size());
        std::copy(colours.begin(), colours.end(), table);
    }
    const BITMAPINFO* Info() const { return reinterpret_cast<const BITMAPINFO*>(&header); }
};

const std::vector<std::pair<char, std::uint32_t>> Names = {{'r', 0xFF0000}, {'g', 0x00FF00}, {'b', 0x0000FF}};

TEST(Dibs, EveryDepthAndRowOrderGivesTheSamePicture) {
    // r g
    // b #
    constexpr DWORD R = 0xFF0000, G = 0x00FF00, B = 0x0000FF;
    const PackedDib cases[] = {
        {2, 2, 4, {0, R, G, B}, {0x30, 0, 0, 0, 0x12, 0, 0, 0}},
        {2, 2, 8, {0, R, G, B}, {3, 0, 0, 0, 1, 2, 0, 0}},
        {2, -2, 8, {0, R, G, B}, {1, 2, 0, 0, 3, 0, 0, 0}},
        {2, 2, 16, {}, {0x1F, 0x00, 0, 0, 0x00, 0x7C, 0xE0, 0x03}},
        {2, 2, 16, {0xF800, 0x07E0, 0x001F}, {0x1F, 0x00, 0, 0, 0x00, 0xF8, 0xE0, 0x07}, BI_BITFIELDS},
        {2, 2, 24, {}, {0xFF, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xFF, 0, 0xFF, 0, 0, 0}},
        {2, 2, 32, {}, {0xFF, 0, 0, 9, 0, 0, 0, 9, 0, 0, 0xFF, 9, 0, 0xFF, 0, 9}},
        {2, 2, 32, {0xFF, 0xFF00, 0xFF0000}, {0, 0, 0xFF, 0, 0, 0, 0, 0, 0xFF, 0, 0, 0, 0, 0xFF, 0, 0}, BI_BITFIELDS},
        {2, 2, 8, {0, R, G, B}, {1, 3, 1, 0, 0, 0, 1, 1, 1, 2, 0, 1}, BI_RLE8},
        {2, 2, 4, {0, R, G, B}, {2, 0x30, 0, 0, 2, 0x12, 0, 1}, BI_RLE4},
    };
    for (const PackedDib& dib : cases) {
        const Rows expected = {"rg..", "b#..", "....", "...."};
        Canvas canvas(4, 4);
        EXPECT_NE(
            StretchDIBits(canvas.dc, 0, 0, 2, 2, 0, 0, 2, 2, dib.bits.data(), dib.Info(), DIB_RGB_COLORS, SRCCOPY), 0);
        EXPECT_EQ(canvas.Rows(Names), expected) << dib.header.biBitCount << " bits, form " << dib.header.biCompression;

        const HBITMAP bitmap =
            CreateDIBitmap(canvas.dc, &dib.header, CBM_INIT, dib.bits.data(), dib.Info(), DIB_RGB_COLORS);
        const HDC memory = CreateCompatibleDC(canvas.dc);
        const HGDIOBJ old = SelectObject(memory, bitmap);
        canvas.Clear();
        BitBlt(canvas.dc, 0, 0, 2, 2, memory, 0, 0, SRCCOPY);
        EXPECT_EQ(canvas.Rows(Names), expected);
        SelectObject(memory, old);
        DeleteObject(bitmap);
        DeleteDC(memory);
    }
}

TEST(Dibs, PartsAreCountedFromTheFirstStoredRow) {
    const PackedDib dib(2, 3, 8, {0, 0xFF0000, 0x00FF00, 0x0000FF}, {3, 3, 0, 0, 2, 2, 0, 0, 1, 1, 0, 0});
    Canvas canvas(2, 2);
    StretchDIBits(canvas.dc, 0, 0, 2, 1, 0, 0, 2, 1, dib.bits.data(), dib.Info(), DIB_RGB_COLORS, SRCCOPY);
    EXPECT_EQ(canvas.Rows(Names), (Rows{"bb", ".."}));
    StretchDIBits(canvas.dc, 0, 0, 2, 2, 0, 1, 2, 2, dib.bits.data(), dib.Info(), DIB_RGB_COLORS, SRCCOPY);
    EXPECT_EQ(canvas.Rows(Names), (Rows{"rr", "gg"}));
}

TEST(Dibs, DamagedHeadersAreRefused) {
    Canvas canvas(2, 2);
    const BYTE bits[64]{};
    for (const auto& [width, height, depth, compression] : {std::array<int, 4>{0, 1, 8, 0},
                                                            {1, 0, 8, 0},
                                                            {-1, 1, 8, 0},
                                                            {1, 1, 7, 0},
                                                            {1, 1, 24, 3},
                                                            {1, 1, 8, 2},
                                                            {1 << 30, 1 << 30, 32, 0},
                                                            {1, static_cast<int>(0x80000000), 32, 0}}) {
        const PackedDib dib(width, height, depth, {}, {}, compression);
        EXPECT_EQ(StretchDIBits(canvas.dc, 0, 0, 1, 1, 0, 0, 1, 1, bits, dib.Info(), DIB_RGB_COLORS, SRCCOPY), 0);
    }
}

TEST(Dibs, BitmapsGiveTheirPixelsBack) {
    Canvas canvas(2, 2);
    const PackedDib dib(2, 2, 32, {}, {1, 2, 3, 0, 4, 5, 6, 0, 7, 8, 9, 0, 10, 11, 12, 0});
    const HBITMAP bitmap =
        CreateDIBitmap(canvas.dc, &dib.header, CBM_INIT, dib.bits.data(), dib.Info(), DIB_RGB_COLORS);
    BITMAPINFO info{dib.header, {}};
    std::vector<BYTE> bits(16);
    EXPECT_EQ(GetDIBits(canvas.dc, bitmap, 0, 2, bits.data(), &info, DIB_RGB_COLORS), 2);
    EXPECT_EQ(bits, dib.bits);
    std::vector<BYTE> second(8);
    EXPECT_EQ(GetDIBits(canvas.dc, bitmap, 1, 1, second.data(), &info, DIB_RGB_COLORS), 1);
    EXPECT_TRUE(std::equal(second.begin(), second.end(), dib.bits.begin() + 8));
    DeleteObject(bitmap);
}

TEST(DrawDib, FindsTheBitsBehindColoursAndMasks) {
    const HDRAWDIB drawDib = DrawDibOpen();
    struct {
        BITMAPINFOHEADER header;
        DWORD more[4];
    } cases[] = {{{40, 1, 1, 1, 32, BI_BITFIELDS}, {0xFF, 0xFF00, 0xFF0000, 0x0000FF}},
                 {{40, 1, 1, 1, 1, BI_RGB}, {0, 0xFF0000, 0x80, 0}},
                 {{40, 1, 1, 1, 32, BI_RGB, 0, 0, 0, 1}, {0x0000FF, 0xFF0000, 0, 0}}};
    for (auto& [header, more] : cases) {
        Canvas canvas(1, 1);
        EXPECT_TRUE(DrawDibDraw(drawDib, canvas.dc, 0, 0, 1, 1, &header, nullptr, 0, 0, 1, 1, 0));
        EXPECT_EQ(canvas.At(0, 0), 0xFF0000u) << header.biBitCount << " bits, form " << header.biCompression;
    }
    DrawDibClose(drawDib);
}

TEST(DrawDib, ScalesTheWholePicture) {
    const PackedDib dib(2, 1, 8, {0, 0xFF0000, 0x00FF00, 0x0000FF}, {1, 3, 0, 0});
    Canvas canvas(6, 3);
    const HDRAWDIB drawDib = DrawDibOpen();
    auto* header = const_cast<BITMAPINFOHEADER*>(&dib.header);
    auto* bits = const_cast<BYTE*>(dib.bits.data());
    EXPECT_TRUE(DrawDibDraw(drawDib, canvas.dc, 1, 0, 4, 2, header, bits, 0, 0, 2, 1, DDF_HALFTONE));
    EXPECT_EQ(canvas.Rows(Names), (Rows{".rrbb.", ".rrbb.", "......"}));
    EXPECT_TRUE(DrawDibClose(drawDib));
    EXPECT_FALSE(DrawDibDraw(drawDib, canvas.dc, 1, 0, 4, 2, header, bits, 0, 0, 2, 1, 0));
}

}  // namespace
