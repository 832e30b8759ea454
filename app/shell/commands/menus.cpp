#include "app/shell/commands/menus.h"

#include "app/program.h"
#include "app/shell/commands/command_table.h"
#include "app/shell/frame/status_bar.h"
#include "kernel/runtime/lang_windows.h"

namespace {

std::string DescriptionOf(UINT command) {
    DWORD size = 0;
    const void* text = QvLoadResourceCustom(program.language, MAKEINTRESOURCE(command), "DESCRIPTION", &size);
    return text ? FormatProgramText(static_cast<LPCSTR>(text)) : std::string();
}

}  // namespace

void Frame_OnInitMenuPopup(HMENU popup) {
    for (int position = 0; position < GetMenuItemCount(popup); ++position) {
        const UINT id = GetMenuItemID(popup, position), place = static_cast<UINT>(position);
        if (id == 0 || id == static_cast<UINT>(-1)) continue;
        EnableMenuItem(popup, place, MF_BYPOSITION | (Command_IsPossible(id) ? MF_ENABLED : MF_GRAYED));
        CheckMenuItem(popup, place, MF_BYPOSITION | (Command_IsTicked(id) ? MF_CHECKED : MF_UNCHECKED));
    }
}

HMENU Menu_LoadPopup(UINT menu, int position) {
    const HMENU whole = QvLoadMenu(program.language, MAKEINTRESOURCE(menu));
    if (!whole) return nullptr;
    const HMENU popup = GetSubMenu(whole, position);
    RemoveMenu(whole, static_cast<UINT>(position), MF_BYPOSITION);
    DestroyMenu(whole);
    return popup;
}

UINT Menu_TrackPopup(HWND owner, HMENU popup, const POINT* point, UINT flags) {
    if (!popup) return 0;
    const DWORD last = GetMessagePos();
    const POINT place = point ? *point : PointFromLParam(last);
    const int chosen = TrackPopupMenu(popup, flags | TPM_RETURNCMD | TPM_NONOTIFY, place.x, place.y, 0, owner, nullptr);
    DestroyMenu(popup);
    return static_cast<UINT>(chosen);
}

void Frame_OnMenuSelect(WPARAM wParam, LPARAM lParam) {
    constexpr UINT WithoutText = MF_POPUP | MF_SEPARATOR | MF_GRAYED | MF_DISABLED | MF_SYSMENU;
    const UINT flags = HIWORD(wParam);
    const bool hasClosed = flags == 0xFFFF && !lParam;
    StatusBar_SetHint(hasClosed || flags & WithoutText ? "" : DescriptionOf(LOWORD(wParam)).c_str());
}
