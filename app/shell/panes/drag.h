#pragma once

#include "app/shell/panes/pane.h"

// Panes follow the mouse: out of the dock bar, over it, and back into it.

void PaneDrag_Begin(Pane& pane);
/// The rectangle is where the window goes next, on the screen.
void PaneDrag_Move(Pane& pane, RECT& place);
void PaneDrag_End(Pane& pane);
