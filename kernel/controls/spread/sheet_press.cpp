#include "kernel/controls/spread/cell_controls.h"
#include "kernel/controls/spread/press.h"
#include "kernel/controls/spread/scrolling.h"
#include "kernel/controls/spread/selection.h"

// A sheet, such as that of the metadata: a press selects a cell, and moves extend the selection from there.

namespace {

void Select(Spread& spread) {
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

void PressButton(Spread& spread) {
    const SpreadPress& press = spread.press;
    if (press.byRightButton || press.row >= spread.geometry.rowCount) return;
    if (FindButtonCell(spread, press.column)) return PressButtonCell(spread);
    if (!IsOnCheckBox(spread)) return;
    const bool isImage = (spread.geometry.columns[press.column].flags & QVSPCOL_IMAGE) != 0;
    const auto cell = CellRect(spread.geometry, press.row, press.column);
    // A menu comes to lie below the image.
    PressCheckBox(spread, isImage && cell ? POINT{cell->left, cell->bottom} : press.point);
}

void Press(Spread& spread) {
    SpreadPress& press = spread.press;
    if (IsBelowRows(spread, press)) return;
    press.inSelection = IsSelected(spread, press.row, press.column);
    Select(spread);
    press.canDrag = CanDragSelection(spread);
    PressButton(spread);
}

void Move(Spread& spread, POINT point) {
    SpreadPress& press = spread.press;
    if (!press.hasMoved) {
        if (PtInRect(&press.still, point)) return;
        press.hasMoved = true;
        if (press.canDrag)
            BeginDrag(spread, point);
        else if (press.withControl && spread.options & QVSPO_MULTIRANGE)
            ToggleCell(spread, press.row, press.column);
    }
    if (press.onButton) return TrackCheckBox(spread, point);
    if (press.isDrag) return DragRows(spread, point);
    if (!AllowsSeveral(spread)) return;
    if (IsBeyondBoundary(press, point))
        BeginAutoScroll(spread, SpreadExtendTimer);
    else
        ExtendToPoint(spread, point);
}

void Release(Spread& spread, const SpreadPress& press, POINT point) {
    if (press.isDrag)
        DropRows(spread, press, point);
    else if (!press.hasMoved)
        ClickCell(spread, press);
    else if (spread.area == SpreadArea::RowHeader && AllowsSeveral(spread))
        ExtendToPoint(spread, point);
    if (press.isOverButton) ClickCheckBox(spread, press, point);
}

}  // namespace

const PressHandler SheetPress{Press, Move, Release};
