#include <utility>

#include "app/command_ids.h"
#include "app/shell/frame/frame.h"
#include "app/shell/panes/dock_bar.h"
#include "app/shell/panes/nonclient.h"
#include "platform/window/dialog.h"

namespace {

constexpr int GripWidth = 12;
constexpr int ToolbarInset = 2;
constexpr int DotSize = 2, DotStep = 4;
constexpr int DotsLeft = 5, DotsInset = 8;

/// At the upper end of the grip.
struct GripButton {
    int hit;
    WPARAM command;
    bool Pane::*isThere;
    RECT place;  ///< in the window
};
constexpr GripButton Buttons[] = {
    {HTCLOSE, SC_CLOSE, &Pane::hasCloseButton, {0, 0, GripWidth, 12}},
    {HTMAXBUTTON, COMMAND_MAXIMIZECOLUMN, &Pane::hasMaximizeButton, {0, 13, GripWidth, 25}}};

/// Only one button can be held.
struct {
    const Pane* pane = nullptr;
    const GripButton* button = nullptr;
    bool isOver = false;  ///< else letting go does nothing
} press;

bool HasButton(const Pane& pane, const GripButton& button) { return !pane.isToolbar && pane.*button.isThere; }

const GripButton* ButtonAt(const Pane& pane, POINT screen) {
    RECT window;
    GetWindowRect(pane.window, &window);
    for (const GripButton& button : Buttons)
        if (HasButton(pane, button) && PtInRect(&button.place, {screen.x - window.left, screen.y - window.top}))
            return &button;
    return nullptr;
}

/// What the frame leaves of the window. Toolbars have an edge around the grip, too.
RECT Inside(const Pane& pane, RECT window) {
    if (pane.isToolbar) InflateRect(&window, -ToolbarInset, -ToolbarInset);
    window.left += GripWidth;
    return window;
}

void PaintButton(HDC dc, const Pane& pane, const GripButton& button) {
    const DockBar& bar = *pane.frame->dockBar;
    const bool isWidest = bar.widest >= 0 && bar.widest == Dock_ColumnOf(bar.columns, pane.id);
    const UINT pushed = press.pane == &pane && press.button == &button && press.isOver ? DFCS_PUSHED : 0;
    RECT place = button.place;
    if (button.hit == HTCLOSE)
        DrawFrameControl(dc, &place, DFC_CAPTION, DFCS_CAPTIONCLOSE | pushed);
    else
        DrawFrameControl(dc, &place, DFC_SCROLL, (isWidest ? DFCS_SCROLLRIGHT : DFCS_SCROLLLEFT) | pushed);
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
    int top = 0;
    for (const GripButton& button : Buttons) {
        if (!HasButton(pane, button)) continue;
        PaintButton(dc, pane, button);
        top = button.place.bottom;
    }
    for (int y = top + DotsInset; y + DotSize <= height - DotsInset; y += DotStep) {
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
    if (const GripButton* const button = ButtonAt(pane, point)) return button->hit;
    return point.x < inside.left ? HTCAPTION : HTBORDER;
}

/// False where there is none.
bool PressButton(const Pane& pane, POINT screen) {
    const GripButton* const button = ButtonAt(pane, screen);
    if (!button) return false;
    press = {&pane, button, true};
    SetCapture(pane.window);
    Paint(pane);
    return true;
}

bool FollowPress(const Pane& pane, UINT message, LPARAM lParam) {
    POINT pointer = PointFromLParam(lParam);
    ClientToScreen(pane.window, &pointer);
    switch (message) {
        case WM_MOUSEMOVE: {
            const bool isOver = ButtonAt(pane, pointer) == press.button;
            if (std::exchange(press.isOver, isOver) != isOver) Paint(pane);
            return true;
        }
        case WM_LBUTTONUP: {
            const WPARAM command = press.button->command;
            const bool isClick = ButtonAt(pane, pointer) == press.button;
            ReleaseCapture();
            if (isClick) SendMessage(pane.window, WM_SYSCOMMAND, command, MAKELPARAM(pointer));  // may end the pane
            return true;
        }
        case WM_CAPTURECHANGED:
            press = {};
            Paint(pane);
            return true;
        case WM_NCDESTROY:
            press = {};
            return false;
        default:
            return false;
    }
}

}  // namespace

bool PaneGrip_OnMessage(const Pane& pane, UINT message, WPARAM wParam, LPARAM lParam, LRESULT& result) {
    if (pane.mode != PANE_DOCKED && !pane.isPreviewed) return false;
    result = 0;
    if (press.pane == &pane && FollowPress(pane, message, lParam)) return true;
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
            [[fallthrough]];
        case WM_NCLBUTTONDBLCLK:
            return PressButton(pane, PointFromLParam(lParam));
        default:
            return false;
    }
}
