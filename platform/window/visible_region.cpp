#include "platform/window/painting.h"
#include "platform/window/top_level.h"

// Where a window shows. Nothing here sends a message or keeps a state.

namespace {

bool CanBeSeen(const Window& window) {
    for (const Window* step = &window; step; step = step->parent)
        if (!step->IsVisible() || step->isRedrawOff || step->style & WS_MINIMIZE) return false;
    return true;
}

Region ShapeOnScreen(const Window& window) {
    const RECT frame = FrameOnScreen(window);
    Region region(frame);
    if (window.shape) region.Intersect(Region(*window.shape).Offset(frame.left, frame.top));
    return region;
}

/// See-through windows are never cut out of what lies below them.
bool Covers(const Window& window) { return window.IsVisible() && !(window.exStyle & WS_EX_TRANSPARENT); }

/// What is left of it within the ancestors, under the siblings that each of them asks to be spared.
void CutToAncestors(const Window& window, Region& region) {
    for (const Window* step = &window; !IsTopLevel(*step); step = step->parent) {
        region.Intersect(Region(ClientOnScreen(*step->parent)));
        if (!(step->style & WS_CLIPSIBLINGS)) continue;
        for (const Window* sibling : step->parent->children) {
            if (sibling == step) break;
            if (Covers(*sibling)) region.Subtract(ShapeOnScreen(*sibling));
        }
    }
    region.Intersect(Region(SurfaceArea(TopLevelOf(window))));
}

}  // namespace

Region VisibleWithChildren(const Window& window) {
    if (!window.parent || !CanBeSeen(window)) return {};
    Region region = ShapeOnScreen(window);
    CutToAncestors(window, region);
    return region;
}

Region VisibleRegion(const Window& window, WindowPart part) {
    Region region = VisibleWithChildren(window);
    if (part == WindowPart::Frame) return region;
    region.Intersect(Region(ClientOnScreen(window)));
    if (!(window.style & WS_CLIPCHILDREN) || region.IsEmpty()) return region;
    for (const Window* child : window.children)
        if (Covers(*child)) region.Subtract(ShapeOnScreen(*child));
    return region;
}
