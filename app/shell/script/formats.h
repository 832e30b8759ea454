#pragma once

#include <string>

#include "app/program.h"
#include "platform/window/window.h"

// The lists of formats and of their templates in the Script pane: what the installed plug-ins can write.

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

/// The selected format; NULL for none.
FormatItem* FormatList_Selected(HWND list);
/// Another version of the format will do. Without any like it, nothing is selected.
void FormatList_Select(HWND list, REFCLSID renderer);
/// For one that can't be had: tells the user, and selects the first of the others.
void FormatList_RemoveSelected(HWND list);
/// Of the selected template.
std::string TemplateList_Description(HWND list);
