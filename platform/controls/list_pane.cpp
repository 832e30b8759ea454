#include "platform/controls/list_pane.h"

#include <algorithm>
#include <utility>

#include "platform/screen/image_list.h"
#include "platform/screen/painter.h"

namespace {

constexpr int IndentStep = 10, PictureGap = 5;

}  // namespace

int ListPane::RowHeight() const { return LineHeight() + look_.rowPadding; }

int ListPane::RowsInView() const {
    return std::max((static_cast<int>(Client().bottom) - 2 * look_.margin) / RowHeight(), 1);
}

RECT ListPane::PlaceOf(int item) const {
    const int height = RowHeight(), top = look_.margin + (item - first_) * height;
    return {look_.margin, top, Client().right - look_.margin, top + height};
}

int ListPane::ItemAt(POINT point) const {
    const RECT client = Client();
    if (!PtInRect(&client, point) || point.y < look_.margin) return -1;
    const int item = first_ + (point.y - look_.margin) / RowHeight();
    return items_.Has(item) && item < first_ + RowsInView() ? item : -1;
}

void ListPane::ScrollTo(int first) {
    first = std::clamp(first, 0, std::max(items_.Count() - RowsInView(), 0));
    if (std::exchange(first_, first) != first) Redraw();
    SetScrollPos(window_, SB_VERT, first_, TRUE);
}

void ListPane::Turn(int wheelDelta) { ScrollTo(first_ - wheel_.Take(wheelDelta) * LinesPerNotch(RowsInView())); }

void ListPane::UpdateBar() {
    const SCROLLINFO information{.cbSize = sizeof information,
                                 .fMask = SIF_RANGE | SIF_PAGE,
                                 .nMax = std::max(items_.Count() - 1, 0),
                                 .nPage = static_cast<UINT>(RowsInView())};
    SetScrollInfo(window_, SB_VERT, &information, TRUE);
    ScrollTo(first_);
    Redraw();
}

bool ListPane::Select(int item) {
    if (items_.Has(item)) ScrollTo(std::clamp(first_, item - RowsInView() + 1, item));
    if (std::exchange(selected_, item) == item) return false;
    Redraw();
    return true;
}

int ListPane::TargetOfKey(int key) const {
    const int last = items_.Count() - 1, page = std::max(RowsInView() - 1, 1);
    switch (key) {
        case VK_UP:
            return std::min(std::max(selected_ - 1, 0), last);
        case VK_DOWN:
            return std::min(selected_ + 1, last);
        case VK_PRIOR:
            return std::min(std::max(selected_ - page, 0), last);
        case VK_NEXT:
            return std::min(selected_ + page, last);
        case VK_HOME:
            return std::min(0, last);
        case VK_END:
            return last;
        default:
            return -1;
    }
}

int RoomForPicture(const ListItems& items, int item) {
    int width = 0, height = 0;
    if (!items.images || !ImageList_GetIconSize(items.images, &width, &height)) return 0;
    return items.At(item).indent * IndentStep + width + PictureGap;
}

void ListPane::DrawPicture(HDC dc, int item, const RECT& row) const {
    int width = 0, height = 0;
    if (!items_.images || !ImageList_GetIconSize(items_.images, &width, &height)) return;
    const ListEntry& entry = items_.At(item);
    ImageList_Draw(items_.images, item == selected_ ? entry.selectedImage : entry.image, dc,
                   row.left + entry.indent * IndentStep, (row.top + row.bottom - height) / 2, ILD_TRANSPARENT);
}

void ListPane::Paint() const {
    PAINTSTRUCT paint;
    const HDC dc = BeginPaint(window_, &paint);
    const RECT client = Client();
    FillRect(dc, &client, AskFieldColours(WM_CTLCOLORLISTBOX, dc));
    const COLORREF text = GetTextColor(dc);
    // A list without the keyboard still shows what is selected, but quietly.
    const bool isInUse = look_.isFloating || HasFocus();
    SetBkMode(dc, TRANSPARENT);
    const HGDIOBJ font = SelectObject(dc, font_);
    for (int item = first_; items_.Has(item) && item < first_ + RowsInView(); ++item) {
        RECT row = PlaceOf(item);
        const bool isMarked = item == selected_ && IsEnabled();
        if (isMarked)
            Painter(dc).Fill(row, look_.isFloating ? look::Radius : 0,
                             GetSysColor(isInUse ? COLOR_HIGHLIGHT : COLOR_BTNFACE));
        SetTextColor(dc, isMarked && isInUse ? GetSysColor(COLOR_HIGHLIGHTTEXT) : text);
        InflateRect(&row, -look_.textLeft, 0);
        DrawPicture(dc, item, row);
        row.left += RoomForPicture(items_, item);
        DrawText(dc, items_.TextOf(item).c_str(), -1, &row, DT_SINGLELINE | DT_VCENTER | DT_NOPREFIX | DT_END_ELLIPSIS);
    }
    if (HasFocus() && selected_ < 0) Painter(dc).FocusRing(client, 0);
    SelectObject(dc, font);
    EndPaint(window_, &paint);
}
