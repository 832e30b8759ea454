#include "platform/shell/folder_view.h"

#include <algorithm>
#include <atomic>
#include <memory>
#include <mutex>

#include "platform/base/file.h"
#include "platform/base/folder_list.h"
#include "platform/base/slow_work.h"
#include "platform/base/sync.h"
#include "platform/base/text.h"
#include "platform/controls/button.h"
#include "platform/controls/combo_box.h"
#include "platform/controls/list_view.h"
#include "platform/shell/file_info.h"
#include "platform/window/system_texts.h"

namespace {

constexpr int PlacesLabel = 1091, Places = 1137, UpButton = 1040;
constexpr int OpenListHeight = 260;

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

bool DiskAnswers(const std::string& path) {
    const auto ask = [path] { return GetFileAttributes(path.c_str()) != INVALID_FILE_ATTRIBUTES; };
    return AskSlowDisk(LongestDiskAnswer, ask).has_value();
}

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

/// However slow a disk is, all its files show; only one that falls silent is given up. Links come last: where one leads
/// to such a disk, all else is there.
void FolderView::Read() {
    struct Found {
        Lock lock;
        std::vector<Entry> entries;
        std::atomic<std::size_t> asked = 0;
    };
    const auto found = std::make_shared<Found>();
    const HANDLE reading = StartSlowWork([found, folder = folder_, patterns = patterns_] {
        const std::string native = ToNativePath(folder);
        std::vector<FolderEntry> all = ListFolder(native).value_or(std::vector<FolderEntry>());
        std::ranges::stable_partition(all, [](const FolderEntry& entry) { return entry.type != DT_LNK; });
        for (const FolderEntry& entry : all) {
            if (entry.name.starts_with('.') || entry.held.size() >= MAX_PATH) continue;
            const bool isFolder = IsFolderEntry(native + '/' + entry.name, entry.type);
            ++found->asked;
            const std::string shown = ReadablePath(entry.held);
            const auto fits = [&](const std::string& pattern) { return FitsPattern(shown, pattern); };
            if (!isFolder && std::ranges::none_of(patterns, fits)) continue;
            std::lock_guard guard(found->lock);
            found->entries.push_back({entry.held, shown, isFolder});
        }
    });
    std::size_t before = 0;
    while (WaitForSingleObject(reading, LongestDiskAnswer) == WAIT_TIMEOUT && found->asked != before)
        before = found->asked;
    std::lock_guard guard(found->lock);
    entries_ = found->entries;
    std::ranges::sort(entries_, [](const Entry& a, const Entry& b) {
        return a.isFolder != b.isFolder ? a.isFolder : lstrcmpi(a.shown.c_str(), b.shown.c_str()) < 0;
    });
}

void FolderView::Show() const {
    const HWND list = Item(List);
    SendMessage(list, WM_SETREDRAW, FALSE, 0);
    ListView_DeleteAllItems(list);
    ListView_SetItemCount(list, static_cast<int>(entries_.size()));
    for (std::size_t i = 0; i < entries_.size(); ++i) {
        SHFILEINFO information{};
        SHGetFileInfo(entries_[i].name.c_str(), entries_[i].isFolder ? FILE_ATTRIBUTE_DIRECTORY : FILE_ATTRIBUTE_NORMAL,
                      &information, sizeof information, SHGFI_USEFILEATTRIBUTES | SHGFI_SYSICONINDEX | SHGFI_SMALLICON);
        const LVITEM item{.mask = LVIF_TEXT | LVIF_IMAGE,
                          .iItem = static_cast<int>(i),
                          .pszText = const_cast<LPSTR>(entries_[i].shown.c_str()),
                          .iImage = information.iIcon};
        ListView_InsertItem(list, &item);
    }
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
    for (const std::string& place : UserPlaces()) add(place);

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
    const std::string name = TypedPath(typed);
    const bool isAbsolute = name.starts_with("\\\\") || (name.size() > 1 && name[1] == ':');
    const std::string path = isAbsolute ? name : folder_ + name;
    char full[MAX_PATH]{};
    const DWORD length = GetFullPathName(path.c_str(), sizeof full, full, nullptr);
    return length && length < sizeof full ? full : path;
}

// ---- The selection

std::vector<std::string> FolderView::SelectedFiles() const {
    std::vector<std::string> names;
    const HWND list = Item(List);
    for (int item = ListView_GetNextItem(list, -1, LVNI_SELECTED); item >= 0;
         item = ListView_GetNextItem(list, item, LVNI_SELECTED))
        if (const Entry& entry = entries_[static_cast<std::size_t>(item)]; !entry.isFolder) names.push_back(entry.name);
    return names;
}

void FolderView::UnselectFolders() const {
    for (std::size_t item = 0; item < entries_.size(); ++item)
        if (entries_[item].isFolder) ListView_SetItemState(Item(List), static_cast<int>(item), 0, LVIS_SELECTED);
}

std::optional<std::string> FolderView::SelectedFolder() const {
    if (ListView_GetSelectedCount(Item(List)) > 1) return std::nullopt;
    const int item = ListView_GetNextItem(Item(List), -1, LVNI_FOCUSED | LVNI_SELECTED);
    if (item < 0 || !entries_[static_cast<std::size_t>(item)].isFolder) return std::nullopt;
    return folder_ + entries_[static_cast<std::size_t>(item)].name;
}
