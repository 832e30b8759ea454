#include "kernel/controls/spread/edit.h"

#include <string>
#include <utility>

#include "kernel/controls/spread/scrolling.h"
#include "kernel/controls/spread/selection.h"
#include "kernel/controls/spread/tip.h"
#include "platform/controls/control.h"
#include "platform/controls/edit.h"

namespace {

constexpr int EditId = 98;
constexpr WPARAM EnterPressed = 1;
constexpr WPARAM EscapePressed = 2;
constexpr LPARAM ExtendedKey = 1 << 24;  // of the numeric keypad, for Enter
constexpr WPARAM LongestTyped = 1023;    // texts that were longer before stay whole
constexpr DWORD ByTheUser = 3;

WNDPROC editProcedure = nullptr;

bool CanEdit(Spread& spread, DWORD row, DWORD column) {
    const SpreadGeometry& geometry = spread.geometry;
    if (row >= geometry.rowCount || column >= geometry.columnCount) return false;
    const WORD flags = geometry.columns[column].flags;
    if (flags & QVSPCOL_ASKCANEDIT || spread.style & QVSPS_ASKCANEDIT)
        return spread.source.CanEdit(&spread.source, row, column, QVSPPURPOSE_PAINT) == TRUE;
    return (flags & QVSPCOL_EDITABLE) != 0;
}

void CloseBox(Spread& spread) {
    spread.state = SpreadState::Idle;
    spread.isEditChanged = false;
    ShowWindow(spread.edit, SW_HIDE);  // the focus falls back to the grid
}

/// Keys that move through the grid go there; the others edit the text.
LRESULT SpreadEdit_SubclassProc(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    const HWND grid = GetParent(window);
    const auto edit = [&] { return CallWindowProc(editProcedure, window, message, wParam, lParam); };
    switch (message) {
        case WM_GETDLGCODE:
            return edit() | DLGC_WANTALLKEYS;
        case WM_SETFOCUS:
            if (!IsWindowVisible(window)) {  // remembered from an edit that is over
                SetFocus(grid);
                return 0;
            }
            [[fallthrough]];
        case WM_KILLFOCUS: {
            const LRESULT answer = edit();
            if (const auto spread = RecordOf<Spread>(grid))
                OnFocusMoved(*spread, message == WM_SETFOCUS ? window : reinterpret_cast<HWND>(wParam));
            return answer;
        }
        case WM_KEYDOWN:
        case WM_KEYUP:
            switch (wParam) {
                case VK_TAB:
                case VK_PRIOR:
                case VK_NEXT:
                case VK_UP:
                case VK_DOWN:
                    return message == WM_KEYDOWN ? SendMessage(grid, message, wParam, lParam) : 0;
                case VK_RETURN:
                    return message == WM_KEYDOWN ? SendMessage(grid, WM_COMMAND, EnterPressed, lParam) : 0;
                case VK_ESCAPE:
                    return message == WM_KEYDOWN ? SendMessage(grid, WM_COMMAND, EscapePressed, lParam) : 0;
                case VK_HOME:
                case VK_END:
                case VK_LEFT:
                case VK_RIGHT:
                    if (IsWindowVisible(window)) return edit();
                    return message == WM_KEYDOWN ? SendMessage(grid, message, wParam, lParam) : 0;
                default:
                    return edit();
            }
        case WM_CHAR:
            return IsWindowVisible(window) ? edit() : 0;
        default:
            return edit();
    }
}

}  // namespace

bool RegisterSpreadEdit(HINSTANCE module) {
    WNDCLASS description{};
    if (GetClassInfo(module, QVSPREADEDIT_CLASS, &description)) return true;
    if (!GetClassInfo(nullptr, "EDIT", &description)) return false;
    editProcedure = std::exchange(description.lpfnWndProc, SpreadEdit_SubclassProc);
    description.style |= CS_GLOBALCLASS;
    description.hInstance = module;
    description.lpszClassName = QVSPREADEDIT_CLASS;
    return RegisterClass(&description) != 0;
}

bool CreateEditBox(Spread& spread) {
    const auto module = reinterpret_cast<HINSTANCE>(GetWindowLong(spread.window, GWL_HINSTANCE));
    spread.edit = CreateWindowEx(WS_EX_NOPARENTNOTIFY, QVSPREADEDIT_CLASS, "",
                                 WS_CHILD | WS_BORDER | ES_AUTOHSCROLL | ES_WANTRETURN, 0, 0, 0, 0, spread.window,
                                 ChildId(EditId), module, nullptr);
    SendMessage(spread.edit, WM_SETFONT, reinterpret_cast<WPARAM>(spread.font), FALSE);
    SendMessage(spread.edit, EM_LIMITTEXT, LongestTyped, 0);
    return spread.edit != nullptr;
}

void BeginEdit(Spread& spread) {
    if (spread.state == SpreadState::Editing) {
        ScrollIntoView(spread, spread.editedRow, spread.editedColumn);
        return;
    }
    if (!spread.edit || spread.state != SpreadState::Idle) return;
    // In a whole column the first cell is edited.
    const QVSPREADRANGE range = CurrentRange(spread);
    const DWORD row = range.firstRow == QVSPREAD_ALL && range.firstColumn == range.secondColumn ? 0 : spread.currentRow;
    const DWORD column = spread.currentColumn;
    if (!CanEdit(spread, row, column)) return;
    ScrollIntoView(spread, row, column);
    if (!CellRect(spread.geometry, row, column) || Notify(spread, QVSPN_BEGINEDIT) == -1) return;
    // Who was told may have locked the grid, or taken the cell away.
    if (spread.state != SpreadState::Idle || row >= spread.geometry.rowCount || column >= spread.geometry.columnCount)
        return;

    spread.editedRow = row;
    spread.editedColumn = column;
    const std::string text(TextOf(*spread.source.GetCell(&spread.source, row, column, QVSPPURPOSE_EDIT)));
    SetWindowText(spread.edit, text.c_str());
    SendMessage(spread.edit, EM_SETSEL, 0, 0x7FFF);
    spread.isEditChanged = false;
    spread.state = SpreadState::Editing;
    PlaceEditBox(spread);
    SetFocus(spread.edit);
    RefreshTip(spread);
}

void EndEdit(Spread& spread) {
    if (spread.state != SpreadState::Editing) return;
    const std::string text = TextOf(spread.edit);
    const bool isChanged = spread.isEditChanged;
    // What the source does with the text may come back here, so the edit is over before.
    CloseBox(spread);
    if (!isChanged || spread.editedRow >= spread.geometry.rowCount ||
        spread.editedColumn >= spread.geometry.columnCount)
        return;
    if (SetCellText(spread, spread.editedRow, spread.editedColumn, text.c_str(), ByTheUser))
        Notify(spread, QVSPN_CELLEDITED);
}

void CancelEdit(Spread& spread) {
    if (spread.state == SpreadState::Editing) CloseBox(spread);
}

void PlaceEditBox(Spread& spread) {
    if (spread.state != SpreadState::Editing) return;
    const auto cell = CellRect(spread.geometry, spread.editedRow, spread.editedColumn);
    if (!cell || cell->top >= spread.geometry.client.cy) {
        ShowWindow(spread.edit, SW_HIDE);
        return;
    }
    SetWindowPos(spread.edit, nullptr, cell->left - 1, cell->top - 1, cell->right - cell->left + 1,
                 cell->bottom - cell->top + 1, SWP_NOZORDER | SWP_NOACTIVATE | SWP_SHOWWINDOW);
    if (GetFocus() == spread.window) SetFocus(spread.edit);
}

void OnEditCommand(Spread& spread, WPARAM wParam, LPARAM lParam) {
    if (wParam == EnterPressed) {
        EndEdit(spread);
        if (lParam & ExtendedKey) PostMessage(spread.window, WM_KEYDOWN, VK_DOWN, lParam);
    } else if (wParam == EscapePressed) {
        CancelEdit(spread);
    } else if (wParam == MAKEWPARAM(EditId, EN_CHANGE)) {
        spread.isEditChanged = true;
    }
}

void OnFocusMoved(Spread& spread, HWND window) {
    const bool hasFocus = window && (window == spread.window || window == spread.edit);
    if (hasFocus == spread.hasFocus) return;
    spread.hasFocus = hasFocus;
    InvalidateRanges(spread);
    InvalidateRange(spread, {spread.currentRow, spread.currentColumn, spread.currentRow, spread.currentColumn});
    if (spread.geometry.rowCount == 0) InvalidateAll(spread);  // the whole grid is marked then
    Notify(spread, hasFocus ? QVSPN_SETFOCUS : QVSPN_KILLFOCUS);
    // Who turns to another window of the program has finished; who turns to another program comes back.
    if (!hasFocus && window && !IsHeldUp(spread.window)) EndEdit(spread);
}

bool SetCellText(Spread& spread, DWORD row, DWORD column, LPCSTR text, DWORD flags) {
    const DWORD redraw = spread.source.SetText(&spread.source, row, column, flags, text);
    InvalidateCell(spread, row, column, redraw);
    return redraw != 0;
}
