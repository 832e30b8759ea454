#pragma once

#include <array>
#include <optional>

#include "app/shell/panes/dock_columns.h"
#include "platform/window/window.h"

// Where panes stood when the program ended, or when they were closed.

constexpr UINT PANE_SLOTS = 7;

struct PaneLayout {
    bool isOpen = false;
    bool isDocked = true;
    DockPlace dock;
    SIZE floating{500, 300};
    WINDOWPLACEMENT placement{.length = sizeof(WINDOWPLACEMENT), .showCmd = SW_SHOWNORMAL};
};
using PaneLayouts = std::array<PaneLayout, PANE_SLOTS>;

/// What can't be true in the store gives way to the usual places.
PaneLayouts PaneLayouts_Load();
void PaneLayouts_Save(const PaneLayouts& layouts);
PaneLayout PaneLayout_Usual(UINT slot);

// One pane alone, under a number of its own.
std::optional<PaneLayout> PaneLayout_Load(LONG settingsId);
void PaneLayout_Save(LONG settingsId, const PaneLayout& layout);
