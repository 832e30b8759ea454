#include <algorithm>
#include <utility>

#include "platform/controls/column_header.h"
#include "platform/controls/list_view_window.h"
#include "platform/controls/owner_draw.h"

// Where the items of a list view lie, and how it scrolls.

namespace {

constexpr int LeastRowHeight = 18;
constexpr int IconGap = 4;  ///< between icon and name
constexpr int ColumnGap = 8;
constexpr int GridCellWidth = 84, GridPadding = 4;
constexpr int SidewaysStep = 16;

}  // namespace

Window& ListView::Record() const { return *FindWindowRecord(window_); }

DWORD ListView::View() const { return static_cast<DWORD>(GetWindowLong(window_, GWL_STYLE)) & LVS_TYPEMASK; }

SIZE ListView::IconSize() const {
    int width = 0, height = 0;
    if (Images()) ImageList_GetIconSize(Images(), &width, &height);
    return {width, height};
}

int ListView::WidthOfText(const std::string& text) const { return TextWidth(FontContext(window_, font_), text); }

void ListView::ForgetLayout() {
    if (std::exchange(isLayoutOld_, true)) return;
    InvalidateRect(window_, nullptr, FALSE);
}

/// Columns only grow while items come and go: a list that jumps can't be read.
void ListView::MeasureItems() {
    const FontContext dc(window_, font_);
    for (int i = 0; i < Count(); ++i) {
        if (items_[static_cast<std::size_t>(i)]->textWidth >= 0) continue;
        const int width = TextWidth(dc, TextOf(i));
        if (ListItem* const item = Find(i)) item->textWidth = width;
        widestText_ = std::max(widestText_, width);
    }
}

/// The program is asked once how high the rows are that it draws itself.
int ListView::RowHeight() {
    const int needed =
        std::max({LeastRowHeight, TextHeight(FontContext(window_, font_)) + 4, static_cast<int>(IconSize().cy) + 2});
    if (!IsDrawnByOwner()) return needed;
    if (!ownRowHeight_) {
        const auto id = static_cast<UINT>(GetWindowLong(window_, GWL_ID));
        MEASUREITEMSTRUCT question{.CtlType = ODT_LISTVIEW, .CtlID = id, .itemHeight = static_cast<UINT>(needed)};
        SendMessage(GetParent(window_), WM_MEASUREITEM, id, &question);
        ownRowHeight_ = std::max(static_cast<int>(question.itemHeight), 1);
    }
    return ownRowHeight_;
}

ListLayout ListView::LayOutView() {
    const int count = Count();
    const SIZE icon = IconSize();
    switch (View()) {
        case LVS_REPORT: {
            const auto header = Header();
            const int width = header ? header->TotalWidth() : 0, top = header ? header->Height() : 0;
            const int height = RowHeight();
            const SIZE room = RoomBesideBars(window_, {width, top + count * height});
            scrolledX_ = std::clamp(scrolledX_, 0, std::max<int>(width - room.cx, 0));
            UpdateBar(window_, SB_HORZ, width, room.cx, scrolledX_);
            ListLayout layout = LayOutRows(count, room, {std::max(width, 1), height}, top);
            layout.corner.x = -scrolledX_;
            return layout;
        }
        case LVS_LIST: {
            const int needed = 2 * LabelMargin + (icon.cx ? icon.cx + IconGap : 0) + widestText_ + ColumnGap;
            const SIZE cell{chosenColumnWidth_ > 0 ? chosenColumnWidth_ : needed, RowHeight()};
            // The scroll bar takes room from the rows, and so is only there when they don't fit without it.
            SIZE room = RoomBesideBars(window_, {0, 0});
            ListLayout layout = LayOutColumns(count, room, cell);
            room.cy -= GetSystemMetrics(SM_CYHSCROLL);
            return layout.GreatestFirstLine() > 0 ? LayOutColumns(count, room, cell) : layout;
        }
        default: {
            const int line = TextHeight(FontContext(window_, font_));
            const SIZE cell{std::max<LONG>(GridCellWidth, icon.cx + 2 * GridPadding), icon.cy + line + 4 * GridPadding};
            SIZE room = RoomBesideBars(window_, {0, 0});
            const ListLayout layout = LayOutGrid(count, room, cell);
            room.cx -= GetSystemMetrics(SM_CXVSCROLL);
            return layout.GreatestFirstLine() > 0 ? LayOutGrid(count, room, cell) : layout;
        }
    }
}

/// Done when it is needed, so that ten thousand new items cost one layout.
const ListLayout& ListView::Layout() {
    if (!isLayoutOld_) return layout_;
    MeasureItems();
    const int firstLine = layout_.firstLine;
    layout_ = LayOutView();
    layout_.firstLine = std::clamp(firstLine, 0, layout_.GreatestFirstLine());
    UpdateBar(window_, LineBar(), layout_.Lines(), layout_.wholeLines, layout_.firstLine);
    if (View() != LVS_REPORT) UpdateBar(window_, LineBar() == SB_VERT ? SB_HORZ : SB_VERT, 0, 1, 0);
    isLayoutOld_ = false;
    PlaceHeader();
    PlaceEdit();
    return layout_;
}

void ListView::PlaceEdit() {
    if (editedItem_) edit_.Place(PartOf(IndexOf(editedItem_), LVIR_LABEL));
}

void ListView::PlaceHeader() {
    const auto header = Header();
    if (!header_) return;
    RECT client{};
    GetClientRect(window_, &client);
    SetWindowPos(header_, nullptr, -scrolledX_, 0, client.right + scrolledX_, header ? header->Height() : 0,
                 SWP_NOZORDER | SWP_NOACTIVATE | (header ? SWP_SHOWWINDOW : SWP_HIDEWINDOW));
}

/// Icon and name together are what users see as the item; of rows with details it may be all of them.
RECT ListView::PartOf(int index, int part) {
    const ListLayout& layout = Layout();
    const ListItem* const item = Find(index);
    if (!item) return {};
    const SIZE icon = IconSize();
    const RECT cell = layout.CellOf(index);
    if (View() == LVS_ICON) {
        const LONG middle = (cell.left + cell.right) / 2, top = cell.top + GridPadding;
        const LONG half = std::min<LONG>(item->textWidth / 2 + LabelMargin + 1, (cell.right - cell.left) / 2 - 1);
        const RECT picture{middle - icon.cx / 2, top, middle - icon.cx / 2 + icon.cx, top + icon.cy};
        const RECT label{middle - half, picture.bottom + GridPadding, middle + half, cell.bottom - GridPadding};
        if (part == LVIR_ICON) return picture;
        if (part == LVIR_LABEL) return label;
        return {std::min(picture.left, label.left), cell.top, std::max(picture.right, label.right), cell.bottom};
    }

    const bool isRow = View() == LVS_REPORT;
    if (isRow && (part == LVIR_BOUNDS || (part == LVIR_SELECTBOUNDS && SelectsRows()))) return cell;
    const RECT name = isRow ? PlaceOfColumn(index, 0) : cell;
    const LONG picture = name.left + (isRow ? DetailMargin : LabelMargin);
    const LONG text = picture + (icon.cx ? icon.cx + IconGap : 0);
    const LONG right = std::min(text + item->textWidth + LabelMargin, name.right);
    switch (part) {
        case LVIR_ICON: {
            const LONG top = cell.top + (layout.cell.cy - icon.cy) / 2;
            return {picture, top, picture + icon.cx, top + icon.cy};
        }
        case LVIR_LABEL:
            return {text - LabelMargin, cell.top, right, cell.bottom};
        default:
            return {name.left, cell.top, right, cell.bottom};
    }
}

RECT ListView::PlaceOfColumn(int index, int column) {
    const RECT row = Layout().CellOf(index);
    const auto header = Header();
    if (!header || !header->Has(column)) return row;
    const RECT place = header->PlaceOf(column);
    return {row.left + place.left, row.top, row.left + place.right, row.bottom};
}

int ListView::HitTest(POINT point, UINT* flags) {
    const int index = Layout().CellAt(point);
    const RECT bounds = PartOf(index, LVIR_SELECTBOUNDS), label = PartOf(index, LVIR_LABEL);
    const bool isHit = index >= 0 && PtInRect(&bounds, point);
    if (flags) *flags = !isHit ? LVHT_NOWHERE : PtInRect(&label, point) ? LVHT_ONITEMLABEL : LVHT_ONITEMICON;
    return isHit ? index : -1;
}

void ListView::Redraw(int index) {
    if (isLayoutOld_) return;  // all is painted anyway
    RECT client{}, visible{};
    GetClientRect(window_, &client);
    const RECT cell = layout_.CellOf(index);
    if (IntersectRect(&visible, &cell, &client)) InvalidateRect(window_, &visible, FALSE);
}

// ---- Scrolling, by whole lines; rows with details also sideways

int ListView::LineBar() const { return View() == LVS_LIST ? SB_HORZ : SB_VERT; }

void ListView::ScrollTo(int line) {
    line = std::clamp(line, 0, Layout().GreatestFirstLine());
    if (std::exchange(layout_.firstLine, line) == line) return;
    SetScrollPos(window_, LineBar(), line, TRUE);
    PlaceEdit();
    InvalidateRect(window_, nullptr, FALSE);
}

void ListView::ScrollSidewaysTo(int x) {
    if (std::exchange(scrolledX_, std::max(x, 0)) == x) return;
    ForgetLayout();
    Layout();
}

void ListView::ScrollByBar(int bar, int code) {
    Layout();
    const int position = PositionAfterScroll(window_, bar, code);
    if (bar == LineBar())
        ScrollTo(position);
    else if (code == SB_LINELEFT || code == SB_LINERIGHT)
        ScrollSidewaysTo(scrolledX_ + (code == SB_LINELEFT ? -SidewaysStep : SidewaysStep));
    else
        ScrollSidewaysTo(position);
}

void ListView::Reveal(int index) {
    const ListLayout& layout = Layout();
    const int line = index / layout.perLine;
    ScrollTo(std::clamp(layout.firstLine, line - layout.wholeLines + 1, line));
}
