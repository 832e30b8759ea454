#include "platform/window/menu_items.h"

#include "platform/base/resource.h"
#include "platform/base/resource_reader.h"
#include "platform/window/core.h"

namespace {

constexpr char ShortcutMark = '\b';
constexpr UINT StateBits = MF_GRAYED | MF_DISABLED | MF_CHECKED | MF_POPUP | MF_SEPARATOR | MFT_RADIOCHECK;

HMENU NewMenu() { return reinterpret_cast<HMENU>(NewHandle(std::make_shared<Menu>())); }

MenuItem NewItem(UINT flags, UINT_PTR idOrPopup, LPCSTR text) {
    MenuItem item;
    item.state = flags & StateBits;
    if (flags & MF_POPUP) item.popup = reinterpret_cast<HMENU>(idOrPopup);
    if (!(flags & (MF_POPUP | MF_SEPARATOR))) item.id = idOrPopup;
    if (!item.IsSeparator() && text) item.text = text;
    return item;
}

/// Menus belong to the window thread, like the windows that show them.
template <typename Use>
auto WithItem(HMENU menu, UINT item, UINT flags, std::invoke_result_t<Use&, const MenuPlace&> otherwise, Use use) {
    return OnWindowThread([&] {
        const MenuPlace place = FindMenuItem(menu, item, flags);
        return place ? use(place) : otherwise;
    });
}

/// Takes the place of an item's state bits; the answer is what they were.
UINT ChangeState(HMENU menu, UINT item, UINT flags, UINT bits, UINT state) {
    return WithItem(menu, item, flags, static_cast<UINT>(-1), [&](const MenuPlace& place) {
        const UINT before = place.Item().state & bits;
        place.Item().state = (place.Item().state & ~bits) | (state & bits);
        return before;
    });
}

// ---- Templates: a header, then items of flags, id (but for popups) and a UTF-16 text; the last one of each level
// carries a flag.

HMENU ReadMenu(ResourceReader& reader) {
    constexpr UINT LastItem = 0x80;
    const HMENU menu = NewMenu();
    const std::shared_ptr<Menu> record = MenuRecord(menu);
    UINT flags = 0;
    do {
        flags = reader.Read<WORD>();
        const bool isPopup = (flags & MF_POPUP) != 0;
        const UINT id = isPopup ? 0 : reader.Read<WORD>();
        const std::string text = reader.ReadText();
        const bool isSeparator = flags & MF_SEPARATOR || (!isPopup && !id && text.empty());
        const UINT_PTR idOrPopup = isPopup ? reinterpret_cast<UINT_PTR>(ReadMenu(reader)) : id;
        record->items.push_back(
            NewItem((flags & ~LastItem) | (isSeparator ? MF_SEPARATOR : 0), idOrPopup, text.c_str()));
    } while (!(flags & LastItem) && reader.IsWhole());
    return menu;
}

}  // namespace

std::string MenuItem::Label() const { return text.substr(0, text.find(ShortcutMark)); }

std::string MenuItem::Shortcut() const {
    const std::size_t mark = text.find(ShortcutMark);
    return mark == std::string::npos ? std::string() : text.substr(mark + 1);
}

char32_t MenuItem::Mnemonic() const {
    for (std::size_t i = 0; i + 1 < text.size(); ++i) {
        if (text[i] != '&') continue;
        if (text[i + 1] != '&') return LowerCaseCharacter(DecodeCharacter(text.c_str() + i + 1));
        ++i;
    }
    return 0;
}

std::string WithoutMnemonic(const std::string& label) {
    std::string plain;
    for (std::size_t i = 0; i < label.size(); ++i) {
        if (label[i] == '&' && i + 1 < label.size()) ++i;
        plain += label[i];
    }
    return plain;
}

std::shared_ptr<Menu> MenuRecord(HMENU menu) { return ObjectFromHandle<Menu>(reinterpret_cast<HANDLE>(menu)); }

MenuPlace FindMenuItem(HMENU handle, UINT item, UINT flags) {
    const std::shared_ptr<Menu> menu = MenuRecord(handle);
    if (!menu) return {};
    if (flags & MF_BYPOSITION) {
        if (item >= menu->items.size()) return {};
        return {handle, menu, item};
    }
    for (std::size_t i = 0; i < menu->items.size(); ++i) {
        const MenuItem& entry = menu->items[i];
        if (entry.popup) {
            if (MenuPlace inside = FindMenuItem(entry.popup, item, flags)) return inside;
        } else if (entry.id == item && !entry.IsSeparator()) {
            return {handle, menu, i};
        }
    }
    return {};
}

HMENU LoadMenu(HINSTANCE module, LPCSTR name) {
    const HRSRC resource = FindResource(module, name, RT_MENU);
    return resource ? LoadMenuIndirect(LockResource(LoadResource(module, resource))) : nullptr;
}

HMENU LoadMenuIndirect(const void* bytes) {
    if (!bytes) return nullptr;
    ResourceReader reader(bytes);
    reader.Skip(sizeof(WORD));  // version
    reader.Skip(reader.Read<WORD>());
    const HMENU menu = ReadMenu(reader);
    if (reader.IsWhole()) return menu;
    DestroyMenu(menu);
    return nullptr;
}
HMENU CreateMenu() { return NewMenu(); }
HMENU CreatePopupMenu() { return NewMenu(); }

BOOL DestroyMenu(HMENU menu) {
    const std::shared_ptr<Menu> record = MenuRecord(menu);
    if (!record) return FALSE;
    TakeHandle(reinterpret_cast<HANDLE>(menu));
    for (const MenuItem& item : record->items)
        if (item.popup) DestroyMenu(item.popup);
    return TRUE;
}

HMENU GetSubMenu(HMENU menu, int position) {
    return WithItem(menu, static_cast<UINT>(position), MF_BYPOSITION, nullptr,
                    [](const MenuPlace& place) { return place.Item().popup; });
}

int GetMenuItemCount(HMENU menu) {
    return OnWindowThread([&] {
        const std::shared_ptr<Menu> record = MenuRecord(menu);
        return record ? static_cast<int>(record->items.size()) : -1;
    });
}

UINT GetMenuItemID(HMENU menu, int position) {
    constexpr UINT Popup = static_cast<UINT>(-1);
    return WithItem(menu, static_cast<UINT>(position), MF_BYPOSITION, Popup, [](const MenuPlace& place) {
        return place.Item().popup ? Popup : static_cast<UINT>(place.Item().id);
    });
}

UINT GetMenuState(HMENU menu, UINT item, UINT flags) {
    return WithItem(menu, item, flags, static_cast<UINT>(-1), [](const MenuPlace& place) {
        const MenuItem& entry = place.Item();
        if (!entry.popup) return entry.state;
        return (entry.state & 0xFF) | static_cast<UINT>(GetMenuItemCount(entry.popup)) << 8;
    });
}

int GetMenuString(HMENU menu, UINT item, LPSTR out, int size, UINT flags) {
    if (out && size > 0) *out = 0;
    return WithItem(menu, item, flags, 0, [&](const MenuPlace& place) {
        const std::string& text = place.Item().text;
        if (!out || size <= 0) return static_cast<int>(text.size());
        lstrcpyn(out, text.c_str(), size);
        return lstrlen(out);
    });
}

BOOL AppendMenu(HMENU menu, UINT flags, UINT_PTR idOrPopup, LPCSTR text) {
    return InsertMenu(menu, static_cast<UINT>(-1), flags | MF_BYPOSITION, idOrPopup, text);
}

BOOL InsertMenu(HMENU menu, UINT item, UINT flags, UINT_PTR idOrPopup, LPCSTR text) {
    return OnWindowThread([&]() -> BOOL {
        const std::shared_ptr<Menu> record = MenuRecord(menu);
        if (!record) return FALSE;
        const MenuPlace place = FindMenuItem(menu, item, flags);
        std::vector<MenuItem>& items = place ? place.menu->items : record->items;
        const std::size_t index = place ? place.index : items.size();
        items.insert(items.begin() + static_cast<std::ptrdiff_t>(index), NewItem(flags, idOrPopup, text));
        return TRUE;
    });
}

BOOL ModifyMenu(HMENU menu, UINT item, UINT flags, UINT_PTR idOrPopup, LPCSTR text) {
    return WithItem(menu, item, flags, FALSE, [&](const MenuPlace& place) -> BOOL {
        const HMENU old = place.Item().popup;
        place.Item() = NewItem(flags, idOrPopup, text);
        if (old && old != place.Item().popup) DestroyMenu(old);
        return TRUE;
    });
}

BOOL DeleteMenu(HMENU menu, UINT item, UINT flags) {
    return WithItem(menu, item, flags, FALSE, [](const MenuPlace& place) -> BOOL {
        const HMENU popup = place.Item().popup;
        RemoveMenu(place.handle, static_cast<UINT>(place.index), MF_BYPOSITION);
        if (popup) DestroyMenu(popup);
        return TRUE;
    });
}

BOOL RemoveMenu(HMENU menu, UINT item, UINT flags) {
    return WithItem(menu, item, flags, FALSE, [](const MenuPlace& place) -> BOOL {
        place.menu->items.erase(place.menu->items.begin() + static_cast<std::ptrdiff_t>(place.index));
        return TRUE;
    });
}

BOOL EnableMenuItem(HMENU menu, UINT item, UINT flags) {
    return static_cast<BOOL>(ChangeState(menu, item, flags, MF_GRAYED | MF_DISABLED, flags));
}

DWORD CheckMenuItem(HMENU menu, UINT item, UINT flags) { return ChangeState(menu, item, flags, MF_CHECKED, flags); }

BOOL CheckMenuRadioItem(HMENU menu, UINT first, UINT last, UINT checked, UINT flags) {
    constexpr UINT Mark = MF_CHECKED | MFT_RADIOCHECK;
    BOOL isFound = FALSE;
    for (UINT item = first; item <= last; ++item) {
        const bool exists = ChangeState(menu, item, flags, Mark, item == checked ? Mark : 0) != static_cast<UINT>(-1);
        isFound |= exists && item == checked;
    }
    return isFound;
}
