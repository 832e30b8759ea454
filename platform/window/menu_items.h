#pragma once

#include <memory>
#include <string>
#include <vector>

#include "platform/base/handle.h"
#include "platform/window/menu.h"

// Internal to the window side: what menus consist of.

struct MenuItem {
    UINT state = 0;  ///< MF_ flags
    UINT_PTR id = 0;
    std::string text;
    HMENU popup = nullptr;

    bool IsSeparator() const { return (state & MF_SEPARATOR) != 0; }
    bool IsGrey() const { return (state & (MF_GRAYED | MF_DISABLED)) != 0; }
    std::string Label() const;     ///< with its "&"
    std::string Shortcut() const;  ///< what stands at the right edge
    char32_t Mnemonic() const;     ///< in lower case; 0 when there is none
};

struct Menu : KernelObject {
    std::vector<MenuItem> items;
};

/// Null for what is no menu.
std::shared_ptr<Menu> MenuRecord(HMENU menu);

/// An item with the menu that holds it, which may be a popup inside the one that was asked.
struct MenuPlace {
    HMENU handle = nullptr;
    std::shared_ptr<Menu> menu;
    std::size_t index = 0;

    explicit operator bool() const { return menu != nullptr; }
    MenuItem& Item() const { return menu->items[index]; }
};
MenuPlace FindMenuItem(HMENU menu, UINT item, UINT flags);

/// A label as it is read, without the mark of its mnemonic.
std::string WithoutMnemonic(const std::string& label);
