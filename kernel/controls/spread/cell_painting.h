#pragma once

#include "kernel/controls/spread/instance.h"

// What one cell looks like. Painting, measuring and tips share where its parts lie.

enum class CellLook { Plain, Selected, SelectedWithoutFocus };

/// Fills the area and draws the cell's contents into it.
void DrawCell(Spread& spread, HDC dc, DWORD row, DWORD column, const RECT& area, CellLook look);
/// A row header's cell.
void DrawHeaderCell(Spread& spread, HDC dc, DWORD row, const RECT& area);
/// The width that a cell needs.
LONG MeasureCell(Spread& spread, HDC dc, DWORD row, DWORD column);
/// Where its text begins, from the left edge of the cell.
LONG TextOffset(const Spread& spread, DWORD column, const QVSPREADCELL& cell);

int AlignmentOf(const _spreadcol& column, const QVSPREADCELL& cell);
/// What the lines leave of a cell.
RECT WithoutLines(const Spread& spread, const RECT& cell);

/// How far texts stand above the bottom of their cells.
LONG TextBottom(const Spread& spread);

COLORREF GroundColour(const Spread& spread, CellLook look);
