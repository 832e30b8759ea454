#include "app/shell/commands/command_table.h"

#include <algorithm>

#include "app/command_ids.h"
#include "app/shell/commands/commands.h"
#include "app/shell/commands/help.h"
#include "app/shell/frame/frame.h"
#include "app/shell/script/commands.h"
#include "app/shell/script/recent_scripts.h"
#include "kernel/ui/error_box.h"
#include "platform/window/dialog.h"

namespace {

/// A success that the user is told of all the same.
constexpr HRESULT WithNotice = 0x0004E005;

}  // namespace

std::vector<Command>& CommandTable() {
    static std::vector<Command> table{
        {.id = COMMAND_NEWSCRIPT,
         .name = "FileNew",
         .standard = {0x2B, 'N'},
         .run = Cmd_NewScript,
         .isPossible = IsEditing},
        {.id = 1047, .name = "FileOpen", .standard = {0x2B, 'O'}, .run = Cmd_OpenScript, .isPossible = IsEditing},
        {.id = 1063, .name = "FileSave", .standard = {0x2B, 'S'}, .run = Cmd_SaveScript, .isPossible = CanSaveScript},
        {.id = 1064, .name = "FileSaveAs", .run = Cmd_SaveScriptAs, .isPossible = CanSaveScript},
        {.id = 1044, .name = "FileExit", .standard = {0x53, VK_F4}, .run = Cmd_Exit},
        {.id = 40184, .name = "FileAddMedia", .standard = {0x2B, 'M'}, .run = Cmd_AddMedia},
        {.id = 1108,
         .name = "ViewStatusBar",
         .run = Cmd_ToggleStatusBar,
         .isTicked = IsPreferred<&Preferences::showsStatusBar>},
        {.id = 1109,
         .name = "ViewTextOnMainToolbar",
         .run = Cmd_ToggleToolbarText,
         .isTicked = IsPreferred<&Preferences::showsToolbarText>},
        {.id = COMMAND_FIRSTPANE + PANE_SCRIPT, .name = "ViewScripts", .standard = {0x13, '1'}, .run = Cmd_ShowScript},
        {.id = COMMAND_FIRSTPANE + PANE_FILES, .name = "ViewMediaPool", .standard = {0x13, '2'}, .run = Cmd_ShowFiles},
        {.id = COMMAND_CONVERT,
         .name = "ConvertFiles",
         .standard = {0x0B, VK_SPACE},
         .run = Cmd_Convert,
         .isPossible = CanConvert},
        {.id = COMMAND_STOPAFTERFILE,
         .name = "ConvertStop",
         .standard = {0x0B, VK_RETURN},
         .run = Cmd_StopAfterFile,
         .isPossible = IsConverting},
        {.id = 1086, .name = "OptionsPreferences", .run = Cmd_ShowPreferences},
        {.id = 1069, .name = "HelpContents", .standard = {0x23, VK_F1}, .run = Cmd_ShowHelp},
        {.id = 1071, .name = "HelpKeyboardShortcuts", .run = Cmd_ShowKeyboardHelp},
        {.id = 1068, .name = "HelpAboutCorrada", .run = Cmd_ShowAbout},
        {.id = COMMAND_REMOVECONVERTED,
         .name = "FileRemoveConverted",
         .standard = {0x0B, VK_DELETE},
         .run = Cmd_SendToFiles,
         .isPossible = IsAllowedByPane<PANE_CANREMOVE>},
        {.id = COMMAND_DOCKING, .last = COMMAND_TOOLBAR, .run = Cmd_SendToPane, .isPossible = HasPane},
        {.id = 1110, .run = Cmd_ToggleMainToolbar, .isTicked = IsPreferred<&Preferences::showsMainToolbar>},
        {.id = 1096, .run = Cmd_ToggleSecondToolbar, .isTicked = IsPreferred<&Preferences::showsSecondToolbar>},
        {.id = IDCANCEL, .run = Cmd_CancelBackgroundWork},
        {.id = COMMAND_STOP, .run = Cmd_Stop, .isPossible = IsConverting},
        {.id = COMMAND_REMOVE, .run = Cmd_SendToFiles, .isPossible = IsAllowedByPane<PANE_CANREMOVE>},
        {.id = COMMAND_RESET, .run = Cmd_SendToFiles, .isPossible = IsAllowedByPane<PANE_CANRESET>},
        {.id = COMMAND_PREVIEW, .run = Cmd_SendToFiles, .isPossible = IsAllowedByPane<PANE_CANPREVIEW>},
        {.id = COMMAND_RESETALL, .run = Cmd_ResetAll, .isPossible = HasFiles},
        {.id = 40220,
         .run = Cmd_TogglePreference<&Preferences::hidesSplash>,
         .isTicked = [](UINT command) { return !IsPreferred<&Preferences::hidesSplash>(command); }},
        {.id = 40221,
         .run = Cmd_TogglePreference<&Preferences::followsActivation>,
         .isTicked = IsPreferred<&Preferences::followsActivation>},
        {.id = 40223,
         .run = Cmd_TogglePreference<&Preferences::removesConverted>,
         .isTicked = IsPreferred<&Preferences::removesConverted>},
        {.id = COMMAND_HOMEPAGE, .run = Cmd_OpenWebPage, .isPossible = HasWebSite},
        {.id = COMMAND_SUPPORTPAGE, .last = COMMAND_UPDATEPAGE, .run = Cmd_OpenWebPage, .isPossible = HasWebSite},
        {.id = COMMAND_NEWSPAGE, .last = COMMAND_FEEDBACKPAGE, .run = Cmd_OpenWebPage, .isPossible = HasWebSite},
        {.id = COMMAND_FIRSTRECENT,
         .last = COMMAND_FIRSTRECENT + MOST_RECENTSCRIPTS - 1,
         .run = Cmd_OpenRecentScript,
         .isPossible = IsEditing},
        {.id = 40219,
         .run = Cmd_TogglePreference<&Preferences::reopensLastScript>,
         .isTicked = IsPreferred<&Preferences::reopensLastScript>},
        {.id = 1051, .run = Cmd_TellPane<PANE_PROPERTIES>, .isPossible = HasPane},
        {.id = 1107, .run = Cmd_TellPane<PANE_ACTION>, .isPossible = HasPane},
        {.id = 1041, .run = Cmd_TellPane<PANE_OTHERACTION>, .isPossible = HasPane},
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
    return command && command->run && (!command->isPossible || command->isPossible(id));
}

bool Command_IsTicked(UINT id) {
    const Command* const command = Command_Find(id);
    return command && command->isTicked && command->isTicked(id);
}

void Frame_OnCommand(FrameState* frame, UINT id, HWND control, UINT code) {
    if (!Command_IsPossible(id)) return;
    const Command& command = *Command_Find(id);
    HRESULT hr = command.run({frame, id, control, code});
    const bool isPending = TakePendingError(&hr);
    if (FAILED(hr) || hr == WithNotice)
        QvErrorHandler_MsgBox(nullptr, MB_ICONEXCLAMATION, QVOPERATION(command.operation), hr, nullptr, isPending);
}
