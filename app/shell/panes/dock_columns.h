#pragma once

#include <vector>

#include "platform/base/types.h"

// The columns in which panes are docked, from left to right, and the tabs that share a column. Plain rules, without
// windows: panes are known by their ids, places are pixels of the dock bar.

constexpr int DOCK_LEASTWIDTH = 14;  ///< to which the user can squeeze a column
constexpr int DOCK_GAP = 6;          ///< between columns: the splitter
constexpr int DOCK_USABLEWIDTH = 120;

struct DockColumn {
    /// Where the user has put the edge. A narrow window squeezes what is shown, never this.
    int left = 0;
    /// A narrow window leaves it so much, unless the user has made it narrower.
    int least = DOCK_USABLEWIDTH;
    std::vector<UINT> panes;  ///< in the order of their tabs
    UINT front = 0;

    bool IsTabbed() const { return panes.size() > 1; }
};
using DockColumns = std::vector<DockColumn>;

struct DockSpan {
    int left = 0;
    int right = 0;
    int Width() const { return right - left; }
};

/// Where a pane is docked or would like to be.
struct DockPlace {
    int column = 0;
    int tab = 0;
    int left = 0;  ///< of the column
    int least = DOCK_USABLEWIDTH;
    bool isTab = false;  ///< in a column with others
    bool isFront = false;
};

/// Where the columns show. All but `widest`, when one is named, are as narrow as can be.
std::vector<DockSpan> Dock_Layout(const DockColumns& columns, int width, int widest = -1);
/// The number of the column that holds the pane, or -1.
int Dock_ColumnOf(const DockColumns& columns, UINT pane);
DockPlace Dock_PlaceOf(const DockColumns& columns, UINT pane);

/// The pane comes to the front of its column.
void Dock_Insert(DockColumns& columns, UINT pane, const DockPlace& place);
void Dock_Remove(DockColumns& columns, UINT pane);
void Dock_MoveTab(DockColumn& column, int from, int to);

/// Where a pane goes that is let go with its left edge here.
DockPlace Dock_Propose(const DockColumns& columns, int width, int left);
/// What it then covers.
DockSpan Dock_Preview(const DockColumns& columns, int width, const DockPlace& place);
/// As Dock_Insert, among columns that are taken as they show now.
void Dock_Drop(DockColumns& columns, int width, UINT pane, const DockPlace& place);

/// The column right of the splitter here, or 0.
int Dock_SplitterAt(const DockColumns& columns, int width, int x);
/// Moves the left edge of a column as near to x as its neighbours allow.
void Dock_MoveSplitter(DockColumns& columns, int width, int column, int x);
