#include "kernel/ui/monitors.h"

#include <algorithm>
#include <cstring>

#include "platform/base/module.h"
#include "platform/base/text.h"

namespace {

// ---- One monitor, for systems without functions for several

const HMONITOR OnlyMonitor = reinterpret_cast<HMONITOR>(UINT_PTR{0x12340042});

RECT ScreenRect() { return {0, 0, GetSystemMetrics(SM_CXSCREEN), GetSystemMetrics(SM_CYSCREEN)}; }

HMONITOR OnlyFromRect(const RECT* rectangle, DWORD flags) {
    const RECT screen = ScreenRect();
    const bool isOnScreen = rectangle->right > 0 && rectangle->bottom > 0 && rectangle->left < screen.right &&
                            rectangle->top < screen.bottom;
    return flags || isOnScreen ? OnlyMonitor : nullptr;
}

HMONITOR OnlyFromPoint(POINT point, DWORD flags) {
    const RECT screen = ScreenRect();
    return flags || PtInRect(&screen, point) ? OnlyMonitor : nullptr;
}

HMONITOR OnlyFromWindow(HWND window, DWORD flags) {
    if (flags) return OnlyMonitor;
    WINDOWPLACEMENT placement{};
    placement.length = sizeof placement;
    RECT rectangle{};
    if (IsIconic(window) && GetWindowPlacement(window, &placement))
        rectangle = placement.rcNormalPosition;
    else if (!GetWindowRect(window, &rectangle))
        return nullptr;
    return OnlyFromRect(&rectangle, 0);
}

BOOL OnlyInfo(HMONITOR monitor, MONITORINFO* information) {
    RECT work{};
    if (monitor != OnlyMonitor || information->cbSize < sizeof *information ||
        !SystemParametersInfo(SPI_GETWORKAREA, 0, &work, 0))
        return FALSE;
    information->rcMonitor = ScreenRect();
    information->rcWork = work;
    information->dwFlags = MONITORINFOF_PRIMARY;
    if (information->cbSize >= sizeof(MONITORINFOEX))
        lstrcpyn(static_cast<MONITORINFOEX*>(information)->szDevice, "DISPLAY", sizeof MONITORINFOEX::szDevice);
    return TRUE;
}

BOOL OnlyEnumerate(HDC dc, const RECT* clip, MONITORENUMPROC callback, LPARAM data) {
    if (!callback) return FALSE;
    RECT area = ScreenRect();
    if (dc) {
        RECT box{};
        POINT origin{};
        const int kind = GetClipBox(dc, &box);
        if (kind == NULLREGION) return TRUE;
        if (kind == ERROR_REGION || !GetDCOrgEx(dc, &origin)) return FALSE;
        OffsetRect(&area, -origin.x, -origin.y);
        if (!IntersectRect(&area, &area, &box)) return TRUE;
    }
    if (clip && !IntersectRect(&area, &area, clip)) return TRUE;
    return callback(OnlyMonitor, dc, &area, data);
}

struct MonitorFunctions {
    decltype(&EnumDisplayMonitors) enumerate = OnlyEnumerate;
    decltype(&MonitorFromRect) fromRect = OnlyFromRect;
    decltype(&MonitorFromPoint) fromPoint = OnlyFromPoint;
    decltype(&GetMonitorInfo) getInfo = OnlyInfo;
    decltype(&MonitorFromWindow) fromWindow = OnlyFromWindow;
};
MonitorFunctions monitorFunctions;

template <typename Function>
void Bind(HMODULE module, const char* name, Function& function) {
    if (const FARPROC found = GetProcAddress(module, name)) function = reinterpret_cast<Function>(found);
}

// ---- Geometry

RECT AreaOf(HMONITOR monitor, BOOL work) {
    MONITORINFO information{};
    information.cbSize = sizeof information;
    monitorFunctions.getInfo(monitor, &information);
    return work ? information.rcWork : information.rcMonitor;
}

void MoveInto(RECT* rectangle, const RECT& area) {
    const LONG left = std::max(area.left, std::min(rectangle->left, area.right - (rectangle->right - rectangle->left)));
    const LONG top = std::max(area.top, std::min(rectangle->top, area.bottom - (rectangle->bottom - rectangle->top)));
    OffsetRect(rectangle, left - rectangle->left, top - rectangle->top);
}

void CentreIn(RECT* rectangle, const RECT& area) {
    const LONG width = rectangle->right - rectangle->left, height = rectangle->bottom - rectangle->top;
    const LONG left = area.left + (area.right - area.left - width) / 2;
    const LONG top = area.top + (area.bottom - area.top - height) / 2;
    *rectangle = {left, top, left + width, top + height};
}

BOOL MoveTo(HWND window, const RECT& rectangle) {
    return SetWindowPos(window, nullptr, rectangle.left, rectangle.top, 0, 0,
                        SWP_NOSIZE | SWP_NOZORDER | SWP_NOACTIVATE);
}

BOOL IsVisibleOnScreen(const RECT& rectangle) {
    const HDC screen = GetDC(nullptr);
    const BOOL isVisible = RectVisible(screen, &rectangle);
    ReleaseDC(nullptr, screen);
    return isVisible;
}

}  // namespace

BOOL QvMonitor_Initialize() {
    const HMODULE user = GetModuleHandle("USER32");
    Bind(user, "EnumDisplayMonitors", monitorFunctions.enumerate);
    Bind(user, "MonitorFromRect", monitorFunctions.fromRect);
    Bind(user, "MonitorFromPoint", monitorFunctions.fromPoint);
    Bind(user, "GetMonitorInfoA", monitorFunctions.getInfo);
    Bind(user, "MonitorFromWindow", monitorFunctions.fromWindow);
    return TRUE;
}

BOOL QvMonitor_GetMonitorInfo(HMONITOR monitor, MONITORINFO* information) {
    return monitorFunctions.getInfo(monitor, information);
}
HMONITOR QvMonitor_MonitorFromPoint(POINT point, DWORD flags) { return monitorFunctions.fromPoint(point, flags); }
HMONITOR QvMonitor_MonitorFromRect(const RECT* rectangle, DWORD flags) {
    return monitorFunctions.fromRect(rectangle, flags);
}
HMONITOR QvMonitor_MonitorFromWindow(HWND window, DWORD flags) { return monitorFunctions.fromWindow(window, flags); }

BOOL QvMonitor_EnumDisplayMonitors(HDC dc, const RECT* clip, MONITORENUMPROC callback, LPARAM data) {
    return monitorFunctions.enumerate(dc, clip, callback, data);
}

BOOL QvMonitor_CenterWindow(HWND window) { return QvMonitor_CenterWindowToMonitor(window, window, FALSE); }

BOOL QvMonitor_GetMonitorRect(HWND window, RECT* rectangle, BOOL work) {
    *rectangle = AreaOf(monitorFunctions.fromWindow(window, MONITOR_DEFAULTTONEAREST), work);
    return TRUE;
}

BOOL QvMonitor_ClipRectToMonitor(HWND window, RECT* rectangle, BOOL work) {
    const HMONITOR monitor = window ? monitorFunctions.fromWindow(window, MONITOR_DEFAULTTONEAREST)
                                    : monitorFunctions.fromRect(rectangle, MONITOR_DEFAULTTONEAREST);
    MoveInto(rectangle, AreaOf(monitor, work));
    return TRUE;
}

BOOL QvMonitor_CenterRectToMonitor(HWND window, RECT* rectangle, BOOL work) {
    CentreIn(rectangle, AreaOf(monitorFunctions.fromWindow(window, MONITOR_DEFAULTTONEAREST), work));
    return TRUE;
}

BOOL QvMonitor_CenterWindowToMonitor(HWND reference, HWND window, BOOL work) {
    RECT rectangle{};
    GetWindowRect(window, &rectangle);
    QvMonitor_CenterRectToMonitor(reference, &rectangle, work);
    return MoveTo(window, rectangle);
}

BOOL QvMonitor_ClipWindowToMonitor(HWND reference, HWND window, BOOL work) {
    RECT rectangle{};
    GetWindowRect(window, &rectangle);
    QvMonitor_ClipRectToMonitor(reference, &rectangle, work);
    return MoveTo(window, rectangle);
}

BOOL QvMonitor_IsWindowOnScreen(HWND window) {
    RECT rectangle{};
    return GetWindowRect(window, &rectangle) && IsVisibleOnScreen(rectangle);
}

BOOL QvMonitor_IsRectOnScreen(const RECT* rectangle) { return IsVisibleOnScreen(*rectangle); }

BOOL QvMonitor_IsPointOnScreen(const POINT* point) {
    const HMONITOR monitor = monitorFunctions.fromPoint(*point, MONITOR_DEFAULTTONULL);
    if (!monitor) return FALSE;
    const RECT area = AreaOf(monitor, FALSE);
    return PtInRect(&area, *point);
}

BOOL QvMonitor_MakeSureWindowIsVisible(HWND window) {
    if (QvMonitor_IsWindowOnScreen(window)) return TRUE;
    QvMonitor_ClipWindowToMonitor(window, window, TRUE);
    return FALSE;
}
