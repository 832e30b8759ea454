#include "kernel/controls/tab_strip.h"

#include <algorithm>

#include "kernel/controls/tab_control.h"

namespace {

void Shift(std::vector<RECT>& tabs, LONG by) {
    for (RECT& tab : tabs) OffsetRect(&tab, by, 0);
}

}  // namespace

SIZE TabCell(LONG textHeight, bool isAlternate) {
    LONG height = textHeight + (isAlternate ? 6 : 4);
    height += height % 2;
    return {height / 2 + 3, height};
}

TabStrip LayOutTabs(const RECT& client, DWORD style, SIZE cell, const std::vector<LONG>& textWidths,
                    bool hasCheckBoxes) {
    const bool isAlternate = (style & QVTCS_ALTERNATESHAPE) != 0;
    const LONG top = style & QVTCS_UPWARD ? client.bottom - cell.cy : client.top, bottom = top + cell.cy;
    TabStrip strip{.cell = cell, .right = client.right};
    if (isAlternate) {
        strip.rightButton = {client.right - cell.cy, top, client.right, bottom};
        strip.leftButton = {client.right - 2 * cell.cy, top, strip.rightButton.left, bottom};
    } else {
        const LONG side = client.bottom - client.top - 4;
        strip.rightButton = {client.right - side, client.top + 2, client.right, client.bottom - 2};
        strip.leftButton = {client.right - 2 * side, client.top + 2, strip.rightButton.left, client.bottom - 2};
    }
    const LONG more = !hasCheckBoxes ? 6 : cell.cy + (isAlternate ? 2 : 10);
    LONG x = cell.cx;
    for (const LONG width : textWidths) {
        strip.tabs.push_back({x, top, x + width + more, bottom});
        x += width + more + cell.cx;
    }
    strip.totalWidth = x;
    return strip;
}

void ScrollTabs(TabStrip& strip, std::optional<std::size_t> wanted) {
    std::vector<RECT>& tabs = strip.tabs;
    if (tabs.size() < 2) return;
    const LONG cell = strip.cell.cx;
    strip.overflows = strip.totalWidth > strip.right;
    const LONG right = strip.overflows ? strip.leftButton.left - cell / 2 : strip.right;
    // Without buttons nobody could bring back the first ones.
    strip.firstVisible = strip.overflows ? std::min(strip.firstVisible, tabs.size() - 1) : 0;

    // A strip that is scrolled leaves a second cell for the torn edge.
    LONG margin = tabs[0].left < cell ? 2 * cell : cell;
    const LONG scrolled = tabs[0].left - margin;
    Shift(tabs, -scrolled);
    LONG offset = scrolled;
    if (wanted) {
        const RECT& tab = tabs[*wanted];
        if (tab.right + cell + offset > right)
            offset = right - tab.right - cell;
        else if (tab.left + offset < margin)
            offset = margin - tab.left;
        margin = tabs[0].left + offset < cell ? 2 * cell : cell;
    } else {
        margin = strip.firstVisible ? 2 * cell : cell;
        offset = margin - tabs[strip.firstVisible].left;
    }
    Shift(tabs, std::min(std::max(offset, right - strip.totalWidth - cell), margin));

    const auto first = std::find_if(tabs.begin(), tabs.end(), [&](const RECT& tab) { return tab.left >= margin; });
    strip.firstVisible = std::min<std::size_t>(first - tabs.begin(), tabs.size() - 1);
    if (strip.firstVisible == 0) Shift(tabs, cell - tabs[0].left);
    strip.canScrollLeft = strip.firstVisible > 0;
    strip.canScrollRight = tabs.back().right + cell > right;
}
