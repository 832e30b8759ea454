#include <algorithm>
#include <new>
#include <string_view>
#include <utility>

#include "kernel/controls/fader_record.h"
#include "kernel/controls/register_control.h"
#include "kernel/ui/ui_cursors.h"
#include "kernel/ui/ui_resources.h"
#include "kernel/ui/wheel.h"

namespace {

constexpr LONG BandWidth = 13;  // of the usual look; a thumb gets no wider
constexpr LONG LeastPairWidth = 28, LeastVerticalPairWidth = 14;
constexpr LONG GrooveWidth = 2;
constexpr LONG ScaleStep = 10;
constexpr LONG GripLineGap = 4;
constexpr int WheelValues = 10, FineWheelValues = 1;  // of a notch
constexpr UINT FirstThumbCursor = 27;                 // the next one is the second thumb's

constexpr DWORD TrackMask = 0x0F00;
constexpr DWORD ThumbMask = 0x0030;

LONG ThumbLength(DWORD style, const SliderThumb* thumb) {
    if (!thumb) return 18;
    if (thumb->image) return style & QVFDS_VERTICAL ? thumb->size.cy : thumb->size.cx;
    return (style & ThumbMask) == QVFDS_SMALLTHUMB ? 10 : 20;
}

/// Turns a rectangle around, so that the layout needs to know only one direction.
RECT Turned(const RECT& r, bool isVertical) { return isVertical ? RECT{r.top, r.left, r.bottom, r.right} : r; }

}  // namespace

FaderLayout LayOutFader(RECT area, DWORD style, const SliderThumb* thumb) {
    const bool isVertical = (style & QVFDS_VERTICAL) != 0, isPair = (style & QVFDS_PAIR) != 0, isUsual = !thumb;
    const bool isGroove = !isUsual && (style & TrackMask) == QVFDS_GROOVE;
    FaderLayout layout{
        .isGroove = isGroove, .border = isUsual || isGroove ? 1 : 2, .thumbLength = ThumbLength(style, thumb)};
    layout.line.isVertical = isVertical;
    const LONG trackWidth = isUsual ? 5 : isGroove ? 10 : 8;
    const LONG length = 2 * (layout.thumbLength - layout.border);
    const LONG width = isPair ? std::max(trackWidth, LeastPairWidth) : trackWidth;
    layout.leastSize = isVertical ? SIZE{width, length} : SIZE{length, width};

    area = Turned(area, isVertical);
    if (isPair && (area.bottom - area.top) % 2 == 0) --area.bottom;
    const LONG across = area.bottom - area.top;
    const LONG room = isPair ? (isVertical ? LeastVerticalPairWidth : LeastPairWidth) - 1 : trackWidth;
    if (area.right - area.left < length || across < room) return layout;
    layout.hasRoom = true;

    RECT band = area;
    if (isUsual && !isPair && across > BandWidth) {
        band.top += (across - BandWidth) / 2;
        band.bottom = band.top + BandWidth;
    }
    RECT first = band, second = band;
    if (isPair) {
        const LONG middle = (band.top + band.bottom - 1) / 2;
        first.bottom = middle + 1;
        second.top = middle;
    }
    layout.bands = {Turned(first, isVertical), Turned(second, isVertical)};

    const LONG half = layout.thumbLength / 2, top = area.top + (across - trackWidth) / 2;
    const LONG more = isUsual || isGroove ? 0 : 1;
    const RECT track{area.left + half - layout.border, top, area.right - (layout.thumbLength - half - layout.border),
                     top + trackWidth + more};
    layout.track = Turned(track, isVertical);
    layout.line.length = track.right - track.left - 2 * layout.border;
    layout.line.begin = isVertical ? track.right - layout.border : track.left + layout.border;
    return layout;
}

RECT FaderLayout::ThumbAt(std::size_t thumb, LONG pixel) const {
    const LONG from = pixel - thumbLength / 2, to = from + thumbLength;
    const RECT& band = bands[thumb];
    return line.isVertical ? RECT{band.left, from, band.right, to} : RECT{from, band.top, to, band.bottom};
}

tQVFADER::tQVFADER(const SliderSetup& setup, QVFADERSCROLL scroll) : Slider(setup, QVFDS_NOTIFY), scroll_(scroll) {
    SetStyle(style_);
    tQVFADER::LayOut();
    UpdateRange(false);
}

void tQVFADER::SetStyle(DWORD style) {
    style_ = style & QVFDS_PAIR ? style | QVFDS_STEPS : style;
    Select(IsPair() ? 3 : 1);
}

std::optional<LRESULT> tQVFADER::Handle(UINT message, WPARAM wParam, LPARAM lParam) {
    switch (message) {
        case WM_LBUTTONDOWN:
        case WM_LBUTTONDBLCLK:
            if (wParam & MK_RBUTTON) return 0;
            break;
        // Together with the left button the right one only makes the drag fine.
        case WM_RBUTTONDOWN:
        case WM_RBUTTONDBLCLK:
            if (!IsHeld()) return std::nullopt;
            hidesRightButton_ = true;
            return 0;
        case WM_RBUTTONUP:
            if (!std::exchange(hidesRightButton_, false)) return std::nullopt;
            return 0;
        case WM_SETCURSOR:
            if (!ShowCursor()) return std::nullopt;
            return TRUE;
        case WM_SYSCOLORCHANGE:
            Redraw();
            return 0;
        default:
            break;
    }
    return Slider::Handle(message, wParam, lParam);
}

std::optional<std::size_t> tQVFADER::ThumbUnder(POINT point) const {
    for (std::size_t thumb = 0; thumb < Count(); ++thumb) {
        const RECT place = GripOf(thumb);
        if (PtInRect(&place, point)) return thumb;
    }
    return std::nullopt;
}

int tQVFADER::HitTest(POINT point) const {
    if (isDisabled_ || !layout_.hasRoom || !PtInRect(&area_, point)) return NoSliderPart;
    if (ThumbUnder(point)) return SB_THUMBTRACK;
    const RECT thumb = Grip();
    const bool isTowardMaximum = IsVertical() ? point.y < thumb.top : point.x >= thumb.right;
    if (PtInRect(&layout_.track, point)) return isTowardMaximum ? SB_PAGEUP : SB_PAGEDOWN;
    return isTowardMaximum ? SB_LINEUP : SB_LINEDOWN;
}

/// The side of a thumb that lies toward the other one. It begins a little later on the second.
bool tQVFADER::IsInInnerHalf(std::size_t thumb, POINT point) const {
    const RECT band = Turned(layout_.bands[thumb], IsVertical());
    const LONG at = IsVertical() ? point.x : point.y, middle = (band.top + band.bottom) / 2;
    return thumb == 0 ? at >= middle : at < middle - 2;
}

void tQVFADER::ChooseThumb(POINT point) {
    const auto thumb = ThumbUnder(point);
    if (grabsAll_)
        Select(3);
    else if (thumb)
        Select(IsPair() && IsInInnerHalf(*thumb, point) ? 3 : 1u << *thumb);
    if (thumb) active_ = *thumb;
}

void tQVFADER::Select(DWORD selection) {
    selection_ = selection & (IsPair() ? 3 : 1);
    if (!selection_) selection_ = 1;
    active_ = IsSelected(0) ? 0 : 1;
}

/// A thumb alone gets its partner to its side, all others go home.
void tQVFADER::GoHome() {
    if (!IsPair() || selection_ == 3) return Slider::GoHome();
    values_[1 - active_] = values_[active_];
    Redraw();
    Tell(SB_THUMBPOSITION);
}

void tQVFADER::Step(int code) {
    if (style_ & QVFDS_STEPS) {
        for (std::size_t thumb = 0; thumb < Count(); ++thumb)
            if (IsSelected(thumb))
                values_[thumb] = StepSlider(code, values_[thumb], scale_.range, lineStep_, pageStep_, Stepping());
        Redraw();
    }
    Tell(code);
}

int tQVFADER::CodeOfArrow(WPARAM key) const { return key == VK_LEFT || key == VK_DOWN ? SB_LINEDOWN : SB_LINEUP; }

void tQVFADER::TakeOtherKey(WPARAM key, LPARAM data) {
    constexpr std::string_view Both = "BCGS";
    const auto letter = static_cast<char>(key);
    const DWORD selection = Both.find(letter) != Both.npos ? 3 : letter == 'L' ? 1 : letter == 'R' ? 2 : 0;
    if (!(style_ & QVFDS_STEPS) || !selection) return Slider::TakeOtherKey(key, data);
    if (!IsPair()) return;
    Select(selection);
    Redraw();
}

void tQVFADER::OnWheel(WPARAM wParam, LPARAM lParam) {
    if (!isWindowless_ && QvWheel_PassToHover(window_, wParam, lParam)) return;
    const int values = wParam & MK_CONTROL ? FineWheelValues : WheelValues;
    const int change = SliderWheelDelta(wParam) * values / WHEEL_DELTA;
    for (std::size_t thumb = 0; thumb < Count(); ++thumb)
        if (IsSelected(thumb)) values_[thumb] = scale_.range.Clamp(std::int64_t{values_[thumb]} + change);
    Redraw();
    if (Tell(QVSB_TRACKINGBEGINS) && Tell(SB_THUMBTRACK)) Tell(SB_ENDSCROLL);
}

void tQVFADER::CallScrollProcedure(int code) {
    if (scroll_) {
        scroll_(this, id_, userData_, code, values_.data(), selection_);
    } else if (style_ & QVFDS_STEPS) {
        QVFADERNOTIFY record{{}, userData_, static_cast<int>(Count()), selection_, code, values_.data()};
        TellOwner(&record.hdr, QVFADERN_SCROLL);
    } else {
        SendScroll(code, code == SB_THUMBPOSITION || code == SB_THUMBTRACK ? values_[0] : 0);
    }
}

// ---- Messages

LRESULT tQVFADER::HandlePrivate(UINT message, WPARAM wParam, LPARAM lParam) {
    switch (message) {
        case QVFDM_SETUP:
            SetUp(*reinterpret_cast<const QVFADERSETUP*>(lParam));
            return 0;
        case QVFDM_SELECT:
            Select(static_cast<DWORD>(lParam));
            return 0;
        case QVFDM_SETTHUMB:
            return SetThumbs(wParam, lParam);
        case QVFDM_GETTHUMB:
            return GetThumbs(wParam, reinterpret_cast<LONG*>(lParam));
        case QVFDM_GRABALL:
            grabsAll_ = (lParam & 1) != 0;
            return 0;
        case QVFDM_GRABSALL:
            return grabsAll_ ? -1 : 0;
        default:
            return Slider::HandlePrivate(message, wParam, lParam);
    }
}

void tQVFADER::SetUp(const QVFADERSETUP& setup) {
    scale_.range = {setup.minimum, setup.maximum};
    lineStep_ = setup.lineStep;
    pageStep_ = setup.pageStep;
    SetStyle((style_ & ~setup.styleMask) | (setup.style & setup.styleMask));
    LayOut();
    if (setup.values) std::copy_n(setup.values, Count(), values_.begin());
    UpdateRange(true);
    home_ = scale_.range.Clamp(setup.home);
}

LONG tQVFADER::SetThumbValue(std::size_t thumb, LONG value, bool paints) {
    const LONG before = Line().PixelOf(scale_, values_[thumb]);
    values_[thumb] = value;
    if (paints && Line().PixelOf(scale_, value) != before) Redraw();
    return value;
}

LRESULT tQVFADER::SetThumbs(WPARAM wParam, LPARAM lParam) {
    const std::size_t wanted = HIWORD(wParam);
    const bool paints = LOWORD(wParam) != 0;
    if (wanted > Count()) return 0;
    if (wanted) return SetThumbValue(wanted - 1, static_cast<LONG>(lParam), paints);
    const auto* const values = reinterpret_cast<const LONG*>(lParam);
    for (std::size_t thumb = 0; thumb < Count(); ++thumb) SetThumbValue(thumb, values[thumb], paints);
    return 0;
}

LRESULT tQVFADER::GetThumbs(WPARAM wParam, LONG* values) const {
    const std::size_t wanted = HIWORD(wParam);
    if (wanted > Count()) return 0;
    if (wanted) return values_[wanted - 1];
    std::copy_n(values_.begin(), Count(), values);
    return 0;
}

HBITMAP tQVFADER::SetThumb(HBITMAP image, HBITMAP mask) {
    const HBITMAP previous = thumb_.image;
    thumb_ = SliderThumb::Of(image, mask);
    hasBitmapLook_ = hasBitmapLook_ || image;
    LayOut();  // hosts ask for the least size next
    return previous;
}

void tQVFADER::SetHost(HWND host) {
    if (isWindowless_) window_ = owner_ = host;
}

void tQVFADER::SetScrollProcedure(QVFADERSCROLL scroll, void* userData) {
    scroll_ = scroll;
    userData_ = userData;
}

// ---- Looks

bool tQVFADER::ShowCursor() const {
    POINT pointer{};
    GetCursorPos(&pointer);
    ScreenToClient(window_, &pointer);
    if (HitTest(pointer) != SB_THUMBTRACK) return false;
    const std::size_t thumb = *ThumbUnder(pointer);
    const bool isAlone = IsPair() && !grabsAll_ && !IsInInnerHalf(thumb, pointer);
    SetCursor(QvGetUICursor(isAlone ? FirstThumbCursor + static_cast<UINT>(thumb) : IDC_ARROW));
    return true;
}

void tQVFADER::Draw(HDC dc) const {
    if (!layout_.hasRoom) return;
    if (hasBitmapLook_ && style_ & QVFDS_SCALE) DrawScale(dc);
    DrawTrack(dc);
    if (DrawThumbs(dc)) DrawFocus(dc);
}

void tQVFADER::DrawScale(HDC dc) const {
    const SliderLine line = Line();
    for (LONG pixel = 0; pixel <= line.length; pixel += ScaleStep) {
        const LONG at = line.isVertical ? line.begin - pixel : line.begin + pixel;
        const RECT mark =
            line.isVertical ? RECT{area_.left, at, area_.right, at + 1} : RECT{at, area_.top, at + 1, area_.bottom};
        FillRect(dc, &mark, QvGetUIBrush(COLOR_WINDOWFRAME));
    }
}

void tQVFADER::DrawTrack(HDC dc) const {
    RECT track = layout_.track;
    InflateRect(&track, -layout_.border, -layout_.border);
    if (layout_.isGroove) {
        LONG& from = IsVertical() ? track.left : track.top;
        LONG& to = IsVertical() ? track.right : track.bottom;
        from = (from + to - GrooveWidth) / 2;
        to = from + GrooveWidth;
    }
    FillRect(dc, &track, QvGetUIBrush(COLOR_BTNSHADOW));
    if (isDisabled_) return;
    for (std::size_t thumb = 0; thumb < Count(); ++thumb) {
        RECT part = track, done;
        (IsVertical() ? part.top : part.right) = Line().PixelOf(scale_, values_[thumb]);
        if (IntersectRect(&done, &part, &layout_.bands[thumb])) FillRect(dc, &done, QvGetUIBrush(COLOR_HIGHLIGHT));
    }
}

bool tQVFADER::DrawThumbs(HDC dc) const {
    if (!layout_.hasRoom || isDisabled_) return false;
    for (std::size_t thumb = 0; thumb < Count(); ++thumb) {
        RECT place = GripOf(thumb);
        if (thumb_.image) {
            const LONG from = thumb ? layout_.bands[1].left - layout_.bands[0].left : 0;
            thumb_.Draw(dc, place, {from, thumb ? layout_.bands[1].top - layout_.bands[0].top : 0});
            continue;
        }
        DrawFrameControl(dc, &place, DFC_BUTTON, DFCS_BUTTONPUSH);
        if (!hasBitmapLook_ || (style_ & ThumbMask) == QVFDS_SMALLTHUMB) continue;
        const LONG middle = Line().PixelOf(scale_, values_[thumb]);
        for (const LONG at : {middle - GripLineGap, middle, middle + GripLineGap}) {
            const RECT grip = IsVertical() ? RECT{place.left + 3, at, place.right - 3, at + 1}
                                           : RECT{at, place.top + 3, at + 1, place.bottom - 3};
            FillRect(dc, &grip, QvGetUIBrush(COLOR_3DDKSHADOW));
        }
    }
    return true;
}

// ---- Without a window

int FaderInst_GetSize() { return sizeof(tQVFADER); }

LONG FaderInst_GetMinSize(tQVFADER* fader, SIZE* size) {
    *size = fader->Layout().leastSize;
    return fader->Layout().line.isVertical ? size->cy : size->cx;
}

BOOL FaderInst_Init(tQVFADER* fader, DWORD style, const RECT* area, HWND host, int id, QVFADERSCROLL scroll,
                    void* userData) {
    new (fader) tQVFADER({style, *area, host, host, id, userData, true}, scroll);
    return TRUE;
}

void FaderInst_Deinit(tQVFADER* fader) { fader->EndCaret(); }

int FaderInst_SetId(tQVFADER* fader, int id) { return fader->SetId(id); }

tQVFADER* FaderInst_SetOwnerHwnd(tQVFADER* fader, HWND host) {
    fader->SetHost(host);
    return fader;
}

void FaderInst_SetScrollProc(tQVFADER* fader, QVFADERSCROLL scroll, void* userData) {
    fader->SetScrollProcedure(scroll, userData);
}

int FaderInst_Draw(tQVFADER* fader, HDC dc) {
    fader->Draw(dc);
    return TRUE;
}

int FaderInst_DrawThumb(tQVFADER* fader, HDC dc) { return fader->DrawThumbs(dc); }

HBITMAP FaderInst_SetThumbBitmap(tQVFADER* fader, HBITMAP image, HBITMAP mask) { return fader->SetThumb(image, mask); }

int FaderInst_Move(tQVFADER* fader, const RECT* area) {
    fader->Move(*area);
    return TRUE;
}

LRESULT FaderInst_Message(tQVFADER* fader, UINT message, WPARAM wParam, LPARAM lParam) {
    return HandleWindowless(fader, message, wParam, lParam);
}

LONG FaderInst_DefScrollProc(tQVFADER* fader, int code, LONG, LONG lineStep, LONG pageStep) {
    return fader->StepTo(code, lineStep, pageStep);
}

// ---- With a window

LONG Fader_DefScrollProc(UINT, WPARAM wParam, HWND fader, LONG lineStep, LONG pageStep) {
    return StepSliderWindow(fader, LOWORD(wParam), lineStep, pageStep, SliderStepping::UpwardWithZero);
}

BOOL FaderInitialize(HINSTANCE module, LPCSTR className) {
    return RegisterControl<SliderWindow<tQVFADER>>(module, className, CS_DBLCLKS | CS_HREDRAW | CS_VREDRAW,
                                                   COLOR_BTNFACE);
}

BOOL FaderTerminate(HINSTANCE module, LPCSTR className) { return UnregisterClass(className, module); }
