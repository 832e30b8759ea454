#include <algorithm>

#include "platform/window/frame.h"
#include "platform/window/menu.h"
#include "platform/window/tree.h"

namespace {

bool HasCaption(DWORD style) { return (style & WS_CAPTION) == WS_CAPTION; }

RECT Shrunk(const RECT& r, int by) {
    return {r.left + by, r.top + by, std::max(r.left + by, r.right - by), std::max(r.top + by, r.bottom - by)};
}

/// Cuts a strip of the given height or width off `rest`, as far as there is room.
RECT CutTop(RECT& rest, int height) {
    const LONG edge = std::min(rest.top + height, rest.bottom);
    const RECT strip{rest.left, rest.top, rest.right, edge};
    rest.top = edge;
    return strip;
}
RECT CutBottom(RECT& rest, int height) {
    const LONG edge = std::max(rest.bottom - height, rest.top);
    const RECT strip{rest.left, edge, rest.right, rest.bottom};
    rest.bottom = edge;
    return strip;
}
RECT CutRight(RECT& rest, int width) {
    const LONG edge = std::max(rest.right - width, rest.left);
    const RECT strip{edge, rest.top, rest.right, rest.bottom};
    rest.right = edge;
    return strip;
}

}  // namespace

int FrameBorder(DWORD style, DWORD exStyle) {
    if (style & WS_THICKFRAME) return GetSystemMetrics(SM_CXFRAME);
    if (HasCaption(style) || style & WS_DLGFRAME || exStyle & WS_EX_DLGMODALFRAME)
        return GetSystemMetrics(SM_CXDLGFRAME);
    return style & WS_BORDER ? GetSystemMetrics(SM_CXBORDER) : 0;
}

int CaptionHeight(DWORD style, DWORD exStyle) {
    if (!HasCaption(style)) return 0;
    return GetSystemMetrics(exStyle & WS_EX_TOOLWINDOW ? SM_CYSMCAPTION : SM_CYCAPTION);
}

int EdgeWidth(DWORD exStyle) {
    return (exStyle & WS_EX_CLIENTEDGE ? GetSystemMetrics(SM_CXEDGE) : 0) +
           (exStyle & WS_EX_STATICEDGE ? GetSystemMetrics(SM_CXBORDER) : 0);
}

FrameLayout LayOutFrame(SIZE size, DWORD style, DWORD exStyle, int menuHeight) {
    FrameLayout layout;
    RECT rest = layout.inside = Shrunk({0, 0, size.cx, size.cy}, FrameBorder(style, exStyle));
    layout.caption = CutTop(rest, CaptionHeight(style, exStyle));
    layout.menu = CutTop(rest, menuHeight);
    layout.edge = rest;
    rest = Shrunk(rest, EdgeWidth(exStyle));
    if (style & WS_VSCROLL) layout.verticalBar = CutRight(rest, GetSystemMetrics(SM_CXVSCROLL));
    if (style & WS_HSCROLL) layout.horizontalBar = CutBottom(rest, GetSystemMetrics(SM_CYHSCROLL));
    layout.verticalBar.bottom = std::min(layout.verticalBar.bottom, rest.bottom);
    layout.client = rest;
    return layout;
}

FrameLayout LayOutFrame(const Window& window, SIZE size) {
    const int border = FrameBorder(window.style, window.exStyle);
    const int menuHeight = window.menu && IsTopLevel(window) ? MenuBarHeight(window, size.cx - 2 * border) : 0;
    const FrameLayout layout = LayOutFrame(size, window.style, window.exStyle, menuHeight);
    if (layout.client.bottom - layout.client.top >= window.leastHeight) return layout;
    return LayOutFrame(size, window.style | WS_VSCROLL, window.exStyle, menuHeight);
}

FrameLayout LayOutFrame(const Window& window) {
    return LayOutFrame(window, {window.frame.right - window.frame.left, window.frame.bottom - window.frame.top});
}

RECT CaptionButton(const Window& window, const RECT& caption, int hit) {
    if (!(window.style & WS_SYSMENU) || IsEmpty(caption)) return {};
    const int size = caption.bottom - caption.top;
    RECT rest = caption;
    const RECT close = CutRight(rest, size);
    if (hit == HTCLOSE) return close;
    if (!(window.style & (WS_MINIMIZEBOX | WS_MAXIMIZEBOX)) || window.exStyle & WS_EX_TOOLWINDOW) return {};
    const RECT maximise = CutRight(rest, size);
    if (hit == HTMAXBUTTON) return window.style & WS_MAXIMIZEBOX ? maximise : RECT{};
    const RECT minimise = CutRight(rest, size);
    return hit == HTMINBUTTON && window.style & WS_MINIMIZEBOX ? minimise : RECT{};
}

BOOL AdjustWindowRectEx(RECT* rectangle, DWORD style, BOOL menu, DWORD exStyle) {
    const int around = FrameBorder(style, exStyle) + EdgeWidth(exStyle);
    InflateRect(rectangle, around, around);
    rectangle->top -= CaptionHeight(style, exStyle) + (menu ? GetSystemMetrics(SM_CYMENU) : 0);
    return TRUE;
}
