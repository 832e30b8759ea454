#include <algorithm>
#include <cstdlib>

#include "platform/controls/control_record.h"
#include "platform/controls/list_view_window.h"

// The list view under the user's hands.

namespace {

constexpr UINT BandScrollMilliseconds = 100;

void ScrollBand(Window& window) {
    if (const auto list = RecordOf<ListView>(window.handle)) list->FollowBandOutside();
}

void EditAfterClick(Window& window) {
    StopLayerTimer(window, EditAfterClick);
    if (GetFocus() != window.handle) return;  // the user is somewhere else by now
    ListView_EditLabel(window.handle, ListView_GetNextItem(window.handle, -1, LVNI_FOCUSED | LVNI_SELECTED));
}

bool Overlap(const RECT& a, const RECT& b) {
    RECT common;
    return IntersectRect(&common, &a, &b) != FALSE;
}

RECT Between(POINT a, POINT b) {
    return {std::min(a.x, b.x), std::min(a.y, b.y), std::max(a.x, b.x) + 1, std::max(a.y, b.y) + 1};
}

}  // namespace

// ---- Mouse

void ListView::PressButton(UINT button, WPARAM keys, POINT point) {
    if (press_) return;  // the first button counts until it is released
    const bool hadFocus = GetFocus() == window_;
    StopLayerTimer(Record(), EditAfterClick);
    SetFocus(window_);
    SetCapture(window_);
    UINT part = 0;
    const int index = HitTest(point, &part);
    const ListItem* const item = Find(index);
    const bool withShift = keys & MK_SHIFT, withControl = keys & MK_CONTROL;
    press_ = Press{.button = button, .point = point, .item = item};
    if (!item) {
        if (!withShift && !withControl) DeselectOutside(0, -1);
        return;
    }
    const bool isSelected = item->state & LVIS_SELECTED;
    if (!isSelected || withShift) {
        const bool isLeft = button == WM_LBUTTONDOWN;
        Choose(index, isLeft && withShift, isLeft && withControl);
        return;
    }
    press_->isChoiceOpen = button == WM_LBUTTONDOWN;
    press_->asksForEdit =
        hadFocus && focused_ == item && selectedCount_ == 1 && part == LVHT_ONITEMLABEL && !withControl;
    SetState(index, LVIS_FOCUSED, LVIS_FOCUSED);
}

void ListView::MovePointer(WPARAM keys, POINT point) {
    if (!press_) return;
    if (band_) {
        StretchBand(point, keys & MK_CONTROL);
        return;
    }
    if (std::abs(point.x - press_->point.x) < GetSystemMetrics(SM_CXDRAG) &&
        std::abs(point.y - press_->point.y) < GetSystemMetrics(SM_CYDRAG))
        return;
    if (press_->item) {
        BeginDrag();
    } else if (press_->button == WM_LBUTTONDOWN) {
        for (const auto& item : items_) item->wasSelected = item->state & LVIS_SELECTED;
        if (HasStyle(LVS_SINGLESEL)) return;
        const POINT scrolled = Layout().ScrolledBy();
        const POINT start{press_->point.x + scrolled.x, press_->point.y + scrolled.y};
        band_ = RubberBand{start, start};
        StretchBand(point, keys & MK_CONTROL);
    }
}

/// The parent takes the capture when it goes along with the drag.
void ListView::BeginDrag() {
    const Press press = *press_;
    press_.reset();
    NotifyOfItem(press.button == WM_LBUTTONDOWN ? LVN_BEGINDRAG : LVN_BEGINRDRAG, IndexOf(press.item), press.point);
    if (GetCapture() == window_) ReleaseCapture();
}

bool ListView::ReleaseButton(UINT button, WPARAM keys, POINT point) {
    if (!press_ || press_->button != button) return true;
    const Press press = *press_;
    const bool wasBand = band_.has_value();
    ReleaseCapture();
    if (wasBand) {
        // What is done to the focused item is meant for one that was caught.
        if (!focused_ || !(focused_->state & LVIS_SELECTED))
            SetState(FindNext(-1, LVIS_SELECTED), LVIS_FOCUSED, LVIS_FOCUSED);
        return true;
    }
    if (press.isChoiceOpen) Choose(IndexOf(press.item), false, keys & MK_CONTROL);
    const LRESULT answer = NotifyOfItem(button == WM_LBUTTONDOWN ? NM_CLICK : NM_RCLICK, IndexOf(press.item), point);
    if (press.asksForEdit && HasStyle(LVS_EDITLABELS) && GetFocus() == window_)
        StartLayerTimer(Record(), EditAfterClick, GetDoubleClickTime());
    return button == WM_LBUTTONDOWN || answer != 0;
}

void ListView::ForgetPress() {
    press_.reset();
    if (!band_) return;
    band_.reset();
    StopLayerTimer(Record(), ScrollBand);
    InvalidateRect(window_, nullptr, FALSE);
}

RECT ListView::BandInView() const {
    RECT place = Between(band_->start, band_->end);
    const POINT scrolled = layout_.ScrolledBy();
    OffsetRect(&place, -scrolled.x, -scrolled.y);
    return place;
}

/// Items that the band touches are selected. With Ctrl they change instead, and those outside stay as they were.
void ListView::StretchBand(POINT point, bool toggles) {
    RECT client{};
    GetClientRect(window_, &client);
    const bool goesDown = Layout().goesDown;
    if (goesDown ? point.y < layout_.corner.y || point.y >= client.bottom : point.x < 0 || point.x >= client.right)
        StartLayerTimer(Record(), ScrollBand, BandScrollMilliseconds);
    else
        StopLayerTimer(Record(), ScrollBand);

    const RECT before = BandInView();
    const POINT scrolled = layout_.ScrolledBy();
    LONG& across = goesDown ? point.x : point.y;
    across = std::max(std::min(across, (goesDown ? client.right : client.bottom) - 1), 0);
    band_->end = {point.x + scrolled.x, point.y + scrolled.y};
    const RECT place = BandInView();
    InvalidateRect(window_, &before, FALSE);
    InvalidateRect(window_, &place, FALSE);
    for (int i = 0; band_ && i < Count(); ++i) {
        const ListItem& item = *items_[static_cast<std::size_t>(i)];
        const bool isInside = Overlap(layout_.CellOf(i), place) && Overlap(PartOf(i, LVIR_SELECTBOUNDS), place);
        const bool isSelected = isInside ? !(toggles && item.wasSelected) : item.wasSelected;
        SetState(i, isSelected ? LVIS_SELECTED : 0, LVIS_SELECTED);
    }
}

void ListView::FollowBandOutside() {
    if (!band_) return;
    POINT point;
    GetCursorPos(&point);
    ScreenToClient(window_, &point);
    const bool isBefore = Layout().goesDown ? point.y < layout_.corner.y : point.x < 0;
    ScrollTo(layout_.firstLine + (isBefore ? -1 : 1));
    StretchBand(point, GetKeyState(VK_CONTROL) < 0);
}

// ---- Keyboard

/// In a dialog, Return still opens what is selected, and Esc ends a drag before it ends the dialog.
bool ListView::WantsKey(const MSG* message) const {
    if (!message || message->message != WM_KEYDOWN) return false;
    return (message->wParam == VK_RETURN && selectedCount_ > 0) || (message->wParam == VK_ESCAPE && GetCapture());
}

void ListView::PressKey(int key, LPARAM keyData) {
    StopLayerTimer(Record(), EditAfterClick);
    NMLVKEYDOWN notification{.wVKey = static_cast<WORD>(key), .flags = HIWORD(static_cast<UINT_PTR>(keyData))};
    Notify(notification.hdr, LVN_KEYDOWN);

    const bool withShift = GetKeyState(VK_SHIFT) < 0, withControl = GetKeyState(VK_CONTROL) < 0;
    const int focus = IndexOf(focused_);
    if (key == VK_RETURN) {
        search_.End();  // the program may show another folder now
        Notify(NM_RETURN);
    } else if (key == VK_ESCAPE && band_) {
        ReleaseCapture();
    } else if (key == VK_SPACE) {
        if (!search_.IsRunning()) Choose(focus, withShift, withControl);
    } else if (const int target = TargetOfKey(key, focus); target >= 0) {
        search_.End();
        if (withControl && !withShift)
            SetState(target, LVIS_FOCUSED, LVIS_FOCUSED);
        else
            Choose(target, withShift, withControl);
        Reveal(target);
    } else if (View() == LVS_REPORT && (key == VK_LEFT || key == VK_RIGHT)) {
        ScrollByBar(SB_HORZ, key == VK_LEFT ? SB_LINELEFT : SB_LINERIGHT);
    }
}

int ListView::TargetOfKey(int key, int focus) {
    const ListLayout& layout = Layout();
    const int last = Count() - 1, page = layout.perLine * layout.wholeLines;
    if (last < 0) return -1;
    switch (key) {
        case VK_PRIOR:
            return std::max(focus - page, 0);
        case VK_NEXT:
            return std::min(focus + page, last);
        case VK_HOME:
            return 0;
        case VK_END:
            return last;
        case VK_UP:
        case VK_DOWN:
        case VK_LEFT:
        case VK_RIGHT:
            return layout.Neighbour(focus, key);
        default:
            return -1;
    }
}

void ListView::TypeCharacter(char32_t character) {
    const int found = search_.Type(character, IndexOf(focused_), Count(), [this](int index) { return TextOf(index); });
    if (found < 0) return;
    Choose(found, false, false);
    Reveal(found);
}
