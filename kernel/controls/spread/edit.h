#pragma once

#include "kernel/controls/spread/instance.h"

// Editing a cell in place: one edit box for each grid, which lies over the cell while it is edited.

bool RegisterSpreadEdit(HINSTANCE module);
bool CreateEditBox(Spread& spread);

/// On the current cell, when it may be edited.
void BeginEdit(Spread& spread);
void EndEdit(Spread& spread);     ///< stores a changed text
void CancelEdit(Spread& spread);  ///< forgets it
/// Keeps the box on its cell; while that is out of view, it is hidden.
void PlaceEditBox(Spread& spread);
/// What the box has to say, and the keys that it passes on.
void OnEditCommand(Spread& spread, WPARAM wParam, LPARAM lParam);

/// Grid and box have the focus together. `window` has it now.
void OnFocusMoved(Spread& spread, HWND window);

/// Through the source's SetText; false when that changed nothing.
bool SetCellText(Spread& spread, DWORD row, DWORD column, LPCSTR text, DWORD flags);
