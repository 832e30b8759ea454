#include <algorithm>
#include <utility>
#include <vector>

#include "app/shell/frame/frame.h"
#include "app/shell/main_loop.h"
#include "app/shell/panes/dock_bar.h"
#include "app/shell/panes/pane.h"
#include "platform/window/dialog.h"

// The panes of the frame together: which one is meant, and what all of them are told.

namespace {

Pane* PaneOfWindow(const FrameState* frame, HWND window) {
    const auto found = std::ranges::find(frame->panes, window, [](const auto& pane) { return pane->window; });
    return found == frame->panes.end() ? nullptr : found->get();
}

}  // namespace

Pane* Frame_FindPaneById(const FrameState* frame, UINT id) {
    const auto found = std::ranges::find(frame->panes, id, [](const auto& pane) { return pane->id; });
    return found == frame->panes.end() ? nullptr : found->get();
}

Pane* Frame_PaneFromWindow(const FrameState* frame, HWND window) {
    // From the inside out: panes can lie in a pane.
    for (; window && window != frame->window; window = GetParent(window))
        if (Pane* const pane = PaneOfWindow(frame, window)) return pane;
    return nullptr;
}

Pane* Frame_UppermostPane(const FrameState* frame) {
    if (!frame->dockBar) return nullptr;
    for (HWND child = GetTopWindow(frame->dockBar->window); child; child = GetWindow(child, GW_HWNDNEXT))
        if (Pane* const pane = PaneOfWindow(frame, child); pane && IsWindowVisible(child)) return pane;
    return nullptr;
}

Pane* Frame_SetActivePane(FrameState* frame, Pane* pane) {
    App_SetDialogWindow(pane ? pane->window : nullptr);
    NoteChange(CHANGE_COMMANDS);
    return std::exchange(frame->activePane, pane);
}

void Frame_FollowFocus(FrameState* frame) {
    const HWND focus = GetFocus();
    Pane* const pane = Frame_PaneFromWindow(frame, focus);
    if (!pane || pane == frame->dockBar) return;
    if (IsChild(frame->window, focus)) frame->lastFocus = focus;
    if (focus != pane->window) pane->lastFocus = focus;
    if (pane != frame->activePane) Frame_SetActivePane(frame, pane);
}

LRESULT Frame_SendToFocusedPane(const FrameState* frame, UINT message) {
    const Pane* const pane = frame ? frame->activePane : nullptr;
    return pane && pane->id < PANE_SLOTS ? SendMessage(pane->window, message, 0, 0) : 0;
}

void Frame_EnablePanes(FrameState* frame, bool enable) {
    program.flags = enable ? program.flags & ~APP_FRAMEDISABLED : program.flags | APP_FRAMEDISABLED;
    // Those inside the frame hear nothing while it is disabled, and would lose the focus.
    for (const auto& pane : frame->panes)
        if (pane->window && pane->mode == PANE_FLOATING) EnableWindow(pane->window, enable);
}

void Frame_TellPanes(const FrameState* frame, DWORD wordA, DWORD wordB) {
    std::vector<HWND> windows;  // a pane may close itself or others on what it hears
    for (const auto& pane : frame->panes) windows.push_back(pane->window);
    for (const HWND window : windows)
        if (IsWindow(window)) SendMessage(window, PANE_CHANGED, wordA, static_cast<LPARAM>(wordB));
}
