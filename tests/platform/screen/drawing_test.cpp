#include "tests/platform/screen/canvas.h"

namespace {

/// A memory device context with a picture of its own.
class Picture {
public:
    Picture(HDC reference, int width, int height)
        : Picture(reference, CreateCompatibleBitmap(reference, width, height)) {}
    Picture(HDC reference, HBITMAP picture)
        : dc(CreateCompatibleDC(reference)), bitmap(picture), old_(SelectObject(dc, bitmap)) {}
    ~Picture() {
        SelectObject(dc, old_);
        DeleteObject(bitmap);
        DeleteDC(dc);
    }
    Picture(const Picture&) = delete;
    Picture& operator=(const Picture&) = delete;

    HDC dc;
    HBITMAP bitmap;

private:
    HGDIOBJ old_;
};

HBITMAP OneBit(int width, std::initializer_list<BYTE> bytes) {
    const std::vector<BYTE> data(bytes);
    return CreateBitmap(width, static_cast<int>(data.size()) / 2, 1, 1, data.data());
}

TEST(DeviceContext, FreshStateAndWhatSavingKeeps) {
    Canvas canvas;
    EXPECT_EQ(GetTextColor(canvas.dc), RGB(0, 0, 0));
    EXPECT_EQ(GetBkColor(canvas.dc), RGB(255, 255, 255));

    const int saved = SaveDC(canvas.dc);
    SetTextColor(canvas.dc, RGB(1, 2, 3));
    SetViewportOrgEx(canvas.dc, 5, 5, nullptr);
    IntersectClipRect(canvas.dc, 0, 0, 1, 1);
    const HGDIOBJ pen = SelectObject(canvas.dc, GetStockObject(WHITE_PEN));
    EXPECT_TRUE(RestoreDC(canvas.dc, saved));
    EXPECT_FALSE(RestoreDC(canvas.dc, saved));
    EXPECT_EQ(SelectObject(canvas.dc, pen), pen);
    EXPECT_EQ(GetTextColor(canvas.dc), RGB(0, 0, 0));
    RECT clip;
    EXPECT_EQ(GetClipBox(canvas.dc, &clip), SIMPLEREGION);
    EXPECT_EQ(clip.right, 20);
}

TEST(DeviceContext, DeletedObjectGoesOnDrawingWhereItIsSelected) {
    Canvas canvas(4, 1);
    const HBRUSH brush = CreateSolidBrush(RGB(0, 0, 255));
    const HGDIOBJ old = SelectObject(canvas.dc, brush);
    EXPECT_TRUE(DeleteObject(brush));
    EXPECT_FALSE(DeleteObject(brush));
    PatBlt(canvas.dc, 0, 0, 2, 1, PATCOPY);
    EXPECT_EQ(canvas.At(1, 0), 0x0000FFu);
    EXPECT_EQ(SelectObject(canvas.dc, brush), nullptr);
    SelectObject(canvas.dc, old);
    PatBlt(canvas.dc, 0, 0, 2, 1, PATCOPY);
    EXPECT_EQ(canvas.At(1, 0), 0xFFFFFFu);

    EXPECT_TRUE(DeleteObject(GetStockObject(WHITE_BRUSH)));
    EXPECT_NE(SelectObject(canvas.dc, GetStockObject(WHITE_BRUSH)), nullptr);
}

TEST(DeviceContext, FreshMemoryContextMakesOneBitPictures) {
    Canvas canvas;
    const HDC memory = CreateCompatibleDC(canvas.dc);
    const HBITMAP fromMemory = CreateCompatibleBitmap(memory, 3, 3),
                  fromWindow = CreateCompatibleBitmap(canvas.dc, 3, 3);
    BITMAP description;
    GetObject(fromMemory, sizeof(description), &description);
    EXPECT_EQ(description.bmBitsPixel, 1);
    GetObject(fromWindow, sizeof(description), &description);
    EXPECT_EQ(description.bmBitsPixel, 32);
    EXPECT_EQ(description.bmWidth, 3);
    DeleteObject(fromMemory);
    DeleteObject(fromWindow);
    DeleteDC(memory);
}

TEST(Clips, ProgramsOwnLiesInsideTheSystems) {
    const auto surface = std::make_shared<Surface>(10, 10);
    const HDC dc = CreateSurfaceDC(surface, {2, 2}, Region(RECT{2, 2, 8, 8}), {100, 50});
    const HRGN wide = CreateRectRgn(-5, -5, 50, 3);
    RECT box;
    EXPECT_EQ(SelectClipRgn(dc, wide), SIMPLEREGION);
    GetClipBox(dc, &box);
    EXPECT_TRUE(EqualRect(&box, std::data({RECT{0, 0, 6, 3}})));
    EXPECT_EQ(ExcludeClipRect(dc, 2, 0, 3, 3), COMPLEXREGION);
    PatBlt(dc, -10, -10, 100, 100, WHITENESS);
    int white = 0;
    for (int y = 0; y < 10; ++y)
        for (int x = 0; x < 10; ++x) white += surface->PixelAt(x, y) == 0xFFFFFF;
    EXPECT_EQ(white, 6 * 3 - 3);
    EXPECT_EQ(surface->PixelAt(4, 2), 0u);

    SelectClipRgn(dc, nullptr);
    GetClipBox(dc, &box);
    EXPECT_EQ(box.bottom, 6);
    // A shifted origin moves what is drawn, never the system's clip.
    SetViewportOrgEx(dc, -2, 0, nullptr);
    GetClipBox(dc, &box);
    EXPECT_TRUE(EqualRect(&box, std::data({RECT{2, 0, 8, 6}})));
    EXPECT_TRUE(RectVisible(dc, &box));
    POINT origin;
    GetDCOrgEx(dc, &origin);
    EXPECT_EQ(origin.x, 100);
    DeleteObject(wide);
    DeleteDC(dc);
}

TEST(Lines, LeaveOutTheLastPixelAndAreTheSameBothWays) {
    const struct {
        POINT from, to;
        Rows picture;
    } cases[] = {
        {{1, 1}, {4, 1}, {".....", ".###.", ".....", "....."}}, {{4, 1}, {1, 1}, {".....", "..###", ".....", "....."}},
        {{2, 3}, {2, 0}, {".....", "..#..", "..#..", "..#.."}}, {{0, 0}, {4, 2}, {"##...", "..##.", ".....", "....."}},
        {{4, 2}, {0, 0}, {".#...", "..##.", "....#", "....."}}, {{0, 0}, {3, 3}, {"#....", ".#...", "..#..", "....."}},
        {{2, 2}, {2, 2}, {".....", ".....", ".....", "....."}},
    };
    for (const auto& test : cases) {
        Canvas canvas(5, 4);
        MoveToEx(canvas.dc, test.from.x, test.from.y, nullptr);
        LineTo(canvas.dc, test.to.x, test.to.y);
        EXPECT_EQ(canvas.Rows(), test.picture) << test.from.x << "," << test.from.y;
    }
    for (const POINT to : {POINT{18, 5}, {3, 17}, {19, 19}, {-40, 100}}) {
        Canvas canvas;
        MoveToEx(canvas.dc, 2, 3, nullptr);
        LineTo(canvas.dc, to.x, to.y);
        const int there = canvas.CountOf(0);
        LineTo(canvas.dc, 2, 3);
        EXPECT_LE(canvas.CountOf(0), there + 1) << "only the end is new on the way back";
    }
}

TEST(Lines, DottedPenFillsItsGapsAndWidePenItsCorners) {
    Canvas canvas(9, 1);
    const HPEN dotted = CreatePen(PS_DOT, 1, RGB(0, 0, 0));
    HGDIOBJ old = SelectObject(canvas.dc, dotted);
    SetBkColor(canvas.dc, RGB(255, 0, 0));
    MoveToEx(canvas.dc, 0, 0, nullptr);
    LineTo(canvas.dc, 8, 0);
    EXPECT_EQ(canvas.Rows({{'r', 0xFF0000}}), Rows{"###rrr##."});
    SelectObject(canvas.dc, old);
    DeleteObject(dotted);

    Canvas wide(8, 8);
    const HPEN thick = CreatePen(PS_SOLID, 2, RGB(0, 0, 0));
    old = SelectObject(wide.dc, thick);
    const POINT corner[] = {{2, 2}, {5, 2}, {5, 5}};
    Polyline(wide.dc, corner, 3);
    EXPECT_EQ(wide.Rows(),
              (Rows{"........", ".#####..", ".#####..", "....##..", "....##..", "....##..", "........", "........"}));
    SelectObject(wide.dc, old);
    DeleteObject(thick);
}

TEST(Shapes, ExcludeTheirRightAndBottomEdge) {
    const HBRUSH red = CreateSolidBrush(RGB(255, 0, 0));
    const std::vector<std::pair<char, std::uint32_t>> names = {{'r', 0xFF0000}};
    const auto draw = [&](auto&& body) {
        Canvas canvas(7, 7);
        SelectObject(canvas.dc, red);
        body(canvas.dc);
        return canvas.Rows(names);
    };
    EXPECT_EQ(draw([](HDC dc) { Rectangle(dc, 1, 1, 5, 4); }),
              (Rows{".......", ".####..", ".#rr#..", ".####..", ".......", ".......", "......."}));
    EXPECT_EQ(draw([](HDC dc) { Ellipse(dc, 0, 0, 7, 7); }),
              (Rows{"..###..", ".#rrr#.", "#rrrrr#", "#rrrrr#", "#rrrrr#", ".#rrr#.", "..###.."}));
    EXPECT_EQ(draw([](HDC dc) {
                  const POINT triangle[] = {{0, 0}, {6, 0}, {0, 6}};
                  Polygon(dc, triangle, 3);
              }),
              (Rows{"#######", "#rrrr#.", "#rrr#..", "#rr#...", "#r#....", "##.....", "#......"}));
    EXPECT_EQ(draw([](HDC dc) {
                  const RECT r{1, 1, 4, 3};
                  FillRect(dc, &r, reinterpret_cast<HBRUSH>(INT_PTR{COLOR_WINDOW + 1}));
                  FrameRect(dc, &r, static_cast<HBRUSH>(GetStockObject(BLACK_BRUSH)));
                  InvertRect(dc, &r);
              }),
              (Rows(7, ".......")));
    DeleteObject(red);
}

TEST(Shapes, FocusRectangleTwiceIsGone) {
    Canvas canvas;
    const RECT r{2, 3, 15, 12};
    DrawFocusRect(canvas.dc, &r);
    const int dots = canvas.CountOf(0);
    EXPECT_NEAR(dots, (13 + 9 - 2), 2);
    DrawFocusRect(canvas.dc, &r);
    EXPECT_EQ(canvas.CountOf(0xFFFFFF), 400);
}

TEST(Shapes, FloodFillKeepsToConnectedPixelsAndClip) {
    Canvas canvas(7, 5);
    Rectangle(canvas.dc, 1, 0, 6, 5);
    IntersectClipRect(canvas.dc, 0, 0, 7, 3);
    const HBITMAP checks = OneBit(8, {0xAA, 0, 0x55, 0, 0xAA, 0, 0x55, 0, 0xAA, 0, 0x55, 0, 0xAA, 0, 0x55, 0});
    const HBRUSH brush = CreatePatternBrush(checks);
    SelectObject(canvas.dc, brush);
    SetTextColor(canvas.dc, RGB(0, 0, 255));
    SetBkColor(canvas.dc, RGB(255, 0, 0));
    EXPECT_TRUE(ExtFloodFill(canvas.dc, 3, 1, RGB(255, 255, 255), FLOODFILLSURFACE));
    EXPECT_FALSE(ExtFloodFill(canvas.dc, 3, 4, RGB(255, 255, 255), FLOODFILLSURFACE));
    EXPECT_EQ(canvas.Rows({{'b', 0x0000FF}, {'r', 0xFF0000}}),
              (Rows{".#####.", ".#brb#.", ".#rbr#.", ".#...#.", ".#####."}));
    DeleteObject(checks);
    DeleteObject(brush);
}

TEST(RasterOperations, BitByBit) {
    constexpr std::uint32_t P = 0xF0F0F0, S = 0xCCCCCC, D = 0xAAAAAA, All = 0xFFFFFF;
    const struct {
        DWORD operation;
        std::uint32_t result;
    } cases[] = {{SRCCOPY, S},
                 {SRCAND, S & D},
                 {SRCINVERT, S ^ D},
                 {SRCPAINT, S | D},
                 {NOTSRCCOPY, All & ~S},
                 {PATCOPY, P},
                 {PATINVERT, P ^ D},
                 {DSTINVERT, All & ~D},
                 {BLACKNESS, 0},
                 {WHITENESS, All},
                 {ROP_DIMPATTERN, D & (P | S)},
                 {ROP_PAINTWHERE1, (P & S) | (D & ~S)}};
    for (const int scale : {1, 2}) {
        Canvas canvas(3, 3, scale);
        Picture source(canvas.dc, 3, 3);
        const HBRUSH ground = CreateSolidBrush(S), pattern = CreateSolidBrush(P);
        const RECT all{0, 0, 3, 3};
        FillRect(source.dc, &all, ground);
        const HGDIOBJ old = SelectObject(canvas.dc, pattern);
        for (const auto& test : cases) {
            canvas.Clear(D);
            BitBlt(canvas.dc, 1, 1, 1, 1, source.dc, 0, 0, test.operation);
            EXPECT_EQ(canvas.At(1, 1), test.result) << std::hex << test.operation;
            EXPECT_EQ(canvas.At(0, 1), D);
            EXPECT_EQ(canvas.At(2, 1), D);
        }
        SelectObject(canvas.dc, old);
        DeleteObject(ground);
        DeleteObject(pattern);
    }
}

TEST(OneBit, BecomesTextAndBackgroundColour) {
    Canvas canvas(4, 2);
    Picture mask(canvas.dc, OneBit(4, {0xA0, 0, 0x50, 0}));
    SetTextColor(canvas.dc, RGB(255, 0, 0));
    SetBkColor(canvas.dc, RGB(0, 0, 255));
    BitBlt(canvas.dc, 0, 0, 4, 2, mask.dc, 0, 0, SRCCOPY);
    EXPECT_EQ(canvas.Rows({{'t', 0xFF0000}, {'b', 0x0000FF}}), (Rows{"btbt", "tbtb"}));

    const HBRUSH brush = CreatePatternBrush(mask.bitmap);
    const RECT all{0, 0, 4, 2};
    FillRect(canvas.dc, &all, brush);
    SetTextColor(canvas.dc, RGB(0, 0, 0));
    SetBkColor(canvas.dc, RGB(255, 255, 255));
    EXPECT_EQ(canvas.Rows({{'t', 0xFF0000}, {'b', 0x0000FF}}), (Rows{"btbt", "tbtb"}));
    FillRect(canvas.dc, &all, brush);
    EXPECT_EQ(canvas.Rows(), (Rows{".#.#", "#.#."})) << "a brush takes its colours at each use";
    DeleteObject(brush);
}

TEST(OneBit, MaskHoldsWhereTheSourceHasItsBackgroundColour) {
    constexpr COLORREF Magenta = RGB(255, 0, 255);
    Canvas canvas(4, 1);
    canvas.Clear(Magenta);
    SetPixel(canvas.dc, 1, 0, RGB(255, 0, 254));
    SetPixel(canvas.dc, 2, 0, RGB(0, 0, 0));
    Picture mask(canvas.dc, CreateBitmap(4, 1, 1, 1, nullptr));
    SetBkColor(canvas.dc, Magenta);
    BitBlt(mask.dc, 0, 0, 4, 1, canvas.dc, 0, 0, SRCCOPY);
    EXPECT_EQ(GetPixel(mask.dc, 0, 0), RGB(255, 255, 255));
    EXPECT_EQ(GetPixel(mask.dc, 1, 0), RGB(0, 0, 0));
    EXPECT_EQ(GetPixel(mask.dc, 2, 0), RGB(0, 0, 0));
    EXPECT_EQ(GetPixel(mask.dc, 3, 0), RGB(255, 255, 255));
}

TEST(OneBit, ShrunkPicturesKeepTheirBlackLines) {
    for (int line = 0; line < 6; ++line) {
        Canvas canvas(2, 1);
        const BYTE bits = static_cast<BYTE>(~(0x80 >> line));
        Picture mask(canvas.dc, OneBit(6, {bits, 0}));
        for (const int width : {2, -2}) {
            canvas.Clear();
            StretchBlt(canvas.dc, width < 0 ? 2 : 0, 0, width, 1, mask.dc, 0, 0, 6, 1, SRCCOPY);
            EXPECT_EQ(canvas.Rows(), Rows{(line < 3) == (width > 0) ? "#." : ".#"}) << line << " " << width;
        }
    }
}

TEST(Copies, StretchedByWholePixelsAndMirrored) {
    Canvas canvas(6, 2);
    Picture source(canvas.dc, 3, 1);
    const COLORREF colours[] = {RGB(255, 0, 0), RGB(0, 255, 0), RGB(0, 0, 255)};
    for (int x = 0; x < 3; ++x) SetPixel(source.dc, x, 0, colours[x]);
    const std::vector<std::pair<char, std::uint32_t>> names = {{'r', 0xFF0000}, {'g', 0x00FF00}, {'b', 0x0000FF}};
    SetStretchBltMode(canvas.dc, COLORONCOLOR);
    StretchBlt(canvas.dc, 0, 0, 6, 2, source.dc, 0, 0, 3, 1, SRCCOPY);
    EXPECT_EQ(canvas.Rows(names), (Rows{"rrggbb", "rrggbb"}));
    StretchBlt(canvas.dc, 5, 0, -3, 1, source.dc, 0, 0, 3, 1, SRCCOPY);
    EXPECT_EQ(canvas.Rows(names)[0], "rrbgrb");
    BitBlt(canvas.dc, 0, 1, 6, 1, source.dc, 1, 0, SRCCOPY);
    EXPECT_EQ(canvas.Rows(names)[1], "gbggbb") << "where the source ends the rest stays";
}

TEST(Copies, WithinOnePictureInEveryDirection) {
    for (const POINT shift : {POINT{1, 0}, {-1, 0}, {0, 1}, {0, -1}, {2, 1}, {-2, -1}}) {
        Canvas canvas(9, 9);
        for (int i = 0; i < 81; ++i) SetPixel(canvas.dc, i % 9, i / 9, RGB(i, 0, 0));
        BitBlt(canvas.dc, 3 + shift.x, 3 + shift.y, 3, 3, canvas.dc, 3, 3, SRCCOPY);
        for (int y = 3; y < 6; ++y)
            for (int x = 3; x < 6; ++x)
                EXPECT_EQ(canvas.At(x + shift.x, y + shift.y) >> 16, static_cast<unsigned>(9 * y + x));
    }
}

TEST(Copies, WithinOnePictureThroughAClipOfSeveralParts) {
    Canvas canvas(8, 1);
    for (int x = 0; x < 8; ++x) SetPixel(canvas.dc, x, 0, RGB(x, 0, 0));
    ExcludeClipRect(canvas.dc, 4, 0, 5, 1);
    BitBlt(canvas.dc, 2, 0, 6, 1, canvas.dc, 0, 0, SRCCOPY);
    for (const auto& [x, value] : {std::pair{2, 0}, {3, 1}, {4, 4}, {5, 3}, {6, 4}, {7, 5}})
        EXPECT_EQ(canvas.At(x, 0) >> 16, static_cast<unsigned>(value)) << x;
}

TEST(Copies, BetweenScales) {
    Canvas large(4, 4, 2);
    Canvas small(4, 4, 1);
    SetPixel(small.dc, 1, 2, RGB(255, 0, 0));
    BitBlt(large.dc, 0, 0, 4, 4, small.dc, 0, 0, SRCCOPY);
    EXPECT_EQ(large.surface->Row(5)[3], 0xFF0000u);
    EXPECT_EQ(large.surface->Row(4)[4], 0xFFFFFFu);
    SetPixel(large.dc, 3, 0, RGB(0, 0, 255));
    BitBlt(small.dc, 0, 0, 4, 4, large.dc, 0, 0, SRCCOPY);
    EXPECT_EQ(small.At(3, 0), 0x0000FFu);
    EXPECT_EQ(small.CountOf(0xFFFFFF), 14);
}

TEST(Surfaces, TellWhatWasDrawnAndKeepItInAnotherSize) {
    Canvas canvas(20, 20);
    canvas.surface->TakeDamage();
    SetPixel(canvas.dc, 3, 4, 0);
    const RECT cell{10, 10, 12, 12};
    FillRect(canvas.dc, &cell, static_cast<HBRUSH>(GetStockObject(BLACK_BRUSH)));
    const Region damage = canvas.surface->TakeDamage();
    EXPECT_TRUE(damage == Region(std::vector<RECT>{{3, 4, 4, 5}, cell}));
    EXPECT_TRUE(canvas.surface->TakeDamage().IsEmpty());

    canvas.surface->Resize(5, 30);
    EXPECT_EQ(canvas.At(3, 4), 0u);
    PatBlt(canvas.dc, 0, 0, 20, 20, BLACKNESS);  // the clip is still that of the larger surface
    EXPECT_EQ(canvas.CountOf(0), 5 * 30);
}

TEST(Rectangles, SetOperations) {
    RECT out;
    const RECT a{0, 0, 10, 10}, b{5, 0, 15, 10}, apart{20, 20, 30, 30}, empty{};
    EXPECT_TRUE(IntersectRect(&out, &a, &b));
    EXPECT_TRUE(EqualRect(&out, std::data({RECT{5, 0, 10, 10}})));
    EXPECT_FALSE(IntersectRect(&out, &a, &apart));
    EXPECT_TRUE(IsRectEmpty(&out) && out.left == 0);
    UnionRect(&out, &a, &empty);
    EXPECT_TRUE(EqualRect(&out, &a));
    EXPECT_TRUE(PtInRect(&a, {9, 9}));
    EXPECT_FALSE(PtInRect(&a, {10, 9}));
}

}  // namespace
