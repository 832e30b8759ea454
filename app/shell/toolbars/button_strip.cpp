#include "app/shell/toolbars/button_strip.h"

#include <cstdlib>
#include <utility>

#include "app/shell/main_loop.h"

namespace {

bool IsButton(int hit) { return hit >= STRIPHIT_FIRSTBUTTON; }

/// The strip's window may do anything on it, also end the strip.
void Tell(const ButtonStrip& strip, int hit, UINT notice) {
    const auto index = static_cast<std::size_t>(hit - STRIPHIT_FIRSTBUTTON);
    if (index < strip.items.size())
        SendMessage(strip.window, WM_COMMAND, MAKEWPARAM(strip.items[index].command, notice), 0);
}

void Press(ButtonStrip& strip, POINT point, bool isDoubleClick) {
    strip.press = point;
    strip.isDoubleClick = isDoubleClick;
    strip.tracking = IsButton(strip.under) ? StripTracking::ButtonPressed : StripTracking::Pressed;
    SetCapture(strip.window);
    if (strip.tracking != StripTracking::ButtonPressed) return;
    strip.pressed = strip.under;
    InvalidateRect(strip.window, &strip.hitPlace, TRUE);
    const auto index = static_cast<std::size_t>(strip.under - STRIPHIT_FIRSTBUTTON);
    if (strip.items[index].tellsPress) Tell(strip, strip.under, STRIPNOTICE_PRESSED);
}

void ShowPressed(ButtonStrip& strip, int pressed) {
    if (std::exchange(strip.pressed, pressed) != pressed) InvalidateRect(strip.window, &strip.hitPlace, TRUE);
}

void FollowPress(ButtonStrip& strip, POINT point) {
    const bool isDrag = std::abs(point.x - strip.press.x) > strip.dragLimits.cx ||
                        std::abs(point.y - strip.press.y) > strip.dragLimits.cy;
    if (strip.tracking == StripTracking::Pressed && isDrag) strip.tracking = StripTracking::Dragging;
    if (strip.tracking == StripTracking::ButtonPressed)
        ShowPressed(strip, PtInRect(&strip.hitPlace, point) ? strip.under : STRIPHIT_NONE);
}

void Hover(ButtonStrip& strip, POINT point) {
    if (!PtInRect(&strip.place, point)) {
        ButtonStrip_SetHot(strip, nullptr, STRIPHIT_NONE);
        return;
    }
    ButtonStrip_UpdateHit(strip, point);
    ButtonStrip_SetHot(strip, IsButton(strip.under) ? &strip.hitPlace : nullptr, strip.under);
}

void Release(ButtonStrip& strip) {
    const bool wasOnButton = std::exchange(strip.tracking, StripTracking::Idle) == StripTracking::ButtonPressed;
    const int pressed = strip.pressed;
    ReleaseCapture();
    if (!wasOnButton) return;
    if (pressed == STRIPHIT_NONE) {
        strip.hot = STRIPHIT_NONE;
        return;
    }
    ShowPressed(strip, STRIPHIT_NONE);
    Tell(strip, pressed, STRIPNOTICE_CLICKED);
}

void Cancel(ButtonStrip& strip) {
    strip.tracking = StripTracking::Idle;
    strip.pressed = STRIPHIT_NONE;
    InvalidateRect(strip.window, &strip.place, TRUE);
    if (GetCapture() == strip.window) ReleaseCapture();
    UpdateWindow(strip.window);
}

void Leave(ButtonStrip& strip) {
    if (GetCapture() == strip.window) {
        if (strip.tracking == StripTracking::ButtonPressed) ShowPressed(strip, STRIPHIT_NONE);
        return;
    }
    ButtonStrip_SetHot(strip, nullptr, STRIPHIT_NONE);
    strip.under = STRIPHIT_NONE;
    strip.hasChanged = true;  // the pointer may come back to the same point
}

}  // namespace

int ButtonStrip_HitTest(ButtonStrip& strip, POINT point) {
    strip.under = STRIPHIT_NONE;
    if (IsRectEmpty(&strip.place)) return strip.under;
    for (std::size_t i = 0; i < strip.items.size(); ++i) {
        const ButtonStripItem& item = strip.items[i];
        if (item.isIgnored || !PtInRect(&item.place, point)) continue;
        strip.hitPlace = item.place;
        return strip.under = item.isButton ? STRIPHIT_FIRSTBUTTON + static_cast<int>(i) : STRIPHIT_ITEM;
    }
    return strip.under;
}

void ButtonStrip_UpdateHit(ButtonStrip& strip, POINT point) {
    if (!strip.hasChanged && strip.point.x == point.x && strip.point.y == point.y) return;
    ButtonStrip_HitTest(strip, point);
    strip.hasChanged = false;
    strip.point = point;
}

void ButtonStrip_SetHot(ButtonStrip& strip, const RECT* place, int item) {
    if (!place) item = STRIPHIT_NONE;
    if (item != strip.hot) {
        if (strip.hot != STRIPHIT_NONE) InvalidateRect(strip.window, &strip.hotPlace, TRUE);
        strip.hot = item;
        if (place) {
            strip.hotPlace = *place;
            RedrawWindow(strip.window, place, nullptr, RDW_INVALIDATE | RDW_ERASE | RDW_UPDATENOW);
        }
    }
    if (place)
        App_SetMouseLeaveWindow(strip.window);
    else
        App_ForgetMouseLeaveWindow(strip.window);
}

LRESULT ButtonStrip_OnMouse(ButtonStrip& strip, UINT message, WPARAM wParam, LPARAM lParam) {
    const POINT point = PointFromLParam(lParam);
    const bool isIdle = strip.tracking == StripTracking::Idle;
    const bool isCaptured = GetCapture() == strip.window;
    switch (message) {
        case WM_LBUTTONDOWN:
        case WM_LBUTTONDBLCLK:
            SetFocus(strip.window);
            if (!isIdle) break;
            ButtonStrip_UpdateHit(strip, point);
            Press(strip, point, message == WM_LBUTTONDBLCLK);
            break;
        case WM_MOUSEMOVE:
            isCaptured ? FollowPress(strip, point) : Hover(strip, point);
            break;
        case WM_LBUTTONUP:
            if (!isIdle) Release(strip);
            break;
        case WM_RBUTTONDOWN:
            SetFocus(strip.window);
            if (isIdle && !(wParam & MK_LBUTTON)) SetCapture(strip.window);
            break;
        case WM_RBUTTONUP: {
            if (!isCaptured || wParam & MK_LBUTTON) break;
            ReleaseCapture();
            POINT screen = point;
            ClientToScreen(strip.window, &screen);
            SendMessage(strip.window, WM_CONTEXTMENU, reinterpret_cast<WPARAM>(strip.window), MAKELPARAM(screen));
            break;
        }
        case WM_CANCELMODE:
            Cancel(strip);
            break;
        case WM_MOUSELEAVE:
            Leave(strip);
            break;
        default:
            break;
    }
    return 0;
}
