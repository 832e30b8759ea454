#pragma once

#include <functional>
#include <string>
#include <vector>

#include "platform/window/dialog.h"

// A sheet whose pages only show something. There is nothing to cancel, so OK is its one button.

struct InfoPage {
    UINT dialog;                     ///< of the kernel's
    std::function<void(HWND)> fill;  ///< when the page is first shown
    /// Takes the page's other messages; true: done.
    std::function<bool(HWND page, UINT message, WPARAM wParam, LPARAM lParam)> handle;
    bool keepsCancel = false;
};

/// Begins with the page of that number, or else with the first. Answers the number of the page shown last.
UINT RunInfoSheet(HWND owner, const std::string& title, const std::vector<InfoPage>& pages, UINT start);
