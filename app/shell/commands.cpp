#include "app/shell/command_table.h"
#include "kernel/runtime/lang_windows.h"
#include "kernel/ui/error_box.h"

void Frame_OnCommand(FrameState* frame, UINT id, HWND control, UINT code) {
    if (!Command_IsPossible(id)) return;
    const Command& command = *Command_Find(id);
    HRESULT hr = command.run({frame, id, control, code});
    const bool isPending = TakePendingError(&hr);
    if (FAILED(hr) && hr != QV_E_CANCELLED)
        QvErrorHandler_MsgBox(nullptr, MB_ICONEXCLAMATION, QVOPERATION(command.operation), hr, nullptr, isPending);
}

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
