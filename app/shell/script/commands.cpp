#include "app/shell/script/commands.h"

#include <algorithm>
#include <functional>

#include "app/command_ids.h"
#include "app/conversion/batch.h"
#include "app/conversion/errors.h"
#include "app/conversion/list/media_cache.h"
#include "app/conversion/script/script_file.h"
#include "app/preferences.h"
#include "app/program_texts.h"
#include "app/shell/frame/frame.h"
#include "app/shell/script/script_pane.h"
#include "kernel/runtime/path.h"
#include "kernel/ui/error_box.h"
#include "kernel/ui/msgbox.h"
#include "kernel/ui/ui_cursors.h"
#include "platform/base/file.h"
#include "platform/base/slow_work.h"
#include "platform/base/text.h"
#include "platform/shell/file_dialog.h"

namespace {

constexpr DWORD OpenOperation = 22;
constexpr DWORD SaveOperation = 23;

template <typename Work>
HRESULT WhileWaiting(Work work) {
    const HCURSOR before = SetCursor(QvGetUICursor(IDC_WAIT));
    const HRESULT hr = work();
    SetCursor(before);
    return hr;
}

/// Mail programs and archivers open scripts from there, and delete the folder when they end.
bool IsTemporary(const std::string& path) {
    return path.starts_with(TempFolder()) || path.starts_with(HomeFolder() + "\\.cache\\");
}

/// In the menu, and as the place where the next one is looked for and saved.
void Remember(const std::string& path) {
    ScriptMru_Add(program.frameState->recentScripts, path);
    if (!IsTemporary(path)) Prefs_SetText(preferences.lastScriptFolder, FolderPart(path));
}

/// 0 when there is no such file. Its time would say too little: some disks round that later.
std::size_t HashOfFile(const std::string& path) {
    const UniqueFile file(
        CreateFile(path.c_str(), GENERIC_READ, FILE_SHARE_READ | FILE_SHARE_WRITE, nullptr, OPEN_EXISTING, 0, nullptr));
    if (!file) return 0;
    std::string contents(static_cast<std::size_t>(std::max(GetFileSize64(file.get()), LONGLONG{0})), '\0');
    ReadFile(file.get(), contents.data(), static_cast<DWORD>(contents.size()), nullptr, nullptr);
    return std::hash<std::string>()(contents);
}

/// Another window may have saved the same script meanwhile.
bool MayReplaceFile(const ScriptDocument& script) {
    const std::size_t now = HashOfFile(script.path);
    return !now || now == script.fileHash ||
           QvMsgBox(nullptr, MB_YESNO | MB_DEFBUTTON2 | MB_ICONEXCLAMATION,
                    "'%s' has been changed elsewhere since it was opened here.\n\nReplace those changes with yours?",
                    ReadablePath(script.path).c_str()) == IDYES;
}

HRESULT SaveTo(ScriptDocument* script, const std::string& path) {
    if (!ScriptWnd_StoreOutputSettings()) return S_FALSE;
    const HRESULT hr = WhileWaiting([&] { return Script_WriteFile(script, path); });
    if (FAILED(hr)) {
        QvErrorHandler_MsgBox(nullptr, MB_ICONEXCLAMATION, QVOPERATION(SaveOperation), hr, nullptr, FALSE);
        return hr;
    }
    script->path = path;
    script->fileHash = HashOfFile(path);
    script->isModified = script->isUntitled = false;
    Script_KeepDefaults(*script);
    Remember(path);
    // Saving may have found another template in place of one that is gone.
    NoteChange(CHANGE_TITLE | CHANGE_DISK, CHANGE_ALL);
    return S_OK;
}

/// The kinds of file in the form that dialogs want: NULs in place of the tabs.
std::string ScriptFilter() {
    std::string filter = ProgramText(TEXT_SCRIPTFILTER);
    std::ranges::replace(filter, '\t', '\0');
    return filter;
}

HRESULT ChoosePath(BOOL (*ask)(OPENFILENAME*), LPCSTR title, DWORD flags, std::string* path) {
    char file[MAX_PATH_UTF8]{};
    const std::string filter = ScriptFilter();
    OPENFILENAME request{.lStructSize = sizeof request,
                         .hwndOwner = program.frame,
                         .lpstrFilter = filter.c_str(),
                         .nFilterIndex = 1,
                         .lpstrFile = file,
                         .nMaxFile = sizeof file,
                         .lpstrInitialDir = preferences.lastScriptFolder,
                         .lpstrTitle = title,
                         .Flags = flags | OFN_HIDEREADONLY,
                         .lpstrDefExt = ProgramText(TEXT_SCRIPTEXTENSION)};
    if (!ask(&request)) return CommDlgExtendedError() ? QV_E_FILENAME : S_FALSE;
    *path = file;
    return path->empty() ? E_FAIL : S_OK;
}

}  // namespace

HRESULT Script_Save(ScriptDocument* script) { return MayReplaceFile(*script) ? SaveTo(script, script->path) : S_FALSE; }

HRESULT Script_SaveAs(ScriptDocument* script) {
    std::string path;
    const HRESULT hr = ChoosePath(GetSaveFileName, "Save As", OFN_OVERWRITEPROMPT, &path);
    return hr == S_OK ? SaveTo(script, path) : hr;
}

HRESULT Script_OpenDlg() {
    std::string path;
    const HRESULT hr = ChoosePath(GetOpenFileName, "Open", OFN_PATHMUSTEXIST | OFN_FILEMUSTEXIST, &path);
    return hr == S_OK ? Script_AskAndOpen(path) : hr;
}

HRESULT Script_LoadFromPath(const std::string& path) {
    const auto script = ComPtr<ScriptDocument>::Adopt(Script_Create());
    if (!script) return E_OUTOFMEMORY;
    QvErrorHandler_DetailsInit();
    const HRESULT hr = WhileWaiting([&] {
        const auto isThere = [path] { return Script_IsScriptFile(path.c_str()) != FALSE; };
        return AskSlowDisk(LongestDiskAnswer, isThere) ? Script_ReadFile(script.Get(), path) : QV_E_OPEN;
    });
    if (FAILED(hr)) {
        QvErrorHandler_DetailsInit();
        const std::string message = FormatProgramText(ProgramText(TEXT_CANTOPENSCRIPT), ReadablePath(path).c_str());
        QvMsgBox(nullptr, MB_ICONSTOP, "%s\n\n%s", message.c_str(), Convert_ErrorText(hr).c_str());
        return hr;
    }
    // Users and earlier versions spell it otherwise, and saving must meet the same file.
    script->path = MediaCache_Spelling(path);
    script->fileHash = HashOfFile(path);
    script->isModified = script->isUntitled = false;
    Script_Release(Script_MakeCurrent(ComPtr(script).Detach()));
    const std::string& folder = script->output.destinationFolder;
    if (!folder.empty()) Prefs_SetText(preferences.temporaryFolder, folder);
    Remember(program.script->path);
    // Effects that aren't installed.
    if (const HRESULT missing = QvErrorHandler_GetLastError(); missing != S_OK)
        QvErrorHandler_MsgBox(nullptr, MB_ICONEXCLAMATION, QVOPERATION(OpenOperation), missing, nullptr, TRUE);
    return hr;
}

bool Frame_PromptSaveScript() {
    if (!ScriptWnd_StoreOutputSettings()) return false;
    ScriptDocument* const script = program.script;
    if (!script || !script->isModified) return true;
    const std::string name = script->path.empty() ? "Untitled" : ReadablePath(script->path);
    switch (QvMsgBox(nullptr, MB_YESNOCANCEL | MB_ICONQUESTION, ProgramText(TEXT_ASKSAVESCRIPT), name.c_str())) {
        case IDYES:
            return (script->isUntitled ? Script_SaveAs(script) : Script_Save(script)) == S_OK;
        case IDNO:
            return true;
        default:
            return false;
    }
}

HRESULT Script_AskAndOpen(const std::string& path) {
    return Frame_PromptSaveScript() ? Script_LoadFromPath(path) : S_FALSE;
}

bool CanSaveScript(UINT) {
    return !Batch_IsRunning() && program.script && (program.script->isModified || ScriptWnd_IsTyping());
}

// The functions above have told the user what went wrong.

HRESULT Cmd_NewScript(const CommandCall&) {
    if (!Frame_PromptSaveScript()) return S_FALSE;
    ScriptDocument* const script = Script_CreateUsual();
    if (!script) return E_OUTOFMEMORY;
    Script_Release(Script_MakeCurrent(script));
    return S_OK;
}

HRESULT Cmd_OpenScript(const CommandCall&) {
    Script_OpenDlg();
    return S_FALSE;
}

HRESULT Cmd_SaveScript(const CommandCall& call) {
    if (program.script->isUntitled) return Cmd_SaveScriptAs(call);
    Script_Save(program.script);
    return S_FALSE;
}

HRESULT Cmd_SaveScriptAs(const CommandCall&) {
    Script_SaveAs(program.script);
    return S_FALSE;
}

HRESULT Cmd_OpenRecentScript(const CommandCall& call) {
    ScriptMru_OpenItem(call.frame->recentScripts, call.command - COMMAND_FIRSTRECENT);
    return S_FALSE;
}
