#include "platform/window/painting.h"

#include <algorithm>
#include <utility>

#include "platform/window/top_level.h"

// Update regions, and the messages that paint them.

namespace {

void InvalidateClient(Window& window, const Region& area, UINT flags) {
    Region added = VisibleRegion(window, WindowPart::Client);
    added.Intersect(area);
    if (added.IsEmpty()) return;
    const POINT origin = ClientOrigin(window);
    window.update.Unite(added.Offset(-origin.x, -origin.y));
    if (flags & RDW_ERASE) window.mustErase = true;
}

void InvalidateFrame(Window& window, const Region& area) {
    Region added = VisibleWithChildren(window);
    added.Intersect(area).Subtract(Region(ClientOnScreen(window)));
    if (added.IsEmpty()) return;
    const RECT frame = FrameOnScreen(window);
    window.frameUpdate.Unite(added.Offset(-frame.left, -frame.top));
}

/// Children go along with a window that draws over them.
bool IncludesChildren(const Window& window, UINT flags) {
    if (flags & RDW_NOCHILDREN) return false;
    return flags & RDW_ALLCHILDREN || !(window.style & WS_CLIPCHILDREN);
}

void InvalidateChildren(Window& window, const Region& area, UINT flags) {
    for (Window* child : window.children) {
        if (!child->IsVisible()) continue;
        Region part(FrameOnScreen(*child));
        if (!part.Intersect(area).IsEmpty()) Invalidate(*child, part, flags);
    }
}

/// What this window painted lies over see-through windows above it, so these paint once more.
void InvalidateSeeThroughAbove(const Window& window, const Region& painted) {
    for (const Window* step = &window; !IsTopLevel(*step); step = step->parent) {
        for (Window* sibling : step->parent->children) {
            if (sibling == step) break;
            if (!sibling->IsVisible() || !(sibling->exStyle & WS_EX_TRANSPARENT)) continue;
            Region part(FrameOnScreen(*sibling));
            if (!part.Intersect(painted).IsEmpty())
                Invalidate(*sibling, part, RDW_INVALIDATE | RDW_ERASE | RDW_ALLCHILDREN);
        }
    }
}

void Validate(Window& window, const Region& area) {
    const POINT origin = ClientOrigin(window);
    window.update.Subtract(Region(area).Offset(-origin.x, -origin.y));
    if (window.update.IsEmpty()) window.mustErase = false;
}

/// Parts of the region that have been covered or hidden since need no painting any more.
Region TakeVisibleUpdate(Window& window) {
    const POINT origin = ClientOrigin(window);
    Region update = std::exchange(window.update, {});
    return update.Offset(origin.x, origin.y).Intersect(VisibleRegion(window, WindowPart::Client));
}

void PaintFrameIfNeeded(Window& window) {
    if (window.frameUpdate.IsEmpty()) return;
    const MarksAreAway marks;
    const PaintingGoesOn painting;  // it shows with what lies inside
    const RECT frame = FrameOnScreen(window);
    const Region update = std::exchange(window.frameUpdate, {}).Offset(frame.left, frame.top);
    const HRGN region = NewRegionHandle(update);
    Send(window, WM_NCPAINT, reinterpret_cast<WPARAM>(region));
    DeleteObject(region);
}

/// True when the background is still to be drawn.
bool Erase(Window& window, HDC dc) {
    if (!std::exchange(window.mustErase, false)) return false;
    return Send(window, WM_ERASEBKGND, reinterpret_cast<WPARAM>(dc)) == 0;
}

/// From the top of the order down, but see-through windows after what lies below them.
std::vector<Window*> InPaintingOrder(const Window& window) {
    std::vector<Window*> children = window.children;
    const auto seeThrough = std::ranges::stable_partition(
        children, [](const Window* child) { return !(child->exStyle & WS_EX_TRANSPARENT); });
    std::ranges::reverse(seeThrough);
    return children;
}

Window* FindToPaint(Window& window) {
    if (!window.IsVisible() || window.isRedrawOff || window.style & WS_MINIMIZE) return nullptr;
    PaintFrameIfNeeded(window);
    if (window.isDestroyed) return nullptr;
    if (!window.update.IsEmpty()) return &window;
    if (window.children.empty()) return nullptr;
    for (Window* child : InPaintingOrder(window))
        if (Window* found = child->isDestroyed ? nullptr : FindToPaint(*child)) return found;
    return nullptr;
}

Region AreaOf(const Window& window, const RECT* rectangle, HRGN region, UINT flags) {
    const POINT origin = ClientOrigin(window);
    if (region) return Region(RegionFromHandle(region)).Offset(origin.x, origin.y);
    if (rectangle) return Region(Moved(*rectangle, origin.x, origin.y));
    return Region(flags & RDW_FRAME ? FrameOnScreen(window) : ClientOnScreen(window));
}

}  // namespace

void Invalidate(Window& window, const Region& area, UINT flags) {
    if (!window.IsVisible()) return;
    InvalidateClient(window, area, flags);
    if (flags & RDW_FRAME) InvalidateFrame(window, area);
    if (IncludesChildren(window, flags)) InvalidateChildren(window, area, flags | RDW_FRAME);
}

void PaintNow(Window& window, UINT flags) {
    if (window.isDestroyed || !window.IsVisible() || window.isRedrawOff) return;
    const PaintingGoesOn painting;
    PaintFrameIfNeeded(window);
    if (!window.update.IsEmpty()) Send(window, WM_PAINT);
    if (flags & RDW_NOCHILDREN || window.isDestroyed) return;
    for (Window* child : InPaintingOrder(window)) PaintNow(*child, flags);
}

Window* FindWindowToPaint(HWND within) {
    Window* root = within ? FindWindowRecord(within) : &Desktop();
    if (root != &Desktop()) return root && IsShown(*root) ? FindToPaint(*root) : nullptr;
    const std::vector<Window*> windows = root->children;
    for (Window* window : windows)
        if (Window* found = window->isDestroyed ? nullptr : FindToPaint(*window)) return found;
    return nullptr;
}

HDC BeginPaint(HWND window, PAINTSTRUCT* paint) {
    *paint = {};
    return WithWindow(window, [&](Window& record) {
        LiftMarks();
        PaintFrameIfNeeded(record);
        const POINT origin = ClientOrigin(record);
        Region update = Region(record.update).Offset(origin.x, origin.y);
        if (record.mustErase) {
            const HDC dc = OpenContext(record, WindowPart::Client, &update);
            paint->fErase = Erase(record, dc);
            CloseContext(dc);
        }
        update = TakeVisibleUpdate(record);  // the erasing handler may have added to it
        if (!(record.style & WS_CLIPCHILDREN))
            InvalidateChildren(record, update, RDW_INVALIDATE | RDW_ERASE | RDW_FRAME | RDW_ALLCHILDREN);
        InvalidateSeeThroughAbove(record, update);
        paint->hdc = OpenContext(record, WindowPart::Client, &update);
        paint->rcPaint = update.IsEmpty() ? RECT{} : Moved(update.Bounds(), -origin.x, -origin.y);
        return paint->hdc;
    });
}

BOOL EndPaint(HWND, const PAINTSTRUCT* paint) {
    if (!paint->hdc) return FALSE;  // it never began
    return OnWindowThread([&] {
        CloseContext(paint->hdc);
        PutMarksBack();
        return TRUE;
    });
}

BOOL InvalidateRect(HWND window, const RECT* rectangle, BOOL erase) {
    return RedrawWindow(window, rectangle, nullptr, RDW_INVALIDATE | (erase ? RDW_ERASE : 0));
}

BOOL ValidateRect(HWND window, const RECT* rectangle) { return RedrawWindow(window, rectangle, nullptr, RDW_VALIDATE); }

BOOL UpdateWindow(HWND window) { return RedrawWindow(window, nullptr, nullptr, RDW_UPDATENOW); }

BOOL RedrawWindow(HWND window, const RECT* rectangle, HRGN region, UINT flags) {
    return WithWindow(window ? window : GetDesktopWindow(), [&](Window& record) {
        const Region area = AreaOf(record, rectangle, region, flags);
        if (flags & RDW_INVALIDATE) Invalidate(record, area, flags);
        if (flags & RDW_VALIDATE) Validate(record, area);
        if (flags & (RDW_UPDATENOW | RDW_ERASENOW)) {
            PaintNow(record, flags);
            ShowDrawing();
        }
        return TRUE;
    });
}

BOOL GetUpdateRect(HWND window, RECT* rectangle, BOOL) {
    return WithWindow(window, [&](Window& record) -> BOOL {
        const bool isEmpty = record.update.IsEmpty();
        if (rectangle) *rectangle = isEmpty ? RECT{} : record.update.Bounds();
        return !isEmpty;
    });
}
