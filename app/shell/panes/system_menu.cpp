#include "app/command_ids.h"
#include "app/program_texts.h"
#include "app/shell/frame/frame.h"
#include "app/shell/panes/dock_bar.h"
#include "app/shell/panes/nonclient.h"
#include "platform/window/menu.h"

void Pane_BuildSystemMenu(const Pane& pane, HMENU menu) {
    const auto ticked = [](bool isTicked) { return MF_STRING | (isTicked ? MF_CHECKED : MF_UNCHECKED); };
    if (GetMenuItemCount(menu) > 0) AppendMenu(menu, MF_SEPARATOR, 0, nullptr);
    AppendMenu(menu, ticked(pane.mode == PANE_FLOATING), COMMAND_FLOATING, ProgramText(TEXT_FLOATING));
    if (!pane.isToolbar) AppendMenu(menu, ticked(pane.docksWhenDragged), COMMAND_DOCKING, ProgramText(TEXT_DOCKING));
    if (pane.canBeToolbar) AppendMenu(menu, ticked(pane.isToolbar), COMMAND_TOOLBAR, ProgramText(TEXT_TOOLBAR));
}

void Pane_RenewSystemMenu(const Pane& pane) {
    GetSystemMenu(pane.window, TRUE);
    const HMENU menu = GetSystemMenu(pane.window, FALSE);
    if (menu && pane.CanDock()) Pane_BuildSystemMenu(pane, menu);
}

bool Pane_OnSysCommand(Pane& pane, WPARAM command) {
    switch (command) {
        case COMMAND_DOCKING:
            Pane_SetDocking(pane, !pane.docksWhenDragged);
            return true;
        case COMMAND_FLOATING:
            Pane_ChangeMode(pane, pane.mode == PANE_DOCKED ? PANE_FLOATING : PANE_DOCKED);
            return true;
        case COMMAND_TOOLBAR:
            Pane_SetToolbarStyle(pane, !pane.isToolbar);
            return true;
        case COMMAND_MAXIMIZECOLUMN:
            if (pane.mode == PANE_DOCKED) DockBar_MaximizeColumn(*pane.frame->dockBar, pane);
            return true;
        default:
            return false;
    }
}
