#include <algorithm>
#include <cstdlib>
#include <utility>

#include "kernel/controls/slider_record.h"
#include "kernel/ui/wheel.h"
#include "platform/controls/notifications.h"
#include "platform/screen/painter.h"

namespace {

constexpr UINT RepeatMilliseconds = 250;
constexpr LONG CaretInset = 2;

LONG Halfway(const SliderRange& range) { return static_cast<LONG>((std::int64_t{range.minimum} + range.maximum) / 2); }

void CopyPicture(HDC dc, const RECT& place, HBITMAP bitmap, POINT from, DWORD operation) {
    const HDC memory = CreateCompatibleDC(dc);
    const HGDIOBJ old = SelectObject(memory, bitmap);
    BitBlt(dc, place.left, place.top, place.right - place.left, place.bottom - place.top, memory, from.x, from.y,
           operation);
    SelectObject(memory, old);
    DeleteDC(memory);
}

}  // namespace

// ---- Pictures

SliderThumb SliderThumb::Of(HBITMAP image, HBITMAP mask) {
    BITMAP picture{};
    if (!image || !GetObject(image, sizeof picture, &picture)) return {};
    return {image, mask, {picture.bmWidth, picture.bmHeight}};
}

/// Where the mask is white the picture is black, and what was there stays.
void SliderThumb::Draw(HDC dc, const RECT& place, POINT from) const {
    if (mask) {
        SetTextColor(dc, RGB(0, 0, 0));
        SetBkColor(dc, RGB(255, 255, 255));
        CopyPicture(dc, place, mask, from, SRCAND);
    }
    CopyPicture(dc, place, image, from, mask ? SRCINVERT : SRCCOPY);
}

// ---- The slider

SliderSetup SliderSetup::Of(HWND window, const CREATESTRUCT& create) {
    return {.style = static_cast<DWORD>(create.style),
            .area = {create.x, create.y, create.x + create.cx, create.y + create.cy},
            .window = window,
            .owner = create.hwndParent == GetParent(window) ? nullptr : create.hwndParent,
            .id = static_cast<int>(GetWindowLong(window, GWL_ID)),
            .userData = create.lpCreateParams};
}

Slider::Slider(const SliderSetup& setup, DWORD notices)
    : style_(setup.style),
      notices_(notices),
      window_(setup.window),
      owner_(setup.owner),
      id_(setup.id),
      userData_(setup.userData),
      isWindowless_(setup.isWindowless),
      isDisabled_((setup.style & WS_DISABLED) != 0),
      area_(setup.area) {}

std::optional<LRESULT> Slider::Handle(UINT message, WPARAM wParam, LPARAM lParam) {
    const POINT point{GET_X_LPARAM(lParam), GET_Y_LPARAM(lParam)};
    switch (message) {
        case WM_SETFOCUS:
            TakeFocus();
            return 0;
        case WM_KILLFOCUS:
            LoseFocus();
            return 0;
        case WM_ENABLE:
            isDisabled_ = wParam == 0;
            LayOut();
            Redraw();
            return 0;
        case WM_DESTROY:
            EndCaret();
            return std::nullopt;
        case WM_LBUTTONDBLCLK:
            if (HitTest(point) != SB_THUMBTRACK) {
                BeginPress(point);
                return 0;
            }
            ChooseThumb(point);
            GoHome();
            return 0;
        case WM_LBUTTONDOWN:
            BeginPress(point);
            return 0;
        case WM_MOUSEMOVE:
            OnMouseMove(point, wParam);
            return 0;
        case WM_LBUTTONUP:
        case WM_CANCELMODE:
            Release();
            return 0;
        case WM_CAPTURECHANGED:
            if (IsHeld()) Release();
            return 0;
        case WM_TIMER:
            if (wParam == SliderTimer) Repeat();
            return 0;
        case WM_MOUSEWHEEL:
            // Whoever scrolls a page doesn't mean the sliders that come to lie under the pointer.
            if (GetFocus() == window_ ||
                SendMessage(GetParent(window_), WM_MOUSEWHEEL, wParam, lParam) != QVWHEEL_HANDLED)
                OnWheel(wParam, lParam);
            return QVWHEEL_HANDLED;
        case WM_KEYDOWN:
            if (wParam == VK_F1) return std::nullopt;
            OnKeyDown(wParam, lParam);
            return 0;
        case WM_KEYUP:
            if (!IsHeld() && wParam >= VK_PRIOR && wParam <= VK_DOWN) Tell(SB_ENDSCROLL);
            return 0;
        default:
            if (message < WM_USER || message >= WM_APP) return std::nullopt;
            return HandlePrivate(message, wParam, lParam);
    }
}

LRESULT Slider::HandlePrivate(UINT message, WPARAM wParam, LPARAM lParam) {
    const auto value = static_cast<LONG>(lParam);
    SliderRange& range = scale_.range;
    switch (message) {
        case QVSLIDERM_GETPOSITION:
            return values_[0];
        case QVSLIDERM_GETMINIMUM:
            return range.minimum;
        case QVSLIDERM_GETMAXIMUM:
            return range.maximum;
        case QVSLIDERM_SETRANGE:
            range = {GET_X_LPARAM(lParam), GET_Y_LPARAM(lParam)};
            UpdateRange(wParam != 0);
            return 0;
        case QVSLIDERM_SETMINIMUM:
            range.minimum = value;
            UpdateRange(wParam != 0);
            return 0;
        case QVSLIDERM_SETMAXIMUM:
            range.maximum = value;
            UpdateRange(wParam != 0);
            return 0;
        case QVSLIDERM_SETPOSITION:
            return SetPosition(value, wParam != 0);
        case QVSLIDERM_SETHOME:
            return home_ = range.Clamp(value);
        case QVSLIDERM_SETVALUE:
            ownersValue_ = lParam;
            return 0;
        case QVSLIDERM_GETVALUE:
            return ownersValue_;
        case QVSLIDERM_SETUSERDATA:
            userData_ = reinterpret_cast<void*>(lParam);
            return 0;
        case QVSLIDERM_GETUSERDATA:
            return reinterpret_cast<LRESULT>(userData_);
        default:
            return 0;
    }
}

LRESULT Slider::DialogCode() const {
    return GetCapture() == window_ ? DLGC_WANTALLKEYS : DLGC_WANTARROWS | DLGC_WANTCHARS;
}

void Slider::Move(const RECT& area) {
    area_ = area;
    LayOut();
}

SliderScale::Curve Slider::Curve() const {
    return style_ & QVSLS_TAPER ? SliderScale::Curve::Audio : SliderScale::Curve::Straight;
}

void Slider::UpdateRange(bool paints) {
    const SliderRange range = scale_.range;
    scale_ = SliderScale(range, Curve());
    home_ = range.Clamp(HomeOf(range, Halfway(range)));
    for (LONG& value : values_) value = range.Clamp(value);
    if (paints) Redraw();
}

LONG Slider::SetPosition(LONG value, bool paints) {
    const LONG before = Line().PixelOf(scale_, values_[0]);
    values_[0] = scale_.range.Clamp(value);
    if (paints && Line().PixelOf(scale_, values_[0]) != before) Redraw();
    return values_[0];
}

LONG Slider::StepTo(int code, LONG line, LONG page) {
    return SetPosition(StepSlider(code, values_[0], scale_.range, line, page, Stepping()), true);
}

void Slider::SetSelected(LONG value) {
    for (std::size_t thumb = 0; thumb < values_.size(); ++thumb)
        if (IsSelected(thumb)) values_[thumb] = scale_.range.Clamp(value);
}

void Slider::Redraw() const {
    InvalidateRect(window_, &area_, FALSE);
    // A host shows its own value, which it hears of only now.
    if (!isWindowless_) UpdateWindow(window_);
}

void Slider::DrawWithGround(HDC dc) const {
    const auto ask = [&](WNDPROC procedure) {
        return reinterpret_cast<HBRUSH>(
            procedure(Target(), WM_CTLCOLORDLG, reinterpret_cast<WPARAM>(dc), reinterpret_cast<LPARAM>(window_)));
    };
    SetBkColor(dc, GetSysColor(COLOR_WINDOW));
    const HBRUSH brush = ask(SendMessage);
    FillRect(dc, &area_, brush ? brush : ask(DefWindowProc));
    Draw(dc);
}

// ---- Notices

bool Slider::Tell(int code) {
    CallScrollProcedure(code);
    return IsWindow(window_) != FALSE;
}

void Slider::TellOwner(WORD code) const {
    if (style_ & notices_) SendMessage(Target(), WM_COMMAND, MAKEWPARAM(id_, code), window_);
}

LRESULT Slider::TellOwner(NMHDR* record, int code) const {
    *record = {window_, static_cast<UINT_PTR>(id_), static_cast<UINT>(code)};
    return SendMessage(Target(), WM_NOTIFY, static_cast<WPARAM>(id_), record);
}

LRESULT Slider::SendScroll(int code, LONG value) const {
    return SendMessage(Target(), IsVertical() ? WM_VSCROLL : WM_HSCROLL, MAKEWPARAM(code, value), window_);
}

// ---- Focus

/// The caret marks every thumb that the keys move.
void Slider::PlaceCaret() {
    if (!hasFocus_) return;
    caret_.Place(window_, area_, !IsHeld(), [this](HDC dc, HBRUSH mark) {
        for (std::size_t thumb = 0; thumb < values_.size(); ++thumb) {
            RECT place = GripOf(thumb);
            InflateRect(&place, -CaretInset, -CaretInset);
            if (IsSelected(thumb)) FillRect(dc, &place, mark);
        }
    });
}

void Slider::DrawFocus(HDC dc) const {
    if (!hasFocus_) return;
    Painter painter(dc);
    for (std::size_t thumb = 0; thumb < values_.size(); ++thumb)
        if (IsSelected(thumb)) painter.FocusRing(GripOf(thumb));
}

void Slider::TakeFocus() {
    hasFocus_ = true;
    PlaceCaret();
    Redraw();
    TellOwner(QVSLIDERN_SETFOCUS);
}

void Slider::LoseFocus() {
    hasFocus_ = false;
    EndCaret();
    Redraw();
    if (isWindowless_) return TellOwner(QVSLIDERN_KILLFOCUS);
    NMHDR record;
    TellOwner(&record, static_cast<int>(NM_KILLFOCUS));
}

// ---- Mouse. Whoever is told may show a box, which ends the press, or close the window.

void Slider::AcceptPress() {
    if (!(style_ & QVSLS_NOCLICKFOCUS) && GetFocus() != window_) SetFocus(window_);
    TellOwner(QVSLIDERN_BUTTONDOWN);
}

void Slider::BeginPress(POINT point) {
    const int part = HitTest(point);
    if (part == NoSliderPart) return PressBeside();
    ChooseThumb(point);
    AcceptPress();
    if (!IsWindow(window_)) return;
    Grab(point);
    part_ = part;
    if (hasFocus_) HideCaret(window_);
    SetCapture(window_);
    if (!Tell(QVSB_TRACKINGBEGINS) || part_ != part) return;
    Grab(point);  // the owner may have set the number that was typed beside the slider
    if (IsDragged()) return TellStart();
    ShowWhetherOver(point);
    SetTimer(window_, SliderTimer, RepeatMilliseconds, nullptr);
    Step(part);
}

void Slider::Grab(POINT point) {
    press_ = {.values = values_, .last = point, .lastTime = static_cast<DWORD>(GetMessageTime())};
    press_.grab = Line().PixelOf(scale_, Active()) - Along(point);
}

void Slider::TellStart() {
    press_.told = Active();
    Tell(SB_THUMBTRACK);
}

void Slider::EndPress() {
    const int part = std::exchange(part_, NoSliderPart);
    isOverPart_ = false;
    KillTimer(window_, SliderTimer);
    if (GetCapture() == window_) ReleaseCapture();
    if (part == SB_THUMBTRACK && !Tell(SB_THUMBPOSITION)) return;
    if (!Tell(SB_ENDSCROLL)) return;
    if (hasFocus_) ShowCaret(window_);
    Redraw();
    FinishPress();
}

void Slider::Release() {
    if (IsHeld()) EndPress();
    if (IsWindow(window_)) TellOwner(QVSLIDERN_BUTTONUP);
}

void Slider::RestorePress() {
    values_ = press_.values;
    Redraw();
    TellStart();
    if (IsHeld()) EndPress();
}

void Slider::Cancel() {
    RestorePress();
    if (IsWindow(window_)) TellOwner(QVSLIDERN_BUTTONUP);
}

void Slider::GoHome() {
    SetSelected(home_);
    Redraw();
    Tell(SB_THUMBPOSITION);
}

void Slider::OnMouseMove(POINT pointer, WPARAM keys) {
    if (std::exchange(isMovingPointer_, false) || !IsHeld()) return;
    if (IsDragged())
        Drag(pointer, keys);
    else
        ShowWhetherOver(pointer);
}

void Slider::ShowWhetherOver(POINT pointer) {
    const bool isOver = HitTest(pointer) == part_;
    if (std::exchange(isOverPart_, isOver) != isOver) Redraw();
}

void Slider::Repeat() {
    if (!IsHeld() || IsDragged()) return;
    POINT pointer{};
    GetCursorPos(&pointer);
    ScreenToClient(window_, &pointer);
    ShowWhetherOver(pointer);
    if (isOverPart_) Step(part_);
}

bool Slider::IsValuePerPixel() const { return Line().length >= scale_.range.Span(); }

bool Slider::IsSlow(POINT pointer, DWORD elapsed, DWORD pause) const {
    const RECT grip = Grip();
    return elapsed > pause && PtInRect(&grip, pointer);
}

void Slider::Drag(POINT pointer, WPARAM keys) {
    const auto now = static_cast<DWORD>(GetMessageTime());
    const SliderCreep creep = press_.isFine ? SliderCreep::Stays() : SliderCreep::Begins();
    press_.isFine = keys & (MK_CONTROL | MK_RBUTTON) || (!IsValuePerPixel() && creep.Reaches(press_.last, pointer) &&
                                                         IsSlow(pointer, now - press_.lastTime, creep.pause));
    const LONG moved = Along(pointer) - Along(press_.last);
    press_.last = pointer;
    press_.lastTime = now;

    LONG value = Active();
    if (moved && !press_.isFine) {
        value = Line().ValueAt(scale_, Along(pointer) + press_.grab);
    } else if (moved) {
        const LONG steps = (std::abs(moved) + 1) / 2;
        value = scale_.range.Clamp(std::int64_t{value} + ((moved > 0) == IsVertical() ? -steps : steps));
        if (value != Active()) HoldPointer(pointer, value);
    }
    if (press_.told != value) DragTo(value);
}

/// The pointer goes only as far as the value has gone.
void Slider::HoldPointer(POINT pointer, LONG value) {
    const RECT grip = Grip();
    const LONG pixel = Line().PixelOf(scale_, value) - press_.grab;
    POINT target = IsVertical() ? POINT{std::clamp(pointer.x, grip.left, grip.right - 1), pixel}
                                : POINT{pixel, std::clamp(pointer.y, grip.top, grip.bottom - 1)};
    press_.last = target;
    if (target.x == pointer.x && target.y == pointer.y) return;
    isMovingPointer_ = true;
    ClientToScreen(window_, &target);
    SetCursorPos(target.x, target.y);
}

void Slider::DragTo(LONG value) {
    press_.told = value;
    const std::int64_t change = std::int64_t{value} - press_.values[active_];
    for (std::size_t thumb = 0; thumb < values_.size(); ++thumb)
        if (IsSelected(thumb)) values_[thumb] = scale_.range.Clamp(press_.values[thumb] + change);
    Redraw();
    Tell(SB_THUMBTRACK);
}

void Slider::OnWheel(WPARAM wParam, LPARAM lParam) {
    if (QvWheel_PassToHover(window_, wParam, lParam)) return;
    const int notches = SliderWheelDelta(wParam) / WHEEL_DELTA;
    const bool isForward = notches > 0;
    const int code =
        wParam & MK_CONTROL ? (isForward ? SB_LINEUP : SB_LINEDOWN) : (isForward ? SB_PAGEUP : SB_PAGEDOWN);
    if (!Tell(QVSB_TRACKINGBEGINS)) return;
    for (int i = 0; i < std::abs(notches); ++i)
        if (!Tell(code)) return;
    Tell(SB_ENDSCROLL);
}

// ---- Keyboard

std::optional<int> Slider::CodeOfKey(WPARAM key) const {
    switch (key) {
        case VK_PRIOR:
            return SB_PAGEUP;
        case VK_NEXT:
            return SB_PAGEDOWN;
        case VK_HOME:
            return SB_TOP;
        case VK_END:
            return SB_BOTTOM;
        case VK_LEFT:
        case VK_UP:
        case VK_RIGHT:
        case VK_DOWN:
            return CodeOfArrow(key);
        default:
            return std::nullopt;
    }
}

void Slider::OnKeyDown(WPARAM key, LPARAM data) {
    if (IsHeld()) {
        if (key == VK_ESCAPE) Cancel();
    } else if (const auto code = CodeOfKey(key)) {
        BeginKey(data);
        if (IsWindow(window_)) Step(*code);
    } else if (key >= '0' && key <= '9') {
        SetSelected(scale_.range.Tenths(static_cast<int>(key - '0')));
        Redraw();
        Tell(SB_THUMBPOSITION);
    } else if (key != VK_CLEAR && (key < VK_NUMPAD0 || key > VK_NUMPAD9)) {
        TakeOtherKey(key, data);
    }
}

void Slider::TakeOtherKey(WPARAM key, LPARAM data) {
    QVSLIDERKEYNOTIFY record{{}, static_cast<int>(key), GET_X_LPARAM(data), GET_Y_LPARAM(data)};
    TellOwner(&record.hdr, QVSLIDERN_KEY);
}

LONG StepSliderWindow(HWND slider, int code, LONG line, LONG page, SliderStepping stepping) {
    const auto ask = [&](UINT message) { return static_cast<LONG>(SendMessage(slider, message, 0, 0)); };
    const SliderRange range{ask(QVSLIDERM_GETMINIMUM), ask(QVSLIDERM_GETMAXIMUM)};
    const LONG position = StepSlider(code, ask(QVSLIDERM_GETPOSITION), range, line, page, stepping);
    return static_cast<LONG>(SendMessage(slider, QVSLIDERM_SETPOSITION, TRUE, position));
}
