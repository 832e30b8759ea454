#include "app/files/open_dialog.h"

#include <string_view>

#include "app/files/open_info.h"
#include "app/files/recent_names.h"
#include "app/preferences.h"
#include "app/program_texts.h"
#include "kernel/ui/msgbox.h"
#include "kernel/ui/ui_cursors.h"
#include "kernel/ui/window_tools.h"
#include "platform/base/file.h"
#include "platform/base/slow_work.h"
#include "platform/base/text.h"
#include "platform/controls/combo_box.h"
#include "platform/shell/file_dialog.h"

namespace {

constexpr UINT SidePanel = 460;
constexpr int RecentFolders = 40185;
constexpr DWORD ReadersOnly = 16;
constexpr DWORD AllMediaFilter = 2;
constexpr UINT_PTR RestTimer = 1;
constexpr UINT RestTime = 100;

/// "All Files", "All Known Media Files", then what each plug-in reads.
std::string BuildFilter() {
    const auto types = ComPtr(program.fileIO).As<IQvFileTypeList>();
    if (!types || FAILED(types->Build(nullptr, 0, ReadersOnly, 0))) return std::string(2, '\0');
    types->Sort(FALSE);
    types->JoinExtensions(ProgramText(TEXT_ALLMEDIA), 0, 0, 0, nullptr);
    types->AddEntry(ProgramText(TEXT_ALLPATTERN), ProgramText(TEXT_ALLFILES), 0, 0, 0, nullptr);
    LONG length = 0;
    types->GetFilterString(nullptr, &length, nullptr, nullptr);
    std::string filter(static_cast<std::size_t>(length) + 2, '\0');
    if (FAILED(types->GetFilterString(filter.data(), &length, nullptr, nullptr))) return std::string(2, '\0');
    return filter;
}

std::string CurrentFolder(HWND dialog) {
    char folder[MAX_PATH_UTF8]{};
    return SendMessage(dialog, CDM_GETFOLDERPATH, sizeof folder, folder) > 0 ? folder : "";
}

void FillRecentFolders(HWND list) {
    SendMessage(list, CB_RESETCONTENT, 0, 0);
    for (const std::string& folder : RecentNames_Get(RECENT_FOLDERS))
        SendMessage(list, CB_ADDSTRING, 0, ReadablePath(folder).c_str());
}

/// The panel of one dialog at a time.
std::string keptName;  ///< what stood in the name field before a jump to a recent folder

void OnFolderChange(HWND panel) {
    const HWND list = GetDlgItem(panel, RecentFolders);
    const std::string folder = ReadablePath(CurrentFolder(GetParent(panel)));
    const LRESULT place = SendMessage(list, CB_FINDSTRINGEXACT, static_cast<WPARAM>(-1), folder.c_str());
    SendMessage(list, CB_SETCURSEL, static_cast<WPARAM>(place), 0);
    if (!keptName.empty()) SetDlgItemText(GetParent(panel), FILEDIALOG_NAMEFIELD, keptName.c_str());
    keptName.clear();
}

void GoToRecentFolder(HWND panel) {
    const HWND list = GetDlgItem(panel, RecentFolders);
    const LRESULT place = SendMessage(list, CB_GETCURSEL, 0, 0);
    const LRESULT length = SendMessage(list, CB_GETLBTEXTLEN, static_cast<WPARAM>(place), 0);
    if (place < 0 || length <= 0) return;
    std::string folder(static_cast<std::size_t>(length) + 1, '\0');
    SendMessage(list, CB_GETLBTEXT, static_cast<WPARAM>(place), folder.data());
    const auto isThere = [path = TypedPath(folder.c_str())] { return IsFolder(path); };
    if (AskSlowDisk(LongestDiskAnswer, isThere) != true) {
        OnFolderChange(panel);
        QvMsgBox(GetParent(panel), MB_ICONEXCLAMATION, "The folder '%s' can't be found.", folder.c_str());
        return;
    }

    const HWND name = GetDlgItem(GetParent(panel), FILEDIALOG_NAMEFIELD);
    keptName.resize(static_cast<std::size_t>(GetWindowTextLength(name)) + 1);
    keptName.resize(static_cast<std::size_t>(GetWindowText(name, keptName.data(), static_cast<int>(keptName.size()))));
    SetWindowText(name, folder.c_str());
    SetFocus(name);
    PostMessage(name, WM_KEYDOWN, VK_RETURN, 0);
}

/// While a key is held down, files pass by: only the one that stays is opened.
void AwaitRest(HWND panel) {
    OpenInfo_Clear(panel);
    SetTimer(panel, RestTimer, RestTime, nullptr);
}

void OnRest(HWND panel) {
    KillTimer(panel, RestTimer);
    const HWND dialog = GetParent(panel);
    std::string names(static_cast<std::size_t>(-SendMessage(dialog, CDM_GETSPEC, 0, 0)), '\0');
    SendMessage(dialog, CDM_GETSPEC, names.size(), names.data());
    OpenInfo_Show(panel, CurrentFolder(dialog), names.c_str());
}

INT_PTR PanelProc(HWND panel, UINT message, WPARAM wParam, LPARAM lParam) {
    switch (message) {
        case WM_INITDIALOG:
            keptName.clear();
            FillRecentFolders(GetDlgItem(panel, RecentFolders));
            return TRUE;
        case WM_COMMAND:
            if (LOWORD(wParam) == RecentFolders && HIWORD(wParam) == CBN_SELCHANGE) GoToRecentFolder(panel);
            return FALSE;
        case WM_TIMER:
            OnRest(panel);
            return TRUE;
        case WM_NOTIFY:
            break;
        default:
            return FALSE;
    }
    switch (reinterpret_cast<const NMHDR*>(lParam)->code) {
        case CDN_INITDONE:
            QvWndCenter(GetParent(panel), nullptr, nullptr, 0x8001);
            break;
        case CDN_FOLDERCHANGE:
            KillTimer(panel, RestTimer);
            OpenInfo_Clear(panel);
            OnFolderChange(panel);
            break;
        case CDN_SELCHANGE:
            AwaitRest(panel);
            break;
        case CDN_FILEOK:
            if (const std::string folder = CurrentFolder(GetParent(panel)); !folder.empty())
                QvAddMRUNames(RECENT_FOLDERS, folder.c_str());
            break;
        default:
            break;
    }
    return FALSE;
}

}  // namespace

DWORD FilterIndexForExtension(LPCSTR extension, LPCSTR filter) {
    const std::string wanted = std::string("*.") + extension;
    DWORD index = 1;
    for (const char* name = filter; *name; ++index) {
        std::string_view patterns = name + std::string_view(name).size() + 1;
        name = patterns.data() + patterns.size() + 1;
        while (!patterns.empty()) {
            const std::size_t end = std::min(patterns.find(';'), patterns.size());
            if (EqualNoCase(patterns.substr(0, end), wanted)) return index;
            patterns.remove_prefix(std::min(end + 1, patterns.size()));
        }
    }
    return 0;
}

LONG Project_FileOpenDlg(HWND owner, LPSTR paths, QVFILE_DLG_PARAMS* parameters, QVFILETYPEINFO*) {
    const HCURSOR cursor = SetCursor(QvGetUICursor(IDC_WAIT));
    const std::string filter = BuildFilter();
    SetCursor(cursor);

    const bool several = (parameters->flags & QVFILEDLG_SEVERAL) != 0;
    const std::string folder = preferences.lastMediaFolder;
    *paths = 0;
    OPENFILENAME request{.lStructSize = sizeof request,
                         .hwndOwner = owner,
                         .hInstance = QvFindResInstance(program.language, MAKEINTRESOURCE(SidePanel), RT_DIALOG),
                         .lpstrFilter = filter.c_str(),
                         .nFilterIndex = preferences.lastMediaFilter,
                         .lpstrFile = paths,
                         .nMaxFile = several ? parameters->room : DWORD{MAX_PATH},
                         .lpstrInitialDir = folder.c_str(),
                         .lpstrTitle = parameters->title,
                         .Flags = OFN_ENABLEHOOK | OFN_ENABLETEMPLATE | OFN_PATHMUSTEXIST | OFN_FILEMUSTEXIST |
                                  OFN_ENABLESIZING | OFN_EXPLORER | OFN_HIDEREADONLY,
                         .lpfnHook = PanelProc,
                         .lpTemplateName = MAKEINTRESOURCE(SidePanel)};
    if (parameters->extension)
        request.nFilterIndex = FilterIndexForExtension(parameters->extension, filter.c_str());
    else if (parameters->showsAllMedia == 1)
        request.nFilterIndex = AllMediaFilter;
    if (several) request.Flags |= OFN_ALLOWMULTISELECT;
    if (!GetOpenFileName(&request)) {
        if (CommDlgExtendedError() == FNERR_BUFFERTOOSMALL)
            QvMsgBox(owner, MB_ICONEXCLAMATION,
                     "These are too many files to be opened at once. Please open them in several steps.");
        return 1;
    }

    Prefs_SetText(preferences.lastMediaFolder, std::string(paths, request.nFileOffset ? request.nFileOffset - 1u : 0));
    preferences.lastMediaFilter = request.nFilterIndex;
    parameters->fileOffset = request.nFileOffset;
    return 0;
}
