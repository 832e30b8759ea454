#pragma once

#include "app/shell/commands/command_table.h"

// Scripts are opened, saved and replaced here. Whatever goes wrong the user hears from these functions, once.

HRESULT Script_Save(ScriptDocument* script);
/// S_FALSE when the user cancels.
HRESULT Script_SaveAs(ScriptDocument* script);
HRESULT Script_OpenDlg();
/// Makes the script of a file the current one. What was current stays so when that fails.
HRESULT Script_LoadFromPath(const std::string& path);

/// Whether the current script may go: the user has saved it, doesn't want its changes, or made none.
bool Frame_PromptSaveScript();
/// Whichever way a script is named: asks first. S_FALSE when the user keeps the current one.
HRESULT Script_AskAndOpen(const std::string& path);

/// Nothing is being converted, and there is something to save.
bool CanSaveScript(UINT command);

HRESULT Cmd_NewScript(const CommandCall& call);
HRESULT Cmd_OpenScript(const CommandCall& call);
HRESULT Cmd_SaveScript(const CommandCall& call);
HRESULT Cmd_SaveScriptAs(const CommandCall& call);
HRESULT Cmd_OpenRecentScript(const CommandCall& call);
