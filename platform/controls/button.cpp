#include "platform/controls/button.h"

#include <algorithm>
#include <utility>

#include "platform/base/text.h"
#include "platform/controls/control.h"
#include "platform/controls/control_classes.h"
#include "platform/screen/control_faces.h"
#include "platform/window/dialog_record.h"

// Push buttons, check boxes, radio buttons and group boxes.

namespace {

constexpr DWORD KindMask = 0x0F;
constexpr int LabelGap = 6;  ///< between the box and its label
constexpr int GroupTitleLeft = 8, GroupTitlePadding = 4;
constexpr LONG GroupRadius = 3;

class Button : public Control {
public:
    using Control::Control;
    LRESULT Handle(UINT message, WPARAM wParam, LPARAM lParam);
    void CoolDown();

private:
    DWORD Kind() const { return Style() & KindMask; }
    bool IsPush() const { return Kind() == BS_PUSHBUTTON || Kind() == BS_DEFPUSHBUTTON; }
    bool IsRadio() const { return Kind() == BS_RADIOBUTTON || Kind() == BS_AUTORADIOBUTTON; }
    LRESULT DialogCode() const;
    LRESULT State() const;

    void SetKind(DWORD kind);
    void SetCheck(bool isChecked);
    void TakeTabStop() const;
    void Click();
    void Press();
    void SetPressed(bool isPressed);
    void EndPress(bool clicks);
    void MovePointer(POINT point);

    void Paint() const;
    void PaintPush(HDC dc, const ControlState& state) const;
    void PaintChoice(HDC dc, const ControlState& state) const;
    void PaintGroup(HDC dc) const;
    void EraseTitle() const;

    bool isChecked_ = false;
    bool isHot_ = false;
    bool isHeld_ = false;     ///< by the mouse or the space bar
    bool isPressed_ = false;  ///< and looks like it: the pointer is over it
};

LRESULT Button::DialogCode() const {
    switch (Kind()) {
        case BS_PUSHBUTTON:
            return DLGC_BUTTON | DLGC_UNDEFPUSHBUTTON;
        case BS_DEFPUSHBUTTON:
            return DLGC_BUTTON | DLGC_DEFPUSHBUTTON;
        case BS_GROUPBOX:
            return DLGC_STATIC;
        default:
            return IsRadio() ? DLGC_BUTTON | DLGC_RADIOBUTTON : DLGC_BUTTON;
    }
}

LRESULT Button::State() const {
    constexpr LRESULT Pressed = 0x4, Focus = 0x8;
    return (isChecked_ ? BST_CHECKED : BST_UNCHECKED) | (isPressed_ ? Pressed : 0) | (HasFocus() ? Focus : 0);
}

void Button::SetKind(DWORD kind) {
    const DWORD style = (Style() & ~KindMask) | (kind & KindMask);
    if (style == Style()) return;
    SetWindowLong(window_, GWL_STYLE, style);
    Redraw();
}

void Button::SetCheck(bool isChecked) {
    if (IsRadio() && isChecked) TakeTabStop();
    if (std::exchange(isChecked_, isChecked) != isChecked) Redraw();
}

/// Tab goes to the chosen one of a group.
void Button::TakeTabStop() const {
    for (Window* sibling : GroupOf(*FindWindowRecord(window_))) {
        if (sibling->handle == window_)
            sibling->style |= WS_TABSTOP;
        else if (SendMessage(sibling->handle, WM_GETDLGCODE, 0, 0) & DLGC_RADIOBUTTON)
            sibling->style &= ~WS_TABSTOP;
    }
}

/// The parent hears of it when the new state holds, and of nothing else.
void Button::Click() {
    if (Kind() == BS_AUTOCHECKBOX) SetCheck(!isChecked_);
    if (Kind() == BS_AUTORADIOBUTTON) {
        Window& record = *FindWindowRecord(window_);
        for (const Window* sibling : GroupOf(record))
            if (sibling != &record && sibling->type == record.type && (sibling->style & KindMask) == BS_AUTORADIOBUTTON)
                SendMessage(sibling->handle, BM_SETCHECK, BST_UNCHECKED, 0);
        SetCheck(true);
    }
    TellParent(BN_CLICKED);
}

void Button::Press() {
    isHeld_ = true;
    SetPressed(true);
}

void Button::SetPressed(bool isPressed) {
    if (std::exchange(isPressed_, isPressed) == isPressed) return;
    Redraw();
    UpdateWindow(window_);
}

void Button::EndPress(bool clicks) {
    if (!std::exchange(isHeld_, false)) return;
    const bool isOver = isPressed_;
    SetPressed(false);
    if (GetCapture() == window_) ReleaseCapture();
    if (clicks && isOver) Click();
}

void Button::MovePointer(POINT point) {
    const RECT client = Client();
    const bool isInside = PtInRect(&client, point);
    if (isHeld_ && GetCapture() == window_) SetPressed(isInside);
    if (std::exchange(isHot_, isInside) != isInside) Redraw();
    TellWhenPointerLeaves(*FindWindowRecord(window_), [](Window& window) {
        if (const auto button = RecordOf<Button>(window.handle)) button->CoolDown();
    });
}

void Button::CoolDown() {
    if (std::exchange(isHot_, false)) Redraw();
}

void Button::PaintPush(HDC dc, const ControlState& state) const {
    RECT client = Client();
    FillBehind(dc, client);
    PaintButton(dc, client, state);
    SetTextColor(dc, GetSysColor(state.isDisabled ? COLOR_GRAYTEXT : COLOR_BTNTEXT));
    InflateRect(&client, -4, 0);
    DrawLabel(dc, client, DT_CENTER | DT_VCENTER | DT_SINGLELINE | DT_END_ELLIPSIS);
}

void Button::PaintChoice(HDC dc, const ControlState& state) const {
    RECT client = Client();
    FillRect(dc, &client, AskColours(WM_CTLCOLORSTATIC, dc));
    const RECT box{0, 0, CheckBoxSize, client.bottom};
    if (IsRadio())
        PaintRadioButton(dc, box, state);
    else
        PaintCheckBox(dc, box, state);
    if (state.isDisabled) SetTextColor(dc, GetSysColor(COLOR_GRAYTEXT));
    client.left = box.right + LabelGap;
    DrawLabel(dc, client, DT_VCENTER | DT_SINGLELINE | DT_END_ELLIPSIS);
}

/// Only the frame and its title: the controls inside may lie below.
void Button::PaintGroup(HDC dc) const {
    const std::string text = TextOf(window_);
    RECT title{};
    DrawText(FontContext(window_, font_), text.c_str(), -1, &title, DT_CALCRECT | DT_SINGLELINE);
    const int height = LineHeight();
    const RECT client = Client();
    RECT frame = client;
    frame.top += height / 2;

    const int saved = SaveDC(dc);
    const HBRUSH brush = AskColours(WM_CTLCOLORSTATIC, dc);
    if (!text.empty()) {
        title = {GroupTitleLeft, 0, std::min(GroupTitleLeft + title.right + 2 * GroupTitlePadding, client.right),
                 height};
        FillRect(dc, &title, brush);
        if (!IsEnabled()) SetTextColor(dc, GetSysColor(COLOR_GRAYTEXT));
        RECT label = title;
        InflateRect(&label, -GroupTitlePadding, 0);
        DrawLabel(dc, label, DT_SINGLELINE | DT_END_ELLIPSIS);
        ExcludeClipRect(dc, title.left, title.top, title.right, title.bottom);
    }
    // Drawn over themselves, the soft corners would become darker each time.
    for (const LONG x : {frame.left, frame.right - GroupRadius})
        for (const LONG y : {frame.top, frame.bottom - GroupRadius}) {
            const RECT corner{x, y, x + GroupRadius, y + GroupRadius};
            FillRect(dc, &corner, brush);
        }
    Painter(dc).Edge(frame, GroupRadius, GetSysColor(COLOR_BTNSHADOW));
    RestoreDC(dc, saved);
}

/// A shorter title would leave the end of the old one.
void Button::EraseTitle() const {
    RECT title = Client();
    title.bottom = LineHeight();
    MapWindowPoints(window_, GetParent(window_), reinterpret_cast<POINT*>(&title), 2);
    InvalidateRect(GetParent(window_), &title, TRUE);
}

void Button::Paint() const {
    PAINTSTRUCT paint;
    const HDC dc = BeginPaint(window_, &paint);
    const ControlState state{.isDisabled = !IsEnabled(),
                             .isHot = isHot_,
                             .isPressed = isPressed_,
                             .isChecked = isChecked_,
                             .isDefault = Kind() == BS_DEFPUSHBUTTON,
                             .hasFocus = HasFocus()};
    if (Kind() == BS_GROUPBOX)
        PaintGroup(dc);
    else if (IsPush())
        PaintPush(dc, state);
    else
        PaintChoice(dc, state);
    EndPaint(window_, &paint);
}

LRESULT Button::Handle(UINT message, WPARAM wParam, LPARAM lParam) {
    switch (message) {
        case WM_PAINT:
            Paint();
            return 0;
        case WM_NCHITTEST:
            return Kind() == BS_GROUPBOX ? HTTRANSPARENT : HandleByDefault(message, wParam, lParam);
        case WM_SETTEXT:
            if (Kind() == BS_GROUPBOX) EraseTitle();
            break;
        case WM_GETDLGCODE:
            return DialogCode();
        case WM_SETFOCUS:
            Redraw();
            return 0;
        case WM_KILLFOCUS:
            EndPress(false);
            Redraw();
            return 0;
        case WM_ENABLE:
            if (!wParam) EndPress(false);
            break;

        case WM_LBUTTONDOWN:
            SetFocus(window_);
            if (!HasFocus()) return 0;
            SetCapture(window_);
            Press();
            return 0;
        case WM_MOUSEMOVE:
            MovePointer(PointFromLParam(lParam));
            return 0;
        case WM_LBUTTONUP:
            EndPress(true);
            return 0;
        case WM_CAPTURECHANGED:
            EndPress(false);
            return 0;
        case WM_KEYDOWN:
            if (wParam != VK_SPACE) break;
            if (!isHeld_) Press();
            return 0;
        case WM_KEYUP:
            if (wParam != VK_SPACE) break;
            if (GetCapture() != window_) EndPress(true);
            return 0;

        case BM_GETCHECK:
            return isChecked_ ? BST_CHECKED : BST_UNCHECKED;
        case BM_SETCHECK:
            SetCheck(wParam != BST_UNCHECKED);
            return 0;
        case BM_GETSTATE:
            return State();
        case BM_SETSTATE:
            SetPressed(wParam != 0);
            return 0;
        case BM_SETSTYLE:
            SetKind(LOWORD(wParam));
            return 0;
        case BM_CLICK:
            if (IsEnabled()) Click();
            return 0;
        default:
            break;
    }
    return HandleByDefault(message, wParam, lParam);
}

}  // namespace

WNDCLASS ButtonClass() {
    return {.style = CS_GLOBALCLASS,
            .lpfnWndProc = ControlProcedure<Button>,
            .cbWndExtra = sizeof(void*),
            .hCursor = LoadCursor(nullptr, MAKEINTRESOURCE(IDC_ARROW)),
            .lpszClassName = "Button"};
}
