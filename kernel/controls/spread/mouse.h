#pragma once

#include "kernel/controls/spread/instance.h"

// Each area of the grid has its own way with the mouse (press.h): cells, row header, column header, and the dividers in
// it. The area under the pointer is chosen before a button goes down and keeps the mouse until the button is up.

void ChooseArea(Spread& spread, POINT point);
HCURSOR AreaCursor(const Spread& spread);
/// As wide as its title and its widest text. What is hidden stays hidden.
void FitColumn(Spread& spread, DWORD column);
void OnMouse(Spread& spread, UINT message, WPARAM keys, POINT point);
/// Ends a press, drag or resize without its effect.
void CancelMouse(Spread& spread);
/// The same for Esc, which also brings back what was selected.
void UndoMouse(Spread& spread);
void OnCaptureLost(Spread& spread);
/// Other rows come to lie under a button that is held. In a list its row was the current one, which the client may
/// bring back with the selection. Without that the press ends.
void LoseRowOfPress(Spread& spread);
void FindRowOfPress(Spread& spread);
/// Drawn twice it is gone.
void InvertResizeLine(const Spread& spread, HDC dc);
