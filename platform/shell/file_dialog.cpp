#include "platform/shell/file_dialog.h"

#include <algorithm>
#include <cstring>
#include <string_view>

#include "platform/base/file.h"
#include "platform/base/text.h"
#include "platform/controls/button.h"
#include "platform/controls/combo_box.h"
#include "platform/controls/control.h"
#include "platform/controls/edit.h"
#include "platform/controls/list_view.h"
#include "platform/shell/browse_dialog.h"
#include "platform/window/core.h"
#include "platform/window/menu_items.h"
#include "platform/window/system_texts.h"

namespace {

constexpr int TypeLabel = 1089, NameLabel = 1090, TypeList = 1136, NameField = FILEDIALOG_NAMEFIELD;
constexpr SIZE FirstSize{561, 400}, Smallest{420, 230};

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

bool Exists(const std::string& path) { return GetFileAttributes(path.c_str()) != INVALID_FILE_ATTRIBUTES; }

/// Several names stand in double quotes, with their own ones doubled; anything else is one name as it stands.
std::vector<std::string> SplitNames(const std::string& text) {
    std::vector<std::string> names;
    for (std::size_t at = 0; at < text.size(); at = std::min(text.find_first_not_of(' ', at), text.size())) {
        if (text[at] != '"') return {text};
        std::string& name = names.emplace_back();
        for (std::size_t close = 0;; name += '"') {
            close = text.find('"', ++at);
            if (close == std::string::npos) return {text};
            name.append(text, at, close - at);
            at = close + 1;
            if (at == text.size() || text[at] != '"') break;
        }
    }
    std::erase(names, "");
    return names;
}

std::string JoinNames(const std::vector<std::string>& names) {
    if (names.size() == 1 && !names[0].starts_with('"')) return names[0];
    std::string text;
    for (const std::string& name : names) {
        text += text.empty() ? "\"" : " \"";
        for (const char character : name) text.append(character == '"' ? 2 : 1, character);
        text += '"';
    }
    return text;
}

/// Names or paths, each as people read it, or from what they typed.
std::vector<std::string> Translated(std::vector<std::string> names, const auto& translate) {
    for (std::string& name : names) name = translate(name);
    return names;
}

bool IsSelectAll(WPARAM key) { return key == 'A' && GetKeyState(VK_CONTROL) < 0 && GetKeyState(VK_MENU) >= 0; }

void SelectAllFiles(HWND dialog) {
    ListView_SetItemState(GetDlgItem(dialog, FolderView::List), -1, LVIS_SELECTED, LVIS_SELECTED);
}

WNDPROC nameFieldProcedure = nullptr;  ///< that of all text fields

/// The keyboard is here when the dialog opens. As long as there is no text, Ctrl+A means the files.
LRESULT NameFieldProcedure(HWND field, UINT message, WPARAM wParam, LPARAM lParam) {
    if (message == WM_KEYDOWN && IsSelectAll(wParam) && GetWindowTextLength(field) == 0)
        SelectAllFiles(GetParent(field));
    return CallWindowProc(nameFieldProcedure, field, message, wParam, lParam);
}

class FileDialog final : BrowseDialog {
public:
    FileDialog(OPENFILENAME& request, bool saves) : request_(request), saves_(saves) {}
    BOOL Run();

private:
    std::string Title() const;
    DialogDescription Describe() const;

    SIZE SmallestSize() const override { return {Smallest.cx, Smallest.cy + HelpHeight() + panelHeight_}; }
    bool OffersHelp() const { return (request_.Flags & OFN_SHOWHELP) != 0; }
    int HelpHeight() const { return OffersHelp() ? Gap + ButtonHeight : 0; }
    void Begin() override;
    void LayOut() const override;
    void Accept() override;
    void ShowSelection() override;
    void OpenSelection() override { Accept(); }
    void OnCommand(int id, UINT code) override;
    void OnListKey(WORD key) override;
    INT_PTR Handle(UINT message, WPARAM wParam, LPARAM lParam) override;

    void MakePanel();
    LRESULT AnswerPanel(UINT message, LPSTR out, int size) const;
    bool TellPanel(UINT code) const;

    void Finish(const std::vector<std::string>& paths);
    std::string Complete(const std::string& path) const;
    bool IsAcceptable(const std::string& path) const;
    bool Refuse(SystemText text, const std::string& name) const;

    std::string NameText() const { return TextOf(Item(NameField)); }
    bool AllowsSeveral() const { return !saves_ && request_.Flags & OFN_ALLOWMULTISELECT; }

    OPENFILENAME& request_;
    const bool saves_;
    HWND panel_ = nullptr;
    int panelHeight_ = 0;
    std::vector<FileType> types_;
    std::size_t type_ = 0;
    bool isFolderMeant_ = false;  ///< by who saves: it was selected after the name was typed
};

// ---- Looks

std::string FileDialog::Title() const {
    if (request_.lpstrTitle) return request_.lpstrTitle;
    return WithoutMnemonic(TextOf(saves_ ? SystemText::SaveAs : SystemText::Open));
}

DialogDescription FileDialog::Describe() const {
    DialogDescription dialog;
    dialog.style = WS_POPUP | WS_CAPTION | WS_SYSMENU | WS_CLIPCHILDREN |
                   (request_.Flags & OFN_ENABLESIZING ? WS_THICKFRAME : DS_MODALFRAME);
    dialog.title = Title();
    dialog.isInPixels = true;
    dialog.place = {0, 0, FirstSize.cx, FirstSize.cy};
    FolderView::Describe(&dialog);
    AddControl(&dialog, "Static", TextOf(SystemText::FileName), NameLabel, SS_LEFT);
    AddControl(&dialog, "Edit", "", NameField, ES_AUTOHSCROLL | WS_BORDER | WS_TABSTOP);
    AddControl(&dialog, "Static", TextOf(saves_ ? SystemText::SaveAsType : SystemText::FileTypes), TypeLabel, SS_LEFT);
    AddControl(&dialog, "ComboBox", "", TypeList, CBS_DROPDOWNLIST | WS_VSCROLL | WS_TABSTOP);
    AddControl(&dialog, "Button", TextOf(saves_ ? SystemText::Save : SystemText::Open), IDOK,
               BS_DEFPUSHBUTTON | WS_TABSTOP);
    AddControl(&dialog, "Button", TextOf(SystemText::Cancel), IDCANCEL, BS_PUSHBUTTON | WS_TABSTOP);
    if (OffersHelp()) AddControl(&dialog, "Button", TextOf(SystemText::Help), IDHELP, BS_PUSHBUTTON | WS_TABSTOP);
    return dialog;
}

void FileDialog::LayOut() const {
    constexpr int OpenListHeight = 200;
    RECT client;
    GetClientRect(window_, &client);
    const int right = client.right - Margin, fieldLeft = Margin + LabelWidth;
    const int buttonLeft = right - ButtonWidth, fieldWidth = std::max(buttonLeft - Gap - fieldLeft, 0);
    const int lowest = client.bottom - panelHeight_ - Margin - ButtonHeight, typeTop = lowest - HelpHeight();
    const int nameTop = typeTop - Gap - ButtonHeight;
    view_.LayOut({Margin, Margin, right, nameTop - Gap - 2});
    MoveWindow(Item(NameLabel), Margin, nameTop + 4, LabelWidth, 16, TRUE);
    MoveWindow(Item(NameField), fieldLeft, nameTop + 1, fieldWidth, FieldHeight, TRUE);
    MoveWindow(Item(IDOK), buttonLeft, nameTop, ButtonWidth, ButtonHeight, TRUE);
    MoveWindow(Item(TypeLabel), Margin, typeTop + 4, LabelWidth, 16, TRUE);
    MoveWindow(Item(TypeList), fieldLeft, typeTop + 1, fieldWidth, FieldHeight + OpenListHeight, TRUE);
    MoveWindow(Item(IDCANCEL), buttonLeft, typeTop, ButtonWidth, ButtonHeight, TRUE);
    if (OffersHelp()) MoveWindow(Item(IDHELP), buttonLeft, lowest, ButtonWidth, ButtonHeight, TRUE);
    if (panel_) MoveWindow(panel_, 0, client.bottom - panelHeight_, client.right, panelHeight_, TRUE);
}

// ---- The side panel

/// Without a template the panel is empty: its procedure still hears what happens.
void FileDialog::MakePanel() {
    const auto parameter = reinterpret_cast<LPARAM>(&request_);
    if (request_.Flags & OFN_ENABLETEMPLATE) {
        panel_ = CreateDialogParam(request_.hInstance, request_.lpTemplateName, window_, request_.lpfnHook, parameter);
    } else if (request_.Flags & OFN_ENABLEHOOK) {
        DialogDescription empty;
        empty.style = WS_CHILD | DS_CONTROL;
        empty.isInPixels = true;
        if (const Window* const made = MakeDialog(empty, nullptr, window_, request_.lpfnHook, parameter))
            panel_ = made->handle;
    }
    if (!panel_) return;
    RECT place, frame;
    GetWindowRect(panel_, &place);
    GetWindowRect(window_, &frame);
    panelHeight_ = place.bottom - place.top;
    SetWindowPos(window_, nullptr, 0, 0, frame.right - frame.left, frame.bottom - frame.top + panelHeight_,
                 SWP_NOMOVE | SWP_NOZORDER | SWP_NOACTIVATE);
    ShowWindow(panel_, SW_SHOWNA);
}

/// True when the panel wants the dialog to stay.
bool FileDialog::TellPanel(UINT code) const {
    if (!panel_) return false;
    OFNOTIFY notice{{window_, 0, code}, &request_, nullptr};
    return SendMessage(panel_, WM_NOTIFY, 0, &notice) != 0;
}

LRESULT FileDialog::AnswerPanel(UINT message, LPSTR out, int size) const {
    std::string text = message == CDM_GETSPEC ? "" : view_.Folder();
    const auto read = [&](const std::string& name) { return TypedPath(name, view_.Folder()); };
    if (message != CDM_GETFOLDERPATH) text += JoinNames(Translated(SplitNames(NameText()), read));
    if (message == CDM_GETFOLDERPATH && text.size() > 3) text.pop_back();
    const int needed = static_cast<int>(text.size()) + 1;
    if (!out || needed > size) return -needed;
    std::memcpy(out, text.c_str(), static_cast<std::size_t>(needed));
    return needed;
}

// ---- The choice

/// A folder is gone into, not chosen: then no older name stands there that the button would open.
void FileDialog::ShowSelection() {
    const std::vector<std::string> names = view_.SelectedFiles();
    isFolderMeant_ = saves_ && view_.SelectedFolder();
    if (names.empty() && (saves_ || !view_.SelectedFolder())) return;
    SetWindowText(Item(NameField), JoinNames(Translated(names, ReadablePath)).c_str());
    TellPanel(CDN_SELCHANGE);
}

bool FileDialog::Refuse(SystemText text, const std::string& name) const {
    MessageBox(window_, TextOf(text, name).c_str(), Title().c_str(), MB_ICONEXCLAMATION);
    return false;
}

bool FileDialog::IsAcceptable(const std::string& path) const {
    const std::string folder = path.substr(0, NameStart(path)), name = path.substr(NameStart(path));
    if (path.size() >= request_.nMaxFile) return Refuse(SystemText::PathTooLong, path);
    if ((saves_ || request_.Flags & OFN_PATHMUSTEXIST) && !IsFolder(folder))
        return Refuse(SystemText::NoSuchFolder, WithoutBackslash(folder));
    if (!saves_ && request_.Flags & OFN_FILEMUSTEXIST && !Exists(path)) return Refuse(SystemText::NoSuchFile, name);
    if (!(request_.Flags & OFN_OVERWRITEPROMPT) || !Exists(path)) return true;
    return MessageBox(window_, TextOf(SystemText::ReplaceFile, name).c_str(), Title().c_str(),
                      MB_YESNO | MB_ICONEXCLAMATION | MB_DEFBUTTON2) == IDYES;
}

/// Names have the usual extension, since the list shows only those: in "Choir 24.12" the dot begins none. An older file
/// opens by whatever name it has.
std::string FileDialog::Complete(const std::string& path) const {
    if (!request_.lpstrDefExt) return path;
    const std::string extension = std::string(".") + request_.lpstrDefExt;
    const bool hasIt = EqualNoCase(path.substr(path.size() - std::min(path.size(), extension.size())), extension);
    if (hasIt || (!saves_ && (Exists(path) || !Exists(path + extension)))) return path;
    return path + extension;
}

void FileDialog::Accept() {
    if (isFolderMeant_ && view_.Enter()) return;  // the file would come to lie beside it
    std::vector<std::string> names = SplitNames(NameText());
    if (names.empty()) {
        view_.Enter();
        return;
    }
    if (!AllowsSeveral()) names.resize(1);
    std::vector<std::string> paths = Translated(names, [&](const std::string& name) { return view_.FullPath(name); });
    if (!DiskAnswers(paths[0])) {
        Refuse(SystemText::NoSuchFile, names[0]);
        return;
    }
    if (names.size() == 1 && IsFolder(paths[0])) {
        SetWindowText(Item(NameField), "");
        view_.GoTo(paths[0]);
        return;
    }
    const bool mayBePattern = !saves_ && names.size() == 1 && names[0].find('/') == std::string::npos &&
                              names[0].find_first_of("*?") != std::string::npos;
    if (mayBePattern && !Exists(paths[0])) {
        view_.SetPatterns(names);
        return;
    }
    for (std::string& path : paths) {
        path = Complete(path);
        if (!IsAcceptable(path)) return;
    }
    if (!TellPanel(CDN_FILEOK)) Finish(paths);
}

/// One file comes as its path; several as their folder and their names.
void FileDialog::Finish(const std::vector<std::string>& paths) {
    std::string result = paths[0];
    std::size_t offset = NameStart(result);
    if (paths.size() > 1) {
        const std::string folder = result.substr(0, offset);
        result = folder.size() > 3 ? folder.substr(0, offset - 1) : folder;
        offset = result.size() + 1;
        for (const std::string& path : paths) {
            if (path.substr(0, NameStart(path)) != folder) {
                Refuse(SystemText::NoSuchFile, path);  // their names alone wouldn't lead to them
                return;
            }
            result += '\0' + path.substr(NameStart(path));
        }
        result += '\0';
    }
    const bool fits = result.size() < request_.nMaxFile;
    if (fits) {
        std::memcpy(request_.lpstrFile, result.c_str(), result.size() + 1);
        request_.nFileOffset = static_cast<WORD>(offset);
        request_.nFilterIndex = static_cast<DWORD>(type_ + 1);
    } else {
        lastError = FNERR_BUFFERTOOSMALL;
    }
    EndDialog(window_, fits);
}

// ---- Messages

void FileDialog::Begin() {
    view_.Begin(window_, "", [this] { TellPanel(CDN_FOLDERCHANGE); });
    types_ = ReadFilter(request_.lpstrFilter);
    type_ = request_.nFilterIndex >= 1 && request_.nFilterIndex <= types_.size() ? request_.nFilterIndex - 1 : 0;
    if (types_.empty()) types_.push_back({"*.*", {"*.*"}});
    for (const FileType& type : types_) SendMessage(Item(TypeList), CB_ADDSTRING, 0, type.name.c_str());
    SendMessage(Item(TypeList), CB_SETCURSEL, type_, 0);
    view_.SetPatterns(types_[type_].patterns);
    MakePanel();
    LayOut();
    PlaceOverOwner(window_);
    TellPanel(CDN_INITDONE);

    const std::string name = request_.lpstrFile ? request_.lpstrFile : "";
    SetWindowText(Item(NameField), JoinNames({ReadablePath(name.substr(NameStart(name)))}).c_str());
    const std::string start = name.substr(0, NameStart(name));
    const bool isThere = DiskAnswers(start) && IsFolder(start);
    GoToFirst(isThere || !request_.lpstrInitialDir ? start : request_.lpstrInitialDir);
    SetFocus(Item(NameField));
    SendMessage(Item(NameField), EM_SETSEL, 0, INT32_MAX);
    if (AllowsSeveral())
        nameFieldProcedure = reinterpret_cast<WNDPROC>(
            SetWindowLong(Item(NameField), GWL_WNDPROC, reinterpret_cast<LONG_PTR>(NameFieldProcedure)));
}

void FileDialog::OnListKey(WORD key) {
    if (AllowsSeveral() && IsSelectAll(key)) SelectAllFiles(window_);
}

void FileDialog::OnCommand(int id, UINT code) {
    if (id == IDHELP) TellPanel(CDN_HELP);
    if (id == NameField && code == EN_SETFOCUS) isFolderMeant_ = false;
    if (id != TypeList || code != CBN_SELCHANGE) return;
    type_ = static_cast<std::size_t>(SendMessage(Item(TypeList), CB_GETCURSEL, 0, 0));
    view_.SetPatterns(types_[type_].patterns);
}

INT_PTR FileDialog::Handle(UINT message, WPARAM wParam, LPARAM lParam) {
    switch (message) {
        case CDM_GETSPEC:
        case CDM_GETFILEPATH:
        case CDM_GETFOLDERPATH:
            SetWindowLong(window_, DWL_MSGRESULT,
                          AnswerPanel(message, reinterpret_cast<LPSTR>(lParam), static_cast<int>(wParam)));
            return TRUE;
        default:
            return BrowseDialog::Handle(message, wParam, lParam);
    }
}

BOOL FileDialog::Run() { return BrowseDialog::Run(Describe(), request_.hwndOwner) > 0; }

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
