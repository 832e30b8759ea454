#include "platform/controls/list_layout.h"

#include <algorithm>

#include "platform/window/messages.h"

ListLayout LayOutColumns(int count, SIZE room, SIZE cell) {
    ListLayout layout{.count = count, .cell = cell};
    layout.cell.cx = std::max<LONG>(1, std::min(cell.cx, room.cx));
    layout.perLine = std::max<int>(1, room.cy / cell.cy);
    layout.wholeLines = std::max<int>(1, room.cx / layout.cell.cx);
    return layout;
}

ListLayout LayOutRows(int count, SIZE room, SIZE cell, int header) {
    return {.count = count,
            .cell = cell,
            .wholeLines = std::max<int>(1, (room.cy - header) / cell.cy),
            .goesDown = true,
            .corner = {0, header}};
}

ListLayout LayOutGrid(int count, SIZE room, SIZE cell) {
    return {.count = count,
            .perLine = std::max<int>(1, room.cx / cell.cx),
            .cell = cell,
            .wholeLines = std::max<int>(1, room.cy / cell.cy),
            .goesDown = true};
}

POINT ListLayout::ScrolledBy() const {
    if (goesDown) return {-corner.x, firstLine * cell.cy - corner.y};
    return {firstLine * cell.cx, 0};
}

RECT ListLayout::CellOf(int item) const {
    const int line = item / perLine, place = item % perLine;
    const POINT scrolled = ScrolledBy();
    const LONG left = (goesDown ? place : line) * cell.cx - scrolled.x;
    const LONG top = (goesDown ? line : place) * cell.cy - scrolled.y;
    return {left, top, left + cell.cx, top + cell.cy};
}

int ListLayout::CellAt(POINT point) const {
    const POINT scrolled = ScrolledBy();
    const LONG x = point.x + scrolled.x, y = point.y + scrolled.y;
    if (x < 0 || y < 0 || (goesDown && point.y < corner.y)) return -1;
    const int line = goesDown ? y / cell.cy : x / cell.cx, place = goesDown ? x / cell.cx : y / cell.cy;
    const int item = line * perLine + place;
    return place < perLine && item < count ? item : -1;
}

std::pair<int, int> ListLayout::ItemsIn(const RECT& area) const {
    const POINT scrolled = ScrolledBy();
    const auto lineAt = [&](LONG x, LONG y) {
        return std::max<int>((goesDown ? (y + scrolled.y) / cell.cy : (x + scrolled.x) / cell.cx), 0);
    };
    const int first = lineAt(area.left, area.top), last = lineAt(area.right - 1, area.bottom - 1);
    return {std::min(std::max(first, firstLine) * perLine, count), std::min((last + 1) * perLine, count)};
}

int ListLayout::Neighbour(int item, int key) const {
    const int back = goesDown && perLine > 1 ? VK_LEFT : VK_UP, on = back == VK_LEFT ? VK_RIGHT : VK_DOWN;
    const int lineBack = back == VK_LEFT ? VK_UP : VK_LEFT, lineOn = back == VK_LEFT ? VK_DOWN : VK_RIGHT;
    const int last = count - 1;
    if (key == back) return std::max(item - 1, 0);
    if (key == on) return std::min(item + 1, last);
    if (goesDown && perLine == 1) return -1;
    if (key == lineBack) return item >= perLine ? item - perLine : std::max(item, 0);
    // From a full line into a shorter one.
    if (key == lineOn) return item / perLine < last / perLine ? std::min(item + perLine, last) : std::max(item, 0);
    return -1;
}
