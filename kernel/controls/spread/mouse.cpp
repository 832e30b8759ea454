#include "kernel/controls/spread/mouse.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "kernel/controls/spread/cell_controls.h"
#include "kernel/controls/spread/edit.h"
#include "kernel/controls/spread/paint.h"
#include "kernel/controls/spread/scrolling.h"
#include "kernel/controls/spread/selection.h"
#include "kernel/controls/spread/slider_cells.h"
#include "kernel/ui/ui_cursors.h"

namespace {

// The pointer holds a divider from one pixel before to two behind it.
constexpr LONG GrabBefore = -1, GrabBehind = 2;
constexpr LONG LeastMeasuredWidth = 8;

constexpr UINT ResizeCursor = 9;
constexpr UINT DragColumnCursor = 18;  // each followed by the one for several
constexpr UINT DragRowCursor = 20;
constexpr UINT HideColumnCursor = 26;

bool IsList(const Spread& spread) { return (spread.options & QVSPO_LIST) != 0; }
bool HasCapture(const Spread& spread) { return GetCapture() == spread.window; }

RECT ClientArea(const Spread& spread) { return {0, 0, spread.geometry.client.cx, spread.geometry.client.cy}; }

void BeginPress(Spread& spread, POINT point, WPARAM keys, bool isLeft) {
    SetFocus(spread.window);
    EndEdit(spread);
    const LONG dx = (GetSystemMetrics(SM_CXDRAG) + 1) / 2, dy = (GetSystemMetrics(SM_CYDRAG) + 1) / 2;
    spread.press = {.byRightButton = !isLeft,
                    .point = point,
                    .row = RowAt(spread.geometry, point.y),
                    .column = ColumnAt(spread.geometry, point.x),
                    .withShift = (keys & MK_SHIFT) != 0,
                    .withControl = (keys & MK_CONTROL) != 0,
                    .still = {point.x - dx, point.y - dy, point.x + dx, point.y + dy},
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

/// A pointer below the last row or beside the last column still means these.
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
    const RECT area = ClientArea(spread);
    const bool ofColumn = spread.area == SpreadArea::ColumnHeader;
    if (!PtInRect(&area, point)) {
        SetCursor(QvGetUICursor(ofColumn && spread.options & QVSPO_DRAGCURSOR ? HideColumnCursor : IDC_NO));
        return;
    }
    const bool several = std::any_of(spread.ranges.begin(), spread.ranges.end(), [&](const QVSPREADRANGE& range) {
        return ofColumn ? range.firstColumn != range.secondColumn : range.firstRow != range.secondRow;
    });
    SetCursor(QvGetUICursor((ofColumn ? DragColumnCursor : DragRowCursor) + (several || spread.ranges.size() > 1)));
}

// ---- Cells and row header

/// The row that was pressed is the current one, whatever becomes of the selection.
void SelectInList(Spread& spread) {
    const SpreadPress& press = spread.press;
    if (press.withShift && AllowsSeveral(spread)) {
        KeepExtendedRange(spread);
        SetCurrentCell(spread, press.row, press.column, false);
        ExtendTo(spread, press.row, press.column);
        return;
    }
    const bool releaseDecides = press.withControl ? (spread.options & QVSPO_MULTIRANGE) != 0
                                                  : press.inSelection && spread.options & QVSPO_DRAGSELECTION;
    SetCurrentCell(spread, press.row, press.column, !releaseDecides);
}

void SelectInSheet(Spread& spread) {
    const SpreadPress& press = spread.press;
    if (press.withShift && AllowsSeveral(spread)) {
        KeepExtendedRange(spread);
        ExtendTo(spread, press.row, press.column);
        return;
    }
    if (press.withControl && spread.options & QVSPO_MULTIRANGE) return;  // the release decides
    const bool keepsSelection = press.inSelection && spread.options & QVSPO_DRAGSELECTION;
    if (!keepsSelection || spread.area == SpreadArea::RowHeader)
        SetCurrentCell(spread, press.row, press.column, !keepsSelection);
}

void PressCellButton(Spread& spread) {
    const SpreadPress& press = spread.press;
    if (press.row >= spread.geometry.rowCount || press.column >= spread.geometry.columnCount) return;
    if (FindButtonCell(spread, press.column) && !IsList(spread)) {
        PressButtonCell(spread);
        return;
    }
    const WORD flags = spread.geometry.columns[press.column].flags;
    if (!(flags & QVSPCOL_BUTTON)) return;
    spread.press.onButton = spread.press.isOverButton = true;
    InvalidateCell(spread, press.row, press.column, QVSPREDRAW_CELL);
    QVSPREADNMHDR record{{}, press.row, press.column, press.point.x, press.point.y};
    const auto cell = CellRect(spread.geometry, press.row, press.column);
    if (cell && flags & QVSPCOL_IMAGE && !IsList(spread)) {  // a menu comes to lie below the image
        record.x = cell->left;
        record.y = cell->bottom;
    }
    Notify(spread, &record.header, QVSPN_BUTTONDOWN);
}

void PressCells(Spread& spread, POINT point, WPARAM keys, bool isLeft) {
    const bool inHeader = spread.area == SpreadArea::RowHeader;
    BeginPress(spread, point, keys, isLeft);
    SpreadPress& press = spread.press;
    if (inHeader && !(spread.style & QVSPS_ROWSELECT)) {
        EndPress(spread);
        return;
    }
    press.boundary = ScrollingArea(spread.geometry);
    if (inHeader || !PtInRect(&press.boundary, point)) press.boundary = CellsArea(spread.geometry);
    if (inHeader) press.boundary.left = 0;
    InflateRect(&press.boundary, -1, -1);
    if (press.row != QVSPREAD_ALL && press.row > LastRow(spread.geometry)) return;

    press.inSelection = IsSelected(spread, press.row, press.column);
    if (IsList(spread)) {
        SelectInList(spread);
        press.inSelection = IsSelected(spread, press.row, press.column);  // it can be dragged at once
    } else {
        SelectInSheet(spread);
    }
    press.canDrag =
        press.inSelection && (spread.options & QVSPO_DRAGSELECTION || (inHeader && spread.style & QVSPS_DRAGROWS));
    if (isLeft && !inHeader) PressCellButton(spread);
}

void TrackCellButton(Spread& spread, POINT point) {
    SpreadPress& press = spread.press;
    const bool isOver =
        RowAt(spread.geometry, point.y) == press.row && ColumnAt(spread.geometry, point.x) == press.column;
    if (isOver == std::exchange(press.isOverButton, isOver)) return;
    InvalidateCell(spread, press.row, press.column, QVSPREDRAW_CELL);
    Notify(spread, isOver ? QVSPN_BUTTONDOWN : QVSPN_BUTTONLEAVE, point);
}

/// Only another row is a goal for a drag in a list, so a shaking hand still clicks, also at the edge of its row.
bool IsAtRowOfPress(const Spread& spread, POINT point) {
    const SpreadGeometry& geometry = spread.geometry;
    const LONG from = spread.press.point.y;
    const RECT area = ClientArea(spread);
    return PtInRect(&area, point) &&
           (std::abs(point.y - from) < geometry.rowHeight / 2 || RowAt(geometry, point.y) == RowAt(geometry, from));
}

bool StillClicks(const Spread& spread, POINT point) {
    return PtInRect(&spread.press.still, point) ||
           (IsList(spread) && !spread.press.onButton && IsAtRowOfPress(spread, point));
}

void BeginMove(Spread& spread, POINT point) {
    SpreadPress& press = spread.press;
    press.hasMoved = true;
    if (press.canDrag && !press.onButton) {
        press.isDrag = true;
        press.isGridsDrag = Notify(spread, press.byRightButton ? QVSPN_BEGINRDRAG : QVSPN_BEGINDRAG, point) == 0;
    } else if (press.withControl && spread.options & QVSPO_MULTIRANGE && !IsList(spread)) {
        ToggleCell(spread, press.row, press.column);
    }
}

void MoveOverCells(Spread& spread, POINT point) {
    const SpreadPress& press = spread.press;
    if (!press.hasMoved) {
        if (StillClicks(spread, point)) return;
        BeginMove(spread, point);
    }
    const bool isOutside = !IsRectEmpty(&press.boundary) && !PtInRect(&press.boundary, point);
    if (press.onButton) {
        TrackCellButton(spread, point);
    } else if (press.isDrag) {
        if (!press.isGridsDrag || !(spread.style & QVSPS_DRAGROWS)) return;
        ShowDragCursor(spread, point);
        if (isOutside) BeginAutoScroll(spread, SpreadScrollTimer);
    } else if (AllowsSeveral(spread) && !IsList(spread)) {
        if (isOutside)
            BeginAutoScroll(spread, SpreadExtendTimer);
        else
            ExtendToPoint(spread, point);
    }
}

void ClickCell(Spread& spread, const SpreadPress& press) {
    if (press.row != QVSPREAD_ALL && press.row > LastRow(spread.geometry)) return;
    if (press.withControl && spread.options & QVSPO_MULTIRANGE) {
        if (press.withShift) return;
        ToggleCell(spread, press.row, press.column);
        SetCurrentCell(spread, press.row, press.column, false);
        Notify(spread, QVSPN_SELCHANGE);
    } else if (press.inSelection && spread.options & QVSPO_DRAGSELECTION && !press.withShift) {
        SetCurrentCell(spread, press.row, press.column, true);
    }
}

void ReleaseCells(Spread& spread, POINT point, bool isLeft) {
    const SpreadPress press = EndPress(spread);
    const DWORD row = RowAt(spread.geometry, point.y);
    // Nothing but a drag can follow a press in a list, so a shaking hand still clicks, also while rows come and go.
    const bool staysInRow = row == RowAt(spread.geometry, press.point.y);
    const bool isClick = !press.hasMoved || (IsList(spread) && !press.isDrag && staysInRow);
    if (isClick) {
        // The right button leaves the selection to the menu that it opens.
        if (isLeft) ClickCell(spread, press);
    } else if (press.isDrag) {
        const RECT area = ClientArea(spread);
        if (press.isGridsDrag && spread.style & QVSPS_DRAGROWS && PtInRect(&area, point) && row != press.row)
            Notify(spread, QVSPN_ROWSDROPPED, point);
    } else if (spread.area == SpreadArea::RowHeader && AllowsSeveral(spread)) {
        ExtendToPoint(spread, point);
    }
    if (!isLeft) {
        Notify(spread, QVSPN_RCLICK, press.point);
    } else if (press.onButton && press.isOverButton) {
        Notify(spread, press.hasMoved ? QVSPN_BUTTONCLICKMOVED : QVSPN_BUTTONCLICK, point);
        InvalidateCell(spread, press.row, press.column, QVSPREDRAW_CELL);
    }
}

// ---- Column header

/// A column that is selected from top to bottom, but not together with everything else.
bool IsWholeColumn(const Spread& spread, DWORD column) {
    const int index = RangeAt(spread, QVSPREAD_ALL, column);
    return index >= 0 && !Contains(spread.ranges[static_cast<std::size_t>(index)], QVSPREAD_ALL, QVSPREAD_ALL);
}

void PressColumnHeader(Spread& spread, POINT point, WPARAM keys, bool isLeft) {
    BeginPress(spread, point, keys, isLeft);
    SpreadPress& press = spread.press;
    press.row = QVSPREAD_ALL;
    const bool selects = (spread.style & QVSPS_COLUMNSELECT) != 0, isWhole = IsWholeColumn(spread, press.column);
    press.boundary = CellsArea(spread.geometry);
    press.boundary.top = 0;
    InflateRect(&press.boundary, -1, -1);
    if (isLeft && selects && press.withShift && AllowsSeveral(spread))
        ExtendTo(spread, QVSPREAD_ALL, press.column);
    else if (isLeft && spread.style & QVSPS_DRAGCOLUMNS && (!selects || isWhole))
        press.canDrag = press.column < spread.geometry.columnCount;
    else if (selects && !isWhole)
        SetCurrentCell(spread, QVSPREAD_ALL, press.column, true);
}

void MoveOverColumnHeader(Spread& spread, POINT point) {
    SpreadPress& press = spread.press;
    if (press.canDrag) {
        // A shaking hand still clicks. Who takes the column farther and puts it back has changed their mind.
        const RECT area = ClientArea(spread);
        const bool isNear = std::abs(point.x - press.point.x) < spread.geometry.rowHeight / 2;
        if (!press.hasMoved && isNear && PtInRect(&area, point)) return;
        press.hasMoved = press.isDrag = press.isGridsDrag = true;
        ShowDragCursor(spread, point);
    } else if (spread.style & QVSPS_COLUMNSELECT && AllowsSeveral(spread)) {
        ExtendToPoint(spread, point);
    } else {
        return;
    }
    if (!PtInRect(&press.boundary, point)) BeginAutoScroll(spread, SpreadScrollTimer);
}

void DropColumn(Spread& spread, DWORD dragged, POINT point) {
    const RECT area = ClientArea(spread);
    const bool isInside = PtInRect(&area, point);
    DWORD target = isInside ? ColumnAt(spread.geometry, point.x) : QVSPREAD_ALL;
    if (isInside && target == QVSPREAD_ALL) target = 0;
    const bool ofSelection = (spread.style & QVSPS_COLUMNSELECT) != 0;
    if (ofSelection ? !isInside || IsWholeColumn(spread, target) : target == dragged) return;
    QVSPREADNMDRAG record{{}, QVSPREAD_ALL, target, point.x, point.y, dragged, 1};
    if (ofSelection) record.row = RowAt(spread.geometry, point.y);
    Notify(spread, &record.header, QVSPN_COLUMNDROPPED);
}

void ReleaseColumnHeader(Spread& spread, POINT point, bool isLeft) {
    const SpreadPress press = EndPress(spread);
    if (!isLeft)
        Notify(spread, QVSPN_RCLICK, press.point);
    else if (press.isDrag)
        DropColumn(spread, press.column, point);
    else if (ColumnAt(spread.geometry, point.x) == press.column)
        Notify(spread, QVSPN_COLUMNCLICK, point);
    else if (spread.style & QVSPS_COLUMNSELECT && AllowsSeveral(spread))
        ExtendToPoint(spread, point);  // the columns may have scrolled under a pointer at rest
}

// ---- Dividers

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

void PressDivider(Spread& spread, POINT point, WPARAM keys) {
    BeginPress(spread, point, keys, true);
    const bool uncovers = spread.press.withShift;
    if (uncovers) spread.hotColumn = LastHiddenBehind(spread.geometry, spread.hotColumn);
    const LONG width = spread.geometry.columns[spread.hotColumn].pixelWidth;
    RECT room = ClientArea(spread);
    room.left = point.x - width + (uncovers ? 0 : 4);
    MapWindowPoints(spread.window, nullptr, reinterpret_cast<POINT*>(&room), 2);
    ClipCursor(&room);
    MoveResizeLine(spread, point.x - spread.grab);
}

void ReleaseDivider(Spread& spread, POINT point) {
    const SpreadPress press = EndPress(spread);
    if (point.x == press.point.x || spread.hotColumn >= spread.geometry.columnCount) return;
    _spreadcol& column = spread.geometry.columns[spread.hotColumn];
    ResizeColumn(column, std::max<LONG>(column.pixelWidth + point.x - press.point.x, 0), spread.geometry.digit.cx);
    RequireLayout(spread);
}

// ---- What the areas do with each act

void Press(Spread& spread, POINT point, WPARAM keys, bool isLeft) {
    if (HasCapture(spread)) return;  // the other button has it
    switch (spread.area) {
        case SpreadArea::Cells:
        case SpreadArea::RowHeader:
            PressCells(spread, point, keys, isLeft);
            break;
        case SpreadArea::ColumnHeader:
            PressColumnHeader(spread, point, keys, isLeft);
            break;
        case SpreadArea::Divider:
            if (isLeft) PressDivider(spread, point, keys);
            break;
    }
}

void Move(Spread& spread, POINT point) {
    if (!HasCapture(spread)) return;
    switch (spread.area) {
        case SpreadArea::Cells:
        case SpreadArea::RowHeader:
            MoveOverCells(spread, point);
            break;
        case SpreadArea::ColumnHeader:
            MoveOverColumnHeader(spread, point);
            break;
        case SpreadArea::Divider:
            MoveResizeLine(spread, point.x - spread.grab);
            break;
    }
}

void Release(Spread& spread, POINT point, bool isLeft) {
    if (!HasCapture(spread) || isLeft == spread.press.byRightButton) return;
    switch (spread.area) {
        case SpreadArea::Cells:
        case SpreadArea::RowHeader:
            ReleaseCells(spread, point, isLeft);
            break;
        case SpreadArea::ColumnHeader:
            ReleaseColumnHeader(spread, point, isLeft);
            break;
        case SpreadArea::Divider:
            ReleaseDivider(spread, point);
            break;
    }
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

void FitColumn(Spread& spread, DWORD column) {
    LONG width = spread.source.GetColumnWidth(&spread.source, column);
    if (width == 0) width = MeasureColumn(spread, column);
    if (width == 0) return;
    ResizeColumn(spread.geometry.columns[column], std::max(width, LeastMeasuredWidth), spread.geometry.digit.cx);
    RequireLayout(spread);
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
    if (spread.resizeLine < 0) return;
    MoveResizeLine(spread, -1);
    ClipCursor(nullptr);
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

void InvertResizeLine(const Spread& spread, HDC dc) {
    if (spread.resizeLine < 0) return;
    // On the white of the cells it comes out in the colour of the selection.
    const HBRUSH brush = CreateSolidBrush(GetSysColor(COLOR_HIGHLIGHT) ^ RGB(255, 255, 255));
    const HGDIOBJ old = SelectObject(dc, brush);
    PatBlt(dc, spread.resizeLine - 1, 0, 3, spread.geometry.client.cy, PATINVERT);
    SelectObject(dc, old);
    DeleteObject(brush);
}
