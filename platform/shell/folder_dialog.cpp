#include "platform/shell/folder_dialog.h"

#include <algorithm>

#include "platform/base/file.h"
#include "platform/controls/button.h"
#include "platform/controls/control.h"
#include "platform/controls/edit.h"
#include "platform/shell/browse_dialog.h"
#include "platform/window/core.h"
#include "platform/window/menu_items.h"
#include "platform/window/system_texts.h"

namespace {

constexpr int PurposeLabel = 100, PathField = 101;
constexpr SIZE FirstSize{440, 380};

class FolderDialog final : BrowseDialog {
public:
    explicit FolderDialog(const FolderRequest& request) : request_(request) {}
    std::string Run();

private:
    DialogDescription Describe() const;

    SIZE SmallestSize() const override { return {340, 260}; }
    void Begin() override;
    void LayOut() const override;
    void Accept() override;
    void ShowSelection() override;
    void OnCommand(int id, UINT code) override;

    void ShowPath(const std::string& path) const;
    std::string TypedText() const { return TextOf(Item(PathField)); }

    const FolderRequest& request_;
    std::string chosen_;
};

DialogDescription FolderDialog::Describe() const {
    DialogDescription dialog;
    dialog.style = WS_POPUP | WS_CAPTION | WS_SYSMENU | WS_CLIPCHILDREN | WS_THICKFRAME;
    dialog.title = TextOf(SystemText::ChooseFolder);
    dialog.isInPixels = true;
    dialog.place = {0, 0, FirstSize.cx, FirstSize.cy};
    AddControl(&dialog, "Static", request_.title.c_str(), PurposeLabel, SS_LEFT | SS_NOPREFIX);
    FolderView::Describe(&dialog);
    AddControl(&dialog, "Edit", "", PathField, ES_AUTOHSCROLL | WS_BORDER | WS_TABSTOP);
    AddControl(&dialog, "Button", TextOf(SystemText::Ok), IDOK, BS_DEFPUSHBUTTON | WS_TABSTOP);
    AddControl(&dialog, "Button", TextOf(SystemText::Cancel), IDCANCEL, BS_PUSHBUTTON | WS_TABSTOP);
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
    SetWindowText(Item(PathField), ReadablePath(WithoutBackslash(path)).c_str());
}

void FolderDialog::Accept() {
    const std::string path = WithoutBackslash(view_.FullPath(TypedText()));
    const auto tell = [&](SystemText text) {
        MessageBox(window_, TextOf(text, path).c_str(), TextOf(SystemText::ChooseFolder), MB_ICONEXCLAMATION);
    };
    if (path.size() >= request_.room || IsPathTooLong(path + '\\')) {
        tell(SystemText::PathTooLong);
        return;
    }
    if (!DiskAnswers(path)) {
        tell(SystemText::NoSuchFolder);
        return;
    }
    const bool canBeMade = GetFileAttributes(path.c_str()) == INVALID_FILE_ATTRIBUTES &&
                           IsFolder(path.substr(0, NameStart(path))) && IsInFolder(path, request_.root);
    if (canBeMade) {
        if (MessageBox(window_, TextOf(SystemText::MakeFolder, path).c_str(), TextOf(SystemText::ChooseFolder),
                       MB_YESNO | MB_ICONQUESTION) != IDYES)
            return;
        CreateDirectory(path.c_str(), nullptr);
    }
    if (IsFolder(path) && IsInFolder(path, request_.root)) {
        chosen_ = path;
        EndDialog(window_, IDOK);
    } else if (request_.refuse) {
        request_.refuse(window_, path.c_str());
    } else {
        tell(SystemText::NoSuchFolder);
    }
}

void FolderDialog::Begin() {
    view_.Begin(window_, request_.root, [this] { ShowPath(view_.Folder()); });
    LayOut();
    PlaceOverOwner(window_);
    GoToFirst(request_.start);
    SetFocus(Item(FolderView::List));
}

void FolderDialog::OnCommand(int id, UINT code) {
    if (id == PathField && code == EN_CHANGE) EnableWindow(Item(IDOK), !TypedText().empty());
}

void FolderDialog::ShowSelection() {
    if (const std::optional<std::string> folder = view_.SelectedFolder()) ShowPath(*folder);
}

std::string FolderDialog::Run() {
    BrowseDialog::Run(Describe(), request_.owner);
    return chosen_;
}

}  // namespace

std::string ChooseFolder(const FolderRequest& request) {
    return OnWindowThread([&] { return FolderDialog(request).Run(); });
}
