#include "kernel/controls/spinner.h"

#include <algorithm>
#include <new>
#include <utility>

#include "kernel/controls/register_control.h"
#include "kernel/controls/spinner_record.h"
#include "kernel/ui/ui_cursors.h"
#include "kernel/ui/ui_resources.h"
#include "platform/controls/edit.h"
#include "platform/screen/painter.h"

namespace {

constexpr LONG DragLength = 6;
constexpr LONG LeastAcross = 4, LeastAlong = DragLength + 4;
constexpr LONG BuddyWidth = 13;  // dialogs leave that much beside their number fields
constexpr UINT VerticalCursor = 12, HorizontalCursor = 11;

// What the buddy keeps: its Spinner's window, and the procedure that it had.
constexpr char SpinnerProperty[] = "SpinMeRound";
constexpr char ProcedureProperty[] = "SpinMeLo";

using SpinnerWindow = SliderWindow<tQVSPINNER>;

bool IsSpinnerKey(WPARAM key) {
    switch (key) {
        case VK_PRIOR:
        case VK_NEXT:
        case VK_UP:
        case VK_DOWN:
            return true;
        case VK_HOME:
        case VK_END:
            return GetKeyState(VK_CONTROL) < 0;
        default:
            return false;
    }
}

/// What the buddy brings about may end both windows. The record lasts until the message is through.
LRESULT BuddyProcedure(HWND edit, UINT message, WPARAM wParam, LPARAM lParam) {
    const auto window = static_cast<HWND>(GetProp(edit, SpinnerProperty));
    const auto previous = reinterpret_cast<WNDPROC>(GetProp(edit, ProcedureProperty));
    const auto record = window ? RecordOf<SpinnerWindow>(window) : nullptr;
    if (!record) return CallWindowProc(previous, edit, message, wParam, lParam);
    tQVSPINNER& spinner = *record->Get();
    const bool isHeld = GetCapture() == window;
    switch (message) {
        case WM_SETFOCUS:
            spinner.CallScrollProcedure(QVSB_TRACKINGBEGINS);
            break;
        case WM_KILLFOCUS:
            spinner.CallScrollProcedure(SB_ENDSCROLL);
            break;
        case WM_GETDLGCODE:
            if (isHeld) return DLGC_WANTALLKEYS;
            break;
        case WM_KEYDOWN:
        case WM_KEYUP:
            if (isHeld || IsSpinnerKey(wParam)) return spinner.Handle(message, wParam, lParam).value_or(0);
            break;
        case WM_NCDESTROY:
            spinner.SetBuddy(nullptr, 0);
            break;
        default:
            break;
    }
    return CallWindowProc(previous, edit, message, wParam, lParam);
}

RECT Between(const RECT& area, bool isVertical, LONG from, LONG to) {
    return isVertical ? RECT{area.left, from, area.right, to} : RECT{from, area.top, to, area.bottom};
}

}  // namespace

SpinnerLayout LayOutSpinner(const RECT& area, DWORD style) {
    const bool isVertical = (style & QVSPINS_VERTICAL) != 0;
    const LONG begin = isVertical ? area.top : area.left, end = isVertical ? area.bottom : area.right;
    const LONG along = end - begin;
    const LONG across = isVertical ? area.right - area.left : area.bottom - area.top;
    SpinnerLayout layout{.hasDragArea = style & QVSPINS_DRAGAREA && across >= LeastAcross && along >= LeastAlong};
    const LONG length = layout.hasDragArea ? DragLength + along % 2 : 0;
    const LONG from = begin + (along - length) / 2, to = from + length;
    layout.dragArea = Between(area, isVertical, from, to);
    layout.first = Between(area, isVertical, begin, from);
    layout.second = Between(area, isVertical, to, end);
    return layout;
}

tQVSPINNER::tQVSPINNER(const SliderSetup& setup, QVSPINNERSCROLL scroll)
    : Slider(setup, QVSPINS_NOTIFY), scroll_(scroll), jogLength_(GetSystemMetrics(SM_CYSCREEN) / 4) {
    owner_ = nullptr;  // its notices go where QVSPINM_SETNOTIFYWINDOW says
    if (!isWindowless_ && style_ & QVSPINS_FITDIALOG) FitIntoDialog();
    tQVSPINNER::LayOut();
    UpdateRange(false);
}

/// Templates draw it as high as the text of its field.
void tQVSPINNER::FitIntoDialog() const {
    const bool isWider = IsVertical() && (area_.right - area_.left) % 2 == 0;
    SetWindowPos(window_, nullptr, area_.left, area_.top - 1, area_.right - area_.left + isWider,
                 area_.bottom - area_.top + 2, SWP_NOZORDER | SWP_NOACTIVATE);
}

std::optional<LRESULT> tQVSPINNER::Handle(UINT message, WPARAM wParam, LPARAM lParam) {
    switch (message) {
        case WM_DESTROY:
            SetBuddy(nullptr, 0);
            break;
        case WM_SETFOCUS:
        case WM_KILLFOCUS:
            if (HasOwnFocus()) break;
            return 0;
        case WM_SETCURSOR: {
            POINT pointer{};
            GetCursorPos(&pointer);
            ScreenToClient(window_, &pointer);
            if (HitTest(pointer) != SB_THUMBTRACK) return std::nullopt;
            SetCursor(QvGetUICursor(IsVertical() ? VerticalCursor : HorizontalCursor));
            return TRUE;
        }
        default:
            break;
    }
    return Slider::Handle(message, wParam, lParam);
}

LRESULT tQVSPINNER::DialogCode() const { return HasOwnFocus() ? Slider::DialogCode() : DLGC_WANTALLKEYS; }

int tQVSPINNER::HitTest(POINT point) const {
    if (isDisabled_ || !PtInRect(&area_, point)) return NoSliderPart;
    if (PtInRect(&layout_.dragArea, point)) return SB_THUMBTRACK;
    return PtInRect(&layout_.first, point) ? SB_LINEUP : SB_LINEDOWN;
}

/// As long as a good sweep of the hand, and so placed that the value lies under it.
SliderLine tQVSPINNER::Line() const {
    const RECT& area = layout_.dragArea;
    const LONG middle = IsVertical() ? (area.top + area.bottom) / 2 : (area.left + area.right) / 2;
    SliderLine line{0, jogLength_, IsVertical()};
    line.begin = middle - line.PixelOf(scale_, ActiveAtPress());
    return line;
}

int tQVSPINNER::CodeOfArrow(WPARAM key) const { return key == VK_LEFT || key == VK_UP ? SB_LINEUP : SB_LINEDOWN; }

bool tQVSPINNER::IsSlow(POINT, DWORD elapsed, DWORD pause) const { return elapsed >= pause; }

void tQVSPINNER::CallScrollProcedure(int code) {
    const LONG value = code == SB_THUMBPOSITION || code == SB_THUMBTRACK ? Active() : 0;
    if (scroll_) {
        scroll_(this, id_, userData_, code, value);
        return;
    }
    // Who presses the Spinner means the number in its field.
    if (code == QVSB_TRACKINGBEGINS && buddy_ && style_ & QVSPINS_NOFOCUS && GetFocus() != buddy_)
        SendMessage(GetParent(buddy_), WM_NEXTDLGCTL, reinterpret_cast<WPARAM>(buddy_), TRUE);
    if (IsWindow(window_)) SendScroll(code, value);
}

void tQVSPINNER::AcceptPress() {
    focusBefore_ = HasOwnFocus() || buddy_ ? nullptr : GetFocus();
    if (!buddy_ && GetFocus() != window_) SetFocus(window_);
    TellOwner(QVSLIDERN_BUTTONDOWN);
}

void tQVSPINNER::FinishPress() {
    const HWND before = std::exchange(focusBefore_, nullptr);
    if (IsWindow(before) && GetFocus() == window_) SetFocus(before);
}

/// Nobody hears of the button then.
void tQVSPINNER::Cancel() { RestorePress(); }

void tQVSPINNER::GoHome() {
    const SliderRange& range = scale_.range;
    home_ = range.Clamp(HomeOf(range, static_cast<LONG>(range.minimum + range.Span() / 2)));
    Slider::GoHome();
}

void tQVSPINNER::BeginKey(LPARAM data) {
    if (!(HIWORD(data) & KF_REPEAT)) Tell(QVSB_TRACKINGBEGINS);
}

LRESULT tQVSPINNER::HandlePrivate(UINT message, WPARAM wParam, LPARAM lParam) {
    if (message >= QVSPINM_GETPOSITION && message <= QVSPINM_SETPOSITION)
        return Slider::HandlePrivate(message, wParam, lParam);
    switch (message) {
        case QVSPINM_GETJOGLENGTH:
            return jogLength_;
        case QVSPINM_SETJOGLENGTH:
            jogLength_ = std::max<LONG>(static_cast<LONG>(lParam), 1);
            return 0;
        case QVSPINM_GETNOTIFYWINDOW:
            return reinterpret_cast<LRESULT>(owner_);
        case QVSPINM_SETNOTIFYWINDOW:
            owner_ = reinterpret_cast<HWND>(wParam);
            return reinterpret_cast<LRESULT>(owner_);
        case QVSPINM_SETSTYLE:
            if (!isWindowless_) SetStyle(MAKELONG(wParam, HIWORD(WindowStyle())), LOWORD(lParam) != 0);
            return 0;
        case QVSPINM_GETBUDDY:
            return reinterpret_cast<LRESULT>(buddy_);
        case QVSPINM_SETBUDDY:
            if (!isWindowless_) SetBuddy(reinterpret_cast<HWND>(wParam), LOWORD(lParam));
            return reinterpret_cast<LRESULT>(buddy_);
        default:
            return 0;
    }
}

void tQVSPINNER::SetStyle(DWORD style, bool paints) {
    style_ = style;
    SetWindowLong(window_, GWL_STYLE, static_cast<LONG_PTR>(style));
    LayOut();
    UpdateRange(paints);
}

void tQVSPINNER::SetBuddy(HWND edit, WORD textLimit) {
    if (const HWND old = std::exchange(buddy_, nullptr)) {
        RemoveProp(old, SpinnerProperty);
        // Who has put a procedure on top of ours still comes through it.
        if (GetWindowLong(old, GWL_WNDPROC) == reinterpret_cast<LONG_PTR>(BuddyProcedure))
            SetWindowLong(old, GWL_WNDPROC, reinterpret_cast<LONG_PTR>(RemoveProp(old, ProcedureProperty)));
    }
    if (!IsWindow(edit)) return;
    const LONG_PTR previous = GetWindowLong(edit, GWL_WNDPROC);
    SetProp(edit, SpinnerProperty, window_);
    if (!GetProp(edit, ProcedureProperty)) {
        SetProp(edit, ProcedureProperty, reinterpret_cast<HANDLE>(previous));
        SetWindowLong(edit, GWL_WNDPROC, reinterpret_cast<LONG_PTR>(BuddyProcedure));
    }
    buddy_ = edit;
    SendMessage(edit, EM_LIMITTEXT, textLimit, 0);
    SetStyle((WindowStyle() & ~WS_TABSTOP) | QVSPINS_NOFOCUS, false);

    RECT place{};
    GetWindowRect(edit, &place);
    MapWindowPoints(nullptr, GetParent(window_), reinterpret_cast<POINT*>(&place), 2);
    SetWindowPos(window_, nullptr, place.right, place.top, BuddyWidth, place.bottom - place.top,
                 SWP_NOZORDER | SWP_NOACTIVATE);
}

void tQVSPINNER::Draw(HDC dc) const {
    const auto draw = [&](RECT place, int part, UINT direction) {
        const UINT state = isDisabled_ ? DFCS_INACTIVE : ShowsPressed(part) ? DFCS_PUSHED : 0;
        if (style_ & QVSPINS_GLYPHS)
            DrawLens(dc, place, part == (IsVertical() ? SB_LINEUP : SB_LINEDOWN), state);
        else
            DrawFrameControl(dc, &place, DFC_SCROLL, direction | state);
    };
    draw(layout_.first, SB_LINEUP, IsVertical() ? DFCS_SCROLLUP : DFCS_SCROLLLEFT);
    draw(layout_.second, SB_LINEDOWN, IsVertical() ? DFCS_SCROLLDOWN : DFCS_SCROLLRIGHT);
    if (layout_.hasDragArea) DrawDragArea(dc);
    DrawFocus(dc);
}

/// A short line that can be taken hold of.
void tQVSPINNER::DrawDragArea(HDC dc) const {
    RECT line = layout_.dragArea;
    if (IsVertical())
        InflateRect(&line, -3, -(line.bottom - line.top - 1) / 2);
    else
        InflateRect(&line, -(line.right - line.left - 1) / 2, -3);
    FillRect(dc, &line, QvGetUIBrush(IsDragged() ? COLOR_HIGHLIGHT : COLOR_BTNSHADOW));
}

/// Closer and farther: the lens of the first button is the small one.
void tQVSPINNER::DrawLens(HDC dc, RECT place, bool isSmall, UINT state) {
    DrawFrameControl(dc, &place, DFC_BUTTON, DFCS_BUTTONPUSH | state);
    const double radius = isSmall ? 2 : 3;
    const PointF middle{(place.left + place.right) / 2.0 - 1, (place.top + place.bottom) / 2.0 - 1};
    const COLORREF colour = state & DFCS_INACTIVE ? look::GreyGlyph : look::Glyph;
    Painter painter(dc);
    painter.Ring(middle, radius, colour, 1);
    painter.Stroke(
        {{middle.x + radius * 0.7, middle.y + radius * 0.7}, {middle.x + radius + 1.5, middle.y + radius + 1.5}},
        colour);
}

// ---- Without a window

int SpinnerInst_GetSize() { return sizeof(tQVSPINNER); }

BOOL SpinnerInst_Init(tQVSPINNER* spinner, DWORD style, const RECT* area, HWND host, int id, QVSPINNERSCROLL scroll,
                      void* userData) {
    new (spinner) tQVSPINNER({style, *area, host, host, id, userData, true}, scroll);
    return TRUE;
}

void SpinnerInst_Deinit(tQVSPINNER*) {}

int SpinnerInst_SetId(tQVSPINNER* spinner, int id) { return spinner->SetId(id); }

tQVSPINNER* SpinnerInst_SetOwnerHwnd(tQVSPINNER* spinner, HWND host) {
    spinner->SetHost(host);
    return spinner;
}

void SpinnerInst_SetScrollProc(tQVSPINNER* spinner, QVSPINNERSCROLL scroll, void* userData) {
    spinner->SetScrollProcedure(scroll, userData);
}

int SpinnerInst_Draw(tQVSPINNER* spinner, HDC dc) {
    spinner->Draw(dc);
    return TRUE;
}

int SpinnerInst_Move(tQVSPINNER* spinner, const RECT* area) {
    spinner->Move(*area);
    return TRUE;
}

LRESULT SpinnerInst_Message(tQVSPINNER* spinner, UINT message, WPARAM wParam, LPARAM lParam) {
    return HandleWindowless(spinner, message, wParam, lParam);
}

LONG SpinnerInst_DefScrollProc(tQVSPINNER* spinner, int code, LONG, LONG lineStep, LONG pageStep) {
    return spinner->StepTo(code, lineStep, pageStep);
}

// ---- With a window

LONG Spinner_DefScrollProc(UINT, WPARAM wParam, HWND spinner, LONG lineStep, LONG pageStep, LONG typed) {
    const int code = LOWORD(wParam);
    if (code == SB_ENDSCROLL || code == QVSB_TRACKINGBEGINS)
        return static_cast<LONG>(SendMessage(spinner, QVSPINM_SETPOSITION, TRUE, typed));
    const auto style = static_cast<DWORD>(GetWindowLong(spinner, GWL_STYLE));
    return StepSliderWindow(spinner, code, lineStep, pageStep, SpinnerStepping(style));
}

BOOL SpinnerInitialize(HINSTANCE module, LPCSTR className) {
    return RegisterControl<SpinnerWindow>(module, className, CS_DBLCLKS | CS_HREDRAW | CS_VREDRAW, COLOR_BTNFACE);
}

BOOL SpinnerTerminate(HINSTANCE module, LPCSTR className) { return UnregisterClass(className, module); }
