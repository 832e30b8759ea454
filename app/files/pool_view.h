#pragma once

#include <functional>

#include "platform/window/window.h"

/// Of the names and reasons of failed files.
constexpr COLORREF FailureColour = RGB(186, 40, 40);

/// What the two views of the files leave to their pane.
struct PoolViewEvents {
    std::function<void()> onCurrentFile;  ///< another one, or none
    std::function<void(UINT command)> run;
    std::function<void(POINT screen)> showMenu;
    std::function<bool(bool leftButton)> beginDrag;  ///< false when nothing selected can be dragged
};
