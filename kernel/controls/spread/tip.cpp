#include "kernel/controls/spread/tip.h"

#include <string>
#include <utility>

#include "kernel/controls/spread/cell_painting.h"
#include "platform/controls/tooltip.h"

namespace {

constexpr UINT CheckPeriod = 250;  // nobody tells when the pointer leaves the grid

struct ClippedCell {
    std::string text;
    RECT place{};  ///< of its text
    HFONT font = nullptr;
};

/// Fills in `clipped` when the cell doesn't show its text whole.
bool IsClipped(Spread& spread, DWORD row, DWORD column, ClippedCell& clipped) {
    const auto place = CellRect(spread.geometry, row, column);
    if (!place) return false;
    const QVSPREADCELL& cell = *spread.source.GetCell(&spread.source, row, column, QVSPPURPOSE_PAINT);
    clipped.text = TextOf(cell);
    clipped.font = cell.flags & QVSPCELL_FONT ? cell.font : spread.font;
    clipped.place = *place;
    clipped.place.left += TextOffset(spread, column, cell);
    clipped.place.top = place->bottom - TextBottom(spread) - spread.geometry.digit.cy;
    const HDC dc = GetDC(spread.window);
    const HGDIOBJ font = SelectObject(dc, spread.font);
    const bool isClipped = !clipped.text.empty() && MeasureCell(spread, dc, row, column) > place->right - place->left;
    SelectObject(dc, font);
    ReleaseDC(spread.window, dc);
    return isClipped;
}

/// Its text lies over that of the cell.
void Show(Spread& spread, ClippedCell& clipped) {
    TOOLINFO tool{.cbSize = sizeof tool,
                  .uFlags = TTF_IDISHWND | TTF_TRACK | TTF_ABSOLUTE | TTF_TRANSPARENT,
                  .hwnd = spread.window,
                  .uId = reinterpret_cast<UINT_PTR>(spread.window),
                  .lpszText = clipped.text.data()};
    const bool isNew = !spread.tip;
    if (isNew) {
        const auto module = reinterpret_cast<HINSTANCE>(GetWindowLong(spread.window, GWL_HINSTANCE));
        spread.tip =
            CreateWindow(TOOLTIPS_CLASS, nullptr, WS_POPUP, 0, 0, 0, 0, spread.window, nullptr, module, nullptr);
    }
    const auto record = reinterpret_cast<LPARAM>(&tool);
    SendMessage(spread.tip, isNew ? TTM_ADDTOOL : TTM_SETTOOLINFO, 0, record);
    SendMessage(spread.tip, WM_SETFONT, reinterpret_cast<WPARAM>(clipped.font), FALSE);
    RECT place = clipped.place;
    MapWindowPoints(spread.window, nullptr, reinterpret_cast<POINT*>(&place), 2);
    SendMessage(spread.tip, TTM_ADJUSTRECT, TRUE, &place);
    SendMessage(spread.tip, TTM_TRACKPOSITION, 0, MAKELPARAM(place.left, place.top));
    SendMessage(spread.tip, TTM_TRACKACTIVATE, TRUE, record);
}

}  // namespace

void RefreshTip(Spread& spread) {
    if (!(spread.style & QVSPS_TOOLTIPS)) return;
    POINT pointer{};
    GetCursorPos(&pointer);
    const bool isOver = WindowFromPoint(pointer) == spread.window;
    ScreenToClient(spread.window, &pointer);
    const DWORD row = RowAt(spread.geometry, pointer.y), column = ColumnAt(spread.geometry, pointer.x);
    const bool isCell = row < spread.geometry.rowCount && column < spread.geometry.columnCount;
    ClippedCell clipped;
    if (!isOver || !isCell || spread.state != SpreadState::Idle || GetCapture() ||
        GetAncestor(spread.window, GA_ROOT) != GetActiveWindow() || !IsClipped(spread, row, column, clipped)) {
        if (const HWND tip = std::exchange(spread.tip, nullptr)) DestroyWindow(tip);
        return;
    }
    // Under a pointer at rest rows come and go, and their texts change.
    if (spread.tip && clipped.text == spread.tipText && EqualRect(&clipped.place, &spread.tipPlace)) return;
    spread.tipText = clipped.text;
    spread.tipPlace = clipped.place;
    Show(spread, clipped);
    SetTimer(spread.window, SpreadTipTimer, CheckPeriod, nullptr);
}

void OnTipTimer(Spread& spread) {
    KillTimer(spread.window, SpreadTipTimer);
    const bool isShown = spread.tip != nullptr;
    RefreshTip(spread);
    if (isShown && spread.tip) SetTimer(spread.window, SpreadTipTimer, CheckPeriod, nullptr);
}
