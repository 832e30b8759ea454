#include "platform/window/input.h"
#include "platform/window/place.h"
#include "platform/window/stranded_windows.h"
#include "platform/window/top_level.h"

// Showing and hiding, minimised and maximised windows, and the places that programs keep.

namespace {

constexpr DWORD StateStyles = WS_MINIMIZE | WS_MAXIMIZE;
constexpr UINT PlaceAnswerMilliseconds = 200;  ///< of desktops that tell first that a window isn't maximised any more

/// WM_SIZE also tells a new state in which the window is as large as before.
void TellNewState(Window& window, DWORD oldState, bool isSameSize) {
    const DWORD changed = (window.style & StateStyles) ^ oldState;
    if (changed && isSameSize) SendSize(window);
    if (!(window.style & StateStyles)) BringBackIfStranded(window);
    if (!(changed & WS_MINIMIZE)) return;
    const bool isBack = !(window.style & WS_MINIMIZE);
    ShowOwnedPopups(window, isBack);
    if (isBack)  // what was painted meanwhile went nowhere
        RedrawWindow(window.handle, nullptr, nullptr, RDW_INVALIDATE | RDW_ERASE | RDW_FRAME | RDW_ALLCHILDREN);
    else  // nobody tells when the button of a drag comes up
        GiveUpInput(window);
}

RECT MaximisedFrame(Window& window) {
    const MINMAXINFO limits = AskForLimits(window);
    const auto [x, y] = limits.ptMaxPosition;
    return {x, y, x + limits.ptMaxSize.x, y + limits.ptMaxSize.y};
}

void EnterState(Window& window, DWORD stateStyle) {
    const DWORD oldState = window.style & StateStyles;
    if (stateStyle == WS_MINIMIZE && oldState != WS_MINIMIZE) window.returnsToMaximised = oldState == WS_MAXIMIZE;
    window.style = (window.style & ~StateStyles) | stateStyle;
}

/// Goes to the state that the style bits name, and shows the window.
void ChangeState(Window& window, DWORD stateStyle, UINT flags) {
    const DWORD oldState = window.style & StateStyles;
    const bool isOnDesktop = IsTopLevel(window) && window.IsVisible();
    if (!oldState) window.normalFrame = window.frame;
    EnterState(window, stateStyle);
    RECT frame = window.frame;
    if (stateStyle == WS_MAXIMIZE) frame = MaximisedFrame(window);
    if (!stateStyle && oldState) frame = window.normalFrame;

    if (isOnDesktop && stateStyle != oldState && stateStyle != WS_MINIMIZE)
        ShowOnDesktop(window, stateStyle == WS_MAXIMIZE ? SW_MAXIMIZE : SW_RESTORE);
    const SIZE size = SizeOf(frame);
    const bool isSameSize = IsSameSize(frame, window.frame);
    ApplyPosition(window,
                  {.x = frame.left, .y = frame.top, .cx = size.cx, .cy = size.cy, .flags = flags | SWP_SHOWWINDOW});
    if (window.isDestroyed) return;
    if (IsTopLevel(window) && stateStyle == WS_MINIMIZE && (stateStyle != oldState || !isOnDesktop))
        ShowOnDesktop(window, SW_MINIMIZE);
    TellNewState(window, oldState, isSameSize);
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
            ChangeState(window, WS_MINIMIZE, SWP_NOACTIVATE | SWP_NOZORDER);
            return;
        case SW_SHOWNOACTIVATE:
            ChangeState(window, 0, SWP_NOACTIVATE | SWP_NOZORDER);
            return;
        case SW_RESTORE:
            ChangeState(window, window.style & WS_MINIMIZE && window.returnsToMaximised ? WS_MAXIMIZE : 0, quiet);
            return;
        default:
            ChangeState(window, 0, quiet);
            return;
    }
}

void MoveToFrame(Window& window, const RECT& frame) {
    const SIZE size = SizeOf(frame);
    ApplyPosition(
        window,
        {.x = frame.left, .y = frame.top, .cx = size.cx, .cy = size.cy, .flags = SWP_NOZORDER | SWP_NOACTIVATE});
}

/// IceWM leaves a window that came up maximised as large as that: it knows no other size of it.
void ReturnToNormalFrame(Window& topLevel) {
    StopLayerTimer(topLevel, ReturnToNormalFrame);
    if (topLevel.style & StateStyles) return;
    MoveToFrame(topLevel, topLevel.normalFrame);
    if (topLevel.native) Backend().ConfirmPlace(*topLevel.native);
}

bool FillsScreen(const Window& topLevel, const RECT& area) {
    MONITORINFO monitor{.cbSize = sizeof(MONITORINFO)};
    GetMonitorInfo(MonitorFromWindow(topLevel.handle, MONITOR_DEFAULTTONEAREST), &monitor);
    return SizeOf(area).cx >= SizeOf(monitor.rcWork).cx && !IsRectEmpty(&topLevel.frameBefore);
}

}  // namespace

void ShowOwnedPopups(Window& owner, bool show) {
    const std::vector<Window*> windows = Desktop().children;
    for (Window* popup : windows) {
        if (popup->owner != &owner || popup->isDestroyed) continue;
        if (show ? !popup->isHiddenWithOwner : !popup->IsVisible()) continue;
        popup->isHiddenWithOwner = !show;
        ApplyPosition(*popup, {.flags = SWP_ONLYSTATE | (show ? SWP_SHOWWINDOW : SWP_HIDEWINDOW)});
    }
}

void FollowDesktopPlace(Window& topLevel, const RECT& surfaceArea, DWORD stateStyle) {
    const DWORD oldState = topLevel.style & StateStyles;
    const RECT oldArea = SurfaceArea(topLevel);
    topLevel.desktopPlace = surfaceArea;
    // Desktops tell that a window is maximised before they tell its large place, or afterwards.
    const bool wasPlacedFirst = EqualRect(&surfaceArea, &oldArea) && FillsScreen(topLevel, surfaceArea);
    if (!oldState && stateStyle)
        topLevel.normalFrame = stateStyle == WS_MAXIMIZE && wasPlacedFirst ? topLevel.frameBefore : topLevel.frame;
    if (!stateStyle && !EqualRect(&surfaceArea, &oldArea)) topLevel.frameBefore = topLevel.frame;
    EnterState(topLevel, stateStyle);
    const bool isSameSize = IsSameSize(surfaceArea, oldArea);
    if (!isSameSize)
        StopLayerTimer(topLevel, ReturnToNormalFrame);
    else if (oldState == WS_MAXIMIZE && !stateStyle)  // some desktops tell its place a moment later
        StartLayerTimer(topLevel, ReturnToNormalFrame, PlaceAnswerMilliseconds);
    const RECT& frame = topLevel.frame;
    ApplyPosition(topLevel, {.x = frame.left + surfaceArea.left - oldArea.left,
                             .y = frame.top + surfaceArea.top - oldArea.top,
                             .cx = frame.right - frame.left + SizeOf(surfaceArea).cx - SizeOf(oldArea).cx,
                             .cy = frame.bottom - frame.top + SizeOf(surfaceArea).cy - SizeOf(oldArea).cy,
                             .flags = SWP_NOZORDER | SWP_NOACTIVATE | SWP_NOSENDCHANGING});
    TellNewState(topLevel, oldState, isSameSize);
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
        if (!(record.style & StateStyles)) MoveToFrame(record, normal);
        Show(record, static_cast<int>(placement->showCmd));
        if (placement->flags & WPF_RESTORETOMAXIMIZED) record.returnsToMaximised = true;
        return !record.isDestroyed;
    });
}
