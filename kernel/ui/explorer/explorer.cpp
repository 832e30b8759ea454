#include "kernel/ui/explorer/explorer.h"

#include <algorithm>
#include <utility>

#include "kernel/runtime/strings.h"
#include "kernel/ui/explorer/fs_storage.h"
#include "kernel/ui/explorer/typed_path.h"
#include "kernel/ui/ui_resources.h"
#include "platform/base/text.h"

// What the panes share: the storage, the host, and what several of them do with items.

namespace {

constexpr UINT DesktopText = 4229;

TypedRoots Roots() { return {KernelText(DesktopText), NameOfComputer(), NameOfNetwork()}; }

}  // namespace

Explorer::Explorer(HWND handle)
    : window(handle),
      tree(*this),
      list(*this),
      toolbar(*this),
      address(*this),
      regions(*this),
      drag(*this),
      browse(*this) {}

Explorer::~Explorer() = default;

// ---- The storage

int Explorer::Ask(_EXPMSG& message) {
    const ComPtr<IExpStorage> asked = storage;
    if (!asked || isGone_ || browse.IsAsking()) return E_FAIL;
    ++asking_;
    const int answer = asked->HandleMessage(&message);
    if (--asking_ == 0) {
        if (isGone_)
            FreeStorage();
        else if (isRefreshDue_)
            PostMessage(window, WM_COMMAND, EXPCMD_REFRESH, 0);
        isRefreshDue_ = false;
    }
    return isGone_ ? E_FAIL : answer;
}

LONG_PTR Explorer::AskValue(DWORD code) {
    _EXPMSG message{.code = code, .hwnd = window};
    return Ask(message) >= 0 ? message.value : 0;
}

std::string Explorer::AskText(DWORD code, const ItemPlace& item, const std::string& given) {
    std::string text = given;
    char answer[EXPLORER_PATHROOM]{};
    _EXPMSG message{.code = code,
                    .hwnd = window,
                    .items = item.folder ? item.folder->Items() : nullptr,
                    .index = item.position,
                    .text1 = text.data(),
                    .text2 = answer};
    return Ask(message) == 0 ? answer : "";
}

std::string Explorer::AddressOf(const ItemPlace& item) { return AddressOf(item, item.TreePath()); }
std::string Explorer::AddressOf(const ItemPlace& item, const std::string& treePath) {
    return item.Item() ? AskText(EXPMSG_GETADDRESS, item, treePath) : "";
}

std::string Explorer::ReadTyped(const ItemPlace& item, const std::string& text) {
    const std::string read = AskText(EXPMSG_READTYPED, item, text);
    return read.empty() ? text : read;
}

void Explorer::RefreshLater() { isRefreshDue_ = true; }

// ---- The host

LRESULT Explorer::Notify(UINT code, _EXPNOTIFY notice, HWND from) {
    notice.code = code;
    return Tell(notice, from);
}

LRESULT Explorer::Tell(_EXPNOTIFY& notice, HWND from) {
    if (isGone_) return 0;
    const ComPtr<IExpStorage> kept = storage;
    notice.hwndFrom = from ? from : window;
    if (!notice.idFrom) notice.idFrom = static_cast<UINT_PTR>(id_);
    notice.storage = kept.Get();
    return SendMessage(host, WM_NOTIFY, static_cast<WPARAM>(id_), &notice);
}

bool Explorer::Offer(UINT code, UniqueList& items, _EXPNOTIFY notice, HWND from) {
    if (!items) return false;
    notice.data = reinterpret_cast<LONG_PTR>(items.get());
    const bool isKept = Notify(code, notice, from) != 0;
    // A drag goes on with the list that the host has said yes to; everybody else is through with it.
    const bool begins = code == QVEXPN_BEGINDRAG || code == QVEXPN_BEGINRDRAG;
    if (isKept && !begins) items.release();
    if (!isKept) items.reset();
    return isKept;
}

bool Explorer::HasFocusIn(ExplorerPane pane) const {
    const HWND focus = GetFocus(), control = PaneWindow(pane);
    return focus && control && (focus == control || IsChild(control, focus));
}

/// The window has lost the keyboard only when none of its panes has it. Then its next owner is known, too.
void Explorer::HearFocus(ExplorerPane pane, bool isGained) {
    lastPane_ = pane;
    if (isGained) {
        hasFocus_ = true;
        Notify(QVEXPN_SETFOCUS);
    }
    UpdateToolbarLater();
}

/// Thousands of changes bring one look at the buttons.
void Explorer::UpdateToolbarLater() {
    if (!isGone_ && !std::exchange(isToolbarDue_, true)) PostMessage(window, EXPLORER_LOOKAGAIN, 0, 0);
}

void Explorer::LookAgain() {
    isToolbarDue_ = false;
    const HWND focus = GetFocus();
    if (hasFocus_ && focus != window && !IsChild(window, focus)) {
        hasFocus_ = false;
        Notify(QVEXPN_KILLFOCUS);
    }
    toolbar.Update();
}

void Explorer::AddRecord(tQVLIST* records, const ItemPlace& place, DWORD state) {
    const std::string itemAddress = AddressOf(place);
    const _EXPITEM* const item = place.Item();
    if (!item || itemAddress.empty()) return;
    _EXPSELITEM record{.data = item->data, .flags = item->flags, .state = state};
    lstrcpyn(record.path, itemAddress.c_str(), sizeof record.path);
    QvList_AllocAndInsertItem(records, &record, sizeof record, records->count, nullptr);
}

// ---- Layout

int Explorer::CaptionHeight() const {
    return AllowsRegions() && showsCaption ? 2 * QvGetUIFontSize(QVFONT_UI)->cy - 4 : 0;
}

void Explorer::LayOut() {
    RECT client{};
    GetClientRect(window, &client);
    measures.client = {client.right, client.bottom};
    measures.top = hasTopBand ? address.Height() + EXPLORER_TOPMARGIN : 0;
    measures.bar = GetSystemMetrics(SM_CXFRAME);
    measures.caption = CaptionHeight();
    measures.toolbar = toolbar.Size();
    measures.digit = QvGetUIFontSize(QVFONT_UI)->cx;
    const ExplorerPlaces places = PlacePanes(measures);
    const std::pair<int, RECT> panes[] = {{PaneToolbar, places.toolbar}, {PaneTree, places.tree},
                                          {PaneList, places.list},       {PaneCaption, places.caption},
                                          {PaneRegions, places.regions}, {PaneAddress, places.address}};
    HDWP positions = BeginDeferWindowPos(std::size(panes));
    for (const auto& [pane, place] : panes) {
        RECT now{};
        const HWND control = PaneWindow(pane);
        GetWindowRect(control, &now);
        MapWindowPoints(nullptr, window, reinterpret_cast<POINT*>(&now), 2);
        const bool isHidden = place.right <= place.left && place.bottom <= place.top;
        const bool isThere = now.left == place.left && now.top == place.top && now.right == place.right &&
                             (now.bottom == place.bottom || pane == PaneAddress);
        if (!isHidden && !isThere)
            positions = DeferWindowPos(positions, control, nullptr, place.left, place.top, place.right - place.left,
                                       place.bottom - place.top, SWP_NOZORDER | SWP_NOOWNERZORDER | SWP_NOACTIVATE);
    }
    EndDeferWindowPos(positions);
    if (measures.regionBar.isShown) regions.FitFirstColumn();
}

// ---- Work that several panes do

/// A path without patterns ends those of the last one.
void Explorer::SetPatterns(const std::vector<std::string>& wanted) {
    QvList_DeleteList(patterns.get(), 0, patterns->count, FALSE);
    for (const std::string& pattern : wanted)
        QvList_AllocAndInsertItem(patterns.get(), pattern.c_str(), static_cast<LONG>(pattern.size() + 1),
                                  patterns->count, nullptr);
    if (!wanted.empty()) isFiltering = true;
}

std::shared_ptr<Folder> Explorer::FindTyped(const std::string& text, bool selects) {
    const std::shared_ptr<Folder> selected = tree.Selected();
    const TypedRoots roots = Roots();
    const TypedTarget target = ReadTypedPath(text, selected ? selected->TreePath() : "", roots);
    if (target.path.empty()) return nullptr;
    const RedrawOff redraw(tree.Window());
    const std::shared_ptr<Folder> found = tree.GoTo(target.path, selects, selects);
    if (found || target.server.empty()) return found;
    const std::string domain = AskText(EXPMSG_FINDSERVER, {}, target.server);
    if (domain.empty()) return nullptr;
    const std::string network = roots.desktop + '\\' + roots.network + "\\Entire Network\\";
    return tree.GoTo(network + domain + '\\' + target.share, selects, selects);
}

void Explorer::GoToTyped(const std::string& text) {
    if (browse.IsRunning()) return;
    TypedPatterns typed{text, {}};
    if (hasTopBand && patterns) {
        typed = SplitPatterns(text);
        // Folders may have such characters in their names.
        if (!typed.patterns.empty() && FindTyped(ReadTyped({}, text), false)) typed = {text, {}};
        SetPatterns(typed.patterns);
    }
    std::string folder = ReadTyped({}, typed.folder);
    // Backslashes may be those of "..\Music", too.
    if (folder != typed.folder && !FindTyped(folder, false) && FindTyped(typed.folder, false)) folder = typed.folder;
    const std::shared_ptr<Folder> selected = tree.Selected();
    const bool wasNavigating = std::exchange(isNavigating, true);
    const std::shared_ptr<Folder> found = FindTyped(folder, true);
    // The same folder again, with other patterns, has other items.
    if (!found || found == selected) tree.Refresh();
    isNavigating = wasNavigating;
}

/// A backslash would move the item instead of naming it.
void Explorer::Rename(const ItemPlace& place, const std::string& typed) {
    const _EXPITEM* item = place.Item();
    if (!item || IsFrozen() || typed.empty() || typed == item->Name()) return;
    const std::string name = ReadTyped(place, typed);
    if (!place.Item() || name.find('\\') != std::string::npos) return;
    const std::string newPath = JoinTreePath(place.folder->TreePath(), name);
    if (newPath == place.TreePath()) return;
    std::string from = AddressOf(place), to = AddressOf(place, newPath);
    if (from.empty() || to.empty()) return;
    _EXPMSG message{.code = EXPMSG_RENAME,
                    .hwnd = window,
                    .items = place.folder->Items(),
                    .index = place.position,
                    .text1 = from.data(),
                    .text2 = to.data()};
    if (Ask(message) != 0 || !place.Item()) return;
    tree.ShowName(place);
    list.ShowName(place);
    list.CountSelection();
    if (const std::shared_ptr<Folder> selected = tree.Selected(); selected && hasTopBand) address.Show(selected);
}

namespace {

/// An item whose key is its address, for the host to ask the user about.
void AddCopy(tQVLIST* copies, const _EXPITEM& item, const std::string& address) {
    ExpList_Insert(copies, -1, item, address);
}

}  // namespace

bool Explorer::Delete(const std::vector<ItemPlace>& items) {
    list.StopPreview();
    if (IsFrozen()) return false;
    std::vector<ItemPlace> places;
    UniqueList copies(ExpList_Create());
    std::string addresses;
    for (const ItemPlace& place : items) {
        if (!place.Item() || place.Item()->flags & EXPF_NODELETE) continue;
        const std::string itemAddress = AddressOf(place);
        if (!place.Item() || itemAddress.empty()) continue;
        AddCopy(copies.get(), *place.Item(), itemAddress);
        addresses += itemAddress + '\0';
        places.push_back(place);
    }
    if (places.empty()) return false;
    const bool isOne = items.size() == 1;
    const LRESULT answer =
        Notify(QVEXPN_CONFIRMDELETE, {.data = isOne ? reinterpret_cast<LONG_PTR>(QvList_Item<_EXPITEM>(copies.get(), 0))
                                                    : reinterpret_cast<LONG_PTR>(copies.get()),
                                      .value = isOne ? 1 : 2});
    const bool areThere = std::ranges::all_of(places, [](const ItemPlace& place) { return place.Item() != nullptr; });
    if (answer == EXPDELETE_CANCEL || !areThere || IsFrozen()) return false;

    tQVLIST* positions = nullptr;
    QvList_CreateExZ(&positions, sizeof(LONG), 1, 64, QVLIST_ARRAY, 0, 0, 0);
    const UniqueList kept(positions);
    for (const ItemPlace& place : places) QvList_InsertList(positions, positions->count, &place.position, 1);
    _EXPMSG message{.code = EXPMSG_DELETE,
                    .hwnd = window,
                    .items = places[0].folder->Items(),
                    .index = isOne ? places[0].position : -1,
                    .value = isOne ? 0 : reinterpret_cast<LONG_PTR>(positions),
                    .text1 = addresses.data(),
                    .flag = answer == EXPDELETE_UNASKED};
    return Ask(message) == 0;
}

bool Explorer::AddFavorites(const std::vector<ItemPlace>& items) {
    bool hasAdded = false;
    for (const ItemPlace& place : items) {
        if (!place.Item()) continue;
        _EXPMSG question{.code = EXPMSG_MAYBEFAVORITE, .items = place.folder->Items(), .index = place.position};
        if (Ask(question) < 0 || !question.value) continue;
        const std::string itemAddress = AddressOf(place);
        hasAdded |= !itemAddress.empty() && !AskText(EXPMSG_ADDFAVORITE, place, itemAddress).empty();
    }
    return hasAdded;
}

void Explorer::OpenFolder(const ItemPlace& item) {
    const std::shared_ptr<Folder> folder = item.folder ? item.folder->FolderAt(item.position) : nullptr;
    if (!folder) return;
    if (item.folder->handle) TreeView_Expand(tree.Window(), item.folder->handle, TVE_EXPAND);
    tree.Select(folder);
    list.FocusFirst();
}

void Explorer::GoUp() {
    const std::shared_ptr<Folder> selected = tree.Selected();
    if (!selected || !selected->Parent() || !selected->Parent()->handle) return;
    const bool wasInList = HasFocusIn(PaneList);
    tree.Select(selected->Parent()->shared_from_this());
    if (wasInList) list.FocusFirst();
}
