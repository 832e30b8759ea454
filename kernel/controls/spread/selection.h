#pragma once

#include "kernel/controls/spread/instance.h"

// The current cell and the selected ranges. QVSPREAD_ALL as row or column stands for a header and for all of them.

bool Contains(const QVSPREADRANGE& range, DWORD row, DWORD column);
/// The first range that holds the cell; -1 for none.
int RangeAt(const Spread& spread, DWORD row, DWORD column);
inline bool IsSelected(const Spread& spread, DWORD row, DWORD column) { return RangeAt(spread, row, column) >= 0; }
/// What commands act on: the range that holds the current cell, or that cell alone.
QVSPREADRANGE CurrentRange(const Spread& spread);

/// Stores what is being edited first. `selects` makes the cell the whole selection.
void SetCurrentCell(Spread& spread, DWORD row, DWORD column, bool selects);
/// Moves the corner of the extended range; without one a new range begins at the anchor.
void ExtendTo(Spread& spread, DWORD row, DWORD column);
/// Only the extended range stays selected.
void KeepExtendedRange(Spread& spread);
/// Adds the cell as a range of its own, or takes it out of the one that holds it.
void ToggleCell(Spread& spread, DWORD row, DWORD column);
/// Of the same rows: none may have gone.
void SetSelection(Spread& spread, const SpreadSelection& selection);
