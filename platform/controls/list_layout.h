#pragma once

#include "platform/base/types.h"

/// Where the items of a list view lie: down the first column, then down the next, in client coordinates.
struct ListLayout {
    int count = 0;
    int rows = 1;  ///< in a column
    int rowHeight = 1;
    int columnWidth = 1;
    int wholeColumns = 1;  ///< that fit side by side
    int firstColumn = 0;   ///< at the left edge

    int Columns() const { return (count + rows - 1) / rows; }
    int GreatestFirstColumn() const { return Columns() > wholeColumns ? Columns() - wholeColumns : 0; }
    int ScrolledBy() const { return firstColumn * columnWidth; }
    RECT CellOf(int item) const;
    int CellAt(POINT point) const;  ///< -1 where no item is
};

ListLayout LayOutList(int count, SIZE client, int rowHeight, int columnWidth);
