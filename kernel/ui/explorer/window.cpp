#include "kernel/ui/explorer/window.h"

#include <algorithm>
#include <utility>

#include "kernel/runtime/kernel_state.h"
#include "kernel/ui/explorer/explorer.h"
#include "kernel/ui/explorer/typed_path.h"
#include "kernel/ui/ui_cursors.h"
#include "kernel/ui/ui_resources.h"
#include "platform/base/text.h"
#include "platform/controls/control_record.h"
#include "platform/controls/owner_draw.h"
#include "platform/controls/styles.h"
#include "platform/controls/tooltip.h"

// The window itself: its messages and commands, its state, and what becomes of its panes.

namespace {

constexpr UINT TreeBarCursor = 11, RegionBarCursor = 12;
constexpr int WidthOfNewColumn = 100;
constexpr DWORD UsualPreviewDelay = 1000;
constexpr LRESULT AnswerToHostValue = 60'000;

ExplorerView ViewOf(DWORD flags, bool allowsLargeIcons) {
    if (flags & EXPSTATE_DETAILS) return ExplorerView::Details;
    return allowsLargeIcons && flags & EXPSTATE_LARGEICONS && !(flags & EXPSTATE_LIST) ? ExplorerView::LargeIcons
                                                                                       : ExplorerView::List;
}

}  // namespace

BOOL QvExplorerEx_RegisterClass(LPCSTR className, HINSTANCE module) {
    const WNDCLASS description{.style = CS_GLOBALCLASS | CS_NOCLOSE,
                               .lpfnWndProc = ControlProcedure<Explorer>,
                               .cbWndExtra = sizeof(void*),
                               .hInstance = module,
                               .hCursor = QvGetUICursor(IDC_ARROW),
                               .lpszClassName = className};
    return RegisterClass(&description) != 0;
}

BOOL QvExplorerEx_UnregisterClass(LPCSTR className, HINSTANCE module) {
    UnregisterClass(className, module);
    return TRUE;
}

// ---- The life of a window

bool Explorer::Create(const CREATESTRUCT& creation) {
    if (!creation.lpCreateParams) return false;
    _initexpwindow state = *static_cast<const _initexpwindow*>(creation.lpCreateParams);
    host = GetParent(window);
    id_ = static_cast<int>(GetWindowLong(window, GWL_ID));
    SetWindowLong(window, GWL_STYLE, GetWindowLong(window, GWL_STYLE) | WS_CLIPCHILDREN);
    // Else Tab would jump over all panes.
    SetWindowLong(window, GWL_EXSTYLE, GetWindowLong(window, GWL_EXSTYLE) | WS_EX_CONTROLPARENT);
    if (!Attach(state)) return false;
    address.Create();
    tree.Create();
    list.Create();
    toolbar.Create();
    CreateCaption();
    regions.Create();
    ShowPanes(state);
    OpenFirst(state);
    return true;
}

void Explorer::CreateCaption() {
    const HWND caption =
        CreateWindowEx(0, "Static", "", WS_CHILD | WS_CLIPSIBLINGS | WS_CLIPCHILDREN | SS_LEFTNOWORDWRAP | SS_NOPREFIX,
                       0, 0, 0, 0, window, ChildId(PaneCaption), nullptr, nullptr);
    SendMessage(caption, WM_SETFONT, reinterpret_cast<WPARAM>(QvGetUIFont(DEFAULT_GUI_FONT)), FALSE);
}

void Explorer::Destroy() {
    browse.Stop();
    drag.Cancel();
    list.StopPreview();
    QvWheel_AutoScrollTerminate(&scrolling_);
    toolbar.Detach();
    isGone_ = true;
    if (!asking_) FreeStorage();
}

void Explorer::FreeStorage() {
    if (!storage) return;
    tree.Forget(storage.Get());
    storage.Reset();
}

/// The old storage stays when the new one can't be shown.
bool Explorer::Attach(_initexpwindow& state) {
    if (!state.storage) return false;
    const ComPtr<IExpStorage> next(state.storage);
    HIMAGELIST small = nullptr, large = nullptr;
    _EXPMSG images{.code = EXPMSG_GETIMAGES,
                   .hwnd = window,
                   .value = reinterpret_cast<LONG_PTR>(&small),
                   .flag = reinterpret_cast<DWORD_PTR>(&large)};
    next->HandleMessage(&images);
    if (!small || (HasStyle(QVEXPS_LARGEICONS) && !large)) return false;

    if (storage) tree.Forget(storage.Get());
    storage = next;
    smallImages = small;
    largeImages = large;
    hasTopBand = AskValue(EXPMSG_HASADDRESSES) & 1;
    if (!hasTopBand) state.flags = (state.flags & ~EXPSTATE_REGIONS) | EXPSTATE_TREE;
    _EXPMSG moves{.code = EXPMSG_ALWAYSMOVES}, judges{.code = EXPMSG_JUDGESDRAGS};
    alwaysMoves = Ask(moves) >= 0 ? moves.value & 1 : HasStyle(QVEXPS_ALWAYSMOVES);
    judgesDrags = Ask(judges) >= 0 && judges.value & 1;

    isFiltering = state.flags & EXPSTATE_FILTER;
    previewsItself = state.flags & EXPSTATE_PREVIEW;
    showsCaption = state.flags & EXPSTATE_CAPTION;
    view = ViewOf(state.flags, HasStyle(QVEXPS_LARGEICONS));
    columnView = -1;
    std::ranges::copy(state.views, views);
    for (EXPVIEW& each : views) {
        std::ranges::replace(each.widths, SHORT{0}, SHORT{WidthOfNewColumn});
        if (!each.sortKey) each.sortKey = 1;
    }
    measures.treeBar = {std::max<int>(state.treeWidth, 0), (state.flags & EXPSTATE_TREE) != 0};
    measures.regionBar = {std::max<int>(state.regionTop, 0), AllowsRegions() && state.flags & EXPSTATE_REGIONS};
    previewDelay = state.previewDelay ? state.previewDelay : UsualPreviewDelay;
    if (state.patterns != patterns.get()) patterns.reset(state.patterns);
    filterData = state.filterData;
    filter = state.filter;
    return true;
}

void Explorer::ShowPanes(const _initexpwindow& state) {
    address.Show();
    toolbar.Show();
    tree.Show();
    list.SetImages();
    list.SetViewStyle();
    regions.Show(state);
    ShowWindow(PaneWindow(PaneCaption), AllowsRegions() && showsCaption ? SW_SHOW : SW_HIDE);
    LayOut();
}

void Explorer::OpenFirst(const _initexpwindow& state) {
    focusPane_ = static_cast<int>(state.focusPane);
    pendingPath_.assign(state.path, strnlen(state.path, sizeof state.path));
    if (!pendingPath_.empty() && !HasStyle(QVEXPS_BROWSEATONCE)) {
        browse.Start(pendingPath_);
        if (browse.IsRunning()) return;
    }
    tree.ListRoot();
    if (!pendingPath_.empty()) tree.GoTo(pendingPath_, true, true);
    EndOpening();
}

void Explorer::EndOpening() {
    EnableWindow(window, TRUE);
    if (!tree.Selected()) tree.SelectFirst();
    lastPane_ =
        focusPane_ >= PaneToolbar && focusPane_ <= PaneRegions ? static_cast<ExplorerPane>(focusPane_) : PaneNone;
    if (GetFocus() == window) SendMessage(window, WM_SETFOCUS, 0, 0);
    UpdateToolbarLater();
}

void Explorer::GetState(_initexpwindow& state) {
    list.ReadColumns();
    state = {};
    const std::pair<bool, DWORD> flags[] = {{isFiltering, EXPSTATE_FILTER},
                                            {previewsItself, EXPSTATE_PREVIEW},
                                            {measures.treeBar.isShown, EXPSTATE_TREE},
                                            {measures.regionBar.isShown, EXPSTATE_REGIONS},
                                            {showsCaption, EXPSTATE_CAPTION},
                                            {view == ExplorerView::Details, EXPSTATE_DETAILS},
                                            {view == ExplorerView::List, EXPSTATE_LIST},
                                            {view == ExplorerView::LargeIcons, EXPSTATE_LARGEICONS}};
    for (const auto& [isSet, flag] : flags)
        if (isSet) state.flags |= flag;
    state.storage = storage.Get();
    state.focusPane = lastPane_;
    state.treeWidth = measures.treeBar.wanted;
    state.regionTop = measures.regionBar.wanted;
    state.previewDelay = previewDelay;
    std::ranges::copy(views, state.views);
    state.patterns = patterns.get();
    if (AllowsRegions()) regions.GetState(&state);
    const std::shared_ptr<Folder> selected = tree.Selected();
    const std::string path = browse.IsRunning() ? pendingPath_ : selected ? selected->TreePath() : "";
    lstrcpyn(state.path, path.c_str(), sizeof state.path);
}

void Explorer::SetState(_initexpwindow state) {
    if (IsFrozen() || !Attach(state)) return;
    ShowPanes(state);
    OpenFirst(state);
}

// ---- Bars between the panes, and dragged items

Explorer::Bar Explorer::BarAt(POINT client) const {
    const ExplorerPlaces places = PlacePanes(measures);
    if (measures.regionBar.isShown && PtInRect(&places.regionBar, client)) return Bar::Regions;
    return measures.treeBar.isShown && PtInRect(&places.treeBar, client) ? Bar::Tree : Bar::None;
}

bool Explorer::SetBarCursor() {
    POINT pointer{};
    GetCursorPos(&pointer);
    ScreenToClient(window, &pointer);
    const Bar bar = draggedBar_ == Bar::None ? BarAt(pointer) : draggedBar_;
    if (bar != Bar::None) SetCursor(QvGetUICursor(bar == Bar::Tree ? TreeBarCursor : RegionBarCursor));
    return bar != Bar::None;
}

bool Explorer::HandleMouse(UINT message, POINT client) {
    const bool isRight = message == WM_RBUTTONUP || message == WM_RBUTTONDOWN;
    if (drag.IsOn()) {
        POINT screen = client;
        ClientToScreen(window, &screen);
        if (message == WM_MOUSEMOVE)
            drag.Move(screen);
        else if (message == WM_LBUTTONUP || message == WM_RBUTTONUP)
            drag.Release(screen, isRight);
        else if (isRight)
            drag.PressOther(screen);
        return true;
    }
    const ExplorerPlaces places = PlacePanes(measures);
    switch (message) {
        case WM_LBUTTONDOWN:
            draggedBar_ = BarAt(client);
            if (draggedBar_ == Bar::None) return false;
            grabOffset_ = draggedBar_ == Bar::Tree ? client.x - places.treeBar.left : client.y - places.regionBar.top;
            SetCapture(window);
            return true;
        case WM_MOUSEMOVE:
            if (draggedBar_ == Bar::None) return false;
            if (draggedBar_ == Bar::Tree)
                measures.treeBar.wanted = DraggedTreeWidth(measures, client.x - grabOffset_);
            else
                measures.regionBar.wanted = DraggedRegionTop(measures, client.y - grabOffset_);
            LayOut();
            return true;
        case WM_LBUTTONUP:
        case WM_RBUTTONUP:
            if (std::exchange(draggedBar_, Bar::None) != Bar::None) ReleaseCapture();
            return true;
        default:
            return false;
    }
}

void Explorer::StartScrolling(POINT point) {
    POINT screen = point;
    ClientToScreen(window, &screen);
    scrolling_ = {.window = WindowFromPoint(screen),
                  .module = KernelModule(),
                  .x = static_cast<int>(point.x),
                  .y = static_cast<int>(point.y),
                  .run = TRUE,
                  .deadZone = QVWHEEL_DEFAULT,
                  .period = QVWHEEL_DEFAULT,
                  .divisor = QVWHEEL_DEFAULT,
                  .slowDown = QVWHEEL_DEFAULT,
                  .invalidate = TRUE};
    QvWheel_AutoScrollInit(&scrolling_);
}

LRESULT Explorer::TurnWheel(WPARAM wParam, LPARAM lParam) {
    QvWheel_AutoScrollTerminate(&scrolling_);
    const HWND control = QvWheel_GetControlWindow(wParam, lParam, nullptr);
    if (!control) return 0;
    const int direction = GET_Y_LPARAM(static_cast<LPARAM>(wParam)) < 0 ? 2 : QVWHEEL_UP;
    QvWheel_ScrollWindow({control, QVWHEEL_DEFAULT, direction, QVWHEEL_DEFAULT});
    return QVWHEEL_HANDLED;
}

// ---- Commands

void Explorer::ShowTree(bool isShown) {
    measures.treeBar.isShown = isShown;
    tree.Show();
    LayOut();
}

void Explorer::ShowRegions(bool isShown) {
    measures.regionBar.isShown = isShown && AllowsRegions();
    ShowWindow(regions.Window(), measures.regionBar.isShown ? SW_SHOW : SW_HIDE);
    LayOut();
}

void Explorer::TurnViews() {
    const bool hasTree = measures.treeBar.isShown, hasRegions = measures.regionBar.isShown;
    if (!AllowsRegions() || HasStyle(QVEXPS_TREEBUTTON))
        ShowTree(!hasTree);
    else if (hasTree == hasRegions)
        ShowTree(!hasTree);
    else
        ShowRegions(hasTree);
}

void Explorer::SetView(ExplorerView wanted) {
    view = wanted;
    list.ReadColumns();
    list.SetViewStyle();
    list.Show(list.Shown());
}

void Explorer::PressReturn() {
    if (address.HasFocus())
        address.GoToText();
    else if (const HWND edit = TreeView_GetEditControl(tree.Window()))
        SendMessage(edit, WM_KEYDOWN, VK_RETURN, 0);
    else if (HasFocusIn(PaneList))
        list.Open();
}

void Explorer::PressEscape() {
    if (!tree.CancelEdit() && address.HasFocus()) address.CloseList();
    drag.Cancel();
}

void Explorer::Command(UINT command) {
    switch (command) {
        case IDOK:
            return PressReturn();
        case IDCANCEL:
            return PressEscape();
        case EXPCMD_UP:
            return GoUp();
        case EXPCMD_REFRESH:
            if (browse.IsRunning()) return;
            tree.CancelEdit();
            list.CancelEdit();
            return tree.Refresh();
        case EXPCMD_NEWFOLDER:
            return MakeNewFolder(false);
        case EXPCMD_DELETE:
            return DeleteSelection();
        case EXPCMD_ADDFAVORITE:
            return AddSelectionToFavorites();
        case EXPCMD_PREVIEW:
            list.StopPreview();
            return list.PreviewNow();
        case EXPCMD_STOPPREVIEW:
            list.StopPreview();
            return;
        case EXPCMD_AUTOPREVIEW:
            previewsItself = toolbar.IsPreviewChecked();
            if (previewsItself)
                list.SchedulePreview();
            else
                list.StopPreview();
            return;
        case EXPCMD_VIEWS:
            return TurnViews();
        case EXPCMD_TREE:
            return ShowTree(!measures.treeBar.isShown);
        case EXPCMD_REGIONS:
            return ShowRegions(!measures.regionBar.isShown);
        case EXPCMD_CAPTION:
            showsCaption = !showsCaption;
            ShowWindow(PaneWindow(PaneCaption), AllowsRegions() && showsCaption ? SW_SHOW : SW_HIDE);
            return LayOut();
        case EXPCMD_DETAILS:
            return SetView(view == ExplorerView::Details && !HasStyle(QVEXPS_LARGEICONS) ? ExplorerView::List
                                                                                         : ExplorerView::Details);
        case EXPCMD_FILTER:
            isFiltering = !isFiltering;
            return tree.Refresh();
        case EXPCMD_RENAME:
            return StartRename();
        case EXPCMD_LISTVIEW:
            return SetView(ExplorerView::List);
        case EXPCMD_LARGEICONS:
            return SetView(HasStyle(QVEXPS_LARGEICONS) ? ExplorerView::LargeIcons : ExplorerView::List);
        default:
            Notify(QVEXPN_COMMAND, {.value = static_cast<LONG_PTR>(command)});
    }
}

void Explorer::StartRename() {
    const bool isInTree = HasFocusIn(PaneTree) || (!HasFocusIn(PaneList) && !list.SelectedCount());
    if (isInTree)
        tree.StartRename(tree.CommandTarget());
    else
        list.StartRename();
}

void Explorer::DeleteSelection() {
    if (HasFocusIn(PaneTree))
        tree.Delete();
    else
        list.Delete();
}

void Explorer::AddSelectionToFavorites() {
    const std::vector<ItemPlace> items =
        HasFocusIn(PaneTree) ? std::vector<ItemPlace>{PlaceOf(tree.CommandTarget())} : list.Selected();
    if (AddFavorites(items)) tree.Refresh();
}

void Explorer::MakeNewFolder(bool isInSelection) {
    if (IsFrozen()) return;
    if (isInSelection) OpenFolder(list.SelectedOne());
    const std::shared_ptr<Folder> folder = tree.Selected();
    const _EXPITEM* const own = folder ? folder->Own() : nullptr;
    if (!own || own->flags & EXPF_NONEWFOLDER || !folder->IsListed()) return;
    std::string itemAddress = AddressOf(PlaceOf(folder));
    const LONG before = folder->Count();
    if (!folder->Own()) return;
    _EXPMSG message{.code = EXPMSG_NEWFOLDER,
                    .hwnd = window,
                    .items = folder->Items(),
                    .value = reinterpret_cast<LONG_PTR>(folder->Own()->data),
                    .text1 = itemAddress.data()};
    if (Ask(message) != 0 || folder->Count() <= before) return;
    tree.AddNewFolder(folder);
    if (list.Shown() == folder) list.AddNewItem(folder->Count());
}

// ---- Messages of the host

bool Explorer::HitTest(POINT screen, EXPHIT& hit) {
    hit.items = nullptr;
    const auto fill = [&](const ItemPlace& place, LONG_PTR handle, bool isInTree) {
        hit.items = place.folder ? place.folder->Items() : nullptr;
        hit.index = place.position;
        hit.handle = handle;
        hit.treePath = isInTree ? hit.path : nullptr;
        if (hit.path) lstrcpyn(hit.path, place.TreePath().c_str(), EXPLORER_PATHROOM);
    };
    const HWND under = WindowFromPoint(screen);
    const bool isInList = under == list.Window() || IsChild(list.Window(), under);
    if (const int row = isInList ? list.RowAt(screen) : -1; row >= 0) {
        fill(list.PlaceOf(row), row, false);
        return true;
    }
    const bool isInTree = under == tree.Window() || IsChild(tree.Window(), under);
    if (const std::shared_ptr<Folder> folder = isInTree ? tree.FolderAt(screen) : nullptr) {
        fill(PlaceOf(folder), reinterpret_cast<LONG_PTR>(folder->handle), true);
        return true;
    }
    if (const std::shared_ptr<Folder> selected = isInList ? tree.Selected() : nullptr)
        fill(PlaceOf(selected), reinterpret_cast<LONG_PTR>(selected->handle), false);
    return false;
}

void Explorer::Refresh(LPCSTR path) {
    if (browse.IsRunning()) return;
    tree.CancelEdit();
    const std::shared_ptr<Folder> selected = tree.Selected();
    if (!path || !*path || !selected) {
        tree.Refresh();
        if (!tree.Selected()) tree.SelectFirst();
        return;
    }
    const std::string file = path, folder = file.substr(0, file.rfind('\\') + 1);
    std::string shown = AddressOf(PlaceOf(selected));
    if (!shown.ends_with('\\')) shown += '\\';
    if (EqualNoCase(folder, shown) || !hasTopBand)
        tree.RefreshFolder(selected);
    else
        GoToTyped(folder);
}

void Explorer::RefreshPath(LPCSTR path) {
    if (browse.IsRunning() || !path || !*path) return;
    if (const std::shared_ptr<Folder> folder = tree.GoTo(path, false, false)) tree.RefreshFolder(folder);
}

/// The first path may be that of a folder, or of a file in one.
void Explorer::SelectPaths(tQVLIST* paths) {
    if (browse.IsRunning() || !paths || !paths->count) return;
    const std::shared_ptr<Folder> before = tree.Selected();
    const std::string first = QvList_Item<char>(paths, 0);
    std::string path = first;
    std::shared_ptr<Folder> folder = tree.GoTo(path, true, true);
    while (!folder && !(path = ParentTreePath(path)).empty()) folder = tree.GoTo(path, true, true);
    if (!folder) {
        tree.Select(before);
        return;
    }
    tree.RefreshFolder(folder);
    if (path == first) {
        SetFocus(tree.Window());
        return;
    }
    list.SelectPaths(paths);
    SetFocus(list.Window());
}

bool Explorer::GetCurrentItem(DWORD_PTR* data, tQVLIST* records) {
    const ItemPlace place = PlaceOf(tree.CommandTarget());
    if (!place.Item()) return false;
    if (data) *data = reinterpret_cast<DWORD_PTR>(place.Item()->data);
    if (records) AddRecord(records, place, EXPSEL_FOCUSED);
    return data || records;
}

void Explorer::SetColumnOrders(const int* orders) {
    if (browse.IsRunning() || !orders) return;
    for (auto& order : columnOrders) {
        std::copy_n(orders, EXPLORER_COLUMNS, order);
        orders += EXPLORER_COLUMNS;
        if (order[0] == order[1])
            for (int column = 0; column < EXPLORER_COLUMNS; ++column) order[column] = column;
    }
    if (view == ExplorerView::Details) list.ApplyColumnOrder();
}

LRESULT Explorer::HandlePrivate(UINT message, WPARAM wParam, LPARAM lParam) {
    auto* const records = reinterpret_cast<tQVLIST*>(lParam);
    switch (message) {
        case QVEXPM_SHOWADDRESS:
            address.ShowEntry(static_cast<int>(wParam));
            return 0;
        case QVEXPM_SETNOTIFYWINDOW:
            host = reinterpret_cast<HWND>(lParam);
            toolbar.MakeAnew();
            LayOut();
            return 0;
        case QVEXPM_GETSTATE:
            GetState(*reinterpret_cast<_initexpwindow*>(lParam));
            return 0;
        case QVEXPM_SETSTATE:
            SetState(*reinterpret_cast<const _initexpwindow*>(lParam));
            return 0;
        case QVEXPM_SETPREVIEWDELAY:
            previewDelay = static_cast<UINT>(lParam);
            return 0;
        case QVEXPM_GETSELECTION:
            return records ? list.AddRecords(records, wParam != 0, false) : 0;
        case QVEXPM_GETALLITEMS:
            return records ? list.AddRecords(records, false, true) : 0;
        case QVEXPM_GETCOLUMNORDERS:
            list.ReadColumns();
            std::memcpy(reinterpret_cast<void*>(lParam), columnOrders, sizeof columnOrders);
            return 0;
        case QVEXPM_SETCOLUMNORDERS:
            SetColumnOrders(reinterpret_cast<const int*>(lParam));
            return 0;
        case QVEXPM_HITTEST:
            return HitTest(PointFromLParam(static_cast<LPARAM>(wParam)), *reinterpret_cast<EXPHIT*>(lParam));
        case QVEXPM_SETDROPHILITE:
            if (wParam)
                drag.MarkFolder(reinterpret_cast<HTREEITEM>(lParam));
            else
                drag.MarkRow(static_cast<int>(lParam));
            return 0;
        case QVEXPM_REFRESH:
            Refresh(reinterpret_cast<LPCSTR>(lParam));
            return 0;
        case QVEXPM_SETHOSTVALUE:
            return AnswerToHostValue;  // nobody asks for the value
        case QVEXPM_GETCURRENTITEM:
            return GetCurrentItem(reinterpret_cast<DWORD_PTR*>(wParam), records);
        case QVEXPM_REFRESHPATH:
            RefreshPath(reinterpret_cast<LPCSTR>(lParam));
            return 0;
        case QVEXPM_RENAME:
            StartRename();
            return 0;
        case QVEXPM_DELETE:
            DeleteSelection();
            return 0;
        case QVEXPM_SELECTALL:
            list.SelectAll();
            return 0;
        case QVEXPM_SELECTPATHS:
            SelectPaths(records);
            return 0;
        case QVEXPM_NEWFOLDER:
            MakeNewFolder(wParam != 0);
            return 0;
        case QVEXPM_ADDFAVORITE:
            AddSelectionToFavorites();
            return 0;
        case QVEXPM_DRAGOVER:
            return drag.HearHost(reinterpret_cast<tQVLIST*>(wParam), PointFromLParam(lParam));
        case QVEXPM_DROP:
        case QVEXPM_DROPEX:
            drag.DropFromHost(reinterpret_cast<tQVLIST*>(wParam), PointFromLParam(lParam), message == QVEXPM_DROPEX);
            return 0;
        case QVEXPM_PREVIEW:
            list.StopPreview();
            if (lParam)
                list.SchedulePreview();
            else
                list.PreviewNow();
            return 0;
        case EXPLORER_BROWSESTEP:
            return browse.Step(reinterpret_cast<FolderListing*>(lParam));
        case EXPLORER_BROWSEDONE:
            EndOpening();
            return 0;
        case EXPLORER_LOOKAGAIN:
            LookAgain();
            return 0;
        default:
            return DefWindowProc(window, message, wParam, lParam);
    }
}

// ---- Messages

LRESULT Explorer::HearPane(const NMHDR& header, LPARAM lParam) {
    switch (header.idFrom) {
        case PaneToolbar:
            return toolbar.Hear(header, lParam);
        case PaneAddress:
            return address.Hear(header, lParam);
        case PaneTree:
            return tree.Hear(header, lParam);
        case PaneList:
            return list.Hear(header, lParam);
        case PaneRegions:
            return regions.Hear(header, lParam);
        default:
            return 0;
    }
}

LRESULT Explorer::DrawItem(UINT message, LPARAM lParam) {
    if (message == WM_MEASUREITEM) {
        _EXPMSG question{.code = EXPMSG_MEASUREITEM,
                         .index = static_cast<LONG_PTR>(reinterpret_cast<const MEASUREITEMSTRUCT*>(lParam)->CtlID),
                         .value = lParam,
                         .text1 = reinterpret_cast<char*>(list.Window())};
        return Ask(question) >= 0;
    }
    const std::shared_ptr<Folder> shown = list.Shown();
    if (!shown) return TRUE;
    _EXPMSG order{.code = EXPMSG_DRAWITEM,
                  .items = shown->Items(),
                  .index = static_cast<LONG_PTR>(reinterpret_cast<const DRAWITEMSTRUCT*>(lParam)->itemData),
                  .value = lParam};
    if (shown->At(static_cast<LONG>(order.index))) Ask(order);
    return TRUE;
}

LRESULT Explorer::Handle(UINT message, WPARAM wParam, LPARAM lParam) {
    if (message == WM_CREATE) return Create(*reinterpret_cast<const CREATESTRUCT*>(lParam)) ? 0 : -1;
    if (!storage && message != WM_DESTROY) return DefWindowProc(window, message, wParam, lParam);
    switch (message) {
        case WM_DESTROY:
            Destroy();
            return 0;
        case WM_SIZE:
            if (lParam) LayOut();
            return 0;
        case WM_SETFOCUS: {
            const int usual = measures.treeBar.isShown ? PaneTree : PaneList;
            const HWND last = PaneWindow(lastPane_ ? lastPane_ : usual);
            SetFocus(IsWindowVisible(last) ? last : PaneWindow(usual));
            return 0;
        }
        case WM_KILLFOCUS:
            UpdateToolbarLater();
            return 0;
        case WM_ERASEBKGND: {
            RECT client{};
            GetClientRect(window, &client);
            FillRect(reinterpret_cast<HDC>(wParam), &client, QvGetUIBrush(COLOR_BTNFACE));
            return 1;
        }
        case WM_SYSCOLORCHANGE:
            for (int pane = PaneToolbar; pane <= PaneRegions; ++pane)
                SendMessage(PaneWindow(pane), message, wParam, lParam);
            return 0;
        case WM_TIMER:
            if (wParam == PaneList) list.OnTimer();
            return 0;
        case WM_NOTIFY: {
            const auto& header = *reinterpret_cast<const NMHDR*>(lParam);
            if (header.code == TTN_NEEDTEXT) {
                _EXPNOTIFY question{.data = lParam};
                question.hwndFrom = window;
                question.idFrom = header.idFrom;
                question.code = QVEXPN_GETTOOLTIP;
                return SendMessage(host, WM_NOTIFY, static_cast<WPARAM>(id_), reinterpret_cast<LPARAM>(&question));
            }
            return HearPane(header, lParam);
        }
        case WM_DRAWITEM:
        case WM_MEASUREITEM:
            return DrawItem(message, lParam);
        case WM_CONTEXTMENU:
            return 0;
        case WM_KEYDOWN:
        case WM_KEYUP:
            if (wParam == VK_SHIFT || wParam == VK_CONTROL) drag.LookAgain();
            if (message == WM_KEYDOWN && wParam == VK_ESCAPE) drag.Cancel();
            return 0;
        case WM_MENUSELECT:
        case WM_ENTERIDLE:
            return SendMessage(host, message, wParam, lParam);
        case WM_SETCURSOR:
            if (drag.IsOn() || (reinterpret_cast<HWND>(wParam) == window && SetBarCursor())) return TRUE;
            break;
        case WM_MOUSEMOVE:
        case WM_LBUTTONDOWN:
        case WM_LBUTTONUP:
        case WM_RBUTTONDOWN:
        case WM_RBUTTONUP:
            if (HandleMouse(message, PointFromLParam(lParam))) return 0;
            break;
        case WM_CANCELMODE:
        case WM_CAPTURECHANGED:
            draggedBar_ = Bar::None;
            drag.Cancel();
            return 0;
        case WM_MBUTTONDOWN:
            StartScrolling(PointFromLParam(lParam));
            return 0;
        case WM_MBUTTONUP:
            QvWheel_AutoScrollTerminate(&scrolling_);
            return 0;
        case WM_MOUSEWHEEL:
            return TurnWheel(wParam, lParam);
        case WM_COMMAND:
            if (HIWORD(wParam) == 0)
                Command(LOWORD(wParam));
            else if (LOWORD(wParam) == PaneAddress)
                address.HearCommand(HIWORD(wParam));
            return 0;
        default:
            break;
    }
    return HandlePrivate(message, wParam, lParam);
}
