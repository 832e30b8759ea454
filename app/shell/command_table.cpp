#include "app/shell/command_table.h"

#include <algorithm>
#include <cstring>

#include "app/background.h"
#include "app/conversion/batch.h"
#include "app/files/open_dialog.h"
#include "app/files/pool_pane.h"
#include "app/preferences.h"
#include "app/program_texts.h"
#include "app/shell/command_ids.h"
#include "platform/window/dialog.h"

namespace {

// ---- When

bool IsEditing() { return !Batch_IsRunning(); }

/// The pane with the focus answers for its own commands.
template <UINT Question>
bool PaneAllows() {
    return Frame_SendToFocusedPane(program.frameState, Question) != 0;
}

template <BOOL Preferences::*Member>
bool IsOn() {
    return preferences.*Member != FALSE;
}

// ---- What

template <BOOL Preferences::*Member>
HRESULT Toggle(const CommandCall&) {
    preferences.*Member = !(preferences.*Member);
    return S_FALSE;
}

HRESULT CancelBackgroundWork(const CommandCall&) {
    BgOp_CancelAll();
    BgOp_WaitAll();
    return S_FALSE;
}

HRESULT Exit(const CommandCall& call) {
    PostMessage(call.frame->window, WM_CLOSE, 0, 0);
    return S_FALSE;
}

HRESULT NewScript(const CommandCall&) {
    ScriptDocument* const script = Script_CreateUsual();
    if (!script) return E_OUTOFMEMORY;
    Script_Release(Script_MakeCurrent(script));
    return S_OK;
}

HRESULT AddMedia(const CommandCall& call) {
    constexpr DWORD Room = 0x400000;  // some ten thousand names
    std::string paths(Room, '\0');
    QVFILE_DLG_PARAMS parameters{.title = ProgramText(TEXT_ADDMEDIA), .flags = QVFILEDLG_SEVERAL, .room = Room};
    if (Project_FileOpenDlg(call.frame->window, paths.data(), &parameters, nullptr) != 0) return S_FALSE;
    std::string folder(paths, 0, parameters.fileOffset);
    folder.resize(std::strlen(folder.c_str()));
    if (!folder.ends_with('\\')) folder += '\\';
    OpenList files;
    for (const char* name = paths.c_str() + parameters.fileOffset; *name; name += std::strlen(name) + 1)
        OpenList_AddPath(files, folder + name);
    return OpenList_OpenAll(files);
}

HRESULT Convert(const CommandCall&) { return Batch_Start(program.script); }

HRESULT StopAfterFile(const CommandCall&) {
    Batch_StopAfterFile();
    return S_FALSE;
}

HRESULT Stop(const CommandCall&) {
    Batch_Stop();
    return S_FALSE;
}

HRESULT ShowFiles(const CommandCall& call) { return MediaPool_ShowPane(call.frame); }

HRESULT SendToFiles(const CommandCall& call) {
    if (const Pane* const pane = Frame_FindPaneById(call.frame, PANE_FILES))
        SendMessage(pane->window, WM_COMMAND, MAKEWPARAM(call.command, call.code),
                    reinterpret_cast<LPARAM>(call.control));
    return S_FALSE;
}

HRESULT ToggleStatusBar(const CommandCall& call) {
    Toggle<&Preferences::showsStatusBar>(call);
    Frame_ApplyStatusBar(call.frame);
    return S_FALSE;
}

}  // namespace

std::vector<Command>& CommandTable() {
    static std::vector<Command> table{
        {.id = COMMAND_NEWSCRIPT,
         .name = "FileNew",
         .standard = {0x2B, 'N'},
         .run = NewScript,
         .isPossible = IsEditing},
        {.id = 1047, .name = "FileOpen", .standard = {0x2B, 'O'}},
        {.id = 1063, .name = "FileSave", .standard = {0x2B, 'S'}},
        {.id = 1064, .name = "FileSaveAs"},
        {.id = 1044, .name = "FileExit", .standard = {0x53, VK_F4}, .run = Exit},
        {.id = 40184, .name = "FileAddMedia", .standard = {0x2B, 'M'}, .run = AddMedia},
        {.id = 1108, .name = "ViewStatusBar", .run = ToggleStatusBar, .isTicked = IsOn<&Preferences::showsStatusBar>},
        {.id = 1109, .name = "ViewTextOnMainToolbar"},
        {.id = COMMAND_FIRSTPANE + PANE_SCRIPT, .name = "ViewScripts", .standard = {0x13, '1'}},
        {.id = COMMAND_FIRSTPANE + PANE_FILES, .name = "ViewMediaPool", .standard = {0x13, '2'}, .run = ShowFiles},
        {.id = COMMAND_CONVERT,
         .name = "ConvertFiles",
         .standard = {0x0B, VK_SPACE},
         .run = Convert,
         .isPossible = IsEditing},
        {.id = COMMAND_STOPAFTERFILE,
         .name = "ConvertStop",
         .standard = {0x0B, VK_RETURN},
         .run = StopAfterFile,
         .isPossible = Batch_IsRunning},
        {.id = 1086, .name = "OptionsPreferences"},
        {.id = 1069, .name = "HelpContents", .standard = {0x23, VK_F1}},
        {.id = 1071, .name = "HelpKeyboardShortcuts"},
        {.id = 1068, .name = "HelpAboutCorrada"},
        {.id = COMMAND_REMOVECONVERTED,
         .name = "FileRemoveConverted",
         .standard = {0x0B, VK_DELETE},
         .run = SendToFiles,
         .isPossible = PaneAllows<PANE_CANREMOVE>},
        {.id = IDCANCEL, .run = CancelBackgroundWork},
        {.id = COMMAND_STOP, .run = Stop, .isPossible = Batch_IsRunning},
        {.id = COMMAND_REMOVE, .run = SendToFiles, .isPossible = PaneAllows<PANE_CANREMOVE>},
        {.id = COMMAND_RESET, .run = SendToFiles, .isPossible = PaneAllows<PANE_CANRESET>},
        {.id = COMMAND_RESETALL, .run = SendToFiles, .isPossible = PaneAllows<PANE_CANRESETALL>},
        {.id = 40220,
         .run = Toggle<&Preferences::hidesSplash>,
         .isTicked = [] { return !IsOn<&Preferences::hidesSplash>(); }},
        {.id = 40221,
         .run = Toggle<&Preferences::followsActivation>,
         .isTicked = IsOn<&Preferences::followsActivation>},
        {.id = 40223, .run = Toggle<&Preferences::removesConverted>, .isTicked = IsOn<&Preferences::removesConverted>},
    };
    return table;
}

const Command* Command_Find(UINT id) {
    const std::vector<Command>& table = CommandTable();
    const auto found = std::ranges::find_if(
        table, [&](const Command& command) { return id >= command.id && id <= std::max(command.id, command.last); });
    return found == table.end() ? nullptr : &*found;
}

bool Command_IsPossible(UINT id) {
    const Command* const command = Command_Find(id);
    return command && command->run && (!command->isPossible || command->isPossible());
}

bool Command_IsTicked(UINT id) {
    const Command* const command = Command_Find(id);
    return command && command->isTicked && command->isTicked();
}
