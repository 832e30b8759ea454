#include <algorithm>
#include <array>
#include <initializer_list>

#include "kernel/controls/tab_control_record.h"
#include "kernel/ui/ui_resources.h"
#include "platform/screen/image_list.h"
#include "platform/screen/painter.h"
#include "platform/window/dialog.h"

namespace {

constexpr COLORREF Nothing = RGB(255, 0, 255);  // lets through what lies below
constexpr int Checkered = QVBRUSH_PATTERN + 1;

// The pictures, by what they join.
enum Transition {
    BeforeFirst,
    BehindLast,
    BeforeFirstSelected,
    BehindLastSelected,
    BeforeSelected,
    BehindSelected,
    BetweenOthers,
    TornLeft,
    TornRight,
    TornLeftSelected,
    TornRightSelected,
    TransitionCount
};

void Fill(HDC dc, const RECT& area, int brush) { FillRect(dc, &area, QvGetUIBrush(brush)); }
void Row(HDC dc, LONG from, LONG to, LONG y, int colour) { Fill(dc, {from, y, to, y + 1}, colour); }
void Column(HDC dc, LONG x, LONG from, LONG to, int colour) { Fill(dc, {x, from, x + 1, to}, colour); }

void Lines(HDC dc, std::initializer_list<POINT> points, int colour) {
    const HGDIOBJ old = SelectObject(dc, QvGetUIPen(colour));
    Polyline(dc, points.begin(), static_cast<int>(points.size()));
    SelectObject(dc, old);
}

/// With the colour of the face and a lighter one.
void FillCheckered(HDC dc, const RECT& area) {
    const COLORREF text = SetTextColor(dc, GetSysColor(COLOR_BTNFACE));
    const COLORREF ground = SetBkColor(dc, GetSysColor(COLOR_BTNHIGHLIGHT));
    Fill(dc, area, Checkered);
    SetTextColor(dc, text);
    SetBkColor(dc, ground);
}

/// Tabs that hang from their page, with slanted sides; upward ones are their mirror image.
class SlantedCell {
public:
    SlantedCell(HDC dc, const RECT& cell, bool isUpward) : dc_(dc), cell_(cell), isUpward_(isUpward) {}

    void Draw(int transition) const {
        const LONG half = (cell_.right - cell_.left) / 2;
        switch (transition) {
            case BeforeFirst:
            case BeforeFirstSelected:
                return LeftSide();
            case BehindLast:
            case BehindLastSelected:
                return RightSide();
            case BeforeSelected:
                RightSide();
                Clear(cell_.right - half, cell_.right);
                return LeftSide();
            case BehindSelected:
            case BetweenOthers:
                LeftSide();
                Clear(cell_.left, cell_.left + half);
                return RightSide();
            case TornLeft:
            case TornLeftSelected:
                return Torn(1);
            default:
                return Torn(-1);
        }
    }

private:
    LONG Height() const { return cell_.bottom - cell_.top; }
    LONG At(LONG depth) const { return isUpward_ ? cell_.bottom - 1 - depth : cell_.top + depth; }

    void OuterEdge(LONG from, LONG to) const {
        const LONG top = isUpward_ ? cell_.top : cell_.bottom - 2;
        Row(dc_, from, to, top, COLOR_BTNSHADOW);
        Row(dc_, from, to, top + 1, COLOR_BTNHIGHLIGHT);
    }
    void Slant(LONG from, LONG to) const {
        Lines(dc_, {{from + 1, At(0)}, {to + 1, At(Height())}}, COLOR_BTNHIGHLIGHT);
        Lines(dc_, {{from, At(0)}, {to, At(Height())}}, COLOR_BTNSHADOW);
    }
    void LeftSide() const {
        OuterEdge(cell_.left + Height() / 2, cell_.right);
        Slant(cell_.left, cell_.left + Height() / 2);
    }
    void RightSide() const {
        OuterEdge(cell_.left, cell_.right - Height() / 2);
        Slant(cell_.right - 1, cell_.right - Height() / 2 - 1);
    }
    void Clear(LONG from, LONG to) const {
        RECT area{from, cell_.top, to, cell_.bottom - 2};
        if (isUpward_) OffsetRect(&area, 0, 2);
        const HBRUSH brush = CreateSolidBrush(Nothing);
        FillRect(dc_, &area, brush);
        DeleteObject(brush);
    }
    /// `side`: 1 when the tab lies to the right of the tear.
    void Torn(LONG side) const {
        if (isUpward_) return;
        const LONG middle = (cell_.left + cell_.right) / 2, top = cell_.top, height = Height();
        const LONG outer = side > 0 ? cell_.left : cell_.right, inner = side > 0 ? cell_.right : cell_.left;
        Row(dc_, std::min(outer, middle), std::max(outer, middle), top, COLOR_BTNSHADOW);
        Row(dc_, std::min(outer, middle), std::max(outer, middle), top + 1, COLOR_BTNHIGHLIGHT);
        OuterEdge(std::min(middle, inner), std::max(middle, inner));
        Lines(dc_,
              {{middle, top},
               {middle - 2 * side, top + height / 5},
               {middle - 4 * side, top + 2 * height / 5},
               {middle - 2 * side, top + 2 * height / 3},
               {middle - 3 * side, top + height - 2},
               {inner, top + height - 2}},
              COLOR_BTNSHADOW);
    }

    HDC dc_;
    RECT cell_;
    bool isUpward_;
};

/// Flat buttons on a rail that ends in two beads.
class RailCell {
public:
    RailCell(HDC dc, const RECT& cell) : dc_(dc), cell_(cell) {}

    void Draw(int transition) const {
        const LONG third = (cell_.bottom - cell_.top) / 3;
        const LONG left = cell_.left, right = cell_.right;
        switch (transition) {
            case BeforeFirst:
            case BeforeFirstSelected:
                Rail(left + third, right);
                Bead(left);
                return LeftBorder(transition == BeforeFirstSelected);
            case BehindLast:
            case BehindLastSelected:
                Rail(left, right - third);
                Bead(right - BeadSize());
                return RightBorder(transition == BehindLastSelected);
            case BeforeSelected:
            case BehindSelected:
            case BetweenOthers:
                Rail(left, right);
                RightBorder(transition == BehindSelected);
                return LeftBorder(transition == BeforeSelected);
            case TornLeft:
            case TornLeftSelected:
                return Torn(1, transition == TornLeftSelected);
            default:
                return Torn(-1, transition == TornRightSelected);
        }
    }

private:
    LONG BeadSize() const { return (cell_.bottom - cell_.top) / 3 | 1; }
    void Rail(LONG from, LONG to) const { Row(dc_, from, to, (cell_.top + cell_.bottom) / 2, COLOR_WINDOWFRAME); }
    void Bead(LONG x) const {
        const LONG y = (cell_.top + cell_.bottom) / 2 - BeadSize() / 2;
        const HGDIOBJ pen = SelectObject(dc_, QvGetUIPen(COLOR_WINDOWFRAME));
        const HGDIOBJ brush = SelectObject(dc_, GetStockObject(WHITE_BRUSH));
        Ellipse(dc_, x, y, x + BeadSize(), y + BeadSize());
        SelectObject(dc_, brush);
        SelectObject(dc_, pen);
    }

    /// Of the tab to the right.
    void LeftBorder(bool isSelected) const {
        const LONG x = cell_.right - 2, top = cell_.top, bottom = cell_.bottom;
        Column(dc_, x, top, bottom, isSelected ? COLOR_WINDOWFRAME : COLOR_BTNHIGHLIGHT);
        Column(dc_, x + 1, top, bottom, isSelected ? COLOR_BTNSHADOW : COLOR_BTNFACE);
        if (isSelected) {
            Row(dc_, x, x + 2, top, COLOR_WINDOWFRAME);
            Row(dc_, x + 1, x + 2, bottom - 1, COLOR_BTNHIGHLIGHT);
            return;
        }
        Row(dc_, x + 1, x + 2, top, COLOR_BTNHIGHLIGHT);
        Row(dc_, x + 1, x + 2, bottom - 2, COLOR_BTNSHADOW);
        Row(dc_, x, x + 2, bottom - 1, COLOR_WINDOWFRAME);
    }
    /// Of the tab to the left.
    void RightBorder(bool isSelected) const {
        const LONG x = cell_.left, top = cell_.top, bottom = cell_.bottom;
        Column(dc_, x, top + 1, bottom, isSelected ? COLOR_BTNHIGHLIGHT : COLOR_BTNSHADOW);
        Row(dc_, x, x + 1, top, isSelected ? COLOR_WINDOWFRAME : COLOR_BTNHIGHLIGHT);
        if (isSelected) return;
        Row(dc_, x, x + 1, bottom - 1, COLOR_WINDOWFRAME);
        Column(dc_, x + 1, top, bottom, COLOR_WINDOWFRAME);
    }

    void Torn(LONG side, bool isSelected) const {
        const LONG middle = (cell_.left + cell_.right) / 2, top = cell_.top, height = cell_.bottom - cell_.top;
        const LONG inner = side > 0 ? cell_.right : cell_.left;
        const auto tear = [&](LONG inset, int colour) {
            const LONG x = middle + inset * side;
            Lines(dc_,
                  {{inner, top + inset},
                   {x, top + inset},
                   {x - 2 * side, top + height / 5},
                   {x - 4 * side, top + 2 * height / 5},
                   {x - 2 * side, top + 2 * height / 3},
                   {x - 3 * side, top + height - 2}},
                  colour);
        };
        const LONG from = std::min(middle - 3 * side, inner), to = std::max(middle - 3 * side, inner);
        tear(0, isSelected ? COLOR_WINDOWFRAME : COLOR_BTNHIGHLIGHT);
        if (isSelected) tear(1, COLOR_BTNSHADOW);
        Row(dc_, from, to, cell_.bottom - 2, isSelected ? COLOR_BTNFACE : COLOR_BTNSHADOW);
        Row(dc_, from, to, cell_.bottom - 1, isSelected ? COLOR_BTNHIGHLIGHT : COLOR_WINDOWFRAME);
        const HGDIOBJ brush = SelectObject(dc_, QvGetUIBrush(isSelected ? Checkered : COLOR_BTNFACE));
        SetTextColor(dc_, GetSysColor(COLOR_BTNFACE));
        SetBkColor(dc_, GetSysColor(COLOR_BTNHIGHLIGHT));
        ExtFloodFill(dc_, side > 0 ? cell_.right - 3 : cell_.left + 3, top + 3, Nothing, FLOODFILLSURFACE);
        SelectObject(dc_, brush);
    }

    HDC dc_;
    RECT cell_;
};

/// Draws a picture of a strip of transitions from its column `from` on.
void DrawTransition(HIMAGELIST transitions, HDC dc, int index, LONG x, LONG y) {
    ImageList_Draw(transitions, index, dc, x, y, ILD_TRANSPARENT);
}

}  // namespace

HIMAGELIST MakeTabTransitions(bool isAlternate, bool isUpward, SIZE cell) {
    const HDC screen = GetDC(nullptr), dc = CreateCompatibleDC(screen);
    const HBITMAP bitmap = CreateCompatibleBitmap(screen, cell.cx * TransitionCount, cell.cy);
    const HGDIOBJ old = SelectObject(dc, bitmap);
    const RECT all{0, 0, cell.cx * TransitionCount, cell.cy};
    const HBRUSH nothing = CreateSolidBrush(Nothing);
    FillRect(dc, &all, nothing);
    DeleteObject(nothing);
    for (int i = 0; i < TransitionCount; ++i) {
        const RECT place{i * cell.cx, 0, (i + 1) * cell.cx, cell.cy};
        const int saved = SaveDC(dc);
        IntersectClipRect(dc, place.left, place.top, place.right, place.bottom);
        if (isAlternate)
            RailCell(dc, place).Draw(i);
        else
            SlantedCell(dc, place, isUpward).Draw(i);
        RestoreDC(dc, saved);
    }
    SelectObject(dc, old);
    const HIMAGELIST list = ImageList_Create(cell.cx, cell.cy, ILC_MASK | ILC_COLORDDB, TransitionCount, 1);
    ImageList_AddMasked(list, bitmap, Nothing);
    DeleteObject(bitmap);
    DeleteDC(dc);
    ReleaseDC(nullptr, screen);
    return list;
}

HIMAGELIST TabControl_GenerateTransitions(BOOL alternateShape, SIZE* cellSize) {
    const SIZE cell = TabCell(QvGetUIFontSize(QVFONT_UIBOLD)->cy, alternateShape != FALSE);
    if (cellSize) *cellSize = cell;
    return MakeTabTransitions(alternateShape != FALSE, false, cell);
}

// ---- The control

LRESULT TabBar::EraseGround(HDC dc) const {
    if (style_ & QVTCS_BUFFERED) return 0;
    RECT client = Client();
    if (!OfferGround(dc, client)) Fill(dc, client, COLOR_BTNFACE);
    return TRUE;
}

/// True when the parent has painted the area itself.
bool TabBar::OfferGround(HDC dc, const RECT& area) const {
    POINT corner{};
    MapWindowPoints(window_, GetParent(window_), &corner, 1);
    RECT inParent = area;
    OffsetRect(&inParent, corner.x, corner.y);
    const int id = GetDlgCtrlID(window_);
    QVTABBACKGROUNDNOTIFY record{
        {window_, static_cast<UINT_PTR>(id), static_cast<UINT>(QVTCN_BACKGROUND)}, dc, &inParent, corner.x, corner.y};
    POINT origin{};
    GetViewportOrgEx(dc, &origin);
    SetViewportOrgEx(dc, origin.x - corner.x, origin.y - corner.y, nullptr);
    const LRESULT answer = SendMessage(GetParent(window_), WM_NOTIFY, static_cast<WPARAM>(id), &record);
    SetViewportOrgEx(dc, origin.x, origin.y, nullptr);
    return answer != 0;
}

void TabBar::Paint() {
    PAINTSTRUCT paint;
    const HDC dc = BeginPaint(window_, &paint);
    const int saved = SaveDC(dc);
    if (style_ & QVTCS_BUFFERED) Fill(dc, Client(), COLOR_BTNFACE);
    DrawStrip(dc);
    if (style_ & QVTCS_FOCUSRECT && HasFocus() && current_ != None) {
        RECT mark = strip_.tabs[current_];
        InflateRect(&mark, -1, -1);
        Painter(dc).FocusRing(mark);
    }
    RestoreDC(dc, saved);
    EndPaint(window_, &paint);
}

void TabBar::DrawStrip(HDC dc) const {
    if (strip_.overflows) {
        if (!IsAlternate()) DrawPageEdge(dc, strip_.leftButton.left, strip_.right);
        DrawButtons(dc);
        IntersectClipRect(dc, 0, 0, strip_.leftButton.left, Client().bottom);
    }
    SetBkMode(dc, TRANSPARENT);
    for (std::size_t i = 0; i < tabs_.size(); ++i) DrawTab(dc, i);
    if (!tabs_.empty()) {
        const bool isSelected = current_ == tabs_.size() - 1;
        const RECT& last = strip_.tabs.back();
        DrawTransition(transitions_, dc, isSelected ? BehindLastSelected : BehindLast, last.right, last.top);
        DrawPageEdge(dc, last.right + (isSelected ? strip_.cell.cx : 0), strip_.VisibleRight());
    }
    if (!fill_) return;
    const HBRUSH brush = CreateSolidBrush(fill_);
    const HGDIOBJ old = SelectObject(dc, brush);
    ExtFloodFill(dc, 0, 4, GetSysColor(COLOR_BTNFACE), FLOODFILLSURFACE);
    SelectObject(dc, old);
    DeleteObject(brush);
}

void TabBar::DrawButtons(HDC dc) const {
    const auto draw = [&](RECT place, int step, UINT direction, bool canScroll) {
        UINT state = canScroll && IsEnabled() ? 0 : DFCS_INACTIVE;
        if (isOverButton_ && pressedStep_ == step) state |= DFCS_PUSHED;
        DrawFrameControl(dc, &place, DFC_SCROLL, direction | state);
    };
    draw(strip_.leftButton, -1, DFCS_SCROLLLEFT, strip_.canScrollLeft);
    draw(strip_.rightButton, 1, DFCS_SCROLLRIGHT, strip_.canScrollRight);
}

/// The page that the tabs belong to begins here.
void TabBar::DrawPageEdge(HDC dc, LONG from, LONG to) const {
    if (IsAlternate() || from >= to) return;
    const LONG y = IsUpward() ? Client().bottom - 2 : 0;
    Row(dc, from, to, y, COLOR_BTNSHADOW);
    Row(dc, from, to, y + 1, COLOR_BTNHIGHLIGHT);
}

void TabBar::DrawTab(HDC dc, std::size_t index) const {
    const RECT& tab = strip_.tabs[index];
    const bool isSelected = index == current_, isBehindSelected = index > 0 && index - 1 == current_;
    const int before = index == 0         ? (isSelected ? BeforeFirstSelected : BeforeFirst)
                       : isSelected       ? BeforeSelected
                       : isBehindSelected ? BehindSelected
                                          : BetweenOthers;
    DrawTransition(transitions_, dc, before, tab.left - strip_.cell.cx, tab.top);
    DrawBody(dc, tab, isSelected);
    DrawCaption(dc, index);
    DrawTornEdges(dc, index);
    if (!isSelected) DrawPageEdge(dc, isBehindSelected ? tab.left : tab.left - strip_.cell.cx, tab.right);
}

void TabBar::DrawBody(HDC dc, const RECT& tab, bool isSelected) const {
    const LONG left = tab.left, right = tab.right;
    if (!IsAlternate()) {
        const LONG edge = IsUpward() ? tab.top : tab.bottom - 2;
        Row(dc, left, right, edge, COLOR_BTNSHADOW);
        Row(dc, left, right, edge + 1, COLOR_BTNHIGHLIGHT);
        return;
    }
    Row(dc, left, right, tab.top, isSelected ? COLOR_WINDOWFRAME : COLOR_BTNHIGHLIGHT);
    if (isSelected) {
        Row(dc, left, right, tab.top + 1, COLOR_BTNSHADOW);
        Row(dc, left, right, tab.bottom - 2, COLOR_BTNFACE);
        Row(dc, left, right, tab.bottom - 1, COLOR_BTNHIGHLIGHT);
        FillCheckered(dc, {left, tab.top + 2, right, tab.bottom - 2});
        return;
    }
    Fill(dc, {left, tab.top + 1, right, tab.bottom - 2}, COLOR_BTNFACE);
    Row(dc, left, right, tab.bottom - 2, COLOR_BTNSHADOW);
    Row(dc, left, right, tab.bottom - 1, COLOR_WINDOWFRAME);
}

void TabBar::DrawCaption(HDC dc, std::size_t index) const {
    const TabItem& item = tabs_[index];
    const RECT& tab = strip_.tabs[index];
    const bool isEnabled = IsEnabled(), isBold = isEnabled && index == current_ && !(style_ & QVTCS_NORMALFONT);
    const HGDIOBJ font = SelectObject(dc, QvGetUIFont(isBold ? QVFONT_UIBOLD : QVFONT_UI));
    SetTextColor(dc, GetSysColor(isEnabled ? COLOR_BTNTEXT : COLOR_GRAYTEXT));
    RECT clip = tab;
    InflateRect(&clip, -2, -2);
    LONG x = (tab.left + tab.right) / 2;
    UINT align = TA_CENTER;
    if (hasCheckBoxes_ && isEnabled) {
        RECT box{tab.left + 1, tab.top + 3, tab.left + tab.bottom - tab.top - 5, tab.bottom - 3};
        DrawFrameControl(dc, &box, DFC_BUTTON, DFCS_BUTTONCHECK | (item.checkValue ? 0 : DFCS_CHECKED));
        align = IsAlternate() ? TA_LEFT : TA_CENTER;
        x = IsAlternate() ? box.right + 2 : (box.right + clip.right + 3) / 2;
    }
    SetTextAlign(dc, align | TA_TOP);
    ExtTextOut(dc, x, clip.top + (IsAlternate() ? 1 : 0), ETO_CLIPPED, &clip, item.text.c_str(),
               static_cast<UINT>(item.text.size()), nullptr);
    SetTextAlign(dc, TA_LEFT | TA_TOP);
    SelectObject(dc, font);
}

/// Tabs that are scrolled off in part end in a tear.
void TabBar::DrawTornEdges(HDC dc, std::size_t index) const {
    const RECT& tab = strip_.tabs[index];
    const SIZE cell = strip_.cell;
    const bool isSelected = index == current_;
    const auto clear = [&](const RECT& area) {
        if (!OfferGround(dc, area)) Fill(dc, area, COLOR_BTNFACE);
    };
    if (tab.left < cell.cx) {
        clear({0, tab.top, cell.cx, tab.bottom});
        DrawTransition(transitions_, dc, isSelected ? TornLeftSelected : TornLeft, 0, tab.top);
    }
    const LONG right = strip_.VisibleRight();
    const bool isFirstCut = index == 0 || strip_.tabs[index - 1].right + cell.cx < right;
    if (!strip_.overflows || tab.right + cell.cx < right || !isFirstCut) return;
    const LONG room = std::min(cell.cx, right - tab.left);
    if (room <= 0) return;
    clear({right - room, tab.top, right, tab.bottom});
    const int saved = SaveDC(dc);
    IntersectClipRect(dc, right - room, tab.top, std::min(right, tab.right + 2), tab.bottom);
    DrawTransition(transitions_, dc, isSelected ? TornRightSelected : TornRight, right - cell.cx, tab.top);
    RestoreDC(dc, saved);
}
