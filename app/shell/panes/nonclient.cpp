#include "app/shell/panes/nonclient.h"

#include "app/command_ids.h"
#include "app/program_texts.h"
#include "app/shell/frame/frame.h"
#include "app/shell/panes/dock_bar.h"
#include "platform/window/dialog.h"
#include "platform/window/menu.h"

namespace {

constexpr int GripWidth = 12;
constexpr int ToolbarInset = 2;
constexpr int DotSize = 2, DotStep = 4;
constexpr int DotsLeft = 5, DotsInset = 8;

/// What the frame leaves of the window. Toolbars have an edge around the grip, too.
RECT Inside(const Pane& pane, RECT window) {
    if (pane.isToolbar) InflateRect(&window, -ToolbarInset, -ToolbarInset);
    window.left += GripWidth;
    return window;
}

void Paint(const Pane& pane) {
    RECT window;
    GetWindowRect(pane.window, &window);
    const int height = window.bottom - window.top;
    const HDC dc = GetWindowDC(pane.window);
    if (pane.isToolbar) {
        RECT edge{0, 0, window.right - window.left, height};
        DrawEdge(dc, &edge, BDR_RAISEDINNER, BF_RECT | BF_ADJUST);
        FrameRect(dc, &edge, GetSysColorBrush(COLOR_BTNFACE));
    }
    const int width = pane.isToolbar ? ToolbarInset + GripWidth : GripWidth;
    const RECT grip{0, 0, width, height}, strip{1, 0, width - 1, height};
    FillRect(dc, &grip, GetSysColorBrush(COLOR_BTNSHADOW));
    FillRect(dc, &strip, GetSysColorBrush(COLOR_3DLIGHT));
    for (int y = DotsInset; y + DotSize <= height - DotsInset; y += DotStep) {
        const RECT dot{DotsLeft, y, DotsLeft + DotSize, y + DotSize};
        FillRect(dc, &dot, GetSysColorBrush(COLOR_3DDKSHADOW));
    }
    ReleaseDC(pane.window, dc);
}

LRESULT HitTest(const Pane& pane, POINT point) {
    RECT window;
    GetWindowRect(pane.window, &window);
    if (!PtInRect(&window, point)) return HTNOWHERE;
    const RECT inside = Inside(pane, window);
    if (PtInRect(&inside, point)) return HTCLIENT;
    return point.x < inside.left ? HTCAPTION : HTBORDER;
}

}  // namespace

bool PaneGrip_OnMessage(const Pane& pane, UINT message, WPARAM wParam, LPARAM lParam, LRESULT& result) {
    if (pane.mode != PANE_DOCKED && !pane.isPreviewed) return false;
    result = 0;
    switch (message) {
        case WM_NCCALCSIZE: {
            RECT& window = *reinterpret_cast<RECT*>(lParam);  // the first of the rectangles in both forms
            window = Inside(pane, window);
            return true;
        }
        case WM_NCHITTEST:
            result = HitTest(pane, PointFromLParam(lParam));
            return true;
        case WM_NCPAINT:
            Paint(pane);
            return true;
        case WM_NCLBUTTONDOWN:
            if (wParam == HTCAPTION && !pane.isToolbar) SetFocus(pane.window);
            return false;
        default:
            return false;
    }
}

void Pane_BuildSystemMenu(const Pane& pane, HMENU menu) {
    const auto ticked = [](bool isTicked) { return MF_STRING | (isTicked ? MF_CHECKED : MF_UNCHECKED); };
    if (GetMenuItemCount(menu) > 0) AppendMenu(menu, MF_SEPARATOR, 0, nullptr);
    AppendMenu(menu, ticked(pane.mode == PANE_FLOATING), COMMAND_FLOATING, ProgramText(TEXT_FLOATING));
    if (!pane.isToolbar) AppendMenu(menu, ticked(pane.docksWhenDragged), COMMAND_DOCKING, ProgramText(TEXT_DOCKING));
    if (pane.canBeToolbar) AppendMenu(menu, ticked(pane.isToolbar), COMMAND_TOOLBAR, ProgramText(TEXT_TOOLBAR));
}

void Pane_RenewSystemMenu(const Pane& pane) {
    GetSystemMenu(pane.window, TRUE);
    const HMENU menu = GetSystemMenu(pane.window, FALSE);
    if (menu && pane.CanDock()) Pane_BuildSystemMenu(pane, menu);
}

bool Pane_OnSysCommand(Pane& pane, WPARAM command) {
    switch (command) {
        case COMMAND_DOCKING:
            Pane_SetDocking(pane, !pane.docksWhenDragged);
            return true;
        case COMMAND_FLOATING:
            Pane_ChangeMode(pane, pane.mode == PANE_DOCKED ? PANE_FLOATING : PANE_DOCKED);
            return true;
        case COMMAND_TOOLBAR:
            Pane_SetToolbarStyle(pane, !pane.isToolbar);
            return true;
        case COMMAND_MAXIMIZECOLUMN:
            if (pane.mode == PANE_DOCKED) DockBar_MaximizeColumn(*pane.frame->dockBar, pane);
            return true;
        default:
            return false;
    }
}
