#include <cstring>

#include "tests/platform/screen/canvas.h"

namespace {

constexpr int LineHeight = 13;

SIZE Measured(HDC dc, const char* text, int width, UINT format) {
    RECT r{10, 10, 10 + width, 10};
    const int height = DrawText(dc, text, -1, &r, format | DT_CALCRECT);
    EXPECT_EQ(height, r.bottom - r.top);
    return {r.right - r.left, r.bottom - r.top};
}

TEST(DrawText, MeasuresLinesPrefixesAndTabs) {
    Canvas canvas(1, 1);
    const HDC dc = canvas.dc;
    const struct {
        const char* text;
        UINT format;
        std::string widest;
        int lines;
    } cases[] = {
        {"Save &As", 0, "Save As", 1},
        {"Save && Go", 0, "Save & Go", 1},
        {"Save &As", DT_NOPREFIX, "Save &As", 1},
        {"short\r\nmuch longer\nx", 0, "much longer", 3},
        {"a\n\nbb", 0, "bb", 3},
        {"a\r\nb", DT_SINGLELINE, "a  b", 1},
    };
    for (const auto& test : cases) {
        const SIZE size = Measured(dc, test.text, 0, test.format);
        EXPECT_EQ(size.cx, WidthOf(dc, test.widest)) << test.text;
        EXPECT_EQ(size.cy, test.lines * LineHeight) << test.text;
    }
    const int tabbed = Measured(dc, "a\tb", 0, DT_EXPANDTABS).cx - WidthOf(dc, "b");
    EXPECT_EQ(Measured(dc, "aaa\tb", 0, DT_EXPANDTABS).cx - WidthOf(dc, "b"), tabbed);
    EXPECT_GT(tabbed, WidthOf(dc, "aaa"));
}

TEST(DrawText, BreaksBetweenWords) {
    Canvas canvas(1, 1);
    const HDC dc = canvas.dc;
    const char* text = "The folder does not exist.";
    const int width = WidthOf(dc, "The folder does");
    EXPECT_EQ(Measured(dc, text, width, DT_WORDBREAK).cy, 2 * LineHeight);
    EXPECT_LE(Measured(dc, text, width, DT_WORDBREAK).cx, width);
    EXPECT_LT(Measured(dc, text, width - 1, DT_WORDBREAK).cx, width - 1);
    EXPECT_EQ(Measured(dc, "Incomprehensibilities", 20, DT_WORDBREAK).cy, LineHeight) << "a long word stays whole";
    EXPECT_GT(Measured(dc, "Incomprehensibilities", 20, DT_WORDBREAK | DT_EDITCONTROL).cy, 3 * LineHeight);
    EXPECT_LE(Measured(dc, "Incomprehensibilities came up.", 60, DT_WORDBREAK | DT_EDITCONTROL).cx, 60);
    EXPECT_GT(Measured(dc, "ファイルが見つかりません", 40, DT_WORDBREAK).cy, LineHeight) << "no spaces are needed here";
}

TEST(DrawText, PlacesInsideItsRectangleAndNeverOutside) {
    const int width = [] {
        Canvas canvas(1, 1);
        return WidthOf(canvas.dc, "HHH");
    }();
    const struct {
        UINT format;
        int left, top;
    } cases[] = {{DT_LEFT, 20, 12},
                 {DT_CENTER, 20 + (60 - width) / 2, 12},
                 {DT_RIGHT, 80 - width, 12},
                 {DT_VCENTER, 20, 12 + (33 - LineHeight) / 2},
                 {DT_BOTTOM, 20, 12 + 33 - LineHeight}};
    for (const auto& test : cases) {
        Canvas canvas(100, 60);
        RECT r{20, 12, 80, 45};
        DrawText(canvas.dc, "HHH", 3, &r, test.format | DT_SINGLELINE);
        const RECT box = canvas.InkBox();
        EXPECT_NEAR(box.left, test.left, 1) << test.format;
        EXPECT_EQ(box.top, test.top + 3) << test.format;  // capitals are 8 high above the baseline at 11
    }
    for (const UINT format : {DT_LEFT, DT_NOCLIP}) {
        Canvas canvas(100, 60);
        RECT r{20, 12, 35, 45};
        DrawText(canvas.dc, "A long text", -1, &r, format | DT_SINGLELINE);
        EXPECT_EQ(canvas.InkBox().right > 35, format == DT_NOCLIP);
    }
}

TEST(DrawText, ShortenedTextEndsInAnEllipsis) {
    const auto pixels = [](const char* text, int width, UINT format) {
        Canvas canvas(200, 16);
        RECT r{0, 0, width, 16};
        DrawText(canvas.dc, text, -1, &r, format | DT_SINGLELINE);
        return std::vector<std::uint32_t>(canvas.surface->Pixels(), canvas.surface->Pixels() + 200 * 16);
    };
    Canvas canvas(1, 1);
    const int width = WidthOf(canvas.dc, "The file...");
    EXPECT_EQ(pixels("The file could not be opened", width, DT_END_ELLIPSIS), pixels("The file...", width, 0));
    EXPECT_EQ(pixels("Fits", width, DT_END_ELLIPSIS), pixels("Fits", width, 0));
    const int path = WidthOf(canvas.dc, "C:\\home...\\wind.wma");
    EXPECT_EQ(pixels("C:\\home\\kim\\Videos\\wind.wma", path, DT_PATH_ELLIPSIS),
              pixels("C:\\home...\\wind.wma", path, 0));
}

}  // namespace
