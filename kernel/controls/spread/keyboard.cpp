#include "kernel/controls/spread/keyboard.h"

#include <algorithm>

#include "kernel/controls/spread/edit.h"
#include "kernel/controls/spread/mouse.h"
#include "kernel/controls/spread/scrolling.h"
#include "kernel/controls/spread/selection.h"

namespace {

constexpr WPARAM CharacterWithoutKey = 0xE7;

struct Cell {
    DWORD row, column;
    bool operator==(const Cell&) const = default;
};

bool IsHeld(int key) { return GetKeyState(key) < 0; }

/// Keys that type a character.
bool IsTyping(WPARAM key) {
    return (key >= '0' && key <= 'Z') || (key >= VK_NUMPAD0 && key <= VK_DIVIDE) ||
           (key >= VK_OEM_1 && key <= CharacterWithoutKey);
}

bool IsTaken(Spread& spread, WPARAM key, LPARAM data) {
    const QVSPREADRANGE range = CurrentRange(spread);
    return spread.source.FilterKey(&spread.source, &range, WM_KEYDOWN, key, data) != FALSE;
}

void OnEscape(Spread& spread, LPARAM data) {
    const SpreadPress& press = spread.press;
    if (press.isDrag && press.hasMoved && !press.isGridsDrag && IsTaken(spread, VK_ESCAPE, data)) return;
    if (spread.state == SpreadState::Editing)
        CancelEdit(spread);
    else
        UndoMouse(spread);
}

/// The message that a key combination stands for; 0 for none.
UINT CommandOf(WPARAM key) {
    const bool control = IsHeld(VK_CONTROL), shift = IsHeld(VK_SHIFT);
    switch (key) {
        case VK_INSERT:
            return shift ? WM_PASTE : control ? WM_COPY : 0;
        case VK_DELETE:
            return shift ? WM_CUT : control ? 0 : WM_CLEAR;
        case VK_APPS:
            return WM_CONTEXTMENU;
        case VK_F10:
            return shift ? WM_CONTEXTMENU : 0;
        case 'A':
            return control ? QVSPREAD_SELECTALL : 0;
        case 'C':
            return control ? WM_COPY : 0;
        case 'V':
            return control ? WM_PASTE : 0;
        case 'X':
            return control ? WM_CUT : 0;
        case 'Z':
            return !control ? 0 : shift ? QVSPREAD_REDO : WM_UNDO;
        default:
            return 0;
    }
}

/// Where the key leads from a cell.
Cell Step(const Spread& spread, WPARAM key, Cell from) {
    const SpreadGeometry& geometry = spread.geometry;
    const DWORD rows = geometry.rowCount, columns = geometry.columnCount, page = std::max(geometry.down.page, 1u);
    // In a list of whole rows every cell lies in the row header, and the way up must not end in selecting everything.
    const bool toRowHeader = spread.style & QVSPS_ROWSELECT || (AllowsSeveral(spread) && from.row == QVSPREAD_ALL);
    const bool toColumnHeader = spread.style & QVSPS_COLUMNSELECT ||
                                (AllowsSeveral(spread) && from.column == QVSPREAD_ALL && !SelectsWholeRows(spread));
    switch (key) {
        case VK_TAB: {
            if (IsHeld(VK_SHIFT)) return {from.row, Spread_StepBack(from.column, 1, 0, false)};
            const DWORD column = Spread_StepForward(from.column, 1, columns, true);
            if (column < columns) return {from.row, column};
            return {Spread_StepForward(from.row, 1, rows, false), 0};
        }
        case VK_PRIOR:
            return {Spread_StepBack(from.row, page, 0, toColumnHeader), from.column};
        case VK_NEXT:
            return {Spread_StepForward(from.row, page, rows, geometry.hasAppendRow), from.column};
        case VK_UP:
            return {Spread_StepBack(from.row, 1, 0, toColumnHeader), from.column};
        case VK_DOWN:
            return {Spread_StepForward(from.row, 1, rows, geometry.hasAppendRow), from.column};
        case VK_LEFT:
            return {from.row, Spread_StepBack(from.column, 1, 0, toRowHeader)};
        case VK_RIGHT:
            return {from.row, Spread_StepForward(from.column, 1, columns, false)};
        case VK_HOME:
            return {0, 0};
        case VK_END:
            return {rows ? rows - 1 : from.row, columns ? columns - 1 : from.column};
        default:
            return from;
    }
}

/// The same, past columns that are hidden.
Cell StepToShown(const Spread& spread, WPARAM key, Cell from) {
    const SpreadGeometry& geometry = spread.geometry;
    Cell to = Step(spread, key, from);
    const bool isSideways = key == VK_LEFT || key == VK_RIGHT || key == VK_TAB;
    // In the last row Tab goes round, so that without any column in sight it would never end.
    DWORD hidden = 0;
    while (isSideways && to.column < geometry.columnCount && geometry.columns[to.column].pixelWidth == 0) {
        const Cell next = Step(spread, key, to);
        if (next == to || ++hidden == geometry.columnCount) return from;
        to = next;
    }
    return to;
}

void ExtendByKey(Spread& spread, Cell to) {
    const bool isList = (spread.options & QVSPO_LIST) != 0;
    if (isList) SetCurrentCell(spread, to.row, to.column, false);
    KeepExtendedRange(spread);
    ExtendTo(spread, to.row, to.column);
}

void Move(Spread& spread, WPARAM key) {
    const bool isList = (spread.options & QVSPO_LIST) != 0;
    const bool extends = IsHeld(VK_SHIFT) && AllowsSeveral(spread) && key != VK_TAB;
    const Cell current{spread.currentRow, spread.currentColumn};
    Cell from = current;
    if (extends && !isList) {
        if (spread.extended < 0) {
            from = {spread.anchorRow, spread.anchorColumn};
        } else {
            const QVSPREADRANGE& range = spread.ranges[static_cast<std::size_t>(spread.extended)];
            from = {range.secondRow, range.secondColumn};
        }
    }
    Cell to = StepToShown(spread, key, from);
    if (SelectsWholeRows(spread)) {
        // There is no cell to go to, so the list moves under the keys.
        if (key == VK_LEFT || key == VK_RIGHT) {
            OnScroll(spread, SB_HORZ, key == VK_LEFT ? SB_LINELEFT : SB_LINERIGHT);
            return;
        }
        to.column = QVSPREAD_ALL;
    }
    // Who presses Home in the first row still wants that one alone.
    if (to == from && (extends || IsHeld(VK_CONTROL))) return;
    if (extends)
        ExtendByKey(spread, to);
    else
        SetCurrentCell(spread, to.row, to.column, !(IsHeld(VK_CONTROL) && spread.options & QVSPO_MULTIRANGE));
    ScrollIntoView(spread, to.row, to.column);
}

void OpenEdit(Spread& spread, WPARAM key, LPARAM data) {
    if (IsTaken(spread, key, data)) return;
    BeginEdit(spread);
    // The blank of the key that opens the edit must not replace the text.
    MSG blank;
    if (key == VK_SPACE) PeekMessage(&blank, spread.window, WM_CHAR, WM_CHAR, PM_REMOVE);
}

}  // namespace

LRESULT Spread_OnKeyDown(Spread& spread, WPARAM key, LPARAM data) {
    // Who holds it a little too long means one row, and not also those that move up meanwhile.
    if (key == VK_DELETE && HIWORD(data) & KF_REPEAT) return 0;
    if (const UINT command = CommandOf(key)) {
        SendMessage(spread.window, command, 0, 0);
        return 0;
    }
    switch (key) {
        case VK_TAB:
        case VK_PRIOR:
        case VK_NEXT:
        case VK_HOME:
        case VK_END:
        case VK_LEFT:
        case VK_UP:
        case VK_RIGHT:
        case VK_DOWN:
            Move(spread, key);
            return 0;
        case VK_RETURN:
        case VK_SPACE:
        case VK_F2:
            OpenEdit(spread, key, data);
            return 0;
        case VK_ESCAPE:
            OnEscape(spread, data);
            return 0;
        case VK_BACK:
        case VK_INSERT:
        case VK_DELETE:
        case VK_NUMLOCK:
            return 0;
        default:
            break;
    }
    if (IsHeld(VK_CONTROL) || IsTaken(spread, key, data) || !IsTyping(key) || !spread.edit) return 0;
    // The character itself follows as WM_CHAR.
    BeginEdit(spread);
    if (spread.state == SpreadState::Editing) SendMessage(spread.edit, WM_KEYDOWN, key, data);
    return 0;
}

LRESULT AnswerDialogCode(const Spread& spread, WPARAM key) {
    const auto code = static_cast<LRESULT>(LOWORD(spread.dialogCode));
    switch (key) {
        case VK_ESCAPE:
            if (GetCapture() == spread.window) return code | DLGC_WANTALLKEYS;
            return spread.dialogCode & QVSPDLGC_LEAVEESCAPE ? code & ~DLGC_WANTALLKEYS : code;
        case VK_RETURN:
            return spread.state == SpreadState::Editing ? code : code & ~DLGC_WANTALLKEYS;
        case VK_TAB:
            // Rows have no next cell: Tab leads out of the list.
            return SelectsWholeRows(spread) ? code & ~(DLGC_WANTALLKEYS | DLGC_WANTTAB) : code;
        default:
            return code;
    }
}
