#pragma once

#include <functional>

#include "platform/window/window.h"

/// A caret in any shape. It turns white into the colour of the focus.
class FocusCaret {
public:
    /// `draw` marks the places with a brush, in the window's coordinates.
    void Place(HWND window, const RECT& area, bool isShown, const std::function<void(HDC dc, HBRUSH mark)>& draw);
    void End();

private:
    HBITMAP bitmap_ = nullptr;
};
