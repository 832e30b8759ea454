#include "platform/window/screen_picture.h"

#include <algorithm>

#include "platform/screen/pixels.h"
#include "platform/window/backend.h"
#include "platform/window/top_level.h"

namespace {

void CopyWindow(const Window& window, const RECT& area, Surface& picture) {
    const RECT place = SurfaceArea(window);
    Region shown(Common(place, area));
    if (window.shape) shown.Intersect(Region(*window.shape).Offset(window.frame.left, window.frame.top));
    const int scale = picture.Scale();
    for (const RECT& part : shown.Rectangles()) {
        const RECT from = Scaled(Moved(part, -place.left, -place.top), scale);
        const RECT to = Scaled(Moved(part, -area.left, -area.top), scale);
        for (int y = 0; y < from.bottom - from.top; ++y) {
            const std::uint32_t* const row = window.surface->Row(from.top + y);
            std::copy(row + from.left, row + from.right, picture.Row(to.top + y) + to.left);
        }
    }
}

void CopyOurWindows(const RECT& area, Surface& picture) {
    std::fill_n(picture.Pixels(), static_cast<std::size_t>(picture.Stride()) * picture.Height() * picture.Scale(),
                PixelOf(GetSysColor(COLOR_BACKGROUND)));
    const std::vector<Window*>& windows = Desktop().children;
    for (auto window = windows.rbegin(); window != windows.rend(); ++window)
        if ((*window)->surface && (*window)->IsVisible() && !((*window)->style & WS_MINIMIZE))
            CopyWindow(**window, area, picture);
}

}  // namespace

std::shared_ptr<Surface> PictureOfScreen(RECT& area) {
    return OnWindowThread([&] {
        area = Common(area, Desktop().frame);
        if (IsEmpty(area)) area = {};
        auto picture = std::make_shared<Surface>(area.right - area.left, area.bottom - area.top, Backend().Scale());
        if (!IsEmpty(area) && !Backend().ReadScreen(area, *picture)) CopyOurWindows(area, *picture);
        return picture;
    });
}
