#include "platform/shell/folder_dialog.h"

#include <algorithm>

#include "platform/base/file.h"
#include "platform/controls/button.h"
#include "platform/controls/control.h"
#include "platform/controls/edit.h"
#include "platform/controls/list_view.h"
#include "platform/shell/folder_view.h"
#include "platform/window/core.h"
#include "platform/window/menu_items.h"
#include "platform/window/system_texts.h"

namespace {

constexpr int PurposeLabel = 100, PathField = 101;

constexpr int Margin = 12, Gap = 6;
constexpr int LineHeight = 16, FieldHeight = 21, ButtonWidth = 75, ButtonHeight = 23;
constexpr SIZE FirstSize{440, 380}, SmallestSize{340, 260};

class FolderDialog {
public:
    explicit FolderDialog(const FolderRequest& request) : request_(request) {}
    std::string Run();

private:
    static INT_PTR Procedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam);
    INT_PTR Handle(UINT message, WPARAM wParam, LPARAM lParam);
    DialogDescription Describe() const;

    void Begin();
    void LayOut() const;
    void ShowPath(const std::string& path) const;
    void OnCommand(int id, UINT code);
    void OnNotify(const NMHDR& header);
    std::string TypedText() const { return TextOf(Item(PathField)); }
    void Accept();

    HWND Item(int id) const { return GetDlgItem(window_, id); }

    const FolderRequest& request_;
    HWND window_ = nullptr;
    FolderView view_;
    std::string chosen_;
};

DialogDescription FolderDialog::Describe() const {
    DialogDescription dialog;
    dialog.style = WS_POPUP | WS_CAPTION | WS_SYSMENU | WS_CLIPCHILDREN | WS_THICKFRAME;
    dialog.title = TextOf(SystemText::ChooseFolder);
    dialog.isInPixels = true;
    dialog.place = {0, 0, FirstSize.cx, FirstSize.cy};
    const auto add = [&](const char* type, LPCSTR text, int id, DWORD style) {
        dialog.items.push_back({.style = style | WS_VISIBLE, .id = id, .className = type, .text = text});
    };
    add("Static", request_.title.c_str(), PurposeLabel, SS_LEFT | SS_NOPREFIX);
    FolderView::Describe(&dialog);
    add("Edit", "", PathField, ES_AUTOHSCROLL | WS_BORDER | WS_TABSTOP);
    add("Button", TextOf(SystemText::Ok), IDOK, BS_DEFPUSHBUTTON | WS_TABSTOP);
    add("Button", TextOf(SystemText::Cancel), IDCANCEL, BS_PUSHBUTTON | WS_TABSTOP);
    return dialog;
}

void FolderDialog::LayOut() const {
    RECT client;
    GetClientRect(window_, &client);
    const int right = client.right - Margin, width = std::max(right - Margin, 0);
    const int buttonTop = client.bottom - Margin - ButtonHeight, fieldTop = buttonTop - 2 * Gap - FieldHeight;
    const int viewTop = request_.title.empty() ? Margin : Margin + LineHeight + Gap;
    MoveWindow(Item(PurposeLabel), Margin, Margin, width, LineHeight, TRUE);
    view_.LayOut({Margin, viewTop, right, fieldTop - Gap});
    MoveWindow(Item(PathField), Margin, fieldTop, width, FieldHeight, TRUE);
    MoveWindow(Item(IDOK), right - 2 * ButtonWidth - Gap, buttonTop, ButtonWidth, ButtonHeight, TRUE);
    MoveWindow(Item(IDCANCEL), right - ButtonWidth, buttonTop, ButtonWidth, ButtonHeight, TRUE);
}

void FolderDialog::ShowPath(const std::string& path) const {
    SetWindowText(Item(PathField), WithoutBackslash(path).c_str());
}

void FolderDialog::Accept() {
    const std::string typed = TypedText(), path = view_.FullPath(typed);
    if (IsFolder(path) && IsInFolder(path, request_.root)) {
        chosen_ = WithoutBackslash(path);
        EndDialog(window_, IDOK);
    } else if (request_.refuse) {
        request_.refuse(window_, typed.c_str());
    } else {
        MessageBox(window_, TextOf(SystemText::NoSuchFolder, typed).c_str(), TextOf(SystemText::ChooseFolder),
                   MB_ICONEXCLAMATION);
    }
}

void FolderDialog::Begin() {
    view_.Begin(window_, request_.root, [this] { ShowPath(view_.Folder()); });
    LayOut();
    PlaceOverOwner(window_);
    char current[MAX_PATH]{};
    GetCurrentDirectory(sizeof current, current);
    view_.GoTo(IsFolder(request_.start) ? request_.start : current);
    SetFocus(Item(FolderView::List));
}

void FolderDialog::OnCommand(int id, UINT code) {
    if (id == IDCANCEL) EndDialog(window_, IDCANCEL);
    if (id == IDOK) Accept();
    if (id == PathField && code == EN_CHANGE) EnableWindow(Item(IDOK), !TypedText().empty());
    view_.OnCommand(id, code);
}

void FolderDialog::OnNotify(const NMHDR& header) {
    if (header.idFrom != static_cast<UINT_PTR>(FolderView::List)) return;
    if (header.code == LVN_ITEMCHANGED)
        if (const std::optional<std::string> folder = view_.SelectedFolder()) ShowPath(*folder);
    if (header.code == NM_DBLCLK || header.code == NM_RETURN) view_.Enter();
    if (header.code == LVN_KEYDOWN && reinterpret_cast<const NMLVKEYDOWN&>(header).wVKey == VK_BACK) view_.GoUp();
}

INT_PTR FolderDialog::Handle(UINT message, WPARAM wParam, LPARAM lParam) {
    switch (message) {
        case WM_INITDIALOG:
            Begin();
            return FALSE;
        case WM_SIZE:
            LayOut();
            return TRUE;
        case WM_GETMINMAXINFO:
            reinterpret_cast<MINMAXINFO*>(lParam)->ptMinTrackSize = {SmallestSize.cx, SmallestSize.cy};
            return TRUE;
        case WM_COMMAND:
            OnCommand(LOWORD(wParam), HIWORD(wParam));
            return TRUE;
        case WM_NOTIFY:
            OnNotify(*reinterpret_cast<const NMHDR*>(lParam));
            return TRUE;
        default:
            return FALSE;
    }
}

INT_PTR FolderDialog::Procedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    if (message == WM_INITDIALOG) {
        SetWindowLong(window, DWL_USER, lParam);
        reinterpret_cast<FolderDialog*>(lParam)->window_ = window;
    }
    auto* const dialog = reinterpret_cast<FolderDialog*>(GetWindowLong(window, DWL_USER));
    return dialog ? dialog->Handle(message, wParam, lParam) : FALSE;
}

std::string FolderDialog::Run() {
    RunDialog(Describe(), nullptr, request_.owner, Procedure, reinterpret_cast<LPARAM>(this));
    return chosen_;
}

}  // namespace

std::string ChooseFolder(const FolderRequest& request) {
    return OnWindowThread([&] { return FolderDialog(request).Run(); });
}
