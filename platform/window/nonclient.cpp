#include <algorithm>
#include <utility>

#include "platform/screen/painter.h"
#include "platform/window/frame.h"
#include "platform/window/input.h"
#include "platform/window/painting.h"
#include "platform/window/scroll_bar.h"
#include "platform/window/top_level.h"

// The area around the client area: hit codes, drawing and presses. The desktop does this for decorated windows, except
// for menu, edge and scroll bars.

namespace {

POINT FromFrameCorner(const Window& window, POINT screen) {
    const RECT frame = FrameOnScreen(window);
    return {screen.x - frame.left, screen.y - frame.top};
}

int HitTestBorder(const FrameLayout& layout, SIZE size, POINT point) {
    constexpr int Corner = 16;  // how far a corner reaches along the sides
    const bool isLeft = point.x < layout.inside.left, isRight = point.x >= layout.inside.right;
    const bool isTop = point.y < layout.inside.top, isBottom = point.y >= layout.inside.bottom;
    const bool isNearLeft = point.x < Corner, isNearRight = point.x >= size.cx - Corner;
    const bool isNearTop = point.y < Corner, isNearBottom = point.y >= size.cy - Corner;
    if (isTop || (isLeft && isNearTop) || (isRight && isNearTop))
        return isNearLeft ? HTTOPLEFT : isNearRight ? HTTOPRIGHT : HTTOP;
    if (isBottom || (isLeft && isNearBottom) || (isRight && isNearBottom))
        return isNearLeft ? HTBOTTOMLEFT : isNearRight ? HTBOTTOMRIGHT : HTBOTTOM;
    return isLeft ? HTLEFT : HTRIGHT;
}

int HitTestCaption(const Window& window, const RECT& caption, POINT point) {
    for (int hit : {HTCLOSE, HTMAXBUTTON, HTMINBUTTON}) {
        const RECT button = CaptionButton(window, caption, hit);
        if (PtInRect(&button, point)) return hit;
    }
    return HTCAPTION;
}

void FillFrame(HDC dc, const RECT& outer, const RECT& inner, int colour) {
    const HBRUSH brush = GetSysColorBrush(colour);
    for (const RECT& side : {RECT{outer.left, outer.top, outer.right, inner.top},
                             RECT{outer.left, inner.bottom, outer.right, outer.bottom},
                             RECT{outer.left, inner.top, inner.left, inner.bottom},
                             RECT{inner.right, inner.top, outer.right, inner.bottom}})
        if (!IsEmpty(side)) FillRect(dc, &side, brush);
}

void DrawBorder(HDC dc, const Window& window, const RECT& frame, const FrameLayout& layout) {
    if (layout.inside.left == frame.left) return;
    FillFrame(dc, frame, layout.inside, COLOR_BTNFACE);
    const bool isControl = window.IsChild() && !(window.style & WS_THICKFRAME);
    FrameRect(dc, &frame, GetSysColorBrush(isControl ? COLOR_BTNSHADOW : COLOR_3DDKSHADOW));
}

/// A sunken edge: a line around the field, and within it the field's own colour. A border is that line already.
void DrawSunkenEdge(HDC dc, const Window& window, const RECT& edge) {
    const int width = EdgeWidth(window.exStyle);
    if (!width) return;
    RECT inner = edge;
    InflateRect(&inner, -width, -width);
    FillFrame(dc, edge, inner, COLOR_WINDOW);
    if ((window.style & WS_CAPTION) != WS_BORDER) FrameRect(dc, &edge, GetSysColorBrush(COLOR_BTNSHADOW));
}

void DrawCaptionButton(HDC dc, const RECT& button, int hit, bool isPressed) {
    Painter painter(dc);
    if (isPressed) painter.Fill(button, look::Radius, look::Pressed);
    const int x = (button.left + button.right) / 2, y = (button.top + button.bottom) / 2;
    constexpr int Reach = 4;
    switch (hit) {
        case HTCLOSE:
            painter.Cross(button, look::Glyph);
            break;
        case HTMINBUTTON:
            painter.Stroke({{x - Reach + 0.5, y + 0.5}, {x + Reach - 0.5, y + 0.5}}, look::Glyph, 1);
            break;
        default:
            painter.Edge({x - Reach, y - Reach, x + Reach, y + Reach}, 1, look::Glyph);
            break;
    }
}

/// The bar reaches over the border up to its line, so that it spans the window.
void DrawCaptionBar(HDC dc, const Window& window, const FrameLayout& layout, int pressed) {
    if (IsEmpty(layout.caption)) return;
    const int inner = layout.inside.left - GetSystemMetrics(SM_CXBORDER);
    const RECT bar{layout.caption.left - inner, layout.caption.top - inner, layout.caption.right + inner,
                   layout.caption.bottom};
    FillRect(dc, &bar, GetSysColorBrush(window.looksActive ? COLOR_ACTIVECAPTION : COLOR_INACTIVECAPTION));
    DrawCaption(window.handle, dc, &layout.caption, DC_TEXT | (window.looksActive ? DC_ACTIVE : 0));
    for (int hit : {HTCLOSE, HTMAXBUTTON, HTMINBUTTON})
        if (const RECT button = CaptionButton(window, layout.caption, hit); !IsEmpty(button))
            DrawCaptionButton(dc, button, hit, hit == pressed);
}

/// Follows the press on a button of the caption; true when it is released over it.
bool TrackCaptionButton(Window& window, int hit) {
    const auto draw = [&](int pressed) {
        const HDC dc = OpenContext(window, WindowPart::Frame);
        DrawCaptionBar(dc, window, LayOutFrame(window), pressed);
        CloseContext(dc);
    };
    SetCapture(window.handle);
    draw(hit);
    bool isOver = true;
    MSG message;
    while (CaptureWindow() == &window && GetModalMessage(&message)) {
        if (message.message == WM_MOUSEMOVE || message.message == WM_LBUTTONUP) {
            const bool wasOver = std::exchange(isOver, HitTestFrame(window, message.pt) == hit);
            if (wasOver != isOver) draw(isOver ? hit : 0);
            if (message.message == WM_LBUTTONUP) break;
            continue;
        }
        TranslateMessage(&message);
        DispatchMessage(&message);
    }
    if (CaptureWindow() != &window) return false;
    ReleaseCapture();
    if (isOver) draw(0);
    return isOver;
}

WPARAM CommandOfButton(const Window& window, int hit) {
    if (hit == HTCLOSE) return SC_CLOSE;
    if (hit == HTMINBUTTON) return SC_MINIMIZE;
    return window.style & WS_MAXIMIZE ? SC_RESTORE : SC_MAXIMIZE;
}

}  // namespace

int HitTestFrame(const Window& window, POINT screen) {
    const RECT frame = FrameOnScreen(window);
    const RECT client = ClientOnScreen(window);
    if (!PtInRect(&frame, screen)) return HTNOWHERE;
    if (PtInRect(&client, screen)) return HTCLIENT;
    const FrameLayout layout = LayOutFrame(window);
    const POINT point = FromFrameCorner(window, screen);
    if (!PtInRect(&layout.inside, point)) {
        if (!(window.style & WS_THICKFRAME) || window.style & WS_MAXIMIZE) return HTBORDER;
        return HitTestBorder(layout, {frame.right - frame.left, frame.bottom - frame.top}, point);
    }
    if (PtInRect(&layout.caption, point)) return HitTestCaption(window, layout.caption, point);
    if (PtInRect(&layout.menu, point)) return HTMENU;
    if (PtInRect(&layout.verticalBar, point)) return HTVSCROLL;
    if (PtInRect(&layout.horizontalBar, point)) return HTHSCROLL;
    return HTBORDER;
}

void PaintFrame(Window& window, HRGN region) {
    const HDC dc = GetDCEx(window.handle, region, DCX_WINDOW | DCX_INTERSECTRGN);
    const RECT frame{0, 0, window.frame.right - window.frame.left, window.frame.bottom - window.frame.top};
    const FrameLayout layout = LayOutFrame(window);
    if (!IsDecorated(window)) {
        DrawBorder(dc, window, frame, layout);
        DrawCaptionBar(dc, window, layout, 0);
    }
    if (!IsEmpty(layout.menu)) PaintMenuBar(window, dc, layout.menu);
    DrawSunkenEdge(dc, window, layout.edge);
    if (!IsEmpty(layout.verticalBar)) DrawScrollBar(dc, layout.verticalBar, true, window.scrollBars[SB_VERT]);
    if (!IsEmpty(layout.horizontalBar)) DrawScrollBar(dc, layout.horizontalBar, false, window.scrollBars[SB_HORZ]);
    if (!IsEmpty(layout.verticalBar) && !IsEmpty(layout.horizontalBar)) {
        const RECT corner{layout.verticalBar.left, layout.horizontalBar.top, layout.verticalBar.right,
                          layout.horizontalBar.bottom};
        FillRect(dc, &corner, GetSysColorBrush(COLOR_SCROLLBAR));
    }
    ReleaseDC(window.handle, dc);
}

void RedrawCaption(Window& window) {
    const RECT caption = LayOutFrame(window).caption;
    if (IsEmpty(caption) || !IsShown(window)) return;
    const RECT frame = FrameOnScreen(window);
    const Region area(RECT{frame.left, frame.top, frame.right, frame.top + caption.bottom});
    Invalidate(window, area, RDW_INVALIDATE | RDW_FRAME | RDW_NOCHILDREN);
}

BOOL DrawCaption(HWND window, HDC dc, const RECT* rectangle, UINT flags) {
    return WithWindow(window, [&](Window& record) {
        const bool isActive = (flags & DC_ACTIVE) != 0;
        FillRect(dc, rectangle, GetSysColorBrush(isActive ? COLOR_ACTIVECAPTION : COLOR_INACTIVECAPTION));
        if (!(flags & DC_TEXT) || record.text.empty()) return TRUE;
        NONCLIENTMETRICS metrics{.cbSize = sizeof(NONCLIENTMETRICS)};
        SystemParametersInfo(SPI_GETNONCLIENTMETRICS, sizeof metrics, &metrics, 0);
        const bool isSmall = flags & DC_SMALLCAP || record.exStyle & WS_EX_TOOLWINDOW;
        const HFONT font = CreateFontIndirect(isSmall ? &metrics.lfSmCaptionFont : &metrics.lfCaptionFont);
        const HGDIOBJ oldFont = SelectObject(dc, font);
        const int oldMode = SetBkMode(dc, TRANSPARENT);
        const COLORREF oldColour =
            SetTextColor(dc, GetSysColor(isActive ? COLOR_CAPTIONTEXT : COLOR_INACTIVECAPTIONTEXT));
        RECT text = *rectangle;
        text.left += 6;
        for (int hit : {HTCLOSE, HTMAXBUTTON, HTMINBUTTON})
            if (const RECT button = CaptionButton(record, *rectangle, hit); !IsEmpty(button))
                text.right = std::min(text.right, button.left - 2);
        DrawText(dc, record.text.c_str(), -1, &text, DT_SINGLELINE | DT_VCENTER | DT_NOPREFIX | DT_END_ELLIPSIS);
        SetTextColor(dc, oldColour);
        SetBkMode(dc, oldMode);
        SelectObject(dc, oldFont);
        DeleteObject(font);
        return TRUE;
    });
}

void HoverOverFrame(Window& window, int hit, POINT screen) {
    if (hit == HTMENU) HoverOverMenuBar(window, screen);
    if (hit == HTVSCROLL) HoverOverWindowScrollBar(window, SB_VERT, screen);
    if (hit == HTHSCROLL) HoverOverWindowScrollBar(window, SB_HORZ, screen);
}

void PressInFrame(Window& window, int hit, POINT screen) {
    const LPARAM point = MAKELPARAM(screen);
    switch (hit) {
        case HTCAPTION:
            if (window.IsChild()) Send(window, WM_CHILDACTIVATE);
            Send(window, WM_SYSCOMMAND, SC_MOVE | CommandOfHit(hit), point);
            break;
        case HTCLOSE:
        case HTMAXBUTTON:
        case HTMINBUTTON:
            if (TrackCaptionButton(window, hit)) Send(window, WM_SYSCOMMAND, CommandOfButton(window, hit), point);
            break;
        case HTMENU:
            TrackMenuBarByMouse(window, screen);
            break;
        case HTSYSMENU:
            TrackSystemMenu(window, screen);
            break;
        case HTVSCROLL:
            PressInWindowScrollBar(window, SB_VERT, screen);
            break;
        case HTHSCROLL:
            PressInWindowScrollBar(window, SB_HORZ, screen);
            break;
        default:
            if (hit >= HTLEFT && hit <= HTBOTTOMRIGHT) Send(window, WM_SYSCOMMAND, SC_SIZE | CommandOfHit(hit), point);
            break;
    }
}

void DoublePressInFrame(Window& window, int hit, POINT screen) {
    if (hit != HTCAPTION) {
        PressInFrame(window, hit, screen);
    } else if (window.style & WS_MAXIMIZEBOX) {
        Send(window, WM_SYSCOMMAND, CommandOfButton(window, HTMAXBUTTON));
    }
}
