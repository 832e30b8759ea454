#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdlib>
#include <new>
#include <utility>

#include "kernel/controls/pan_record.h"
#include "kernel/controls/register_control.h"
#include "kernel/runtime/kernel_state.h"
#include "kernel/runtime/printf.h"
#include "kernel/runtime/strings.h"
#include "kernel/ui/wheel.h"
#include "platform/base/text.h"
#include "platform/controls/notifications.h"
#include "platform/controls/tooltip.h"
#include "platform/screen/image_list.h"

namespace {

constexpr DWORD AllSpeakers = 0xFF;
constexpr double FineStep = 0.01, FarStep = 0.1;
constexpr LONG LeastGrab = 8;
constexpr LONG TipDistance = 16;
constexpr std::size_t TextRoom = 80;

}  // namespace

// ---- Levels

tQVPAN::tQVPAN(const SliderSetup& setup, QVPANSCROLL scroll)
    : style_(setup.style),
      window_(setup.window),
      owner_(setup.owner),
      id_(setup.id),
      userData_(setup.userData),
      isWindowless_(setup.isWindowless),
      scroll_(scroll),
      area_(setup.area) {
    if (isWindowless_) OffsetRect(&area_, -area_.left, -area_.top);
    LayOut();
}

void tQVPAN::End() {
    caret_.End();
    if (const HWND tip = std::exchange(tip_, nullptr)) DestroyWindow(tip);
}

void tQVPAN::SetHost(HWND host) {
    if (isWindowless_) window_ = owner_ = host;
}

void tQVPAN::Move(const RECT& area) {
    area_ = area;
    LayOut();
}

int tQVPAN::Count() const { return std::popcount(speakers_ & AllSpeakers); }

DWORD tQVPAN::Silent() const {
    const DWORD own = PanSpeakersOfZone(place_.zone, (style_ & QVPANS_OUTERCENTER) != 0);
    const DWORD others = place_.zone ? AllSpeakers & ~own : 0;
    return (mute_ & ~own) | (others ^ toggles_);
}

void tQVPAN::LayOut() {
    PanExtents extents{{images_.puckWidth, images_.puckHeight}, {}, images_.centreExtent, images_.cornerExtent};
    if (HasOwnPictures()) {
        int width = 0, height = 0;
        ImageList_GetIconSize(images_.images, &width, &height);
        extents.speaker = {width, height};
    }
    layout_ = LayOutPan(area_, style_, speakers_ & AllSpeakers, HasOwnPictures() ? &extents : nullptr);
    Update();
}

void tQVPAN::Update() {
    levels_ = {};
    int next = 0;
    const DWORD silent = Silent();
    for (int i = 0; i < QVPAN_SPEAKERS; ++i)
        if (HasSpeaker(speakers_, i)) levels_[next++] = HasSpeaker(silent, i) ? 0 : PanLevelOf(i, place_);
}

void tQVPAN::Redraw() const {
    InvalidateRect(window_, &layout_.field, FALSE);
    UpdateWindow(window_);
}

/// What a click has switched lasts as long as the zone.
void tQVPAN::Place(const PanPlace& place) {
    if (place.zone != place_.zone) toggles_ = 0;
    place_ = place;
    Update();
}

void tQVPAN::ToggleSpeaker(int speaker) {
    (place_.zone ? toggles_ : mute_) ^= 1u << speaker;
    Update();
    Redraw();
}

std::string tQVPAN::PositionText() const {
    constexpr UINT FirstText = 4178;
    const int across = static_cast<int>(100 * place_.x), along = static_cast<int>(100 * place_.y);
    const auto kind = [](int value) { return value < 0 ? 0u : value > 0 ? 1u : 2u; };
    const LPCSTR format = KernelText(FirstText + 3 * kind(across) + kind(along));
    return across && along ? Formatted(format, std::abs(across), std::abs(along))
                           : Formatted(format, std::abs(across ? across : along));
}

// ---- Messages

LRESULT tQVPAN::GetLevels(WPARAM wParam, LONG* levels) const {
    const int wanted = HIWORD(wParam);
    if (wanted) return wanted <= Count() ? levels_[wanted - 1] : 0;
    std::copy_n(levels_.begin(), Count(), levels);
    return 0;
}

void tQVPAN::SetState(const QVPANSTATE& state, bool laysOut) {
    if (state.zone >= 0 && state.zone < PanZones) place_ = {state.x, state.y, state.zone};
    mute_ = state.mute;
    speakers_ = state.speakers;
    toggles_ = state.toggles;
    focused_ = -1;
    if (laysOut)
        LayOut();
    else
        Update();
    Redraw();
}

void tQVPAN::SetPosition(const QVPANPOSITION& position) {
    if (position.zone < 0 || position.zone >= PanZones) return;
    place_ = {position.x, position.y, position.zone};
    toggles_ = 0;
    if (position.zone == 0)
        mute_ = speakers_ & ~position.playing;
    else
        toggles_ = speakers_ & (~Silent() ^ position.playing);
    Update();
    Redraw();
}

void tQVPAN::SetImages(const QVPANIMAGES* images) {
    images_ = images && images->images ? *images : QVPANIMAGES{};
    if (!images_.picture || !images_.bits) images_.picture = nullptr;
    LayOut();
    InvalidateRect(window_, &area_, FALSE);  // the picture lies behind the border, too
    Redraw();
}

LRESULT tQVPAN::HandlePrivate(UINT message, WPARAM wParam, LPARAM lParam) {
    const auto change = [&](DWORD& mask) {
        mask = static_cast<DWORD>(lParam);
        Update();
        Redraw();
        return 0;
    };
    switch (message) {
        case QVPANM_GETLEVELS:
            return GetLevels(wParam, reinterpret_cast<LONG*>(lParam));
        case QVPANM_GETSTATE:
            *reinterpret_cast<QVPANSTATE*>(lParam) = {place_.x, place_.y, place_.zone, mute_, speakers_, toggles_};
            return 0;
        case QVPANM_SETSTATE:
            SetState(*reinterpret_cast<const QVPANSTATE*>(lParam), wParam != 0);
            return 0;
        case QVPANM_GETMUTE:
            return mute_;
        case QVPANM_SETMUTE:
            return change(mute_);
        case QVPANM_GETSPEAKERS:
            return speakers_;
        case QVPANM_SETSPEAKERS:
            speakers_ = static_cast<DWORD>(lParam);
            focused_ = 0;
            LayOut();
            Redraw();
            return 0;
        case QVPANM_GETTEXT:
            lstrcpyn(reinterpret_cast<LPSTR>(lParam), PositionText().c_str(),
                     wParam ? static_cast<int>(std::min<WPARAM>(wParam, TextRoom)) : static_cast<int>(TextRoom));
            return 0;
        case QVPANM_GETTOGGLES:
            return toggles_;
        case QVPANM_SETTOGGLES:
            return change(toggles_);
        case QVPANM_GETPOSITION:
            *reinterpret_cast<QVPANPOSITION*>(lParam) = {place_.x, place_.y, place_.zone, speakers_ & ~Silent()};
            return 0;
        case QVPANM_SETPOSITION:
            SetPosition(*reinterpret_cast<const QVPANPOSITION*>(lParam));
            return 0;
        case QVPANM_SETIMAGES:
            SetImages(reinterpret_cast<const QVPANIMAGES*>(lParam));
            return 0;
        default:
            return 0;
    }
}

LRESULT tQVPAN::TellOwner(NMHDR* record, int code) const {
    *record = {window_, static_cast<UINT_PTR>(id_), static_cast<UINT>(code)};
    return SendMessage(Target(), WM_NOTIFY, static_cast<WPARAM>(id_), record);
}

/// False when that has ended the window.
bool tQVPAN::Tell(int code) {
    const DWORD mask = (1u << Count()) - 1;
    if (scroll_) {
        scroll_(this, id_, userData_, code, levels_.data(), mask);
    } else {
        QVPANNOTIFY record{{}, userData_, Count(), mask, code, levels_.data()};
        TellOwner(&record.hdr, QVPANN_SCROLL);
    }
    return IsWindow(window_) != FALSE;
}

LRESULT tQVPAN::DialogCode() const {
    const LRESULT code = GetCapture() == window_ ? DLGC_WANTALLKEYS : DLGC_WANTARROWS | DLGC_WANTCHARS;
    return style_ & QVPANS_KEYSPEAKERS ? code | DLGC_WANTTAB : code;
}

std::optional<LRESULT> tQVPAN::Handle(UINT message, WPARAM wParam, LPARAM lParam) {
    const POINT point{GET_X_LPARAM(lParam), GET_Y_LPARAM(lParam)};
    switch (message) {
        case WM_LBUTTONDBLCLK:
            if (HitTest(point).part == Part::Puck) {
                GoHome();
                return std::nullopt;
            }
            [[fallthrough]];
        case WM_LBUTTONDOWN:
            Press(point, wParam);
            return std::nullopt;
        case WM_MOUSEMOVE:
            if (!std::exchange(isMovingPointer_, false) && IsHeld() && held_.part == Part::Puck) Drag(point, wParam);
            return std::nullopt;
        case WM_LBUTTONUP:
            if (IsHeld()) EndPress(point);
            return std::nullopt;
        case WM_CANCELMODE:
            if (IsHeld()) EndPress(std::nullopt);
            return 0;
        case WM_CAPTURECHANGED:
            hidesRightButton_ = false;
            ClipCursor(nullptr);
            if (IsHeld()) EndPress(std::nullopt);
            return std::nullopt;
        case WM_RBUTTONDOWN:
        case WM_RBUTTONDBLCLK:
            hidesRightButton_ = (wParam & MK_LBUTTON) != 0;
            return hidesRightButton_ ? std::optional<LRESULT>(0) : std::nullopt;
        case WM_RBUTTONUP:
            return std::exchange(hidesRightButton_, false) ? std::optional<LRESULT>(0) : std::nullopt;
        case WM_MOUSEWHEEL:
            OnWheel(wParam);
            return 0;
        case WM_KEYDOWN:
            OnKeyDown(wParam, lParam);
            return std::nullopt;
        case WM_KEYUP: {
            const bool isStep = wParam == VK_PRIOR || wParam == VK_NEXT || (wParam >= VK_LEFT && wParam <= VK_DOWN);
            if (isStep && !IsHeld()) Tell(SB_ENDSCROLL);
            return std::nullopt;
        }
        case WM_SETFOCUS:
            hasFocus_ = true;
            focused_ = -1;
            PlaceCaret();
            return std::nullopt;
        case WM_KILLFOCUS:
            hasFocus_ = false;
            caret_.End();
            if (!isWindowless_) {
                NMHDR record;
                TellOwner(&record, static_cast<int>(NM_KILLFOCUS));
            }
            return std::nullopt;
        case WM_ENABLE:
        case WM_SYSCOLORCHANGE:
            Redraw();
            return std::nullopt;
        case WM_DESTROY:
            End();
            return std::nullopt;
        default:
            if (message < WM_USER || message >= WM_APP) return std::nullopt;
            return HandlePrivate(message, wParam, lParam);
    }
}

// ---- Mouse

tQVPAN::Hit tQVPAN::HitTest(POINT point) const {
    if (!PtInRect(&layout_.field, point)) return {};
    const RECT grab = layout_.PuckAt(place_, LeastGrab);
    if (PtInRect(&grab, point)) return {Part::Puck, 0};
    const int speaker = layout_.SpeakerAt(point);
    return speaker < 0 ? Hit{} : Hit{Part::Speaker, speaker};
}

void tQVPAN::ShowTip(bool isNew) const {
    std::string text = PositionText();
    TOOLINFO tool{.cbSize = sizeof tool,
                  .uFlags = TTF_TRACK | TTF_ABSOLUTE,
                  .hwnd = window_,
                  .uId = static_cast<UINT_PTR>(id_),
                  .lpszText = text.data()};
    POINT place = last_;
    ClientToScreen(window_, &place);
    const auto record = reinterpret_cast<LPARAM>(&tool);
    SendMessage(tip_, isNew ? TTM_ADDTOOL : TTM_UPDATETIPTEXT, 0, record);
    SendMessage(tip_, TTM_TRACKPOSITION, 0, MAKELPARAM(place.x + TipDistance, place.y + TipDistance));
    if (isNew) SendMessage(tip_, TTM_TRACKACTIVATE, TRUE, record);
}

void tQVPAN::Press(POINT point, WPARAM keys) {
    if (!(style_ & QVPANS_NOCLICKFOCUS)) SetFocus(window_);
    const Hit hit = HitTest(point);
    if (keys & MK_RBUTTON || hit.part == Part::None || !IsWindow(window_)) return;
    held_ = hit;
    placeBefore_ = place_;
    if (hit.part == Part::Puck) {
        const POINT middle = layout_.PointOf(place_);
        grab_ = {middle.x - point.x, middle.y - point.y};
        last_ = point;
        lastTime_ = static_cast<DWORD>(GetMessageTime());
        if (!(style_ & QVPANS_NOTOOLTIP)) {
            tip_ =
                CreateWindow(TOOLTIPS_CLASS, nullptr, WS_POPUP, 0, 0, 0, 0, window_, nullptr, KernelModule(), nullptr);
            ShowTip(true);
        }
    }
    if (hasFocus_) HideCaret(window_);
    SetCapture(window_);
    RECT room = layout_.field;
    MapWindowPoints(window_, nullptr, reinterpret_cast<POINT*>(&room), 2);
    ClipCursor(&room);
    Tell(QVSB_TRACKINGBEGINS);
}

/// Without a point no speaker is switched.
void tQVPAN::EndPress(std::optional<POINT> point) {
    const Hit held = std::exchange(held_, {});
    if (const HWND tip = std::exchange(tip_, nullptr)) DestroyWindow(tip);
    ClipCursor(nullptr);
    if (GetCapture() == window_) ReleaseCapture();
    isFine_ = false;
    if (held.part == Part::Puck) {
        focused_ = -1;
        if (!Tell(SB_THUMBPOSITION)) return;
    } else if (point && HitTest(*point) == held) {
        if (style_ & QVPANS_KEYSPEAKERS) focused_ = held.speaker;
        ToggleSpeaker(held.speaker);
    }
    Redraw();
    if (hasFocus_) ShowCaret(window_);
    Tell(SB_ENDSCROLL);
}

void tQVPAN::Cancel() {
    if (held_.part == Part::Puck) Place(placeBefore_);
    EndPress(std::nullopt);
}

void tQVPAN::GoHome() {
    if (!place_.MovesX() && !place_.MovesY()) return;
    if (place_.MovesX()) place_.x = 0;
    if (place_.MovesY()) place_.y = 0;
    Update();
    Redraw();
    Tell(SB_THUMBPOSITION);
}

/// Half as far as the pointer, which then stays on the puck.
POINT tQVPAN::MoveFinely(POINT pointer) {
    const POINT from = layout_.PointOf(place_);
    const auto move = [](double& value, LONG pixels) {
        const double before = value;
        value = std::clamp(value + (pixels + (pixels < 0 ? -1 : 1)) / 2 * FineStep, -PanReach, PanReach);
        return value != before;
    };
    const bool movesX = place_.MovesX() && move(place_.x, pointer.x - (from.x - grab_.x));
    const bool movesY = place_.MovesY() && move(place_.y, pointer.y - (from.y - grab_.y));
    const POINT to = layout_.PointOf(place_);
    if (movesX) pointer.x = to.x - grab_.x;
    if (movesY) pointer.y = to.y - grab_.y;
    return pointer;
}

void tQVPAN::Drag(POINT pointer, WPARAM keys) {
    const auto now = static_cast<DWORD>(GetMessageTime());
    const SliderCreep creep = isFine_ ? SliderCreep::Stays() : SliderCreep::Begins();
    const bool isSlow = !layout_.isLarge && creep.Reaches(last_, pointer) && now - lastTime_ > creep.pause;
    const POINT puck{pointer.x + grab_.x, pointer.y + grab_.y};
    isFine_ = (keys & (MK_CONTROL | MK_RBUTTON) || isSlow) && layout_.ZoneAt(puck) == place_.zone;

    const std::array<LONG, QVPAN_SPEAKERS> before = levels_;
    POINT target = pointer;
    if (pointer.x != last_.x || pointer.y != last_.y) {
        if (isFine_)
            target = MoveFinely(pointer);
        else
            Place(layout_.PlaceAt(puck));
    }
    last_ = target;
    lastTime_ = now;
    if (tip_) ShowTip(false);
    if (target.x != pointer.x || target.y != pointer.y) {
        isMovingPointer_ = true;
        ClientToScreen(window_, &target);
        SetCursorPos(target.x, target.y);
    }
    Update();
    Redraw();
    if (levels_ != before) Tell(SB_THUMBTRACK);
}

void tQVPAN::OnWheel(WPARAM wParam) {
    const int delta = SliderWheelDelta(wParam);
    const bool isForward = delta >= 0;
    const int code = wParam & MK_MBUTTON ? (isForward ? QVPANSB_FARLEFT : QVPANSB_FARRIGHT)
                                         : (isForward ? QVPANSB_FARFRONT : QVPANSB_FARREAR);
    Step(code, std::abs(delta) / static_cast<double>(WHEEL_DELTA));
    Tell(SB_THUMBTRACK);
}

// ---- Keyboard

void tQVPAN::Step(int code, double amount) {
    constexpr PanSide Sides[] = {PanLeft, PanFront, PanRight, PanRear, PanFront, PanRear, PanLeft, PanRight};
    const double size = code >= QVPANSB_FARFRONT ? FarStep : FineStep;
    Place(layout_.Step(place_, Sides[code - QVPANSB_LEFT], amount * size));
    Redraw();
}

/// From the puck over the speakers, and at their end on to the next control.
bool tQVPAN::WalkSpeakers() {
    if (!(speakers_ & AllSpeakers)) return false;
    const bool isBack = GetKeyState(VK_SHIFT) < 0;
    do {
        focused_ += isBack ? -1 : 1;
        if (focused_ >= 0 && focused_ < QVPAN_SPEAKERS) continue;
        focused_ = isBack ? QVPAN_SPEAKERS - 1 : 0;
        PostMessage(Target(), WM_NEXTDLGCTL, isBack, 0);
    } while (!HasSpeaker(speakers_, focused_));
    Redraw();
    return true;
}

void tQVPAN::OnKeyDown(WPARAM key, LPARAM data) {
    if (IsHeld()) {
        if (key == VK_ESCAPE) Cancel();
        return;
    }
    const bool isControl = GetKeyState(VK_CONTROL) < 0;
    const int code = key == VK_PRIOR                    ? (isControl ? QVPANSB_FARFRONT : QVPANSB_FARLEFT)
                     : key == VK_NEXT                   ? (isControl ? QVPANSB_FARREAR : QVPANSB_FARRIGHT)
                     : key >= VK_LEFT && key <= VK_DOWN ? QVPANSB_LEFT + static_cast<int>(key - VK_LEFT)
                                                        : 0;
    if (code) {
        Step(code, 1);
        Tell(code);
        return;
    }
    if (key >= VK_NUMPAD0 && key <= VK_NUMPAD9) return;
    if (style_ & QVPANS_KEYSPEAKERS) {
        if (key == VK_SPACE && focused_ >= 0) return ToggleSpeaker(focused_);
        if ((key == VK_SPACE || key == VK_TAB) && WalkSpeakers()) return;
    }
    QVSLIDERKEYNOTIFY record{{}, static_cast<int>(key), GET_X_LPARAM(data), GET_Y_LPARAM(data)};
    TellOwner(&record.hdr, QVSLIDERN_KEY);
}

// ---- Without a window

int PanInst_GetSize() { return sizeof(tQVPAN); }

void PanInst_GetMinSize(tQVPAN*, SIZE* size) { *size = {1, 1}; }

BOOL PanInst_Init(tQVPAN* pan, DWORD style, const RECT* area, HWND host, int id, QVPANSCROLL scroll, void* userData) {
    new (pan) tQVPAN({style, *area, host, host, id, userData, true}, scroll);
    return TRUE;
}

void PanInst_Deinit(tQVPAN* pan) { pan->End(); }

int PanInst_SetId(tQVPAN* pan, int id) { return pan->SetId(id); }

tQVPAN* PanInst_SetOwnerHwnd(tQVPAN* pan, HWND host) {
    if (pan) pan->SetHost(host);
    return pan;
}

int PanInst_Draw(tQVPAN* pan, HDC dc) {
    pan->Draw(dc);
    return TRUE;
}

int PanInst_Move(tQVPAN* pan, const RECT* area) {
    pan->Move(*area);
    return 0;
}

LRESULT PanInst_Message(tQVPAN* pan, UINT message, WPARAM wParam, LPARAM lParam) {
    return HandleWindowless(pan, message, wParam, lParam);
}

// ---- With a window

BOOL PanInitialize(HINSTANCE module, LPCSTR className) {
    return RegisterControl<SliderWindow<tQVPAN>>(module, className, CS_DBLCLKS | CS_HREDRAW | CS_VREDRAW,
                                                 COLOR_BTNFACE);
}

BOOL PanTerminate(HINSTANCE module, LPCSTR className) { return UnregisterClass(className, module); }
