#include "kernel/ui/explorer/tree_pane.h"

#include <algorithm>
#include <utility>

#include "kernel/ui/explorer/explorer.h"
#include "kernel/ui/explorer/typed_path.h"
#include "kernel/ui/ui_cursors.h"
#include "platform/controls/styles.h"

namespace {

class WorkingCursor {
public:
    WorkingCursor() : old_(SetCursor(QvGetUICursor(IDC_APPSTARTING))) {}
    ~WorkingCursor() { SetCursor(old_); }
    WorkingCursor(const WorkingCursor&) = delete;
    WorkingCursor& operator=(const WorkingCursor&) = delete;

private:
    HCURSOR old_;
};

}  // namespace

// ---- The control

void ExplorerTree::Create() {
    const bool hasLines = !explorer_.hasTopBand || explorer_.AskValue(EXPMSG_HASROOTLINES);
    window_ = CreateWindowEx(WS_EX_CLIENTEDGE, WC_TREEVIEW, nullptr,
                             WS_CHILD | WS_CLIPSIBLINGS | WS_CLIPCHILDREN | WS_TABSTOP | TVS_HASBUTTONS | TVS_HASLINES |
                                 TVS_EDITLABELS | (hasLines ? TVS_LINESATROOT : 0),
                             0, 0, 0, 0, explorer_.window, ChildId(PaneTree), nullptr, nullptr);
}

void ExplorerTree::Show() {
    ShowWindow(window_, explorer_.measures.treeBar.isShown ? SW_SHOW : SW_HIDE);
    TreeView_SetImageList(window_, explorer_.smallImages, TVSIL_NORMAL);
}

std::shared_ptr<Folder> ExplorerTree::FolderOf(HTREEITEM item) const {
    TVITEM request{.mask = TVIF_PARAM | TVIF_HANDLE, .hItem = item};
    if (!item || !TreeView_GetItem(window_, &request) || !request.lParam) return nullptr;
    return reinterpret_cast<Folder*>(request.lParam)->shared_from_this();
}

std::shared_ptr<Folder> ExplorerTree::Selected() const { return FolderOf(TreeView_GetSelection(window_)); }

std::shared_ptr<Folder> ExplorerTree::CommandTarget() const {
    return menuTarget_ && menuTarget_->Parent() ? menuTarget_ : Selected();
}

std::shared_ptr<Folder> ExplorerTree::FolderAt(POINT screen) const {
    TVHITTESTINFO hit{.pt = screen};
    ScreenToClient(window_, &hit.pt);
    return FolderOf(TreeView_HitTest(window_, &hit));
}

// ---- FolderListing

FolderListing ExplorerTree::BeginListing(const std::shared_ptr<Folder>& folder) const {
    FolderListing listing{.folder = folder, .path = folder->TreePath(), .items = UniqueList(ExpList_Create())};
    listing.message = {.code = EXPMSG_LIST,
                       .items = folder->Parent() ? folder->Parent()->Items() : nullptr,
                       .index = folder->Position(),
                       .value = reinterpret_cast<LONG_PTR>(listing.items.get())};
    return listing;
}

bool ExplorerTree::EndListing(FolderListing& listing) {
    const std::shared_ptr<Folder>& folder = listing.folder;
    const bool isStillThere = folder == root_ || (folder->Parent() && FolderOf(folder->handle) == folder);
    if (listing.result != 0 || !isStillThere || folder->IsListed()) {
        FreeItemData(explorer_.storage.Get(), listing.items.get(), 0);
        return isStillThere && folder->IsListed();
    }
    const LONG_PTR view = listing.message.index;
    folder->SetItems(std::move(listing.items), view >= 0 && view < EXPLORER_VIEWS ? static_cast<LONG>(view) : 0);
    const bool wasRebuilding = std::exchange(isRebuilding_, true);
    if (const HTREEITEM placeholder = folder == root_ ? nullptr : TreeView_GetChild(window_, folder->handle))
        TreeView_DeleteItem(window_, placeholder);
    for (LONG position = 1; position <= folder->Count(); ++position)
        if (folder->At(position)->IsContainer()) Insert(folder->AddFolder(position));
    isRebuilding_ = wasRebuilding;
    return true;
}

void ExplorerTree::Insert(const std::shared_ptr<Folder>& folder) {
    const _EXPITEM& item = *folder->Own();
    std::string name = item.Name();
    const bool isOnTop = folder->Parent() == root_.get();
    const TVINSERTSTRUCT row{.hParent = isOnTop ? TVI_ROOT : folder->Parent()->handle,
                             .hInsertAfter = TVI_LAST,
                             .item = {.mask = TVIF_TEXT | TVIF_IMAGE | TVIF_SELECTEDIMAGE | TVIF_PARAM,
                                      .pszText = name.data(),
                                      .iImage = item.image,
                                      .iSelectedImage = item.openImage,
                                      .lParam = reinterpret_cast<LPARAM>(folder.get())}};
    folder->handle = TreeView_InsertItem(window_, &row);
    if (!(item.flags & EXPF_HASCHILDREN)) return;
    // The button in front of the folder comes with a first child. It goes when the folder is listed.
    const TVINSERTSTRUCT placeholder{.hParent = folder->handle, .hInsertAfter = TVI_LAST, .item = {.mask = TVIF_TEXT}};
    TreeView_InsertItem(window_, &placeholder);
}

bool ExplorerTree::List(const std::shared_ptr<Folder>& folder) {
    if (!folder || folder->IsListed() || !explorer_.storage) return folder && folder->IsListed();
    const WorkingCursor cursor;
    FolderListing listing = BeginListing(folder);
    listing.result = explorer_.Ask(listing.Question());
    return EndListing(listing);
}

void ExplorerTree::ListRoot() { List(root_); }

void ExplorerTree::Forget() {
    explorer_.list.Show(nullptr);
    const bool wasRebuilding = std::exchange(isRebuilding_, true);
    TreeView_SelectItem(window_, nullptr);
    TreeView_DeleteAllItems(window_);
    isRebuilding_ = wasRebuilding;
    menuTarget_ = nullptr;
    root_->Forget(explorer_.storage.Get());
}

// ---- Going to a folder

TreeWalk ExplorerTree::StartWalk(const std::string& path, bool selects, bool expands) const {
    return {SplitTreePath(path), selects, expands, root_, nullptr, nullptr};
}

std::shared_ptr<Folder> ExplorerTree::GoOn(TreeWalk& walk) {
    for (;;) {
        const bool isAtEnd = walk.rest.empty();
        const bool mustList = !isAtEnd || walk.selects || walk.expands;
        if (mustList && !walk.at->IsListed() && walk.asked != walk.at) return walk.asked = walk.at;
        if (isAtEnd) {
            if (walk.at != root_) walk.found = walk.at;
            break;
        }
        const std::shared_ptr<Folder> next = walk.at->Find(walk.rest.front());
        if (!next) break;
        if (walk.at != root_ && (walk.selects || walk.expands)) TreeView_Expand(window_, walk.at->handle, TVE_EXPAND);
        walk.rest.erase(walk.rest.begin());
        walk.at = next;
    }
    // A path that goes on where nothing is leads to the deepest folder there is.
    if (walk.at == root_) return nullptr;
    if (walk.expands) TreeView_Expand(window_, walk.at->handle, TVE_EXPAND);
    if (walk.selects) {
        if (explorer_.isNavigating) TreeView_SelectSetFirstVisible(window_, walk.at->handle);
        Select(walk.at);
    }
    return nullptr;
}

std::shared_ptr<Folder> ExplorerTree::GoTo(const std::string& path, bool selects, bool expands) {
    const WorkingCursor cursor;
    TreeWalk walk = StartWalk(path, selects, expands);
    while (const std::shared_ptr<Folder> folder = GoOn(walk)) List(folder);
    return walk.found;
}

void ExplorerTree::Select(const std::shared_ptr<Folder>& folder) const {
    if (folder && folder->handle) TreeView_SelectItem(window_, folder->handle);
}

/// A top folder that is alone, and has one in it that is alone, too, only stands for that one.
void ExplorerTree::SelectFirst() {
    if (root_->Folders().empty()) return;
    std::shared_ptr<Folder> first = root_->Folders().front();
    List(first);
    TreeView_Expand(window_, first->handle, TVE_EXPAND);
    if (root_->Folders().size() == 1 && first->Folders().size() == 1) {
        first = first->Folders().front();
        List(first);
        TreeView_Expand(window_, first->handle, TVE_EXPAND);
    }
    Select(first);
}

void ExplorerTree::HearSelection() {
    const std::shared_ptr<Folder> folder = Selected();
    if (!folder) {
        explorer_.list.Show(nullptr);
        return;
    }
    const bool isListed = List(folder);
    if (Selected() != folder) return;  // somebody went on meanwhile
    explorer_.list.Show(isListed ? folder : nullptr);
    if (Selected() != folder) return;
    if (isListed && explorer_.hasTopBand) explorer_.address.Show(folder);
    if (const _EXPITEM* const item = folder->Own())
        explorer_.Notify(QVEXPN_FOLDERCHANGED, {.data = reinterpret_cast<LONG_PTR>(item->data)});
    explorer_.UpdateToolbarLater();
}

// ---- Looking again

bool ExplorerTree::IsExpanded(const Folder& folder) const {
    return folder.handle && TreeView_GetItemState(window_, folder.handle, TVIS_EXPANDED) & TVIS_EXPANDED;
}

/// The paths of the deepest open folders: on the way there the others open, too.
void ExplorerTree::AddExpanded(const Folder& folder, std::vector<std::string>* paths) const {
    const std::size_t before = paths->size();
    for (const std::shared_ptr<Folder>& child : folder.Folders()) AddExpanded(*child, paths);
    if (paths->size() == before && IsExpanded(folder)) paths->push_back(folder.TreePath());
}

/// What is known of a folder and of all below it is learnt anew.
void ExplorerTree::Rebuild(const std::shared_ptr<Folder>& folder) {
    if (const std::shared_ptr<Folder> shown = explorer_.list.Shown(); shown && shown->IsWithin(*folder))
        explorer_.list.Show(nullptr);
    const bool wasRebuilding = std::exchange(isRebuilding_, true);
    if (folder == root_) {
        TreeView_SelectItem(window_, nullptr);
        TreeView_DeleteAllItems(window_);
    } else {
        if (const std::shared_ptr<Folder> selected = Selected(); selected && selected->IsWithin(*folder))
            TreeView_SelectItem(window_, nullptr);
        while (const HTREEITEM child = TreeView_GetChild(window_, folder->handle)) TreeView_DeleteItem(window_, child);
    }
    folder->Forget(explorer_.storage.Get());
    isRebuilding_ = wasRebuilding;
    List(folder);
}

void ExplorerTree::Refresh() { RefreshFolder(root_); }

void ExplorerTree::RefreshFolder(const std::shared_ptr<Folder>& folder) {
    if (explorer_.IsFrozen()) {
        explorer_.RefreshLater();
        return;
    }
    const std::shared_ptr<Folder> selected = Selected(), first = FolderOf(TreeView_GetFirstVisible(window_));
    const std::string selectedPath = selected ? selected->TreePath() : "", firstPath = first ? first->TreePath() : "";
    const bool isOpen = selected && IsExpanded(*selected);
    const ExplorerList::View listView = explorer_.list.RememberView();
    std::vector<std::string> expanded;
    AddExpanded(*folder, &expanded);

    {
        const RedrawOff redraw(window_);
        Rebuild(folder);
        for (const std::string& path : expanded) GoTo(path, false, true);
        if (!Selected()) {
            GoTo(selectedPath, true, isOpen);
            if (!Selected() && !root_->Folders().empty()) Select(root_->Folders().front());
        }
        if (!firstPath.empty())
            if (const std::shared_ptr<Folder> top = GoTo(firstPath, false, false))
                TreeView_SelectSetFirstVisible(window_, top->handle);
    }
    explorer_.list.ReturnToView(listView);
}

// ---- Changing

void ExplorerTree::ShowName(const ItemPlace& item) {
    const std::shared_ptr<Folder> folder = item.folder->FolderAt(item.position);
    if (!folder || !item.Item()) return;
    std::string name = item.Item()->Name();
    const TVITEM change{.mask = TVIF_TEXT | TVIF_HANDLE, .hItem = folder->handle, .pszText = name.data()};
    TreeView_SetItem(window_, &change);
}

void ExplorerTree::AddNewFolder(const std::shared_ptr<Folder>& folder) {
    if (folder->At(folder->Count())->IsContainer()) Insert(folder->AddFolder(folder->Count()));
}

void ExplorerTree::StartRename(const std::shared_ptr<Folder>& folder) const {
    if (!folder) return;
    SetFocus(window_);
    TreeView_EditLabel(window_, folder->handle);
}

bool ExplorerTree::CancelEdit() const {
    return TreeView_GetEditControl(window_) && TreeView_EndEditLabelNow(window_, TRUE);
}

void ExplorerTree::Delete() {
    const std::shared_ptr<Folder> folder = CommandTarget();
    if (!folder) return;
    const HTREEITEM previous = TreeView_GetPrevSibling(window_, folder->handle),
                    next = TreeView_GetNextSibling(window_, folder->handle);
    const std::shared_ptr<Folder> heir = FolderOf(previous ? previous : next);
    const std::string nextPath = heir ? heir->TreePath() : ParentTreePath(folder->TreePath());
    const ItemPlace place = PlaceOf(folder);
    if (!explorer_.Delete({place})) return;
    RefreshFolder(place.folder);
    if (nextPath.empty())
        explorer_.list.Show(nullptr);
    else
        GoTo(nextPath, true, false);
}

// ---- Notifications of the control

void ExplorerTree::OpenMenu(const std::shared_ptr<Folder>& folder, POINT screen) {
    RECT place{};
    GetWindowRect(window_, &place);
    if (!PtInRect(&place, screen)) screen = {place.left, place.top};
    menuTarget_ = folder;
    explorer_.Notify(QVEXPN_TREECONTEXTMENU, {.x = screen.x, .y = screen.y});
    menuTarget_ = nullptr;
}

void ExplorerTree::HearKey(WORD key) {
    switch (key) {
        case VK_SHIFT:
        case VK_CONTROL:
            explorer_.drag.LookAgain();
            break;
        case VK_ESCAPE:
            explorer_.CancelDrag();
            break;
        case VK_DELETE:
            Delete();
            break;
        case VK_APPS:
            if (const std::shared_ptr<Folder> folder = Selected()) {
                RECT label{};
                TreeView_GetItemRect(window_, folder->handle, &label, TRUE);
                POINT corner{label.left, label.top};
                ClientToScreen(window_, &corner);
                OpenMenu(folder, corner);
            }
            break;
        case VK_F2:
            StartRename(Selected());
            break;
        case VK_F5:
            Refresh();
            break;
        default:
            break;
    }
}

void ExplorerTree::StartDrag(const NMTREEVIEW& notice, bool isRight) {
    const std::shared_ptr<Folder> folder = FolderOf(notice.itemNew.hItem);
    if (!folder || explorer_.IsFrozen()) return;
    POINT screen = notice.ptDrag;
    ClientToScreen(window_, &screen);
    const int half = TreeView_GetItemHeight(window_) / 2;
    explorer_.drag.Start({.items = {PlaceOf(folder)},
                          .from = window_,
                          .isRight = isRight,
                          .start = screen,
                          .image = TreeView_CreateDragImage(window_, folder->handle),
                          .hotspot = {half, half}});
}

LRESULT ExplorerTree::Hear(const NMHDR& header, LPARAM lParam) {
    switch (header.code) {
        case TVN_SELCHANGED:
            if (!isRebuilding_) HearSelection();
            return 0;
        case TVN_ITEMEXPANDED: {
            const auto& notice = *reinterpret_cast<const NMTREEVIEW*>(lParam);
            if (notice.action == TVE_EXPAND && !isRebuilding_) List(FolderOf(notice.itemNew.hItem));
            return 0;
        }
        case TVN_BEGINLABELEDIT: {
            const std::shared_ptr<Folder> folder = FolderOf(reinterpret_cast<const NMTVDISPINFO*>(lParam)->item.hItem);
            explorer_.list.StopPreview();
            const _EXPITEM* const item = folder ? folder->Own() : nullptr;
            return !item || item->flags & (EXPF_NODELETE | EXPF_NORENAME) || explorer_.IsFrozen();
        }
        case TVN_ENDLABELEDIT: {
            const TVITEM& edited = reinterpret_cast<const NMTVDISPINFO*>(lParam)->item;
            if (edited.pszText) explorer_.Rename(PlaceOf(FolderOf(edited.hItem)), std::string(edited.pszText));
            return FALSE;  // the name is in its place already, as the storage gave it
        }
        case TVN_BEGINDRAG:
        case TVN_BEGINRDRAG:
            StartDrag(*reinterpret_cast<const NMTREEVIEW*>(lParam), header.code == TVN_BEGINRDRAG);
            return 0;
        case TVN_KEYDOWN:
            HearKey(reinterpret_cast<const NMTVKEYDOWN*>(lParam)->wVKey);
            return 0;
        case NM_RCLICK: {
            POINT pointer{};
            GetCursorPos(&pointer);
            const std::shared_ptr<Folder> folder = FolderAt(pointer);
            OpenMenu(folder ? folder : Selected(), pointer);
            return TRUE;
        }
        case NM_SETFOCUS:
        case NM_KILLFOCUS:
            explorer_.HearFocus(PaneTree, header.code == NM_SETFOCUS);
            return 0;
        default:
            return 0;
    }
}
