#pragma once

#include "app/shell/panes/dock_columns.h"
#include "app/shell/panes/pane.h"

// The part of the frame in which panes are docked: a pane itself, that holds the others in columns.

constexpr UINT PANE_DOCKBAR = 97;

struct DockBar : Pane {
    DockBar();

    DockColumns columns;
    int width = 0;
    int height = 0;
    std::vector<HWND> tabs;  ///< below each column that several panes share
    int widest = -1;         ///< the column that leaves the others as little as can be

    int splitter = 0;  ///< the column right of the one that is dragged, or 0
    bool isDragging = false;
    int pressX = 0;
    int grabOffset = 0;
    DockColumns columnsBefore;
};

/// NULL when there is no window.
DockBar* DockBar_Create(FrameState* frame);
void DockBar_Insert(DockBar& bar, const Pane& pane, const DockPlace& place);
/// As DockBar_Insert, where the user has let go of the pane.
void DockBar_Drop(DockBar& bar, const Pane& pane, const DockPlace& place);
void DockBar_Detach(DockBar& bar, const Pane& pane);
/// The pane becomes the one that its column shows.
void DockBar_Select(DockBar& bar, const Pane& pane);
void DockBar_MaximizeColumn(DockBar& bar, const Pane& pane);  ///< or gives the others their room back
