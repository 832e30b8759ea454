#include "kernel/controls/spread/selection.h"

#include <algorithm>

#include "kernel/controls/spread/edit.h"

namespace {

bool IsBetween(DWORD index, DWORD a, DWORD b) {
    return a == QVSPREAD_ALL || b == QVSPREAD_ALL || (index >= std::min(a, b) && index <= std::max(a, b));
}

/// A header can be selected only where the style says so; elsewhere the cell that comes first in view stands for it.
void SettleOnCell(const Spread& spread, DWORD& row, DWORD& column) {
    if (row == QVSPREAD_ALL && column == QVSPREAD_ALL) return;
    if (row == QVSPREAD_ALL && !(spread.style & QVSPS_COLUMNSELECT)) row = spread.geometry.down.position;
    if (column == QVSPREAD_ALL && !(spread.style & QVSPS_ROWSELECT)) column = spread.geometry.across.position;
}

void InvalidateCurrent(Spread& spread) {
    InvalidateRange(spread, {spread.currentRow, spread.currentColumn, spread.currentRow, spread.currentColumn});
}

/// One row further towards another.
DWORD Towards(DWORD row, DWORD target) { return row < target ? row + 1 : row - 1; }

void TakeOut(Spread& spread, int index, DWORD row) {
    QVSPREADRANGE& range = spread.ranges[static_cast<std::size_t>(index)];
    if (range.firstRow == QVSPREAD_ALL || range.secondRow == QVSPREAD_ALL) {
        range.firstRow = 0;
        range.secondRow = LastRow(spread.geometry);
    }
    if (range.firstRow == range.secondRow) {
        spread.ranges.erase(spread.ranges.begin() + index);
    } else if (row == range.firstRow) {
        range.firstRow = Towards(row, range.secondRow);
    } else if (row == range.secondRow) {
        range.secondRow = Towards(row, range.firstRow);
    } else {
        QVSPREADRANGE rest = range;
        rest.firstRow = Towards(row, range.secondRow);
        range.secondRow = Towards(row, range.firstRow);
        spread.ranges.push_back(rest);
    }
}

}  // namespace

bool Contains(const QVSPREADRANGE& range, DWORD row, DWORD column) {
    return (range.firstRow == QVSPREAD_ALL && range.firstColumn == QVSPREAD_ALL) ||
           (range.secondRow == QVSPREAD_ALL && range.secondColumn == QVSPREAD_ALL) ||
           (IsBetween(row, range.firstRow, range.secondRow) &&
            IsBetween(column, range.firstColumn, range.secondColumn));
}

int RangeAt(const Spread& spread, DWORD row, DWORD column) {
    const auto found = std::find_if(spread.ranges.begin(), spread.ranges.end(),
                                    [=](const QVSPREADRANGE& range) { return Contains(range, row, column); });
    return found == spread.ranges.end() ? -1 : static_cast<int>(found - spread.ranges.begin());
}

QVSPREADRANGE CurrentRange(const Spread& spread) {
    const int index = RangeAt(spread, spread.currentRow, spread.currentColumn);
    if (index >= 0) return spread.ranges[static_cast<std::size_t>(index)];
    return {spread.currentRow, spread.currentColumn, spread.currentRow, spread.currentColumn};
}

void SetCurrentCell(Spread& spread, DWORD row, DWORD column, bool selects) {
    EndEdit(spread);
    const bool isCorner = row == QVSPREAD_ALL && column == QVSPREAD_ALL;
    if (isCorner && !(spread.options & QVSPO_DRAGSELECTION) &&
        (!AllowsSeveral(spread) || IsSelected(spread, row, column))) {
        row = spread.geometry.down.position;
        column = spread.geometry.across.position;
    }
    SettleOnCell(spread, row, column);
    if (SelectsWholeRows(spread)) column = QVSPREAD_ALL;
    if (SelectsWholeColumns(spread)) row = QVSPREAD_ALL;

    const QVSPREADRANGE cell{row, column, row, column};
    const bool changesSelection = selects && !(spread.ranges.size() == 1 && spread.ranges.front() == cell);
    if (changesSelection) {
        InvalidateRanges(spread);
        spread.ranges = {cell};
        InvalidateRange(spread, cell);
    }
    if (selects) {
        spread.extended = 0;
        spread.anchorRow = row;
        spread.anchorColumn = column;
    }
    if (row != spread.currentRow || column != spread.currentColumn) {
        InvalidateCurrent(spread);
        spread.currentRow = row;
        spread.currentColumn = column;
        InvalidateCurrent(spread);
        Notify(spread, QVSPN_CURRENTCELL);
    }
    if (changesSelection) Notify(spread, QVSPN_SELCHANGE);
}

void ExtendTo(Spread& spread, DWORD row, DWORD column) {
    EndEdit(spread);
    const bool isNew = spread.extended < 0;
    if (isNew) {
        spread.extended = static_cast<int>(spread.ranges.size());
        spread.ranges.push_back({spread.anchorRow, spread.anchorColumn, spread.anchorRow, spread.anchorColumn});
    }
    const QVSPREADRANGE before = spread.ranges[static_cast<std::size_t>(spread.extended)];
    if (!(spread.style & QVSPS_MULTIROW)) row = before.firstRow;
    // Ranges that are picked one by one stay within a column.
    if (!(spread.style & QVSPS_MULTICOLUMN) || spread.options & QVSPO_MULTIRANGE) column = before.firstColumn;
    SettleOnCell(spread, row, column);
    if (SelectsWholeRows(spread)) column = QVSPREAD_ALL;
    if (!isNew && row == before.secondRow && column == before.secondColumn) return;

    const QVSPREADRANGE after{before.firstRow, before.firstColumn, row, column};
    spread.ranges[static_cast<std::size_t>(spread.extended)] = after;
    InvalidateRange(spread, before);
    InvalidateRange(spread, after);
    Notify(spread, QVSPN_SELCHANGE);
}

void KeepExtendedRange(Spread& spread) {
    InvalidateRanges(spread);
    if (spread.extended < 0) {
        spread.ranges.clear();
        return;
    }
    spread.ranges = {spread.ranges[static_cast<std::size_t>(spread.extended)]};
    spread.extended = 0;
}

void ToggleCell(Spread& spread, DWORD row, DWORD column) {
    if (!spread.ranges.empty()) {
        if (!(spread.style & QVSPS_MULTIROW)) row = spread.ranges.front().firstRow;
        if (!(spread.style & QVSPS_MULTICOLUMN)) column = spread.ranges.front().firstColumn;
    }
    if (SelectsWholeRows(spread)) column = QVSPREAD_ALL;
    spread.anchorRow = row;
    spread.anchorColumn = column;
    InvalidateRanges(spread);
    if (const int index = RangeAt(spread, row, column); index >= 0) {
        TakeOut(spread, index, row);
        spread.extended = -1;
    } else {
        spread.extended = static_cast<int>(spread.ranges.size());
        spread.ranges.push_back({row, column, row, column});
        InvalidateRange(spread, spread.ranges.back());
    }
}

void SetSelection(Spread& spread, const SpreadSelection& selection) {
    if (spread == selection) return;
    const bool movesCurrent =
        spread.currentRow != selection.currentRow || spread.currentColumn != selection.currentColumn;
    InvalidateRanges(spread);
    InvalidateCurrent(spread);
    static_cast<SpreadSelection&>(spread) = selection;
    InvalidateRanges(spread);
    InvalidateCurrent(spread);
    if (movesCurrent) Notify(spread, QVSPN_CURRENTCELL);
    Notify(spread, QVSPN_SELCHANGE);
}
