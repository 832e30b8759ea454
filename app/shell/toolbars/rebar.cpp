#include "app/shell/toolbars/rebar.h"

#include <utility>
#include <vector>

#include "app/command_ids.h"
#include "app/preferences.h"
#include "app/shell/commands/command_table.h"
#include "app/shell/toolbars/toolbars.h"
#include "kernel/ui/ui_resources.h"
#include "platform/controls/rebar.h"
#include "platform/window/dialog.h"

namespace {

constexpr int ToolbarId = 1703;
constexpr ToolbarButton Buttons[] = {
    {8, 40184, 1181, true},
    {17, COMMAND_REMOVE, 1180, true},
    {},
    {43, COMMAND_CONVERT, 1182, true},
    {44, COMMAND_STOPAFTERFILE, 1184},
    {45, COMMAND_STOP, 1183},
    {},
    {0, COMMAND_NEWSCRIPT, 1162},
    {1, 1047, 1163},
    {2, 1063, 1164},
    {3, 1064, 1165},
};

HWND CreateMainToolbar(HWND rebar) {
    std::vector<ToolbarButton> buttons(std::begin(Buttons), std::end(Buttons));
    for (ToolbarButton& button : buttons) button.showsLabel &= preferences.showsToolbarText != FALSE;
    const HWND toolbar = Toolbar_Create(rebar, ToolbarId, buttons);
    if (toolbar) SendMessage(toolbar, WM_SETFONT, reinterpret_cast<WPARAM>(QvGetUIFont(QVFONT_UI)), FALSE);
    return toolbar;
}

REBARBANDINFO BandOf(HWND toolbar) {
    const SIZE size = toolbar ? Toolbar_GetSize(toolbar) : SIZE{};
    return {.cbSize = sizeof(REBARBANDINFO),
            .fMask = RBBIM_STYLE | RBBIM_CHILD | RBBIM_CHILDSIZE | RBBIM_SIZE | RBBIM_ID,
            .fStyle = RBBS_CHILDEDGE | RBBS_GRIPPERALWAYS,
            .hwndChild = toolbar,
            .cxMinChild = static_cast<UINT>(size.cx),
            .cyMinChild = static_cast<UINT>(size.cy),
            .cx = static_cast<UINT>(size.cx),
            .wID = ToolbarId};
}

}  // namespace

HRESULT Rebar_Create(FrameState* frame) {
    frame->rebar = CreateWindowEx(
        WS_EX_TOOLWINDOW, REBARCLASSNAME, nullptr,
        WS_CHILD | WS_CLIPCHILDREN | WS_BORDER | RBS_VARHEIGHT | RBS_BANDBORDERS | CCS_NODIVIDER | CCS_NOPARENTALIGN, 0,
        0, 200, 100, frame->window, ChildId(REBAR_ID), program.instance, nullptr);
    if (!frame->rebar) return E_OUTOFMEMORY;
    frame->toolbar = CreateMainToolbar(frame->rebar);
    const REBARBANDINFO band = BandOf(frame->toolbar);
    SendMessage(frame->rebar, RB_INSERTBAND, static_cast<WPARAM>(-1), &band);
    if (!preferences.showsMainToolbar) Rebar_ShowBand(frame, 0, false);
    if (!preferences.showsSecondToolbar) Rebar_ShowBand(frame, 1, false);
    ShowWindow(frame->rebar, SW_SHOW);
    Toolbar_UpdateMain(frame);
    return S_OK;
}

void Rebar_ShowBand(const FrameState* frame, int band, bool show) {
    SendMessage(frame->rebar, RB_SHOWBAND, static_cast<WPARAM>(band), show);
}

void Toolbar_RebuildMain(FrameState* frame) {
    SendMessage(frame->rebar, WM_SETREDRAW, FALSE, 0);
    const HWND old = std::exchange(frame->toolbar, CreateMainToolbar(frame->rebar));
    REBARBANDINFO band = BandOf(frame->toolbar);
    band.fMask &= ~RBBIM_STYLE;  // it may be hidden
    SendMessage(frame->rebar, RB_SETBANDINFO, 0, &band);
    DestroyWindow(old);
    Toolbar_UpdateMain(frame);
    SendMessage(frame->rebar, WM_SETREDRAW, TRUE, 0);
}

void Toolbar_UpdateMain(const FrameState* frame) {
    for (const ToolbarButton& button : Buttons)
        if (button.command) Toolbar_Enable(frame->toolbar, button.command, Command_IsPossible(button.command));
}
