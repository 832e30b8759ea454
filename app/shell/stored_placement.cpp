#include "app/shell/stored_placement.h"

#include <algorithm>

#include "kernel/ui/monitors.h"
#include "kernel/ui/window_tools.h"

void FitStoredPlacement(WINDOWPLACEMENT& placement) {
    QvFixWindowPlacement(&placement);
    const auto isOnScreen = [](LONG x, LONG y) {
        return QvMonitor_MonitorFromPoint({x, y}, MONITOR_DEFAULTTONULL) != nullptr;
    };
    RECT& place = placement.rcNormalPosition;
    if (isOnScreen(place.left, place.top) && isOnScreen(place.right - 1, place.bottom - 1)) return;
    MONITORINFO monitor{.cbSize = sizeof monitor};
    QvMonitor_GetMonitorInfo(QvMonitor_MonitorFromRect(&place, MONITOR_DEFAULTTONEAREST), &monitor);
    const RECT& area = monitor.rcWork;
    place.right = std::min(place.right, place.left + area.right - area.left);
    place.bottom = std::min(place.bottom, place.top + area.bottom - area.top);
    QvForceRectOntoDesktop(&place, 0, 0);
}
