#include "platform/window/backends/sdl/cursors.h"

#include <algorithm>

#include "platform/screen/icon_image.h"

namespace {

/// -1 for cursors that desktops don't have.
int DesktopCursor(int id) {
    switch (id) {
        case IDC_ARROW:
            return SDL_SYSTEM_CURSOR_ARROW;
        case IDC_IBEAM:
            return SDL_SYSTEM_CURSOR_IBEAM;
        case IDC_WAIT:
            return SDL_SYSTEM_CURSOR_WAIT;
        case IDC_CROSS:
            return SDL_SYSTEM_CURSOR_CROSSHAIR;
        case IDC_SIZENWSE:
            return SDL_SYSTEM_CURSOR_SIZENWSE;
        case IDC_SIZENESW:
            return SDL_SYSTEM_CURSOR_SIZENESW;
        case IDC_SIZEWE:
            return SDL_SYSTEM_CURSOR_SIZEWE;
        case IDC_SIZENS:
            return SDL_SYSTEM_CURSOR_SIZENS;
        case IDC_SIZEALL:
            return SDL_SYSTEM_CURSOR_SIZEALL;
        case IDC_NO:
            return SDL_SYSTEM_CURSOR_NO;
        case IDC_HAND:
            return SDL_SYSTEM_CURSOR_HAND;
        case IDC_APPSTARTING:
            return SDL_SYSTEM_CURSOR_WAITARROW;
        default:
            return -1;
    }
}

/// Icons hold their colours multiplied by the opacity. What would invert the ground becomes a plain colour.
std::uint32_t Unmultiplied(std::uint32_t pixel) {
    const std::uint32_t opacity = pixel >> 24;
    if (opacity == 0) return pixel ? 0xFF000000 : 0;
    const auto part = [&](int shift) { return std::min(0xFFu, (pixel >> shift & 0xFF) * 0xFF / opacity) << shift; };
    return opacity << 24 | part(16) | part(8) | part(0);
}

SurfaceHandle PictureOf(const IconImage& image) {
    const int width = image.Stride(), height = image.size.cy * image.scale;
    SurfaceHandle picture(SDL_CreateRGBSurfaceWithFormat(0, width, height, 32, SDL_PIXELFORMAT_ARGB8888));
    if (!picture) return picture;
    for (int y = 0; y < height; ++y) {
        const auto source = image.pixels.begin() + std::ptrdiff_t{y} * width;
        auto* row = reinterpret_cast<std::uint32_t*>(static_cast<std::uint8_t*>(picture->pixels) + y * picture->pitch);
        std::transform(source, source + width, row, Unmultiplied);
    }
    return picture;
}

}  // namespace

SurfaceHandle PictureOfIcon(HICON icon, int scale) {
    const std::shared_ptr<const IconImage> image = ImageOfIcon(icon, {}, scale);
    return image ? PictureOf(*image) : nullptr;
}

CursorSet::CursorHandle CursorSet::Make(HCURSOR cursor, int scale) {
    if (const int known = DesktopCursor(SystemCursorId(cursor)); known >= 0)
        return CursorHandle(SDL_CreateSystemCursor(static_cast<SDL_SystemCursor>(known)));
    const std::shared_ptr<const IconImage> image = ImageOfIcon(cursor, {}, scale);
    const SurfaceHandle picture = image ? PictureOf(*image) : nullptr;
    if (!picture) return nullptr;
    return CursorHandle(SDL_CreateColorCursor(picture.get(), image->hotspot.x * scale, image->hotspot.y * scale));
}

void CursorSet::Show(HCURSOR cursor, int scale) {
    SDL_ShowCursor(cursor ? SDL_ENABLE : SDL_DISABLE);
    if (!cursor) return;
    CursorHandle& made = made_[cursor];
    if (!made) made = Make(cursor, scale);
    if (made) SDL_SetCursor(made.get());
}
