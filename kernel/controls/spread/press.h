#pragma once

#include "kernel/controls/spread/instance.h"

// A press with its moves and its release. Lists, sheets, column header and dividers each have a handler of their own,
// over what several of them share.

struct PressHandler {
    void (*press)(Spread& spread);  ///< spread.press tells where and how
    void (*move)(Spread& spread, POINT point);
    void (*release)(Spread& spread, const SpreadPress& press, POINT point);  ///< the mouse is free again
};
extern const PressHandler ListPress, SheetPress;  ///< with their row headers
extern const PressHandler TitlePress, DividerPress;

/// Ends whatever is edited, here or in another window. Over that a box may come up: then the button is free again, and
/// there is no press any more.
bool TakeFocus(Spread& spread, int button);
bool IsInWindow(const Spread& spread, POINT point);
/// Where the grid scrolls while the button is held.
bool IsBeyondBoundary(const SpreadPress& press, POINT point);
/// Extends the selection. A pointer below the last row or beside the last column still means these.
void ExtendToPoint(Spread& spread, POINT point);
void ShowDragCursor(const Spread& spread, POINT point);

// ---- Cells and row header

/// Below the last row there is nothing to select.
bool IsBelowRows(const Spread& spread, const SpreadPress& press);
/// What the press left to the release: Ctrl adds the cell or takes it out, and of a selection that wasn't dragged after
/// all only the cell stays.
void ClickCell(Spread& spread, const SpreadPress& press);

bool CanDragSelection(const Spread& spread);
/// The client may take the drag over. Otherwise rows can be dropped on others.
void BeginDrag(Spread& spread, POINT point);
void DragRows(Spread& spread, POINT point);
void DropRows(Spread& spread, const SpreadPress& press, POINT point);

bool IsOnCheckBox(const Spread& spread);
/// `told` is where the client hears that it was.
void PressCheckBox(Spread& spread, POINT told);
void TrackCheckBox(Spread& spread, POINT point);
void ClickCheckBox(Spread& spread, const SpreadPress& press, POINT point);

// ---- Dividers

/// The line goes, and the pointer is free.
void EndResize(Spread& spread);
