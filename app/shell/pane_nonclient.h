#pragma once

#include "app/shell/pane.h"

// The grip of a docked pane, a dotted strip on its left by which it is dragged.

/// Whether the message was the grip's; `result` is then the answer.
bool PaneGrip_OnMessage(const Pane& pane, UINT message, WPARAM wParam, LPARAM lParam, LRESULT& result);
