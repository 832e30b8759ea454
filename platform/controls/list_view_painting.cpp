#include <algorithm>

#include "platform/controls/column_header.h"
#include "platform/controls/list_view_window.h"
#include "platform/controls/owner_draw.h"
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
    const auto [first, last] = layout.ItemsIn(paint.rcPaint);
    for (int i = first; i < std::min(last, Count()) && !(answer & CDRF_SKIPDEFAULT); ++i) {
        RECT common;
        const RECT cell = layout.CellOf(i);
        if (!IntersectRect(&common, &cell, &paint.rcPaint)) continue;
        if (IsDrawnByOwner())
            LetOwnerDraw(dc, i);
        else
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
    RECT place = PartOf(index, LVIR_SELECTBOUNDS), client{};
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
    if (!(answer & CDRF_SKIPDEFAULT)) {
        DrawItem(dc, index, place, question.clrTextBk, question.clrText);
        // Details are marked with the name only where the row is selected as a whole.
        const COLORREF plain = GetSysColor(isEnabled ? COLOR_WINDOWTEXT : COLOR_GRAYTEXT);
        if (View() == LVS_REPORT) DrawDetails(dc, index, SelectsRows() ? question.clrText : plain);
    }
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
    const RECT bounds = PartOf(index, LVIR_SELECTBOUNDS);
    RECT picture = PartOf(index, LVIR_ICON), name = PartOf(index, LVIR_LABEL);
    for (RECT* const part : {&picture, &name}) OffsetRect(part, place.left - bounds.left, place.top - bounds.top);
    if (icon.cx)
        ImageList_DrawEx(Images(), ImageOf(index), dc, picture.left, picture.top, 0, 0, CLR_NONE,
                         GetSysColor(COLOR_BTNFACE),
                         ILD_TRANSPARENT | (IsWindowEnabled(window_) ? ILD_NORMAL : ILD_BLEND50));
    if (Find(index) == editedItem_) return;  // the old name would go on beside a shorter new one
    const std::string shown = TextOf(index);
    SetTextColor(dc, text);
    name.right = std::min(name.right, place.right);
    InflateRect(&name, -LabelMargin, 0);
    DrawText(dc, shown.c_str(), static_cast<int>(shown.size()), &name,
             (View() == LVS_ICON ? DT_CENTER : DT_LEFT) | DT_SINGLELINE | DT_VCENTER | DT_NOPREFIX | DT_END_ELLIPSIS);
}

void ListView::DrawDetails(HDC dc, int index, COLORREF text) {
    const auto header = Columns();
    SetTextColor(dc, text);
    for (int column = 1; header && column < header->Count(); ++column) {
        RECT place = PlaceOfColumn(index, column);
        InflateRect(&place, -DetailMargin, 0);
        const std::string detail = DetailOf(index, column);
        const UINT side = header->At(column).format & LVCFMT_RIGHT ? DT_RIGHT : DT_LEFT;
        DrawText(dc, detail.c_str(), static_cast<int>(detail.size()), &place,
                 side | DT_SINGLELINE | DT_VCENTER | DT_NOPREFIX | DT_END_ELLIPSIS);
    }
}

void ListView::LetOwnerDraw(HDC dc, int index) {
    const ListItem* const item = Find(index);
    const auto id = static_cast<UINT>(GetWindowLong(window_, GWL_ID));
    const DRAWITEMSTRUCT request{.CtlType = ODT_LISTVIEW,
                                 .CtlID = id,
                                 .itemID = static_cast<UINT>(index),
                                 .itemAction = ODA_DRAWENTIRE,
                                 .itemState = (item->state & LVIS_SELECTED ? ODS_SELECTED : 0) |
                                              (item == focused_ && HasFocus() ? ODS_FOCUS : 0) |
                                              (IsWindowEnabled(window_) ? 0 : ODS_DISABLED),
                                 .hwndItem = window_,
                                 .hDC = dc,
                                 .rcItem = Layout().CellOf(index),
                                 .itemData = static_cast<DWORD_PTR>(item->value)};
    const int saved = SaveDC(dc);
    SendMessage(GetParent(window_), WM_DRAWITEM, id, &request);
    RestoreDC(dc, saved);
}

HIMAGELIST ListView::CreateDragImage(int index, POINT* corner) {
    if (!Find(index)) return nullptr;
    const RECT place = PartOf(index, LVIR_SELECTBOUNDS);
    const int width = place.right - place.left, height = place.bottom - place.top;
    if (corner) *corner = {place.left, place.top};

    return PictureForDrag(window_, font_, {width, height}, [&](HDC dc) {
        DrawItem(dc, index, {0, 0, width, height}, CLR_NONE, GetSysColor(COLOR_HIGHLIGHTTEXT));
    });
}
