#pragma once

#include <utility>

#include "platform/base/types.h"

/// Where the items of a list view lie, in client coordinates. They stand in lines: columns that follow each other to
/// the right, or rows that follow each other down.
struct ListLayout {
    int count = 0;
    int perLine = 1;
    SIZE cell{1, 1};
    int wholeLines = 1;  ///< that fit in view
    int firstLine = 0;   ///< at the edge
    bool goesDown = false;
    POINT corner{};  ///< of the first line in view: rows lie below a header and move sideways with it

    int Lines() const { return (count + perLine - 1) / perLine; }
    int GreatestFirstLine() const { return Lines() > wholeLines ? Lines() - wholeLines : 0; }
    /// From a point in view to the one on the whole content.
    POINT ScrolledBy() const;
    RECT CellOf(int item) const;
    int CellAt(POINT point) const;  ///< -1 where no item is
    /// The first item that an area may touch, and the one behind the last.
    std::pair<int, int> ItemsIn(const RECT& area) const;
    /// Where an arrow key leads; -1 for keys that lead nowhere.
    int Neighbour(int item, int key) const;
};

/// Columns of a list. `room` is the client area.
ListLayout LayOutColumns(int count, SIZE room, SIZE cell);
/// Rows with one item each, below a header.
ListLayout LayOutRows(int count, SIZE room, SIZE cell, int header);
/// Rows with as many items as fit.
ListLayout LayOutGrid(int count, SIZE room, SIZE cell);
