#pragma once

#include "platform/window/window.h"

// Rectangles and windows on the right monitor. `work` takes the part that panels leave free.

extern "C" {
BOOL QvMonitor_GetMonitorInfo(HMONITOR monitor, MONITORINFO* information);
HMONITOR QvMonitor_MonitorFromPoint(POINT point, DWORD flags);
HMONITOR QvMonitor_MonitorFromRect(const RECT* rectangle, DWORD flags);
HMONITOR QvMonitor_MonitorFromWindow(HWND window, DWORD flags);
BOOL QvMonitor_EnumDisplayMonitors(HDC dc, const RECT* clip, MONITORENUMPROC callback, LPARAM data);
BOOL QvMonitor_CenterWindow(HWND window);
BOOL QvMonitor_GetMonitorRect(HWND window, RECT* rectangle, BOOL work);
BOOL QvMonitor_ClipRectToMonitor(HWND window, RECT* rectangle, BOOL work);
BOOL QvMonitor_CenterRectToMonitor(HWND window, RECT* rectangle, BOOL work);
BOOL QvMonitor_CenterWindowToMonitor(HWND reference, HWND window, BOOL work);
BOOL QvMonitor_ClipWindowToMonitor(HWND reference, HWND window, BOOL work);
BOOL QvMonitor_IsWindowOnScreen(HWND window);
BOOL QvMonitor_IsRectOnScreen(const RECT* rectangle);
BOOL QvMonitor_IsPointOnScreen(const POINT* point);
BOOL QvMonitor_MakeSureWindowIsVisible(HWND window);
}

/// Looks the system's functions up by name; what is missing gets a form for one monitor.
BOOL QvMonitor_Initialize();
