#include "app/shell/files/preview.h"

#include <algorithm>

#include "app/conversion/batch.h"
#include "app/preferences.h"
#include "app/program_texts.h"
#include "app/shell/frame/frame.h"
#include "app/shell/script/script_pane.h"
#include "kernel/controls/spinner.h"
#include "kernel/runtime/lang_windows.h"
#include "kernel/runtime/path.h"
#include "kernel/ui/msgbox.h"
#include "kernel/ui/window_tools.h"
#include "platform/base/file.h"
#include "platform/base/slow_work.h"
#include "platform/base/sync.h"
#include "platform/base/text.h"
#include "platform/base/time_units.h"
#include "platform/shell/open_document.h"

namespace {

constexpr UINT SettingsDialog = 467;
constexpr LONG LongestPart = 360;
constexpr LPARAM LongestNumber = 9;
constexpr DWORD LongestDeletion = 3000;
constexpr UINT DialogPlace = 0x8001;  // a third down over the frame

std::string claimPath;
UniqueFile claim;  ///< nobody else opens it while this program runs

/// A number of seconds in a field with a spinner beside it.
struct SecondsField {
    LONG setting;
    int edit;
    int spinner;
    LONG least;
    LONG usual;
    LONGLONG PreviewRequest::*part;
};
constexpr SecondsField Fields[] = {{501, 40004, 1174, 0, 0, &PreviewRequest::start},
                                   {502, 1159, 1175, 1, 5, &PreviewRequest::length}};

LONG Stored(const SecondsField& field) {
    return QvGetMetricEx(program.settings, field.setting, field.least, LongestPart, field.usual);
}

/// Also beyond the spinner's range: that is seen to when the field is left, and "Create" takes what stands there.
LONG Typed(HWND dialog, const SecondsField& field) {
    BOOL isNumber = FALSE;
    const UINT value = GetDlgItemInt(dialog, field.edit, &isNumber, FALSE);
    return isNumber ? std::max(static_cast<LONG>(value), field.least) : field.least;
}

void OnInit(HWND dialog) {
    for (const SecondsField& field : Fields) {
        SetDlgItemInt(dialog, field.edit, static_cast<UINT>(Stored(field)), FALSE);
        const HWND spinner = GetDlgItem(dialog, field.spinner);
        SendMessage(spinner, QVSPINM_SETBUDDY, reinterpret_cast<WPARAM>(GetDlgItem(dialog, field.edit)), LongestNumber);
        SendMessage(spinner, QVSPINM_SETMINIMUM, TRUE, field.least);
        SendMessage(spinner, QVSPINM_SETMAXIMUM, TRUE, LongestPart);
        SendMessage(spinner, QVSPINM_SETPOSITION, TRUE, Stored(field));
    }
    QvWndCenter(dialog, GetParent(dialog), nullptr, DialogPlace);
}

void OnSpin(HWND dialog, UINT message, WPARAM wParam, HWND spinner) {
    if (LOWORD(wParam) == SB_ENDSCROLL && GetFocus() == GetDlgItem(dialog, IDOK)) return;
    for (const SecondsField& field : Fields) {
        if (spinner != GetDlgItem(dialog, field.spinner)) continue;
        const LONG before = Typed(dialog, field);
        const LONG value =
            std::clamp(Spinner_DefScrollProc(message, wParam, spinner, 1, 2, before), field.least, LongestPart);
        if (value != before) SetDlgItemInt(dialog, field.edit, static_cast<UINT>(value), FALSE);
    }
}

void OnOk(HWND dialog) {
    auto& request = *reinterpret_cast<PreviewRequest*>(GetWindowLong(dialog, DWL_USER));
    for (const SecondsField& field : Fields) {
        const LONG seconds = Typed(dialog, field);
        request.*field.part = seconds * UnitsPerSecond;
        QvSetMetric(program.settings, field.setting, static_cast<DWORD>(seconds));
    }
}

INT_PTR SettingsProc(HWND dialog, UINT message, WPARAM wParam, LPARAM lParam) {
    switch (message) {
        case WM_INITDIALOG:
            SetWindowLong(dialog, DWL_USER, lParam);
            OnInit(dialog);
            return TRUE;
        case WM_VSCROLL:
            OnSpin(dialog, message, wParam, reinterpret_cast<HWND>(lParam));
            return TRUE;
        case WM_COMMAND:
            if (LOWORD(wParam) == IDOK) OnOk(dialog);
            if (LOWORD(wParam) == IDOK || LOWORD(wParam) == IDCANCEL) EndDialog(dialog, LOWORD(wParam));
            return TRUE;
        default:
            return FALSE;
    }
}

/// On the preview's thread: the desktop takes its time.
bool Play(const std::string& film) {
    const std::string folder = FolderPart(film);
    return ShellSucceeded(ShellExecute(program.frame, nullptr, film.c_str(), nullptr, folder.c_str(), SW_SHOWNORMAL));
}

void TellEnd(const PreviewEnd& end) {
    if (program.frameState->isClosing) return;
    // Over a dialog that is open meanwhile: it could end before the box does.
    if (!end.error.empty())
        QvMsgBox(nullptr, MB_ICONEXCLAMATION, "%s", end.error.c_str());
    else if (!end.isPlayed)
        QvMsgBox(nullptr, MB_ICONEXCLAMATION, ProgramText(TEXT_NOPLAYER));
}

void DeleteFilm(const std::string& path) {
    DeleteFile(path.c_str());
    std::vector<std::string> found;
    WIN32_FIND_DATA data;
    const HANDLE find = FindFirstFile((path + ".*").c_str(), &data);
    if (find == INVALID_HANDLE_VALUE) return;
    do {
        found.push_back(FolderPart(path) + data.cFileName);
    } while (FindNextFile(find, &data));
    FindClose(find);
    for (const std::string& file : found) DeleteFile(file.c_str());
}

/// With their companions. A player that still has one open keeps it.
void DeleteFiles() {
    if (program.previewPath.empty()) return;
    const HANDLE deletion = StartSlowWork([path = program.previewPath] { DeleteFilm(path); });
    WaitForSingleObject(deletion, LongestDeletion);
}

}  // namespace

void Preview_Open() {
    std::string folder = preferences.temporaryFolder;
    if (!folder.ends_with('\\')) folder += '\\';
    QvCreateDirectory(folder.c_str(), nullptr);
    DWORD error = ERROR_SHARING_VIOLATION;
    for (char number = '1'; number <= '9' && error == ERROR_SHARING_VIOLATION; ++number) {
        program.previewPath = folder + "TARVPRV" + (number == '1' ? 'W' : number) + ".TMP";
        claimPath = FromNativePath(DataFolder() + "/preview") + number;
        claim.reset(CreateFile(claimPath.c_str(), GENERIC_WRITE, 0, nullptr, OPEN_ALWAYS, 0, nullptr));
        error = claim ? ERROR_SUCCESS : GetLastError();
    }
    DeleteFiles();
}

void Preview_Close() {
    DeleteFiles();
    if (!claim) return;
    claim.reset();
    DeleteFile(claimPath.c_str());
}

void Preview_Start(const ConversionItem& item) {
    PreviewRequest request{.cookie = item.cookie, .path = program.previewPath, .play = Play, .tellEnd = TellEnd};
    if (QvDialogBoxParam(program.language, MAKEINTRESOURCE(SettingsDialog), program.frame, SettingsProc,
                         reinterpret_cast<LPARAM>(&request)) != IDOK)
        return;
    ScriptWnd_StoreOutputSettings();
    DeleteFiles();
    if (FAILED(Batch_StartPreview(program.script, request)))
        QvMsgBox(program.frame, MB_ICONEXCLAMATION, "Couldn't process for preview");
}
