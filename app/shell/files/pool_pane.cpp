#include "app/shell/files/pool_pane.h"

#include <algorithm>
#include <array>
#include <utility>

#include "app/command_ids.h"
#include "app/conversion/batch.h"
#include "app/files/pool_commands.h"
#include "app/files/pool_grid_view.h"
#include "app/files/pool_list_view.h"
#include "app/program_texts.h"
#include "app/shell/commands/command_table.h"
#include "app/shell/commands/menus.h"
#include "app/shell/files/preview.h"
#include "app/shell/frame/drop_target.h"
#include "app/shell/toolbars/toolbars.h"
#include "kernel/ui/ui_cursors.h"
#include "kernel/ui/ui_resources.h"
#include "kernel/ui/window_tools.h"
#include "platform/base/registry.h"
#include "platform/window/dialog.h"

namespace {

constexpr char ParentClass[] = "Tarvex.MediaPoolParent";
constexpr char StripClass[] = "Tarvex.MediaPoolStatus";
constexpr int GridId = 65001;
constexpr int ListId = 65002;
constexpr int StripId = 65003;
constexpr UINT GridMenu = 389;

constexpr LONG LayoutVersionId = 3711;
constexpr DWORD LayoutVersion = 50;
constexpr LONG SortColumnId = 3702;
constexpr LONG SortAscendingId = 3703;
constexpr LONG SecondColumnId = 3704;
constexpr LONG SecondAscendingId = 3705;
constexpr LONG GridViewId = 3706;

constexpr UINT ShowList = 40142;
constexpr UINT ShowGrid = 40143;
constexpr UINT ToggleLines = 40149;
constexpr UINT AutoSizeColumns = 40177;
constexpr UINT ToggleView = 65005;

constexpr UINT ListCursor = 16;
constexpr int StripMargin = 4;

/// How the list is sorted and shown, as it is stored.
using ListSettings = std::array<std::pair<LONG, DWORD>, 5>;

struct FilesPane : Pane {
    FilesPane();
    ~FilesPane() override;
    void SaveSettings() override;

    PoolViewEvents events;
    PoolGridView grid{events};
    HWND list = nullptr;
    HWND strip = nullptr;
    bool showsGrid = true;
    ListSettings known{};        ///< as stored or read last
    bool awaitsRemoval = false;  ///< of files that the user removes
    DoubleClickGuard removeButton;

    std::unique_ptr<OpenList> dragged;  ///< while a drag that began here goes on
    bool isLeftDrag = false;
};
FilesPane* pane = nullptr;

HWND View() { return pane->showsGrid ? pane->grid.Window() : pane->list; }

std::vector<ConversionItem*> SelectedItems() {
    return pane->showsGrid ? pane->grid.Selection() : PoolList_Selection(pane->list);
}

ConversionItem* CurrentItem() { return pane->showsGrid ? pane->grid.Current() : PoolList_Focused(pane->list); }

void ShowStreams() { InvalidateRect(pane->strip, nullptr, FALSE); }

// ---- Commands

void Select(const std::vector<ConversionItem*>& items, const ConversionItem* current) {
    if (pane->showsGrid)
        pane->grid.Select(items, current);
    else
        PoolList_Select(pane->list, items, current);
}

void ShowView(bool grid) {
    const std::vector<ConversionItem*> selected = SelectedItems();
    const ConversionItem* const current = CurrentItem();
    pane->showsGrid = grid;
    Select(selected, current);
    ShowWindow(grid ? pane->list : pane->grid.Window(), SW_HIDE);
    ShowWindow(View(), SW_SHOW);
    SetFocus(View());
}

void RunCommand(UINT command, const PoolChoice& choice) {
    switch (command) {
        case ToggleLines:
            pane->grid.ToggleLines();
            break;
        case AutoSizeColumns:
            pane->grid.FitColumns();
            break;
        case ShowGrid:
            ShowView(true);
            break;
        case ShowList:
            ShowView(false);
            break;
        case ToggleView:
            ShowView(!pane->showsGrid);
            break;
        case COMMAND_PREVIEW:
            if (const ConversionItem* const item = MediaPool_FindItemByCookie(choice.current)) Preview_Start(*item);
            break;
        case COMMAND_REMOVE:
            pane->awaitsRemoval = !choice.selected.empty();
            [[fallthrough]];
        default:
            if (!PoolCommand_Run(command, choice)) pane->grid.ToggleColumn(command);
    }
    if (pane) ShowStreams();  // a message box may have outlived it
}

void OnCommand(UINT command) { RunCommand(command, {SelectedItems(), CurrentItem()}); }

void ShowContextMenu(POINT screen) {
    const HMENU menu = Menu_LoadPopup(pane->showsGrid ? GridMenu : POOLLIST_MENU, 0);
    if (!menu) return;
    const PoolChoice choice(SelectedItems(), CurrentItem());
    for (const UINT command :
         {COMMAND_REMOVE, COMMAND_REMOVECONVERTED, COMMAND_RESET, COMMAND_RESETALL, COMMAND_PREVIEW})
        if (!Command_IsPossible(command)) EnableMenuItem(menu, command, MF_BYCOMMAND | MF_GRAYED);
    PoolCommand_PrepareMenu(menu, CurrentItem());
    pane->grid.MarkMenu(menu);
    const UINT command = Menu_TrackPopup(pane->window, menu, &screen, TPM_RIGHTBUTTON);
    if (command && pane) RunCommand(command, choice);
}

/// The keyboard names no place: the menu opens in the corner of the list.
void ShowMenuByKey(POINT screen) {
    if (screen.x == -1 && screen.y == -1) {
        screen = {};
        ClientToScreen(pane->list, &screen);
    }
    ShowContextMenu(screen);
}

// ---- Drags that begin here

void EndDrag() {
    pane->dragged.reset();
    if (GetCapture() == pane->content) ReleaseCapture();
}

bool BeginDrag(bool leftButton) {
    auto files = std::make_unique<OpenList>();
    for (const ConversionItem* item : SelectedItems())
        if (item->record && !item->record->isOffline) OpenList_AddPath(*files, item->record->path);
    if (!DragDrop_Begin(program.frameState, *files, PANE_FILES)) return false;
    pane->dragged = std::move(files);
    pane->isLeftDrag = leftButton;
    SetCapture(pane->content);
    return true;
}

void OnDragMessage(UINT message) {
    POINT screen;
    GetCursorPos(&screen);
    const bool ends = message == (pane->isLeftDrag ? WM_LBUTTONUP : WM_RBUTTONUP);
    if (ends) {
        const std::unique_ptr<OpenList> files = std::move(pane->dragged);
        EndDrag();
        DragDrop_Drop(program.frameState, *files, screen, !pane->isLeftDrag);
        // A hand that shakes while it presses the right button wants the menu.
        if (!pane->isLeftDrag && WindowFromPoint(screen) == View()) ShowContextMenu(screen);
    } else if (message == WM_RBUTTONDOWN) {
        DragDrop_EndInternal(program.frameState, screen);
    } else if (message == WM_MOUSEMOVE) {
        SetCursor(QvGetUICursor(static_cast<UINT>(DragDrop_Over(program.frameState, *pane->dragged, screen))));
    }
}

// ---- Windows

void LayOut(HWND parent) {
    RECT client;
    GetClientRect(parent, &client);
    const int line = QvGetUIFontSize(QVFONT_UI)->cy;
    const int stripTop = std::max<int>(client.bottom - 2 * (line + 1) - 2 * StripMargin, 0);
    for (const HWND view : {pane->grid.Window(), pane->list}) MoveWindow(view, 0, 0, client.right, stripTop, TRUE);
    MoveWindow(pane->strip, 0, stripTop, client.right, client.bottom - stripTop, TRUE);
}

void Refresh(DWORD changes) {
    if (!(changes & (CHANGE_ITEMS | CHANGE_ROWS | CHANGE_FILES))) return;
    // Files change their places in the queue without the list being sorted anew.
    if (MediaPool_Sort().column == COLUMN_ORDER) MediaPool_SortItems();
    pane->grid.Refresh();
    if (changes & CHANGE_ITEMS) PoolList_Fill(pane->list);
    InvalidateRect(pane->list, nullptr, FALSE);  // a name says by its colour what has become of its file
    // Whoever removes files goes on with their neighbour. What a batch removes gives nothing away: the next Delete
    // would hit a file that nobody chose.
    if ((changes & CHANGE_ITEMS) && std::exchange(pane->awaitsRemoval, false) && SelectedItems().empty())
        if (ConversionItem* const neighbour = CurrentItem()) Select({neighbour}, neighbour);
    ShowStreams();
}

void OnCreate(HWND parent) {
    pane->content = parent;
    // First: what the views tell repaints it.
    pane->strip = CreateWindowEx(WS_EX_NOPARENTNOTIFY, StripClass, "", WS_CHILD | WS_VISIBLE, 0, 0, 0, 0, parent,
                                 ChildId(StripId), program.instance, nullptr);
    pane->list = PoolList_Create(parent, ListId);
    pane->grid.Create(parent, GridId);
    Refresh(CHANGE_ITEMS);
    ShowWindow(View(), SW_SHOWNA);
}

LRESULT ParentWndProc(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    switch (message) {
        case WM_CREATE:
            OnCreate(window);
            return 0;
        case WM_SIZE:
            LayOut(window);
            return 0;
        case WM_NOTIFY: {
            const auto* const header = reinterpret_cast<const NMHDR*>(lParam);
            return header->hwndFrom == pane->list ? PoolList_OnNotify(header, pane->events)
                                                  : pane->grid.OnNotify(header);
        }
        case WM_MOUSEMOVE:
        case WM_LBUTTONUP:
        case WM_RBUTTONDOWN:
        case WM_RBUTTONUP:
            if (pane->dragged) OnDragMessage(message);
            return 0;
        case WM_CAPTURECHANGED:
        case WM_CANCELMODE:
            if (pane->dragged) {
                DragDrop_Cancel(program.frameState);
                pane->dragged.reset();
            }
            return 0;
        case WM_CONTEXTMENU:
            if (reinterpret_cast<HWND>(wParam) == pane->list) ShowMenuByKey(PointFromLParam(lParam));
            return 0;
        case WM_DROPFILES:
            Frame_OnDropFiles(program.frameState, window, reinterpret_cast<HANDLE>(wParam));
            return 0;
        default:
            return DefWindowProc(window, message, wParam, lParam);
    }
}

void PaintStreams(HWND window) {
    PAINTSTRUCT paint;
    const HDC dc = BeginPaint(window, &paint);
    RECT line;
    GetClientRect(window, &line);
    SelectObject(dc, QvGetUIFont(QVFONT_UI));
    SetTextColor(dc, GetSysColor(COLOR_BTNTEXT));
    SetBkColor(dc, GetSysColor(COLOR_BTNFACE));
    const ConversionItem* const item = CurrentItem();
    const int height = QvGetUIFontSize(QVFONT_UI)->cy + 1, bottom = line.bottom;
    for (std::size_t i = 0; i < 2; ++i) {
        const std::string text =
            item && item->details && i < item->details->lines.size() ? item->details->lines[i] : "";
        const int top = StripMargin + static_cast<int>(i) * height;
        line.bottom = i == 0 ? top + height : bottom;
        FillRect(dc, &line, GetSysColorBrush(COLOR_BTNFACE));
        RECT place{2 * StripMargin, top, line.right - StripMargin, line.bottom};
        DrawText(dc, text.c_str(), -1, &place, DT_SINGLELINE | DT_NOPREFIX | DT_END_ELLIPSIS);
        line.top = line.bottom;
    }
    EndPaint(window, &paint);
}

LRESULT StripWndProc(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    if (message == WM_ERASEBKGND) return TRUE;
    if (message != WM_PAINT) return DefWindowProc(window, message, wParam, lParam);
    PaintStreams(window);
    return 0;
}

void LoadSettings() {
    if (QvGetMetric(program.settings, LayoutVersionId) != LayoutVersion) return;
    PoolSort& sort = MediaPool_Sort();
    pane->grid.Load();
    sort.column = QvGetMetricEx(program.settings, SortColumnId, 0, POOLCOLUMN_COUNT - 1, COLUMN_NAME);
    sort.isAscending = QvGetMetricBool(program.settings, SortAscendingId, TRUE);
    sort.secondColumn = QvGetMetricEx(program.settings, SecondColumnId, 0, POOLCOLUMN_NONE, POOLCOLUMN_NONE);
    sort.isSecondAscending = QvGetMetricBool(program.settings, SecondAscendingId, TRUE);
    pane->showsGrid = QvGetMetricBool(program.settings, GridViewId, TRUE);
}

ListSettings CurrentSettings() {
    const PoolSort& sort = MediaPool_Sort();
    return {{{SortColumnId, sort.column},
             {SortAscendingId, sort.isAscending},
             {SecondColumnId, sort.secondColumn},
             {SecondAscendingId, sort.isSecondAscending},
             {GridViewId, pane->showsGrid}}};
}

void FilesPane::SaveSettings() {
    grid.Save();
    const ListSettings settings = CurrentSettings();
    std::vector<QVMETRICVALUE> values{{LayoutVersionId, REG_DWORD, &LayoutVersion, sizeof LayoutVersion}};
    // What another window has stored meanwhile stays.
    if (settings != known)
        for (const auto& [id, number] : settings) values.push_back({id, REG_DWORD, &number, sizeof number});
    if (SUCCEEDED(QvSetMetrics(program.settings, values.data(), static_cast<LONG>(values.size())))) known = settings;
}

LRESULT OnPaneMessage(Pane&, UINT message, WPARAM wParam, LPARAM lParam) {
    switch (message) {
        case WM_SETFOCUS:
            SetFocus(View());
            return 0;
        case WM_COMMAND:
            if (lParam && LOWORD(wParam) == COMMAND_REMOVE && pane->removeButton.IsSecondClick()) return 0;
            OnCommand(LOWORD(wParam));
            return 0;
        case PANE_CHANGED:
            Refresh(static_cast<DWORD>(wParam));
            return 0;
        case PANE_CANREMOVE:
            return TRUE;
        case PANE_CANRESET: {
            const ConversionItem* const item = CurrentItem();
            return item && item->record && !item->IsWaiting() && !item->IsRunning();
        }
        case PANE_CANPREVIEW: {
            const ConversionItem* const item = CurrentItem();
            return item && item->IsWaiting() && !Batch_IsRunning();
        }
        default:
            return Pane_Default(*pane, message, wParam, lParam);
    }
}

/// What is dropped here joins the list as it does anywhere in the frame.
LRESULT OnDrop(Pane&, OpenList* files, POINT screen, int mode) {
    if (mode != DROP_HOVER) return FALSE;
    const bool isOwn = files == pane->dragged.get();
    return !isOwn && WindowFromPoint(screen) == View() ? ListCursor : IDC_NO;
}

constexpr PaneDescriptor Descriptor{.message = OnPaneMessage, .contentClass = ParentClass, .drop = OnDrop};

FilesPane::FilesPane() : Pane(Descriptor, PANE_FILES) {
    pane = this;
    events = {.onCurrentFile = ShowStreams, .run = OnCommand, .showMenu = ShowContextMenu, .beginDrag = BeginDrag};
    LoadSettings();
    known = CurrentSettings();
}

FilesPane::~FilesPane() {
    FilesPane::SaveSettings();
    pane = nullptr;
}

}  // namespace

BOOL MediaPool_RegisterClasses(HINSTANCE instance) {
    WNDCLASS description{.lpfnWndProc = ParentWndProc,
                         .hInstance = instance,
                         .hCursor = QvGetUICursor(IDC_ARROW),
                         .hbrBackground = reinterpret_cast<HBRUSH>(COLOR_BTNFACE + 1),
                         .lpszClassName = ParentClass};
    if (!QvRegisterClass(&description)) return FALSE;
    description.style = CS_HREDRAW;  // long texts end elsewhere
    description.lpfnWndProc = StripWndProc;
    description.lpszClassName = StripClass;
    return QvRegisterClass(&description) != 0;
}

BOOL MediaPool_UnregisterClasses(HINSTANCE instance) {
    return QvUnregisterClass(ParentClass, instance) && QvUnregisterClass(StripClass, instance);
}

HRESULT MediaPool_ShowPane(FrameState* frame, bool isByKey) {
    if (pane)
        Pane_BringToFront(*pane);
    else if (!Pane_Create(frame, std::make_unique<FilesPane>(), ProgramText(TEXT_FILESTOCONVERT), isByKey))
        return E_OUTOFMEMORY;
    return S_OK;
}
