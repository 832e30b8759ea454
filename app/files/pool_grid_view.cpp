#include "app/files/pool_grid_view.h"

#include <algorithm>
#include <cstring>
#include <unordered_map>
#include <utility>

#include "app/command_ids.h"
#include "app/conversion/list/queue.h"
#include "app/files/pool_commands.h"
#include "app/grid_rows.h"
#include "kernel/ui/ui_resources.h"
#include "platform/base/memory.h"
#include "platform/shell/clipboard.h"
#include "platform/window/menu.h"

namespace {

constexpr LONG GridLinesId = 3708;
constexpr UINT GridLinesCommand = 40149;

constexpr DWORD Style =
    QVSPS_SIZECOLUMNS | QVSPS_ROWSELECT | QVSPS_TOOLTIPS | QVSPS_MULTIROW | QVSPS_DRAGROWS | QVSPS_DRAGCOLUMNS;
constexpr DWORD Options = QVSPO_DRAGCURSOR | QVSPO_DRAGSELECTION | QVSPO_LIST | QVSPO_MULTIRANGE | QVSPO_CLICKTHROUGH;
constexpr DWORD Lines = QVSPS_HORZLINES | QVSPS_VERTLINES | QVSPS_SOLIDLINES;

/// NULL for no text.
HGLOBAL NewTextBlock(const std::string& text) {
    const HGLOBAL block = text.empty() ? nullptr : GlobalAlloc(GMEM_MOVEABLE, text.size() + 1);
    if (block) std::memcpy(block, text.c_str(), text.size() + 1);
    return block;
}

/// Where the rows of an older list are in a new one.
class MovedRows {
public:
    MovedRows(const std::vector<DWORD>& before, const std::vector<DWORD>& now) : before_(before) {
        for (DWORD row = 0; row < now.size(); ++row) places_[now[row]] = row;
    }
    /// QVSPREAD_ALL when it is gone.
    DWORD Find(DWORD row) const {
        const auto place = places_.find(before_[row]);
        return place == places_.end() ? QVSPREAD_ALL : place->second;
    }
    /// Of one that is gone the next one that is still there, or else the last one before.
    DWORD FindNearest(DWORD row) const {
        const auto count = static_cast<DWORD>(before_.size());
        for (DWORD next = row; next < count; ++next)
            if (const DWORD place = Find(next); place != QVSPREAD_ALL) return place;
        for (DWORD last = std::min(row, count); last-- > 0;)
            if (const DWORD place = Find(last); place != QVSPREAD_ALL) return place;
        return 0;
    }

private:
    const std::vector<DWORD>& before_;
    std::unordered_map<DWORD, DWORD> places_;
};

}  // namespace

void PoolGridView::Load() {
    columns_.Load();
    hasLines_ = hadLines_ = QvGetMetricBool(program.settings, GridLinesId, FALSE);
}

void PoolGridView::Save() {
    columns_.Save();
    if (std::exchange(hadLines_, hasLines_) != hasLines_) QvSetMetric(program.settings, GridLinesId, hasLines_);
}

void PoolGridView::Create(HWND parent, int id) {
    grid_ = CreateWindowEx(WS_EX_ACCEPTFILES | WS_EX_NOPARENTNOTIFY, QVSPREAD_CLASS, "",
                           WS_CHILD | WS_BORDER | WS_TABSTOP | Style | (hasLines_ ? Lines : 0), 0, 0, 0, 0, parent,
                           ChildId(id), program.instance, nullptr);
    SendMessage(grid_, WM_SETFONT, reinterpret_cast<WPARAM>(QvGetUIFont(QVFONT_UI)), FALSE);
    Send(QVSPM_SETOPTIONS, Options);
    Send(QVSPM_SETREDRAWLOCK, TRUE);
    QVSPREADSOURCE source{};
    source.client[0] = this;
    source.GetRowCount = [](QVSPREADSOURCE* own) { return static_cast<DWORD>(Of(own).rows_.size()); };
    source.GetCell = [](QVSPREADSOURCE* own, DWORD row, DWORD place, DWORD) { return Of(own).Cell(own, row, place); };
    source.DoCommand = [](QVSPREADSOURCE* own, const QVSPREADRANGE*, const UINT*, void*, UINT command) -> LRESULT {
        if (command == WM_CLEAR) Of(own).events_.run(COMMAND_REMOVE);
        if (command == QVSPREAD_SELECTALL) Of(own).SelectAll();
        return command == WM_COPY ? reinterpret_cast<LRESULT>(NewTextBlock(PathLines(Of(own).Selection()))) : 0;
    };
    source.GetFormats = [](QVSPREADSOURCE*, const QVSPREADRANGE*, UINT* formats, LONG capacity, UINT command) -> DWORD {
        if (command != WM_COPY) return 0;
        if (capacity > 0) *formats = CF_TEXT;
        return 1;
    };
    source.FilterKey = [](QVSPREADSOURCE*, const QVSPREADRANGE*, UINT, WPARAM, LPARAM) -> BOOL {
        return TRUE;  // no cell is edited
    };
    ApplyColumns();
    SendMessage(grid_, QVSPM_SETDLGCODE, 0, DLGC_WANTALLKEYS | QVSPDLGC_LEAVEESCAPE);
    const QVSPREADHEADER header{QVSPHEADER_NOAPPENDROW, QVSPREAD_MAXINDEX, -1, -1, 5, 0, 2};
    Send(QVSPM_SETHEADEROPTIONS, 0, &header);
    Send(QVSPM_SETSOURCE, 0, &source);
    Send(QVSPM_SETREDRAWLOCK, FALSE);
}

QVSPREADCELL* PoolGridView::Cell(QVSPREADSOURCE* source, DWORD row, DWORD place) {
    static std::string text;
    const ConversionItem* const item = ItemAt(row);
    const int column = columns_.ColumnAt(place);
    QVSPREADCELL& cell = source->cell;
    cell = {};
    text = item ? Item_GetColumnText(*item, column) : std::string();
    const HBITMAP strip = item && column == COLUMN_NAME && item->details ? icons_.Strip(item->details->icon) : nullptr;
    if (item && item->status == ItemStatus::Error) {
        cell.flags |= QVSPCELL_COLOUR;
        cell.colour = FailureColour;
    }
    if (strip) {
        cell.flags |= QVSPCELL_FIRSTIMAGE;
        cell.images = strip;
        cell.imageWidth = cell.imageHeight = PoolIcons::Size;
    }
    cell.text = text.c_str();
    cell.length = static_cast<LONG>(text.size());
    return &cell;
}

// ---- Files and rows

/// Until the grid hears of a change, a row may be elsewhere in the list, or gone.
ConversionItem* PoolGridView::ItemAt(DWORD row) const {
    if (row >= rows_.size()) return nullptr;
    const PoolItems& items = MediaPool_Items();
    if (row < items.size() && items[row]->cookie == rows_[row]) return items[row].get();
    return MediaPool_FindItemByCookie(rows_[row]);
}

DWORD PoolGridView::CurrentRow() const { return LOWORD(Send(QVSPM_GETSELECTION)); }

ConversionItem* PoolGridView::Current() const { return ItemAt(CurrentRow()); }

std::vector<ConversionItem*> PoolGridView::Selection() const {
    std::vector<ConversionItem*> items;
    for (const DWORD row : Grid_SelectedRows(grid_))
        if (ConversionItem* const item = ItemAt(row)) items.push_back(item);
    return items;
}

void PoolGridView::SelectRows(std::vector<DWORD> rows, DWORD current, DWORD anchor, DWORD top) const {
    std::ranges::sort(rows);
    std::vector<QVSPREADRANGE> ranges;
    for (const DWORD row : rows) {
        if (ranges.empty() || ranges.back().secondRow + 1 < row)
            ranges.push_back({row, QVSPREAD_ALL, row, QVSPREAD_ALL});
        else
            ranges.back().secondRow = row;
    }
    QVSPREADVIEW view{};
    Send(QVSPM_GETVIEWSTATE, sizeof view, &view);
    const QVSPREADSELECTION selection{
        QVSPREAD_ALL, view.firstScrolledColumn,          anchor,       QVSPREAD_ALL, current,
        QVSPREAD_ALL, static_cast<DWORD>(ranges.size()), ranges.data()};
    Send(QVSPM_SETSELECTIONSTATE, 0, &selection);
    Send(QVSPM_SETTOPROW, top);  // the selection's own would leave room below the last row
}

void PoolGridView::Select(const std::vector<ConversionItem*>& items, const ConversionItem* current) {
    std::unordered_map<DWORD, DWORD> places;
    for (DWORD row = 0; row < rows_.size(); ++row) places[rows_[row]] = row;
    std::vector<DWORD> rows;
    for (const ConversionItem* item : items) rows.push_back(places[item->cookie]);
    const DWORD row = current ? places[current->cookie] : rows.empty() ? 0 : rows.front();
    SelectRows(rows, row, row, static_cast<DWORD>(Send(QVSPM_GETTOPROW)));
    Send(QVSPM_ENSUREVISIBLE, row);
}

void PoolGridView::SelectAll() const {
    const QVSPREADRANGE all{QVSPREAD_ALL, 0, QVSPREAD_ALL, QVSPREAD_ALL};
    Send(QVSPM_SETCURRENTCELL);
    Send(QVSPM_SETRANGES, 1, &all);
}

void PoolGridView::Refresh() {
    std::vector<DWORD> now;
    for (const auto& item : MediaPool_Items()) now.push_back(item->cookie);
    if (now == rows_) {
        SendMessage(grid_, QVSPM_REDRAWCELLS, QVSPREAD_ALL, QVSPREAD_ALL);
        return;
    }
    QVSPREADSELECTION before{};
    const std::vector<DWORD> selected = Grid_SelectedRows(grid_);
    std::vector<QVSPREADRANGE> ranges(static_cast<std::size_t>(Send(QVSPM_GETRANGECOUNT)) + 1);
    before.count = static_cast<DWORD>(ranges.size());
    before.ranges = ranges.data();
    Send(QVSPM_GETSELECTIONSTATE, 0, &before);

    const std::vector<DWORD> shown = std::exchange(rows_, std::move(now));
    const MovedRows moved(shown, rows_);
    std::vector<DWORD> rows;
    for (const DWORD row : selected)
        if (const DWORD place = moved.Find(row); place != QVSPREAD_ALL) rows.push_back(place);
    const DWORD current = moved.FindNearest(before.currentRow);
    Send(QVSPM_REQUERYROWS);
    // A button that is held goes on with its file, and not with the neighbour of one that is gone.
    if (before.currentRow < shown.size() && moved.Find(before.currentRow) == QVSPREAD_ALL) Send(QVSPM_REQUERYROWS);
    // Who looks at the beginning of the list goes on looking there.
    SelectRows(rows, current, moved.FindNearest(before.anchorRow),
               before.topRow ? moved.FindNearest(before.topRow) : 0);
}

// ---- Columns

void PoolGridView::ShowSort() const {
    const PoolSort& sort = MediaPool_Sort();
    SendMessage(grid_, QVSPM_SETSORTINDICATOR, !sort.isAscending, columns_.PlaceOf(sort.column));
}

void PoolGridView::SortBy(int column) {
    PoolSort& sort = MediaPool_Sort();
    sort.Set(column, column == sort.column ? !sort.isAscending : true);
    MediaPool_SortItems();
    Refresh();
    ShowSort();
    if (!rows_.empty()) Send(QVSPM_ENSUREVISIBLE, CurrentRow());
}

void PoolGridView::ApplyColumns() {
    const QVSPREADLAYOUT layout = columns_.Layout();
    Send(QVSPM_SETCOLUMNS, 0, &layout);
    ShowSort();
}

void PoolGridView::HideColumn(DWORD place) {
    if (!columns_.CanHide()) return;
    const int column = columns_.ColumnAt(place);
    columns_.Hide(place);
    ApplyColumns();
    if (column == MediaPool_Sort().column) SortBy(columns_.ColumnAt(0));
}

void PoolGridView::ToggleColumn(UINT command) {
    const auto found = std::ranges::find(PoolColumns, command, &PoolColumnInfo::command);
    if (found == PoolColumns.end()) return;
    const int column = static_cast<int>(found - PoolColumns.begin());
    if (const DWORD place = columns_.PlaceOf(column); place != QVSPREAD_ALL) {
        HideColumn(place);
    } else {
        columns_.Show(column);
        ApplyColumns();
    }
}

void PoolGridView::MoveColumn(DWORD from, DWORD to) {
    if (to == QVSPREAD_ALL) {
        HideColumn(from);
        return;
    }
    const QVSPREADRANGE moved{QVSPREAD_ALL, from, QVSPREAD_ALL, from};
    const auto count = static_cast<DWORD>(columns_.Visible().size());
    Send(QVSPM_MOVECOLUMNS, std::min(to > from ? to + 1 : to, count), &moved);
    ShowSort();
}

void PoolGridView::FitColumns() { Send(QVSPM_FITCOLUMNS, QVSPREAD_ALL); }

void PoolGridView::ToggleLines() {
    const auto style = static_cast<DWORD>(Send(QVSPM_GETSTYLE));
    hasLines_ = !(style & Lines);
    Send(QVSPM_SETSTYLE, hasLines_ ? style | Lines : style & ~Lines);
}

void PoolGridView::MarkMenu(HMENU menu) const {
    for (const _spreadcol& column : columns_.Visible())
        CheckMenuItem(menu, PoolColumns[static_cast<std::size_t>(column.value)].command, MF_BYCOMMAND | MF_CHECKED);
    if (hasLines_) CheckMenuItem(menu, GridLinesCommand, MF_BYCOMMAND | MF_CHECKED);
}

// ---- What the grid tells

/// The selected files go behind the one that they were dropped on, or to the top.
void PoolGridView::DropRows(DWORD row) const {
    int target = -1;
    if (MediaPool_Sort().column != COLUMN_ORDER) return;
    if (row != QVSPREAD_ALL && (row >= rows_.size() || !MediaPool_FindItemByCookie(rows_[row], &target))) return;
    std::vector<MediaFileRecord*> records;
    for (const ConversionItem* item : Selection())
        if (item->record) records.push_back(item->record);
    Queue_MoveItems(target, records);
}

LRESULT PoolGridView::OnNotify(const NMHDR* header) {
    const auto& hit = *reinterpret_cast<const QVSPREADNMHDR*>(header);
    POINT point{hit.x, hit.y};
    ClientToScreen(grid_, &point);
    switch (header->code) {
        case QVSPN_CURRENTCELL:
        case QVSPN_SELCHANGE:
            events_.onCurrentFile();
            return 0;
        case QVSPN_RCLICK:
        case QVSPN_CONTEXTMENU:
            events_.showMenu(point);
            return 0;
        case QVSPN_COLUMNCLICK:
            SortBy(columns_.ColumnAt(hit.column));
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
            return MediaPool_Sort().column != COLUMN_ORDER && events_.beginDrag(header->code == QVSPN_BEGINDRAG);
        default:
            return 0;
    }
}
