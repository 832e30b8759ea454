#include "app/shell/panes/drag.h"

#include <algorithm>
#include <cstdlib>

#include "app/shell/frame/frame.h"
#include "app/shell/panes/dock_bar.h"
#include "app/shell/panes/toolbar_strip.h"
#include "platform/window/dialog.h"

namespace {

constexpr LONG UndockDistance = 24;  ///< that a docked pane resists
constexpr LONG Tolerance = 24;       ///< above and below the dock bar
constexpr LONG LeaveRowDistance = 10;
constexpr LONG StripTolerance = 5;

POINT Pointer() {
    const DWORD position = GetMessagePos();
    return PointFromLParam(position);
}

/// The pane goes on with the same press, held by the middle of its caption.
void PullOut(Pane& pane, POINT pointer) {
    const LONG left = pointer.x - std::min(pane.drag.Grab().x, pane.floatingSize.cx / 2);
    const LONG top = pointer.y - GetSystemMetrics(SM_CYSMCAPTION) / 2 - GetSystemMetrics(SM_CYFRAME);
    SendMessage(pane.window, WM_CANCELMODE, 0, 0);
    if (Pane_Float(pane, {left, top, left + pane.floatingSize.cx, top + pane.floatingSize.cy}))
        PostMessage(pane.window, WM_NCLBUTTONDOWN, HTCAPTION, MAKELPARAM(pointer));
}

RECT DockBarOnScreen(const Pane& pane) {
    RECT bar{};
    GetWindowRect(pane.frame->dockBar->window, &bar);
    return bar;
}

bool IsOverDockBar(const PaneDrag& drag, const RECT& bar, POINT pointer, LONG left) {
    const LONG tolerance = std::max(Tolerance, drag.Grab().y);
    const auto isWithin = [&](LONG x) { return x >= bar.left && x < bar.right; };
    return pointer.y >= bar.top - tolerance && pointer.y < bar.bottom + tolerance &&
           (isWithin(pointer.x) || isWithin(left));
}

/// The place that it leaves shows at once, and the others close ranks when it is let go.
void MoveAlongRow(Pane& pane, RECT& place, POINT pointer) {
    const PaneDrag& drag = pane.drag;
    place = drag.start;
    if (std::abs(pointer.y - drag.press.y) > LeaveRowDistance) {
        PullOut(pane, pointer);
        return;
    }
    const RECT bar = DockBarOnScreen(pane);
    const LONG wanted = drag.start.left + pointer.x - drag.press.x;
    const LONG left = std::max(std::min(wanted, bar.right - (place.right - place.left)), bar.left);
    OffsetRect(&place, left - place.left, 0);
}

bool IsAtStrip(const Pane& pane) {
    const RECT bar = DockBarOnScreen(pane);
    RECT place;
    GetWindowRect(pane.window, &place);
    return place.top >= bar.top - pane.frame->bands.top - StripTolerance && place.top <= bar.top + StripTolerance &&
           place.left < bar.right && place.right > bar.left;
}

/// Only when it is let go: on its way it would jump in and out.
void DropToolbar(Pane& pane) {
    if (pane.mode == PANE_DOCKED)
        ToolbarStrip_Move(*pane.frame, pane);
    else if (pane.CanDock() && GetKeyState(VK_LBUTTON) >= 0 && IsAtStrip(pane))
        Pane_Dock(pane, {});
}

}  // namespace

void PaneDrag_Begin(Pane& pane) {
    pane.drag = {.press = Pointer()};
    GetWindowRect(pane.window, &pane.drag.start);
}

void PaneDrag_Move(Pane& pane, RECT& place) {
    PaneDrag& drag = pane.drag;
    const POINT pointer = Pointer();
    if (pane.isToolbar) {
        if (pane.mode == PANE_DOCKED) MoveAlongRow(pane, place, pointer);
        return;
    }
    if (pane.mode == PANE_DOCKED) {
        place = drag.start;
        const bool leaves =
            std::abs(pointer.x - drag.press.x) > UndockDistance || std::abs(pointer.y - drag.press.y) > UndockDistance;
        if (leaves) PullOut(pane, pointer);
        return;
    }
    if (!pane.CanDock() || !pane.docksWhenDragged) return;
    // Always from the pointer: where the preview lies says nothing about where the pane is dragged.
    const LONG left = pointer.x - drag.Grab().x, top = pointer.y - drag.Grab().y;
    const RECT bar = DockBarOnScreen(pane);
    pane.isPreviewed = GetKeyState(VK_CONTROL) >= 0 && IsOverDockBar(drag, bar, pointer, left);
    place = {left, top, left + pane.floatingSize.cx, top + pane.floatingSize.cy};
    if (!pane.isPreviewed) return;
    const DockBar& dock = *pane.frame->dockBar;
    drag.proposal = Dock_Propose(dock.columns, dock.width, left - bar.left);
    const DockSpan span = Dock_Preview(dock.columns, dock.width, drag.proposal);
    place = {bar.left + span.left, bar.top, bar.left + span.right, bar.bottom};
}

void PaneDrag_End(Pane& pane) {
    if (pane.isToolbar) {
        DropToolbar(pane);
        return;
    }
    if (!std::exchange(pane.isPreviewed, false)) return;
    // Who presses Esc still holds the button.
    const bool isCancelled = GetKeyState(VK_LBUTTON) < 0;
    if (!isCancelled && Pane_Dock(pane, pane.drag.proposal)) return;
    SetWindowPos(pane.window, nullptr, pane.drag.start.left, pane.drag.start.top, pane.floatingSize.cx,
                 pane.floatingSize.cy, SWP_NOZORDER | SWP_NOACTIVATE | SWP_FRAMECHANGED);
}
