#pragma once

#include <optional>
#include <vector>

#include "kernel/controls/spread/spread.h"

// Where everything of a grid lies. Painting, hit testing and scrolling all ask here; nothing here needs a window.

/// One direction of scrolling, in rows or columns.
struct SpreadScroll {
    DWORD minimum = 0;
    DWORD range = 0;  ///< the greatest position: the last page begins there
    DWORD position = 0;
    DWORD page = 0;  ///< one less than fits
};

struct SpreadGeometry {
    SIZE client{};
    SIZE digit{};  ///< of "0" in the grid's font
    LONG rowHeaderWidth = 48;
    LONG columnHeaderHeight = 36;
    LONG rowHeight = 18;
    bool coversBorder = false;  ///< the client area begins on the window's left border
    bool hasAppendRow = true;   ///< the cursor may stand on the line after the last row
    bool fillsLastColumn = false;
    bool keepsPageFull = false;
    bool scrollsAcross = true;
    bool scrollsDown = true;

    _spreadcol* columns = nullptr;
    DWORD columnCount = 0;
    DWORD frozen = 0;
    DWORD rowCount = 0;
    SpreadScroll across;
    SpreadScroll down;
};

/// A column in view. Its last pixel is the line that ends it.
struct ShownColumn {
    DWORD index;
    LONG left, right;
    bool operator==(const ShownColumn&) const = default;
};
/// The frozen columns, then those from the first scrolled one on; none without width.
std::vector<ShownColumn> ShownColumns(const SpreadGeometry& geometry);

RECT CellsArea(const SpreadGeometry& geometry);      ///< without the headers and their lines
RECT ScrollingArea(const SpreadGeometry& geometry);  ///< the cells without the frozen columns
LONG RowTop(const SpreadGeometry& geometry, DWORD row);
DWORD LastRow(const SpreadGeometry& geometry);  ///< where the cursor may stand

/// QVSPREAD_ALL over the row header, the count right of the last column.
DWORD ColumnAt(const SpreadGeometry& geometry, LONG x);
/// QVSPREAD_ALL over the column header. It may lie beyond the last row.
DWORD RowAt(const SpreadGeometry& geometry, LONG y);

/// With the lines at its right and bottom; a header index stands for the whole width or height. None for what is
/// scrolled away; rows below the window lie there all the same.
std::optional<RECT> CellRect(const SpreadGeometry& geometry, DWORD row, DWORD column);

/// What of a range is in view.
RECT RangeRect(const SpreadGeometry& geometry, const QVSPREADRANGE& range);

/// What shows every row and every column of fixed width.
SIZE IdealSize(const SpreadGeometry& geometry);

/// Gives the columns their pixels. False when none gets any.
bool LayOutColumns(const SpreadGeometry& geometry, _spreadcol* columns, DWORD count);
void ResizeColumn(_spreadcol& column, LONG pixels, LONG digitWidth);

/// The scrolling that results when this column is to be the first, or this row the top one.
SpreadScroll ScrollAcross(const SpreadGeometry& geometry, DWORD first);
SpreadScroll ScrollDown(const SpreadGeometry& geometry, DWORD top);
/// The first column or top row that brings a cell into view with the least motion.
DWORD FirstColumnToShow(const SpreadGeometry& geometry, DWORD column);
DWORD TopRowToShow(const SpreadGeometry& geometry, DWORD row);
