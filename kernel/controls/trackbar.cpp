#include <new>

#include "kernel/controls/register_control.h"
#include "kernel/controls/trackbar_record.h"

namespace {

constexpr LONG BandWidth = 18;  // of the usual look; a thumb gets no wider
constexpr LONG ArrowsLength = 20, ArrowsWidth = 12;
constexpr LONG BitmapArrowsLength = 19, BitmapArrowsWidth = 11;
constexpr SIZE LeastSize{50, 19};

constexpr DWORD TrackMask = 0x0300;
constexpr DWORD ArrowMask = QVTBS_NOARROWS | QVTBS_ARROWS;
constexpr DWORD ThumbMask = 0x0030;

LONG ThumbLength(DWORD style, const SliderThumb* thumb) {
    if (!thumb) return 12;
    if (thumb->image) return style & QVTBS_VERTICAL ? thumb->size.cy : thumb->size.cx;
    return (style & ThumbMask) == QVTBS_SMALLTHUMB ? 8 : 10;
}

}  // namespace

TrackbarLayout LayOutTrackbar(const RECT& area, DWORD style, const SliderThumb* thumb) {
    const bool isVertical = (style & QVTBS_VERTICAL) != 0, isUsual = !thumb;
    TrackbarLayout layout{.isGroove = (style & TrackMask) == QVTBS_GROOVE, .thumbLength = ThumbLength(style, thumb)};
    layout.line.isVertical = isVertical;
    const LONG thickness = layout.isGroove ? 10 : isUsual ? 3 : 8;
    layout.margin = layout.isGroove || isUsual ? 1 : 2;
    const LONG end = (layout.thumbLength + 1) / 2 - layout.margin;
    const LONG width = area.right - area.left, height = area.bottom - area.top;
    const LONG along = isVertical ? height : width, across = isVertical ? width : height;
    if (along < layout.thumbLength + 2 * end || across < thickness) return layout;

    layout.hasRoom = true;
    layout.hasTicks = (style & (QVTBS_TICKS | QVTBS_MORETICKS)) != 0;
    layout.hasArrows = isUsual ? (style & QVTBS_ARROWS) != 0 : (style & ArrowMask) != QVTBS_NOARROWS;
    layout.band = area;
    const LONG beside = isUsual && across > BandWidth ? (across - BandWidth) / 2 : 0;
    const LONG side = (across - thickness) / 2, more = layout.isGroove ? 0 : 1;
    if (isVertical) {
        if (beside) layout.band.right = (layout.band.left += beside) + BandWidth;
        layout.track = {area.left + side, area.top + end, area.right - side + more, area.bottom - end};
        if (layout.hasArrows) {
            const LONG from = layout.track.bottom - BitmapArrowsLength;
            layout.arrows = {layout.track.left - 1, from + end, layout.track.right + 1, layout.track.bottom + end};
            layout.track.bottom = from;
        }
        layout.line.begin = layout.track.bottom - layout.margin;
        layout.line.length = layout.track.bottom - layout.track.top - 2 * layout.margin;
        return layout;
    }
    if (beside) layout.band.bottom = (layout.band.top += beside) + BandWidth;
    layout.track = {area.left + end, area.top + side, area.right - end, area.bottom - side + more};
    if (layout.hasArrows) {
        const LONG from = layout.track.right - (isUsual ? ArrowsLength : BitmapArrowsLength);
        const LONG thick = std::min(isUsual ? ArrowsWidth : BitmapArrowsWidth, height);
        const LONG top = (area.top + area.bottom - thick + 1) / 2;
        layout.arrows = {from + end, top, layout.track.right + end, top + thick};
        layout.track.right = from;
    }
    layout.line.begin = layout.track.left + layout.margin;
    layout.line.length = layout.track.right - layout.track.left - 2 * layout.margin;
    return layout;
}

RECT TrackbarLayout::ThumbAt(LONG pixel) const {
    const LONG from = pixel - (thumbLength + 1) / 2, to = from + thumbLength;
    return line.isVertical ? RECT{band.left, from, band.right, to} : RECT{from, band.top, to, band.bottom};
}

RECT TrackbarLayout::Arrow(bool isFirst) const {
    RECT half = arrows;
    LONG& from = line.isVertical ? half.top : half.left;
    LONG& to = line.isVertical ? half.bottom : half.right;
    (isFirst ? to : from) = (from + to) / 2;
    return half;
}

tQVTRACKBAR::tQVTRACKBAR(const SliderSetup& setup, QVTRACKBARSCROLL scroll)
    : Slider(setup, QVTBS_NOTIFY), scroll_(scroll) {
    tQVTRACKBAR::LayOut();
    UpdateRange(false);
}

SliderScale::Curve tQVTRACKBAR::Curve() const {
    const bool isLogarithmic = style_ & QVTBS_TAPER && style_ & QVTBS_LOGARITHMIC;
    return isLogarithmic ? SliderScale::Curve::Logarithmic : Slider::Curve();
}

int tQVTRACKBAR::HitTest(POINT point) const {
    if (!HasThumb()) return NoSliderPart;
    const RECT thumb = Grip(), first = layout_.Arrow(true);
    if (PtInRect(&thumb, point)) return SB_THUMBTRACK;
    if (PtInRect(&layout_.arrows, point)) return PtInRect(&first, point) ? SB_LINEUP : SB_LINEDOWN;
    if (!PtInRect(&layout_.track, point)) return NoSliderPart;
    return Along(point) < (IsVertical() ? thumb.top : thumb.left) ? SB_PAGEUP : SB_PAGEDOWN;
}

int tQVTRACKBAR::CodeOfArrow(WPARAM key) const {
    if (IsVertical()) return key == VK_DOWN ? SB_LINEDOWN : SB_LINEUP;
    return key == VK_LEFT || key == VK_DOWN ? SB_LINEUP : SB_LINEDOWN;
}

void tQVTRACKBAR::CallScrollProcedure(int code) {
    const LONG value = code == SB_THUMBPOSITION || code == SB_THUMBTRACK ? Active() : 0;
    if (scroll_)
        scroll_(this, id_, userData_, code, value);
    else
        SendScroll(code, value);
}

LRESULT tQVTRACKBAR::SwitchFill(bool& fill, WPARAM paints, LPARAM on) const {
    fill = (on & 1) != 0;
    if (paints) InvalidateRect(window_, &area_, TRUE);
    return fill ? -1 : 0;
}

LRESULT tQVTRACKBAR::HandlePrivate(UINT message, WPARAM wParam, LPARAM lParam) {
    switch (message) {
        case QVTBM_GETTRACK:
            return MAKELONG(Line().length, layout_.track.left);
        case QVTBM_FILLFROMHOME:
            return SwitchFill(isFilledFromHome_, wParam, lParam);
        case QVTBM_FILL:
            return SwitchFill(isFilled_, wParam, lParam);
        default:
            return Slider::HandlePrivate(message, wParam, lParam);
    }
}

void tQVTRACKBAR::Redraw() const {
    if (!(style_ & QVTBS_NOREPAINT)) Slider::Redraw();
}

bool tQVTRACKBAR::IsValuePerPixel() const { return style_ & QVTBS_DIRECTDRAG || Slider::IsValuePerPixel(); }

HBITMAP tQVTRACKBAR::SetThumb(HBITMAP image, HBITMAP mask) {
    const HBITMAP previous = thumb_.image;
    thumb_ = SliderThumb::Of(image, mask);
    if (!thumb_.image) return previous;
    ownersValue_ = MAKELONG(thumb_.size.cx, thumb_.size.cy);
    hasBitmapLook_ = true;
    return previous;
}

// ---- Without a window

int TrackbarInst_GetSize() { return sizeof(tQVTRACKBAR); }

void TrackbarInst_GetMinSize(tQVTRACKBAR*, SIZE* size) { *size = LeastSize; }

BOOL TrackbarInst_Init(tQVTRACKBAR* trackbar, DWORD style, const RECT* area, HWND host, int id, QVTRACKBARSCROLL scroll,
                       void* userData) {
    new (trackbar) tQVTRACKBAR({style, *area, host, host, id, userData, true}, scroll);
    return TRUE;
}

LRESULT TrackbarInst_Message(tQVTRACKBAR* trackbar, UINT message, WPARAM wParam, LPARAM lParam) {
    return HandleWindowless(trackbar, message, wParam, lParam);
}

int TrackbarInst_Move(tQVTRACKBAR* trackbar, const RECT* area) {
    trackbar->Move(*area);
    return TRUE;
}

int TrackbarInst_Draw(tQVTRACKBAR* trackbar, HDC dc) {
    trackbar->Draw(dc);
    return TRUE;
}

int TrackbarInst_DrawThumb(tQVTRACKBAR* trackbar, HDC dc) { return trackbar->DrawThumb(dc); }

RECT TrackbarInst_GetThumbRect(tQVTRACKBAR* trackbar) { return trackbar->GripOf(0); }

HBITMAP TrackbarInst_SetThumbBitmap(tQVTRACKBAR* trackbar, HBITMAP image, HBITMAP mask) {
    return trackbar->SetThumb(image, mask);
}

int TrackbarInst_SetId(tQVTRACKBAR* trackbar, int id) { return trackbar->SetId(id); }

LONG TrackbarInst_DefScrollProc(tQVTRACKBAR* trackbar, int code, LONG, LONG lineStep, LONG pageStep) {
    return trackbar->StepTo(code, lineStep, pageStep);
}

// ---- With a window

LONG Trackbar_DefScrollProc(UINT, WPARAM wParam, HWND trackbar, LONG lineStep, LONG pageStep) {
    const auto style = static_cast<DWORD>(GetWindowLong(trackbar, GWL_STYLE));
    return StepSliderWindow(trackbar, LOWORD(wParam), lineStep, pageStep, TrackbarStepping(style));
}

BOOL TrackbarInitialize(HINSTANCE module, LPCSTR className) {
    return RegisterControl<SliderWindow<tQVTRACKBAR>>(module, className, CS_DBLCLKS | CS_HREDRAW | CS_VREDRAW,
                                                      COLOR_BTNFACE);
}

BOOL TrackbarTerminate(HINSTANCE module, LPCSTR className) { return UnregisterClass(className, module); }
