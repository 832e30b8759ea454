#include <string>

#include "kernel/runtime/lang_record.h"
#include "kernel/runtime/lang_windows.h"

namespace {

constexpr LONG MostCommands = 10000;
constexpr UINT IdOfPopup = 0xFFFFFFFF;

std::string ItemText(HMENU menu, int position) {
    std::string text(static_cast<std::size_t>(GetMenuString(menu, position, nullptr, 0, MF_BYPOSITION)) + 1, 0);
    text.resize(static_cast<std::size_t>(
        GetMenuString(menu, position, text.data(), static_cast<int>(text.size()), MF_BYPOSITION)));
    return text;
}

void StripMarkers(HMENU popup) {
    for (int i = 0, count = GetMenuItemCount(popup); i < count; ++i) {
        if (const HMENU inner = GetSubMenu(popup, i)) {
            StripMarkers(inner);
            continue;
        }
        const std::string text = ItemText(popup, i);
        if (!text.starts_with(TextMarker)) continue;
        const UINT state = GetMenuState(popup, i, MF_BYPOSITION);
        ModifyMenu(popup, i, MF_BYPOSITION | MF_STRING | (state & (MF_GRAYED | MF_DISABLED | MF_CHECKED)),
                   GetMenuItemID(popup, i), text.c_str() + TextMarker.size());
    }
}

template <typename Action>
void ForEachCommand(const UINT* ids, LONG count, Action action) {
    if (count < 0) count = MostCommands;
    for (LONG i = 0; i < count && ids[i]; ++i) action(ids[i]);
}

bool IsSeparator(HMENU menu, int position) {
    return position >= 0 && position < GetMenuItemCount(menu) && !GetSubMenu(menu, position) &&
           GetMenuState(menu, position, MF_BYPOSITION) & MF_SEPARATOR;
}

}  // namespace

HMENU QvLoadMenu(HQVLANG lang, LPCSTR name) {
    HMENU menu = nullptr;
    if (const HINSTANCE module = lang->ModuleInUse()) {
        if (const HRSRC resource = FindResourceEx(module, RT_MENU, name, lang->language))
            menu = LoadMenuIndirect(LockResource(LoadResource(module, resource)));
    }
    if (!menu) menu = LoadMenu(lang->module, name);
    for (int i = 0, count = menu ? GetMenuItemCount(menu) : 0; i < count; ++i)
        if (const HMENU popup = GetSubMenu(menu, i)) StripMarkers(popup);
    return menu;
}

HMENU QvLoadCulledMenu(HQVLANG lang, LPCSTR name, const UINT* ids, LONG count, BOOL clean) {
    const HMENU menu = QvLoadMenu(lang, name);
    if (menu) QvCullMenu(menu, ids, count, clean);
    return menu;
}

void QvGrayMenu(HMENU menu, const UINT* ids, LONG count) {
    ForEachCommand(ids, count, [menu](UINT id) { EnableMenuItem(menu, id, MF_BYCOMMAND | MF_GRAYED); });
}

BOOL QvCullMenu(HMENU menu, const UINT* ids, LONG count, BOOL clean) {
    ForEachCommand(ids, count, [menu](UINT id) { DeleteMenu(menu, id, MF_BYCOMMAND); });
    return clean ? QvCleanMenu(menu, nullptr, -1) : FALSE;
}

BOOL QvCleanMenu(HMENU menu, HMENU parent, LONG position) {
    for (int i = 0; i < GetMenuItemCount(menu);) {
        if (const HMENU popup = GetSubMenu(menu, i)) {
            // An empty popup is gone: what stood in front of it may now stand beside its like.
            if (QvCleanMenu(popup, menu, i))
                i = i > 0 ? i - 1 : 0;
            else
                ++i;
        } else if (IsSeparator(menu, i) && (i == 0 || i == GetMenuItemCount(menu) - 1 || IsSeparator(menu, i + 1))) {
            DeleteMenu(menu, i, MF_BYPOSITION);
            if (i > 0) --i;
        } else {
            ++i;
        }
    }
    if (GetMenuItemCount(menu) > 0) return FALSE;
    if (parent) DeleteMenu(parent, position, MF_BYPOSITION);
    return TRUE;
}

HMENU QvGetSubmenuByID(HMENU menu, UINT id, LONG* position) {
    if (position) *position = -1;
    for (int i = 0, count = GetMenuItemCount(menu); i < count; ++i) {
        if (const HMENU popup = GetSubMenu(menu, i)) {
            const HMENU holder = QvGetSubmenuByID(popup, id, nullptr);
            if (!holder) continue;
            if (position) *position = i;
            return holder;
        }
        if (id != IdOfPopup && GetMenuItemID(menu, i) == id) return menu;
    }
    return nullptr;
}

BOOL QvFindSubMenu(HMENU menu, UINT id, HMENU* found, LONG* position) {
    LONG popup = -1;
    const HMENU holder = QvGetSubmenuByID(menu, id, &popup);
    if (found) *found = holder;
    if (position && popup >= 0) *position = popup;
    return holder != nullptr;
}
