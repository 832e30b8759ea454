#pragma once

#include "platform/window/window.h"

// The wheel acts on the window under the pointer, and a press of the middle button scrolls on by itself.

constexpr int QVWHEEL_DEFAULT = 9191;
constexpr UINT QVWHEEL_TIMER = 9191;
constexpr WPARAM QVWHEEL_FORWARDED = 0x1000;  ///< to the window under the pointer
constexpr WPARAM QVWHEEL_FROMCHILD = 0x2000;  ///< up to the parent
constexpr LRESULT QVWHEEL_HANDLED = 105;
constexpr int QVWHEEL_HORIZONTAL = 1;
constexpr int QVWHEEL_VERTICAL = 2;
constexpr int QVWHEEL_UP = 1;  ///< or to the left

struct QVWHEELSCROLL {
    HWND window;
    int axis;
    int direction;
    int lines;
};

using QVAUTOSCROLLCALLBACK = void (*)(HWND window, int axis, int direction, int count);

struct QVAUTOSCROLL {
    HWND window;
    HINSTANCE module;
    int x, y;  ///< where the button went down
    BOOL horizontal;
    BOOL vertical;
    BOOL run;
    int deadZone;
    int period;
    int divisor;
    int slowDown;
    BOOL invalidate;
    QVAUTOSCROLLCALLBACK callback;
    RECT zone;
    HBITMAP image;
    HWND originWindow;
    HWND previousFocus;
    int ticks;
};

extern "C" {
BOOL QvWheel_PassToHover(HWND window, WPARAM wParam, LPARAM lParam);
HWND QvWheel_GetControlWindow(WPARAM keyFlags, LPARAM lParam, int* id);
void QvWheel_ScrollWindow(QVWHEELSCROLL scroll);
BOOL QvWheel_AutoScrollInit(QVAUTOSCROLL* scroll);
int QvWheel_AutoScrollTerminate(QVAUTOSCROLL* scroll);
BOOL QvWheel_AutoScrollInProgress(const QVAUTOSCROLL* scroll);
BOOL QvWheel_AutoScrollPtInOrigin(const QVAUTOSCROLL* scroll, POINT point);
void QvWheel_AutoScrollOriginIcon(QVAUTOSCROLL* scroll, UINT operation);
HCURSOR QvWheel_AutoScrollSetCursor(const QVAUTOSCROLL* scroll);
LONG QvWheel_Initialize(DWORD reserved, BOOL enable);
void QvWheel_UpdatePrefs(BOOL enable);
void QvWheel_Terminate(DWORD reserved);
BOOL QvWheel_CreateQvGlobalSubclasses();
void QvWheel_DeleteQvGlobalSubclasses();
LONG QvWheel_ExcludeIntelliPointScrolling();
}
