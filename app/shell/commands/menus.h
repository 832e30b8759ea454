#pragma once

#include "platform/window/menu.h"

// The frame's menu and the popups of the panes. What is possible and what is ticked, the table of commands tells.

/// Each time a popup opens.
void Frame_OnInitMenuPopup(HMENU popup);
/// The popup of a menu resource. The caller frees it.
HMENU Menu_LoadPopup(UINT menu, int position);
/// The chosen command, or 0. Without a point it opens where the last message was. The popup is gone afterwards.
UINT Menu_TrackPopup(HWND owner, HMENU popup, const POINT* point, UINT flags);
/// What the status bar says while an item is selected.
void Frame_OnMenuSelect(WPARAM wParam, LPARAM lParam);
