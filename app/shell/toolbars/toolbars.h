#pragma once

#include <optional>
#include <span>

#include "platform/controls/toolbar.h"

// The toolbars of the program's windows. Their pictures are those of the skin.

struct ToolbarButton {
    int image = 0;     ///< in the skin's strip of main buttons
    UINT command = 0;  ///< 0 for a separator
    UINT label = 0;    ///< a text of the program: the tip, unless it is shown
    bool showsLabel = false;
};

/// All buttons begin enabled. The caller places the toolbar: Toolbar_GetSize says how much it needs.
HWND Toolbar_Create(HWND parent, int id, std::span<const ToolbarButton> buttons);
/// Those of the skin as it is now: the earlier ones are gone with it.
void Toolbar_TakePictures(HWND toolbar);
SIZE Toolbar_GetSize(HWND toolbar);
void Toolbar_Enable(HWND toolbar, UINT command, bool enable);

/// Many people double-click buttons, too. One that removes something must know the second click: it would hit what has
/// moved up into the selection, which nobody chose.
class DoubleClickGuard {
public:
    bool IsSecondClick();

private:
    std::optional<DWORD> first_;
};
