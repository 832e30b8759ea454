#include "platform/window/place.h"

#include <algorithm>

#include "platform/screen/pixels.h"
#include "platform/window/frame.h"
#include "platform/window/input.h"
#include "platform/window/moved_picture.h"
#include "platform/window/painting.h"
#include "platform/window/top_level.h"
#include "platform/window/tree.h"

namespace {

bool IsSamePlace(const RECT& a, const RECT& b) { return a.left == b.left && a.top == b.top; }

void SetFrame(Window& window, const RECT& frame, WINDOWPOS* position) {
    NCCALCSIZE_PARAMS parameters{{frame, window.frame, window.client}, position};
    Send(window, WM_NCCALCSIZE, TRUE, &parameters);
    window.frame = frame;
    window.client = parameters.rgrc[0];
}

RECT FrameAfter(const Window& window, const WINDOWPOS& position) {
    RECT frame = window.frame;
    if (!(position.flags & SWP_NOMOVE)) frame = Moved(frame, position.x - frame.left, position.y - frame.top);
    if (!(position.flags & SWP_NOSIZE)) {
        frame.right = frame.left + std::max(position.cx, 0);
        frame.bottom = frame.top + std::max(position.cy, 0);
    }
    return frame;
}

/// Without what changes nothing, so that WM_WINDOWPOSCHANGED tells only news.
UINT EffectiveFlags(const Window& window, const RECT& frame, UINT flags) {
    if (IsSameSize(frame, window.frame)) flags |= SWP_NOSIZE;
    if (IsSamePlace(frame, window.frame)) flags |= SWP_NOMOVE;
    if (window.IsVisible()) flags &= ~SWP_SHOWWINDOW;
    if (!window.IsVisible()) flags &= ~SWP_HIDEWINDOW;
    return flags;
}

}  // namespace

bool ApplyPosition(Window& window, WINDOWPOS position) {
    position.hwnd = window.handle;
    if (!(position.flags & SWP_NOSENDCHANGING)) Send(window, WM_WINDOWPOSCHANGING, 0, &position);
    if (window.isDestroyed) return false;
    const RECT frame = FrameAfter(window, position);
    const UINT flags = position.flags = EffectiveFlags(window, frame, position.flags);
    const UINT visibility = flags & (SWP_SHOWWINDOW | SWP_HIDEWINDOW);
    if (visibility) Send(window, WM_SHOWWINDOW, visibility == SWP_SHOWWINDOW);
    if (window.isDestroyed) return false;

    const RECT oldClient = window.client;
    {
        const PaintingGoesOn painting;  // until what is new has been painted
        const MarksAreAway marks;
        MovedPicture picture(window);
        const DWORD oldExStyle = window.exStyle;
        if (!(flags & SWP_NOZORDER)) MoveInOrder(window, position.hwndInsertAfter);
        if (!(flags & SWP_NOSIZE) || flags & SWP_FRAMECHANGED) {
            SetFrame(window, frame, &position);
        } else {
            window.client = Moved(window.client, frame.left - window.frame.left, frame.top - window.frame.top);
            window.frame = frame;
        }
        if (visibility) window.style ^= WS_VISIBLE;
        if (IsTopLevel(window)) {
            if (visibility) ShowOnDesktop(window, window.IsVisible() ? SW_SHOWNA : SW_HIDE);
            FollowPlaceOnDesktop(window);
            if (window.exStyle != oldExStyle) FollowLookOnDesktop(window);
        }
        RefreshContexts();
        picture.Settle(flags);
    }

    if (visibility) ShowOwnedPopups(window, visibility == SWP_SHOWWINDOW);
    if (visibility == SWP_HIDEWINDOW) GiveUpInput(window);
    if (IsSameSize(window.client, oldClient)) position.flags |= SWP_NOCLIENTSIZE;
    if (IsSamePlace(window.client, oldClient)) position.flags |= SWP_NOCLIENTMOVE;
    constexpr UINT Nothing = SWP_NOSIZE | SWP_NOMOVE | SWP_NOZORDER | SWP_NOCLIENTSIZE | SWP_NOCLIENTMOVE;
    if ((position.flags & Nothing) != Nothing || visibility || flags & SWP_FRAMECHANGED)
        Send(window, WM_WINDOWPOSCHANGED, 0, &position);
    if (window.isDestroyed) return false;
    const bool activates = !(flags & (SWP_NOACTIVATE | SWP_HIDEWINDOW)) && window.IsVisible() && window.IsEnabled();
    if (!IsTopLevel(window) || !activates) return true;
    if (visibility)
        ActivateShown(window);
    else
        Activate(&window, ActivationCause::Program);
    return true;
}

void SetFirstFrame(Window& window, const RECT& frame) {
    window.frame = frame;
    RECT client = frame;
    Send(window, WM_NCCALCSIZE, FALSE, &client);
    window.client = client;
}

void SendSize(Window& window) {
    const SIZE size = SizeOf(window.client);
    const WPARAM state = window.style & WS_MINIMIZE   ? SIZE_MINIMIZED
                         : window.style & WS_MAXIMIZE ? SIZE_MAXIMIZED
                                                      : SIZE_RESTORED;
    Send(window, WM_SIZE, state, MAKELPARAM({size.cx, size.cy}));
}

void SendMove(Window& window) { Send(window, WM_MOVE, 0, MAKELPARAM({window.client.left, window.client.top})); }

MINMAXINFO AskForLimits(Window& window) {
    const int border = FrameBorder(window.style, window.exStyle);
    RECT room{0, 0, window.parent->client.right - window.parent->client.left,
              window.parent->client.bottom - window.parent->client.top};
    if (IsTopLevel(window)) {
        MONITORINFO monitor{.cbSize = sizeof(MONITORINFO)};
        GetMonitorInfo(MonitorFromWindow(window.handle, MONITOR_DEFAULTTONEAREST), &monitor);
        room = monitor.rcWork;
    }
    MINMAXINFO limits{};
    limits.ptMaxSize = {room.right - room.left + 2 * border, room.bottom - room.top + 2 * border};
    limits.ptMaxPosition = {room.left - border, room.top - border};
    limits.ptMinTrackSize = {GetSystemMetrics(SM_CXMINTRACK), GetSystemMetrics(SM_CYMINTRACK)};
    limits.ptMaxTrackSize = {GetSystemMetrics(SM_CXVIRTUALSCREEN) + 2 * border,
                             GetSystemMetrics(SM_CYVIRTUALSCREEN) + 2 * border};
    Send(window, WM_GETMINMAXINFO, 0, &limits);
    return limits;
}

BOOL SetWindowPos(HWND window, HWND after, int x, int y, int width, int height, UINT flags) {
    return WithWindow(window, [&](Window& record) -> BOOL {
        const UINT quiet = record.IsChild() ? SWP_NOACTIVATE : 0;
        return ApplyPosition(
            record, {.hwndInsertAfter = after, .x = x, .y = y, .cx = width, .cy = height, .flags = flags | quiet});
    });
}

BOOL MoveWindow(HWND window, int x, int y, int width, int height, BOOL repaint) {
    return SetWindowPos(window, nullptr, x, y, width, height,
                        SWP_NOZORDER | SWP_NOACTIVATE | (repaint ? 0 : SWP_NOREDRAW));
}

int SetWindowRgn(HWND window, HRGN region, BOOL redraw) {
    return WithWindow(window, [&](Window& record) {
        MovedPicture picture(record);
        record.shape.reset();
        if (region) record.shape = RegionFromHandle(region);
        DeleteObject(region);  // it belongs to the window now
        if (IsTopLevel(record)) FollowLookOnDesktop(record);
        RefreshContexts();
        picture.Settle(redraw ? 0 : SWP_NOREDRAW);
        return 1;
    });
}

struct DeferredPositions {
    std::vector<WINDOWPOS> positions;
};

HDWP BeginDeferWindowPos(int) { return new DeferredPositions; }

HDWP DeferWindowPos(HDWP positions, HWND window, HWND after, int x, int y, int width, int height, UINT flags) {
    positions->positions.push_back({window, after, x, y, width, height, flags});
    return positions;
}

BOOL EndDeferWindowPos(HDWP positions) {
    const std::unique_ptr<DeferredPositions> owned(positions);
    return OnWindowThread([&]() -> BOOL {
        const PaintingGoesOn painting;  // they show their new places together
        BOOL done = TRUE;
        for (const WINDOWPOS& p : owned->positions)
            done &= SetWindowPos(p.hwnd, p.hwndInsertAfter, p.x, p.y, p.cx, p.cy, p.flags);
        return done;
    });
}
