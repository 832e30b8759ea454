#pragma once

#include <string>

#include "app/program.h"
#include "app/shell/script/layout.h"
#include "platform/window/window.h"

// The output settings of the Script pane: where films go, what they are called, and which format they get.

using ScriptWindows = PerScriptControl<HWND>;

/// Of each entry of the format list.
struct FormatItem {
    CLSID renderer{};
    bool isKnown = false;  ///< what follows was asked for
    bool hasPages = false;
    bool hasAbout = false;
};

/// Fills the list with every installed writer, and selects the wanted one. Whatever is changed about it, the list
/// doesn't have it as it was; without any like it, nothing is selected.
HRESULT ScriptWnd_FillFormatCombo(HWND list, CLSID& wanted, bool& isChanged);
void ScriptWnd_FreeFormatCombo(HWND list);
HRESULT ScriptWnd_QueryFormatCaps(FormatItem& item);
/// Without a list it only looks for the wanted template. One that is missing gives way to the first one.
HRESULT ScriptWnd_LoadTemplates(HWND list, REFCLSID renderer, std::string& wanted, bool* isMissing);
void ScriptWnd_FreeTemplateCombo(HWND list);
/// The template that the user leaves selected becomes the script's. S_OK when he has confirmed it.
HRESULT ScriptWnd_EditTemplate(ScriptDocument* script);
HRESULT ScriptWnd_ShowFormatAbout(HWND owner, REFCLSID renderer);
bool ScriptWnd_BrowseFolder(HWND owner, std::string& folder);

// ---- The section as a whole

/// With what new scripts begin.
void ScriptOutput_Fill(const ScriptWindows& windows);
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
