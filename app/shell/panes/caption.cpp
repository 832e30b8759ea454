#include <algorithm>
#include <cstdlib>
#include <utility>

#include "app/shell/main_loop.h"
#include "app/shell/panes/nonclient.h"
#include "app/shell/skin/skin.h"

namespace {

constexpr int Edge = 2;
constexpr int DashLength = 13, DashStep = 20;
constexpr LONG TearDistance = 11;

int CaptionHeight() { return std::max(GetSystemMetrics(SM_CYCAPTION) * 7 / 12, 9); }

/// A press can tear off only one pane.
struct {
    const Pane* pane = nullptr;
    POINT press{};
} tear;

bool IsOverCaption(const Pane& pane, POINT screen) {
    RECT strip;
    GetWindowRect(pane.window, &strip);
    InflateRect(&strip, -Edge, -Edge);
    strip.bottom = strip.top + CaptionHeight();
    return PtInRect(&strip, screen);
}

void SetHot(Pane& pane, bool isHot) {
    if (std::exchange(pane.isCaptionHot, isHot) == isHot) return;
    if (isHot)
        App_SetMouseLeaveWindow(pane.window);
    else
        App_ForgetMouseLeaveWindow(pane.window);
    RECT above;
    GetClientRect(pane.window, &above);
    above = {-2 * Edge, -CaptionHeight() - 2 * Edge, above.right + 2 * Edge, 0};
    RedrawWindow(pane.window, &above, nullptr, RDW_INVALIDATE | RDW_FRAME | RDW_UPDATENOW);
}

/// Around what the pane shows.
int BorderOf(const Pane& pane, const RECT& window) {
    POINT corner{};
    ClientToScreen(pane.window, &corner);
    return corner.x - window.left;
}

void Paint(const Pane& pane) {
    RECT window;
    GetWindowRect(pane.window, &window);
    RECT all{0, 0, window.right - window.left, window.bottom - window.top};
    const int height = CaptionHeight(), border = BorderOf(pane, window);
    const HDC dc = GetWindowDC(pane.window);
    const HGDIOBJ brush = SelectObject(dc, GetSysColorBrush(COLOR_BTNFACE));
    Draw_FrameRect(dc, {0, height, all.right, all.bottom}, border, border, PATCOPY);
    SelectObject(dc, brush);
    const RECT strip{Edge, Edge, all.right - Edge, height};
    DrawCaption(pane.window, dc, &strip, DC_ACTIVE);
    for (LONG x = Edge; x < all.right - Edge; x += DashStep) {
        RECT dash{x, height, std::min<LONG>(x + DashLength, all.right - Edge), height + Edge};
        DrawEdge(dc, &dash, EDGE_ETCHED, BF_TOP);
    }
    if (pane.isCaptionHot) {
        RECT marked{0, 0, all.right, height + Edge};
        DrawEdge(dc, &marked, EDGE_RAISED, BF_BOTTOM);
    }
    DrawEdge(dc, &all, EDGE_RAISED, BF_RECT);
    ReleaseDC(pane.window, dc);
}

/// The window that the pane has now goes on with the same press.
void TearOff(Pane& pane, POINT pointer) {
    const POINT motion{pointer.x - tear.press.x, pointer.y - tear.press.y};
    ReleaseCapture();
    SetHot(pane, false);
    Pane_TearOff(pane, true);
    RECT place;
    GetWindowRect(pane.window, &place);
    SetWindowPos(pane.window, nullptr, place.left + motion.x, place.top + motion.y, 0, 0,
                 SWP_NOSIZE | SWP_NOZORDER | SWP_NOACTIVATE);
    UpdateWindow(pane.window);
    PostMessage(pane.window, WM_NCLBUTTONDOWN, HTCAPTION, MAKELPARAM(pointer));
}

bool FollowPress(Pane& pane, UINT message, LPARAM lParam) {
    switch (message) {
        case WM_MOUSEMOVE: {
            POINT pointer = PointFromLParam(lParam);
            ClientToScreen(pane.window, &pointer);
            if (std::abs(pointer.x - tear.press.x) >= TearDistance ||
                std::abs(pointer.y - tear.press.y) >= TearDistance)
                TearOff(pane, pointer);
            return true;
        }
        case WM_LBUTTONUP:
            ReleaseCapture();
            return true;
        case WM_CAPTURECHANGED:
            tear.pane = nullptr;
            return true;
        default:
            return false;
    }
}

}  // namespace

bool PaneCaption_OnMessage(Pane& pane, UINT message, WPARAM wParam, LPARAM lParam, LRESULT& result) {
    if (pane.mode != PANE_FLOATING || pane.border != PaneBorder::SmallCaption) return false;
    result = 0;
    if (tear.pane == &pane && FollowPress(pane, message, lParam)) return true;
    switch (message) {
        case WM_NCCALCSIZE:
            result = Pane_Default(pane, message, wParam, lParam);
            reinterpret_cast<RECT*>(lParam)->top += CaptionHeight();
            return true;
        case WM_NCHITTEST:
            if (pane.overlay || IsOverCaption(pane, PointFromLParam(lParam))) {
                result = HTCAPTION;
            } else {
                SetHot(pane, false);
                result = Pane_Default(pane, message, wParam, lParam);
            }
            return true;
        case WM_NCPAINT:
            Paint(pane);
            return true;
        case WM_NCMOUSEMOVE:
            SetHot(pane, wParam == HTCAPTION);
            return true;
        case WM_MOUSELEAVE:
            SetHot(pane, false);
            return true;
        case WM_NCLBUTTONDOWN:
            if (wParam != HTCAPTION) return false;
            tear = {&pane, PointFromLParam(lParam)};
            SetCapture(pane.window);
            return true;
        case WM_NCDESTROY:
            App_ForgetMouseLeaveWindow(pane.window);
            if (tear.pane == &pane) tear.pane = nullptr;
            return false;
        default:
            return false;
    }
}
