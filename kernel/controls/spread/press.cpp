#include "kernel/controls/spread/press.h"

#include <algorithm>
#include <utility>

#include "kernel/controls/spread/edit.h"
#include "kernel/controls/spread/scrolling.h"
#include "kernel/controls/spread/selection.h"
#include "kernel/ui/ui_cursors.h"

namespace {

constexpr UINT DragColumnCursor = 18;  // each followed by the one for several
constexpr UINT DragRowCursor = 20;
constexpr UINT HideColumnCursor = 26;

}  // namespace

bool TakeFocus(Spread& spread, int button) {
    SetFocus(spread.window);
    EndEdit(spread);
    return GetKeyState(button) < 0;
}

bool IsInWindow(const Spread& spread, POINT point) {
    const RECT area{0, 0, spread.geometry.client.cx, spread.geometry.client.cy};
    return PtInRect(&area, point) != FALSE;
}

bool IsBeyondBoundary(const SpreadPress& press, POINT point) {
    return !IsRectEmpty(&press.boundary) && !PtInRect(&press.boundary, point);
}

void ExtendToPoint(Spread& spread, POINT point) {
    const SpreadGeometry& geometry = spread.geometry;
    const bool alongTitles = spread.area == SpreadArea::ColumnHeader;
    DWORD row = alongTitles ? QVSPREAD_ALL : RowAt(geometry, point.y), column = ColumnAt(geometry, point.x);
    // The corner would mean everything.
    if (alongTitles && column == QVSPREAD_ALL && !(spread.style & QVSPS_ROWSELECT)) column = geometry.across.position;
    if (row != QVSPREAD_ALL) row = std::min(row, LastRow(geometry));
    if (column != QVSPREAD_ALL && geometry.columnCount) column = std::min(column, geometry.columnCount - 1);
    ExtendTo(spread, row, column);
}

void ShowDragCursor(const Spread& spread, POINT point) {
    const bool ofColumn = spread.area == SpreadArea::ColumnHeader;
    if (!IsInWindow(spread, point)) {
        SetCursor(QvGetUICursor(ofColumn && spread.options & QVSPO_DRAGCURSOR ? HideColumnCursor : IDC_NO));
        return;
    }
    const bool several = std::any_of(spread.ranges.begin(), spread.ranges.end(), [&](const QVSPREADRANGE& range) {
        return ofColumn ? range.firstColumn != range.secondColumn : range.firstRow != range.secondRow;
    });
    SetCursor(QvGetUICursor((ofColumn ? DragColumnCursor : DragRowCursor) + (several || spread.ranges.size() > 1)));
}

// ---- Cells and row header

bool IsBelowRows(const Spread& spread, const SpreadPress& press) {
    return press.row != QVSPREAD_ALL && press.row > LastRow(spread.geometry);
}

void ClickCell(Spread& spread, const SpreadPress& press) {
    if (press.byRightButton) return;  // the menu that it opens is about the selection
    if (IsBelowRows(spread, press) || press.withShift) return;
    if (press.withControl && spread.options & QVSPO_MULTIRANGE) {
        ToggleCell(spread, press.row, press.column);
        SetCurrentCell(spread, press.row, press.column, false);
        Notify(spread, QVSPN_SELCHANGE);
    } else if (press.inSelection && spread.options & QVSPO_DRAGSELECTION) {
        SetCurrentCell(spread, press.row, press.column, true);
    }
}

bool CanDragSelection(const Spread& spread) {
    const bool dragsRows = spread.area == SpreadArea::RowHeader && spread.style & QVSPS_DRAGROWS;
    return spread.press.inSelection && (dragsRows || spread.options & QVSPO_DRAGSELECTION);
}

void BeginDrag(Spread& spread, POINT point) {
    SpreadPress& press = spread.press;
    press.isDrag = true;
    press.isGridsDrag = Notify(spread, press.byRightButton ? QVSPN_BEGINRDRAG : QVSPN_BEGINDRAG, point) == 0;
}

void DragRows(Spread& spread, POINT point) {
    if (!spread.press.isGridsDrag || !(spread.style & QVSPS_DRAGROWS)) return;
    ShowDragCursor(spread, point);
    if (IsBeyondBoundary(spread.press, point)) BeginAutoScroll(spread, SpreadScrollTimer);
}

void DropRows(Spread& spread, const SpreadPress& press, POINT point) {
    if (!press.isGridsDrag || !(spread.style & QVSPS_DRAGROWS)) return;
    if (IsInWindow(spread, point) && RowAt(spread.geometry, point.y) != press.row)
        Notify(spread, QVSPN_ROWSDROPPED, point);
}

bool IsOnCheckBox(const Spread& spread) {
    const SpreadPress& press = spread.press;
    const SpreadGeometry& geometry = spread.geometry;
    return !press.byRightButton && press.row < geometry.rowCount && press.column < geometry.columnCount &&
           geometry.columns[press.column].flags & QVSPCOL_BUTTON;
}

void PressCheckBox(Spread& spread, POINT told) {
    SpreadPress& press = spread.press;
    press.onButton = press.isOverButton = true;
    press.canDrag = false;
    InvalidateCell(spread, press.row, press.column, QVSPREDRAW_CELL);
    QVSPREADNMHDR record{{}, press.row, press.column, told.x, told.y};
    Notify(spread, &record.header, QVSPN_BUTTONDOWN);
}

void TrackCheckBox(Spread& spread, POINT point) {
    SpreadPress& press = spread.press;
    const bool isOver =
        RowAt(spread.geometry, point.y) == press.row && ColumnAt(spread.geometry, point.x) == press.column;
    if (isOver == std::exchange(press.isOverButton, isOver)) return;
    InvalidateCell(spread, press.row, press.column, QVSPREDRAW_CELL);
    Notify(spread, isOver ? QVSPN_BUTTONDOWN : QVSPN_BUTTONLEAVE, point);
}

void ClickCheckBox(Spread& spread, const SpreadPress& press, POINT point) {
    Notify(spread, press.hasMoved ? QVSPN_BUTTONCLICKMOVED : QVSPN_BUTTONCLICK, point);
    InvalidateCell(spread, press.row, press.column, QVSPREDRAW_CELL);
}
