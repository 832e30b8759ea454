#pragma once

#include "kernel/controls/spread/instance.h"

// Controls in cells, as the columns describe them: here the button cells. Faders, spinners and trackbars join here,
// with a windowless instance for each row; until then their cells show the text of the value.

/// The description of a column of button cells, else NULL.
const QVSPREADCONTROL* FindButtonCell(const Spread& spread, DWORD column);
void PressButtonCell(Spread& spread);
/// Draws text and button within the cell; its ground is painted already.
void DrawButtonCell(Spread& spread, HDC dc, const RECT& cell, const QVSPREADCONTROL& button, bool isPressed);
bool ShowsText(const QVSPREADCONTROL& button, bool isCurrent);
