#include "platform/shell/folder_view.h"

#include <algorithm>
#include <utility>

#include "platform/base/file.h"
#include "platform/base/text.h"
#include "platform/controls/button.h"
#include "platform/controls/combo_box.h"
#include "platform/controls/list_view.h"
#include "platform/shell/file_info.h"
#include "platform/window/system_texts.h"

namespace {

constexpr int PlacesLabel = 1091, Places = 1137, UpButton = 1040;
constexpr int OpenListHeight = 260;
constexpr UINT_PTR LookTimer = 1;
constexpr UINT LookInterval = 1000;

/// Whoever clicks again while a slow disk is read means what showed then, not what has come to lie there.
void DropClicks(HWND list) {
    MSG click;
    while (IsWindowVisible(list) && PeekMessage(&click, list, WM_LBUTTONDOWN, WM_RBUTTONDBLCLK, PM_REMOVE)) continue;
}

}  // namespace

bool IsInFolder(const std::string& path, const std::string& folder) {
    return WithBackslash(path).starts_with(WithBackslash(folder));
}

std::string WithBackslash(std::string folder) {
    if (!folder.empty() && folder.back() != '\\') folder += '\\';
    return folder;
}

std::string WithoutBackslash(std::string folder) {
    constexpr std::size_t RootLength = 3;
    if (folder.size() > RootLength && folder.back() == '\\') folder.pop_back();
    return folder;
}

std::size_t NameStart(const std::string& path) { return path.find_last_of('\\') + 1; }

// ---- Controls

void AddControl(DialogDescription* dialog, LPCSTR className, LPCSTR text, int id, DWORD style) {
    dialog->items.push_back({.style = style | WS_VISIBLE, .id = id, .className = className, .text = text});
}

void FolderView::Describe(DialogDescription* dialog) {
    AddControl(dialog, "Static", TextOf(SystemText::Folder), PlacesLabel, SS_LEFT);
    AddControl(dialog, "ComboBox", "", Places, CBS_DROPDOWNLIST | WS_VSCROLL | WS_TABSTOP);
    AddControl(dialog, "Button", TextOf(SystemText::FolderUp), UpButton, BS_PUSHBUTTON | WS_TABSTOP);
    AddControl(dialog, WC_LISTVIEW, "", List,
               LVS_LIST | LVS_SHAREIMAGELISTS | LVS_SHOWSELALWAYS | WS_BORDER | WS_TABSTOP);
}

void FolderView::Begin(HWND dialog, std::string root, std::function<void()> onChange) {
    dialog_ = dialog;
    root_ = WithBackslash(std::move(root));
    onChange_ = std::move(onChange);
    ListView_SetImageList(Item(List), SystemImageList(), LVSIL_SMALL);
    SetTimer(dialog, LookTimer, LookInterval, nullptr);
}

void FolderView::LayOut(const RECT& area) const {
    const int fieldLeft = area.left + LabelWidth, buttonLeft = area.right - ButtonWidth;
    const int listTop = area.top + ButtonHeight + Gap;
    MoveWindow(Item(PlacesLabel), area.left, area.top + 4, LabelWidth, 16, TRUE);
    MoveWindow(Item(Places), fieldLeft, area.top + 1, std::max(buttonLeft - Gap - fieldLeft, 0),
               FieldHeight + OpenListHeight, TRUE);
    MoveWindow(Item(UpButton), buttonLeft, area.top, ButtonWidth, ButtonHeight, TRUE);
    MoveWindow(Item(List), area.left, listTop, area.right - area.left, std::max<int>(area.bottom - listTop, 0), TRUE);
}

void FolderView::OnCommand(int id, UINT code) {
    if (id == UpButton) GoUp();
    if (id != Places || code != CBN_SELCHANGE) return;
    const LRESULT chosen = SendMessage(Item(Places), CB_GETCURSEL, 0, 0);
    if (chosen >= 0 && chosen < static_cast<LRESULT>(places_.size()))
        GoTo(std::string(places_[static_cast<std::size_t>(chosen)]));
}

// ---- Folders

void FolderView::Read() {
    look_.reset();
    const FolderReading reading = FolderReading::Finish(folder_, patterns_);
    changed_ = reading.Changed();
    entries_ = reading.Items();
}

void FolderView::Look() {
    if (look_ && !look_->IsOver()) return;
    if (look_ && look_->IsNews()) {
        changed_ = look_->Changed();
        const std::vector<FolderItem> before = std::exchange(entries_, look_->Items());
        if (entries_ != before) ShowChanges(before);
    }
    const bool isOpen = SendMessage(Item(Places), CB_GETDROPPEDSTATE, 0, 0) != 0;
    if (look_ && look_->UserPlaces() != userPlaces_ && !isOpen) ShowPlaces();
    look_ = FolderReading::Start(folder_, patterns_, changed_);
}

void FolderView::Insert(int item) const {
    const FolderItem& entry = entries_[static_cast<std::size_t>(item)];
    SHFILEINFO information{};
    SHGetFileInfo(entry.name.c_str(), entry.isFolder ? FILE_ATTRIBUTE_DIRECTORY : FILE_ATTRIBUTE_NORMAL, &information,
                  sizeof information, SHGFI_USEFILEATTRIBUTES | SHGFI_SYSICONINDEX | SHGFI_SMALLICON);
    const LVITEM record{.mask = LVIF_TEXT | LVIF_IMAGE,
                        .iItem = item,
                        .pszText = const_cast<LPSTR>(entry.shown.c_str()),
                        .iImage = information.iIcon};
    ListView_InsertItem(Item(List), &record);
}

void FolderView::Show() const {
    const HWND list = Item(List);
    SendMessage(list, WM_SETREDRAW, FALSE, 0);
    ListView_DeleteAllItems(list);
    ListView_SetItemCount(list, static_cast<int>(entries_.size()));
    for (std::size_t i = 0; i < entries_.size(); ++i) Insert(static_cast<int>(i));
    ListView_SetColumnWidth(list, 0, LVSCW_AUTOSIZE);
    SendMessage(list, WM_SETREDRAW, TRUE, 0);
    InvalidateRect(list, nullptr, TRUE);
}

/// What stays keeps its selection.
void FolderView::ShowChanges(const std::vector<FolderItem>& before) const {
    const HWND list = Item(List);
    SendMessage(list, WM_SETREDRAW, FALSE, 0);
    auto old = before.begin();
    int item = 0;
    for (const FolderItem& entry : entries_) {
        for (; old != before.end() && old->IsBefore(entry); ++old) ListView_DeleteItem(list, item);
        if (old != before.end() && *old == entry)
            ++old;
        else
            Insert(item);
        ++item;
    }
    for (; old != before.end(); ++old) ListView_DeleteItem(list, item);
    ListView_SetColumnWidth(list, 0, LVSCW_AUTOSIZE);
    SendMessage(list, WM_SETREDRAW, TRUE, 0);
    InvalidateRect(list, nullptr, TRUE);
}

void FolderView::ShowPlaces() {
    places_.clear();
    const auto add = [&](const std::string& folder) {
        if (IsInFolder(folder, root_) && std::ranges::find(places_, folder) == places_.end()) places_.push_back(folder);
    };
    for (std::string folder = folder_; !folder.empty();
         folder = folder.substr(0, NameStart(WithoutBackslash(folder)))) {
        add(WithoutBackslash(folder));
        if (folder.size() <= 3) break;
    }
    userPlaces_ = UserPlaces();
    for (const std::string& place : userPlaces_) add(place);

    const HWND list = Item(Places);
    SendMessage(list, CB_RESETCONTENT, 0, 0);
    for (const std::string& place : places_) SendMessage(list, CB_ADDSTRING, 0, ReadablePath(place).c_str());
    SendMessage(list, CB_SETCURSEL, 0, 0);
    const bool canGoUp = folder_.size() > 3 && folder_ != root_;
    if (!canGoUp && GetFocus() == Item(UpButton)) SetFocus(Item(List));  // before the button loses the keyboard
    EnableWindow(Item(UpButton), canGoUp);
}

void FolderView::SetPatterns(std::vector<std::string> patterns) {
    for (std::string& pattern : patterns) pattern = FoldCase(pattern);
    patterns_ = std::move(patterns);
    if (folder_.empty()) return;
    Read();
    Show();
}

void FolderView::GoTo(const std::string& folder) {
    folder_ = WithBackslash(IsInFolder(folder, root_) ? folder : root_);
    Read();
    Show();
    DropClicks(Item(List));
    ShowPlaces();
    onChange_();
}

void FolderView::GoUp() {
    if (folder_.size() <= 3 || folder_ == root_) return;
    const std::string here = WithoutBackslash(folder_);
    GoTo(here.substr(0, NameStart(here)));
}

bool FolderView::Enter() {
    const std::optional<std::string> folder = SelectedFolder();
    if (folder) GoTo(*folder);
    return folder.has_value();
}

std::string FolderView::FullPath(const std::string& typed) const {
    const std::string name = TypedPath(typed, folder_);
    const bool isAbsolute = name.starts_with("\\\\") || (name.size() > 1 && name[1] == ':');
    const std::string path = isAbsolute ? name : folder_ + name;
    const std::string full = ::FullPath(path);
    return full.empty() ? path : full;
}

// ---- The selection

std::vector<std::string> FolderView::SelectedFiles() const {
    std::vector<std::string> names;
    const HWND list = Item(List);
    for (int item = ListView_GetNextItem(list, -1, LVNI_SELECTED); item >= 0;
         item = ListView_GetNextItem(list, item, LVNI_SELECTED))
        if (const FolderItem& entry = entries_[static_cast<std::size_t>(item)]; !entry.isFolder)
            names.push_back(entry.name);
    return names;
}

void FolderView::KeepOneFolder() const {
    const HWND list = Item(List);
    const int kept = SelectedFiles().empty() ? ListView_GetNextItem(list, -1, LVNI_FOCUSED) : -1;
    for (int item = 0; item < static_cast<int>(entries_.size()); ++item)
        if (entries_[static_cast<std::size_t>(item)].isFolder && item != kept)
            ListView_SetItemState(list, item, 0, LVIS_SELECTED);
}

std::optional<std::string> FolderView::SelectedFolder() const {
    if (ListView_GetSelectedCount(Item(List)) > 1) return std::nullopt;
    const int item = ListView_GetNextItem(Item(List), -1, LVNI_FOCUSED | LVNI_SELECTED);
    if (item < 0 || !entries_[static_cast<std::size_t>(item)].isFolder) return std::nullopt;
    return folder_ + entries_[static_cast<std::size_t>(item)].name;
}
