#include "kernel/controls/spread/cell_controls.h"

#include <algorithm>

#include "platform/screen/image_list.h"

namespace {

// Flags of a button's description, and where it keeps its other values.
constexpr LONG TextWhenNotCurrent = 0x1;
constexpr LONG AtRightEnd = 0x2;
constexpr LONG AlwaysText = 0x4;
LONG FlagsOf(const QVSPREADCONTROL& button) { return button.minimum; }
LONG WidthOf(const QVSPREADCONTROL& button) { return button.home; }
int ImageOf(const QVSPREADCONTROL& button) { return button.textWidth; }

RECT ButtonRect(const QVSPREADCONTROL& button, RECT cell) {
    if (FlagsOf(button) & AtRightEnd) cell.left = std::max(cell.left, cell.right - SpaceOfButton(button));
    return cell;
}

}  // namespace

LONG SpaceOfButton(const QVSPREADCONTROL& button) {
    if (FlagsOf(button) & AtRightEnd) return WidthOf(button) + 4;
    int width = 0, height = 0;
    ImageList_GetIconSize(static_cast<HIMAGELIST>(button.images), &width, &height);
    return width;
}

RECT BesideButton(const QVSPREADCONTROL& button, RECT cell) {
    if (FlagsOf(button) & AtRightEnd)
        cell.right -= SpaceOfButton(button);
    else
        cell.left += SpaceOfButton(button);
    return cell;
}

const QVSPREADCONTROL* FindButtonCell(const Spread& spread, DWORD column) {
    if (column >= spread.geometry.columnCount) return nullptr;
    const QVSPREADCONTROL* const control = spread.geometry.columns[column].control;
    return control && control->kind == QVSPCONTROL_BUTTON ? control : nullptr;
}

void PressButtonCell(Spread& spread) {
    const SpreadPress press = spread.press;
    const auto cell = CellRect(spread.geometry, press.row, press.column);
    if (!cell) return;
    const RECT area = ButtonRect(*FindButtonCell(spread, press.column), *cell);
    spread.press.onButton = spread.press.isOverButton = PtInRect(&area, press.point);
    InvalidateCell(spread, press.row, press.column, QVSPREDRAW_CELL);
    // Who is told may show a list under the button, and that wants the mouse.
    ReleaseCapture();
    const POINT below{cell->left + 3, cell->bottom - 2};
    const bool isHandled = spread.press.onButton && Notify(spread, QVSPN_BUTTONDOWN, below) != 0;
    if (!isHandled) Notify(spread, QVSPN_BUTTONCLICK, press.point);
    spread.press = {};
    InvalidateCell(spread, press.row, press.column, QVSPREDRAW_CELL);
}

void DrawButtonCell(Spread& spread, HDC dc, const RECT& cell, const QVSPREADCONTROL& button, bool isPressed) {
    RECT area = ButtonRect(button, cell);
    const int inset = spread.extraRowHeight > 3 ? 1 : 0;
    ImageList_Draw(static_cast<HIMAGELIST>(button.images), ImageOf(button), dc, area.left + inset, area.top + inset,
                   ILD_TRANSPARENT);
    if (isPressed) DrawEdge(dc, &area, BDR_SUNKENOUTER, BF_RECT);
}

bool ShowsText(const QVSPREADCONTROL& button, bool isCurrent) {
    const LONG flags = FlagsOf(button);
    return flags & AlwaysText || (flags & AtRightEnd && !(isCurrent && flags & TextWhenNotCurrent));
}
