#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "kernel/controls/register_control.h"
#include "kernel/controls/tab_control_record.h"
#include "kernel/runtime/kernel_state.h"
#include "kernel/ui/ui_cursors.h"
#include "kernel/ui/ui_resources.h"
#include "platform/base/text.h"
#include "platform/controls/tooltip.h"
#include "platform/screen/image_list.h"

namespace {

constexpr std::size_t LeastCapacity = 8;
constexpr std::size_t HeadSize = offsetof(tQVTABS, items);
constexpr UINT FirstMessage = 1536, LastMessage = 1636;
constexpr UINT DragCursor = 17;
constexpr int GapWidth = 3;
constexpr LPARAM TipMilliseconds = 1500;

LONG Middle(const RECT& r) { return (r.left + r.right) / 2; }

/// How many items the caller's record has room for.
std::size_t SlotsOf(const tQVTABS& tabs) { return tabs.size < HeadSize ? 0 : (tabs.size - 8) / sizeof(tQVTABITEM); }

std::string TextOf(const char* text, std::size_t room) {
    const std::string_view given(text, strnlen(text, room));
    return std::string(given.substr(0, CutAtCharacter(given, sizeof tQVTABITEM::text - 1)));
}

}  // namespace

// ---- Tabs

TabBar::~TabBar() {
    if (transitions_) ImageList_Destroy(transitions_);
}

LRESULT TabBar::Create(const tQVTABS* tabs) {
    style_ = Style();
    capacity_ = tabs && tabs->size > 8 ? std::max<std::size_t>(tabs->count, LeastCapacity) : LeastCapacity;
    SetWindowText(window_, "");
    if (tabs) SetTabs(tabs);
    return 0;
}

HFONT TabBar::MeasuringFont() const { return QvGetUIFont(style_ & QVTCS_NORMALFONT ? QVFONT_UI : QVFONT_UIBOLD); }

void TabBar::LayOut() {
    const FontContext dc(window_, MeasuringFont());
    std::vector<LONG> widths;
    for (const TabItem& tab : tabs_) widths.push_back(TextWidth(dc, tab.text));
    const SIZE cell = TabCell(TextHeight(dc), IsAlternate());
    if (!transitions_) transitions_ = MakeTabTransitions(IsAlternate(), IsUpward(), cell);
    const std::size_t firstVisible = strip_.firstVisible;
    strip_ = LayOutTabs(Client(), style_, cell, widths, hasCheckBoxes_);
    strip_.firstVisible = firstVisible;
    const bool hasRoom = Client().right > 0 && Client().bottom > 0;
    const bool isShown = hasRoom && isShowingDue_ && current_ != None;
    if (hasRoom) isShowingDue_ = false;
    ScrollTabs(strip_, std::nullopt);
    if (isShown) ScrollTabs(strip_, current_);
}

void TabBar::Repaint() const {
    InvalidateRect(window_, nullptr, TRUE);
    if (!defers_) UpdateWindow(window_);
}

LRESULT TabBar::SetTabs(const tQVTABS* tabs) {
    if (!tabs || tabs->size < 8) return -1;
    const std::size_t slots = SlotsOf(*tabs);
    const DWORD flags = tabs->size < HeadSize ? 0 : tabs->flags;
    canReorder_ = (flags & QVTABS_REORDER) != 0;
    hasCheckBoxes_ = (flags & QVTABS_CHECKBOXES) != 0;
    hasTips_ = (flags & QVTABS_TIPS) != 0;
    tabs_.clear();
    for (std::size_t i = 0; i < std::min({std::size_t{tabs->count}, slots, capacity_}); ++i) {
        const tQVTABITEM& item = tabs->items[i];
        tabs_.push_back({TextOf(item.text, sizeof item.text), item.data, item.checkValue});
    }
    if (current_ >= tabs_.size()) current_ = None;
    LayOut();
    return static_cast<LRESULT>(tabs_.size());
}

LRESULT TabBar::GetTabs(tQVTABS* tabs) const {
    if (tabs) {
        if (tabs->size < HeadSize + sizeof(tQVTABITEM)) return -1;
        const std::size_t count = std::min(tabs_.size(), SlotsOf(*tabs));
        for (std::size_t i = 0; i < count; ++i) {
            lstrcpyn(tabs->items[i].text, tabs_[i].text.c_str(), sizeof tabs->items[i].text);
            tabs->items[i].data = tabs_[i].data;
        }
        tabs->count = static_cast<DWORD>(count);
    }
    return static_cast<LRESULT>(tabs_.size());
}

LRESULT TabBar::GetText(std::size_t index, LPSTR text) const {
    if (index >= tabs_.size()) return -1;
    lstrcpy(text, tabs_[index].text.c_str());
    return static_cast<LRESULT>(tabs_[index].text.size());
}

LRESULT TabBar::SetText(std::size_t index, LPCSTR text) {
    if (index >= tabs_.size()) return -1;
    tabs_[index].text = TextOf(text, std::strlen(text));
    LayOut();
    Repaint();
    return static_cast<LRESULT>(tabs_[index].text.size());
}

LRESULT TabBar::Select(std::size_t index) {
    const std::size_t previous = std::exchange(current_, index < tabs_.size() ? index : None);
    SetWindowText(window_, current_ == None ? "" : tabs_[current_].text.c_str());
    if (current_ != None) {
        const RECT client = Client();
        isShowingDue_ = client.right <= 0 || client.bottom <= 0;
        if (!isShowingDue_) ScrollTabs(strip_, current_);
    }
    Repaint();
    return static_cast<int>(previous);
}

// ---- Places

std::size_t TabBar::TabAt(POINT point) const {
    const auto tab = std::find_if(strip_.tabs.begin(), strip_.tabs.end(),
                                  [&](const RECT& place) { return PtInRect(&place, point) != FALSE; });
    return tab == strip_.tabs.end() ? None : static_cast<std::size_t>(tab - strip_.tabs.begin());
}

std::size_t TabBar::CheckBoxAt(POINT point) const {
    const std::size_t index = hasCheckBoxes_ ? TabAt(point) : None;
    if (index == None) return None;
    const RECT& tab = strip_.tabs[index];
    const RECT box{tab.left - 1, tab.top, tab.left + tab.bottom - tab.top - 3, tab.bottom};
    return PtInRect(&box, point) ? index : None;
}

LRESULT TabBar::GapAt(POINT point) const {
    const RECT client = Client();
    if (!PtInRect(&client, point)) return -1;
    const auto count = static_cast<LRESULT>(tabs_.size());
    if (strip_.overflows && point.x >= strip_.leftButton.left) return count;
    for (std::size_t i = 0; i < strip_.tabs.size(); ++i)
        if (Middle(strip_.tabs[i]) > point.x) return static_cast<LRESULT>(i);
    return count;
}

LRESULT TabBar::ShowGap(int gap) {
    const int count = static_cast<int>(tabs_.size());
    if (gap < 0 || gap > count || count == 0) gap = -1;
    const int previous = std::exchange(gap_, gap);
    if (gap == previous) return previous;
    if (previous >= 0) DestroyCaret();
    if (gap < 0) return previous;
    const std::vector<RECT>& tabs = strip_.tabs;
    const auto at = static_cast<std::size_t>(gap);
    LONG x = gap == 0       ? tabs[0].left / 2
             : gap == count ? tabs.back().right + strip_.cell.cx / 2
                            : (tabs[at - 1].right + tabs[at].left) / 2;
    if (strip_.overflows) x = std::min(x, strip_.leftButton.left - 2);
    CreateCaret(window_, nullptr, GapWidth, Client().bottom);
    SetCaretPos(x - 1, 0);
    ShowCaret(window_);
    return previous;
}

// ---- Keyboard

std::size_t TabBar::TabOfKey(WPARAM key) const {
    const std::size_t count = tabs_.size();
    switch (key) {
        case VK_PRIOR:
        case VK_LEFT:
        case VK_UP:
            return current_ == None || current_ == 0 ? count - 1 : current_ - 1;
        case VK_NEXT:
        case VK_RIGHT:
        case VK_DOWN:
            return current_ == None || current_ == count - 1 ? 0 : current_ + 1;
        case VK_HOME:
            return 0;
        case VK_END:
            return count - 1;
        default:
            break;
    }
    if (key >= '1' && key <= '9') return key - '1';
    if (key > VK_NUMPAD0 && key <= VK_NUMPAD9) return key - VK_NUMPAD0 - 1;
    return None;
}

void TabBar::OnKeyDown(WPARAM key) {
    if (GetCapture() == window_) {
        if (key == VK_ESCAPE && canReorder_) SendMessage(window_, WM_CANCELMODE, 0, 0);
        return;
    }
    const std::size_t tab = TabOfKey(key);
    if (tab < tabs_.size()) Select(tab);
    TellSelected();
}

// ---- Mouse. Whoever is told may close the window.

void TabBar::TellSelected() const {
    const WORD data = current_ == None ? 0xFFFF : LOWORD(tabs_[current_].data);
    SendMessage(GetParent(window_), WM_COMMAND, MAKEWPARAM(GetDlgCtrlID(window_), data), window_);
}

void TabBar::Tell(int code, std::size_t index, int value) const {
    const int id = GetDlgCtrlID(window_);
    QVTABNOTIFY record{{window_, static_cast<UINT_PTR>(id), static_cast<UINT>(code)}, static_cast<int>(index), value};
    SendMessage(GetParent(window_), WM_NOTIFY, static_cast<WPARAM>(id), &record);
}

void TabBar::ShowTip(const MSG& message) {
    char text[] = "More tabs";
    TOOLINFO tool{.cbSize = sizeof tool, .hwnd = window_, .uId = 1, .rect = strip_.rightButton, .lpszText = text};
    const auto record = reinterpret_cast<LPARAM>(&tool);
    if (!tip_) {
        tip_ = CreateTips();
        SendMessage(tip_, TTM_ADDTOOL, 0, record);
        SendMessage(tip_, TTM_SETDELAYTIME, TTDT_AUTOPOP, TipMilliseconds);
    }
    SendMessage(tip_, TTM_NEWTOOLRECT, 0, record);
    SendMessage(tip_, TTM_ACTIVATE, hasTips_ && strip_.canScrollRight, 0);
    SendMessage(tip_, TTM_RELAYEVENT, 0, &message);
}

void TabBar::ScrollBy(int tabs) {
    const auto last = static_cast<int>(tabs_.size()) - 1;
    const auto first = static_cast<std::size_t>(std::clamp(static_cast<int>(strip_.firstVisible) + tabs, 0, last));
    if (std::exchange(strip_.firstVisible, first) != first) ScrollTabs(strip_, std::nullopt);
}

/// True for a press on the place of the buttons, whether one could take it or not.
bool TabBar::PressScrollButton(POINT point) {
    if (!strip_.overflows || point.x < strip_.leftButton.left) return false;
    const bool onLeft = PtInRect(&strip_.leftButton, point) && strip_.canScrollLeft;
    const bool onRight = PtInRect(&strip_.rightButton, point) && strip_.canScrollRight;
    if (!onLeft && !onRight) return true;
    mode_ = Mode::ScrollButton;
    pressedStep_ = onLeft ? -1 : 1;
    isOverButton_ = true;
    SetCapture(window_);
    ScrollBy(pressedStep_);
    Repaint();
    return true;
}

void TabBar::Press(POINT point) {
    if (PressScrollButton(point)) return;
    if (const std::size_t box = CheckBoxAt(point); box != None) {
        Tell(QVTCN_CHECKBOX, box, tabs_[box].checkValue);
        return;
    }
    if (style_ & QVTCS_CLICKFOCUS) SetFocus(window_);
    const std::size_t tab = TabAt(point);
    press_ = point;
    mode_ = canReorder_ && tab != None ? Mode::DragPending : Mode::Click;
    SetCapture(window_);
    if (tab != None && tab != current_) Select(tab);
    TellSelected();
}

void TabBar::FollowScrollButton(POINT point) {
    const RECT& button = pressedStep_ < 0 ? strip_.leftButton : strip_.rightButton;
    const bool canScroll = pressedStep_ < 0 ? strip_.canScrollLeft : strip_.canScrollRight;
    const bool isOver = canScroll && PtInRect(&button, point);
    if (std::exchange(isOverButton_, isOver) != isOver) Repaint();
}

void TabBar::BeginDrag() {
    const RECT& tab = strip_.tabs[current_];
    mode_ = Mode::Drag;
    dragOrigin_ = current_;
    grabLeft_ = press_.x - tab.left;
    grabRight_ = press_.x - tab.right;
    SetCursor(QvGetUICursor(DragCursor));
    focusBefore_ = SetFocus(window_);
}

void TabBar::MoveTab(std::size_t from, std::size_t to) {
    const auto first = tabs_.begin();
    if (from < to)
        std::rotate(first + from, first + from + 1, first + to + 1);
    else
        std::rotate(first + to, first + from, first + from + 1);
    LayOut();
    Select(to);
}

void TabBar::DragTab(POINT point) {
    const std::vector<RECT>& tabs = strip_.tabs;
    if (current_ > 0 && point.x - grabLeft_ < tabs[current_ - 1].left)
        MoveTab(current_, current_ - 1);
    else if (current_ + 1 < tabs.size() && point.x - grabRight_ > tabs[current_ + 1].right)
        MoveTab(current_, current_ + 1);
}

void TabBar::OnMouseMove(POINT point) {
    if (mode_ == Mode::ScrollButton) return FollowScrollButton(point);
    if (mode_ == Mode::DragPending) {
        const bool isStill = std::abs(point.x - press_.x) <= (GetSystemMetrics(SM_CXDRAG) + 1) / 2 &&
                             std::abs(point.y - press_.y) <= (GetSystemMetrics(SM_CYDRAG) + 1) / 2;
        if (isStill || current_ == None) return;
        BeginDrag();
    }
    if (mode_ == Mode::Drag && current_ != None) DragTab(point);
}

TabBar::Mode TabBar::EndMouse() {
    const Mode mode = std::exchange(mode_, Mode::Idle);
    if (GetCapture() == window_) ReleaseCapture();
    if (std::exchange(isOverButton_, false)) Repaint();
    const HWND before = std::exchange(focusBefore_, nullptr);
    if (mode == Mode::Drag && IsWindow(before)) SetFocus(before);
    return mode;
}

void TabBar::Release() {
    if (EndMouse() == Mode::Drag && current_ != dragOrigin_)
        Tell(QVTCN_REORDERED, dragOrigin_, static_cast<int>(current_));
}

/// A tab that was being dragged goes back.
void TabBar::CancelMouse() {
    if (mode_ == Mode::Idle) return;
    if (EndMouse() == Mode::Drag && current_ < tabs_.size() && dragOrigin_ < tabs_.size() && current_ != dragOrigin_)
        MoveTab(current_, dragOrigin_);
}

// ---- Messages

LRESULT TabBar::HandlePrivate(UINT message, WPARAM wParam, LPARAM lParam) {
    const std::size_t index = static_cast<DWORD>(wParam);
    const auto fromScreen = [&] {
        POINT point{GET_X_LPARAM(lParam), GET_Y_LPARAM(lParam)};
        ScreenToClient(window_, &point);
        return point;
    };
    switch (message) {
        case QVTCM_GETCURRENT:
            return static_cast<int>(current_);
        case QVTCM_SETCURRENT:
            return Select(index);
        case QVTCM_GETTEXT:
            return GetText(index, reinterpret_cast<LPSTR>(lParam));
        case QVTCM_SETTEXT:
            return SetText(index, reinterpret_cast<LPCSTR>(lParam));
        case QVTCM_GETDATA:
            return index < tabs_.size() ? tabs_[index].data : -1;
        case QVTCM_SETDATA:
            if (index >= tabs_.size()) return -1;
            tabs_[index].data = static_cast<int>(lParam);
            return 0;
        case QVTCM_GETTABS:
            return GetTabs(reinterpret_cast<tQVTABS*>(lParam));
        case QVTCM_SETTABS:
            return SetTabs(reinterpret_cast<const tQVTABS*>(lParam));
        case QVTCM_DEFER:
            return std::exchange(defers_, wParam != 0);
        case QVTCM_SETSTYLE:
            style_ = static_cast<DWORD>(lParam);
            Repaint();
            return static_cast<LRESULT>(Style());
        case QVTCM_HITTEST:
            return static_cast<int>(TabAt(fromScreen()));
        case QVTCM_GAPAT:
            return GapAt(fromScreen());
        case QVTCM_SHOWGAP:
            return ShowGap(static_cast<int>(wParam));
        case QVTCM_HIDEGAP:
            return ShowGap(-1);
        case QVTCM_SETREORDER:
            return std::exchange(canReorder_, wParam != 0);
        case QVTCM_ISREORDERING:
            return mode_ == Mode::Drag;
        case QVTCM_SETFILLCOLOUR:
            fill_ = static_cast<COLORREF>(lParam);
            return 0;
        case QVTCM_GETCOUNT:
            return static_cast<LRESULT>(tabs_.size());
        default:
            return 0;
    }
}

LRESULT TabBar::Handle(UINT message, WPARAM wParam, LPARAM lParam) {
    const POINT point{GET_X_LPARAM(lParam), GET_Y_LPARAM(lParam)};
    if ((hasTips_ || tip_) && message >= WM_MOUSEFIRST && message <= WM_MOUSELAST)
        ShowTip({window_, message, wParam, lParam, 0, {}});
    switch (message) {
        case WM_CREATE:
            return Create(static_cast<const tQVTABS*>(reinterpret_cast<const CREATESTRUCT*>(lParam)->lpCreateParams));
        case WM_DESTROY:
            DestroyWindow(tip_);
            return 0;
        case WM_SYSCOLORCHANGE:
            if (transitions_) ImageList_Destroy(std::exchange(transitions_, nullptr));
            [[fallthrough]];
        case WM_SIZE:
            LayOut();
            InvalidateRect(window_, nullptr, TRUE);
            return 0;
        case WM_ENABLE:
        case WM_SETFOCUS:
        case WM_KILLFOCUS:
            Repaint();
            return 0;
        case WM_PAINT:
            Paint();
            return 0;
        case WM_ERASEBKGND:
            return EraseGround(reinterpret_cast<HDC>(wParam));
        case WM_GETDLGCODE:
            return GetCapture() == window_ ? DLGC_WANTALLKEYS : DLGC_WANTARROWS | DLGC_WANTCHARS;
        case WM_KEYDOWN:
            if (wParam == VK_F1) return DefWindowProc(window_, message, wParam, lParam);
            OnKeyDown(wParam);
            return 0;
        case WM_LBUTTONDOWN:
            Press(point);
            return 0;
        case WM_MOUSEMOVE:
            OnMouseMove(point);
            return 0;
        case WM_LBUTTONUP:
            if (mode_ != Mode::Idle) Release();
            return 0;
        case WM_RBUTTONUP:
            if (const std::size_t tab = TabAt(point); tab != None) Tell(QVTCN_RIGHTCLICK, tab, 0);
            return 0;
        case WM_CANCELMODE:
        case WM_CAPTURECHANGED:
            CancelMouse();
            return 0;
        default:
            if (message >= FirstMessage && message <= LastMessage) return HandlePrivate(message, wParam, lParam);
            return DefWindowProc(window_, message, wParam, lParam);
    }
}

BOOL TabControlInitialize(HINSTANCE module, LPCSTR className) {
    return RegisterControl<TabBar>(module, className, 0, COLOR_BTNFACE);
}

BOOL TabControlTerminate(HINSTANCE module, LPCSTR className) { return UnregisterClass(className, module); }
