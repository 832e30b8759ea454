#include "kernel/ui/explorer/region_pane.h"

#include <algorithm>
#include <cstring>

#include "kernel/runtime/postext.h"
#include "kernel/runtime/strings.h"
#include "kernel/ui/explorer/explorer.h"
#include "platform/base/text.h"
#include "platform/controls/styles.h"

namespace {

constexpr int Columns = 4;
constexpr UINT NoRegionsText = 4220, FirstColumnText = 4221;
constexpr int CellPadding = 12, UsualWidth = 80;

std::string TimeText(LONGLONG time) {
    char text[64]{};
    const _qvposfmt format{.type = 1};
    QvNanoTimeToText(text, &format, time, TRUE);
    return text;
}

}  // namespace

void ExplorerRegions::Create() {
    window_ = CreateWindowEx(
        WS_EX_CLIENTEDGE, WC_LISTVIEW, nullptr,
        WS_CHILD | WS_CLIPSIBLINGS | WS_CLIPCHILDREN | WS_TABSTOP | LVS_REPORT | LVS_SHAREIMAGELISTS | LVS_AUTOARRANGE,
        0, 0, 0, 0, explorer_.window, ChildId(PaneRegions), nullptr, nullptr);
    for (int column = 0; column < Columns; ++column) {
        std::string caption = KernelText(FirstColumnText + static_cast<UINT>(column));
        const LVCOLUMN description{.mask = LVCF_TEXT | LVCF_WIDTH | LVCF_SUBITEM,
                                   .cx = UsualWidth,
                                   .pszText = caption.data(),
                                   .iSubItem = column};
        ListView_InsertColumn(window_, column, &description);
    }
}

void ExplorerRegions::Show(const _initexpwindow& state) {
    std::ranges::copy(state.regionDirections, directions_);
    sortColumn_ = state.regionSortColumn;
    for (int column = 0; column < Columns; ++column)
        ListView_SetColumnWidth(window_, column, state.regionWidths[column] ? state.regionWidths[column] : UsualWidth);
    smallestName_ = ListView_GetColumnWidth(window_, 0);
    ShowWindow(window_, explorer_.measures.regionBar.isShown ? SW_SHOW : SW_HIDE);
}

void ExplorerRegions::GetState(_initexpwindow* state) const {
    std::ranges::copy(directions_, state->regionDirections);
    state->regionSortColumn = sortColumn_;
    for (int column = 0; column < Columns; ++column)
        state->regionWidths[column] = ListView_GetColumnWidth(window_, column);
}

/// The names get the room that the times leave.
void ExplorerRegions::FitFirstColumn() const {
    RECT client{};
    GetClientRect(window_, &client);
    int others = 0;
    for (int column = 1; column < Columns; ++column) others += ListView_GetColumnWidth(window_, column);
    ListView_SetColumnWidth(window_, 0, std::max<int>(client.right - others, smallestName_));
}

// ---- Filling

void ExplorerRegions::Clear() {
    if (!window_) return;
    regions_.clear();
    if (ListView_GetItemCount(window_)) ListView_DeleteAllItems(window_);
    SetWindowText(explorer_.PaneWindow(PaneCaption), "");
}

void ExplorerRegions::AddRow(int row, const Region& region) const {
    const LVITEM entry{.mask = LVIF_TEXT, .iItem = row, .pszText = const_cast<LPSTR>(region.texts[0].c_str())};
    ListView_InsertItem(window_, &entry);
    for (int column = 1; column < Columns; ++column)
        ListView_SetItemText(window_, row, column, const_cast<LPSTR>(region.texts[column].c_str()));
}

void ExplorerRegions::ShowRows() {
    const RedrawOff redraw(window_);
    ListView_DeleteAllItems(window_);
    for (std::size_t row = 0; row < regions_.size(); ++row) AddRow(static_cast<int>(row), regions_[row]);
}

void ExplorerRegions::Fill() {
    if (!window_ || !explorer_.AllowsRegions()) return;
    Clear();
    const std::string address = explorer_.list.CurrentAddress();
    EXPREGIONREQUEST request{};
    // A path that was cut would be that of another file.
    if (address.size() < sizeof request.path) {
        lstrcpyn(request.path, address.c_str(), sizeof request.path);
        explorer_.Notify(QVEXPN_GETREGIONS, {.data = reinterpret_cast<LONG_PTR>(&request)});
    }
    for (LONG i = 0; request.regions && i < request.regions->count; ++i) {
        const auto* const region = QvList_Item<EXPREGION>(request.regions, i);
        if (!region) break;
        regions_.push_back({{region->name, TimeText(region->start), TimeText(region->start + region->length),
                             TimeText(region->length)},
                            region->start,
                            region->length});
    }
    if (regions_.empty()) {
        AddRow(0, {{KernelText(NoRegionsText), "", "", ""}, 0, 0});
    } else {
        Sort();
        for (int column = 0; column < Columns; ++column) {
            int widest = 0;
            for (const Region& region : regions_)
                widest = std::max(widest, ListView_GetStringWidth(window_, region.texts[column].c_str()));
            ListView_SetColumnWidth(window_, column, widest + CellPadding);
        }
        smallestName_ = ListView_GetColumnWidth(window_, 0);
        FitFirstColumn();
    }
    const ItemPlace place = explorer_.list.SelectedOne();
    const std::string shown = explorer_.AskText(EXPMSG_GETADDRESSTEXT, place, place.TreePath());
    SetWindowText(explorer_.PaneWindow(PaneCaption), (shown.empty() ? address : shown).c_str());
    if (request.value || request.regions)
        explorer_.Notify(QVEXPN_REGIONSSHOWN, {.data = reinterpret_cast<LONG_PTR>(&request)});
}

void ExplorerRegions::Sort() {
    if (sortColumn_ >= 1 && sortColumn_ <= Columns) {
        const int column = sortColumn_ - 1;
        const bool isDescending = directions_[column] < 0;
        std::ranges::stable_sort(regions_, [&](const Region& a, const Region& b) {
            return isDescending ? b.texts[column] < a.texts[column] : a.texts[column] < b.texts[column];
        });
    }
    ShowRows();
}

void ExplorerRegions::SortByColumn(int column) {
    if (column < 0 || column >= Columns) return;
    directions_[column] = directions_[column] == 1 ? -1 : 1;
    sortColumn_ = column + 1;
    if (!regions_.empty()) Sort();
}

// ---- What users do with them

/// Without regions the one row stands for the whole item.
UniqueList ExplorerRegions::RecordsOf(const std::vector<int>& rows) const {
    UniqueList records(ExpList_Create());
    const ItemPlace place = explorer_.list.SelectedOne();
    for (const int row : rows) {
        explorer_.AddRecord(records.get(), place);
        if (row >= std::ssize(regions_) || !records->count) continue;
        auto& record = *QvList_Item<_EXPSELITEM>(records.get(), records->count - 1);
        record.state = EXPSEL_REGION;
        record.start = regions_[static_cast<std::size_t>(row)].start;
        record.length = regions_[static_cast<std::size_t>(row)].length;
    }
    return records;
}

int ExplorerRegions::RowAt(POINT screen) const {
    LVHITTESTINFO hit{.pt = screen};
    ScreenToClient(window_, &hit.pt);
    hit.pt.x = 2;  // every column belongs to the row
    return ListView_HitTest(window_, &hit);
}

void ExplorerRegions::OpenMenu(POINT screen) {
    explorer_.list.StopPreview();
    const int row = RowAt(screen);
    const UniqueList records = row >= 0 ? RecordsOf({row}) : nullptr;
    RECT place{};
    GetWindowRect(window_, &place);
    if (!PtInRect(&place, screen)) screen = {place.left, place.top};
    explorer_.Notify(QVEXPN_REGIONCONTEXTMENU,
                     {.x = screen.x, .y = screen.y, .data = reinterpret_cast<LONG_PTR>(records.get())});
}

void ExplorerRegions::Open() {
    POINT pointer{};
    GetCursorPos(&pointer);
    const int row = RowAt(pointer);
    if (row < 0) return;
    explorer_.list.StopPreview();
    UniqueList records = RecordsOf({row});
    explorer_.Offer(QVEXPN_OPEN, records, {}, window_);
}

void ExplorerRegions::StartDrag(const NMLISTVIEW& notice, bool isRight) {
    std::vector<int> rows;
    for (int row = -1; (row = ListView_GetNextItem(window_, row, LVNI_SELECTED)) >= 0;) rows.push_back(row);
    POINT screen = notice.ptAction;
    ClientToScreen(window_, &screen);
    explorer_.drag.StartForHost(RecordsOf(rows), window_, isRight, screen);
}

void ExplorerRegions::SelectAll() const { ListView_SetItemState(window_, -1, LVIS_SELECTED, LVIS_SELECTED); }

void ExplorerRegions::HearKey(WORD key) {
    switch (key) {
        case VK_SHIFT:
        case VK_CONTROL:
            explorer_.drag.LookAgain();
            break;
        case VK_ESCAPE:
            explorer_.CancelDrag();
            break;
        case VK_SPACE:
            if (explorer_.hasTopBand && !explorer_.list.StopPreview()) explorer_.list.PreviewNow();
            break;
        case 'A':
            if (GetKeyState(VK_CONTROL) < 0) SelectAll();
            break;
        case VK_APPS:
            OpenMenu(MenuCorner(window_));
            break;
        case VK_F5:
            explorer_.tree.Refresh();
            break;
        default:
            break;
    }
}

LRESULT ExplorerRegions::Hear(const NMHDR& header, LPARAM lParam) {
    const auto& notice = *reinterpret_cast<const NMLISTVIEW*>(lParam);
    switch (header.code) {
        case LVN_COLUMNCLICK:
            SortByColumn(notice.iSubItem);
            return 0;
        case LVN_KEYDOWN:
            HearKey(reinterpret_cast<const NMLVKEYDOWN*>(lParam)->wVKey);
            return 0;
        case LVN_BEGINDRAG:
        case LVN_BEGINRDRAG:
            StartDrag(notice, header.code == LVN_BEGINRDRAG);
            return 0;
        case NM_RCLICK: {
            POINT pointer{};
            GetCursorPos(&pointer);
            OpenMenu(pointer);
            return TRUE;
        }
        case NM_DBLCLK:
            Open();
            return 0;
        case NM_SETFOCUS:
            if (ListView_GetItemCount(window_) && ListView_GetNextItem(window_, -1, LVNI_SELECTED) < 0)
                ListView_SetItemState(window_, 0, LVIS_FOCUSED, LVIS_FOCUSED);
            explorer_.HearFocus(PaneRegions, true);
            return 0;
        case NM_KILLFOCUS:
            explorer_.HearFocus(PaneRegions, false);
            return 0;
        default:
            return 0;
    }
}
