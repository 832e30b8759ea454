#pragma once

#include "platform/window/core.h"

// Internal to the window side: scroll bars, as parts of windows and as controls of their own.

struct ScrollBarLayout {
    RECT lineUp{}, lineDown{};
    RECT track{};  ///< between the arrows
    RECT thumb{};  ///< empty when there is nothing to scroll
};
ScrollBarLayout LayOutScrollBar(const RECT& area, bool isVertical, const ScrollBarState& state);
ScrollPart HitTestScrollBar(const ScrollBarLayout& layout, bool isVertical, POINT point);
void DrawScrollBar(HDC dc, const RECT& area, bool isVertical, const ScrollBarState& state);
int GreatestScrollPosition(const ScrollBarState& state);

/// A bar of a window, or a control that is one.
struct ScrollBarInUse {
    Window& window;  ///< draws the bar and holds the mouse
    RECT area{};     ///< of the bar, from the corner of the window's frame
    bool isVertical = false;
    ScrollBarState& state;
    HWND target = nullptr;   ///< gets WM_HSCROLL or WM_VSCROLL
    HWND control = nullptr;  ///< their lParam; NULL for the bars of a window
};
/// Follows a press until the button is released.
void TrackScrollBar(const ScrollBarInUse& bar, POINT screen);
void PressInWindowScrollBar(Window& window, int bar, POINT screen);
void HoverOverWindowScrollBar(Window& window, int bar, POINT screen);
