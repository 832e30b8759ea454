#include "kernel/ui/explorer/address_pane.h"

#include "kernel/runtime/strings.h"
#include "kernel/ui/explorer/explorer.h"
#include "platform/controls/combo_box_ex.h"
#include "platform/controls/edit.h"
#include "platform/controls/styles.h"

namespace {

constexpr int HeightWithList = 230;
constexpr UINT CaptionText = 4225;

}  // namespace

void ExplorerAddress::Create() {
    window_ = CreateWindowEx(0, WC_COMBOBOXEX, nullptr,
                             WS_CHILD | WS_CLIPSIBLINGS | WS_CLIPCHILDREN | WS_TABSTOP | CBS_DROPDOWN | CBS_AUTOHSCROLL,
                             0, 0, 0, HeightWithList, explorer_.window, ChildId(PaneAddress), nullptr, nullptr);
    RECT place{};
    GetWindowRect(window_, &place);
    height_ = place.bottom - place.top;
}

void ExplorerAddress::Show() const {
    SendMessage(window_, CBEM_SETIMAGELIST, 0, explorer_.smallImages);
    ShowWindow(window_, explorer_.hasTopBand ? SW_SHOW : SW_HIDE);
}

// ---- The entries

void ExplorerAddress::Insert(const _EXPITEM& item, int depth, std::string treePath) {
    std::string name = item.Name();
    const COMBOBOXEXITEM entry{.mask = CBEIF_TEXT | CBEIF_IMAGE | CBEIF_SELECTEDIMAGE | CBEIF_INDENT,
                               .iItem = -1,
                               .pszText = name.data(),
                               .iImage = item.image,
                               .iSelectedImage = item.openImage,
                               .iIndent = depth};
    SendMessage(window_, CBEM_INSERTITEM, 0, &entry);
    paths_.push_back(std::move(treePath));
}

/// What is on top, what is in the first folder there, and the way to the folder shown.
void ExplorerAddress::Add(const std::shared_ptr<Folder>& folder, int depth) {
    if (folder == shown_) shownEntry_ = static_cast<int>(paths_.size());
    Insert(*folder->Own(), depth, folder->TreePath());
    const bool isFirst = depth == 0 && folder == explorer_.tree.Root()->Folders().front();
    if (isFirst) explorer_.tree.List(folder);
    const std::vector<std::shared_ptr<Folder>> below = folder->Folders();
    for (const std::shared_ptr<Folder>& child : below)
        if (child->Own() && (isFirst || shown_->IsWithin(*child))) Add(child, depth + 1);
}

void ExplorerAddress::Show(const std::shared_ptr<Folder>& folder) {
    shown_ = folder;
    shownEntry_ = -1;
    paths_.clear();
    SendMessage(window_, CB_RESETCONTENT, 0, 0);
    const std::vector<std::shared_ptr<Folder>> top = explorer_.tree.Root()->Folders();
    for (const std::shared_ptr<Folder>& child : top)
        if (child->Own()) Add(child, 0);
    ShowEntry(shownEntry_);

    const std::string caption = std::string(KernelText(CaptionText)) +
                                explorer_.AskText(EXPMSG_GETADDRESSTEXT, PlaceOf(folder), folder->TreePath());
    SetWindowText(explorer_.window, caption.c_str());
    explorer_.Notify(QVEXPN_CAPTIONCHANGED, {.data = reinterpret_cast<LONG_PTR>(caption.c_str())});
}

void ExplorerAddress::ShowEntry(int entry) {
    if (entry < 0 || !shown_ || !shown_->Own()) return;
    const tQVLIST* const patterns = explorer_.patterns.get();
    if (entry == shownEntry_ && explorer_.isFiltering && patterns && patterns->count) {
        std::string text = shown_->Own()->Name();
        if (!text.ends_with('/')) text += '/';
        for (LONG i = 0; i < patterns->count; ++i) text += (i ? ";" : "") + std::string(QvList_Item<char>(patterns, i));
        const COMBOBOXEXITEM item{.mask = CBEIF_TEXT, .iItem = entry, .pszText = text.data()};
        SendMessage(window_, CBEM_SETITEM, 0, &item);
    }
    SendMessage(window_, CB_SETCURSEL, static_cast<WPARAM>(entry), 0);
}

// ---- The keyboard

bool ExplorerAddress::HasFocus() const {
    const HWND focus = GetFocus();
    return focus && (focus == window_ || IsChild(window_, focus));
}

void ExplorerAddress::CloseList() const { SendMessage(window_, CB_SHOWDROPDOWN, FALSE, 0); }

void ExplorerAddress::GoToText() {
    char text[EXPLORER_PATHROOM]{};
    GetWindowText(window_, text, sizeof text);
    explorer_.GoToTyped(text);
}

LRESULT ExplorerAddress::Hear(const NMHDR& header, LPARAM lParam) {
    if (header.code == CBEN_BEGINEDIT) explorer_.HearFocus(PaneAddress, true);
    if (header.code != CBEN_ENDEDIT) return 0;
    const int reason = reinterpret_cast<const NMCBEENDEDIT*>(lParam)->iWhy;
    if (reason == CBENF_RETURN)
        GoToText();
    else
        explorer_.HearFocus(PaneAddress, false);
    return 0;
}

void ExplorerAddress::HearCommand(UINT code) {
    const auto entry = static_cast<std::size_t>(SendMessage(window_, CB_GETCURSEL, 0, 0));
    if (code == CBN_SELCHANGE && entry < paths_.size()) {
        const std::string path = paths_[entry];  // the entries are made anew on the way
        explorer_.tree.GoTo(path, true, false);
    } else if (code == CBN_CLOSEUP && entry >= paths_.size()) {
        ShowEntry(shownEntry_);
    }
}
