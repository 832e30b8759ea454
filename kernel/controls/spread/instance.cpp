#include "kernel/controls/spread/instance.h"

#include <algorithm>
#include <cstdio>
#include <iterator>
#include <utility>

#include "kernel/controls/spread/mouse.h"
#include "kernel/controls/spread/scrolling.h"
#include "kernel/controls/spread/selection.h"
#include "kernel/ui/ui_resources.h"

namespace {

// ---- What a source without callbacks answers

DWORD StoredRowCount(QVSPREADSOURCE* source) { return source->rowCount; }

QVSPREADCELL* EmptyCell(QVSPREADSOURCE* source, DWORD, DWORD, DWORD) {
    source->text[0] = '\0';
    source->cell = {.text = source->text, .capacity = QVSPREAD_TEXTSIZE, .alignment = QVSPCOL_LEFT};
    return &source->cell;
}

QVSPREADCELL* RowNumber(QVSPREADSOURCE* source, DWORD row, DWORD, DWORD) {
    QVSPREADCELL* const cell = EmptyCell(source, row, QVSPREAD_ALL, 0);
    if (row < source->rowCount) cell->length = std::snprintf(source->text, QVSPREAD_TEXTSIZE, "%u", row + 1);
    return cell;
}

QVSPREADROW* AnyRow(QVSPREADSOURCE* source, DWORD) {
    static QVSPREADROW row;
    row = {source, 0};
    return &row;
}

DWORD NoFormats(QVSPREADSOURCE*, const QVSPREADRANGE*, UINT* formats, LONG, UINT) {
    if (formats) formats[0] = 0;
    return 0;
}

/// Leaves the keys on a single cell to the grid, so that they can begin an edit.
BOOL TakeKeysOfRanges(QVSPREADSOURCE*, const QVSPREADRANGE* range, UINT, WPARAM, LPARAM) {
    return range->firstRow > QVSPREAD_MAXINDEX || range->firstColumn > QVSPREAD_MAXINDEX ||
           range->firstColumn != range->secondColumn;
}

template <typename Callback>
void FillIn(Callback& slot, Callback standard) {
    if (!slot) slot = standard;
}

// ---- Layout

int DecimalDigits(DWORD number) {
    int digits = 1;
    for (; number >= 10; number /= 10) ++digits;
    return digits;
}

int TitleLines(const Spread& spread) {
    int most = 1;
    for (DWORD i = 0; i < spread.geometry.columnCount; ++i) {
        const std::string_view title = spread.titles + spread.geometry.columns[i].title;
        most = std::max(most, 1 + static_cast<int>(std::count(title.begin(), title.end(), '\n')));
    }
    return most;
}

LONG RowHeaderWidth(Spread& spread) {
    const LONG digit = spread.geometry.digit.cx;
    const LONG digits = spread.headerDigits >= 0
                            ? spread.headerDigits
                            : DecimalDigits(spread.sizesHeaderByRows ? spread.geometry.rowCount
                                                                     : static_cast<DWORD>(spread.numberLimit));
    if (digits == 0) return 0;
    LONG imageSpace = 0;
    const QVSPREADCELL& cell = *spread.source.GetHeaderCell(&spread.source, 0, QVSPREAD_ALL, 1);
    BITMAP strip{};
    if (cell.images && GetObject(cell.images, sizeof strip, &strip) && strip.bmWidth > 0)
        imageSpace = strip.bmWidth + 4 + (cell.imageWidth > 0 ? 2 * (strip.bmWidth / cell.imageWidth) : 0);
    return std::max(digit, digit * digits + spread.extraHeaderWidth + imageSpace + 8);
}

SIZE ClientSize(HWND window) {
    RECT client{};
    GetClientRect(window, &client);
    return {client.right, client.bottom};
}

DWORD SelectionKind(const Spread& spread) {
    return spread.style & (QVSPS_CELLSELECT | QVSPS_ROWSELECT | QVSPS_COLUMNSELECT);
}

/// Lays the cells out in a client area of this size.
void FitInto(SpreadGeometry& geometry, SIZE client, DWORD first, DWORD top) {
    geometry.client = client;
    LayOutColumns(geometry, geometry.columns, geometry.columnCount);
    geometry.across = ScrollAcross(geometry, first);
    geometry.down = ScrollDown(geometry, top);
}

/// Lays the cells out in what the scroll bars will leave of the whole area. That depends on nothing but its size, or
/// bars that make room for each other would come and go for ever.
void FitWithBars(SpreadGeometry& geometry, SIZE whole, DWORD first, DWORD top) {
    SIZE room = whole;
    FitInto(geometry, room, first, top);
    for (int bar = 0; bar < 2; ++bar) {  // the first may bring the second
        if (geometry.down.range > 0) room.cx = whole.cx - GetSystemMetrics(SM_CXVSCROLL);
        if (geometry.across.range > geometry.across.minimum) room.cy = whole.cy - GetSystemMetrics(SM_CYHSCROLL);
        FitInto(geometry, room, first, top);
    }
}

}  // namespace

bool AllowsSeveral(const Spread& spread) { return (spread.style & (QVSPS_MULTIROW | QVSPS_MULTICOLUMN)) != 0; }

bool SelectsWholeRows(const Spread& spread) { return SelectionKind(spread) == QVSPS_ROWSELECT; }
bool SelectsWholeColumns(const Spread& spread) { return SelectionKind(spread) == QVSPS_COLUMNSELECT; }

bool LooksLikeList(const Spread& spread) { return spread.options & QVSPO_LIST || SelectsWholeRows(spread); }

void SetSource(Spread& spread, const QVSPREADSOURCE* source) {
    QVSPREADSOURCE& own = spread.source;
    if (source)
        own = *source;
    else
        own = {};
    own.window = spread.window;
    own.text = spread.sourceText;
    EmptyCell(&own, 0, 0, 0);
    FillIn(own.GetRowCount, +StoredRowCount);
    FillIn(own.GetCell, +EmptyCell);
    FillIn(
        own.CanEdit, +[](QVSPREADSOURCE*, DWORD, DWORD, DWORD) -> BOOL { return FALSE; });
    FillIn(
        own.SetText, +[](QVSPREADSOURCE*, DWORD, DWORD, DWORD, LPCSTR) -> DWORD { return 0; });
    FillIn(own.GetRow, +AnyRow);
    FillIn(own.GetFormats, +NoFormats);
    FillIn(
        own.DoCommand, +[](QVSPREADSOURCE*, const QVSPREADRANGE*, const UINT*, void*, UINT) -> LRESULT { return 0; });
    FillIn(own.GetHeaderCell, +RowNumber);
    FillIn(own.FilterKey, +TakeKeysOfRanges);
    FillIn(
        own.GetRedrawFlags, +[](QVSPREADSOURCE*, DWORD, DWORD) -> DWORD { return QVSPREDRAW_ROW; });
    FillIn(
        own.GetColumnWidth, +[](QVSPREADSOURCE*, DWORD) -> LONG { return 0; });
}

void ForgetClient(Spread& spread) {
    QVSPREADSOURCE none{};
    std::copy(std::begin(spread.source.client), std::end(spread.source.client), none.client);  // for the one that runs
    SetSource(spread, &none);
    spread.state = SpreadState::NoSource;
    spread.notifyWindow = nullptr;
    spread.titles = "";
    spread.geometry.columns = nullptr;
    spread.geometry.columnCount = spread.geometry.frozen = spread.geometry.rowCount = 0;
}

std::string_view TextOf(const QVSPREADCELL& cell) {
    return cell.text && cell.length > 0 ? std::string_view(cell.text, static_cast<std::size_t>(cell.length))
                                        : std::string_view();
}

LRESULT Notify(Spread& spread, NMHDR* header, UINT code) {
    *header = {spread.window, static_cast<UINT_PTR>(GetWindowLong(spread.window, GWL_ID)), code};
    return SendMessage(spread.notifyWindow, WM_NOTIFY, header->idFrom, header);
}

LRESULT Notify(Spread& spread, UINT code) {
    QVSPREADNMHDR record{{}, spread.currentRow, spread.currentColumn, -1, -1};
    return Notify(spread, &record.header, code);
}

LRESULT Notify(Spread& spread, UINT code, POINT point) {
    QVSPREADNMHDR record{{}, RowAt(spread.geometry, point.y), ColumnAt(spread.geometry, point.x), point.x, point.y};
    return Notify(spread, &record.header, code);
}

void UpdateLayout(Spread& spread) {
    if (!spread.isLayoutDue) return;
    spread.isLayoutDue = false;
    spread.textColour = GetSysColor(COLOR_WINDOWTEXT);
    spread.windowColour = GetSysColor(COLOR_WINDOW);

    SpreadGeometry& geometry = spread.geometry;
    QvGetFontSize(spread.font, &geometry.digit);
    geometry.rowHeaderWidth = RowHeaderWidth(spread);
    geometry.columnHeaderHeight = spread.hasColumnHeader ? geometry.digit.cy * TitleLines(spread) + 4 : 0;
    geometry.rowHeight = std::max<LONG>(spread.extraRowHeight + geometry.digit.cy + 3, 1);
    geometry.fillsLastColumn = (spread.style & QVSPS_FILLLASTCOLUMN) != 0;
    geometry.keepsPageFull = (spread.options & QVSPO_FULLPAGE) != 0;
    LayOutCells(spread);
}

void LayOutCells(Spread& spread) {
    SpreadGeometry& geometry = spread.geometry;
    const auto shownBefore = ShownColumns(geometry);
    const DWORD first = geometry.across.position, top = geometry.down.position;
    const SIZE client = ClientSize(spread.window);
    const auto style = static_cast<DWORD>(GetWindowLong(spread.window, GWL_STYLE));
    FitWithBars(geometry,
                {client.cx + (style & WS_VSCROLL ? GetSystemMetrics(SM_CXVSCROLL) : 0),
                 client.cy + (style & WS_HSCROLL ? GetSystemMetrics(SM_CYHSCROLL) : 0)},
                first, top);
    geometry.client = client;
    if (geometry.down.position != top || ShownColumns(geometry) != shownBefore) InvalidateAll(spread);
    ShowScrollBars(spread);
}

void RequireLayout(Spread& spread) {
    spread.isLayoutDue = true;
    InvalidateAll(spread);
}

void InvalidateAll(Spread& spread) { InvalidateRect(spread.window, nullptr, TRUE); }

void InvalidateRange(Spread& spread, const QVSPREADRANGE& range) {
    if (Contains(range, QVSPREAD_ALL, QVSPREAD_ALL)) return InvalidateAll(spread);  // the corner shows it, too
    const auto invalidate = [&](RECT area) {
        if (IsRectEmpty(&area)) return;
        InflateRect(&area, 1, 1);
        InvalidateRect(spread.window, &area, TRUE);
    };
    const SpreadGeometry& geometry = spread.geometry;
    invalidate(RangeRect(geometry, range));
    if (!AllowsSeveral(spread)) return;
    // Headers also mark what is scrolled away in the other direction.
    const RECT columns = RangeRect(geometry, {QVSPREAD_ALL, range.firstColumn, QVSPREAD_ALL, range.secondColumn});
    const RECT rows = RangeRect(geometry, {range.firstRow, QVSPREAD_ALL, range.secondRow, QVSPREAD_ALL});
    invalidate({columns.left, 0, columns.right, geometry.columnHeaderHeight});
    invalidate({0, rows.top, geometry.rowHeaderWidth + 1, rows.bottom});
}

void InvalidateRanges(Spread& spread) {
    for (const QVSPREADRANGE& range : spread.ranges) InvalidateRange(spread, range);
}

void InvalidateCell(Spread& spread, DWORD row, DWORD column, DWORD flags) {
    if (flags == 0) return;
    MSG queued;
    if (flags & QVSPREDRAW_ROWCOUNT &&
        !PeekMessage(&queued, spread.window, QVSPM_REQUERYROWS, QVSPM_REQUERYROWS, PM_NOREMOVE))
        PostMessage(spread.window, QVSPM_REQUERYROWS, 0, 0);

    const SpreadGeometry& geometry = spread.geometry;
    if (flags & QVSPREDRAW_ASK && !(flags & QVSPREDRAW_ROW)) {
        for (const ShownColumn& shown : ShownColumns(geometry)) {
            const DWORD answer = spread.source.GetRedrawFlags(&spread.source, row, shown.index);
            flags = (flags & ~QVSPREDRAW_CELL) | answer;
            if (answer & QVSPREDRAW_ROW) break;
            if (answer & QVSPREDRAW_CELL)
                if (const auto cell = CellRect(geometry, row, shown.index)) InvalidateRect(spread.window, &*cell, TRUE);
        }
    }
    const auto cell = CellRect(geometry, flags & QVSPREDRAW_COLUMN ? QVSPREAD_ALL : row,
                               flags & QVSPREDRAW_ROW ? QVSPREAD_ALL : column);
    if (!cell) return;
    RECT area = *cell;
    InflateRect(&area, 1, 1);
    if (flags & QVSPREDRAW_LEFT) area.left = 0;
    if (flags & QVSPREDRAW_TOP) area.top = 0;
    InvalidateRect(spread.window, &area, TRUE);
}

DWORD RequeryRows(Spread& spread, DWORD firstChanged) {
    SpreadGeometry& geometry = spread.geometry;
    LoseRowOfPress(spread);
    const DWORD asked = spread.source.GetRowCount(&spread.source);
    if (spread.sizesHeaderByRows && spread.headerDigits < 0 &&
        DecimalDigits(asked) != DecimalDigits(spread.source.rowCount))
        RequireLayout(spread);
    spread.source.rowCount = asked;

    RECT area{0, geometry.columnHeaderHeight, geometry.client.cx, geometry.client.cy};
    if (firstChanged > geometry.down.position) area.top = std::min(RowTop(geometry, firstChanged), area.bottom);
    InvalidateRect(spread.window, &area, TRUE);

    spread.sliders.clear();  // they follow the descriptions that the client has now

    // Greater indexes stand for headers and whole columns.
    const DWORD before = std::exchange(geometry.rowCount, std::min(asked, QVSPREAD_MAXINDEX));
    if (geometry.rowCount == before) return before;
    geometry.down.position = std::min(geometry.down.position, ScrollDown(geometry, 0).range);
    LayOutCells(spread);
    const DWORD row = spread.currentRow == QVSPREAD_ALL ? QVSPREAD_ALL : std::min(spread.currentRow, LastRow(geometry));
    SetCurrentCell(spread, row, spread.currentColumn, true);
    ScrollIntoView(spread, row, spread.currentColumn);
    spread.press.selectionBefore = spread;  // Esc must not bring back rows that are gone
    InvalidateAll(spread);
    return before;
}
