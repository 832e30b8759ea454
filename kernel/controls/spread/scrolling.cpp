#include "kernel/controls/spread/scrolling.h"

#include <algorithm>
#include <utility>

#include "kernel/controls/spread/edit.h"
#include "kernel/controls/spread/selection.h"
#include "kernel/runtime/kernel_state.h"
#include "kernel/ui/wheel.h"

namespace {

QVAUTOSCROLL middleScroll{};  // one for all grids: there is one middle button

void ShowScrollBar(HWND window, int bar, const SpreadScroll& scroll) {
    const UINT page = std::max(scroll.page, 1u);
    SCROLLINFO shown{.cbSize = sizeof shown, .fMask = SIF_RANGE | SIF_PAGE | SIF_POS};
    GetScrollInfo(window, bar, &shown);
    const SCROLLINFO wanted{.cbSize = sizeof wanted,
                            .fMask = shown.fMask,
                            .nMin = static_cast<int>(scroll.minimum),
                            .nMax = static_cast<int>(scroll.range + page - 1),
                            .nPage = page,
                            .nPos = static_cast<int>(scroll.position)};
    if (wanted.nMin != shown.nMin || wanted.nMax != shown.nMax || wanted.nPage != shown.nPage ||
        wanted.nPos != shown.nPos)
        SetScrollInfo(window, bar, &wanted, TRUE);
}

/// How far the picture moves to the right.
LONG ShiftAcross(const SpreadGeometry& geometry, DWORD from, DWORD to) {
    LONG pixels = 0;
    for (DWORD i = std::min(from, to); i < std::min(std::max(from, to), geometry.columnCount); ++i)
        pixels += geometry.columns[i].pixelWidth;
    return to < from ? pixels : -pixels;
}

LONG ShiftDown(const SpreadGeometry& geometry, DWORD from, DWORD to) {
    constexpr std::int64_t Furthest = 8192;  // beyond any window
    const std::int64_t pixels = (std::int64_t{from} - to) * geometry.rowHeight;
    return static_cast<LONG>(std::clamp(pixels, -Furthest, Furthest));
}

/// How many rows or columns a pointer this far outside scrolls at once.
DWORD StepsFor(LONG distance, LONG rowHeight) { return 1 + static_cast<DWORD>(distance / rowHeight); }

}  // namespace

void ShowScrollBars(Spread& spread) {
    // A bar that comes or goes changes the size, and so the other one, inside the call.
    ShowScrollBar(spread.window, SB_HORZ, spread.geometry.across);
    ShowScrollBar(spread.window, SB_VERT, spread.geometry.down);
}

void ScrollTo(Spread& spread, DWORD top, DWORD first) {
    SpreadGeometry& geometry = spread.geometry;
    const SpreadScroll across = first < QVSPREAD_MAXINDEX ? ScrollAcross(geometry, first) : geometry.across;
    const SpreadScroll down = top < QVSPREAD_MAXINDEX ? ScrollDown(geometry, top) : geometry.down;
    const LONG dx = ShiftAcross(geometry, geometry.across.position, across.position);
    const LONG dy = ShiftDown(geometry, geometry.down.position, down.position);
    if (across.position == geometry.across.position && down.position == geometry.down.position) return;

    if (spread.state == SpreadState::Editing) ShowWindow(spread.edit, SW_HIDE);
    // The headers move with their cells, each in its own direction.
    RECT area = ScrollingArea(geometry);
    if (dy) area.left = 0;
    if (dx) area.top = 0;
    geometry.across = across;
    geometry.down = down;
    // Without rows the focus frame lies around everything, and would move along.
    const bool hasRows = geometry.rowCount > 0 || geometry.hasAppendRow;
    if ((dx && dy) || !hasRows) {
        InvalidateAll(spread);
    } else if (dx || dy) {
        RECT uncovered{};
        ScrollWindowEx(spread.window, dx, dy, &area, &area, nullptr, &uncovered, SW_INVALIDATE | SW_ERASE);
        InflateRect(&uncovered, 1, 1);
        InvalidateRect(spread.window, &uncovered, TRUE);
        // The frame of a whole row ends with the window, that of a cell may begin on the line of the frozen columns.
        if (dx && (spread.currentColumn == QVSPREAD_ALL || geometry.frozen > 0))
            InvalidateCell(spread, spread.currentRow, QVSPREAD_ALL, QVSPREDRAW_CELL);
    }
    ShowScrollBars(spread);
    PlaceEditBox(spread);
}

void ScrollIntoView(Spread& spread, DWORD row, DWORD column) {
    ScrollTo(spread, TopRowToShow(spread.geometry, row), FirstColumnToShow(spread.geometry, column));
}

void OnScroll(Spread& spread, int bar, WPARAM wParam) {
    if (bar == SB_HORZ)
        ScrollTo(spread, QVSPREAD_ALL, Spread_DecodeScroll(wParam, spread.geometry.across));
    else
        ScrollTo(spread, Spread_DecodeScroll(wParam, spread.geometry.down), QVSPREAD_ALL);
}

LRESULT OnWheel(Spread& spread, WPARAM wParam, LPARAM lParam) {
    EndMiddleScroll();
    if (QvWheel_PassToHover(spread.window, wParam, lParam)) return QVWHEEL_HANDLED;
    if (GetWindowLong(spread.window, GWL_STYLE) & (WS_VSCROLL | WS_HSCROLL)) {
        const int direction = static_cast<SHORT>(HIWORD(wParam)) < 0 ? QVWHEEL_UP + 1 : QVWHEEL_UP;
        QvWheel_ScrollWindow({spread.window, QVWHEEL_DEFAULT, direction, QVWHEEL_DEFAULT});
    } else {
        SendMessage(GetParent(spread.window), WM_MOUSEWHEEL, wParam, lParam);  // the page around it may scroll
    }
    return QVWHEEL_HANDLED;
}

void BeginMiddleScroll(Spread& spread, POINT point) {
    EndMiddleScroll();
    middleScroll = {.window = spread.window,
                    .module = KernelModule(),
                    .x = point.x,
                    .y = point.y,
                    .run = TRUE,
                    .deadZone = QVWHEEL_DEFAULT,
                    .period = QVWHEEL_DEFAULT,
                    .divisor = QVWHEEL_DEFAULT,
                    .slowDown = QVWHEEL_DEFAULT,
                    .invalidate = TRUE};
    QvWheel_AutoScrollInit(&middleScroll);
}

void EndMiddleScroll() {
    if (QvWheel_AutoScrollInProgress(&middleScroll)) QvWheel_AutoScrollTerminate(&middleScroll);
}

void BeginAutoScroll(Spread& spread, UINT_PTR timer) {
    if (std::exchange(spread.isAutoScrolling, true)) return;
    SetTimer(spread.window, timer, SpreadScrollPeriod, nullptr);
}

void Spread_AutoScrollStep(Spread& spread, UINT_PTR timer) {
    const SpreadGeometry& geometry = spread.geometry;
    const RECT boundary = spread.press.boundary;
    POINT pointer{};
    GetCursorPos(&pointer);
    ScreenToClient(spread.window, &pointer);
    if (!spread.isAutoScrolling || IsRectEmpty(&boundary) || PtInRect(&boundary, pointer)) {
        KillTimer(spread.window, timer);
        spread.isAutoScrolling = false;
        return;
    }

    const bool extends = timer == SpreadExtendTimer && spread.extended >= 0;
    DWORD row = geometry.down.position, column = geometry.across.position;
    DWORD lowest = row + geometry.down.page, rightmost = column + geometry.across.page;
    if (extends) {
        const QVSPREADRANGE& range = spread.ranges[static_cast<std::size_t>(spread.extended)];
        row = lowest = range.secondRow;
        column = rightmost = range.secondColumn;
    }
    if (spread.style & (QVSPS_MULTIROW | QVSPS_DRAGROWS)) {
        if (pointer.y >= boundary.bottom)
            row = Spread_StepForward(lowest, StepsFor(pointer.y - boundary.bottom, geometry.rowHeight),
                                     geometry.rowCount, geometry.hasAppendRow);
        else if (pointer.y < boundary.top)
            row = Spread_StepBack(row, StepsFor(boundary.top - pointer.y, geometry.rowHeight), 0, true);
    }
    if (spread.style & (QVSPS_MULTICOLUMN | QVSPS_DRAGCOLUMNS)) {
        if (pointer.x >= boundary.right)
            column = Spread_StepForward(rightmost, 1, geometry.columnCount, false);
        else if (pointer.x < boundary.left)  // where nothing scrolls any more lie the frozen columns
            column = column > geometry.frozen ? Spread_StepBack(column, 1, geometry.frozen, true)
                                              : ColumnAt(geometry, pointer.x);
    }
    if (column == QVSPREAD_ALL && !(spread.style & QVSPS_ROWSELECT)) column = geometry.frozen;
    if (row == QVSPREAD_ALL && !(spread.style & QVSPS_COLUMNSELECT)) row = 0;
    if (SelectsWholeRows(spread)) column = QVSPREAD_ALL;
    ScrollIntoView(spread, row, column);
    if (extends && AllowsSeveral(spread)) ExtendTo(spread, row, column);
}

DWORD Spread_DecodeScroll(WPARAM command, const SpreadScroll& scroll) {
    const DWORD position = scroll.position, page = std::max(scroll.page, 1u);
    switch (LOWORD(command)) {
        case SB_LINEUP:
            return position > scroll.minimum ? position - 1 : position;
        case SB_LINEDOWN:
            return position < scroll.range ? position + 1 : position;
        case SB_PAGEUP:
            return position > scroll.minimum + page ? position - page : scroll.minimum;
        case SB_PAGEDOWN:
            return position < scroll.range ? std::min(position + page, scroll.range) : position;
        case SB_THUMBPOSITION:
        case SB_THUMBTRACK:
            return std::clamp<DWORD>(HIWORD(command), scroll.minimum, scroll.range);
        default:
            return position;
    }
}

DWORD Spread_StepBack(DWORD position, DWORD step, DWORD minimum, bool allowsHeader) {
    const bool isHeader = position == QVSPREAD_ALL;
    if (isHeader || (position < step && position == minimum)) return allowsHeader ? QVSPREAD_ALL : minimum;
    return position > minimum + step ? position - step : minimum;
}

DWORD Spread_StepForward(DWORD position, DWORD step, DWORD count, bool allowsNext) {
    if (position == QVSPREAD_ALL) {
        position = 0;
        --step;
    }
    const DWORD limit = allowsNext || count == 0 ? count : count - 1;
    return std::min(position + step, limit);
}
