#pragma once

#include <optional>
#include <vector>

#include "platform/window/window.h"

/// Where everything of a TabControl lies. Before each tab and behind the last one is a cell for the edge between two
/// tabs.
struct TabStrip {
    SIZE cell{};
    LONG right = 0;  ///< of the control
    RECT leftButton{};
    RECT rightButton{};
    std::vector<RECT> tabs;
    LONG totalWidth = 0;
    std::size_t firstVisible = 0;
    bool overflows = false;  ///< the buttons show
    bool canScrollLeft = false;
    bool canScrollRight = false;

    /// Where tabs end and the buttons begin.
    LONG VisibleRight() const { return overflows ? leftButton.left : right; }
};

/// The size of a cell for texts of this height.
SIZE TabCell(LONG textHeight, bool isAlternate);
TabStrip LayOutTabs(const RECT& client, DWORD style, SIZE cell, const std::vector<LONG>& textWidths,
                    bool hasCheckBoxes);
/// Follows `firstVisible`, or brings the wanted tab into view.
void ScrollTabs(TabStrip& strip, std::optional<std::size_t> wanted);
