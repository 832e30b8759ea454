#include "kernel/ui/explorer/layout.h"

#include <algorithm>

namespace {

constexpr int SmallestTree = 32, SmallestList = 32, SmallestRegions = 24;
constexpr int DigitsOfAddress = 25;
constexpr int TextMargin = 4;  ///< of the caption, so that its text touches no edge

}  // namespace

ExplorerPlaces PlacePanes(const ExplorerMeasures& m) {
    const int width = m.client.cx, height = m.client.cy;
    ExplorerPlaces places;
    if (m.top) {
        const int left = std::max<int>(width - m.toolbar.cx, DigitsOfAddress * m.digit);
        const int top = (m.top - EXPLORER_TOPMARGIN - m.toolbar.cy) / 2;
        places.toolbar = {left, top, std::max(width, left), top + m.toolbar.cy};
        places.address = {0, 0, std::max(left - 2, 0), m.top};
    }

    int left = 0;
    if (m.treeBar.isShown) {
        left = std::max(std::min(m.treeBar.wanted, width - m.bar - SmallestList), 0);
        places.tree = {0, m.top, left, std::max(height, m.top)};
        places.treeBar = {left, m.top, left + m.bar, std::max(height, m.top)};
        left += m.bar;
    }
    const int right = std::max(width, left);
    int bottom = std::max(height, m.top);
    if (m.regionBar.isShown) {
        const int lowest = height - m.caption - m.bar - SmallestRegions;
        const int top = std::max(std::min(m.regionBar.wanted, lowest), m.top);
        places.regionBar = {left, top, right, top + m.bar};
        places.regions = {left, top + m.bar, right, std::max(bottom, top + m.bar)};
        bottom = top;
    }
    places.list = {left, m.top, right, std::max(bottom - m.caption, m.top)};
    if (m.caption) places.caption = {left + TextMargin, bottom - m.caption + TextMargin, right, bottom};
    return places;
}

int DraggedTreeWidth(const ExplorerMeasures& m, int wanted) {
    return wanted < SmallestTree ? SmallestTree : std::min<int>(wanted, m.client.cx - m.bar - SmallestList);
}

int DraggedRegionTop(const ExplorerMeasures& m, int wanted) {
    const int least = m.top + m.caption + m.bar + SmallestRegions;
    return wanted < least ? least : std::min<int>(wanted, m.client.cy - m.caption - m.bar - SmallestRegions);
}
