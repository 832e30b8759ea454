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

constexpr DWORD StateStyles = WS_MINIMIZE | WS_MAXIMIZE;
constexpr UINT WPF_RESTORETOMAXIMIZED = 2;
constexpr LPARAM SW_PARENTCLOSING = 1;
constexpr LPARAM SW_PARENTOPENING = 3;

SIZE SizeOf(const RECT& r) { return {r.right - r.left, r.bottom - r.top}; }
bool IsSameSize(const RECT& a, const RECT& b) {
    return a.right - a.left == b.right - b.left && a.bottom - a.top == b.bottom - b.top;
}
bool IsSamePlace(const RECT& a, const RECT& b) { return a.left == b.left && a.top == b.top; }

// ---- Order

bool IsTopmost(const Window& window) { return IsTopLevel(window) && window.exStyle & WS_EX_TOPMOST; }

/// Where the window goes among the others: behind one of them, or to an end of its kind.
std::size_t PositionFor(const Window& window, const std::vector<Window*>& others, HWND after) {
    if (after == HWND_BOTTOM) return others.size();
    const auto found = std::ranges::find(others, after, &Window::handle);
    if (found != others.end()) return static_cast<std::size_t>(found - others.begin()) + 1;
    if (IsTopmost(window)) return 0;
    return static_cast<std::size_t>(std::ranges::find_if_not(others, [](Window* w) { return IsTopmost(*w); }) -
                                    others.begin());
}

void KeepPopupsAboveOwners(std::vector<Window*>& windows) {
    for (std::size_t i = 0; i < windows.size(); ++i) {
        const auto owner =
            std::find(windows.begin(), windows.begin() + static_cast<std::ptrdiff_t>(i), windows[i]->owner);
        if (owner == windows.begin() + static_cast<std::ptrdiff_t>(i)) continue;
        const auto popup = windows.begin() + static_cast<std::ptrdiff_t>(i);
        std::rotate(owner, popup, popup + 1);
        i = 0;
    }
}

void MoveInOrder(Window& window, HWND after) {
    if (IsTopLevel(window) && after == HWND_TOPMOST) window.exStyle |= WS_EX_TOPMOST;
    if (IsTopLevel(window) && (after == HWND_NOTOPMOST || after == HWND_BOTTOM)) window.exStyle &= ~WS_EX_TOPMOST;
    std::vector<Window*>& siblings = window.parent->children;
    std::erase(siblings, &window);
    const std::size_t position = PositionFor(window, siblings, after);
    siblings.insert(siblings.begin() + static_cast<std::ptrdiff_t>(position), &window);
    if (IsTopLevel(window)) KeepPopupsAboveOwners(siblings);
}

// ---- Frame and client area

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

void ShowOwnedPopups(Window& owner, bool show) {
    const std::vector<Window*> windows = Desktop().children;
    for (Window* popup : windows) {
        if (popup->owner != &owner || popup->isDestroyed) continue;
        if (show ? !popup->isHiddenWithOwner : !popup->IsVisible()) continue;
        popup->isHiddenWithOwner = !show;
        ApplyPosition(*popup, {.flags = SWP_ONLYSTATE | (show ? SWP_SHOWWINDOW : SWP_HIDEWINDOW)});
    }
}

// ---- Minimised and maximised

RECT MaximisedFrame(Window& window) {
    const MINMAXINFO limits = AskForLimits(window);
    const auto [x, y] = limits.ptMaxPosition;
    return {x, y, x + limits.ptMaxSize.x, y + limits.ptMaxSize.y};
}

/// Goes to the state that the style bits name, and shows the window.
void ChangeState(Window& window, DWORD stateStyle, UINT flags) {
    const DWORD oldState = window.style & StateStyles;
    if (!oldState) window.normalFrame = window.frame;
    if (stateStyle == WS_MINIMIZE) window.returnsToMaximised = oldState == WS_MAXIMIZE;
    window.style = (window.style & ~StateStyles) | stateStyle;
    RECT frame = window.frame;
    if (stateStyle == WS_MAXIMIZE) frame = MaximisedFrame(window);
    if (!stateStyle && oldState) frame = window.normalFrame;
    if (IsTopLevel(window) && stateStyle != oldState && window.IsVisible())
        ShowOnDesktop(window, stateStyle == WS_MINIMIZE   ? SW_MINIMIZE
                              : stateStyle == WS_MAXIMIZE ? SW_MAXIMIZE
                                                          : SW_RESTORE);
    const SIZE size = SizeOf(frame);
    const bool isSameSize = IsSameSize(frame, window.frame);
    ApplyPosition(window,
                  {.x = frame.left, .y = frame.top, .cx = size.cx, .cy = size.cy, .flags = flags | SWP_SHOWWINDOW});
    if (stateStyle != oldState && isSameSize) SendSize(window);
    if ((stateStyle ^ oldState) & WS_MINIMIZE) ShowOwnedPopups(window, stateStyle != WS_MINIMIZE);
    if (stateStyle == WS_MINIMIZE) GiveUpInput(window);
}

void Show(Window& window, int command) {
    const UINT quiet = window.IsChild() ? SWP_NOACTIVATE | SWP_NOZORDER : 0;
    switch (command) {
        case SW_HIDE:
            ApplyPosition(window, {.flags = SWP_ONLYSTATE | SWP_HIDEWINDOW});
            return;
        case SW_SHOW:
            ApplyPosition(window, {.flags = SWP_NOSIZE | SWP_NOMOVE | SWP_SHOWWINDOW | quiet});
            return;
        case SW_SHOWNA:
            ApplyPosition(window, {.flags = SWP_ONLYSTATE | SWP_SHOWWINDOW});
            return;
        case SW_MAXIMIZE:
            ChangeState(window, WS_MAXIMIZE, quiet);
            return;
        case SW_SHOWMINIMIZED:
        case SW_MINIMIZE:
        case SW_SHOWMINNOACTIVE:
            ChangeState(window, WS_MINIMIZE, SWP_NOACTIVATE);
            return;
        case SW_SHOWNOACTIVATE:
            ChangeState(window, 0, SWP_NOACTIVATE);
            return;
        case SW_RESTORE:
            ChangeState(window, window.style & WS_MINIMIZE && window.returnsToMaximised ? WS_MAXIMIZE : 0, quiet);
            return;
        default:
            ChangeState(window, 0, quiet);
            return;
    }
}

}  // namespace

// ---- The road itself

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

    if (visibility == SWP_HIDEWINDOW) {
        ShowOwnedPopups(window, false);
        GiveUpInput(window);
    } else if (visibility == SWP_SHOWWINDOW) {
        ShowOwnedPopups(window, true);
    }
    if (IsSameSize(window.client, oldClient)) position.flags |= SWP_NOCLIENTSIZE;
    if (IsSamePlace(window.client, oldClient)) position.flags |= SWP_NOCLIENTMOVE;
    constexpr UINT Nothing = SWP_NOSIZE | SWP_NOMOVE | SWP_NOZORDER | SWP_NOCLIENTSIZE | SWP_NOCLIENTMOVE;
    if ((position.flags & Nothing) != Nothing || visibility || flags & SWP_FRAMECHANGED)
        Send(window, WM_WINDOWPOSCHANGED, 0, &position);
    if (window.isDestroyed) return false;
    if (IsTopLevel(window) && !(flags & (SWP_NOACTIVATE | SWP_HIDEWINDOW)) && window.IsVisible() && window.IsEnabled())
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
    Send(window, WM_SIZE, state, MAKELPARAM(static_cast<DWORD>(size.cx), static_cast<DWORD>(size.cy)));
}

void SendMove(Window& window) {
    Send(window, WM_MOVE, 0, MAKELPARAM(static_cast<DWORD>(window.client.left), static_cast<DWORD>(window.client.top)));
}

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

void RaiseInOrder(Window& topLevel) { MoveInOrder(topLevel, HWND_TOP); }

void FollowDesktopPlace(Window& topLevel, const RECT& surfaceArea, DWORD stateStyle) {
    const DWORD oldState = topLevel.style & StateStyles;
    const RECT oldArea = SurfaceArea(topLevel);
    topLevel.desktopPlace = surfaceArea;
    if (!oldState) topLevel.normalFrame = topLevel.frame;
    topLevel.style = (topLevel.style & ~StateStyles) | stateStyle;
    const RECT& frame = topLevel.frame;
    const bool isSameSize = IsSameSize(surfaceArea, oldArea);
    ApplyPosition(topLevel, {.x = frame.left + surfaceArea.left - oldArea.left,
                             .y = frame.top + surfaceArea.top - oldArea.top,
                             .cx = frame.right - frame.left + SizeOf(surfaceArea).cx - SizeOf(oldArea).cx,
                             .cy = frame.bottom - frame.top + SizeOf(surfaceArea).cy - SizeOf(oldArea).cy,
                             .flags = SWP_NOZORDER | SWP_NOACTIVATE | SWP_NOSENDCHANGING});
    if (stateStyle != oldState && isSameSize) SendSize(topLevel);
    if ((stateStyle ^ oldState) & WS_MINIMIZE) ShowOwnedPopups(topLevel, stateStyle != WS_MINIMIZE);
}

// ---- Exported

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

BOOL BringWindowToTop(HWND window) { return SetWindowPos(window, HWND_TOP, 0, 0, 0, 0, SWP_NOSIZE | SWP_NOMOVE); }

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
        const PaintingGoesOn painting;
        BOOL done = TRUE;
        for (const WINDOWPOS& p : owned->positions)
            done &= SetWindowPos(p.hwnd, p.hwndInsertAfter, p.x, p.y, p.cx, p.cy, p.flags);
        return done;
    });
}

BOOL ShowWindow(HWND window, int command) {
    return WithWindow(window, [&](Window& record) -> BOOL {
        const bool wasVisible = record.IsVisible();
        Show(record, command);
        return wasVisible;
    });
}

BOOL IsWindowVisible(HWND window) {
    return WithWindow(window, [](Window& record) -> BOOL { return IsShown(record); });
}

BOOL IsIconic(HWND window) {
    return WithWindow(window, [](Window& record) -> BOOL { return (record.style & WS_MINIMIZE) != 0; });
}

BOOL IsZoomed(HWND window) {
    return WithWindow(window, [](Window& record) -> BOOL { return (record.style & WS_MAXIMIZE) != 0; });
}

BOOL GetWindowPlacement(HWND window, WINDOWPLACEMENT* placement) {
    return WithWindow(window, [&](Window& record) -> BOOL {
        const bool isNormal = !(record.style & StateStyles);
        *placement = {.length = sizeof(WINDOWPLACEMENT),
                      .flags = record.style & WS_MINIMIZE && record.returnsToMaximised ? WPF_RESTORETOMAXIMIZED : 0,
                      .showCmd = static_cast<UINT>(record.style & WS_MINIMIZE   ? SW_SHOWMINIMIZED
                                                   : record.style & WS_MAXIMIZE ? SW_SHOWMAXIMIZED
                                                                                : SW_SHOWNORMAL),
                      .ptMinPosition = {-1, -1},
                      .ptMaxPosition = {-1, -1},
                      .rcNormalPosition = isNormal ? record.frame : record.normalFrame};
        return TRUE;
    });
}

BOOL SetWindowPlacement(HWND window, const WINDOWPLACEMENT* placement) {
    return WithWindow(window, [&](Window& record) -> BOOL {
        const RECT& normal = placement->rcNormalPosition;
        record.normalFrame = normal;
        if (!(record.style & StateStyles)) {
            const SIZE size = SizeOf(normal);
            ApplyPosition(record, {.x = normal.left,
                                   .y = normal.top,
                                   .cx = size.cx,
                                   .cy = size.cy,
                                   .flags = SWP_NOZORDER | SWP_NOACTIVATE});
        }
        Show(record, static_cast<int>(placement->showCmd));
        if (placement->flags & WPF_RESTORETOMAXIMIZED) record.returnsToMaximised = true;
        return !record.isDestroyed;
    });
}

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

HWND SetParent(HWND child, HWND parent) {
    return WithWindow(child, [&](Window& record) -> HWND {
        Window* next = parent ? FindWindowRecord(parent) : &Desktop();
        if (!next || IsWithin(*next, record)) return nullptr;
        Window* previous = record.parent;
        if (previous == next) return previous->handle;
        const bool wasVisible = record.IsVisible();
        if (wasVisible) ApplyPosition(record, {.flags = SWP_ONLYSTATE | SWP_HIDEWINDOW});
        if (IsTopLevel(record)) LeaveDesktop(record);
        Unlink(record);
        Link(record, *next, 0);
        record.owner = nullptr;
        if (wasVisible) ApplyPosition(record, {.flags = SWP_ONLYSTATE | SWP_SHOWWINDOW});
        return previous->handle;
    });
}
