#pragma once

#include "platform/window/core.h"
#include "platform/window/menu_items.h"

// Internal to the window side: where the items of popups and bars lie, and how they look.

constexpr int PopupMargin = 5;  ///< around all rows

/// A popup that is taller than the screen shows some of its rows, between two strips that scroll it.
struct PopupLayout {
    SIZE size{};
    std::vector<RECT> rows;  ///< empty when out of sight
    RECT up{}, down{};       ///< empty when all rows show

    bool Shows(int row) const;
};
/// `first` is the topmost row that shows when `height` doesn't hold them all.
PopupLayout LayOutPopup(const Menu& menu, int height, int first = 0);
/// Mnemonics are only underlined for those who use the keyboard.
void PaintPopup(HDC dc, const Menu& menu, const PopupLayout& layout, int selected, bool showsMnemonics);

/// Titles that don't fit go on in a further line.
struct BarLayout {
    int height = 0;
    std::vector<RECT> titles;
};
BarLayout LayOutBar(const Menu& menu, int width);
/// `open` is the title whose popup shows.
void PaintBar(HDC dc, const RECT& bar, const Menu& menu, int hot, int open, bool showsMnemonics);

/// -1 when the point lies on none.
int ItemAt(const std::vector<RECT>& places, POINT point);
