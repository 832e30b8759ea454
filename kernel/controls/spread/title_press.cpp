#include <cstdlib>

#include "kernel/controls/spread/press.h"
#include "kernel/controls/spread/scrolling.h"
#include "kernel/controls/spread/selection.h"

// The column header: a press on a title sorts, selects the column, or takes it to another place.

namespace {

/// A column that is selected from top to bottom, but not together with everything else.
bool IsWholeColumn(const Spread& spread, DWORD column) {
    const int index = RangeAt(spread, QVSPREAD_ALL, column);
    return index >= 0 && !Contains(spread.ranges[static_cast<std::size_t>(index)], QVSPREAD_ALL, QVSPREAD_ALL);
}

void Press(Spread& spread) {
    SpreadPress& press = spread.press;
    press.row = QVSPREAD_ALL;
    const bool isLeft = !press.byRightButton;
    const bool selects = (spread.style & QVSPS_COLUMNSELECT) != 0, isWhole = IsWholeColumn(spread, press.column);
    if (isLeft && selects && press.withShift && AllowsSeveral(spread))
        ExtendTo(spread, QVSPREAD_ALL, press.column);
    else if (isLeft && spread.style & QVSPS_DRAGCOLUMNS && (!selects || isWhole))
        press.canDrag = press.column < spread.geometry.columnCount;
    else if (selects && !isWhole)
        SetCurrentCell(spread, QVSPREAD_ALL, press.column, true);
}

void Move(Spread& spread, POINT point) {
    SpreadPress& press = spread.press;
    if (press.canDrag) {
        // A shaking hand still clicks. Who takes the column farther and puts it back has changed their mind.
        const bool isNear = std::abs(point.x - press.point.x) < spread.geometry.rowHeight / 2;
        if (!press.hasMoved && isNear && IsInWindow(spread, point)) return;
        press.hasMoved = press.isDrag = press.isGridsDrag = true;
        ShowDragCursor(spread, point);
    } else if (spread.style & QVSPS_COLUMNSELECT && AllowsSeveral(spread)) {
        ExtendToPoint(spread, point);
    } else {
        return;
    }
    if (IsBeyondBoundary(press, point)) BeginAutoScroll(spread, SpreadScrollTimer);
}

void DropColumn(Spread& spread, DWORD dragged, POINT point) {
    const bool isInside = IsInWindow(spread, point);
    DWORD target = isInside ? ColumnAt(spread.geometry, point.x) : QVSPREAD_ALL;
    if (isInside && target == QVSPREAD_ALL) target = 0;
    const bool ofSelection = (spread.style & QVSPS_COLUMNSELECT) != 0;
    if (ofSelection ? !isInside || IsWholeColumn(spread, target) : target == dragged) return;
    QVSPREADNMDRAG record{{}, QVSPREAD_ALL, target, point.x, point.y, dragged, 1};
    if (ofSelection) record.row = RowAt(spread.geometry, point.y);
    Notify(spread, &record.header, QVSPN_COLUMNDROPPED);
}

void Release(Spread& spread, const SpreadPress& press, POINT point) {
    if (press.byRightButton) return;
    if (press.isDrag)
        DropColumn(spread, press.column, point);
    else if (ColumnAt(spread.geometry, point.x) == press.column)
        Notify(spread, QVSPN_COLUMNCLICK, point);
    else if (spread.style & QVSPS_COLUMNSELECT && AllowsSeveral(spread))
        ExtendToPoint(spread, point);  // the columns may have scrolled under a pointer at rest
}

}  // namespace

const PressHandler TitlePress{Press, Move, Release};
