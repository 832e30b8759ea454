#pragma once

#include <string>

#include "app/program.h"
#include "app/shell/script/formats.h"
#include "app/shell/script/layout.h"
#include "platform/window/window.h"

// The output settings of the Script pane: where films go, what they are called, and which format they get.

using ScriptWindows = PerScriptControl<HWND>;

/// With what new scripts begin.
void ScriptOutput_Fill(const ScriptWindows& windows);
/// Anew, for when others have been installed. The script keeps its own.
void ScriptOutput_ListFormats(const ScriptWindows& windows, const ScriptDocument& script);
/// Notes the chosen format and template for new scripts.
void ScriptOutput_KeepFormat(const ScriptWindows& windows);
/// Keeps the format, too.
void ScriptOutput_Empty(const ScriptWindows& windows);
void ScriptOutput_Load(const ScriptWindows& windows, ScriptDocument& script);
bool ScriptOutput_IsTyping(const ScriptWindows& windows, const ScriptDocument& script);
/// Takes the text that is still being typed. False when it can't be taken, and the user knows.
bool ScriptOutput_Store(const ScriptWindows& windows, ScriptDocument& script);
void ScriptOutput_OnCommand(const ScriptWindows& windows, ScriptControl control, UINT code, ScriptDocument& script);
/// Whether a control has an effect on films now.
bool ScriptOutput_IsUsed(const ScriptDocument& script, ScriptControl control);
/// The selected format; NULL for none.
const FormatItem* ScriptOutput_Format(const ScriptWindows& windows);

/// Whether one was chosen. The one before is where the choice begins.
bool ScriptWnd_BrowseFolder(HWND owner, std::string& folder);
