#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <string>
#include <utility>

#include "kernel/controls/colour_picker_record.h"
#include "kernel/controls/register_control.h"
#include "kernel/runtime/numtext.h"
#include "kernel/ui/ui_resources.h"
#include "kernel/ui/window_tools.h"
#include "platform/base/text.h"
#include "platform/controls/edit.h"
#include "platform/controls/tooltip.h"
#include "platform/window/dialog.h"

namespace {

constexpr int FirstEditId = 1000;
constexpr int EditLimit = 3;
constexpr LONG MarkerReach = 6, FieldMarkerReach = 8;
constexpr float KeyStep = 0.01f;
constexpr char PreviousProcedure[] = "OrigWndProc";

float Clamped(double value) { return static_cast<float>(std::clamp(value, 0.0, 1.0)); }
double Wrapped(double hue) { return hue < 0 ? hue + 1 : hue > 1 ? hue - 1 : hue; }
int ToByte(float value) { return static_cast<int>(std::lround(value * 255)); }

double FractionX(const RECT& r, POINT point) {
    return Clamped((point.x - r.left) / std::max(1.0, double(r.right - r.left)));
}
double FractionY(const RECT& r, POINT point) {
    return Clamped((point.y - r.top) / std::max(1.0, double(r.bottom - r.top)));
}

bool IsShiftHeld() { return GetKeyState(VK_SHIFT) < 0; }

std::shared_ptr<ColourPicker> PickerOf(HWND edit) { return RecordOf<ColourPicker>(GetParent(edit)); }

void StepNumber(HWND edit, int by) {
    const LONG value = QvTextToLongTokenEx(TextOf(edit).c_str(), 0, 0, 255, nullptr);
    SetWindowText(edit, std::to_string(std::clamp<LONG>(value + by, 0, 255)).c_str());
    SendMessage(edit, EM_SETSEL, static_cast<WPARAM>(-1), -1);
}

/// Tab goes through the picker's parts, and the keypad counts.
LRESULT EditProcedure(HWND edit, UINT message, WPARAM wParam, LPARAM lParam) {
    const auto previous = reinterpret_cast<WNDPROC>(GetProp(edit, PreviousProcedure));
    const int part = PickerEdit + GetDlgCtrlID(edit) - FirstEditId;
    const auto picker = PickerOf(edit);
    if (!picker) return CallWindowProc(previous, edit, message, wParam, lParam);
    switch (message) {
        case WM_GETDLGCODE: {
            const auto* const key = reinterpret_cast<const MSG*>(lParam);
            if (!key || key->message != WM_KEYDOWN || key->wParam != VK_TAB) break;
            if (picker->NextPart(part, IsShiftHeld()) != PickerNone) return DLGC_WANTTAB | DLGC_WANTALLKEYS;
            break;
        }
        case WM_KEYDOWN:
            if (wParam == VK_TAB) {
                picker->LeaveBy(picker->NextPart(part, IsShiftHeld()));
                return 0;
            }
            if (wParam != VK_ADD && wParam != VK_SUBTRACT) break;
            StepNumber(edit, wParam == VK_ADD ? 1 : -1);
            return 0;
        case WM_CHAR:
            if (wParam == VK_TAB) return 0;
            break;
        case WM_DESTROY:
            RemoveProp(edit, PreviousProcedure);
            SetWindowLong(edit, GWL_WNDPROC, reinterpret_cast<LONG_PTR>(previous));
            break;
        default:
            break;
    }
    return CallWindowProc(previous, edit, message, wParam, lParam);
}

}  // namespace

// ---- Making

LRESULT ColourPicker::Create(const CREATESTRUCT& create) {
    style_ = Style();
    canSwitch_ = !(style_ & QVCPS_RGBONLY);
    hasAlpha_ = (style_ & QVCPS_ALPHA) != 0;
    std::array<SIZE, 3> letters{};
    for (std::size_t i = 0; i < letters.size(); ++i) {
        const FontContext dc(window_, QvGetUIFont(PickerFonts[i]));
        letters[i] = {TextWidth(dc, "R"), TextHeight(dc)};
    }
    layout_ = LayOutPicker({create.cx, create.cy}, style_, letters);
    if (layout_.hasEdits && !MakeEdits(create.hInstance)) return -1;

    tip_ = CreateTips();
    TOOLINFO tool{.cbSize = sizeof tool, .hwnd = window_, .uId = 1, .rect = {0, 0, create.cx, create.cy}};
    std::string none;
    tool.lpszText = none.data();
    SendMessage(tip_, TTM_ADDTOOL, 0, &tool);
    SendMessage(tip_, TTM_SETDELAYTIME, TTDT_INITIAL, 500);
    SendMessage(tip_, TTM_SETDELAYTIME, TTDT_AUTOPOP, 5000);
    SendMessage(tip_, TTM_SETDELAYTIME, TTDT_RESHOW, 0);
    SendMessage(tip_, TTM_ACTIVATE, FALSE, 0);
    Refresh();
    return 0;
}

bool ColourPicker::MakeEdits(HINSTANCE module) {
    SetWindowLong(window_, GWL_STYLE, static_cast<LONG_PTR>(Style() | WS_CLIPCHILDREN));
    for (int i = 0; i < (HasAlpha() ? 4 : 3); ++i) {
        const RECT& place = layout_.edits[i];
        const HWND edit =
            CreateWindowEx(WS_EX_CLIENTEDGE, "EDIT", "", WS_CHILD | WS_VISIBLE | WS_BORDER | ES_NUMBER | ES_RIGHT,
                           place.left, place.top, place.right - place.left, place.bottom - place.top, window_,
                           ChildId(FirstEditId + i), module, nullptr);
        if (!edit) return false;
        SetProp(edit, PreviousProcedure, reinterpret_cast<HANDLE>(GetWindowLong(edit, GWL_WNDPROC)));
        SetWindowLong(edit, GWL_WNDPROC, reinterpret_cast<LONG_PTR>(EditProcedure));
        SendMessage(edit, WM_SETFONT, reinterpret_cast<WPARAM>(QvGetUIFont(layout_.editFont)), FALSE);
        SendMessage(edit, EM_LIMITTEXT, EditLimit, 0);
        edits_[i] = edit;
    }
    return true;
}

// ---- The colour

QVHSL ColourPicker::Hsl() const {
    QVHSL hsl{};
    QVDIBPIXEL_To_QVHSL(&hsl, &colour_);
    const bool isEnd = hsl.luminance <= 0 || hsl.luminance >= 1;
    if (hsl.saturation == 0 || isEnd) hsl.hue = hue_;
    if (isEnd) hsl.saturation = saturation_;
    return hsl;
}

void ColourPicker::SetHsl(const QVHSL& colour) {
    hue_ = colour.hue;
    saturation_ = colour.saturation;
    QVHSL_To_QVDIBPIXEL(&colour_, &colour);
}

/// In the order in which they are shown.
ColourPicker::Channels ColourPicker::Read() const {
    if (!isHsl_) return {colour_.red, colour_.green, colour_.blue, colour_.alpha};
    const QVHSL hsl = Hsl();
    const double hue = hsl.hue == 1 && hue_ == 0 ? 0 : hsl.hue;  // red stays at the end where it was chosen
    return {static_cast<float>(hue), static_cast<float>(hsl.saturation), static_cast<float>(hsl.luminance),
            colour_.alpha};
}

void ColourPicker::Apply(const Channels& channels) {
    const auto& [first, second, third, alpha] = channels;
    if (isHsl_)
        SetHsl({Wrapped(first), Clamped(second), Clamped(third), Clamped(alpha)});
    else
        colour_ = {Clamped(third), Clamped(second), Clamped(first), Clamped(alpha)};
}

FieldPlace ColourPicker::PlaceInField() const {
    const float most = std::max({colour_.red, colour_.green, colour_.blue});
    const float least = std::min({colour_.red, colour_.green, colour_.blue});
    QVHSL hsl{};
    QVDIBPIXEL_To_QVHSL(&hsl, &colour_);
    const double depth = 1 - (most + least) / 2;
    return {most == least ? std::nullopt : std::optional(hsl.hue), Clamped(depth)};
}

void ColourPicker::PickInField(const FieldPlace& place) {
    const QVHSL hsl{place.hue.value_or(0), place.hue ? 1.0 : 0.0, 1 - place.depth, 1};
    QVHSL_To_QVDIBPIXEL(&colour_, &hsl);
}

void ColourPicker::Refresh() {
    gamut_ = 0;
    if (style_ & QVCPS_BROADCASTCHECK) {
        gamut_ = (HotCheckNTSCYUV(&colour_) ? PickerNtsc : 0) | (HotCheckPALYUV(&colour_) ? PickerPal : 0);
        corrected_ = colour_;
        HotCheckPALYUVReturn(&corrected_);
        HotCheckNTSCYUVReturn(&corrected_);
    }
    const Channels channels = Read();
    for (std::size_t i = 0; i < edits_.size(); ++i) {
        const std::string text = std::to_string(ToByte(channels[i]));
        if (edits_[i] && edits_[i] != GetFocus() && TextOf(edits_[i]) != text) SetWindowText(edits_[i], text.c_str());
    }
    Redraw();
}

void ColourPicker::TellChanged() const {
    PostMessage(GetParent(window_), WM_COMMAND, MAKEWPARAM(GetDlgCtrlID(window_), QVCPN_CHANGED),
                reinterpret_cast<LPARAM>(window_));
}

void ColourPicker::Tell(WORD code) const {
    if (style_ & QVCPS_NOTIFY) TellParent(code);
}

void ColourPicker::SwitchSpace() {
    if (!canSwitch_) return;
    isHsl_ = !isHsl_;
    Refresh();
}

void ColourPicker::Correct() {
    if (!HasWarning()) return;
    colour_ = corrected_;
    focused_ = PickerField;
    Refresh();
    TellChanged();
}

void ColourPicker::PickFromScreen() {
    isPicking_ = true;
    const auto colour = PickColourFromScreen(window_);
    isPicking_ = false;
    if (!colour || !IsWindow(window_)) return;
    colour_ = *colour;
    Refresh();
    TellChanged();
}

void ColourPicker::HandlePrivate(UINT message, WPARAM wParam, LPARAM lParam) {
    switch (message) {
        case QVCPM_GETCOLOR:
            *reinterpret_cast<QVDIBPIXEL*>(lParam) = colour_;
            return;
        case QVCPM_SETCOLOR:
            colour_ = *reinterpret_cast<const QVDIBPIXEL*>(lParam);
            return Refresh();
        case QVCPM_GETHSL:
            *reinterpret_cast<QVHSL*>(lParam) = Hsl();
            return;
        case QVCPM_SETHSL:
            SetHsl(*reinterpret_cast<const QVHSL*>(lParam));
            return Refresh();
        case QVCPM_GETCOLORSPACE:
            if (lParam) *reinterpret_cast<int*>(lParam) = isHsl_;
            return;
        case QVCPM_SETCOLORSPACE:
            if (canSwitch_) isHsl_ = lParam != 0;
            return Refresh();
        case QVCPM_ALLOWCOLORSPACE:
            canSwitch_ = wParam != 0;
            isHsl_ = isHsl_ && canSwitch_;
            return Refresh();
        case QVCPM_SHOWALPHA:
            hasAlpha_ = (wParam & 1) != 0;
            return;
        default:
            return;
    }
}

// ---- Places

POINT ColourPicker::MarkerOf(int part) const {
    const RECT r = layout_.RectOf(part);
    const auto across = [&](double value) {
        return std::clamp(r.left + static_cast<LONG>((r.right - r.left) * value), r.left, r.right - 1);
    };
    const auto down = [&](double value) {
        return std::clamp(r.top + static_cast<LONG>((r.bottom - r.top) * value), r.top, r.bottom - 1);
    };
    if (part == PickerField) {
        const FieldPlace place = PlaceInField();
        const bool isRedAtLeft = place.hue == 1 && isAtLeftEdge_;
        return {place.hue ? across(isRedAtLeft ? 0 : *place.hue) : r.right, down(place.depth)};
    }
    if (part == PickerSwatch) return {r.right, down(1 - colour_.alpha)};
    return {across(Read()[part - PickerBar]), r.bottom};
}

int ColourPicker::MarkerAt(POINT point) const {
    const auto isNear = [](LONG a, LONG b, LONG reach) { return std::abs(a - b) <= reach; };
    for (int part = PickerBar; part < PickerSwatch; ++part) {
        const POINT marker = MarkerOf(part);
        if (isNear(point.x, marker.x, MarkerReach) && point.y >= marker.y && point.y <= marker.y + MarkerReach)
            return part;
    }
    const POINT alpha = MarkerOf(PickerSwatch), field = MarkerOf(PickerField);
    if (HasAlpha() && point.x >= alpha.x && point.x <= alpha.x + MarkerReach && isNear(point.y, alpha.y, MarkerReach))
        return PickerSwatch;
    const bool isOnField =
        PlaceInField().hue ? isNear(point.x, field.x, FieldMarkerReach) && isNear(point.y, field.y, FieldMarkerReach)
                           : point.x >= layout_.field.left && point.x <= field.x + MarkerReach &&
                                 isNear(point.y, field.y, MarkerReach);
    return isOnField ? PickerField : PickerNone;
}

// ---- Mouse

void ColourPicker::Press(POINT point) {
    if (!IsEnabled()) return;
    SetFocus(window_);
    grab_ = {};
    dragsGrey_ = false;
    int part = MarkerAt(point);
    const bool isMarker = part != PickerNone;
    if (!isMarker) part = layout_.PartAt(point);
    if (part == PickerSpace && !canSwitch_) return;
    if (part == PickerSpace || part == PickerScreen) focused_ = part;
    if (part == PickerSpace) return SwitchSpace();
    if (part == PickerScreen) return PickFromScreen();
    if (part == PickerCorrection) return Correct();
    if (part == PickerNone || part >= PickerEdit || (part == PickerSwatch && !HasAlpha())) return;

    before_ = colour_;
    focused_ = dragged_ = part;
    if (isMarker) {
        const POINT marker = MarkerOf(part);
        grab_ = {point.x - marker.x, part >= PickerSwatch ? point.y - marker.y : 0};
        dragsGrey_ = part == PickerField && !PlaceInField().hue;
    }
    SetCapture(window_);
    Tell(QVCPN_BEGINDRAG);
    if (!IsWindow(window_) || dragged_ == PickerNone) return;
    if (isMarker)
        TellChanged();
    else
        DragTo(point);
}

void ColourPicker::DragTo(POINT point) {
    point = {point.x - grab_.x, point.y - grab_.y};
    const RECT place = layout_.RectOf(dragged_);
    const double x = FractionX(place, point), y = FractionY(place, point);
    if (dragged_ == PickerField) {
        isAtLeftEdge_ = x == 0;
        PickInField({dragsGrey_ ? std::nullopt : std::optional(x), y});
    } else {
        Channels channels = Read();
        channels[dragged_ - PickerBar] = static_cast<float>(dragged_ == PickerSwatch ? 1 - y : x);
        Apply(channels);
    }
    Refresh();
    TellChanged();
}

void ColourPicker::Release() {
    const int dragged = std::exchange(dragged_, PickerNone);
    if (GetCapture() == window_) ReleaseCapture();
    if (dragged == PickerNone) return;
    Refresh();
    TellChanged();
    Tell(QVCPN_ENDDRAG);
}

void ColourPicker::CancelDrag() {
    dragged_ = PickerNone;
    colour_ = before_;
    Refresh();
    TellChanged();
}

// ---- Keyboard

int ColourPicker::NextPart(int part, bool isBack) const {
    const auto exists = [this](int each) {
        if (each == PickerSpace) return canSwitch_;
        if (each == PickerSwatch) return HasAlpha();
        if (each == PickerCorrection) return HasWarning();
        return each < PickerEdit || edits_[each - PickerEdit] != nullptr;
    };
    do part = (part + (isBack ? PickerParts - 1 : 1)) % PickerParts;
    while (part != PickerNone && !exists(part));
    return part;
}

void ColourPicker::LeaveBy(int part) {
    focused_ = part;
    SetFocus(part == PickerNone ? GetParent(window_) : part >= PickerEdit ? edits_[part - PickerEdit] : window_);
    Redraw();
}

LRESULT ColourPicker::DialogCode(const MSG* message) {
    if (!message || message->message != WM_KEYDOWN || message->wParam != VK_TAB) return DLGC_WANTARROWS | DLGC_WANTTAB;
    if (NextPart(focused_, IsShiftHeld()) != PickerNone) return DLGC_WANTARROWS | DLGC_WANTTAB | DLGC_WANTALLKEYS;
    focused_ = PickerNone;
    Redraw();
    return DLGC_WANTARROWS;
}

void ColourPicker::MoveByKey(WPARAM key) {
    const float x = key == VK_LEFT ? -KeyStep : key == VK_RIGHT ? KeyStep : 0;
    const float y = key == VK_UP ? KeyStep : key == VK_DOWN ? -KeyStep : 0;
    if (focused_ == PickerField) {
        FieldPlace place = PlaceInField();
        if (place.hue) place.hue = Wrapped(*place.hue + x);
        place.depth = Clamped(place.depth - y);
        PickInField(place);
    } else if (focused_ >= PickerBar && focused_ <= PickerSwatch) {
        Channels channels = Read();
        channels[focused_ - PickerBar] += focused_ == PickerSwatch ? y : x;
        Apply(channels);
    } else {
        return;
    }
    Refresh();
    TellChanged();
}

void ColourPicker::OnKeyDown(WPARAM key) {
    if (dragged_ != PickerNone) {
        if (key == VK_ESCAPE) CancelDrag();
    } else if (key == VK_TAB) {
        LeaveBy(NextPart(focused_, IsShiftHeld()));
    } else if (key == VK_SPACE) {
        if (focused_ == PickerSpace) SwitchSpace();
        if (focused_ == PickerCorrection) Correct();
    } else if (key >= VK_LEFT && key <= VK_DOWN) {
        MoveByKey(key);
    }
}

bool ColourPicker::IsOwn(HWND window) const {
    return window == window_ || isPicking_ || std::find(edits_.begin(), edits_.end(), window) != edits_.end();
}

void ColourPicker::OnEdit(int index, WORD code) {
    if (index < 0 || index >= 4 || !edits_[index]) return;
    if (code == EN_SETFOCUS) {
        focused_ = PickerEdit + index;
        Redraw();
    }
    // What was typed has been taken by now, and the colour may have changed since.
    if (code == EN_KILLFOCUS) {
        Refresh();
        if (!IsOwn(GetFocus())) Tell(QVCPN_KILLFOCUS);
    }
    if (code != EN_CHANGE) return;
    Channels channels = Read();
    const int before = ToByte(channels[index]);
    const LONG typed = QvTextToLongTokenEx(TextOf(edits_[index]).c_str(), before, 0, 255, nullptr);
    if (typed == before) return;
    channels[index] = static_cast<float>(typed) / 255;
    Apply(channels);
    TellChanged();
    Refresh();
}

// ---- Tips

std::string ColourPicker::TipOf(int part) const {
    constexpr const char* Names[2][4] = {{"Red", "Green", "Blue", "Alpha"},
                                         {"Hue", "Saturation", "Luminance", "Alpha"}};
    char text[80] = "";
    const int channel = part >= PickerEdit ? part - PickerEdit : part - PickerBar;
    if (part == PickerSpace) return isHsl_ ? "Change Color Space to RGB" : "Change Color Space to HSL";
    if (part == PickerScreen) return "Pick Color from Screen";
    if (part == PickerCorrection) {
        constexpr const char* Ranges[] = {"", "PAL", "NTSC", "NTSC and PAL"};
        FormatBounded(text, sizeof text, "Color Outside %s Gamut - Click Swatch to Correct", Ranges[gamut_]);
    } else if (part == PickerField) {
        const FieldPlace place = PlaceInField();
        if (place.hue)
            FormatBounded(text, sizeof text, "Hue: %0.2f deg. : Luminance: %0.2f%%", *place.hue * 360,
                          (1 - place.depth) * 100);
        else
            FormatBounded(text, sizeof text, "Luminance: %0.2f%%", (1 - place.depth) * 100);
    } else if (isHsl_ && channel == 0) {
        FormatBounded(text, sizeof text, "Hue: %0.2f deg.", double{Read()[0]} * 360);
    } else {
        FormatBounded(text, sizeof text, "%s: %0.2f%%", Names[isHsl_][channel], double{Read()[channel]} * 100);
    }
    return text;
}

void ColourPicker::ShowTip(POINT point) {
    int part = dragged_ != PickerNone          ? dragged_
               : MarkerAt(point) != PickerNone ? MarkerAt(point)
                                               : layout_.PartAt(point);
    const bool isMissing = (part == PickerSpace && !canSwitch_) || (part == PickerSwatch && !HasAlpha()) ||
                           (part == PickerCorrection && !HasWarning());
    if (isMissing) part = PickerNone;
    if (std::exchange(tipPart_, part) == part && dragged_ == PickerNone) return;
    if (part != PickerNone) {
        std::string text = TipOf(part);
        TOOLINFO tool{.cbSize = sizeof tool, .hwnd = window_, .uId = 1, .rect = Client(), .lpszText = text.data()};
        SendMessage(tip_, TTM_UPDATETIPTEXT, 0, &tool);
    }
    SendMessage(tip_, TTM_ACTIVATE, part != PickerNone, 0);
}

LRESULT ColourPicker::Handle(UINT message, WPARAM wParam, LPARAM lParam) {
    const POINT point{GET_X_LPARAM(lParam), GET_Y_LPARAM(lParam)};
    if (message == WM_MOUSEMOVE && dragged_ != PickerNone) DragTo(point);  // the tip tells the new value
    if (tip_ && message >= WM_MOUSEFIRST && message <= WM_MOUSELAST) {
        if (message == WM_MOUSEMOVE) ShowTip(point);
        const MSG relayed{window_, message, wParam, lParam, 0, {}};
        SendMessage(tip_, TTM_RELAYEVENT, 0, &relayed);
    }
    switch (message) {
        case WM_CREATE:
            return Create(*reinterpret_cast<const CREATESTRUCT*>(lParam));
        case WM_DESTROY:
            DestroyWindow(tip_);
            return 0;
        case WM_PAINT:
            Paint();
            return 0;
        case WM_ERASEBKGND:
            return 0;
        case WM_ENABLE:
            fieldPixels_.clear();
            return HandleByDefault(message, wParam, lParam);
        case WM_SETFOCUS:
            if (focused_ == PickerNone || focused_ >= PickerEdit) LeaveBy(NextPart(PickerNone, IsShiftHeld()));
            Redraw();
            Tell(QVCPN_SETFOCUS);
            return 0;
        case WM_KILLFOCUS:
            Redraw();
            if (!IsOwn(reinterpret_cast<HWND>(wParam))) Tell(QVCPN_KILLFOCUS);
            return 0;
        case WM_GETDLGCODE:
            return DialogCode(reinterpret_cast<const MSG*>(lParam));
        case WM_KEYDOWN:
            if (wParam == VK_F1) return HandleByDefault(message, wParam, lParam);
            OnKeyDown(wParam);
            return 0;
        case WM_LBUTTONDOWN:
        case WM_LBUTTONDBLCLK:
            Press(point);
            return 0;
        case WM_LBUTTONUP:
            Release();
            return 0;
        case WM_CAPTURECHANGED:
            if (dragged_ != PickerNone) Release();
            return 0;
        case WM_COMMAND:
            OnEdit(LOWORD(wParam) - FirstEditId, HIWORD(wParam));
            return 0;
        default:
            if (message < QVCPM_GETCOLOR || message > QVCPM_SHOWALPHA) return HandleByDefault(message, wParam, lParam);
            HandlePrivate(message, wParam, lParam);
            return 0;
    }
}

BOOL QvColorPickInitialize(HINSTANCE module, LPCSTR className) {
    WNDCLASS description{};
    if (GetClassInfo(module, className, &description)) return TRUE;
    return RegisterControl<ColourPicker>(module, className, CS_DBLCLKS | CS_HREDRAW | CS_VREDRAW, COLOR_WINDOW);
}

BOOL QvColorPickTerminate(HINSTANCE module, LPCSTR className) { return QvUnregisterClass(className, module); }
