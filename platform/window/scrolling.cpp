#include "platform/window/moved_picture.h"
#include "platform/window/painting.h"
#include "platform/window/top_level.h"

namespace {

/// What waits to be painted inside the area goes along with its pixels.
void ScrollUpdate(Window& window, const Region& area, int x, int y) {
    Region moved = window.update;
    moved.Intersect(area).Offset(x, y).Intersect(area);
    window.update.Subtract(area).Unite(moved);
}

}  // namespace

int ScrollWindowEx(HWND window, int x, int y, const RECT* scroll, const RECT* clip, HRGN uncoveredRegion,
                   RECT* uncoveredBox, UINT flags) {
    return WithWindow(window, [&](Window& record) {
        const POINT origin = ClientOrigin(record);
        Region area(ClientOnScreen(record));
        if (scroll) area.Intersect(Region(Moved(*scroll, origin.x, origin.y)));
        if (clip) area.Intersect(Region(Moved(*clip, origin.x, origin.y)));

        const PaintingGoesOn painting;  // until the uncovered part has been painted
        const MarksAreAway marks;
        Region visible = VisibleRegion(record, WindowPart::Client);
        visible.Intersect(area);
        Region kept = visible;
        kept.Offset(x, y).Intersect(visible);
        Region uncovered = visible;
        uncovered.Subtract(kept);

        Window& topLevel = TopLevelOf(record);
        const RECT surface = SurfaceArea(topLevel);
        if (topLevel.surface) MovePixels(*topLevel.surface, kept.Offset(-surface.left, -surface.top), x, y);
        ScrollUpdate(record, area.Offset(-origin.x, -origin.y), x, y);
        if (flags & SW_INVALIDATE) Invalidate(record, uncovered, RDW_INVALIDATE | (flags & SW_ERASE ? RDW_ERASE : 0));

        const HRGN result = NewRegionHandle(uncovered.Offset(-origin.x, -origin.y));
        RECT box;
        const int kind = GetRgnBox(result, &box);
        if (uncoveredBox) *uncoveredBox = box;
        if (uncoveredRegion) CombineRgn(uncoveredRegion, result, nullptr, RGN_COPY);
        DeleteObject(result);
        return kind;
    });
}
