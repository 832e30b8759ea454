#include "platform/controls/toolbar.h"

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

#include "platform/base/text.h"
#include "platform/controls/control.h"
#include "platform/controls/control_classes.h"
#include "platform/controls/tooltip.h"
#include "platform/screen/painter.h"
#include "platform/window/core.h"

namespace {

constexpr int UsualButton = 28, UsualImage = 18;
constexpr int LeastAroundImage = 4;
constexpr int TextPadding = 7, TextGap = 6;
constexpr int SeparatorWidth = 16, SeparatorInset = 5;
constexpr int ArrowWidth = 14;

class Toolbar : public Control {
public:
    using Control::Control;
    LRESULT Handle(UINT message, WPARAM wParam, LPARAM lParam);
    void SetHot(int button);

private:
    struct Button {
        TBBUTTON given{};
        std::string text;
        RECT place{};

        bool IsSeparator() const { return (given.fsStyle & BTNS_SEP) != 0; }
        bool IsUsable() const { return !IsSeparator() && given.fsState & TBSTATE_ENABLED; }
        bool IsChecked() const { return (given.fsState & TBSTATE_CHECKED) != 0; }
        bool HasArrow() const { return (given.fsStyle & BTNS_DROPDOWN) != 0; }
    };
    enum Images { Normal, Hot, Disabled, ImagesCount };

    int Count() const { return static_cast<int>(buttons_.size()); }
    bool Has(int button) const { return button >= 0 && button < Count(); }
    Button& At(int button) { return buttons_[static_cast<std::size_t>(button)]; }
    const Button& At(int button) const { return buttons_[static_cast<std::size_t>(button)]; }
    int Find(int command) const;
    void Add(const TBBUTTON* buttons, int count);
    LRESULT AddStrings(LPCSTR texts);
    void SetState(int button, BYTE state);
    void SetFlag(int button, BYTE flag, bool isSet);

    // Place.
    bool ShowsText(const Button& button) const;
    bool HasArrowOfItsOwn(const Button& button) const {
        return button.HasArrow() && extendedStyle_ & TBSTYLE_EX_DRAWDDARROWS;
    }
    SIZE ImageSize() const;
    int ButtonHeight() const;
    int WidthOf(const Button& button) const;
    void LayOut();
    void FitToParent() const;
    int ButtonAt(POINT point) const;

    // Tips.
    void ForgetTips();
    void RenewTips();
    LRESULT HearTip(NMHDR& header);

    // Mouse and keyboard.
    void Press(POINT point);
    void Release(bool clicks);
    void Click(int button);
    void DropDown(int button);
    int NextUsable(int from, int step) const;
    bool PressKey(int key);

    void Paint() const;
    void PaintButton(HDC dc, int button) const;
    void PaintImage(HDC dc, const Button& button, bool isHot, POINT corner) const;

    std::vector<Button> buttons_;
    std::vector<std::string> strings_;
    HIMAGELIST images_[ImagesCount]{};
    bool hasStandardImages_ = false;
    DWORD extendedStyle_ = 0;
    SIZE buttonSize_{UsualButton, UsualButton};
    HWND tips_ = nullptr, ownTips_ = nullptr;
    std::vector<int> tipped_;  ///< commands
    int hot_ = -1;             ///< under the pointer, or reached by keyboard
    int reached_ = -1;         ///< where the keyboard was last: it comes back there, as from a question
    int pressed_ = -1;
    bool isPressedOutside_ = false;
};

// ---- Buttons

int Toolbar::Find(int command) const {
    const auto found =
        std::ranges::find_if(buttons_, [&](const Button& button) { return button.given.idCommand == command; });
    return found == buttons_.end() ? -1 : static_cast<int>(found - buttons_.begin());
}

void Toolbar::Add(const TBBUTTON* buttons, int count) {
    for (int i = 0; i < count; ++i) {
        Button added{.given = buttons[i]};
        const INT_PTR text = added.given.iString;
        if (text > 0xFFFF)
            added.text = reinterpret_cast<LPCSTR>(text);
        else if (text >= 0 && text < std::ssize(strings_))
            added.text = strings_[static_cast<std::size_t>(text)];
        buttons_.push_back(std::move(added));
    }
    LayOut();
}

LRESULT Toolbar::AddStrings(LPCSTR texts) {
    const LRESULT first = std::ssize(strings_);
    for (; *texts; texts += strings_.back().size() + 1) strings_.emplace_back(texts);
    return first;
}

void Toolbar::SetState(int button, BYTE state) {
    if (!Has(button) || std::exchange(At(button).given.fsState, state) == state) return;
    InvalidateRect(window_, &At(button).place, FALSE);
}

void Toolbar::SetFlag(int button, BYTE flag, bool isSet) {
    if (!Has(button)) return;
    const BYTE state = At(button).given.fsState;
    SetState(button, static_cast<BYTE>(isSet ? state | flag : state & ~flag));
}

// ---- Place

/// Labels stand beside the pictures or nowhere.
bool Toolbar::ShowsText(const Button& button) const {
    if (button.text.empty() || !(Style() & TBSTYLE_LIST)) return false;
    return !(extendedStyle_ & TBSTYLE_EX_MIXEDBUTTONS) || button.given.fsStyle & BTNS_SHOWTEXT;
}

SIZE Toolbar::ImageSize() const {
    int width = 0, height = 0;
    if (images_[Normal])
        ImageList_GetIconSize(images_[Normal], &width, &height);
    else if (hasStandardImages_)
        width = height = UsualImage;
    return {width, height};
}

int Toolbar::ButtonHeight() const {
    return std::max<int>({static_cast<int>(buttonSize_.cy), static_cast<int>(ImageSize().cy) + LeastAroundImage,
                          LineHeight() + LeastAroundImage});
}

int Toolbar::WidthOf(const Button& button) const {
    if (button.IsSeparator()) return button.given.iBitmap > 0 ? button.given.iBitmap : SeparatorWidth;
    const int image = ImageSize().cx;
    const int arrow = HasArrowOfItsOwn(button) ? ArrowWidth : 0;
    if (!ShowsText(button)) return std::max<int>(buttonSize_.cx, image + LeastAroundImage) + arrow;
    const int text = TextWidth(FontContext(window_, font_), button.text);
    return TextPadding + (image ? image + TextGap : 0) + text + TextPadding + arrow;
}

void Toolbar::LayOut() {
    const int height = ButtonHeight();
    LONG left = 0;
    for (Button& button : buttons_) {
        const LONG right = left + WidthOf(button);
        button.place = {left, 0, right, height};
        left = right;
    }
    RenewTips();
    Redraw();
}

/// Along the upper edge of the parent, as wide as that, unless the program places it.
void Toolbar::FitToParent() const {
    if (Style() & CCS_NORESIZE) return;
    RECT parent{};
    GetClientRect(GetParent(window_), &parent);
    const UINT keepsPlace = Style() & (CCS_NOPARENTALIGN | CCS_NOMOVEY) ? SWP_NOMOVE : 0;
    SetWindowPos(window_, nullptr, 0, 0, parent.right, ButtonHeight(), SWP_NOZORDER | SWP_NOACTIVATE | keepsPlace);
}

int Toolbar::ButtonAt(POINT point) const {
    const auto found = std::ranges::find_if(
        buttons_, [&](const Button& button) { return !button.IsSeparator() && PtInRect(&button.place, point); });
    return found == buttons_.end() ? -1 : static_cast<int>(found - buttons_.begin());
}

// ---- Tips: the toolbar's parent is asked for them, and labels that aren't shown stand in

TOOLINFO ToolOf(HWND toolbar, int command) {
    return {.cbSize = sizeof(TOOLINFO),
            .hwnd = toolbar,
            .uId = static_cast<UINT_PTR>(command),
            .lpszText = LPSTR_TEXTCALLBACK};
}

void Toolbar::ForgetTips() {
    for (const int command : std::exchange(tipped_, {})) {
        const TOOLINFO tool = ToolOf(window_, command);
        if (IsWindow(tips_)) SendMessage(tips_, TTM_DELTOOL, 0, &tool);
    }
}

void Toolbar::RenewTips() {
    ForgetTips();
    if (!IsWindow(tips_)) return;
    for (const Button& button : buttons_) {
        if (button.IsSeparator()) continue;
        TOOLINFO tool = ToolOf(window_, button.given.idCommand);
        tool.rect = button.place;
        SendMessage(tips_, TTM_ADDTOOL, 0, &tool);
        tipped_.push_back(button.given.idCommand);
    }
}

LRESULT Toolbar::HearTip(NMHDR& header) {
    const int button = Find(static_cast<int>(header.idFrom));
    if (header.code == TTN_NEEDTEXT && Has(button) && !ShowsText(At(button))) {
        auto& request = reinterpret_cast<NMTTDISPINFO&>(header);
        lstrcpyn(request.szText, At(button).text.c_str(), sizeof request.szText);
    }
    return SendMessage(GetParent(window_), WM_NOTIFY, header.idFrom, &header);
}

// ---- Mouse and keyboard

void Toolbar::SetHot(int button) {
    if (std::exchange(hot_, button) != button) Redraw();
}

void Toolbar::Press(POINT point) {
    const int button = ButtonAt(point);
    if (!Has(button) || !At(button).IsUsable()) return;
    const bool isOnArrow = point.x >= At(button).place.right - ArrowWidth;
    if (At(button).HasArrow() && (isOnArrow || !HasArrowOfItsOwn(At(button)))) {
        DropDown(button);
        return;
    }
    pressed_ = button;
    isPressedOutside_ = false;
    SetCapture(window_);
    Redraw();
}

void Toolbar::Release(bool clicks) {
    const int button = std::exchange(pressed_, -1);
    if (button < 0) return;
    Redraw();
    if (GetCapture() == window_) ReleaseCapture();
    if (clicks && !isPressedOutside_) Click(button);
}

void Toolbar::Click(int button) {
    if (!Has(button) || !At(button).IsUsable()) return;
    if (At(button).given.fsStyle & BTNS_CHECK) SetFlag(button, TBSTATE_CHECKED, !At(button).IsChecked());
    const auto command = static_cast<WORD>(At(button).given.idCommand);
    SendMessage(GetParent(window_), WM_COMMAND, command, window_);
}

/// The button stays pressed while its menu is open.
void Toolbar::DropDown(int button) {
    pressed_ = button;
    isPressedOutside_ = false;
    Redraw();
    UpdateWindow(window_);
    NMTOOLBAR notice{.iItem = At(button).given.idCommand, .tbButton = At(button).given, .rcButton = At(button).place};
    NotifyParent(window_, TBN_DROPDOWN, notice.hdr);
    pressed_ = -1;
    if (IsWindow(window_)) Redraw();
}

int Toolbar::NextUsable(int from, int step) const {
    for (int button = from + step; Has(button); button += step)
        if (At(button).IsUsable()) return button;
    return from;
}

bool Toolbar::PressKey(int key) {
    switch (key) {
        case VK_LEFT:
            SetHot(NextUsable(hot_, -1));
            return true;
        case VK_RIGHT:
            SetHot(NextUsable(hot_, 1));
            return true;
        case VK_DOWN:
            if (Has(hot_) && At(hot_).IsUsable() && At(hot_).HasArrow()) DropDown(hot_);
            return true;
        case VK_SPACE:
        case VK_RETURN:
            Click(hot_);
            return true;
        default:
            return false;
    }
}

// ---- Painting

/// The two that programs ask for, in the hand of the program's own glyphs.
void PaintStandardImage(Painter& painter, int image, POINT corner, COLORREF colour) {
    const double x = corner.x, y = corner.y;
    if (image == STD_DELETE) {
        painter.Cross({corner.x, corner.y, corner.x + UsualImage, corner.y + UsualImage}, colour, 10);
    } else if (image == STD_FILESAVE) {
        // An edge of each line lies between pixels.
        const double left = x + 3.75, top = y + 3.75, right = x + 14.25, bottom = y + 14.25;
        painter.Stroke(
            {{left, top}, {right - 2.5, top}, {right, top + 2.5}, {right, bottom}, {left, bottom}, {left, top}},
            colour);
        painter.Stroke({{left + 3, top}, {left + 3, top + 3}, {right - 4, top + 3}, {right - 4, top}}, colour);
        painter.Stroke({{left + 3, bottom}, {left + 3, bottom - 4}, {right - 3, bottom - 4}, {right - 3, bottom}},
                       colour);
    }
}

void Toolbar::PaintImage(HDC dc, const Button& button, bool isHot, POINT corner) const {
    const bool isUsable = button.IsUsable() && IsEnabled();
    if (!images_[Normal]) {
        Painter painter(dc);
        if (hasStandardImages_)
            PaintStandardImage(painter, button.given.iBitmap, corner, isUsable ? look::Glyph : look::GreyGlyph);
        return;
    }
    const HIMAGELIST special = images_[!isUsable ? Disabled : isHot ? Hot : Normal];
    const UINT style = ILD_TRANSPARENT | (!isUsable && !special ? ILD_BLEND50 : ILD_NORMAL);
    ImageList_DrawEx(special ? special : images_[Normal], button.given.iBitmap, dc, corner.x, corner.y, 0, 0, CLR_NONE,
                     GetSysColor(COLOR_BTNFACE), style);
}

void Toolbar::PaintButton(HDC dc, int index) const {
    const Button& button = At(index);
    RECT place = button.place;
    if (button.IsSeparator()) {
        const LONG x = (place.left + place.right) / 2;
        const RECT line{x, place.top + SeparatorInset, x + 1, place.bottom - SeparatorInset};
        FillRect(dc, &line, GetSysColorBrush(COLOR_BTNSHADOW));
        return;
    }
    const bool isUsable = button.IsUsable() && IsEnabled();
    const bool isPressed = index == pressed_ && !isPressedOutside_;
    const bool isHot = index == hot_ && isUsable;
    if (isPressed || button.IsChecked())
        Painter(dc).Fill(place, look::Radius, look::Pressed);
    else if (isHot)
        Painter(dc).Fill(place, look::Radius, look::Hover);
    if (index == hot_ && HasFocus()) Painter(dc).FocusRing(place);

    if (HasArrowOfItsOwn(button)) {
        place.right -= ArrowWidth;
        Painter(dc).Chevron({place.right - 2, place.top, button.place.right - 2, place.bottom}, Side::Down,
                            isUsable ? look::Glyph : look::GreyGlyph, 6);
    }
    const SIZE image = ImageSize();
    const bool showsText = ShowsText(button);
    const POINT corner{showsText ? place.left + TextPadding : (place.left + place.right - image.cx) / 2,
                       (place.top + place.bottom - image.cy) / 2};
    if (image.cx) PaintImage(dc, button, isHot || isPressed, corner);
    if (!showsText) return;
    place.left = image.cx ? corner.x + image.cx + TextGap : corner.x;
    SetTextColor(dc, GetSysColor(isUsable ? COLOR_BTNTEXT : COLOR_GRAYTEXT));
    DrawText(dc, button.text.c_str(), -1, &place, DT_SINGLELINE | DT_VCENTER | DT_NOPREFIX);
}

void Toolbar::Paint() const {
    PAINTSTRUCT paint;
    const HDC dc = BeginPaint(window_, &paint);
    FillBehind(dc, paint.rcPaint);
    SelectObject(dc, font_);
    SetBkMode(dc, TRANSPARENT);
    for (int button = 0; button < Count(); ++button) {
        RECT common;
        if (IntersectRect(&common, &At(button).place, &paint.rcPaint)) PaintButton(dc, button);
    }
    EndPaint(window_, &paint);
}

// ---- Messages

LRESULT Toolbar::Handle(UINT message, WPARAM wParam, LPARAM lParam) {
    const int number = static_cast<int>(wParam);
    if (message >= WM_MOUSEFIRST && message <= WM_MOUSELAST && tips_) {
        const MSG relayed{.hwnd = window_, .message = message, .wParam = wParam, .lParam = lParam};
        SendMessage(tips_, TTM_RELAYEVENT, 0, &relayed);
    }
    switch (message) {
        case WM_CREATE:
            tips_ = ownTips_ = CreateTips();
            return 0;
        case WM_DESTROY:
            ForgetTips();
            DestroyWindow(ownTips_);
            return 0;
        case WM_PAINT:
            Paint();
            return 0;
        case WM_SETFONT:
            HandleByDefault(message, wParam, lParam);
            LayOut();
            return 0;
        case WM_STYLECHANGED:
            LayOut();
            return 0;
        case WM_NOTIFY: {
            auto& header = *reinterpret_cast<NMHDR*>(lParam);
            if (header.hwndFrom == tips_) return HearTip(header);
            break;
        }

        case WM_LBUTTONDOWN:
            Press(PointFromLParam(lParam));
            return 0;
        case WM_MOUSEMOVE: {
            const int under = ButtonAt(PointFromLParam(lParam));
            if (pressed_ >= 0 && std::exchange(isPressedOutside_, under != pressed_) != (under != pressed_)) Redraw();
            SetHot(under);
            TellWhenPointerLeaves(*FindWindowRecord(window_), [](Window& window) {
                if (const auto toolbar = RecordOf<Toolbar>(window.handle)) toolbar->SetHot(-1);
            });
            return 0;
        }
        case WM_LBUTTONUP:
            Release(true);
            return 0;
        case WM_CAPTURECHANGED:
            Release(false);
            return 0;
        case WM_GETDLGCODE: {
            const auto* const asked = reinterpret_cast<const MSG*>(lParam);
            const bool isReturn = asked && asked->message == WM_KEYDOWN && asked->wParam == VK_RETURN;
            return DLGC_WANTARROWS | (isReturn ? DLGC_WANTMESSAGE : 0);
        }
        case WM_SETFOCUS:
            SetHot(Has(reached_) && At(reached_).IsUsable() ? reached_ : NextUsable(-1, 1));
            Redraw();
            return 0;
        case WM_KILLFOCUS:
            reached_ = hot_;
            SetHot(-1);
            return 0;
        case WM_KEYDOWN:
            if (!PressKey(number)) break;
            return 0;
        case WM_HELP:
            // Whoever asks by keyboard means the button that it has reached.
            if (HasFocus() && Has(hot_)) reinterpret_cast<HELPINFO*>(lParam)->iCtrlId = At(hot_).given.idCommand;
            break;

        case TB_BUTTONSTRUCTSIZE:
            return 0;
        case TB_ADDBUTTONS:
            Add(reinterpret_cast<const TBBUTTON*>(lParam), number);
            return TRUE;
        case TB_DELETEBUTTON:
            if (!Has(number)) return FALSE;
            buttons_.erase(buttons_.begin() + number);
            hot_ = pressed_ = -1;
            LayOut();
            return TRUE;
        case TB_GETBUTTON:
            if (!Has(number)) return FALSE;
            *reinterpret_cast<TBBUTTON*>(lParam) = At(number).given;
            return TRUE;
        case TB_BUTTONCOUNT:
            return Count();
        case TB_COMMANDTOINDEX:
            return Find(number);
        case TB_ENABLEBUTTON:
            SetFlag(Find(number), TBSTATE_ENABLED, LOWORD(static_cast<DWORD>(lParam)) != 0);
            return Has(Find(number));
        case TB_CHECKBUTTON:
            SetFlag(Find(number), TBSTATE_CHECKED, LOWORD(static_cast<DWORD>(lParam)) != 0);
            return Has(Find(number));
        case TB_ISBUTTONENABLED:
            return Has(Find(number)) && At(Find(number)).IsUsable();
        case TB_ISBUTTONCHECKED:
            return Has(Find(number)) && At(Find(number)).IsChecked();
        case TB_SETSTATE:
            SetState(Find(number), static_cast<BYTE>(lParam));
            return Has(Find(number));
        case TB_GETSTATE:
            return Has(Find(number)) ? At(Find(number)).given.fsState : -1;
        case TB_ADDSTRING:
            return AddStrings(reinterpret_cast<LPCSTR>(lParam));
        case TB_GETBUTTONTEXT: {
            const int button = Find(number);
            if (!Has(button)) return -1;
            if (lParam) lstrcpy(reinterpret_cast<LPSTR>(lParam), At(button).text.c_str());
            return std::ssize(At(button).text);
        }
        case TB_ADDBITMAP:
            hasStandardImages_ = reinterpret_cast<const TBADDBITMAP*>(lParam)->hInst == HINST_COMMCTRL;
            LayOut();
            return hasStandardImages_ ? 0 : -1;

        case TB_GETITEMRECT:
        case TB_GETRECT: {
            const int button = message == TB_GETRECT ? Find(number) : number;
            if (!Has(button)) return FALSE;
            *reinterpret_cast<RECT*>(lParam) = At(button).place;
            return TRUE;
        }
        case TB_SETBUTTONSIZE:
            buttonSize_ = {LOWORD(static_cast<DWORD>(lParam)), HIWORD(static_cast<DWORD>(lParam))};
            LayOut();
            return TRUE;
        case TB_GETBUTTONSIZE: {
            LONG width = buttonSize_.cx;
            for (const Button& button : buttons_) width = std::max(width, button.place.right - button.place.left);
            return MAKELONG(width, ButtonHeight());
        }
        case TB_AUTOSIZE:
            FitToParent();
            return 0;
        case TB_SETROWS:
            if (lParam)
                *reinterpret_cast<RECT*>(lParam) = {0, 0, Count() ? buttons_.back().place.right : 0, ButtonHeight()};
            return 0;
        case TB_GETROWS:
            return 1;
        case TB_HITTEST:
            return ButtonAt(*reinterpret_cast<const POINT*>(lParam));

        case TB_SETIMAGELIST:
        case TB_SETHOTIMAGELIST:
        case TB_SETDISABLEDIMAGELIST: {
            const int kind = message == TB_SETIMAGELIST ? Normal : message == TB_SETHOTIMAGELIST ? Hot : Disabled;
            const HIMAGELIST before = std::exchange(images_[kind], reinterpret_cast<HIMAGELIST>(lParam));
            LayOut();
            return reinterpret_cast<LRESULT>(before);
        }
        case TB_GETIMAGELIST:
            return reinterpret_cast<LRESULT>(images_[Normal]);
        case TB_GETHOTIMAGELIST:
            return reinterpret_cast<LRESULT>(images_[Hot]);
        case TB_GETDISABLEDIMAGELIST:
            return reinterpret_cast<LRESULT>(images_[Disabled]);
        case TB_SETTOOLTIPS:
            ForgetTips();
            tips_ = reinterpret_cast<HWND>(wParam);
            RenewTips();
            return 0;
        case TB_GETTOOLTIPS:
            return reinterpret_cast<LRESULT>(tips_);
        case TB_SETEXTENDEDSTYLE: {
            const DWORD before = extendedStyle_, mask = wParam ? static_cast<DWORD>(wParam) : ~0U;
            extendedStyle_ = (before & ~mask) | (static_cast<DWORD>(lParam) & mask);
            LayOut();
            return before;
        }
        case TB_GETEXTENDEDSTYLE:
            return extendedStyle_;
        default:
            break;
    }
    return HandleByDefault(message, wParam, lParam);
}

}  // namespace

WNDCLASS ToolbarClass() {
    return {.style = CS_GLOBALCLASS,
            .lpfnWndProc = ControlProcedure<Toolbar>,
            .cbWndExtra = sizeof(void*),
            .hCursor = LoadCursor(nullptr, MAKEINTRESOURCE(IDC_ARROW)),
            .lpszClassName = TOOLBARCLASSNAME};
}
