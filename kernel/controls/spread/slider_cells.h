#pragma once

#include "kernel/controls/spread/instance.h"

// Faders, Spinners and Trackbars in cells. One for each column serves all its rows: it gets the place and the value of
// a cell before it draws. A press makes another for its cell, which lasts until the release, whatever becomes of the
// rows.

/// Where a cell's text and its slider lie. A Spinner shows only in the current cell.
struct SliderCellParts {
    RECT text;
    RECT slider;  ///< empty for none
};

/// The description of a column of sliders, else NULL.
const QVSPREADCONTROL* FindSliderCell(const Spread& spread, DWORD column);
SliderCellParts PartsOfSliderCell(const QVSPREADCONTROL& description, const RECT& cell, bool isLeftAligned,
                                  bool isCurrent);
/// What a column needs for its sliders beside the texts; 0 for columns without any.
LONG LeastSliderWidth(const Spread& spread, DWORD column);
void DrawSliderCell(Spread& spread, HDC dc, DWORD row, DWORD column, const RECT& place, LONG value);

/// True when the press was on a slider.
bool PressSliderCell(Spread& spread, UINT message, WPARAM keys, POINT point);
/// Mouse, timer, Esc and the loss of the mouse belong to the slider that is held. False when none is.
bool PassToHeldSlider(Spread& spread, UINT message, WPARAM wParam, LPARAM lParam);
