#include <algorithm>
#include <utility>

#include "platform/controls/control.h"
#include "platform/controls/list_view_window.h"

// Where the items of a list view lie, and how it scrolls.

namespace {

constexpr int LeastRowHeight = 18;
constexpr int IconGap = 4;  ///< between icon and name
constexpr int ColumnGap = 8;

}  // namespace

Window& ListView::Record() const { return *FindWindowRecord(window_); }

SIZE ListView::IconSize() const {
    int width = 0, height = 0;
    if (images_) ImageList_GetIconSize(images_, &width, &height);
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

/// Done when it is needed, so that ten thousand new items cost one layout.
const ListLayout& ListView::Layout() {
    if (!isLayoutOld_) return layout_;
    MeasureItems();
    RECT client{};
    GetClientRect(window_, &client);
    const SIZE icon = IconSize();
    const int rowHeight =
        std::max({LeastRowHeight, TextHeight(FontContext(window_, font_)) + 4, static_cast<int>(icon.cy) + 2});
    const int needed = 2 * LabelMargin + (icon.cx ? icon.cx + IconGap : 0) + widestText_ + ColumnGap;
    const int columnWidth = chosenColumnWidth_ > 0 ? chosenColumnWidth_ : needed;
    const int firstColumn = layout_.firstColumn;

    // The scroll bar takes room from the rows, and so is only there when they don't fit without it.
    if (HasStyle(WS_HSCROLL)) client.bottom += GetSystemMetrics(SM_CYHSCROLL);
    layout_ = LayOutList(Count(), {client.right, client.bottom}, rowHeight, columnWidth);
    if (layout_.GreatestFirstColumn() > 0)
        layout_ =
            LayOutList(Count(), {client.right, client.bottom - GetSystemMetrics(SM_CYHSCROLL)}, rowHeight, columnWidth);
    layout_.firstColumn = std::clamp(firstColumn, 0, layout_.GreatestFirstColumn());
    const SCROLLINFO information{.cbSize = sizeof information,
                                 .fMask = SIF_RANGE | SIF_PAGE | SIF_POS,
                                 .nMax = std::max(layout_.Columns() - 1, 0),
                                 .nPage = static_cast<UINT>(layout_.wholeColumns),
                                 .nPos = layout_.firstColumn};
    SetScrollInfo(window_, SB_HORZ, &information, TRUE);
    isLayoutOld_ = false;
    if (editedItem_) edit_.Place(PartOf(IndexOf(editedItem_), LVIR_LABEL));
    return layout_;
}

/// Icon and name together are what users see as the item.
RECT ListView::PartOf(int index, int part) {
    const ListLayout& layout = Layout();
    const ListItem* const item = Find(index);
    if (!item) return {};
    const SIZE icon = IconSize();
    const RECT cell = layout.CellOf(index);
    const LONG text = cell.left + LabelMargin + (icon.cx ? icon.cx + IconGap : 0);
    const LONG right = std::min(text + item->textWidth + LabelMargin, cell.right);
    switch (part) {
        case LVIR_ICON: {
            const LONG top = cell.top + (layout.rowHeight - icon.cy) / 2;
            return {cell.left + LabelMargin, top, cell.left + LabelMargin + icon.cx, top + icon.cy};
        }
        case LVIR_LABEL:
            return {text - LabelMargin, cell.top, right, cell.bottom};
        default:
            return {cell.left, cell.top, right, cell.bottom};
    }
}

int ListView::HitTest(POINT point, UINT* flags) {
    const int index = Layout().CellAt(point);
    const RECT bounds = PartOf(index, LVIR_BOUNDS), label = PartOf(index, LVIR_LABEL);
    const bool isHit = index >= 0 && PtInRect(&bounds, point);
    if (flags) *flags = !isHit ? LVHT_NOWHERE : PtInRect(&label, point) ? LVHT_ONITEMLABEL : LVHT_ONITEMICON;
    return isHit ? index : -1;
}

void ListView::Redraw(int index) {
    if (isLayoutOld_) return;  // all is painted anyway
    RECT client{};
    GetClientRect(window_, &client);
    const RECT cell = layout_.CellOf(index);
    if (cell.right > 0 && cell.left < client.right) InvalidateRect(window_, &cell, FALSE);
}

// ---- Scrolling, by whole columns

void ListView::ScrollTo(int column) {
    column = std::clamp(column, 0, Layout().GreatestFirstColumn());
    if (std::exchange(layout_.firstColumn, column) == column) return;
    SetScrollPos(window_, SB_HORZ, column, TRUE);
    if (editedItem_) edit_.Place(PartOf(IndexOf(editedItem_), LVIR_LABEL));
    InvalidateRect(window_, nullptr, FALSE);
}

void ListView::Reveal(int index) {
    const ListLayout& layout = Layout();
    const int column = index / layout.rows;
    ScrollTo(std::clamp(layout.firstColumn, column - layout.wholeColumns + 1, column));
}
