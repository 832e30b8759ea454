#pragma once

#include "platform/window/window.h"

// Internal to the controls: scrolling by bar and wheel.

/// Where the code of a WM_HSCROLL or WM_VSCROLL leads from the bar's present position.
int PositionAfterScroll(HWND window, int bar, int code);

/// What is in view of a content when those scroll bars show that it needs. Each takes room from the other direction.
SIZE RoomBesideBars(HWND window, SIZE content);
/// The bar over `range` units, of which `inView` fit. It shows only when they don't all.
void UpdateBar(HWND window, int bar, int range, int inView, int position);

/// Fine wheels send parts of a notch.
class WheelNotches {
public:
    int Take(int delta) {
        rest_ += delta;
        const int notches = rest_ / WHEEL_DELTA;
        rest_ -= notches * WHEEL_DELTA;
        return notches;
    }

private:
    int rest_ = 0;
};
/// What a notch scrolls, of `page` lines in view.
int LinesPerNotch(int page);
