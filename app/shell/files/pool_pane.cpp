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
    void LoadSettings();
    void SaveSettings() override;
    ListSettings CurrentSettings() const;

    void Create();
    void LayOut() const;
    void Refresh(DWORD changes);
    void ShowStreams() const;
    void PaintStreams() const;

    HWND View() const { return showsGrid ? grid.Window() : list; }
    std::vector<ConversionItem*> SelectedItems() const;
    ConversionItem* CurrentItem() const;
    void Select(const std::vector<ConversionItem*>& items, const ConversionItem* current);

    void ShowView(bool isGrid);
    void OnCommand(UINT command);
    void RunCommand(UINT command, const PoolChoice& choice);
    void ShowContextMenu(POINT screen);
    void ShowMenuByKey(POINT screen);

    bool BeginDrag(bool leftButton);
    void OnDragMessage(UINT message);
    void EndDrag();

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

std::vector<ConversionItem*> FilesPane::SelectedItems() const {
    return showsGrid ? grid.Selection() : PoolList_Selection(list);
}

ConversionItem* FilesPane::CurrentItem() const { return showsGrid ? grid.Current() : PoolList_Focused(list); }

void FilesPane::ShowStreams() const { InvalidateRect(strip, nullptr, FALSE); }

// ---- Commands

void FilesPane::Select(const std::vector<ConversionItem*>& items, const ConversionItem* current) {
    if (showsGrid)
        grid.Select(items, current);
    else
        PoolList_Select(list, items, current);
}

void FilesPane::ShowView(bool isGrid) {
    const std::vector<ConversionItem*> selected = SelectedItems();
    const ConversionItem* const current = CurrentItem();
    showsGrid = isGrid;
    Select(selected, current);
    ShowWindow(isGrid ? list : grid.Window(), SW_HIDE);
    ShowWindow(View(), SW_SHOW);
    SetFocus(View());
}

void FilesPane::RunCommand(UINT command, const PoolChoice& choice) {
    const HWND streams = strip;  // a message box may outlive the pane
    switch (command) {
        case ToggleLines:
            grid.ToggleLines();
            break;
        case AutoSizeColumns:
            grid.FitColumns();
            break;
        case ShowGrid:
            ShowView(true);
            break;
        case ShowList:
            ShowView(false);
            break;
        case ToggleView:
            ShowView(!showsGrid);
            break;
        case COMMAND_PREVIEW:
            if (const ConversionItem* const item = MediaPool_FindItemByCookie(choice.current)) Preview_Start(*item);
            break;
        case COMMAND_REMOVE:
            awaitsRemoval = !choice.selected.empty();
            [[fallthrough]];
        default:
            if (!PoolCommand_Run(command, choice)) grid.ToggleColumn(command);
    }
    InvalidateRect(streams, nullptr, FALSE);
}

void FilesPane::OnCommand(UINT command) { RunCommand(command, {SelectedItems(), CurrentItem()}); }

void FilesPane::ShowContextMenu(POINT screen) {
    const HMENU menu = Menu_LoadPopup(showsGrid ? GridMenu : POOLLIST_MENU, 0);
    if (!menu) return;
    const PoolChoice choice(SelectedItems(), CurrentItem());
    for (const UINT command :
         {COMMAND_REMOVE, COMMAND_REMOVECONVERTED, COMMAND_RESET, COMMAND_RESETALL, COMMAND_PREVIEW})
        if (!Command_IsPossible(command)) EnableMenuItem(menu, command, MF_BYCOMMAND | MF_GRAYED);
    PoolCommand_PrepareMenu(menu, CurrentItem());
    grid.MarkMenu(menu);
    const UINT command = Menu_TrackPopup(window, menu, &screen, TPM_RIGHTBUTTON);
    if (command) RunCommand(command, choice);  // without one the pane may be gone
}

/// The keyboard names no place: the menu opens in the corner of the list.
void FilesPane::ShowMenuByKey(POINT screen) {
    if (screen.x == -1 && screen.y == -1) {
        screen = {};
        ClientToScreen(list, &screen);
    }
    ShowContextMenu(screen);
}

// ---- Drags that begin here

void FilesPane::EndDrag() {
    dragged.reset();
    if (GetCapture() == content) ReleaseCapture();
}

bool FilesPane::BeginDrag(bool leftButton) {
    auto files = std::make_unique<OpenList>();
    for (const ConversionItem* item : SelectedItems())
        if (item->record && !item->record->isOffline) OpenList_AddPath(*files, item->record->path);
    if (!DragDrop_Begin(frame, *files, PANE_FILES)) return false;
    dragged = std::move(files);
    isLeftDrag = leftButton;
    SetCapture(content);
    return true;
}

void FilesPane::OnDragMessage(UINT message) {
    POINT screen;
    GetCursorPos(&screen);
    const bool ends = message == (isLeftDrag ? WM_LBUTTONUP : WM_RBUTTONUP);
    if (ends) {
        const std::unique_ptr<OpenList> files = std::move(dragged);
        const HWND view = View();
        EndDrag();
        DragDrop_Drop(frame, *files, screen, !isLeftDrag);
        // A hand that shakes while it presses the right button wants the menu.
        if (message == WM_RBUTTONUP && WindowFromPoint(screen) == view) ShowContextMenu(screen);
    } else if (message == WM_RBUTTONDOWN) {
        DragDrop_EndInternal(frame, screen);
    } else if (message == WM_MOUSEMOVE) {
        SetCursor(QvGetUICursor(static_cast<UINT>(DragDrop_Over(frame, *dragged, screen))));
    }
}

// ---- Windows

void FilesPane::LayOut() const {
    RECT client;
    GetClientRect(content, &client);
    const int line = QvGetUIFontSize(QVFONT_UI)->cy;
    const int stripTop = std::max<int>(client.bottom - 2 * (line + 1) - 2 * StripMargin, 0);
    for (const HWND view : {grid.Window(), list}) MoveWindow(view, 0, 0, client.right, stripTop, TRUE);
    MoveWindow(strip, 0, stripTop, client.right, client.bottom - stripTop, TRUE);
}

void FilesPane::Refresh(DWORD changes) {
    if (!(changes & (CHANGE_ITEMS | CHANGE_ROWS | CHANGE_FILES))) return;
    // Files change their places in the queue without the list being sorted anew.
    if (MediaPool_Sort().column == COLUMN_ORDER) MediaPool_SortItems();
    grid.Refresh();
    if (changes & CHANGE_ITEMS) PoolList_Fill(list);
    InvalidateRect(list, nullptr, FALSE);  // a name says by its colour what has become of its file
    // Whoever removes files goes on with their neighbour. What a batch removes gives nothing away: the next Delete
    // would hit a file that nobody chose.
    if ((changes & CHANGE_ITEMS) && std::exchange(awaitsRemoval, false) && SelectedItems().empty())
        if (ConversionItem* const neighbour = CurrentItem()) Select({neighbour}, neighbour);
    ShowStreams();
}

void FilesPane::Create() {
    // First: what the views tell repaints it.
    strip = CreateWindowEx(WS_EX_NOPARENTNOTIFY, StripClass, "", WS_CHILD | WS_VISIBLE, 0, 0, 0, 0, content,
                           ChildId(StripId), program.instance, nullptr);
    SetWindowLong(strip, GWL_USERDATA, reinterpret_cast<LONG_PTR>(this));
    list = PoolList_Create(content, ListId);
    grid.Create(content, GridId);
    Refresh(CHANGE_ITEMS);
    ShowWindow(View(), SW_SHOWNA);
}

void FilesPane::PaintStreams() const {
    PAINTSTRUCT paint;
    const HDC dc = BeginPaint(strip, &paint);
    RECT line;
    GetClientRect(strip, &line);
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
    EndPaint(strip, &paint);
}

LRESULT StripWndProc(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    if (message == WM_ERASEBKGND) return TRUE;
    if (message != WM_PAINT) return DefWindowProc(window, message, wParam, lParam);
    reinterpret_cast<const FilesPane*>(GetWindowLong(window, GWL_USERDATA))->PaintStreams();
    return 0;
}

void FilesPane::LoadSettings() {
    if (QvGetMetric(program.settings, LayoutVersionId) != LayoutVersion) return;
    PoolSort& sort = MediaPool_Sort();
    grid.Load();
    sort.column = QvGetMetricEx(program.settings, SortColumnId, 0, POOLCOLUMN_COUNT - 1, COLUMN_NAME);
    sort.isAscending = QvGetMetricBool(program.settings, SortAscendingId, TRUE);
    sort.secondColumn = QvGetMetricEx(program.settings, SecondColumnId, 0, POOLCOLUMN_NONE, POOLCOLUMN_NONE);
    sort.isSecondAscending = QvGetMetricBool(program.settings, SecondAscendingId, TRUE);
    showsGrid = QvGetMetricBool(program.settings, GridViewId, TRUE);
}

ListSettings FilesPane::CurrentSettings() const {
    const PoolSort& sort = MediaPool_Sort();
    return {{{SortColumnId, sort.column},
             {SortAscendingId, sort.isAscending},
             {SecondColumnId, sort.secondColumn},
             {SecondAscendingId, sort.isSecondAscending},
             {GridViewId, showsGrid}}};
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

LRESULT OnPaneMessage(Pane& pane, UINT message, WPARAM wParam, LPARAM lParam) {
    auto& files = static_cast<FilesPane&>(pane);
    switch (message) {
        case WM_SETFOCUS:
            SetFocus(files.View());
            return 0;
        case WM_COMMAND:
            if (lParam && LOWORD(wParam) == COMMAND_REMOVE && files.removeButton.IsSecondClick()) return 0;
            files.OnCommand(LOWORD(wParam));
            return 0;
        case PANE_CHANGED:
            files.Refresh(static_cast<DWORD>(wParam));
            return 0;
        case PANE_CANREMOVE:
            return TRUE;
        case PANE_CANRESET: {
            const ConversionItem* const item = files.CurrentItem();
            return item && item->record && !item->IsWaiting() && !item->IsRunning();
        }
        case PANE_CANPREVIEW: {
            const ConversionItem* const item = files.CurrentItem();
            return item && item->IsWaiting() && !Batch_IsRunning();
        }
        default:
            return Pane_Default(pane, message, wParam, lParam);
    }
}

LRESULT OnContentMessage(Pane& pane, HWND content, UINT message, WPARAM wParam, LPARAM lParam) {
    auto& files = static_cast<FilesPane&>(pane);
    switch (message) {
        case WM_CREATE:
            files.Create();
            return 0;
        case WM_SIZE:
            files.LayOut();
            return 0;
        case WM_NOTIFY: {
            const auto* const header = reinterpret_cast<const NMHDR*>(lParam);
            return header->hwndFrom == files.list ? PoolList_OnNotify(header, files.events)
                                                  : files.grid.OnNotify(header);
        }
        case WM_MOUSEMOVE:
        case WM_LBUTTONUP:
        case WM_RBUTTONDOWN:
        case WM_RBUTTONUP:
            if (files.dragged) files.OnDragMessage(message);
            return 0;
        case WM_CAPTURECHANGED:
        case WM_CANCELMODE:
            if (files.dragged) {
                DragDrop_Cancel(pane.frame);
                files.dragged.reset();
            }
            return 0;
        case WM_CONTEXTMENU:
            if (reinterpret_cast<HWND>(wParam) == files.list) files.ShowMenuByKey(PointFromLParam(lParam));
            return 0;
        case WM_DROPFILES:
            Frame_OnDropFiles(pane.frame, content, reinterpret_cast<HANDLE>(wParam));
            return 0;
        default:
            return DefWindowProc(content, message, wParam, lParam);
    }
}

/// What is dropped here joins the list as it does anywhere in the frame.
LRESULT OnDrop(Pane& pane, OpenList* dropped, POINT screen, int mode) {
    const auto& files = static_cast<const FilesPane&>(pane);
    if (mode != DROP_HOVER) return FALSE;
    const bool isOwn = dropped == files.dragged.get();
    return !isOwn && WindowFromPoint(screen) == files.View() ? ListCursor : IDC_NO;
}

constexpr PaneDescriptor Descriptor{
    .message = OnPaneMessage, .contentClass = ParentClass, .contentMessage = OnContentMessage, .drop = OnDrop};

FilesPane::FilesPane() : Pane(Descriptor, PANE_FILES) {
    events = {.onCurrentFile = [this] { ShowStreams(); },
              .run = [this](UINT command) { OnCommand(command); },
              .showMenu = [this](POINT screen) { ShowContextMenu(screen); },
              .beginDrag = [this](bool leftButton) { return BeginDrag(leftButton); }};
    LoadSettings();
    known = CurrentSettings();
}

FilesPane::~FilesPane() { FilesPane::SaveSettings(); }

}  // namespace

BOOL MediaPool_RegisterClasses(HINSTANCE instance) {
    WNDCLASS description{.lpfnWndProc = Pane_ContentProc,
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
    if (Pane* const pane = Frame_FindPaneById(frame, PANE_FILES))
        Pane_BringToFront(*pane);
    else if (!Pane_Create(frame, std::make_unique<FilesPane>(), ProgramText(TEXT_FILESTOCONVERT), isByKey))
        return E_OUTOFMEMORY;
    return S_OK;
}
