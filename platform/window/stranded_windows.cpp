#include "platform/window/stranded_windows.h"

#include <algorithm>

#include "platform/window/place.h"
#include "platform/window/top_level.h"

namespace {

constexpr UINT TurnOfWindowManager = 1000;  ///< in milliseconds

bool IsOnMonitor(LONG x, LONG y) { return MonitorFromPoint({x, y}, MONITOR_DEFAULTTONULL) != nullptr; }

/// Less than half of its title bar can be seen and taken hold of.
bool IsOutOfReach(const RECT& frame) {
    return !IsOnMonitor((frame.left + frame.right) / 2, frame.top + GetSystemMetrics(SM_CYSMCAPTION) / 2);
}

/// One that lies over several monitors is as large as the user wants it.
bool IsTooLarge(const RECT& frame, SIZE fitting) {
    return (SizeOf(frame).cx > fitting.cx || SizeOf(frame).cy > fitting.cy) &&
           !IsOnMonitor(frame.right - 1, frame.bottom - 1);
}

void BringBack(Window& topLevel) {
    StopLayerTimer(topLevel, BringBack);
    topLevel.mayBeStranded = (topLevel.style & (WS_MINIMIZE | WS_MAXIMIZE)) != 0;
    if (topLevel.mayBeStranded || !topLevel.IsVisible()) return;
    MONITORINFO monitor{.cbSize = sizeof monitor};
    GetMonitorInfo(MonitorFromWindow(topLevel.handle, MONITOR_DEFAULTTONEAREST), &monitor);
    const RECT &area = monitor.rcWork, &frame = topLevel.frame;
    SIZE size = SizeOf(frame);
    if (topLevel.style & WS_THICKFRAME) size = {std::min(size.cx, SizeOf(area).cx), std::min(size.cy, SizeOf(area).cy)};
    if (!IsOutOfReach(frame) && !IsTooLarge(frame, size)) return;
    CancelModes();  // an open menu or list would come to lie apart from what it belongs to
    ApplyPosition(topLevel, {.x = std::max(std::min(frame.left, area.right - size.cx), area.left),
                             .y = std::max(std::min(frame.top, area.bottom - size.cy), area.top),
                             .cx = size.cx,
                             .cy = size.cy,
                             .flags = SWP_NOZORDER | SWP_NOACTIVATE});
}

}  // namespace

void BringBackStrandedWindows() {
    for (Window* window : Desktop().children) StartLayerTimer(*window, BringBack, TurnOfWindowManager);
}

void BringBackIfStranded(Window& topLevel) {
    if (topLevel.mayBeStranded) StartLayerTimer(topLevel, BringBack, TurnOfWindowManager);
}
