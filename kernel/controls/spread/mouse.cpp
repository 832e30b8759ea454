#include "kernel/controls/spread/mouse.h"

#include <utility>

#include "kernel/controls/spread/press.h"
#include "kernel/controls/spread/selection.h"
#include "kernel/controls/spread/slider_cells.h"
#include "kernel/ui/ui_cursors.h"

namespace {

// The pointer holds a divider from one pixel before to two behind it.
constexpr LONG GrabBefore = -1, GrabBehind = 2;

constexpr UINT ResizeCursor = 9;

bool IsList(const Spread& spread) { return (spread.options & QVSPO_LIST) != 0; }
bool HasCapture(const Spread& spread) { return GetCapture() == spread.window; }

/// A held button scrolls beyond it.
RECT BoundaryOfPress(const Spread& spread, POINT point) {
    RECT boundary = ScrollingArea(spread.geometry);
    if (spread.area != SpreadArea::Cells || !PtInRect(&boundary, point)) boundary = CellsArea(spread.geometry);
    if (spread.area == SpreadArea::RowHeader) boundary.left = 0;
    if (spread.area == SpreadArea::ColumnHeader) boundary.top = 0;
    InflateRect(&boundary, -1, -1);
    return boundary;
}

void BeginPress(Spread& spread, POINT point, WPARAM keys, bool isLeft) {
    const LONG dx = (GetSystemMetrics(SM_CXDRAG) + 1) / 2, dy = (GetSystemMetrics(SM_CYDRAG) + 1) / 2;
    spread.press = {.byRightButton = !isLeft,
                    .point = point,
                    .row = RowAt(spread.geometry, point.y),
                    .column = ColumnAt(spread.geometry, point.x),
                    .withShift = (keys & MK_SHIFT) != 0,
                    .withControl = (keys & MK_CONTROL) != 0,
                    .still = {point.x - dx, point.y - dy, point.x + dx, point.y + dy},
                    .boundary = BoundaryOfPress(spread, point),
                    .selectionBefore = spread};
    SetCapture(spread.window);
}

/// What follows the release may open a menu or close the grid, so the mouse is free before.
SpreadPress EndPress(Spread& spread) {
    const SpreadPress press = std::exchange(spread.press, {});
    spread.isAutoScrolling = false;
    if (HasCapture(spread)) ReleaseCapture();
    return press;
}

const PressHandler& HandlerOfPress(const Spread& spread) {
    switch (spread.area) {
        case SpreadArea::ColumnHeader:
            return TitlePress;
        case SpreadArea::Divider:
            return DividerPress;
        default:
            return IsList(spread) ? ListPress : SheetPress;
    }
}

void Press(Spread& spread, POINT point, WPARAM keys, bool isLeft) {
    if (HasCapture(spread)) return;  // the other button has it
    if (spread.area == SpreadArea::Divider && !isLeft) return;
    if (!TakeFocus(spread, isLeft ? VK_LBUTTON : VK_RBUTTON)) return;
    ChooseArea(spread, point);  // whoever stored what was typed may have taken the columns away
    if (spread.area == SpreadArea::RowHeader && !(spread.style & QVSPS_ROWSELECT)) return;
    BeginPress(spread, point, keys, isLeft);
    HandlerOfPress(spread).press(spread);
}

void Move(Spread& spread, POINT point) {
    if (HasCapture(spread)) HandlerOfPress(spread).move(spread, point);
}

void Release(Spread& spread, POINT point, bool isLeft) {
    if (!HasCapture(spread) || isLeft == spread.press.byRightButton) return;
    const PressHandler& handler = HandlerOfPress(spread);
    const SpreadPress press = EndPress(spread);
    handler.release(spread, press, point);
    if (press.byRightButton) Notify(spread, QVSPN_RCLICK, press.point);
}

void DoubleClick(Spread& spread, POINT point, WPARAM keys) {
    const DWORD column = ColumnAt(spread.geometry, point.x);
    switch (spread.area) {
        case SpreadArea::Cells:
            // Quick clicks on a check box all count.
            if (column < spread.geometry.columnCount && spread.geometry.columns[column].flags & QVSPCOL_BUTTON)
                Press(spread, point, keys, true);
            else
                Notify(spread, QVSPN_DBLCLK, point);
            break;
        case SpreadArea::RowHeader:
            Notify(spread, QVSPN_ROWHEADERDBLCLK, point);
            break;
        case SpreadArea::ColumnHeader:
            Notify(spread, QVSPN_COLUMNHEADERDBLCLK, point);
            Press(spread, point, keys, true);  // the second click sorts, too
            break;
        case SpreadArea::Divider:
            FitColumn(spread, spread.hotColumn);
            break;
    }
}

}  // namespace

void ChooseArea(Spread& spread, POINT point) {
    const SpreadGeometry& geometry = spread.geometry;
    spread.hotColumn = ColumnAt(geometry, point.x);
    if (spread.hotColumn == QVSPREAD_ALL) {
        spread.area = SpreadArea::RowHeader;
        return;
    }
    if (RowAt(geometry, point.y) != QVSPREAD_ALL) {
        spread.area = SpreadArea::Cells;
        return;
    }
    spread.area = SpreadArea::ColumnHeader;
    if (!(spread.style & QVSPS_SIZECOLUMNS)) return;
    for (const ShownColumn& column : ShownColumns(geometry)) {
        const LONG grab = point.x - (column.right - 1);
        if (grab < GrabBefore || grab > GrabBehind) continue;
        spread.area = SpreadArea::Divider;
        spread.hotColumn = column.index;
        spread.grab = grab;
    }
}

HCURSOR AreaCursor(const Spread& spread) {
    return QvGetUICursor(spread.area == SpreadArea::Divider ? ResizeCursor : IDC_ARROW);
}

void OnMouse(Spread& spread, UINT message, WPARAM keys, POINT point) {
    if (PassToHeldSlider(spread, message, keys, MAKELPARAM(point.x, point.y))) return;
    if (spread.press.isRowOpen) CancelMouse(spread);  // nobody brought it back
    const bool isPress = message == WM_LBUTTONDOWN || message == WM_LBUTTONDBLCLK;
    if (isPress && PressSliderCell(spread, message, keys, point)) return;
    switch (message) {
        case WM_MOUSEMOVE:
            Move(spread, point);
            break;
        case WM_LBUTTONDOWN:
        case WM_RBUTTONDOWN:
        case WM_RBUTTONDBLCLK:
            Press(spread, point, keys, message == WM_LBUTTONDOWN);
            break;
        case WM_LBUTTONUP:
        case WM_RBUTTONUP:
            Release(spread, point, message == WM_LBUTTONUP);
            break;
        case WM_LBUTTONDBLCLK:
            DoubleClick(spread, point, keys);
            break;
        default:
            break;
    }
}

void CancelMouse(Spread& spread) {
    if (PassToHeldSlider(spread, WM_CANCELMODE, 0, 0)) return;
    if (!HasCapture(spread)) return;
    const SpreadPress press = EndPress(spread);
    if (press.onButton) InvalidateCell(spread, press.row, press.column, QVSPREDRAW_CELL);
    SetCursor(AreaCursor(spread));
}

void OnCaptureLost(Spread& spread) {
    if (PassToHeldSlider(spread, WM_CAPTURECHANGED, 0, 0)) return;
    EndResize(spread);
}

void UndoMouse(Spread& spread) {
    if (PassToHeldSlider(spread, WM_KEYDOWN, VK_ESCAPE, 0)) return;
    if (!HasCapture(spread)) return;
    const SpreadSelection before = spread.press.selectionBefore;
    CancelMouse(spread);
    SetSelection(spread, before);
}

void LoseRowOfPress(Spread& spread) {
    SpreadPress& press = spread.press;
    if (press.row == QVSPREAD_ALL) return;  // titles stay where they are
    if (IsList(spread) && press.row == spread.currentRow && !press.isRowOpen)
        press.isRowOpen = true;
    else
        CancelMouse(spread);
}

void FindRowOfPress(Spread& spread) {
    SpreadPress& press = spread.press;
    if (std::exchange(press.isRowOpen, false)) press.row = spread.currentRow;
    press.selectionBefore = spread;  // Esc during a drag must not bring back an older one
}
