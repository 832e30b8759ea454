#include <algorithm>

#include "platform/controls/control.h"
#include "platform/controls/list_view_window.h"
#include "platform/screen/painter.h"

void ListView::Paint() {
    Layout();
    PAINTSTRUCT paint;
    const HDC dc = BeginPaint(window_, &paint);
    const ListLayout layout = Layout();
    FillRect(dc, &paint.rcPaint, GetSysColorBrush(IsWindowEnabled(window_) ? COLOR_WINDOW : COLOR_BTNFACE));
    if (band_) Painter(dc).Fill(BandInView(), 0, look::Hover);

    RECT client{};
    GetClientRect(window_, &client);
    SelectObject(dc, font_);
    SetBkMode(dc, TRANSPARENT);
    NMLVCUSTOMDRAW question{.nmcd = {.dwDrawStage = CDDS_PREPAINT, .hdc = dc, .rc = client}};
    const LRESULT answer = Notify(question.nmcd.hdr, NM_CUSTOMDRAW);
    const int first = (layout.firstColumn + paint.rcPaint.left / layout.columnWidth) * layout.rows;
    const int last = (layout.firstColumn + (paint.rcPaint.right - 1) / layout.columnWidth + 1) * layout.rows;
    for (int i = first; i < std::min(last, Count()) && !(answer & CDRF_SKIPDEFAULT); ++i) {
        const RECT cell = layout.CellOf(i);
        if (cell.top < paint.rcPaint.bottom && cell.bottom > paint.rcPaint.top)
            PaintItem(dc, i, answer & CDRF_NOTIFYITEMDRAW);
    }

    if (band_) Painter(dc).Edge(BandInView(), 0, look::HoverEdge);
    if (Count() == 0 && GetFocus() == window_) Painter(dc).FocusRing(client);
    EndPaint(window_, &paint);
}

void ListView::PaintItem(HDC dc, int index, bool asksParent) {
    const ListItem* const item = Find(index);
    const bool isEnabled = IsWindowEnabled(window_), hasFocus = HasFocus();
    const bool isMarked = item->state & LVIS_DROPHILITED || (item->state & LVIS_SELECTED && hasFocus);
    const bool isPale = !isMarked && item->state & LVIS_SELECTED && HasStyle(LVS_SHOWSELALWAYS);
    NMLVCUSTOMDRAW question{.clrText = GetSysColor(COLOR_WINDOWTEXT), .clrTextBk = CLR_NONE};
    if (isMarked) {
        question.clrText = GetSysColor(COLOR_HIGHLIGHTTEXT);
        question.clrTextBk = GetSysColor(COLOR_HIGHLIGHT);
    } else if (isPale) {
        question.clrText = GetSysColor(COLOR_BTNTEXT);
        question.clrTextBk = GetSysColor(COLOR_BTNFACE);
    }
    if (!isEnabled) question.clrText = GetSysColor(COLOR_GRAYTEXT);

    // A name that runs out of the window ends with an ellipsis there.
    RECT place = PartOf(index, LVIR_BOUNDS), client{};
    GetClientRect(window_, &client);
    place.right = std::min(place.right, client.right);
    LRESULT answer = CDRF_DODEFAULT;
    if (asksParent) {
        const UINT state = (isMarked || isPale ? CDIS_SELECTED : 0) | (isEnabled ? 0 : CDIS_DISABLED) |
                           (item == focused_ && hasFocus ? CDIS_FOCUS : 0);
        question.nmcd = {.dwDrawStage = CDDS_ITEMPREPAINT,
                         .hdc = dc,
                         .rc = place,
                         .dwItemSpec = static_cast<DWORD_PTR>(index),
                         .uItemState = state,
                         .lItemlParam = item->value};
        answer = Notify(question.nmcd.hdr, NM_CUSTOMDRAW);
    }
    if (!(answer & CDRF_SKIPDEFAULT)) DrawItem(dc, index, place, question.clrTextBk, question.clrText);
    if (answer & CDRF_NOTIFYPOSTPAINT) {
        question.nmcd.dwDrawStage = CDDS_ITEMPOSTPAINT;
        Notify(question.nmcd.hdr, NM_CUSTOMDRAW);
    }
    if (answer & CDRF_NEWFONT) SelectObject(dc, font_);
    if (Find(index) == focused_ && focused_ && hasFocus) Painter(dc).FocusRing(place, 0);
}

/// `ground` may be CLR_NONE: what is there stays.
void ListView::DrawItem(HDC dc, int index, const RECT& place, COLORREF ground, COLORREF text) {
    if (ground != CLR_NONE) Painter(dc).Fill(place, 0, ground);
    const SIZE icon = IconSize();
    const RECT cell = Layout().CellOf(index);
    RECT picture = PartOf(index, LVIR_ICON), name = PartOf(index, LVIR_LABEL);
    for (RECT* const part : {&picture, &name}) OffsetRect(part, place.left - cell.left, place.top - cell.top);
    if (icon.cx)
        ImageList_DrawEx(images_, ImageOf(index), dc, picture.left, picture.top, 0, 0, CLR_NONE,
                         GetSysColor(COLOR_BTNFACE),
                         ILD_TRANSPARENT | (IsWindowEnabled(window_) ? ILD_NORMAL : ILD_BLEND50));
    const std::string shown = TextOf(index);
    SetTextColor(dc, text);
    name.right = std::min(name.right, place.right);
    InflateRect(&name, -LabelMargin, 0);
    DrawText(dc, shown.c_str(), static_cast<int>(shown.size()), &name,
             DT_SINGLELINE | DT_VCENTER | DT_NOPREFIX | DT_END_ELLIPSIS);
}

HIMAGELIST ListView::CreateDragImage(int index, POINT* corner) {
    if (!Find(index)) return nullptr;
    const RECT place = PartOf(index, LVIR_BOUNDS);
    const int width = place.right - place.left, height = place.bottom - place.top;
    if (corner) *corner = {place.left, place.top};

    return PictureForDrag(window_, font_, {width, height}, [&](HDC dc) {
        DrawItem(dc, index, {0, 0, width, height}, CLR_NONE, GetSysColor(COLOR_HIGHLIGHTTEXT));
    });
}
