#include "platform/controls/column_header.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "platform/controls/control_classes.h"
#include "platform/controls/list_view.h"
#include "platform/screen/painter.h"
#include "platform/window/core.h"

namespace {

constexpr int PaddingX = 6, PaddingY = 4;
constexpr int DividerReach = 4;  ///< to both sides
constexpr int NarrowestColumn = 12;

}  // namespace

// ---- Columns

int ColumnHeader::Height() const { return LineHeight() + 2 * PaddingY; }

int ColumnHeader::TotalWidth() const {
    int width = 0;
    for (const HeaderColumn& column : columns_) width += column.width;
    return width;
}

RECT ColumnHeader::PlaceOf(int column) const {
    int left = 0;
    for (const int each : order_) {
        if (each == column) return {left, 0, left + At(each).width, Height()};
        left += At(each).width;
    }
    return {};
}

int ColumnHeader::Insert(int place, HeaderColumn column) {
    place = std::clamp(place, 0, Count());
    columns_.insert(columns_.begin() + place, std::move(column));
    for (int& each : order_)
        if (each >= place) ++each;
    order_.insert(order_.begin() + place, place);
    Redraw();
    return place;
}

void ColumnHeader::Remove(int column) {
    if (!Has(column)) return;
    columns_.erase(columns_.begin() + column);
    std::erase(order_, column);
    for (int& each : order_)
        if (each > column) --each;
    held_ = hot_ = dropPlace_ = -1;
    hold_ = Hold::None;
    Redraw();
}

void ColumnHeader::SetWidth(int column, int width) {
    width = std::max(width, 0);
    if (!Has(column) || std::exchange(columns_[static_cast<std::size_t>(column)].width, width) == width) return;
    Redraw();
}

bool ColumnHeader::SetOrder(std::vector<int> order) {
    std::vector<int> sorted = order, own = order_;
    std::ranges::sort(sorted);
    std::ranges::sort(own);
    if (sorted != own) return false;
    order_ = std::move(order);
    Redraw();
    return true;
}

void ColumnHeader::Allow(bool clicks, bool moves) {
    takesClicks_ = clicks;
    takesMoves_ = moves;
}

void ColumnHeader::SetHot(int column) {
    if (std::exchange(hot_, column) != column) Redraw();
}

// ---- Mouse

int ColumnHeader::ColumnAt(POINT point) const {
    for (const int column : order_)
        if (const RECT place = PlaceOf(column); PtInRect(&place, point)) return column;
    return -1;
}

int ColumnHeader::DividerAt(POINT point) const {
    // A column without width shows again by its edge, so the last one there is meant.
    for (auto column = order_.rbegin(); column != order_.rend(); ++column)
        if (std::abs(point.x - PlaceOf(*column).right) < DividerReach) return *column;
    return -1;
}

int ColumnHeader::DropPlaceAt(int x) const {
    int place = 0;
    for (const int column : order_) {
        const RECT area = PlaceOf(column);
        if (x > (area.left + area.right) / 2) ++place;
    }
    return place;
}

void ColumnHeader::Tell(UINT code, int column) const {
    NMHEADER notice{.iItem = column};
    NotifyParent(window_, code, notice.hdr);
}

void ColumnHeader::Press(POINT point) {
    if (GetCapture() == window_) ReleaseCapture();  // the end of an earlier press was lost
    const int divider = DividerAt(point);
    held_ = divider >= 0 ? divider : ColumnAt(point);
    if (held_ < 0 || (divider < 0 && !takesClicks_ && !takesMoves_)) return;
    hold_ = divider >= 0 ? Hold::Divider : Hold::Column;
    grab_ = PlaceOf(held_).right - point.x;
    press_ = point;
    SetCapture(window_);
    Redraw();
}

void ColumnHeader::Move(POINT point) {
    if (hold_ == Hold::Divider) {
        SetWidth(held_, std::max<int>(point.x + grab_ - PlaceOf(held_).left, NarrowestColumn));
        Tell(HDN_ITEMCHANGED, held_);
        return;
    }
    if (hold_ == Hold::Column && takesMoves_ && std::abs(point.x - press_.x) >= GetSystemMetrics(SM_CXDRAG))
        hold_ = Hold::Moving;
    if (hold_ == Hold::Moving && std::exchange(dropPlace_, DropPlaceAt(point.x)) != dropPlace_) Redraw();
}

void ColumnHeader::Release(POINT point) {
    const Hold hold = std::exchange(hold_, Hold::None);
    const int column = std::exchange(held_, -1), place = std::exchange(dropPlace_, -1);
    if (hold == Hold::None) return;
    Redraw();
    ReleaseCapture();
    if (hold == Hold::Column && takesClicks_ && ColumnAt(point) == column) Tell(HDN_ITEMCLICK, column);
    if (hold != Hold::Moving || place < 0) return;
    const auto from = std::ranges::find(order_, column), to = order_.begin() + place;
    if (from < to)
        std::rotate(from, from + 1, to);
    else
        std::rotate(to, from, from + 1);
    Tell(HDN_ITEMCHANGED, column);
}

// ---- Painting

void ColumnHeader::Paint() const {
    PAINTSTRUCT paint;
    const HDC dc = BeginPaint(window_, &paint);
    const RECT client = Client();
    FillRect(dc, &client, GetSysColorBrush(COLOR_BTNFACE));
    const HBRUSH edge = GetSysColorBrush(COLOR_BTNSHADOW);
    SelectObject(dc, font_);
    SetBkMode(dc, TRANSPARENT);
    SetTextColor(dc, GetSysColor(COLOR_BTNTEXT));
    for (const int column : order_) {
        RECT place = PlaceOf(column);
        const bool isPressed = column == held_ && hold_ == Hold::Column;
        if (isPressed || (column == hot_ && takesClicks_))
            Painter(dc).Fill(place, 0, isPressed ? look::Pressed : look::Hover);
        const RECT line{place.right - 1, 0, place.right, client.bottom};
        FillRect(dc, &line, edge);
        InflateRect(&place, -PaddingX, 0);
        const UINT side = At(column).format & LVCFMT_RIGHT ? DT_RIGHT : DT_LEFT;
        DrawText(dc, At(column).text.c_str(), -1, &place,
                 side | DT_SINGLELINE | DT_VCENTER | DT_NOPREFIX | DT_END_ELLIPSIS);
    }
    const RECT bottom{0, client.bottom - 1, client.right, client.bottom};
    FillRect(dc, &bottom, edge);
    if (dropPlace_ >= 0) {
        const LONG x = dropPlace_ < Count() ? PlaceOf(order_[static_cast<std::size_t>(dropPlace_)]).left : TotalWidth();
        const RECT mark{std::max<LONG>(x - 1, 0), 0, x + 1, client.bottom};
        FillRect(dc, &mark, GetSysColorBrush(COLOR_HIGHLIGHT));
    }
    EndPaint(window_, &paint);
}

LRESULT ColumnHeader::Handle(UINT message, WPARAM wParam, LPARAM lParam) {
    const POINT point = PointFromLParam(lParam);
    switch (message) {
        case WM_PAINT:
            Paint();
            return 0;
        case WM_SETCURSOR: {
            POINT pointer{};
            GetCursorPos(&pointer);
            ScreenToClient(window_, &pointer);
            SetCursor(LoadCursor(nullptr, MAKEINTRESOURCE(DividerAt(pointer) >= 0 ? IDC_SIZEWE : IDC_ARROW)));
            return TRUE;
        }
        case WM_LBUTTONDOWN:
            Press(point);
            return 0;
        case WM_LBUTTONDBLCLK:
            if (const int divider = DividerAt(point); divider >= 0)
                Tell(HDN_DIVIDERDBLCLICK, divider);
            else
                Press(point);
            return 0;
        case WM_MOUSEMOVE:
            if (hold_ != Hold::None) {
                Move(point);
                return 0;
            }
            SetHot(DividerAt(point) < 0 ? ColumnAt(point) : -1);
            TellWhenPointerLeaves(*FindWindowRecord(window_), [](Window& window) {
                if (const auto header = RecordOf<ColumnHeader>(window.handle)) header->SetHot(-1);
            });
            return 0;
        case WM_LBUTTONUP:
            Release(point);
            return 0;
        case WM_CAPTURECHANGED:
            hold_ = Hold::None;
            held_ = dropPlace_ = -1;
            Redraw();
            return 0;
        case HDM_GETITEMCOUNT:
            return Count();
        default:
            return HandleByDefault(message, wParam, lParam);
    }
}

WNDCLASS HeaderClass() {
    return {.style = CS_GLOBALCLASS | CS_DBLCLKS,
            .lpfnWndProc = ControlProcedure<ColumnHeader>,
            .cbWndExtra = sizeof(void*),
            .hCursor = LoadCursor(nullptr, MAKEINTRESOURCE(IDC_ARROW)),
            .lpszClassName = WC_HEADER};
}
