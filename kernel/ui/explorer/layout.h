#pragma once

#include "platform/window/window.h"

// Where the panes of an explorer window lie. Painting, dragging and tests use the same functions.

/// Where the user has put a bar. While the window is too small for that, it stands as near as it can.
struct ExplorerBar {
    int wanted = 0;
    bool isShown = false;
};

struct ExplorerMeasures {
    SIZE client{};
    int top = 0;      ///< height of the band with address and buttons; 0 without it
    int bar = 0;      ///< thickness of both bars
    int caption = 0;  ///< its height; 0 while it is hidden
    SIZE toolbar{};
    int digit = 0;          ///< width of a digit
    ExplorerBar treeBar;    ///< right of the tree; its place is the tree's width
    ExplorerBar regionBar;  ///< above the regions
};

struct ExplorerPlaces {
    RECT toolbar{}, address{}, tree{}, list{}, caption{}, regions{};
    RECT treeBar{}, regionBar{};
};

constexpr int EXPLORER_TOPMARGIN = 4;

ExplorerPlaces PlacePanes(const ExplorerMeasures& measures);
/// Where a dragged bar comes to stand.
int DraggedTreeWidth(const ExplorerMeasures& measures, int wanted);
int DraggedRegionTop(const ExplorerMeasures& measures, int wanted);
