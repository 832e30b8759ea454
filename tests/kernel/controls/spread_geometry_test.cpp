#include <gtest/gtest.h>

#include <array>

#include "kernel/controls/spread/geometry.h"
#include "kernel/controls/spread/scrolling.h"

namespace {

/// 300 pixels of cells below a header, rows 18 high.
SpreadGeometry Geometry(_spreadcol* columns, DWORD count, DWORD rows) {
    SpreadGeometry geometry;
    geometry.client = {348, 36 + 180};
    geometry.digit = {8, 13};
    geometry.hasAppendRow = false;
    geometry.columns = columns;
    geometry.columnCount = count;
    geometry.rowCount = rows;
    LayOutColumns(geometry, columns, count);
    geometry.across = ScrollAcross(geometry, 0);
    geometry.down = ScrollDown(geometry, 0);
    return geometry;
}

}  // namespace

TEST(GridGeometry, ColumnsShareWhatFixedOnesLeave) {
    const struct {
        std::array<short, 3> widths;
        WORD lastFlags;
        std::array<short, 3> pixels;
    } cases[] = {
        {{80, -500, -500}, 0, {80, 110, 110}},
        {{80, 80, 80}, QVSPCOL_FILL, {80, 80, 140}},
        {{80, -200, 0}, QVSPCOL_FILL, {80, 44, 176}},
        {{200, -500, 200}, 0, {200, 0, 200}},                   // no room is left to share
        {{200, -500, 160}, QVSPCOL_FILL, {200, 0, 160 + 140}},  // scrolled to the end it leaves no gap
    };
    for (const auto& test : cases) {
        std::array<_spreadcol, 3> columns{};
        for (std::size_t i = 0; i < 3; ++i) columns[i].width = test.widths[i];
        columns[2].flags = test.lastFlags;
        Geometry(columns.data(), 3, 0);
        for (std::size_t i = 0; i < 3; ++i) EXPECT_EQ(columns[i].pixelWidth, test.pixels[i]) << test.widths[1] << i;
    }

    _spreadcol shared{.width = -500, .pixelWidth = 100};
    ResizeColumn(shared, 50, 8);
    EXPECT_EQ(shared.width, -250);
    ResizeColumn(shared, 0, 8);
    EXPECT_EQ(shared.width, -1);  // 0 would be a fixed width
    ResizeColumn(shared, 60, 8);
    EXPECT_EQ(shared.width, -60) << "it comes back";
}

TEST(GridGeometry, EveryPixelBelongsToTheCellThatIsPaintedThere) {
    _spreadcol columns[] = {{.width = 60}, {.width = 0}, {.width = 90}, {.width = 120}, {.width = 100}};
    SpreadGeometry geometry = Geometry(columns, 5, 100);
    geometry.frozen = 1;
    geometry.across.position = 3;
    geometry.down.position = 7;
    for (LONG headerWidth : {48, 0}) {
        geometry.rowHeaderWidth = headerWidth;
        EXPECT_FALSE(CellRect(geometry, 8, 2)) << "scrolled away";
        EXPECT_FALSE(CellRect(geometry, 6, 0)) << "scrolled away";
        EXPECT_FALSE(CellRect(geometry, 8, 5)) << "there is none";
        for (DWORD column : {0, 3, 4}) {
            const auto cell = CellRect(geometry, 9, column);
            ASSERT_TRUE(cell);
            for (LONG x : {cell->left, cell->right - 1}) EXPECT_EQ(ColumnAt(geometry, x), column) << x;
            for (LONG y : {cell->top, cell->bottom - 1}) EXPECT_EQ(RowAt(geometry, y), 9u) << y;
        }
        EXPECT_EQ(ColumnAt(geometry, 347), 5u) << "right of the last column";
    }
    EXPECT_EQ(RowAt(geometry, 35), QVSPREAD_ALL);
    EXPECT_EQ(ColumnAt(geometry, -1), QVSPREAD_ALL);
}

TEST(GridGeometry, ScrollsToTheLastPageAndNoFurtherThanNeeded) {
    _spreadcol columns[] = {{.width = 100}, {.width = 100}, {.width = 60}, {.width = 250}, {.width = 40}};
    SpreadGeometry geometry = Geometry(columns, 5, 100);
    EXPECT_EQ(geometry.down.page, 9u);
    EXPECT_EQ(geometry.down.range, 90u);
    EXPECT_EQ(TopRowToShow(geometry, 9), 0u);
    EXPECT_EQ(TopRowToShow(geometry, 10), 1u);
    EXPECT_EQ(TopRowToShow(geometry, 500), 90u);
    geometry.hasAppendRow = true;
    EXPECT_EQ(ScrollDown(geometry, 0).range, 91u);

    EXPECT_EQ(geometry.across.range, 3u);
    EXPECT_EQ(FirstColumnToShow(geometry, 2), 0u);
    EXPECT_EQ(FirstColumnToShow(geometry, 3), 3u);  // the wide one needs the room of all before it
    geometry.frozen = 2;
    geometry.across = ScrollAcross(geometry, 3);
    EXPECT_EQ(FirstColumnToShow(geometry, 1), 3u);

    geometry.client = {10, 10};  // smaller than its headers
    EXPECT_EQ(ScrollDown(geometry, 50).page, 0u);
}

TEST(GridGeometry, StepsStopAtTheEndsAndAtHeaders) {
    EXPECT_EQ(Spread_StepBack(3, 10, 0, true), 0u);
    EXPECT_EQ(Spread_StepBack(0, 10, 0, true), QVSPREAD_ALL);
    EXPECT_EQ(Spread_StepBack(0, 10, 0, false), 0u);
    EXPECT_EQ(Spread_StepBack(5, 1, 5, true), 5u);
    EXPECT_EQ(Spread_StepForward(QVSPREAD_ALL, 1, 9, false), 0u);
    EXPECT_EQ(Spread_StepForward(8, 1, 9, false), 8u);
    EXPECT_EQ(Spread_StepForward(8, 1, 9, true), 9u);
    EXPECT_EQ(Spread_StepForward(0, 1, 0, false), 0u);

    const SpreadScroll scroll{.minimum = 2, .range = 90, .position = 3, .page = 10};
    const struct {
        WPARAM command;
        DWORD position;
    } cases[] = {{SB_PAGEUP, 2},
                 {SB_LINEUP, 2},
                 {SB_PAGEDOWN, 13},
                 {MAKEWPARAM(SB_THUMBTRACK, 500), 90},
                 {MAKEWPARAM(SB_THUMBPOSITION, 0), 2},
                 {SB_ENDSCROLL, 3}};
    for (const auto& test : cases) EXPECT_EQ(Spread_DecodeScroll(test.command, scroll), test.position) << test.command;
}
