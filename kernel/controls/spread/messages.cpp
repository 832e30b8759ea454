#include "kernel/controls/spread/messages.h"

#include <algorithm>
#include <cstring>
#include <span>
#include <utility>

#include "kernel/controls/spread/commands.h"
#include "kernel/controls/spread/edit.h"
#include "kernel/controls/spread/mouse.h"
#include "kernel/controls/spread/scrolling.h"
#include "kernel/controls/spread/selection.h"
#include "platform/base/text.h"

namespace {

LRESULT Packed(DWORD row, DWORD column) { return static_cast<LRESULT>(MAKELONG(row, column)); }

/// Headers only where the grid allows them, and nothing beyond the last row or column.
DWORD ValidRow(const Spread& spread, WPARAM row, bool allowsAll) {
    if (row == QVSPREAD_ALL && allowsAll) return QVSPREAD_ALL;
    return row < QVSPREAD_MAXINDEX ? std::min(static_cast<DWORD>(row), LastRow(spread.geometry)) : 0;
}
DWORD ValidColumn(const Spread& spread, DWORD column, bool allowsAll) {
    if (column == QVSPREAD_ALL && allowsAll) return QVSPREAD_ALL;
    const DWORD count = spread.geometry.columnCount;
    return column < QVSPREAD_MAXINDEX && count ? std::min(column, count - 1) : 0;
}
DWORD WishedRow(const Spread& spread, WPARAM row) {
    return ValidRow(spread, row, (spread.style & QVSPS_MULTIROW) != 0);
}
DWORD WishedColumn(const Spread& spread, LPARAM column) {
    return ValidColumn(spread, LOWORD(static_cast<DWORD>(column)), (spread.style & QVSPS_MULTICOLUMN) != 0);
}

bool IsCell(const Spread& spread, DWORD row, DWORD column) {
    return row < spread.geometry.rowCount && column < spread.geometry.columnCount;
}

// ---- Columns

QVSPREADLAYOUT Columns(const Spread& spread) {
    const SpreadGeometry& geometry = spread.geometry;
    return {geometry.columnCount, spread.columnCapacity, geometry.frozen, geometry.columns, spread.titles};
}

_spreadcol* SetColumns(Spread& spread, const QVSPREADLAYOUT& layout) {
    EndEdit(spread);
    SpreadGeometry& geometry = spread.geometry;
    const bool hasFewer = layout.count < geometry.columnCount;
    _spreadcol* const before = std::exchange(geometry.columns, layout.columns);
    geometry.columnCount = layout.count;
    geometry.frozen = std::min(layout.frozen, layout.count);
    spread.columnCapacity = layout.capacity;
    spread.titles = layout.titles ? layout.titles : "";
    spread.sliders.clear();
    RequireLayout(spread);
    if (hasFewer) {
        geometry.across.position = geometry.frozen;
        if (!SelectsWholeRows(spread)) SetCurrentCell(spread, spread.currentRow, 0, true);
    }
    return before;
}

void MoveColumns(Spread& spread, DWORD target, const QVSPREADRANGE* range) {
    const std::span columns(spread.geometry.columns, spread.geometry.columnCount);
    const int index = RangeAt(spread, spread.currentRow, spread.currentColumn);
    const bool movesSelection = !range && index >= 0;
    if (movesSelection) range = &spread.ranges[static_cast<std::size_t>(index)];
    if (!range || (movesSelection && range->firstRow != QVSPREAD_ALL)) return;
    const auto [first, last] = std::minmax({range->firstColumn, range->secondColumn});
    const DWORD end = std::min(last + 1, static_cast<DWORD>(columns.size()));
    if (first >= end || target > columns.size() || (target >= first && target <= end)) return;

    EndEdit(spread);
    const auto at = [&](DWORD column) { return columns.begin() + column; };
    if (target < first)
        std::rotate(at(target), at(first), at(end));
    else
        std::rotate(at(first), at(end), at(target));
    if (movesSelection) {
        const DWORD moved = target < first ? target : target - (end - first);
        QVSPREADRANGE& selected = spread.ranges[static_cast<std::size_t>(index)];
        selected.firstColumn = spread.currentColumn = spread.anchorColumn = moved;
        selected.secondColumn = moved + (end - first) - 1;
    }
    spread.sliders.clear();
    RequireLayout(spread);
}

// ---- Selection

QVSPREADRANGE Normalised(const Spread& spread, const QVSPREADRANGE& range) {
    const auto span = [](DWORD a, DWORD b, DWORD count) -> std::pair<DWORD, DWORD> {
        if (a == QVSPREAD_ALL || b == QVSPREAD_ALL) return {0, count};
        return {std::min(a, b), std::min(std::max(a, b), count)};
    };
    const auto [top, bottom] = span(range.firstRow, range.secondRow, spread.geometry.rowCount);
    const auto [left, right] = span(range.firstColumn, range.secondColumn, spread.geometry.columnCount);
    return {top, left, bottom, right};
}

LRESULT GetSelection(const Spread& spread, WPARAM form, void* out) {
    if (!out) return Packed(spread.currentRow, spread.currentColumn);
    const QVSPREADRANGE range = CurrentRange(spread), normalised = Normalised(spread, range);
    const bool isSingle =
        normalised.firstRow == normalised.secondRow && normalised.firstColumn == normalised.secondColumn;
    switch (form) {
        case QVSPSELECTION_RANGE:
            *static_cast<QVSPREADRANGE*>(out) = range;
            return !isSingle;
        case QVSPSELECTION_NORMALISED:
            *static_cast<QVSPREADRANGE*>(out) = normalised;
            return !isSingle;
        case QVSPSELECTION_EXTENT: {
            const SpreadGeometry& geometry = spread.geometry;
            const DWORD rows = std::min(normalised.secondRow + 1, geometry.rowCount) -
                               std::min(normalised.firstRow, geometry.rowCount);
            const DWORD columns = std::min(normalised.secondColumn + 1, geometry.columnCount) -
                                  std::min(normalised.firstColumn, geometry.columnCount);
            *static_cast<QVSPREADEXTENT*>(out) = {
                spread.currentRow, spread.currentColumn, normalised.firstRow, normalised.firstColumn, rows, columns};
            return rows > 1 || columns > 1;
        }
        default:
            return 0;
    }
}

LRESULT SelectCell(Spread& spread, DWORD row, DWORD column) {
    ScrollIntoView(spread, row, column);
    SetCurrentCell(spread, row, column, true);
    return Packed(spread.currentRow, spread.currentColumn);
}

LRESULT SelectionEnd(const Spread& spread) {
    const QVSPREADRANGE range = CurrentRange(spread);
    return Packed(range.secondRow, range.secondColumn);
}

LRESULT SetRanges(Spread& spread, std::size_t count, const QVSPREADRANGE* ranges) {
    InvalidateAll(spread);
    if (!(spread.options & QVSPO_MULTIRANGE)) return FALSE;
    spread.ranges.assign(ranges, ranges + count);
    spread.extended = count ? 0 : -1;
    spread.anchorRow = count ? ranges->firstRow : spread.currentRow;
    spread.anchorColumn = count ? ranges->firstColumn : spread.currentColumn;
    return TRUE;
}

LRESULT GetSelectionState(const Spread& spread, QVSPREADSELECTION* out) {
    if (!out) return FALSE;
    if (!out->ranges) {
        out->count = static_cast<DWORD>(spread.ranges.size());
        return TRUE;
    }
    if (out->count <= spread.ranges.size()) return FALSE;
    const SpreadGeometry& geometry = spread.geometry;
    *out = {geometry.down.position, geometry.across.position, spread.anchorRow, spread.anchorColumn,
            spread.currentRow,      spread.currentColumn,     out->count,       out->ranges};
    std::copy(spread.ranges.begin(), spread.ranges.end(), out->ranges);
    return TRUE;
}

void SetSelectionState(Spread& spread, const QVSPREADSELECTION* state) {
    if (!state) return;
    EndEdit(spread);
    const auto row = [&](DWORD index) { return ValidRow(spread, index, true); };
    const auto column = [&](DWORD index) { return ValidColumn(spread, index, true); };
    SpreadSelection selection{.currentRow = row(state->currentRow),
                              .currentColumn = column(state->currentColumn),
                              .anchorRow = row(state->anchorRow),
                              .anchorColumn = column(state->anchorColumn),
                              .ranges = {},
                              .extended = -1};
    for (const QVSPREADRANGE& range : std::span(state->ranges, state->ranges ? state->count : 0))
        selection.ranges.push_back(
            {row(range.firstRow), column(range.firstColumn), row(range.secondRow), column(range.secondColumn)});
    SetSelection(spread, selection);
    FindRowOfPress(spread);
    ScrollTo(spread, row(state->topRow), column(state->firstScrolledColumn));
}

// ---- View

LRESULT GetView(const Spread& spread, std::size_t size, void* out) {
    if (!out) return sizeof(QVSPREADVIEW);
    const QVSPREADRANGE range = CurrentRange(spread);
    const QVSPREADVIEW view{range.firstRow,
                            range.firstColumn,
                            spread.style & QVSPS_MULTIROW ? range.secondRow : range.firstRow,
                            spread.style & QVSPS_MULTICOLUMN ? range.secondColumn : range.firstColumn,
                            spread.geometry.down.position,
                            spread.geometry.across.position};
    std::memset(out, 0, size);
    std::memcpy(out, &view, std::min(size, sizeof view));
    return sizeof view;
}

LRESULT SetView(Spread& spread, std::size_t size, const void* in) {
    if (!in) return sizeof(QVSPREADVIEW);
    QVSPREADVIEW view{};
    std::memcpy(&view, in, std::min(size, sizeof view));
    SetCurrentCell(spread, ValidRow(spread, view.firstRow, true), ValidColumn(spread, view.firstColumn, true), true);
    if (AllowsSeveral(spread))
        ExtendTo(spread, ValidRow(spread, view.secondRow, true), ValidColumn(spread, view.secondColumn, true));
    ScrollTo(spread, ValidRow(spread, view.topRow, false), ValidColumn(spread, view.firstScrolledColumn, false));
    return sizeof view;
}

LRESULT SetTopRow(Spread& spread, WPARAM row) {
    const SpreadScroll& down = spread.geometry.down;
    const DWORD before = down.position;
    ScrollTo(spread, row < QVSPREAD_MAXINDEX ? std::min(static_cast<DWORD>(row), down.range) : 0, QVSPREAD_ALL);
    return before;
}

LRESULT SetFrozenColumns(Spread& spread, WPARAM count) {
    SpreadGeometry& geometry = spread.geometry;
    const DWORD before = std::exchange(geometry.frozen, std::min(static_cast<DWORD>(count), geometry.columnCount));
    if (geometry.across.position == before) geometry.across.position = geometry.frozen;
    RequireLayout(spread);
    return before;
}

void Redraw(Spread& spread, const RECT& area, bool atOnce) {
    InvalidateRect(spread.window, &area, TRUE);
    if (atOnce) UpdateWindow(spread.window);
}

void RedrawCells(Spread& spread, WPARAM row, LPARAM column) {
    const auto columnAndMode = static_cast<DWORD>(column);
    if (const auto area = CellRect(spread.geometry, LOWORD(row), LOWORD(columnAndMode)))
        Redraw(spread, *area, HIWORD(columnAndMode) != 0);
}

void LockPainting(Spread& spread, bool locks) {
    EndEdit(spread);
    spread.state = locks ? SpreadState::Locked : SpreadState::Idle;
    if (!locks) InvalidateAll(spread);
}

// ---- Headers and size

void SetHeaderOptions(Spread& spread, QVSPREADHEADER* header) {
    if (!header) return;
    if (header->extraHeaderWidth != spread.extraHeaderWidth || header->numberLimit != -1) {
        spread.numberLimit = header->numberLimit;
        spread.headerDigits = header->digits;
        spread.extraHeaderWidth = header->extraHeaderWidth;
        spread.extraRowHeight = header->extraRowHeight;
    }
    if (header->flags & QVSPHEADER_NOAPPENDROW) spread.geometry.hasAppendRow = false;
    if (header->flags & QVSPHEADER_APPENDROW) spread.geometry.hasAppendRow = true;
    if (header->flags & QVSPHEADER_SIZEBYROWS) spread.sizesHeaderByRows = true;
    if (header->flags & QVSPHEADER_NOCOLUMNHEADER) spread.hasColumnHeader = false;
    RequireLayout(spread);
    UpdateLayout(spread);
}

void GetHeaderMetrics(const Spread& spread, QVSPREADHEADER* out) {
    if (!out) return;
    out->numberLimit = spread.numberLimit;
    out->rowHeaderWidth = spread.geometry.rowHeaderWidth;
    out->columnHeaderHeight = spread.geometry.columnHeaderHeight;
}

/// Makes the window as high as a number of whole rows; 0 takes as many as fit now.
void FitRows(Spread& spread, WPARAM rows) {
    const SpreadGeometry& geometry = spread.geometry;
    RECT window{}, client{};
    GetWindowRect(spread.window, &window);
    GetClientRect(spread.window, &client);
    const LONG around = window.bottom - window.top - client.bottom + geometry.columnHeaderHeight;
    const LONG count = rows ? static_cast<LONG>(rows) : (window.bottom - window.top - around) / geometry.rowHeight;
    SetWindowPos(spread.window, nullptr, 0, 0, window.right - window.left, around + count * geometry.rowHeight,
                 SWP_NOMOVE | SWP_NOZORDER | SWP_NOACTIVATE);
}

void GetIdealSize(const Spread& spread, const SIZE& available, SIZE& out) {
    const SpreadGeometry& geometry = spread.geometry;
    out = IdealSize(geometry);
    const LONG height = out.cy;
    if (available.cx < out.cx && geometry.columnCount > 1) out.cy += GetSystemMetrics(SM_CYHSCROLL);
    if (available.cy < height && geometry.rowCount > 1) out.cx += GetSystemMetrics(SM_CXVSCROLL);
}

// ---- Rows and cells

LRESULT GetCellText(Spread& spread, std::size_t size, LPSTR out) {
    const QVSPREADRANGE range = CurrentRange(spread);
    std::string_view text;
    if (IsCell(spread, range.firstRow, range.firstColumn)) {
        spread.source.GetRow(&spread.source, range.firstRow);
        text = TextOf(*spread.source.GetCell(&spread.source, range.firstRow, range.firstColumn, QVSPPURPOSE_PAINT));
    }
    if (out && size) {
        const std::size_t length = CutAtCharacter(text, size - 1);
        text.copy(out, length);
        out[length] = '\0';
    }
    return static_cast<LRESULT>(text.size());
}

const QVSPREADROW* GetRow(Spread& spread, WPARAM wish) {
    static const QVSPREADROW None{};
    const DWORD row = static_cast<LONG>(wish) == -1 ? spread.currentRow : static_cast<DWORD>(wish);
    return row < spread.geometry.rowCount ? spread.source.GetRow(&spread.source, row) : &None;
}

void QueryCell(Spread& spread, QVSPREADQUERY* query) {
    if (!query) return;
    query->rowRecord = *spread.source.GetRow(&spread.source, query->row);
    const QVSPREADCELL& cell = *spread.source.GetCell(&spread.source, query->row, query->column, query->purpose);
    query->text = cell.text;
    query->length = cell.length;
    query->isFilled = 1;
}

LRESULT TakeSource(Spread& spread, const QVSPREADSOURCE* source) {
    CancelEdit(spread);  // what was typed belongs to the old source, which may be gone
    SetSource(spread, source);
    if (source) {
        UpdateLayout(spread);
        RequeryRows(spread, 0);
        if (spread.state == SpreadState::NoSource) spread.state = SpreadState::Idle;
        RequireLayout(spread);
    } else {
        spread.state = SpreadState::Locked;
    }
    return sizeof(QVSPREADSOURCE);
}

template <typename Record>
Record* As(LPARAM lParam) {
    return reinterpret_cast<Record*>(lParam);
}

LRESULT AsAnswer(const void* pointer) { return reinterpret_cast<LRESULT>(pointer); }

}  // namespace

LRESULT Spread_MessageHandler(Spread& spread, UINT message, WPARAM wParam, LPARAM lParam) {
    SpreadGeometry& geometry = spread.geometry;
    // The old source may be gone by now, and must not be asked.
    if (message != QVSPM_SETSOURCE && message != QVSPM_SETREDRAWLOCK) UpdateLayout(spread);
    switch (message) {
        case QVSPM_SETFLAG:
            return std::exchange(spread.clientFlag, wParam != 0);

        case QVSPM_MOVECOLUMNS:
            MoveColumns(spread, static_cast<DWORD>(wParam), As<const QVSPREADRANGE>(lParam));
            return 0;
        case QVSPM_GETCOLUMNCOUNT:
            return geometry.columnCount;
        case QVSPM_GETCOLUMNS:
            if (lParam) *As<QVSPREADLAYOUT>(lParam) = Columns(spread);
            return AsAnswer(geometry.columns);
        case QVSPM_SETCOLUMNS:
            return AsAnswer(SetColumns(spread, *As<const QVSPREADLAYOUT>(lParam)));
        case QVSPM_MEASURECOLUMNS:
            if (const auto* const layout = As<const QVSPREADLAYOUT>(lParam))
                LayOutColumns(geometry, layout->columns, layout->count);
            return 0;
        case QVSPM_GETFROZENCOLUMNS:
            return geometry.frozen;
        case QVSPM_FREECELLCONTROLS:
            spread.sliders.clear();
            return 0;
        case QVSPM_SETFROZENCOLUMNS:
            return SetFrozenColumns(spread, wParam);
        case QVSPM_SETSORTINDICATOR:
            spread.sortsDown = wParam != 0;
            spread.sortColumn = std::min(static_cast<DWORD>(lParam), geometry.columnCount);
            InvalidateAll(spread);
            return spread.sortColumn;

        case QVSPM_GETSELECTION:
            return GetSelection(spread, wParam, As<void>(lParam));
        case QVSPM_SETCURRENTCELL:
            return SelectCell(spread, WishedRow(spread, wParam), WishedColumn(spread, lParam));
        case QVSPM_ENSUREVISIBLE:
            ScrollIntoView(spread, WishedRow(spread, wParam), WishedColumn(spread, lParam));
            return 0;
        case QVSPM_GETSELECTIONEND:
            return SelectionEnd(spread);
        case QVSPM_SETSELECTIONEND: {
            const DWORD row = ValidRow(spread, wParam, false);
            const DWORD column = ValidColumn(spread, LOWORD(static_cast<DWORD>(lParam)), false);
            ScrollIntoView(spread, row, column);
            ExtendTo(spread, row, column);
            return SelectionEnd(spread);
        }
        case QVSPM_GETRANGECOUNT:
            return static_cast<LRESULT>(spread.ranges.size());
        case QVSPM_GETRANGES:
            if (wParam < spread.ranges.size()) return FALSE;
            std::copy(spread.ranges.begin(), spread.ranges.end(), As<QVSPREADRANGE>(lParam));
            return TRUE;
        case QVSPM_SETRANGES:
            return SetRanges(spread, wParam, As<const QVSPREADRANGE>(lParam));
        case QVSPM_GETSELECTIONSTATE:
            return GetSelectionState(spread, As<QVSPREADSELECTION>(lParam));
        case QVSPM_SETSELECTIONSTATE:
            SetSelectionState(spread, As<const QVSPREADSELECTION>(lParam));
            return 0;

        case QVSPM_GETSOURCE:
            if (lParam) *As<QVSPREADSOURCE>(lParam) = spread.source;
            return sizeof(QVSPREADSOURCE);
        case QVSPM_SETSOURCE:
            return TakeSource(spread, As<const QVSPREADSOURCE>(lParam));
        case QVSPM_REQUERYROWS:
            return RequeryRows(spread, 0);
        case QVSPM_ROWSCHANGED:
            return RequeryRows(spread, static_cast<DWORD>(wParam));
        case QVSPM_GETROWCOUNT:
            return geometry.rowCount;
        case QVSPM_GETROW:
            return AsAnswer(GetRow(spread, wParam));
        case QVSPM_GETCELLTEXT:
            return GetCellText(spread, wParam, As<char>(lParam));
        case QVSPM_SETCELLTEXT:
            if (IsCell(spread, spread.currentRow, spread.currentColumn))
                SetCellText(spread, spread.currentRow, spread.currentColumn, As<const char>(lParam),
                            static_cast<DWORD>(wParam));
            return 0;
        case QVSPM_QUERYCELL:
            QueryCell(spread, As<QVSPREADQUERY>(lParam));
            return 0;
        case QVSPM_SETCELLTEXTEX:
            if (const auto* const query = As<const QVSPREADQUERY>(lParam))
                SetCellText(spread, query->row, query->column, query->text, query->purpose);
            return 0;
        case QVSPM_CANEDITCELL: {
            const auto* const query = As<const QVSPREADQUERY>(lParam);
            return query ? spread.source.CanEdit(&spread.source, query->row, query->column, query->purpose) : FALSE;
        }

        case QVSPM_BEGINEDIT:
            BeginEdit(spread);
            return 0;
        case QVSPM_ENDEDIT:
            EndEdit(spread);
            return 0;
        case QVSPM_GETEDITWINDOW:
            return AsAnswer(spread.edit);
        case QVSPM_GETCOMMANDSTATE:
            return AvailableCommands(spread);
        case QVSPM_CANUNDO:
            return CanUndo(spread);
        case QVSPM_UNDO:
            return Undo(spread);

        case QVSPM_GETNOTIFYWINDOW:
            return AsAnswer(spread.notifyWindow);
        case QVSPM_SETNOTIFYWINDOW: {
            const auto window = reinterpret_cast<HWND>(wParam);
            return AsAnswer(IsWindow(window) ? std::exchange(spread.notifyWindow, window) : spread.notifyWindow);
        }
        case QVSPM_NOTIFY:
            return Notify(spread, LOWORD(wParam));

        case QVSPM_GETTOPROW:
            return geometry.down.position;
        case QVSPM_SETTOPROW:
            return SetTopRow(spread, wParam);
        case QVSPM_GETVIEWSTATE:
            return GetView(spread, wParam, As<void>(lParam));
        case QVSPM_SETVIEWSTATE:
            return SetView(spread, wParam, As<const void>(lParam));
        case QVSPM_HITTEST:
            return Packed(RowAt(geometry, static_cast<LONG>(lParam)), ColumnAt(geometry, static_cast<LONG>(wParam)));
        case QVSPM_SETSCROLLING:
            geometry.scrollsAcross = wParam != 0;
            geometry.scrollsDown = lParam != 0;
            return 0;
        case QVSPM_ENABLESCROLLBAR:
            EnableScrollBar(spread.window, LOWORD(wParam), static_cast<UINT>(lParam));
            return 0;

        case QVSPM_REDRAWCELLS:
            RedrawCells(spread, wParam, lParam);
            return 0;
        case QVSPM_REDRAWCELL:
            InvalidateCell(spread, static_cast<DWORD>(wParam), LOWORD(static_cast<DWORD>(lParam)),
                           HIWORD(static_cast<DWORD>(lParam)));
            return 0;
        case QVSPM_REDRAWRANGE:
            Redraw(spread, RangeRect(geometry, *As<const QVSPREADRANGE>(lParam)), wParam != 0);
            return 0;
        case QVSPM_SETREDRAWLOCK:
            LockPainting(spread, wParam != 0);
            return 0;

        case QVSPM_GETSTYLE:
            return spread.style;
        case QVSPM_SETSTYLE:
            spread.style = LOWORD(wParam);
            RequireLayout(spread);
            return 0;
        case QVSPM_SETOPTIONS:
            spread.options = static_cast<DWORD>(wParam);
            RequireLayout(spread);
            return 0;
        case QVSPM_SETDLGCODE:
            spread.dialogCode = static_cast<DWORD>(lParam);
            return 0;
        case QVSPM_GETHEADERMETRICS:
            GetHeaderMetrics(spread, As<QVSPREADHEADER>(lParam));
            return 0;
        case QVSPM_SETHEADEROPTIONS:
            SetHeaderOptions(spread, As<QVSPREADHEADER>(lParam));
            GetHeaderMetrics(spread, As<QVSPREADHEADER>(lParam));
            return 0;
        case QVSPM_FITROWS:
            SetHeaderOptions(spread, As<QVSPREADHEADER>(lParam));
            FitRows(spread, wParam);
            return 0;
        case QVSPM_GETIDEALSIZE:
            GetIdealSize(spread, *reinterpret_cast<const SIZE*>(wParam), *As<SIZE>(lParam));
            return 0;
        default:
            return 0;
    }
}
