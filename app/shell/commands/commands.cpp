#include "app/shell/commands/commands.h"

#include <cstring>

#include "app/background.h"
#include "app/conversion/batch.h"
#include "app/conversion/list/open_list.h"
#include "app/conversion/list/queue.h"
#include "app/files/open_dialog.h"
#include "app/program_texts.h"
#include "app/shell/files/pool_pane.h"
#include "app/shell/frame/frame.h"
#include "app/shell/preferences_sheet.h"
#include "app/shell/script/script_pane.h"
#include "app/shell/toolbars/rebar.h"

namespace {

constexpr DWORD RoomForNames = 0x400000;  // some ten thousand

}  // namespace

HRESULT Cmd_AddMedia(const CommandCall& call) {
    if (const HRESULT hr = MediaPool_ShowPane(call.frame, call.code == 1); FAILED(hr)) return hr;
    std::string paths(RoomForNames, '\0');
    QVFILE_DLG_PARAMS parameters{.title = ProgramText(TEXT_ADDMEDIA), .flags = QVFILEDLG_SEVERAL, .room = RoomForNames};
    if (Project_FileOpenDlg(call.frame->window, paths.data(), &parameters, nullptr) != 0) return S_FALSE;
    std::string folder(paths, 0, parameters.fileOffset);
    folder.resize(std::strlen(folder.c_str()));
    if (!folder.ends_with('\\')) folder += '\\';
    OpenList files;
    for (const char* name = paths.c_str() + parameters.fileOffset; *name; name += std::strlen(name) + 1)
        OpenList_AddPath(files, folder + name);
    return OpenList_OpenAll(files);
}

HRESULT Cmd_Exit(const CommandCall& call) {
    PostMessage(call.frame->window, WM_CLOSE, 0, 0);
    return S_FALSE;
}

HRESULT Cmd_Convert(const CommandCall&) {
    if (!ScriptWnd_StoreOutputSettings()) return S_FALSE;
    if (program.script) Script_StoreDefaults(*program.script);
    return Batch_Start(program.script);
}

HRESULT Cmd_StopAfterFile(const CommandCall&) {
    Batch_StopAfterFile();
    return S_FALSE;
}

HRESULT Cmd_Stop(const CommandCall&) {
    Batch_Stop();
    return S_FALSE;
}

HRESULT Cmd_ResetAll(const CommandCall&) {
    Queue_ResetAll();
    return S_FALSE;
}

HRESULT Cmd_CancelBackgroundWork(const CommandCall&) {
    BgOp_CancelAll();
    BgOp_WaitAll();
    return S_FALSE;
}

HRESULT Cmd_ToggleStatusBar(const CommandCall& call) {
    preferences.showsStatusBar = !preferences.showsStatusBar;
    Frame_ApplyStatusBar(call.frame);
    return S_FALSE;
}

HRESULT Cmd_ToggleToolbarText(const CommandCall& call) {
    preferences.showsToolbarText = !preferences.showsToolbarText;
    Toolbar_RebuildMain(call.frame);
    return S_FALSE;
}

HRESULT Cmd_ToggleMainToolbar(const CommandCall& call) {
    preferences.showsMainToolbar = !preferences.showsMainToolbar;
    Rebar_ShowBand(call.frame, 0, preferences.showsMainToolbar != FALSE);
    return S_FALSE;
}

HRESULT Cmd_ToggleSecondToolbar(const CommandCall& call) {
    preferences.showsSecondToolbar = !preferences.showsSecondToolbar;
    Rebar_ShowBand(call.frame, 1, preferences.showsSecondToolbar != FALSE);
    return S_FALSE;
}

HRESULT Cmd_ShowPreferences(const CommandCall& call) {
    Prefs_ShowDialog(call.frame->window, &preferences);
    return S_FALSE;
}

HRESULT Cmd_ShowScript(const CommandCall& call) { return ScriptPane_Toggle(call.frame, false); }

HRESULT Cmd_ShowFiles(const CommandCall& call) { return MediaPool_ShowPane(call.frame); }

HRESULT Cmd_SendToPane(const CommandCall& call) {
    SendMessage(call.frame->activePane->window, WM_SYSCOMMAND, call.command, 0);
    return S_FALSE;
}

HRESULT Cmd_SendToFiles(const CommandCall& call) {
    if (const Pane* const pane = Frame_FindPaneById(call.frame, PANE_FILES))
        SendMessage(pane->window, WM_COMMAND, MAKEWPARAM(call.command, call.code), call.control);
    return S_FALSE;
}

bool HasPane(UINT) { return program.frameState && program.frameState->activePane; }
bool IsConverting(UINT) { return Batch_IsRunning(); }
bool IsEditing(UINT) { return !Batch_IsRunning(); }
bool HasFiles(UINT) { return !MediaPool_Items().empty(); }
bool CanConvert(UINT command) { return IsEditing(command) && HasFiles(command); }
