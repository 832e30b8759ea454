#include "app/shell/script/output.h"

#include <algorithm>
#include <optional>

#include "app/conversion/script/render_templates.h"
#include "app/conversion/script/script_document.h"
#include "app/conversion/script/script_templates.h"
#include "app/preferences.h"
#include "app/program_texts.h"
#include "app/shell/frame/status_bar.h"
#include "kernel/runtime/path.h"
#include "kernel/runtime/registry.h"
#include "kernel/ui/file_dialogs.h"
#include "kernel/ui/msgbox.h"
#include "platform/base/slow_work.h"
#include "platform/base/text.h"
#include "platform/controls/button.h"
#include "platform/controls/combo_box.h"
#include "platform/controls/edit.h"
#include "platform/window/dialog.h"

namespace {

using enum ScriptControl;

std::string TextOf(HWND window) {
    std::string text(static_cast<std::size_t>(GetWindowTextLength(window)) + 1, '\0');
    text.resize(static_cast<std::size_t>(GetWindowText(window, text.data(), static_cast<int>(text.size()))));
    return text;
}

/// Without a notice about a text that stays the same. Who is typing there goes on behind it.
void ShowText(HWND window, const std::string& text) {
    if (TextOf(window) == text) return;
    SetWindowText(window, text.c_str());
    if (GetFocus() == window) SendMessage(window, EM_SETSEL, text.size(), static_cast<LPARAM>(text.size()));
}

int CountOf(HWND list) { return static_cast<int>(SendMessage(list, CB_GETCOUNT, 0, 0)); }

bool IsChecked(HWND button) { return SendMessage(button, BM_GETCHECK, 0, 0) == BST_CHECKED; }
void Check(HWND button, bool isChecked) {
    SendMessage(button, BM_SETCHECK, isChecked ? BST_CHECKED : BST_UNCHECKED, 0);
}
void CheckOne(HWND first, HWND second, bool isFirst) {
    Check(first, isFirst);
    Check(second, !isFirst);
}

// ---- What the section shows

void ShowDescription(const ScriptWindows& windows) {
    ShowText(windows[Description], TemplateList_Description(windows[Templates]));
}

void LearnFormat(HWND list) {
    FormatItem* const item = FormatList_Selected(list);
    if (item && !item->isKnown) ScriptWnd_QueryFormatCaps(*item);
}

/// A template that the format doesn't have gives way to its first one: films get what the list shows.
HRESULT LoadTemplates(const ScriptWindows& windows, REFCLSID format, ScriptDocument& script) {
    bool isMissing = false;
    const HRESULT hr = ScriptWnd_LoadTemplates(windows[Templates], format, script.output.templateName, &isMissing);
    if (isMissing && CountOf(windows[Templates]) > 0) script.output.templateName = TextOf(windows[Templates]);
    script.templateSettings = Render_CopyTemplate(program.fileIO, format, script.output.templateName);
    ShowDescription(windows);
    return hr;
}

void ChooseFormat(const ScriptWindows& windows, ScriptDocument& script) {
    const HWND list = windows[Formats];
    const FormatItem* item = ScriptOutput_Format(windows);
    if (item && item->renderer == script.output.format) return;
    auto& others = script.otherTemplates;
    std::erase_if(others, [&](const auto& other) { return other.first == script.output.format; });
    others.emplace_back(script.output.format, script.output.templateName);
    for (; item; item = ScriptOutput_Format(windows)) {
        for (const auto& [format, name] : others)
            if (format == item->renderer) script.output.templateName = name;
        if (FAILED(LoadTemplates(windows, item->renderer, script))) {
            FormatList_RemoveSelected(list);
            continue;
        }
        script.output.format = item->renderer;
        LearnFormat(list);
        Script_RebuildMetadataFields(script.output.format, false);
        Script_SetModified(&script);
        return;
    }
}

/// Templates may have been deleted, also when the user cancels in the end.
void EditTemplates(const ScriptWindows& windows, ScriptDocument& script) {
    const std::string before = script.output.templateName;
    Script_RestoreTemplate(script);
    ScriptWnd_EditTemplate(&script);
    LoadTemplates(windows, script.output.format, script);
    if (script.output.templateName != before) Script_SetModified(&script);
}

void ChooseTemplate(const ScriptWindows& windows, ScriptDocument& script) {
    const std::string name = TextOf(windows[Templates]);
    if (name == script.output.templateName) return;
    ShowDescription(windows);
    script.output.templateName = name;
    script.templateSettings = Render_CopyTemplate(program.fileIO, script.output.format, name);
    Script_SetModified(&script);
}

/// Stored folders may end with a backslash.
std::string FolderText(const std::string& folder) {
    std::string text = ReadablePath(folder);
    if (text.size() > 1 && text.ends_with('/')) text.pop_back();
    return text;
}

void SetFolder(const ScriptWindows& windows, ScriptDocument& script, const std::string& folder) {
    Prefs_SetText(preferences.temporaryFolder, folder);
    ShowText(windows[Folder], FolderText(folder));
    NoteChange(CHANGE_DISK);
    if (folder == script.output.destinationFolder) return;
    script.output.destinationFolder = folder;
    Script_SetModified(&script);
}

void ChooseFolder(const ScriptWindows& windows, ScriptDocument& script) {
    std::string folder = script.output.destinationFolder;
    if (ScriptWnd_BrowseFolder(GetParent(windows[Folder]), folder)) SetFolder(windows, script, folder);
}

bool IsFolderTyped(const ScriptWindows& windows, const ScriptDocument& script) {
    return TextOf(windows[Folder]) != FolderText(script.output.destinationFolder);
}

/// The folder may still have to be made. False, with the old one shown again, when its path has no room anywhere.
bool StoreFolder(const ScriptWindows& windows, ScriptDocument& script) {
    if (!IsFolderTyped(windows, script)) return true;
    std::string text = TextOf(windows[Folder]);
    text.erase(0, text.find_first_not_of(' '));  // pasted with the path
    std::string folder = text.empty() ? "" : FullPath(TypedPath(text));
    if (!folder.empty() && !folder.ends_with('\\')) folder += '\\';
    if (IsPathTooLong(folder)) {
        ShowText(windows[Folder], FolderText(script.output.destinationFolder));
        QvMsgBox(program.frame, MB_ICONEXCLAMATION, "The path of this folder is too long:\n\n%s", text.c_str());
        return false;
    }
    SetFolder(windows, script, folder);
    return true;
}

void StoreAppendedText(const ScriptWindows& windows, ScriptDocument& script) {
    char text[MAX_PATH]{};
    lstrcpyn(text, TextOf(windows[AppendedText]).c_str(), sizeof text);
    if (script.output.appendedText == text) return;
    std::ranges::replace(text, '/', '_');  // names can have every other character
    ShowText(windows[AppendedText], text);
    if (script.output.appendedText == text) return;
    script.output.appendedText = text;
    Script_SetModified(&script);
}

/// Marks a field over which a dialog has come up: the keyboard may not come back to it.
constexpr char Interrupted[] = "Interrupted";

bool IsInUse(HWND field) { return GetFocus() == field || GetProp(field, Interrupted); }

/// False when the user will go on there.
bool IsLeft(HWND field) {
    const bool isHeldUp = IsHeldUp(field);
    if (isHeldUp)
        SetProp(field, Interrupted, field);
    else
        RemoveProp(field, Interrupted);
    return !isHeldUp;
}

void SetFlag(ScriptDocument& script, bool& flag, bool value) {
    if (flag == value) return;
    flag = value;
    Script_SetModified(&script);
}

}  // namespace

bool ScriptWnd_BrowseFolder(HWND owner, std::string& folder) {
    // One that is yet to be made is sought from the nearest one above it, unless its disk doesn't answer.
    std::string start = folder;
    while (!start.empty()) {
        const std::optional<bool> isThere = AskSlowDisk(LongestDiskAnswer, [start] { return IsFolder(start); });
        if (isThere == true) break;
        const std::size_t end = start.rfind('\\');
        start.resize(isThere && end != std::string::npos ? end : 0);
    }
    char path[MAX_PATH_UTF8];
    lstrcpyn(path, start.c_str(), sizeof path);
    if (QvSelectDirectoryDlgEx(owner, ProgramText(TEXT_CHOOSEDESTINATION), path, sizeof path, TRUE, TRUE) != S_OK)
        return false;
    folder = path;
    return true;
}

void ScriptOutput_Fill(const ScriptWindows& windows) {
    CLSID format{};
    bool isChanged = false;
    QvGuidFromString(preferences.outputFormat, &format);
    ScriptWnd_FillFormatCombo(windows[Formats], format, isChanged);
    // New scripts find a better stand-in for a missing format than the first one in the list.
    if (isChanged && (FormatList_Selected(windows[Formats]) || CountOf(windows[Formats]) == 0))
        QvGuidToString(&format, preferences.outputFormat, sizeof preferences.outputFormat);
}

void ScriptOutput_ListFormats(const ScriptWindows& windows, const ScriptDocument& script) {
    CLSID format = script.output.format;
    bool isChanged = false;
    ScriptWnd_FillFormatCombo(windows[Formats], format, isChanged);
    LearnFormat(windows[Formats]);
}

void ScriptOutput_KeepFormat(const ScriptWindows& windows) {
    const FormatItem* const format = ScriptOutput_Format(windows);
    if (!format) return;
    QvGuidToString(&format->renderer, preferences.outputFormat, sizeof preferences.outputFormat);
    Prefs_SetText(preferences.outputTemplate, TextOf(windows[Templates]));
}

void ScriptOutput_Empty(const ScriptWindows& windows) {
    ScriptOutput_KeepFormat(windows);
    ScriptWnd_FreeFormatCombo(windows[Formats]);
    ScriptWnd_FreeTemplateCombo(windows[Templates]);
}

void ScriptOutput_Load(const ScriptWindows& windows, ScriptDocument& script) {
    const OutputSettings& output = script.output;
    for (const ScriptControl field : {Folder, AppendedText}) RemoveProp(windows[field], Interrupted);
    CheckOne(windows[SourceFolder], windows[OneFolder], output.usesSourceFolder);
    ShowText(windows[Folder], FolderText(output.destinationFolder));
    Check(windows[SubFolders], output.keepsSubFolders);
    CheckOne(windows[SourceName], windows[AppendedName], output.keepsName);
    ShowText(windows[AppendedText], output.appendedText);
    CheckOne(windows[SourceFormat], windows[OneFormat], output.keepsFormat);
    FormatList_Select(windows[Formats], output.format);
    LearnFormat(windows[Formats]);
    LoadTemplates(windows, output.format, script);
}

bool ScriptOutput_IsTyping(const ScriptWindows& windows, const ScriptDocument& script) {
    return (IsInUse(windows[Folder]) && IsFolderTyped(windows, script)) ||
           (IsInUse(windows[AppendedText]) && TextOf(windows[AppendedText]) != script.output.appendedText);
}

bool ScriptOutput_Store(const ScriptWindows& windows, ScriptDocument& script) {
    if (IsInUse(windows[AppendedText])) StoreAppendedText(windows, script);
    return !IsInUse(windows[Folder]) || StoreFolder(windows, script);
}

void ScriptOutput_OnCommand(const ScriptWindows& windows, ScriptControl control, UINT code, ScriptDocument& script) {
    OutputSettings& output = script.output;
    switch (control) {
        case SourceFolder:
        case OneFolder:
            SetFlag(script, output.usesSourceFolder, IsChecked(windows[SourceFolder]));
            NoteChange(CHANGE_DISK);
            break;
        case Folder:
            if (code == EN_KILLFOCUS && IsLeft(windows[Folder])) StoreFolder(windows, script);
            if (code == EN_CHANGE) NoteChange(CHANGE_COMMANDS);
            break;
        case Browse:
            if (code == BN_CLICKED) ChooseFolder(windows, script);
            break;
        case SubFolders:
            SetFlag(script, output.keepsSubFolders, IsChecked(windows[SubFolders]));
            break;
        case SourceName:
        case AppendedName:
            SetFlag(script, output.keepsName, IsChecked(windows[SourceName]));
            break;
        case AppendedText:
            if (code == EN_KILLFOCUS && IsLeft(windows[AppendedText])) StoreAppendedText(windows, script);
            if (code == EN_CHANGE) NoteChange(CHANGE_COMMANDS);
            break;
        case SourceFormat:
        case OneFormat:
            SetFlag(script, output.keepsFormat, IsChecked(windows[SourceFormat]));
            break;
        case Formats:
            if (code == CBN_SELCHANGE) ChooseFormat(windows, script);
            break;
        case Templates:
            if (code == CBN_SELCHANGE) ChooseTemplate(windows, script);
            break;
        case About:
            if (code == BN_CLICKED) ScriptWnd_ShowFormatAbout(GetParent(windows[About]), output.format);
            break;
        case Custom:
            if (code == BN_CLICKED) EditTemplates(windows, script);
            break;
        default:
            break;
    }
}

bool ScriptOutput_IsUsed(const ScriptDocument& script, ScriptControl control) {
    switch (control) {
        case Folder:
        case Browse:
        case SubFolders:
            return !script.output.usesSourceFolder;
        case AppendedText:
            return !script.output.keepsName;
        case Formats:
        case About:
        case Templates:
        case Custom:
        case Description:
            return !script.output.keepsFormat;
        default:
            return true;
    }
}

const FormatItem* ScriptOutput_Format(const ScriptWindows& windows) { return FormatList_Selected(windows[Formats]); }
