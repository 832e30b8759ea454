#include "platform/window/place.h"

// Where windows lie, in each other's terms.

BOOL GetWindowRect(HWND window, RECT* rectangle) {
    return WithWindow(window, [&](Window& record) {
        *rectangle = FrameOnScreen(record);
        return TRUE;
    });
}

BOOL GetClientRect(HWND window, RECT* rectangle) {
    return WithWindow(window, [&](Window& record) {
        const SIZE size = SizeOf(record.client);
        *rectangle = {0, 0, size.cx, size.cy};
        return TRUE;
    });
}

int MapWindowPoints(HWND from, HWND to, POINT* points, UINT count) {
    return OnWindowThread([&] {
        const auto originOf = [](HWND window) {
            const Window* record = FindWindowRecord(window);
            return record ? ClientOrigin(*record) : POINT{};
        };
        const POINT source = originOf(from), target = originOf(to);
        const int x = source.x - target.x, y = source.y - target.y;
        for (UINT i = 0; i < count; ++i) points[i] = {points[i].x + x, points[i].y + y};
        return static_cast<int>(MAKELONG(static_cast<DWORD>(x), static_cast<DWORD>(y)));
    });
}

BOOL ClientToScreen(HWND window, POINT* point) {
    if (!IsWindow(window)) return FALSE;
    MapWindowPoints(window, nullptr, point, 1);
    return TRUE;
}

BOOL ScreenToClient(HWND window, POINT* point) {
    if (!IsWindow(window)) return FALSE;
    MapWindowPoints(nullptr, window, point, 1);
    return TRUE;
}

HWND ChildWindowFromPoint(HWND parent, POINT point) { return ChildWindowFromPointEx(parent, point, CWP_ALL); }

HWND ChildWindowFromPointEx(HWND parent, POINT point, UINT flags) {
    return WithWindow(parent, [&](Window& record) -> HWND {
        const SIZE size = SizeOf(record.client);
        const RECT client{0, 0, size.cx, size.cy};
        if (!PtInRect(&client, point)) return nullptr;
        for (const Window* child : record.children) {
            if (flags & CWP_SKIPINVISIBLE && !child->IsVisible()) continue;
            if (flags & CWP_SKIPDISABLED && !child->IsEnabled()) continue;
            if (flags & CWP_SKIPTRANSPARENT && child->exStyle & WS_EX_TRANSPARENT) continue;
            if (PtInRect(&child->frame, point)) return child->handle;
        }
        return record.handle;
    });
}
