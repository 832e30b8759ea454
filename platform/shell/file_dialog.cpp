#include "platform/shell/file_dialog.h"

#include <algorithm>
#include <cstring>
#include <string_view>

#include "platform/base/file.h"
#include "platform/base/text.h"
#include "platform/controls/button.h"
#include "platform/controls/combo_box.h"
#include "platform/controls/edit.h"
#include "platform/controls/list_view.h"
#include "platform/shell/file_info.h"
#include "platform/window/dialog_record.h"

namespace {

constexpr int FileList = 1120;
constexpr int TypeLabel = 1089;
constexpr int NameLabel = 1090;
constexpr int TypeList = 1136;
constexpr int NameField = FILEDIALOG_NAMEFIELD;
constexpr int FolderLabel = 1091;
constexpr int FolderField = 1137;
constexpr int UpButton = 1040;

constexpr int Margin = 12, Gap = 6, LabelWidth = 80;
constexpr int FieldHeight = 21, ButtonWidth = 75, ButtonHeight = 23;
constexpr SIZE FirstSize{560, 400};

DWORD lastError = 0;

struct FileType {
    std::string name;
    std::vector<std::string> patterns;
};

std::vector<FileType> ReadFilter(LPCSTR filter) {
    std::vector<FileType> types;
    while (filter && *filter) {
        FileType type{filter, {}};
        std::string_view patterns = filter + type.name.size() + 1;
        filter = patterns.data() + patterns.size() + 1;
        while (!patterns.empty()) {
            const std::size_t end = std::min(patterns.find(';'), patterns.size());
            if (end) type.patterns.emplace_back(patterns.substr(0, end));
            patterns.remove_prefix(std::min(end + 1, patterns.size()));
        }
        types.push_back(std::move(type));
    }
    return types;
}

/// "*" stands for any text and "?" for one character.
bool Matches(std::string_view name, std::string_view pattern) {
    if (pattern == "*.*") return true;
    if (pattern.empty()) return name.empty();
    if (pattern[0] == '*') {
        for (std::size_t skipped = 0; skipped <= name.size(); ++skipped)
            if (Matches(name.substr(skipped), pattern.substr(1))) return true;
        return false;
    }
    if (name.empty()) return false;
    int length = 0;
    DecodeCharacter(std::string(name.substr(0, 4)).c_str(), &length);
    if (pattern[0] == '?') return Matches(name.substr(static_cast<std::size_t>(length)), pattern.substr(1));
    return name[0] == pattern[0] && Matches(name.substr(1), pattern.substr(1));
}

bool IsFolder(const std::string& path) {
    const DWORD attributes = GetFileAttributes(path.c_str());
    return attributes != INVALID_FILE_ATTRIBUTES && (attributes & FILE_ATTRIBUTE_DIRECTORY);
}
bool Exists(const std::string& path) { return GetFileAttributes(path.c_str()) != INVALID_FILE_ATTRIBUTES; }

std::string WithSlash(std::string folder) {
    if (!folder.empty() && folder.back() != '\\') folder += '\\';
    return folder;
}

std::size_t NameStart(const std::string& path) { return path.find_last_of('\\') + 1; }

/// The names in a field: one as it stands, or several in double quotes.
std::vector<std::string> SplitNames(const std::string& text) {
    if (text.find('"') == std::string::npos) return text.empty() ? std::vector<std::string>() : std::vector{text};
    std::vector<std::string> names;
    for (std::size_t open = text.find('"'); open != std::string::npos;) {
        const std::size_t close = std::min(text.find('"', open + 1), text.size());
        if (close > open + 1) names.push_back(text.substr(open + 1, close - open - 1));
        open = text.find('"', close + 1);
    }
    return names;
}

struct Entry {
    std::string name;
    bool isFolder = false;
};

class FileDialog {
public:
    FileDialog(OPENFILENAME& request, bool saves) : request_(request), saves_(saves) {}
    BOOL Run();

private:
    static INT_PTR Procedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam);
    INT_PTR Handle(UINT message, WPARAM wParam, LPARAM lParam);
    DialogDescription Describe() const;

    void Begin();
    void MakePanel();
    void LayOut();
    void GoTo(const std::string& folder);
    void Fill();
    void ShowSelection();
    void OnCommand(int id, UINT code);
    LRESULT OnNotify(const NMHDR* header);
    LRESULT AnswerPanel(UINT message, LPSTR out, int size) const;
    bool TellPanel(UINT code);

    void Accept();
    void Finish(const std::vector<std::string>& names);
    bool IsAcceptable(const std::string& path) const;

    HWND Item(int id) const { return GetDlgItem(window_, id); }
    std::string TextOf(int id) const;
    bool AllowsSeveral() const { return !saves_ && request_.Flags & OFN_ALLOWMULTISELECT; }
    const FileType* Type() const { return type_ < types_.size() ? &types_[type_] : nullptr; }
    std::string FullPath(const std::string& name) const;

    OPENFILENAME& request_;
    const bool saves_;
    HWND window_ = nullptr;
    HWND panel_ = nullptr;
    int panelHeight_ = 0;
    std::string folder_;  ///< with a backslash
    std::vector<FileType> types_;
    std::size_t type_ = 0;
    std::string pattern_;  ///< typed by the user in place of a name
    std::vector<Entry> entries_;
};

std::string FileDialog::TextOf(int id) const {
    std::string text(static_cast<std::size_t>(GetWindowTextLength(Item(id))) + 1, '\0');
    text.resize(static_cast<std::size_t>(GetDlgItemText(window_, id, text.data(), static_cast<int>(text.size()))));
    return text;
}

std::string FileDialog::FullPath(const std::string& name) const {
    if (name.starts_with('/')) return FromNativePath(name);
    const bool isAbsolute = name.starts_with('\\') || (name.size() > 1 && name[1] == ':');
    char full[MAX_PATH]{};
    const std::string path = isAbsolute ? name : folder_ + name;
    const DWORD length = GetFullPathName(path.c_str(), sizeof full, full, nullptr);
    return length && length < sizeof full ? full : path;
}

// ---- Looks

DialogDescription FileDialog::Describe() const {
    DialogDescription dialog;
    dialog.style = WS_POPUP | WS_CAPTION | WS_SYSMENU | WS_CLIPCHILDREN |
                   (request_.Flags & OFN_ENABLESIZING ? WS_THICKFRAME : DS_MODALFRAME);
    dialog.title = request_.lpstrTitle ? request_.lpstrTitle : saves_ ? "Save As" : "Open";
    dialog.isInPixels = true;
    dialog.place = {0, 0, FirstSize.cx, FirstSize.cy};
    const auto add = [&](const char* type, const char* text, int id, DWORD style, DWORD exStyle = 0) {
        dialog.items.push_back(
            {.style = style | WS_VISIBLE, .exStyle = exStyle, .id = id, .className = type, .text = text});
    };
    add("Static", "Folder:", FolderLabel, SS_LEFT);
    add("Edit", "", FolderField, ES_READONLY | ES_AUTOHSCROLL | WS_BORDER);
    add("Button", "&Up", UpButton, BS_PUSHBUTTON | WS_TABSTOP);
    add(WC_LISTVIEW, "", FileList,
        LVS_LIST | LVS_SHAREIMAGELISTS | LVS_SHOWSELALWAYS | WS_BORDER | WS_TABSTOP | WS_GROUP);
    add("Static", "File &name:", NameLabel, SS_LEFT);
    add("Edit", "", NameField, ES_AUTOHSCROLL | WS_BORDER | WS_TABSTOP);
    add("Static", saves_ ? "Save as &type:" : "Files of &type:", TypeLabel, SS_LEFT);
    add("ComboBox", "", TypeList, CBS_DROPDOWNLIST | WS_VSCROLL | WS_TABSTOP);
    add("Button", saves_ ? "&Save" : "&Open", IDOK, BS_DEFPUSHBUTTON | WS_TABSTOP);
    add("Button", "Cancel", IDCANCEL, BS_PUSHBUTTON | WS_TABSTOP);
    return dialog;
}

void FileDialog::LayOut() {
    RECT client;
    GetClientRect(window_, &client);
    const int right = client.right - Margin, fieldLeft = Margin + LabelWidth;
    const int buttonLeft = right - ButtonWidth, fieldRight = buttonLeft - Gap;
    const auto place = [&](int id, int x, int y, int width, int height) {
        MoveWindow(Item(id), x, y, std::max(width, 0), std::max(height, 0), TRUE);
    };
    const int typeTop = client.bottom - Margin - panelHeight_ - ButtonHeight;
    const int nameTop = typeTop - Gap - ButtonHeight;
    place(FolderLabel, Margin, Margin + 4, LabelWidth, 16);
    place(FolderField, fieldLeft, Margin, fieldRight - fieldLeft, FieldHeight);
    place(UpButton, buttonLeft, Margin - 1, ButtonWidth, ButtonHeight);
    const int listTop = Margin + FieldHeight + Gap + 2;
    place(FileList, Margin, listTop, right - Margin, nameTop - Gap - 2 - listTop);
    place(NameLabel, Margin, nameTop + 4, LabelWidth, 16);
    place(NameField, fieldLeft, nameTop + 1, fieldRight - fieldLeft, FieldHeight);
    place(IDOK, buttonLeft, nameTop, ButtonWidth, ButtonHeight);
    place(TypeLabel, Margin, typeTop + 4, LabelWidth, 16);
    place(TypeList, fieldLeft, typeTop + 1, fieldRight - fieldLeft, 200);
    place(IDCANCEL, buttonLeft, typeTop, ButtonWidth, ButtonHeight);
    if (panel_) MoveWindow(panel_, 0, client.bottom - panelHeight_ - Margin / 2, client.right, panelHeight_, TRUE);
}

// ---- The side panel

void FileDialog::MakePanel() {
    if (!(request_.Flags & OFN_ENABLETEMPLATE)) return;
    panel_ = CreateDialogParam(request_.hInstance, request_.lpTemplateName, window_, request_.lpfnHook,
                               reinterpret_cast<LPARAM>(&request_));
    if (!panel_) return;
    RECT place;
    GetWindowRect(panel_, &place);
    panelHeight_ = place.bottom - place.top;
    RECT frame;
    GetWindowRect(window_, &frame);
    SetWindowPos(window_, nullptr, 0, 0, frame.right - frame.left, frame.bottom - frame.top + panelHeight_,
                 SWP_NOMOVE | SWP_NOZORDER | SWP_NOACTIVATE);
    ShowWindow(panel_, SW_SHOWNA);
}

/// True when the panel wants the dialog to stay.
bool FileDialog::TellPanel(UINT code) {
    if (!panel_) return false;
    OFNOTIFY notice{{window_, 0, code}, &request_, nullptr};
    return SendMessage(panel_, WM_NOTIFY, 0, reinterpret_cast<LPARAM>(&notice)) != 0;
}

LRESULT FileDialog::AnswerPanel(UINT message, LPSTR out, int size) const {
    std::string text = message == CDM_GETSPEC ? TextOf(NameField) : folder_;
    if (message == CDM_GETFILEPATH) text += TextOf(NameField);
    if (message == CDM_GETFOLDERPATH && text.size() > 3) text.pop_back();
    const int needed = static_cast<int>(text.size()) + 1;
    if (!out || needed > size) return -needed;
    std::memcpy(out, text.c_str(), static_cast<std::size_t>(needed));
    return needed;
}

// ---- Folders and files

void FileDialog::GoTo(const std::string& folder) {
    folder_ = WithSlash(folder);
    SetDlgItemText(window_, FolderField, folder_.c_str());
    EnableWindow(Item(UpButton), folder_.size() > 3);
    Fill();
    TellPanel(CDN_FOLDERCHANGE);
}

void FileDialog::Fill() {
    std::vector<std::string> patterns = Type() ? Type()->patterns : std::vector<std::string>{"*.*"};
    if (!pattern_.empty()) patterns = {pattern_};
    for (std::string& pattern : patterns) pattern = FoldCase(pattern);
    entries_.clear();
    WIN32_FIND_DATA data;
    const HANDLE find = FindFirstFile((folder_ + "*.*").c_str(), &data);
    for (BOOL found = find != INVALID_HANDLE_VALUE; found; found = FindNextFile(find, &data)) {
        const std::string name = data.cFileName;
        const bool isFolder = (data.dwFileAttributes & FILE_ATTRIBUTE_DIRECTORY) != 0;
        if (name == "." || name == ".." || data.dwFileAttributes & FILE_ATTRIBUTE_HIDDEN) continue;
        const std::string folded = FoldCase(name);
        const bool isWanted =
            isFolder || std::ranges::any_of(patterns, [&](const auto& pattern) { return Matches(folded, pattern); });
        if (isWanted) entries_.push_back({name, isFolder});
    }
    if (find != INVALID_HANDLE_VALUE) FindClose(find);
    std::ranges::sort(entries_, [](const Entry& a, const Entry& b) {
        return a.isFolder != b.isFolder ? a.isFolder : lstrcmpi(a.name.c_str(), b.name.c_str()) < 0;
    });

    const HWND list = Item(FileList);
    SendMessage(list, WM_SETREDRAW, FALSE, 0);
    ListView_DeleteAllItems(list);
    ListView_SetItemCount(list, static_cast<int>(entries_.size()));
    for (std::size_t i = 0; i < entries_.size(); ++i) {
        SHFILEINFO information{};
        SHGetFileInfo(entries_[i].name.c_str(), entries_[i].isFolder ? FILE_ATTRIBUTE_DIRECTORY : FILE_ATTRIBUTE_NORMAL,
                      &information, sizeof information, SHGFI_USEFILEATTRIBUTES | SHGFI_SYSICONINDEX | SHGFI_SMALLICON);
        const LVITEM item{.mask = LVIF_TEXT | LVIF_IMAGE | LVIF_PARAM,
                          .iItem = static_cast<int>(i),
                          .pszText = entries_[i].name.data(),
                          .iImage = information.iIcon,
                          .lParam = static_cast<LPARAM>(i)};
        ListView_InsertItem(list, &item);
    }
    ListView_SetColumnWidth(list, 0, LVSCW_AUTOSIZE);
    SendMessage(list, WM_SETREDRAW, TRUE, 0);
    InvalidateRect(list, nullptr, TRUE);
}

/// Folders are gone into, not chosen.
void FileDialog::ShowSelection() {
    const HWND list = Item(FileList);
    std::vector<std::string> names;
    for (int item = ListView_GetNextItem(list, -1, LVNI_SELECTED); item >= 0;
         item = ListView_GetNextItem(list, item, LVNI_SELECTED))
        if (!entries_[static_cast<std::size_t>(item)].isFolder)
            names.push_back(entries_[static_cast<std::size_t>(item)].name);
    if (names.empty()) return;
    std::string text = names[0];
    if (names.size() > 1) {
        text.clear();
        for (const std::string& name : names) text += (text.empty() ? "\"" : " \"") + name + '"';
    }
    SetDlgItemText(window_, NameField, text.c_str());
    TellPanel(CDN_SELCHANGE);
}

// ---- The choice

bool FileDialog::IsAcceptable(const std::string& path) const {
    const std::string name = path.substr(NameStart(path));
    if (saves_) {
        if (request_.Flags & OFN_PATHMUSTEXIST && !IsFolder(path.substr(0, NameStart(path)))) {
            MessageBox(window_, ("There is no folder '" + path.substr(0, NameStart(path)) + "'.").c_str(),
                       request_.lpstrTitle, MB_ICONEXCLAMATION);
            return false;
        }
        if (!(request_.Flags & OFN_OVERWRITEPROMPT) || !Exists(path)) return true;
        return MessageBox(window_, ("'" + name + "' already exists.\n\nWould you like to replace it?").c_str(),
                          request_.lpstrTitle, MB_YESNO | MB_ICONEXCLAMATION | MB_DEFBUTTON2) == IDYES;
    }
    if (!(request_.Flags & OFN_FILEMUSTEXIST) || Exists(path)) return true;
    MessageBox(window_, ("The file '" + name + "' wasn't found.").c_str(), request_.lpstrTitle, MB_ICONEXCLAMATION);
    return false;
}

void FileDialog::Accept() {
    std::vector<std::string> names = SplitNames(TextOf(NameField));
    if (names.empty()) {
        // Enter on a folder of the list goes into it.
        const int focused = ListView_GetNextItem(Item(FileList), -1, LVNI_FOCUSED | LVNI_SELECTED);
        if (focused >= 0 && entries_[static_cast<std::size_t>(focused)].isFolder)
            GoTo(folder_ + entries_[static_cast<std::size_t>(focused)].name);
        return;
    }
    if (names.size() == 1) {
        if (const std::string path = FullPath(names[0]); IsFolder(path)) {
            SetDlgItemText(window_, NameField, "");
            GoTo(path);
            return;
        }
        if (names[0].find_first_of("*?") != std::string::npos) {
            pattern_ = names[0];
            Fill();
            return;
        }
    }
    for (std::string& name : names) {
        name = FullPath(name);
        const bool isBare = name.find('.', NameStart(name)) == std::string::npos;
        if (saves_ && isBare && request_.lpstrDefExt) name += std::string(".") + request_.lpstrDefExt;
        if (!IsAcceptable(name)) return;
    }
    if (!TellPanel(CDN_FILEOK)) Finish(names);
}

/// One file comes as its path; several as their folder and their names.
void FileDialog::Finish(const std::vector<std::string>& paths) {
    std::string result = paths[0];
    request_.nFileOffset = static_cast<WORD>(NameStart(result));
    if (paths.size() > 1) {
        result.resize(request_.nFileOffset);
        if (result.size() > 3) result.pop_back();
        request_.nFileOffset = static_cast<WORD>(result.size() + 1);
        for (const std::string& path : paths) result += '\0' + path.substr(NameStart(path));
        result += '\0';
    }
    if (result.size() + 1 > request_.nMaxFile) {
        lastError = FNERR_BUFFERTOOSMALL;
        EndDialog(window_, FALSE);
        return;
    }
    std::memcpy(request_.lpstrFile, result.c_str(), result.size() + 1);
    request_.nFilterIndex = static_cast<DWORD>(type_ + 1);
    EndDialog(window_, TRUE);
}

// ---- Messages

void FileDialog::Begin() {
    ListView_SetImageList(Item(FileList), SystemImageList(), LVSIL_SMALL);
    types_ = ReadFilter(request_.lpstrFilter);
    type_ = request_.nFilterIndex >= 1 && request_.nFilterIndex <= types_.size() ? request_.nFilterIndex - 1 : 0;
    for (const FileType& type : types_)
        SendDlgItemMessage(window_, TypeList, CB_ADDSTRING, 0, reinterpret_cast<LPARAM>(type.name.c_str()));
    SendDlgItemMessage(window_, TypeList, CB_SETCURSEL, type_, 0);
    MakePanel();
    LayOut();

    char current[MAX_PATH]{};
    GetCurrentDirectory(sizeof current, current);
    const std::string name = request_.lpstrFile ? request_.lpstrFile : "";
    std::string folder = name.substr(0, NameStart(name));
    if (!IsFolder(folder) && request_.lpstrInitialDir) folder = request_.lpstrInitialDir;
    SetDlgItemText(window_, NameField, name.c_str() + NameStart(name));
    GoTo(IsFolder(folder) ? folder : current);
    TellPanel(CDN_INITDONE);
    SetFocus(Item(saves_ ? NameField : FileList));
}

void FileDialog::OnCommand(int id, UINT code) {
    if (id == IDCANCEL) EndDialog(window_, FALSE);
    if (id == IDOK) Accept();
    if (id == UpButton) {
        std::string parent = folder_;
        if (parent.size() <= 3) return;
        parent.pop_back();
        GoTo(parent.substr(0, NameStart(parent)));
    }
    if (id == TypeList && code == CBN_SELCHANGE) {
        type_ = static_cast<std::size_t>(SendDlgItemMessage(window_, TypeList, CB_GETCURSEL, 0, 0));
        pattern_.clear();
        Fill();
    }
}

LRESULT FileDialog::OnNotify(const NMHDR* header) {
    if (header->idFrom != static_cast<UINT_PTR>(FileList)) return 0;
    if (header->code == LVN_ITEMCHANGED) {
        const auto* const change = reinterpret_cast<const NMLISTVIEW*>(header);
        if ((change->uNewState ^ change->uOldState) & LVIS_SELECTED && change->uNewState & LVIS_SELECTED)
            ShowSelection();
    }
    if (header->code != NM_DBLCLK && header->code != NM_RETURN) return 0;
    const int item = ListView_GetNextItem(Item(FileList), -1, LVNI_FOCUSED | LVNI_SELECTED);
    if (item < 0) return 0;
    if (const Entry& entry = entries_[static_cast<std::size_t>(item)]; entry.isFolder)
        GoTo(folder_ + entry.name);
    else
        Accept();
    return 0;
}

INT_PTR FileDialog::Handle(UINT message, WPARAM wParam, LPARAM lParam) {
    switch (message) {
        case WM_INITDIALOG:
            Begin();
            return FALSE;
        case WM_SIZE:
            LayOut();
            return TRUE;
        case WM_GETMINMAXINFO:
            reinterpret_cast<MINMAXINFO*>(lParam)->ptMinTrackSize = {420, 300 + panelHeight_};
            return TRUE;
        case WM_COMMAND:
            OnCommand(LOWORD(wParam), HIWORD(wParam));
            return TRUE;
        case WM_NOTIFY:
            SetWindowLong(window_, DWL_MSGRESULT, OnNotify(reinterpret_cast<const NMHDR*>(lParam)));
            return TRUE;
        case CDM_GETSPEC:
        case CDM_GETFILEPATH:
        case CDM_GETFOLDERPATH:
            SetWindowLong(window_, DWL_MSGRESULT,
                          AnswerPanel(message, reinterpret_cast<LPSTR>(lParam), static_cast<int>(wParam)));
            return TRUE;
        default:
            return FALSE;
    }
}

INT_PTR FileDialog::Procedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    if (message == WM_INITDIALOG) {
        SetWindowLong(window, DWL_USER, lParam);
        reinterpret_cast<FileDialog*>(lParam)->window_ = window;
    }
    auto* const dialog = reinterpret_cast<FileDialog*>(GetWindowLong(window, DWL_USER));
    return dialog ? dialog->Handle(message, wParam, lParam) : FALSE;
}

BOOL FileDialog::Run() {
    return RunDialog(Describe(), nullptr, request_.hwndOwner, Procedure, reinterpret_cast<LPARAM>(this)) > 0;
}

BOOL Choose(OPENFILENAME* request, bool saves) {
    return OnWindowThread([&] {
        lastError = 0;
        return FileDialog(*request, saves).Run();
    });
}

}  // namespace

BOOL GetOpenFileName(OPENFILENAME* request) { return Choose(request, false); }
BOOL GetSaveFileName(OPENFILENAME* request) { return Choose(request, true); }
DWORD CommDlgExtendedError() { return lastError; }
