#include "platform/window/scroll_bar.h"

#include <algorithm>
#include <utility>

#include "platform/base/clock.h"
#include "platform/screen/control_faces.h"
#include "platform/window/frame.h"
#include "platform/window/input.h"
#include "platform/window/painting.h"
#include "platform/window/place.h"

namespace {

constexpr int ArrowLength = 16;
constexpr int LeastThumbLength = 24;
constexpr UINT FirstRepeatMilliseconds = 250;
constexpr UINT RepeatMilliseconds = 50;

// Along and across a bar, whichever way it runs.
LONG Start(const RECT& r, bool isVertical) { return isVertical ? r.top : r.left; }
LONG Length(const RECT& r, bool isVertical) { return isVertical ? r.bottom - r.top : r.right - r.left; }
LONG Along(POINT p, bool isVertical) { return isVertical ? p.y : p.x; }
RECT Piece(const RECT& area, bool isVertical, LONG start, LONG length) {
    return isVertical ? RECT{area.left, start, area.right, start + length}
                      : RECT{start, area.top, start + length, area.bottom};
}

int CodeOf(ScrollPart part) {
    switch (part) {
        case ScrollPart::LineUp:
            return SB_LINEUP;
        case ScrollPart::PageUp:
            return SB_PAGEUP;
        case ScrollPart::PageDown:
            return SB_PAGEDOWN;
        default:
            return SB_LINEDOWN;
    }
}

int PositionAt(const ScrollBarLayout& layout, bool isVertical, const ScrollBarState& state, LONG thumbStart) {
    const LONG room = Length(layout.track, isVertical) - Length(layout.thumb, isVertical);
    if (room <= 0) return state.minimum;
    const LONG offset = std::clamp<LONG>(thumbStart - Start(layout.track, isVertical), 0, room);
    return state.minimum + MulDiv(offset, GreatestScrollPosition(state) - state.minimum, room);
}

RECT AreaOfBar(const Window& window, int bar) {
    const FrameLayout layout = LayOutFrame(window);
    return bar == SB_VERT ? layout.verticalBar : layout.horizontalBar;
}

void RedrawBar(Window& window, int bar) {
    const RECT area = AreaOfBar(window, bar);
    if (IsEmpty(area) || !IsShown(window)) return;
    const MarksAreAway marks;
    const HDC dc = OpenContext(window, WindowPart::Frame);
    DrawScrollBar(dc, area, bar == SB_VERT, window.scrollBars[bar]);
    CloseContext(dc);
}

/// One press in a bar. The timer that repeats it knows no more than the window, so the press is kept here.
class Tracking {
public:
    Tracking(const ScrollBarInUse& bar, POINT screen) : bar_(bar), pointer_(FromCorner(screen)) {
        const ScrollBarLayout layout = LayOutScrollBar(Area(), bar_.isVertical, bar_.state);
        part_ = HitTestScrollBar(layout, bar_.isVertical, pointer_);
        grip_ = Along(pointer_, bar_.isVertical) - Start(layout.thumb, bar_.isVertical);
    }

    void Run() {
        if (part_ == ScrollPart::None) return;
        Window& window = bar_.window;
        ScrollBarState& state = bar_.state;
        SetCapture(window.handle);
        state.hot = part_;
        state.isPressed = true;
        state.trackPosition = state.position;
        if (part_ == ScrollPart::Thumb) {
            state.isTracked = true;
            FollowPointer();
            state.isTracked = false;
            Notify(SB_THUMBPOSITION, state.trackPosition);
        } else {
            Tracking* const outer = std::exchange(current_, this);
            Notify(CodeOf(part_), 0);
            StartLayerTimer(window, Repeat, FirstRepeatMilliseconds);
            FollowPointer();
            StopLayerTimer(window, Repeat);
            current_ = outer;
        }
        if (CaptureWindow() == &window) ReleaseCapture();
        state.hot = ScrollPart::None;
        state.isPressed = false;
        Notify(SB_ENDSCROLL, 0);
    }

private:
    POINT FromCorner(POINT screen) const {
        const RECT frame = FrameOnScreen(bar_.window);
        return {screen.x - frame.left, screen.y - frame.top};
    }

    /// The bars of a window may move or go while their messages are handled.
    RECT Area() const { return bar_.control ? bar_.area : AreaOfBar(bar_.window, bar_.isVertical ? SB_VERT : SB_HORZ); }

    void Notify(int code, int position) {
        SendMessage(bar_.target, bar_.isVertical ? WM_VSCROLL : WM_HSCROLL,
                    MAKEWPARAM(static_cast<DWORD>(code), static_cast<DWORD>(position)), bar_.control);
        if (bar_.window.isDestroyed || IsEmpty(Area())) return;
        const HDC dc = OpenContext(bar_.window, WindowPart::Frame);
        DrawScrollBar(dc, Area(), bar_.isVertical, bar_.state);
        CloseContext(dc);
    }

    void FollowPointer() {
        MSG message;
        while (CaptureWindow() == &bar_.window && GetModalMessage(&message)) {
            if (message.message == WM_LBUTTONUP) return;
            if (message.message == WM_MOUSEMOVE) {
                pointer_ = FromCorner(message.pt);
                if (part_ == ScrollPart::Thumb) DragThumb();
                continue;
            }
            TranslateMessage(&message);
            DispatchMessage(&message);
        }
    }

    void DragThumb() {
        const ScrollBarLayout layout = LayOutScrollBar(Area(), bar_.isVertical, bar_.state);
        const int position = PositionAt(layout, bar_.isVertical, bar_.state, Along(pointer_, bar_.isVertical) - grip_);
        if (position != std::exchange(bar_.state.trackPosition, position)) Notify(SB_THUMBTRACK, position);
    }

    /// Only while the pointer is over the part that was pressed.
    static void Repeat(Window& window) {
        if (!current_) return;
        StartLayerTimer(window, Repeat, RepeatMilliseconds);
        const ScrollBarInUse& bar = current_->bar_;
        const ScrollBarLayout layout = LayOutScrollBar(current_->Area(), bar.isVertical, bar.state);
        if (HitTestScrollBar(layout, bar.isVertical, current_->pointer_) == current_->part_)
            current_->Notify(CodeOf(current_->part_), 0);
    }

    static Tracking* current_;

    const ScrollBarInUse& bar_;
    POINT pointer_{};  ///< from the corner of the window's frame
    ScrollPart part_ = ScrollPart::None;
    LONG grip_ = 0;  ///< where the thumb is held
};

Tracking* Tracking::current_ = nullptr;

void CoolDown(Window& window) {
    for (int bar : {SB_HORZ, SB_VERT})
        if (std::exchange(window.scrollBars[bar].hot, ScrollPart::None) != ScrollPart::None) RedrawBar(window, bar);
}

DWORD StyleOfBar(int bar) { return bar == SB_VERT ? WS_VSCROLL : WS_HSCROLL; }

/// Changes the client area, and so sends WM_SIZE before it returns.
void ShowBar(Window& window, int bar, bool show) {
    const DWORD style = StyleOfBar(bar);
    if (((window.style & style) != 0) == show) return;
    window.style ^= style;
    ApplyPosition(window, {.flags = SWP_ONLYSTATE | SWP_FRAMECHANGED});
}

/// The bars of a window are numbered; a scroll bar that is a control has one state.
ScrollBarState* StateOf(Window& window, int bar) {
    if (bar == SB_CTL) bar = SB_HORZ;
    return bar == SB_HORZ || bar == SB_VERT ? &window.scrollBars[bar] : nullptr;
}

int Change(Window& window, int bar, const SCROLLINFO& information, bool redraw) {
    ScrollBarState* state = StateOf(window, bar);
    if (!state) return 0;
    const ScrollBarState before = *state;
    if (information.fMask & SIF_RANGE) {
        state->minimum = information.nMin;
        state->maximum = std::max(information.nMin, information.nMax);
    }
    if (information.fMask & SIF_PAGE) state->page = static_cast<int>(information.nPage);
    if (information.fMask & SIF_POS) state->position = information.nPos;
    state->page = std::clamp(state->page, 0, state->maximum - state->minimum + 1);
    state->position = std::clamp(state->position, state->minimum, GreatestScrollPosition(*state));

    const bool canScroll = GreatestScrollPosition(*state) > state->minimum;
    if (information.fMask & SIF_DISABLENOSCROLL)
        state->isEnabled = canScroll;
    else if (bar != SB_CTL && information.fMask & (SIF_RANGE | SIF_PAGE))
        ShowBar(window, bar, canScroll);
    const int position = state->position;
    const bool isSame = before.minimum == state->minimum && before.maximum == state->maximum &&
                        before.page == state->page && before.position == position &&
                        before.isEnabled == state->isEnabled;
    if (isSame || !redraw || window.isDestroyed) return position;
    if (bar == SB_CTL)
        InvalidateRect(window.handle, nullptr, TRUE);
    else
        RedrawBar(window, bar);
    return position;
}

}  // namespace

int GreatestScrollPosition(const ScrollBarState& state) {
    return std::max(state.minimum, state.maximum - std::max(state.page - 1, 0));
}

ScrollBarLayout LayOutScrollBar(const RECT& area, bool isVertical, const ScrollBarState& state) {
    const LONG length = Length(area, isVertical), start = Start(area, isVertical);
    const LONG arrow = std::min<LONG>(ArrowLength, length / 2);
    ScrollBarLayout layout;
    layout.lineUp = Piece(area, isVertical, start, arrow);
    layout.lineDown = Piece(area, isVertical, start + length - arrow, arrow);
    layout.track = Piece(area, isVertical, start + arrow, length - 2 * arrow);
    const int greatest = GreatestScrollPosition(state);
    const LONG trackLength = length - 2 * arrow;
    if (!state.isEnabled || greatest <= state.minimum || trackLength <= LeastThumbLength) return layout;
    const int range = state.maximum - state.minimum + 1;
    const LONG thumb = std::max(MulDiv(trackLength, state.page, range), LeastThumbLength);
    const int shown = state.isTracked ? state.trackPosition : state.position;
    const LONG offset = MulDiv(trackLength - thumb, shown - state.minimum, greatest - state.minimum);
    layout.thumb = Piece(area, isVertical, start + arrow + offset, thumb);
    return layout;
}

ScrollPart HitTestScrollBar(const ScrollBarLayout& layout, bool isVertical, POINT point) {
    if (IsEmpty(layout.thumb)) return ScrollPart::None;
    if (PtInRect(&layout.lineUp, point)) return ScrollPart::LineUp;
    if (PtInRect(&layout.lineDown, point)) return ScrollPart::LineDown;
    if (PtInRect(&layout.thumb, point)) return ScrollPart::Thumb;
    if (!PtInRect(&layout.track, point)) return ScrollPart::None;
    return Along(point, isVertical) < Start(layout.thumb, isVertical) ? ScrollPart::PageUp : ScrollPart::PageDown;
}

void DrawScrollBar(HDC dc, const RECT& area, bool isVertical, const ScrollBarState& state) {
    const ScrollBarLayout layout = LayOutScrollBar(area, isVertical, state);
    FillRect(dc, &area, GetSysColorBrush(COLOR_SCROLLBAR));
    const auto drawArrow = [&](const RECT& arrow, ScrollPart part, Side side) {
        Painter painter(dc);
        if (state.hot == part) painter.Fill(arrow, look::Radius, state.isPressed ? look::Pressed : look::Hover);
        painter.Chevron(arrow, side, IsEmpty(layout.thumb) ? look::GreyGlyph : look::Glyph);
    };
    drawArrow(layout.lineUp, ScrollPart::LineUp, isVertical ? Side::Up : Side::Left);
    drawArrow(layout.lineDown, ScrollPart::LineDown, isVertical ? Side::Down : Side::Right);
    if (!IsEmpty(layout.thumb))
        PaintScrollThumb(dc, layout.thumb, isVertical, {.isHot = state.hot == ScrollPart::Thumb});
}

void TrackScrollBar(const ScrollBarInUse& bar, POINT screen) { Tracking(bar, screen).Run(); }

void PressInWindowScrollBar(Window& window, int bar, POINT screen) {
    TrackScrollBar({.window = window,
                    .area = AreaOfBar(window, bar),
                    .isVertical = bar == SB_VERT,
                    .state = window.scrollBars[bar],
                    .target = window.handle},
                   screen);
}

void HoverOverWindowScrollBar(Window& window, int bar, POINT screen) {
    const RECT frame = FrameOnScreen(window);
    ScrollBarState& state = window.scrollBars[bar];
    const ScrollBarLayout layout = LayOutScrollBar(AreaOfBar(window, bar), bar == SB_VERT, state);
    const ScrollPart part = HitTestScrollBar(layout, bar == SB_VERT, {screen.x - frame.left, screen.y - frame.top});
    if (std::exchange(state.hot, part) != part) RedrawBar(window, bar);
    TellWhenPointerLeaves(window, CoolDown);
}

int SetScrollInfo(HWND window, int bar, const SCROLLINFO* information, BOOL redraw) {
    return WithWindow(window, [&](Window& record) { return Change(record, bar, *information, redraw); });
}

BOOL GetScrollInfo(HWND window, int bar, SCROLLINFO* information) {
    return WithWindow(window, [&](Window& record) -> BOOL {
        const ScrollBarState* state = StateOf(record, bar);
        if (!state) return FALSE;
        if (information->fMask & SIF_RANGE) {
            information->nMin = state->minimum;
            information->nMax = state->maximum;
        }
        if (information->fMask & SIF_PAGE) information->nPage = static_cast<UINT>(state->page);
        if (information->fMask & SIF_POS) information->nPos = state->position;
        if (information->fMask & SIF_TRACKPOS) information->nTrackPos = state->trackPosition;
        return TRUE;
    });
}

int SetScrollPos(HWND window, int bar, int position, BOOL redraw) {
    const int previous = GetScrollPos(window, bar);
    const SCROLLINFO information{.cbSize = sizeof(SCROLLINFO), .fMask = SIF_POS, .nPos = position};
    SetScrollInfo(window, bar, &information, redraw);
    return previous;
}

int GetScrollPos(HWND window, int bar) {
    SCROLLINFO information{.cbSize = sizeof(SCROLLINFO), .fMask = SIF_POS};
    GetScrollInfo(window, bar, &information);
    return information.nPos;
}

BOOL GetScrollRange(HWND window, int bar, int* minimum, int* maximum) {
    SCROLLINFO information{.cbSize = sizeof(SCROLLINFO), .fMask = SIF_RANGE};
    const BOOL found = GetScrollInfo(window, bar, &information);
    *minimum = information.nMin;
    *maximum = information.nMax;
    return found;
}

BOOL EnableScrollBar(HWND window, UINT bar, UINT arrows) {
    return WithWindow(window, [&](Window& record) -> BOOL {
        bool changed = false;
        for (int each : {SB_HORZ, SB_VERT}) {
            if (bar != SB_BOTH && static_cast<int>(bar) != each) continue;
            changed |= std::exchange(record.scrollBars[each].isEnabled, arrows == ESB_ENABLE_BOTH) !=
                       (arrows == ESB_ENABLE_BOTH);
            RedrawBar(record, each);
        }
        return changed;
    });
}
