#include "platform/window/moved_picture.h"

#include <algorithm>
#include <cstring>

#include "platform/window/painting.h"
#include "platform/window/place.h"
#include "platform/window/top_level.h"

namespace {

void MoveRectangle(Surface& surface, const RECT& target, int x, int y) {
    const int scale = surface.Scale();
    const RECT to = Scaled(target, scale);
    const std::size_t bytes = static_cast<std::size_t>(to.right - to.left) * sizeof(std::uint32_t);
    const int rows = to.bottom - to.top;
    for (int i = 0; i < rows; ++i) {
        const int row = y > 0 ? to.bottom - 1 - i : to.top + i;
        std::memmove(surface.Row(row) + to.left, surface.Row(row - y * scale) + to.left - x * scale, bytes);
    }
    surface.AddDamage(target);
}

}  // namespace

void MovePixels(Surface& surface, const Region& target, int x, int y) {
    if (x == 0 && y == 0) return;
    const RECT bounds{0, 0, surface.Width(), surface.Height()};
    Region inside = target;
    inside.Intersect(Region(bounds)).Intersect(Region(bounds).Offset(x, y));
    // In the order in which no rectangle overwrites what another one still needs.
    std::vector<RECT> rectangles = inside.Rectangles();
    std::ranges::sort(rectangles, [&](const RECT& a, const RECT& b) {
        if (a.top != b.top) return y > 0 ? a.top > b.top : a.top < b.top;
        return x > 0 ? a.left > b.left : a.left < b.left;
    });
    for (const RECT& rectangle : rectangles) MoveRectangle(surface, rectangle, x, y);
}

MovedPicture::MovedPicture(Window& window) : window_(window), before_(LookOf(window)) {}

MovedPicture::Look MovedPicture::LookOf(const Window& window) {
    Look look{.visible = VisibleWithChildren(window)};
    if (look.visible.IsEmpty()) return look;
    const RECT area = SurfaceArea(TopLevelOf(window));
    look.surfaceOrigin = {area.left, area.top};
    look.frame = Moved(FrameOnScreen(window), -area.left, -area.top);
    look.client = Moved(ClientOnScreen(window), -area.left, -area.top);
    look.visible.Offset(-area.left, -area.top);
    look.undisturbed = look.visible;
    if (IsTopLevel(window)) return look;
    const POINT parent = ClientOrigin(*window.parent);
    for (const Window* sibling : window.parent->children)
        if (sibling != &window && sibling->IsVisible())
            look.undisturbed.Subtract(Region(Moved(sibling->frame, parent.x - area.left, parent.y - area.top)));
    return look;
}

Region MovedPicture::KeepPixels(const Look& now, UINT positionFlags) {
    const Surface* surface = TopLevelOf(window_).surface.get();
    if (!surface || positionFlags & SWP_NOCOPYBITS || now.visible.IsEmpty()) return {};
    const UINT classStyle = window_.type->description.style;
    const SIZE size = SizeOf(now.client), oldSize = SizeOf(before_.client);
    if ((size.cx != oldSize.cx && classStyle & CS_HREDRAW) || (size.cy != oldSize.cy && classStyle & CS_VREDRAW))
        return {};

    // A frame of another size is drawn anew, and the client area stays at its upper left corner.
    const bool keepsFrame = IsSameSize(now.frame, before_.frame) && IsSameSize(now.client, before_.client) &&
                            !(positionFlags & SWP_FRAMECHANGED);
    const RECT& from = keepsFrame ? before_.frame : before_.client;
    const RECT& to = keepsFrame ? now.frame : now.client;
    const int x = to.left - from.left, y = to.top - from.top;
    const bool staysPut = x == 0 && y == 0;
    Region kept = staysPut ? before_.visible : before_.undisturbed;
    kept.Intersect(Region(from)).Offset(x, y).Intersect(Region(to));
    kept.Intersect(staysPut ? now.visible : now.undisturbed);
    // A surface that has become smaller has lost what lay further out.
    kept.Intersect(Region(RECT{0, 0, surface->Width(), surface->Height()}).Offset(x, y));
    MovePixels(*TopLevelOf(window_).surface, kept, x, y);
    return kept;
}

void MovedPicture::Settle(UINT positionFlags) {
    if (positionFlags & SWP_NOREDRAW) return;
    const Look now = LookOf(window_);
    const Region kept = KeepPixels(now, positionFlags);

    Region fresh = now.visible;
    fresh.Subtract(kept).Offset(now.surfaceOrigin.x, now.surfaceOrigin.y);
    if (!fresh.IsEmpty()) Invalidate(window_, fresh, RDW_INVALIDATE | RDW_ERASE | RDW_FRAME | RDW_ALLCHILDREN);

    if (IsTopLevel(window_)) return;
    Region uncovered = before_.visible;
    uncovered.Subtract(now.visible).Offset(before_.surfaceOrigin.x, before_.surfaceOrigin.y);
    if (!uncovered.IsEmpty()) Invalidate(*window_.parent, uncovered, RDW_INVALIDATE | RDW_ERASE | RDW_ALLCHILDREN);
}
