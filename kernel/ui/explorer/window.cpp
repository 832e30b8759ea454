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

// The window itself: its life, its messages and its commands.

namespace {

constexpr UINT TreeBarCursor = 11, RegionBarCursor = 12;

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
    tree.Forget();
    storage.Reset();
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

void Explorer::CancelDrag() {
    drag.Cancel();
    if (draggedBar_ == Bar::None) return;
    WantedOf(std::exchange(draggedBar_, Bar::None)) = wantedBefore_;
    LayOut();
    if (GetCapture() == window) ReleaseCapture();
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
            wantedBefore_ = WantedOf(draggedBar_);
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
    ClientToScreen(window, &point);
    const HWND pane = WindowFromPoint(point);
    ScreenToClient(pane, &point);
    scrolling_ = {.window = pane,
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
    CancelDrag();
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
    if (!folder->Own() || itemAddress.empty()) return;
    _EXPMSG message{.code = EXPMSG_NEWFOLDER,
                    .hwnd = window,
                    .items = folder->Items(),
                    .value = reinterpret_cast<LONG_PTR>(folder->Own()->data),
                    .text1 = itemAddress.data()};
    if (Ask(message) != 0 || folder->Count() <= before) return;
    tree.AddNewFolder(folder);
    if (list.Shown() == folder) list.AddNewItem(folder->Count());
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
                question.idFrom = header.idFrom;
                question.code = QVEXPN_GETTOOLTIP;
                return Tell(question);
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
            if (message == WM_KEYDOWN && wParam == VK_ESCAPE) CancelDrag();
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
            CancelDrag();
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
