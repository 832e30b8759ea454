#pragma once

#include "platform/window/menu_layout.h"

// Internal to the window side: a menu in use, from the first popup to the choice.

struct MenuRequest {
    Window* owner = nullptr;  ///< gets the messages
    HMENU popup = nullptr;    ///< at a point of the screen; null for the owner's menu bar
    POINT point{};
    UINT flags = 0;  ///< TPM_ flags
    const RECT* leaveFree = nullptr;
    bool isSystemMenu = false;

    int title = -1;  ///< of the bar, where it begins
    bool opensTitle = false;
    bool isByKey = false;
};

/// The chosen command, or 0. Nothing has been sent for it.
UINT RunMenu(const MenuRequest& request);
/// Takes the menu that this window holds off the screen.
void CancelMenu(const Window& holder);

/// The bar of a window as it shows now.
void RepaintMenuBar(Window& window);
/// The title that is marked while the bar is in use; -1 for none.
int OpenTitleOf(const Window& window);
bool ShowsBarMnemonics(const Window& window);
