#include <algorithm>
#include <cstdlib>

#include "app/preferences.h"
#include "app/shell/frame/frame.h"
#include "app/shell/frame/status_bar.h"
#include "app/shell/panes/dock_bar.h"
#include "app/shell/panes/toolbar_strip.h"
#include "kernel/ui/ui_cursors.h"
#include "platform/controls/rebar.h"

namespace {

constexpr int CornerRoom = 13;
constexpr int GripSize = 16;
constexpr int SmallestBottomBand = 21;
constexpr UINT VerticalSplitterCursor = 11;
constexpr UINT BottomSplitterCursor = 12;

/// Within the pixels that feel like the splitter.
bool IsAt(int position, int splitter, int thickness) {
    return position >= splitter - 2 && position <= splitter + thickness + 2;
}

SplitterHit HitSplitter(const FrameBands& bands, POINT point) {
    if (point.y >= 0 && point.y <= bands.topSplitter + 2) return SplitterHit::None;
    if (IsAt(point.y, bands.bottomSplitter, bands.splitterHeight)) return SplitterHit::Bottom;
    return IsAt(point.x, bands.left, bands.splitterHeight) ? SplitterHit::Vertical : SplitterHit::None;
}

void DragVertical(FrameState& frame, POINT point) {
    FrameBands& bands = frame.bands;
    const int wanted = frame.pressBands.left + point.x - frame.press.x;
    preferences.leftDockWidth = bands.left = std::clamp(wanted, 2, std::max(2, bands.width - bands.splitterWidth - 2));
}

/// Below its least height the band takes that down with it.
void DragBottom(FrameState& frame, POINT point) {
    FrameBands& bands = frame.bands;
    const FrameBands& before = frame.pressBands;
    const int wanted = std::max(before.bottom, before.smallestBottom) + frame.press.y - point.y;
    const int limit = bands.available - bands.topSplitter - bands.splitterHeight - 2;
    if (wanted < bands.smallestBottom) {
        bands.smallestBottom = std::min(std::max(wanted, SmallestBottomBand), limit);
        if (before.bottom < bands.smallestBottom) {
            preferences.bottomDockHeight = bands.bottom = before.bottom;
            return;
        }
    }
    preferences.bottomDockHeight = bands.bottom = std::min(wanted, limit);
}

/// With the line below it.
int RebarHeight(const FrameState& frame) {
    const auto height = frame.rebar ? static_cast<int>(SendMessage(frame.rebar, RB_GETBARHEIGHT, 0, 0)) : 0;
    return height ? height + 2 : 0;
}

int StripTop(const FrameBands& bands) { return bands.rebarHeight ? bands.rebarHeight + bands.splitterHeight : 0; }
int PanesTop(const FrameBands& bands) { return StripTop(bands) + bands.top; }

bool HasLeftPressArea(const FrameState& frame, POINT point) {
    return std::abs(point.x - frame.press.x) > (GetSystemMetrics(SM_CXDRAG) + 1) / 2 ||
           std::abs(point.y - frame.press.y) > (GetSystemMetrics(SM_CYDRAG) + 1) / 2;
}

void Drag(FrameState& frame, POINT point) {
    if (frame.drag == SplitterDrag::Pressed && HasLeftPressArea(frame, point)) {
        frame.pressBands = frame.bands;
        frame.drag = SplitterDrag::Dragging;
    }
    if (frame.drag != SplitterDrag::Dragging) return;
    if (frame.hit == SplitterHit::Vertical)
        DragVertical(frame, point);
    else
        DragBottom(frame, point);
    Frame_Layout(&frame, 0);
    Frame_Invalidate(&frame);
    UpdateWindow(frame.window);
}

}  // namespace

void Frame_ComputeLayout(FrameBands& bands) {
    bands.available = std::max(bands.height - bands.statusHeight, 0);
    const int top = std::max(std::min(bands.available, bands.rebarHeight - bands.statusHeight), 0);
    bands.topSplitter = std::min(top + bands.top, bands.available - bands.splitterHeight);
    bands.bottomSplitter = std::max(bands.available - bands.bottom - bands.splitterHeight,
                                    bands.topSplitter + bands.smallestBottom + bands.splitterHeight);
    bands.verticalSplitter = std::min(bands.left, bands.width - bands.splitterWidth);
    bands.rightEdge = std::max(bands.width - bands.right, bands.verticalSplitter + 3 * bands.splitterWidth);
    bands.content = {bands.verticalSplitter, bands.topSplitter, bands.rightEdge, bands.bottomSplitter};
}

void Frame_Layout(FrameState* frame, int sizeKind) {
    if (sizeKind == SIZE_MINIMIZED) return;
    FrameBands& bands = frame->bands;
    RECT client;
    GetClientRect(frame->window, &client);
    bands.width = client.right;
    bands.height = client.bottom;
    bands.rebarHeight = RebarHeight(*frame);
    const std::vector<RECT> strip = ToolbarStrip_Places(*frame, {bands.width, bands.height});
    bands.top = strip.empty() ? 0 : strip.back().bottom;
    Frame_ComputeLayout(bands);
    if (!bands.width || !bands.height) return;
    constexpr UINT Flags = SWP_NOZORDER | SWP_NOACTIVATE;
    HDWP moves = BeginDeferWindowPos(3);
    if (frame->statusBar)
        moves = DeferWindowPos(moves, frame->statusBar, nullptr, 0, bands.available, bands.width - CornerRoom,
                               bands.statusHeight, Flags);
    if (frame->rebar) moves = DeferWindowPos(moves, frame->rebar, nullptr, 0, 0, bands.width, bands.rebarHeight, Flags);
    for (std::size_t i = 0; i < strip.size(); ++i)
        moves = DeferWindowPos(moves, frame->toolbarPanes[i]->window, nullptr, strip[i].left,
                               StripTop(bands) + strip[i].top, strip[i].right - strip[i].left,
                               strip[i].bottom - strip[i].top, Flags | SWP_SHOWWINDOW);
    if (frame->dockBar) {
        const int top = PanesTop(bands);
        moves = DeferWindowPos(moves, frame->dockBar->window, nullptr, 0, top, bands.width,
                               std::max(bands.available - top, 0), Flags);
    }
    EndDeferWindowPos(moves);
    if (frame->overlay) SetWindowPos(frame->overlay, nullptr, 0, 0, bands.width, bands.available, Flags | SWP_NOMOVE);
}

void Frame_Invalidate(FrameState* frame) { InvalidateRect(frame->window, nullptr, TRUE); }

void Frame_ApplyStatusBar(FrameState* frame) {
    frame->bands.statusHeight = preferences.showsStatusBar ? StatusBar_DefaultHeight() : 0;
    Frame_Layout(frame, 0);
    Frame_Invalidate(frame);
}

LRESULT Frame_OnHitTest(FrameState* frame, WPARAM wParam, LPARAM lParam) {
    const LRESULT hit = DefWindowProc(frame->window, WM_NCHITTEST, wParam, lParam);
    if (frame->overlay) return hit == HTSYSMENU ? HTERROR : hit;
    if (hit != HTCLIENT) return hit;
    POINT point = PointFromLParam(lParam);
    ScreenToClient(frame->window, &point);
    const FrameBands& bands = frame->bands;
    if (point.x >= bands.width - GripSize && point.y >= bands.height - GripSize) return HTBOTTOMRIGHT;
    if (!GetCapture()) frame->hit = HitSplitter(bands, point);
    return hit;
}

BOOL Frame_OnSetCursor(FrameState* frame, HWND window, int hit) {
    if (window != frame->window || hit != HTCLIENT) return FALSE;
    SetCursor(QvGetUICursor(frame->hit == SplitterHit::Vertical ? VerticalSplitterCursor
                            : frame->hit == SplitterHit::Bottom ? BottomSplitterCursor
                                                                : UINT{IDC_ARROW}));
    return TRUE;
}

void Frame_OnMouse(FrameState* frame, UINT message, POINT point) {
    switch (message) {
        case WM_LBUTTONDOWN:
        case WM_LBUTTONDBLCLK:
            if (frame->drag != SplitterDrag::None) return;
            if (frame->hit == SplitterHit::None) {
                SetFocus(frame->window);
                return;
            }
            frame->drag = SplitterDrag::Pressed;
            frame->press = point;
            SetCapture(frame->window);
            return;
        case WM_MOUSEMOVE:
            Drag(*frame, point);
            return;
        case WM_LBUTTONUP:
            frame->drag = SplitterDrag::None;
            if (GetCapture() == frame->window) ReleaseCapture();
            return;
        default:
            return;
    }
}

/// The line above the panes, and the corner beside the status bar, by which the window is sized.
void Frame_OnPaint(FrameState* frame) {
    PAINTSTRUCT paint;
    const HDC dc = BeginPaint(frame->window, &paint);
    const FrameBands& bands = frame->bands;
    const int top = PanesTop(bands);
    const RECT line{0, top - 1, bands.width, top};
    if (top) FillRect(dc, &line, GetSysColorBrush(COLOR_BTNSHADOW));
    if (!IsZoomed(frame->window) && bands.statusHeight) {
        RECT box{bands.width - 64, bands.available + 2, bands.width, bands.height};
        const RECT corner = box;
        DrawEdge(dc, &box, BDR_SUNKENOUTER, BF_RECT | BF_ADJUST);
        FillRect(dc, &box, GetSysColorBrush(COLOR_BTNFACE));
        const RECT gap{corner.right - CornerRoom, corner.bottom - CornerRoom, corner.right, corner.bottom};
        FillRect(dc, &gap, GetSysColorBrush(COLOR_BTNFACE));
        if (frame->cornerIcon) DrawIcon(dc, corner.right - 33, corner.bottom - 33, frame->cornerIcon);
    }
    EndPaint(frame->window, &paint);
}
