#pragma once

#include <vector>

#include "platform/base/types.h"

struct FrameState;
struct Pane;

// Docked panes in the style of toolbars lie in rows between the toolbar and the dock bar.

/// Rows from the top: each is as high as its first pane, and the last pane of a row takes what room is left.
std::vector<RECT> ToolbarStrip_LayOut(const std::vector<SIZE>& sizes, int width);

void ToolbarStrip_Add(FrameState& frame, Pane& pane);
void ToolbarStrip_Remove(FrameState& frame, const Pane& pane);
/// The pane takes the place in its row to which the user has dragged it.
void ToolbarStrip_Move(FrameState& frame, Pane& pane);
/// Where the panes go, below the upper edge of the strip.
std::vector<RECT> ToolbarStrip_Places(const FrameState& frame, SIZE room);
/// After the panes in the strip have changed.
void Pane_LayoutToolbarStrip(FrameState* frame);
