#include "platform/controls/list_layout.h"

#include <algorithm>

ListLayout LayOutList(int count, SIZE client, int rowHeight, int columnWidth) {
    ListLayout layout{.count = count, .rowHeight = rowHeight};
    layout.columnWidth = std::max(1, std::min<int>(columnWidth, client.cx));
    layout.rows = std::max<int>(1, client.cy / rowHeight);
    layout.wholeColumns = std::max<int>(1, client.cx / layout.columnWidth);
    return layout;
}

RECT ListLayout::CellOf(int item) const {
    const int left = (item / rows - firstColumn) * columnWidth, top = item % rows * rowHeight;
    return {left, top, left + columnWidth, top + rowHeight};
}

int ListLayout::CellAt(POINT point) const {
    const int x = point.x + ScrolledBy();
    if (x < 0 || point.y < 0 || point.y >= rows * rowHeight) return -1;
    const int item = x / columnWidth * rows + point.y / rowHeight;
    return item < count ? item : -1;
}
