#include "app/files/pool_pane.h"

#include <algorithm>
#include <cstring>

#include "app/conversion/queue.h"
#include "app/files/pool_columns.h"
#include "app/files/pool_icons.h"
#include "app/files/pool_list_view.h"
#include "app/program_texts.h"
#include "app/shell/command_ids.h"
#include "app/shell/command_table.h"
#include "app/shell/drop_target.h"
#include "kernel/controls/spread/spread.h"
#include "kernel/runtime/errors.h"
#include "kernel/runtime/path.h"
#include "kernel/ui/msgbox.h"
#include "kernel/ui/ui_cursors.h"
#include "kernel/ui/ui_resources.h"
#include "kernel/ui/window_tools.h"
#include "platform/shell/open_document.h"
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
constexpr LONG GridLinesId = 3708;

constexpr UINT ShowList = 40142;
constexpr UINT ShowGrid = 40143;
constexpr UINT ToggleLines = 40149;
constexpr UINT AutoSizeColumns = 40177;
constexpr UINT ExploreSource = 40179;
constexpr UINT ReorderBySort = 40200;
constexpr UINT PlayDestination = 40206;
constexpr UINT PlaySource = 40207;
constexpr UINT ExploreDestination = 40222;
constexpr UINT ToggleView = 65005;

constexpr DWORD GridStyle = QVSPS_SIZECOLUMNS | QVSPS_ROWSELECT | QVSPS_MULTIROW | QVSPS_DRAGROWS | QVSPS_DRAGCOLUMNS;
constexpr DWORD GridLines = QVSPS_HORZLINES | QVSPS_VERTLINES | QVSPS_SOLIDLINES;
constexpr UINT ListCursor = 16;

struct FilesPane : Pane {
    FilesPane();
    ~FilesPane() override;

    HWND parent = nullptr;  ///< of all that follows; fills the pane's window
    HWND grid = nullptr;
    HWND list = nullptr;
    HWND strip = nullptr;
    bool showsGrid = true;
    bool hasLines = false;
    PoolColumnSet columns;
    PoolIcons icons;

    std::unique_ptr<OpenList> dragged;  ///< while a drag that began here goes on
    bool isLeftDrag = false;
};
FilesPane* pane = nullptr;

HWND View() { return pane->showsGrid ? pane->grid : pane->list; }

std::vector<QVSPREADRANGE> SelectedRanges() {
    std::vector<QVSPREADRANGE> ranges(static_cast<std::size_t>(SendMessage(pane->grid, QVSPM_GETRANGECOUNT, 0, 0)));
    SendMessage(pane->grid, QVSPM_GETRANGES, ranges.size(), reinterpret_cast<LPARAM>(ranges.data()));
    return ranges;
}

std::vector<ConversionItem*> SelectedItems() {
    if (!pane->showsGrid) return PoolList_Selection(pane->list);
    std::vector<ConversionItem*> selected;
    const PoolItems& items = MediaPool_Items();
    for (const QVSPREADRANGE& range : SelectedRanges()) {
        const bool isAll = range.firstRow == QVSPREAD_ALL || range.secondRow == QVSPREAD_ALL;
        const std::size_t first = isAll ? 0 : std::min(range.firstRow, range.secondRow);
        const std::size_t last = isAll ? items.size() : std::size_t{std::max(range.firstRow, range.secondRow)} + 1;
        for (std::size_t row = first; row < std::min(last, items.size()); ++row) selected.push_back(items[row].get());
    }
    return selected;
}

std::vector<MediaFileRecord*> RecordsOf(const std::vector<ConversionItem*>& items) {
    std::vector<MediaFileRecord*> records;
    for (const ConversionItem* item : items)
        if (item->record) records.push_back(item->record);
    return records;
}

ConversionItem* CurrentItem() {
    if (!pane->showsGrid) return PoolList_Focused(pane->list);
    const auto row = static_cast<std::size_t>(LOWORD(SendMessage(pane->grid, QVSPM_GETSELECTION, 0, 0)));
    return row < MediaPool_Items().size() ? MediaPool_Items()[row].get() : nullptr;
}

void ShowStreams() { InvalidateRect(pane->strip, nullptr, FALSE); }

// ---- Commands

void Remove(const std::vector<MediaFileRecord*>& records) {
    const HRESULT hr = Queue_RemoveRecords(records);
    if (hr == E_OUTOFMEMORY)
        QvMsgBox(program.frame, MB_ICONHAND | MB_SYSTEMMODAL, "Out of memory.");
    else if (FAILED(hr))
        QvMsgBox(program.frame, MB_ICONHAND, "Error removing media from project.");
}

void RemoveConverted() {
    std::vector<ConversionItem*> converted;
    for (const auto& item : MediaPool_Items())
        if (item->record && item->record->order == 0 && item->status != ItemStatus::Error)
            converted.push_back(item.get());
    Remove(RecordsOf(converted));
}

std::string FolderOf(const std::string& path) {
    char folder[MAX_PATH]{};
    QvGetPathNameFromFilePath(path.c_str(), folder, sizeof folder);
    return folder;
}

void Explore(const std::string& path) {
    if (path.empty()) return;
    const std::string folder = FolderOf(path);
    if (!ShellSucceeded(ShellExecute(program.frame, "explore", folder.c_str(), nullptr, nullptr, SW_SHOWNORMAL)))
        QvMsgBox(program.frame, MB_ICONEXCLAMATION, ProgramText(TEXT_CANTEXPLORE), folder.c_str());
}

void Play(const std::string& path) {
    if (path.empty()) return;
    if (!ShellSucceeded(
            ShellExecute(program.frame, nullptr, path.c_str(), nullptr, FolderOf(path).c_str(), SW_SHOWNORMAL)))
        QvMsgBox(program.frame, MB_ICONEXCLAMATION, ProgramText(TEXT_NOPLAYER));
}

void ShowSort() {
    const PoolSort& sort = MediaPool_Sort();
    SendMessage(pane->grid, QVSPM_SETSORTINDICATOR, !sort.isAscending, pane->columns.PlaceOf(sort.column));
}

void SortBy(int column) {
    PoolSort& sort = MediaPool_Sort();
    sort.Set(column, column == sort.column ? !sort.isAscending : true);
    MediaPool_SortItems();
    ShowSort();
    SendMessage(pane->grid, QVSPM_REDRAWCELLS, QVSPREAD_ALL, QVSPREAD_ALL);
}

void ApplyColumns() {
    QVSPREADLAYOUT layout = pane->columns.Layout();
    SendMessage(pane->grid, QVSPM_SETCOLUMNS, 0, reinterpret_cast<LPARAM>(&layout));
    ShowSort();
}

void HideColumn(DWORD place) {
    if (!pane->columns.CanHide()) return;
    const int column = pane->columns.ColumnAt(place);
    pane->columns.Hide(place);
    if (column == MediaPool_Sort().column) {
        MediaPool_Sort().Set(pane->columns.ColumnAt(0), true);
        MediaPool_SortItems();
    }
    ApplyColumns();
}

void ToggleColumn(UINT command) {
    for (int column = 0; column < POOLCOLUMN_COUNT; ++column) {
        if (PoolColumns[static_cast<std::size_t>(column)].command != command) continue;
        const DWORD place = pane->columns.PlaceOf(column);
        if (place != QVSPREAD_ALL) {
            HideColumn(place);
        } else {
            pane->columns.Show(column);
            ApplyColumns();
        }
    }
}

/// As wide as its widest text, up to the width of the grid.
void FitColumns() {
    RECT client;
    GetClientRect(pane->grid, &client);
    const int limit = client.right > 4 ? client.right - 2 : client.right;
    const HFONT font = QvGetUIFont(QVFONT_UI);
    const auto widthOf = [&](const std::string& text) {
        SIZE size{};
        QvGetTextExtent(font, text.c_str(), static_cast<int>(text.size()), &size);
        return static_cast<int>(size.cx);
    };
    for (DWORD place = 0; place < pane->columns.Visible().size(); ++place) {
        const int column = pane->columns.ColumnAt(place);
        const int image = column == COLUMN_NAME ? PoolIcons::Size + 4 : 0;
        int width = widthOf(ProgramText(TEXT_FIRSTCOLUMN + static_cast<UINT>(column))) + 19;
        for (const auto& item : MediaPool_Items()) {
            width = std::max(width, widthOf(Item_GetColumnText(*item, column)) + image + 6);
            if (width > limit) break;
        }
        pane->columns.SetWidth(place, std::min(width, limit), QvGetUIFontSize(QVFONT_UI)->cx);
    }
    ApplyColumns();
}

void ToggleGridLines() {
    const auto style = static_cast<DWORD>(SendMessage(pane->grid, QVSPM_GETSTYLE, 0, 0));
    pane->hasLines = !(style & GridLines);
    SendMessage(pane->grid, QVSPM_SETSTYLE, pane->hasLines ? style | GridLines : style & ~GridLines, 0);
}

void ShowView(bool grid) {
    const std::vector<ConversionItem*> selected = SelectedItems();
    pane->showsGrid = grid;
    if (grid) {
        std::vector<QVSPREADRANGE> ranges;
        for (ConversionItem* item : selected) {
            int row = 0;
            MediaPool_FindItemByCookie(item->cookie, &row);
            ranges.push_back({static_cast<DWORD>(row), 0, static_cast<DWORD>(row), QVSPREAD_ALL});
        }
        SendMessage(pane->grid, QVSPM_SETRANGES, ranges.size(), reinterpret_cast<LPARAM>(ranges.data()));
    } else {
        PoolList_Select(pane->list, selected);
    }
    ShowWindow(grid ? pane->list : pane->grid, SW_HIDE);
    ShowWindow(View(), SW_SHOW);
    SetFocus(View());
    ShowStreams();
}

void OnCommand(UINT command) {
    ConversionItem* const item = CurrentItem();
    switch (command) {
        case COMMAND_REMOVE:
            Remove(RecordsOf(SelectedItems()));
            break;
        case COMMAND_REMOVECONVERTED:
            RemoveConverted();
            break;
        case COMMAND_RESET:
            if (item) Queue_ResetItem(*item);
            break;
        case COMMAND_RESETALL:
            Queue_ResetAll();
            break;
        case PlayDestination:
            if (item) Play(item->outputPath);
            break;
        case PlaySource:
            if (item && item->record) Play(item->record->path);
            break;
        case ExploreSource:
            if (item && item->record) Explore(item->record->path);
            break;
        case ExploreDestination:
            if (item) Explore(item->outputPath);
            break;
        case ReorderBySort:
            if (MediaPool_Sort().column != COLUMN_ORDER) Queue_ReorderBySort();
            break;
        case ToggleLines:
            ToggleGridLines();
            break;
        case AutoSizeColumns:
            FitColumns();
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
        default:
            ToggleColumn(command);
    }
    ShowStreams();
}

void ShowContextMenu(POINT screen) {
    const HMENU menu = Menu_LoadPopup(pane->showsGrid ? GridMenu : POOLLIST_MENU, 0);
    if (!menu) return;
    const ConversionItem* const item = CurrentItem();
    const bool isWaiting = item && item->record && item->record->order != 0;
    const bool hasResult = item && !isWaiting && item->status != ItemStatus::Error && !item->outputPath.empty();
    const auto grey = [&](UINT command) { EnableMenuItem(menu, command, MF_BYCOMMAND | MF_GRAYED); };
    for (const UINT command :
         {COMMAND_REMOVE, COMMAND_REMOVECONVERTED, COMMAND_RESET, COMMAND_RESETALL, COMMAND_PREVIEW})
        if (!Command_IsPossible(command)) grey(command);
    if (!hasResult) {
        grey(PlayDestination);
        grey(ExploreDestination);
    }
    for (const _spreadcol& column : pane->columns.Visible())
        CheckMenuItem(menu, PoolColumns[static_cast<std::size_t>(column.value)].command, MF_BYCOMMAND | MF_CHECKED);
    if (pane->hasLines) CheckMenuItem(menu, ToggleLines, MF_BYCOMMAND | MF_CHECKED);
    if (const UINT command = Menu_TrackPopup(pane->window, menu, &screen, TPM_RIGHTBUTTON)) OnCommand(command);
}

/// The keyboard names no place: the menu opens in the corner of the list.
void ShowMenuByKey(POINT screen) {
    if (screen.x == -1 && screen.y == -1) {
        screen = {};
        ClientToScreen(pane->list, &screen);
    }
    ShowContextMenu(screen);
}

// ---- The grid's data

DWORD GetRowCount(QVSPREADSOURCE*) { return static_cast<DWORD>(MediaPool_Items().size()); }

QVSPREADCELL* GetCell(QVSPREADSOURCE* source, DWORD row, DWORD place, DWORD) {
    static std::string text;
    QVSPREADCELL& cell = source->cell;
    const PoolItems& items = MediaPool_Items();
    const int column = pane->columns.ColumnAt(place);
    text.clear();
    cell = {};
    if (row < items.size() && column != POOLCOLUMN_NONE) {
        const ConversionItem& item = *items[row];
        text = Item_GetColumnText(item, column);
        const HBITMAP strip = column == COLUMN_NAME && item.details ? pane->icons.Strip(item.details->icon) : nullptr;
        if (strip) {
            cell.flags = QVSPCELL_FIRSTIMAGE;
            cell.images = strip;
            cell.imageWidth = cell.imageHeight = PoolIcons::Size;
        }
    }
    cell.text = text.c_str();
    cell.length = static_cast<LONG>(text.size());
    return &cell;
}

QVSPREADROW* GetRow(QVSPREADSOURCE*, DWORD row) {
    static QVSPREADROW record;
    const PoolItems& items = MediaPool_Items();
    record = {row < items.size() ? items[row].get() : nullptr, 0};
    return &record;
}

void SelectAll() {
    const QVSPREADRANGE all{QVSPREAD_ALL, 0, QVSPREAD_ALL, QVSPREAD_ALL};
    SendMessage(pane->grid, QVSPM_SETCURRENTCELL, 0, 0);
    SendMessage(pane->grid, QVSPM_SETRANGES, 1, reinterpret_cast<LPARAM>(&all));
}

LRESULT DoGridCommand(QVSPREADSOURCE*, const QVSPREADRANGE*, const UINT*, void*, UINT command) {
    if (command == WM_CLEAR) OnCommand(COMMAND_REMOVE);
    if (command == QVSPREAD_SELECTALL) SelectAll();
    return 0;
}

void EndDrag() {
    pane->dragged.reset();
    if (GetCapture() == pane->parent) ReleaseCapture();
}

BOOL FilterKey(QVSPREADSOURCE*, const QVSPREADRANGE*, UINT, WPARAM key, LPARAM) {
    if (key == VK_ESCAPE && pane->dragged) {
        DragDrop_Cancel(program.frameState);
        EndDrag();
    }
    return TRUE;  // no cell is edited
}

// ---- Drags that begin here

bool BeginDrag(bool leftButton) {
    auto files = std::make_unique<OpenList>();
    for (const ConversionItem* item : SelectedItems())
        if (item->record && !item->record->isOffline) OpenList_AddPath(*files, item->record->path);
    if (!DragDrop_Begin(program.frameState, *files, PANE_FILES)) return false;
    pane->dragged = std::move(files);
    pane->isLeftDrag = leftButton;
    SetCapture(pane->parent);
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
    } else if (message == WM_RBUTTONDOWN) {
        DragDrop_EndInternal(program.frameState, screen);
    } else if (message == WM_MOUSEMOVE) {
        SetCursor(QvGetUICursor(static_cast<UINT>(DragDrop_Over(program.frameState, *pane->dragged, screen))));
    }
}

void DropRows(DWORD row) {
    const int target = row == QVSPREAD_ALL ? -1 : static_cast<int>(row);
    if (MediaPool_Sort().column == COLUMN_ORDER) Queue_MoveItems(target, RecordsOf(SelectedItems()));
}

void MoveColumn(DWORD from, DWORD to) {
    if (to == QVSPREAD_ALL) {
        HideColumn(from);
        return;
    }
    const QVSPREADRANGE moved{QVSPREAD_ALL, from, QVSPREAD_ALL, from};
    const auto count = static_cast<DWORD>(pane->columns.Visible().size());
    SendMessage(pane->grid, QVSPM_MOVECOLUMNS, std::min(to > from ? to + 1 : to, count),
                reinterpret_cast<LPARAM>(&moved));
    ShowSort();
}

LRESULT OnGridNotify(const NMHDR* header) {
    const auto& hit = *reinterpret_cast<const QVSPREADNMHDR*>(header);
    POINT point{hit.x, hit.y};
    ClientToScreen(pane->grid, &point);
    switch (header->code) {
        case QVSPN_CURRENTCELL:
        case QVSPN_SELCHANGE:
            ShowStreams();
            return 0;
        case QVSPN_RCLICK:
        case QVSPN_CONTEXTMENU:
            ShowContextMenu(point);
            return 0;
        case QVSPN_COLUMNCLICK:
            SortBy(pane->columns.ColumnAt(hit.column));
            return 0;
        case QVSPN_ROWSDROPPED:
            DropRows(hit.row);
            return 0;
        case QVSPN_COLUMNDROPPED:
            MoveColumn(reinterpret_cast<const QVSPREADNMDRAG*>(header)->draggedColumn, hit.column);
            return 0;
        case QVSPN_BEGINDRAG:
        case QVSPN_BEGINRDRAG:
            // Rows sorted by order are moved by the grid itself.
            if (MediaPool_Sort().column == COLUMN_ORDER) return 0;
            return BeginDrag(header->code == QVSPN_BEGINDRAG);
        default:
            return 0;
    }
}

// ---- Windows

void CreateGrid(HWND parent) {
    const DWORD lines = pane->hasLines ? GridLines : 0;
    pane->grid = CreateWindowEx(WS_EX_ACCEPTFILES | WS_EX_NOPARENTNOTIFY, QVSPREAD_CLASS, "",
                                WS_CHILD | WS_BORDER | WS_TABSTOP | GridStyle | lines, 0, 0, 0, 0, parent,
                                ChildId(GridId), program.instance, nullptr);
    const HWND grid = pane->grid;
    SendMessage(grid, WM_SETFONT, reinterpret_cast<WPARAM>(QvGetUIFont(QVFONT_UI)), FALSE);
    SendMessage(grid, QVSPM_SETOPTIONS,
                QVSPO_DRAGCURSOR | QVSPO_DRAGSELECTION | QVSPO_LIST | QVSPO_MULTIRANGE | QVSPO_CLICKTHROUGH, 0);
    SendMessage(grid, QVSPM_SETREDRAWLOCK, TRUE, 0);
    QVSPREADSOURCE source{};
    source.GetRowCount = GetRowCount;
    source.GetCell = GetCell;
    source.GetRow = GetRow;
    source.DoCommand = DoGridCommand;
    source.FilterKey = FilterKey;
    ApplyColumns();
    SendMessage(grid, QVSPM_SETDLGCODE, 0, DLGC_WANTALLKEYS);
    QVSPREADHEADER header{QVSPHEADER_NOAPPENDROW, QVSPREAD_MAXINDEX, -1, -1, 4, 0, 2};
    SendMessage(grid, QVSPM_SETHEADEROPTIONS, 0, reinterpret_cast<LPARAM>(&header));
    SendMessage(grid, QVSPM_SETSOURCE, 0, reinterpret_cast<LPARAM>(&source));
    SendMessage(grid, QVSPM_SETREDRAWLOCK, FALSE, 0);
}

void LayOut(HWND parent) {
    RECT client;
    GetClientRect(parent, &client);
    const int line = QvGetUIFontSize(QVFONT_UI)->cy;
    const int stripTop = std::max<int>(client.bottom - 2 * line - 4, 0);
    for (const HWND view : {pane->grid, pane->list}) MoveWindow(view, 0, 0, client.right, stripTop, TRUE);
    MoveWindow(pane->strip, 0, stripTop, client.right, client.bottom - stripTop, TRUE);
}

void Refresh(DWORD changes) {
    if (changes & CHANGE_ITEMS) {
        SendMessage(pane->grid, QVSPM_REQUERYROWS, 0, 0);
        PoolList_Fill(pane->list);
        ShowStreams();
    } else if (changes & (CHANGE_ROWS | CHANGE_FILES)) {
        SendMessage(pane->grid, QVSPM_REDRAWCELLS, QVSPREAD_ALL, QVSPREAD_ALL);
    }
}

void OnCreate(HWND parent) {
    pane->parent = parent;
    pane->list = PoolList_Create(parent, ListId);
    CreateGrid(parent);
    pane->strip = CreateWindowEx(WS_EX_NOPARENTNOTIFY, StripClass, "", WS_CHILD | WS_VISIBLE, 0, 0, 0, 0, parent,
                                 ChildId(StripId), program.instance, nullptr);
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
            if (header->hwndFrom == pane->grid) return OnGridNotify(header);
            return PoolList_OnNotify(
                header, [](UINT command) { OnCommand(command); }, ShowContextMenu, BeginDrag);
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
    const ConversionItem* const item = pane->grid ? CurrentItem() : nullptr;
    const int height = QvGetUIFontSize(QVFONT_UI)->cy + 1;
    const int bottom = line.bottom;
    for (std::size_t i = 0; i < 2; ++i) {
        const std::string text =
            item && item->details && i < item->details->lines.size() ? item->details->lines[i] : "";
        line.bottom = i == 0 ? line.top + height : bottom;
        ExtTextOut(dc, 4, line.top + 1, ETO_OPAQUE | ETO_CLIPPED, &line, text.c_str(), static_cast<UINT>(text.size()),
                   nullptr);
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
    pane->columns.Load();
    sort.column = QvGetMetricEx(program.settings, SortColumnId, 0, POOLCOLUMN_COUNT - 1, COLUMN_NAME);
    sort.isAscending = QvGetMetricBool(program.settings, SortAscendingId, TRUE);
    sort.secondColumn = QvGetMetricEx(program.settings, SecondColumnId, 0, POOLCOLUMN_NONE, POOLCOLUMN_NONE);
    sort.isSecondAscending = QvGetMetricBool(program.settings, SecondAscendingId, TRUE);
    pane->showsGrid = QvGetMetricBool(program.settings, GridViewId, TRUE);
    pane->hasLines = QvGetMetricBool(program.settings, GridLinesId, FALSE);
}

void SaveSettings() {
    const PoolSort& sort = MediaPool_Sort();
    QvSetMetric(program.settings, LayoutVersionId, LayoutVersion);
    pane->columns.Save();
    QvSetMetric(program.settings, SortColumnId, static_cast<DWORD>(sort.column));
    QvSetMetric(program.settings, SortAscendingId, sort.isAscending);
    QvSetMetric(program.settings, SecondColumnId, static_cast<DWORD>(sort.secondColumn));
    QvSetMetric(program.settings, SecondAscendingId, sort.isSecondAscending);
    QvSetMetric(program.settings, GridViewId, pane->showsGrid);
    QvSetMetric(program.settings, GridLinesId, pane->hasLines);
}

LRESULT OnPaneMessage(Pane&, UINT message, WPARAM wParam, LPARAM lParam) {
    switch (message) {
        case WM_CREATE:
            CreateWindowEx(WS_EX_CONTROLPARENT | WS_EX_ACCEPTFILES, ParentClass, "",
                           WS_CHILD | WS_VISIBLE | WS_CLIPCHILDREN, 0, 0, 0, 0, pane->window, nullptr, program.instance,
                           nullptr);
            return pane->parent ? 0 : -1;
        case WM_SIZE:
            MoveWindow(pane->parent, 0, 0, LOWORD(lParam), HIWORD(lParam), TRUE);
            return 0;
        case WM_SETFOCUS:
            SetFocus(View());
            return 0;
        case WM_COMMAND:
            OnCommand(LOWORD(wParam));
            return 0;
        case PANE_CHANGED:
            Refresh(static_cast<DWORD>(wParam));
            return 0;
        case PANE_CANREMOVE:
            return TRUE;
        case PANE_CANRESET: {
            const ConversionItem* const item = CurrentItem();
            return item && item->record && item->record->order == 0;
        }
        case PANE_CANRESETALL:
            return !MediaPool_Items().empty();
        default:
            return Pane_Default(*pane, message, wParam, lParam);
    }
}

/// What is dropped here joins the list as it does anywhere in the frame.
LRESULT OnDrop(Pane&, OpenList* files, POINT screen, int mode) {
    if (mode != DROP_HOVER) return FALSE;
    DWORD kinds = 0;
    const bool isOwn = files == pane->dragged.get();
    if (!isOwn) OpenList_FilterByKind(*files, true, &kinds, false);
    return kinds && WindowFromPoint(screen) == View() ? ListCursor : IDC_NO;
}

constexpr PaneDescriptor Descriptor{
    .message = OnPaneMessage, .attach = [](Pane&, HWND window) { SetParent(pane->parent, window); }, .drop = OnDrop};

FilesPane::FilesPane() : Pane(Descriptor, PANE_FILES) {
    pane = this;
    LoadSettings();
}

FilesPane::~FilesPane() {
    SaveSettings();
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
    description.lpfnWndProc = StripWndProc;
    description.lpszClassName = StripClass;
    return QvRegisterClass(&description) != 0;
}

BOOL MediaPool_UnregisterClasses(HINSTANCE instance) {
    return QvUnregisterClass(ParentClass, instance) && QvUnregisterClass(StripClass, instance);
}

HRESULT MediaPool_ShowPane(FrameState* frame) {
    if (pane)
        Pane_BringToFront(*pane);
    else if (!Pane_Create(frame, std::make_unique<FilesPane>(), ProgramText(TEXT_FILESTOCONVERT)))
        return E_OUTOFMEMORY;
    return S_OK;
}
