#include "app/shell/pane_nonclient.h"

#include "platform/window/dialog.h"

namespace {

constexpr int GripWidth = 12;
constexpr int DotSize = 2, DotStep = 4;
constexpr int DotsLeft = 5, DotsInset = 8;

void Paint(const Pane& pane) {
    RECT window;
    GetWindowRect(pane.window, &window);
    const int height = window.bottom - window.top;
    const HDC dc = GetWindowDC(pane.window);
    const RECT grip{0, 0, GripWidth, height}, strip{1, 0, GripWidth - 1, height};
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
    return point.x < window.left + GripWidth ? HTCAPTION : HTCLIENT;
}

}  // namespace

bool PaneGrip_OnMessage(const Pane& pane, UINT message, WPARAM wParam, LPARAM lParam, LRESULT& result) {
    if (pane.mode != PANE_DOCKED && !pane.isPreviewed) return false;
    result = 0;
    switch (message) {
        case WM_NCCALCSIZE:
            reinterpret_cast<RECT*>(lParam)->left += GripWidth;  // the first of the rectangles in both forms
            return true;
        case WM_NCHITTEST:
            result = HitTest(pane, PointFromLParam(lParam));
            return true;
        case WM_NCPAINT:
            Paint(pane);
            return true;
        case WM_NCLBUTTONDOWN:
            if (wParam == HTCAPTION) SetFocus(pane.window);
            return false;
        default:
            return false;
    }
}
