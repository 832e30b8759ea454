#include <algorithm>

#include "kernel/controls/spread/mouse.h"
#include "kernel/controls/spread/paint.h"
#include "kernel/controls/spread/press.h"

// The dividers between the titles: a line follows the pointer, and the release gives the column its width.

namespace {

constexpr LONG LeastMeasuredWidth = 8;

void MoveResizeLine(Spread& spread, LONG x) {
    const HDC dc = GetDC(spread.window);
    InvertResizeLine(spread, dc);
    spread.resizeLine = x;
    InvertResizeLine(spread, dc);
    ReleaseDC(spread.window, dc);
}

/// Shift uncovers the hidden columns behind a divider, from the last one on.
DWORD LastHiddenBehind(const SpreadGeometry& geometry, DWORD column) {
    DWORD next = column + 1;
    while (next < geometry.columnCount && geometry.columns[next].pixelWidth < 2) ++next;
    return next - 1;
}

void Press(Spread& spread) {
    const bool uncovers = spread.press.withShift;
    const LONG x = spread.press.point.x;
    if (uncovers) spread.hotColumn = LastHiddenBehind(spread.geometry, spread.hotColumn);
    const LONG width = spread.geometry.columns[spread.hotColumn].pixelWidth;
    RECT room{x - width + (uncovers ? 0 : 4), 0, spread.geometry.client.cx, spread.geometry.client.cy};
    MapWindowPoints(spread.window, nullptr, reinterpret_cast<POINT*>(&room), 2);
    ClipCursor(&room);
    MoveResizeLine(spread, x - spread.grab);
}

void Move(Spread& spread, POINT point) { MoveResizeLine(spread, point.x - spread.grab); }

void Release(Spread& spread, const SpreadPress& press, POINT point) {
    if (point.x == press.point.x || spread.hotColumn >= spread.geometry.columnCount) return;
    _spreadcol& column = spread.geometry.columns[spread.hotColumn];
    ResizeColumn(column, std::max<LONG>(column.pixelWidth + point.x - press.point.x, 0), spread.geometry.digit.cx);
    RequireLayout(spread);
}

}  // namespace

const PressHandler DividerPress{Press, Move, Release};

void EndResize(Spread& spread) {
    if (spread.resizeLine < 0) return;
    MoveResizeLine(spread, -1);
    ClipCursor(nullptr);
}

void FitColumn(Spread& spread, DWORD column) {
    LONG width = spread.source.GetColumnWidth(&spread.source, column);
    if (width == 0) width = MeasureColumn(spread, column);
    if (width == 0) return;
    ResizeColumn(spread.geometry.columns[column], std::max(width, LeastMeasuredWidth), spread.geometry.digit.cx);
    RequireLayout(spread);
}

void InvertResizeLine(const Spread& spread, HDC dc) {
    if (spread.resizeLine < 0) return;
    // On the white of the cells it comes out in the colour of the selection.
    const HBRUSH brush = CreateSolidBrush(GetSysColor(COLOR_HIGHLIGHT) ^ RGB(255, 255, 255));
    const HGDIOBJ old = SelectObject(dc, brush);
    PatBlt(dc, spread.resizeLine - 1, 0, 3, spread.geometry.client.cy, PATINVERT);
    SelectObject(dc, old);
    DeleteObject(brush);
}
