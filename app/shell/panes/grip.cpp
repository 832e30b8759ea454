#include "app/shell/panes/nonclient.h"
#include "platform/window/dialog.h"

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
