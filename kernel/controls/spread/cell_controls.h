#pragma once

#include "kernel/controls/spread/instance.h"

// Buttons in cells, as the columns describe them.

/// The description of a column of button cells, else NULL.
const QVSPREADCONTROL* FindButtonCell(const Spread& spread, DWORD column);
void PressButtonCell(Spread& spread);
/// What the button takes from the cell's text, and what it leaves.
LONG SpaceOfButton(const QVSPREADCONTROL& button);
RECT BesideButton(const QVSPREADCONTROL& button, RECT cell);
/// Draws text and button within the cell; its ground is painted already.
void DrawButtonCell(Spread& spread, HDC dc, const RECT& cell, const QVSPREADCONTROL& button, bool isPressed);
bool ShowsText(const QVSPREADCONTROL& button, bool isCurrent);
