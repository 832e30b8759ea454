#include <cstdlib>

#include "kernel/controls/spread/press.h"
#include "kernel/controls/spread/selection.h"

// A list, such as that of the files: a press selects rows, and moves can only drag them.

namespace {

/// The row that was pressed is the current one, whatever becomes of the selection.
void Select(Spread& spread) {
    const SpreadPress& press = spread.press;
    if (press.withShift && AllowsSeveral(spread)) {
        KeepExtendedRange(spread);
        SetCurrentCell(spread, press.row, press.column, false);
        ExtendTo(spread, press.row, press.column);
        return;
    }
    const bool releaseDecides =
        press.withControl ? (spread.options & QVSPO_MULTIRANGE) != 0
                          : spread.options & QVSPO_DRAGSELECTION && IsSelected(spread, press.row, press.column);
    SetCurrentCell(spread, press.row, press.column, !releaseDecides);
}

void Press(Spread& spread) {
    SpreadPress& press = spread.press;
    if (IsBelowRows(spread, press)) return;
    Select(spread);
    press.inSelection = IsSelected(spread, press.row, press.column);  // what was just selected can be dragged at once
    press.canDrag = CanDragSelection(spread);
    if (IsOnCheckBox(spread)) PressCheckBox(spread, press.point);
}

/// Only another row is a goal for a drag, so a shaking hand still clicks, also at the edge of its row.
bool IsAtRowOfPress(const Spread& spread, POINT point) {
    const SpreadGeometry& geometry = spread.geometry;
    const LONG from = spread.press.point.y;
    return IsInWindow(spread, point) &&
           (std::abs(point.y - from) < geometry.rowHeight / 2 || RowAt(geometry, point.y) == RowAt(geometry, from));
}

void Move(Spread& spread, POINT point) {
    SpreadPress& press = spread.press;
    if (!press.hasMoved) {
        if (PtInRect(&press.still, point) || (!press.onButton && IsAtRowOfPress(spread, point))) return;
        press.hasMoved = true;
        if (press.canDrag) BeginDrag(spread, point);
    }
    if (press.onButton)
        TrackCheckBox(spread, point);
    else if (press.isDrag)
        DragRows(spread, point);
}

void Release(Spread& spread, const SpreadPress& press, POINT point) {
    // A hand that slips and comes back still clicks, also while rows come and go under it.
    const bool isBack = RowAt(spread.geometry, point.y) == RowAt(spread.geometry, press.point.y);
    if (press.isDrag)
        DropRows(spread, press, point);
    else if (!press.hasMoved || isBack)
        ClickCell(spread, press);
    else if (spread.area == SpreadArea::RowHeader && AllowsSeveral(spread))
        ExtendToPoint(spread, point);
    if (press.isOverButton) ClickCheckBox(spread, press, point);
}

}  // namespace

const PressHandler ListPress{Press, Move, Release};
