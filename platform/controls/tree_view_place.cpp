#include <algorithm>
#include <utility>

#include "platform/controls/tree_view_window.h"
#include "platform/screen/painter.h"

// Where the rows of a tree view lie, how it scrolls, and how it is drawn.

namespace {

constexpr int LeastRowHeight = 18;
constexpr int Indent = 16;  ///< of each level, and the room of a button
constexpr int Left = 2;
constexpr int IconGap = 2;
constexpr int LabelMargin = 3;

}  // namespace

SIZE TreeView::IconSize() const {
    int width = 0, height = 0;
    if (images_) ImageList_GetIconSize(images_, &width, &height);
    return {width, height};
}

int TreeView::RowHeight() const {
    return std::max({LeastRowHeight, LineHeight() + 4, static_cast<int>(IconSize().cy) + 2});
}

int TreeView::RowsInView() const { return std::max(static_cast<int>(Client().bottom) / RowHeight(), 1); }

void TreeView::ForgetLayout() {
    if (!std::exchange(isLayoutOld_, true)) Redraw();
}

/// Made when they are needed, so that ten thousand new items cost one layout.
const std::vector<TreeItem*>& TreeView::Rows() {
    if (!isLayoutOld_) return rows_;
    rows_ = items_.Rows();
    int widest = 0;
    {
        const FontContext dc(window_, font_);
        for (TreeItem* const item : rows_) {
            if (item->textWidth < 0) item->textWidth = TextWidth(dc, item->text);
            widest = std::max(widest, static_cast<int>(LabelOf(*item).right) + scrolledX_);
        }
    }

    const int height = RowHeight(), count = static_cast<int>(rows_.size());
    const SIZE room = RoomBesideBars(window_, {widest, count * height});
    const int page = std::max<int>(room.cy / height, 1);
    firstRow_ = std::clamp(firstRow_, 0, std::max(count - page, 0));
    scrolledX_ = std::clamp(scrolledX_, 0, std::max<int>(widest - room.cx, 0));
    UpdateBar(window_, SB_VERT, count, page, firstRow_);
    UpdateBar(window_, SB_HORZ, widest, room.cx, scrolledX_);
    isLayoutOld_ = false;
    if (const TreeItem* const edited = items_.Find(editedItem_); edited && edited->row >= 0)
        edit_.Place(LabelOf(*edited));
    return rows_;
}

/// Top items have room for a button only when the program wants lines there.
bool TreeView::HasButtonRoom(const TreeItem& item) const {
    return Style() & TVS_HASBUTTONS && (item.depth > 0 || Style() & TVS_LINESATROOT);
}

int TreeView::IndentOf(const TreeItem& item) const {
    const int levels = item.depth - (Style() & TVS_LINESATROOT || item.depth == 0 ? 0 : 1);
    return Left + levels * Indent - scrolledX_;
}

RECT TreeView::RowOf(const TreeItem& item) const {
    const int height = RowHeight(), top = (item.row - firstRow_) * height;
    return {0, top, Client().right, top + height};
}

RECT TreeView::LabelOf(const TreeItem& item) const {
    const RECT row = RowOf(item);
    const SIZE icon = IconSize();
    const LONG left = IndentOf(item) + (HasButtonRoom(item) ? Indent : 0) + (icon.cx ? icon.cx + IconGap : 0);
    return {left, row.top, left + item.textWidth + 2 * LabelMargin, row.bottom};
}

TreeItem* TreeView::HitTest(POINT point, UINT* flags) {
    UINT unused = 0;
    UINT& part = flags ? *flags : unused;
    part = TVHT_NOWHERE;
    const RECT client = Client();
    const int count = static_cast<int>(Rows().size()), row = firstRow_ + point.y / RowHeight();
    if (!PtInRect(&client, point) || row >= count) return nullptr;
    TreeItem* const item = rows_[static_cast<std::size_t>(row)];
    const RECT label = LabelOf(*item);
    const int button = IndentOf(*item), icon = button + (HasButtonRoom(*item) ? Indent : 0);
    if (point.x >= label.right)
        part = TVHT_ONITEMRIGHT;
    else if (point.x >= label.left)
        part = TVHT_ONITEMLABEL;
    else if (point.x >= icon)
        part = TVHT_ONITEMICON;
    else
        part = point.x >= button && item->first ? TVHT_ONITEMBUTTON : TVHT_ONITEMINDENT;
    return item;
}

void TreeView::RedrawItem(HTREEITEM handle) {
    if (isLayoutOld_) return;  // all is painted anyway
    const TreeItem* const item = items_.Find(handle);
    if (!item || item->row < 0) return;
    const RECT row = RowOf(*item);
    InvalidateRect(window_, &row, FALSE);
}

// ---- Scrolling

void TreeView::ScrollTo(int row) {
    const int count = static_cast<int>(Rows().size());
    row = std::clamp(row, 0, std::max(count - RowsInView(), 0));
    if (std::exchange(firstRow_, row) == row) return;
    SetScrollPos(window_, SB_VERT, row, TRUE);
    if (const TreeItem* const edited = items_.Find(editedItem_)) edit_.Place(LabelOf(*edited));
    Redraw();
}

void TreeView::ScrollSidewaysTo(int x) {
    SCROLLINFO information{.cbSize = sizeof information, .fMask = SIF_RANGE | SIF_PAGE};
    GetScrollInfo(window_, SB_HORZ, &information);
    x = std::clamp(x, 0, std::max(information.nMax - static_cast<int>(information.nPage) + 1, 0));
    if (std::exchange(scrolledX_, x) == x) return;
    SetScrollPos(window_, SB_HORZ, x, TRUE);
    if (const TreeItem* const edited = items_.Find(editedItem_)) edit_.Place(LabelOf(*edited));
    Redraw();
}

void TreeView::Reveal(HTREEITEM handle) {
    ExpandParents(handle);
    Rows();
    const TreeItem* const item = items_.Find(handle);
    if (item && item->row >= 0) ScrollTo(std::clamp(firstRow_, item->row - RowsInView() + 1, item->row));
}

// ---- Painting

void TreeView::Paint() {
    Rows();
    PAINTSTRUCT paint;
    const HDC dc = BeginPaint(window_, &paint);
    FillRect(dc, &paint.rcPaint, GetSysColorBrush(IsEnabled() ? COLOR_WINDOW : COLOR_BTNFACE));
    SelectObject(dc, font_);
    SetBkMode(dc, TRANSPARENT);
    const int count = static_cast<int>(Rows().size()), height = RowHeight();
    const int last = std::min(firstRow_ + static_cast<int>(paint.rcPaint.bottom + height - 1) / height, count);
    for (int row = firstRow_ + paint.rcPaint.top / height; row < last; ++row)
        PaintRow(dc, *rows_[static_cast<std::size_t>(row)]);
    if (!selected_ && HasFocus()) Painter(dc).FocusRing(Client(), 0);
    EndPaint(window_, &paint);
}

/// The whole row shows the selection. Without the keyboard it stays, but quietly.
void TreeView::PaintRow(HDC dc, const TreeItem& item) const {
    const RECT row = RowOf(item);
    const bool isInUse = HasFocus() || IsChild(window_, GetFocus());
    const bool isMarked = item.handle == dropTarget_ || (!dropTarget_ && item.handle == selected_ && isInUse);
    COLORREF text = GetSysColor(IsEnabled() ? COLOR_WINDOWTEXT : COLOR_GRAYTEXT);
    if (isMarked && IsEnabled()) {
        Painter(dc).Fill(row, 0, GetSysColor(COLOR_HIGHLIGHT));
        text = GetSysColor(COLOR_HIGHLIGHTTEXT);
    } else if (item.handle == selected_) {
        Painter(dc).Fill(row, 0, GetSysColor(COLOR_BTNFACE));
    }
    if (item.handle == menuItem_) Painter(dc).FocusRing(row, 0);

    if (HasButtonRoom(item) && item.first) {
        const double x = IndentOf(item) + 6, y = (row.top + row.bottom) / 2.0;
        const PointF open[]{{x - 3.5, y - 2.5}, {x + 3.5, y - 2.5}, {x, y + 3.5}};
        const PointF closed[]{{x - 2.5, y - 3.5}, {x + 3.5, y}, {x - 2.5, y + 3.5}};
        Painter(dc).FillShape(item.isExpanded ? open : closed, text);
    }
    SetTextColor(dc, text);
    DrawItem(dc, item, {0, 0});
}

void TreeView::DrawItem(HDC dc, const TreeItem& item, POINT shift) const {
    RECT label = LabelOf(item);
    OffsetRect(&label, shift.x, shift.y);
    const SIZE icon = IconSize();
    if (icon.cx)
        ImageList_DrawEx(images_, item.handle == selected_ ? item.selectedImage : item.image, dc,
                         label.left - IconGap - icon.cx, (label.top + label.bottom - icon.cy) / 2, 0, 0, CLR_NONE,
                         GetSysColor(COLOR_BTNFACE), ILD_TRANSPARENT | (IsEnabled() ? ILD_NORMAL : ILD_BLEND50));
    if (item.handle == editedItem_) return;  // the old name would go on beside a shorter new one
    label.left += LabelMargin;
    DrawText(dc, item.text.c_str(), static_cast<int>(item.text.size()), &label,
             DT_SINGLELINE | DT_VCENTER | DT_NOPREFIX);
}

HIMAGELIST TreeView::CreateDragImage(HTREEITEM handle) {
    Rows();
    const TreeItem* const item = items_.Find(handle);
    if (!item || item->row < 0) return nullptr;
    RECT place = LabelOf(*item);
    if (const SIZE icon = IconSize(); icon.cx) place.left -= icon.cx + IconGap;
    return PictureForDrag(window_, font_, {place.right - place.left, place.bottom - place.top}, [&](HDC dc) {
        DrawItem(dc, *item, {-place.left, -place.top});
    });
}
