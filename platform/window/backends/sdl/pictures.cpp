#include "platform/window/backends/sdl/pictures.h"

#include <algorithm>
#include <vector>

#include "platform/screen/pixels.h"
#include "platform/window/backends/sdl/cursors.h"
#include "platform/window/backends/sdl/x11_window.h"

namespace {

constexpr Uint32 SecondReportMilliseconds = 150;

/// Where a part of the window looks otherwise than on the screen. A list is painted as a whole when one of its rows has
/// changed, and over ssh -X it would take a second to get there.
RECT ChangedPart(const Surface& surface, const SDL_Surface& shown, const RECT& part) {
    RECT changed{};
    for (int y = part.top; y < part.bottom; ++y) {
        const std::uint32_t* const now = surface.Row(y);
        const auto* const before =
            reinterpret_cast<const std::uint32_t*>(static_cast<const BYTE*>(shown.pixels) + y * shown.pitch);
        const auto differs = [&](int x) { return ((now[x] ^ before[x]) & 0xFFFFFF) != 0; };
        int left = part.left, right = part.right;
        while (left < right && !differs(left)) ++left;
        while (left < right && !differs(right - 1)) --right;
        const RECT row{left, y, right, y + 1};
        if (left < right) changed = IsEmpty(changed) ? row : CommonBox(changed, row);
    }
    return changed;
}

}  // namespace

void SdlPictures::Prepare(SdlWindow& window, const Surface& surface) const {
    if (surface.Width() <= 0 || surface.Height() <= 0) return;
    x11::SetBackground(display_, window.id, surface.Pixels(), surface.Stride(), surface.Height() * surface.Scale());
    window.isPrepared = true;
    window.preparedUntil = SDL_GetTicks() + SizeAnswerMilliseconds;
}

/// Until then the old place would show a part of the new picture.
bool SdlPictures::AwaitsSize(SdlWindow& window, const Surface& surface, const SDL_Surface& target) const {
    if (!window.isPrepared) return false;
    const bool fits = target.w == surface.Stride() && target.h == surface.Height() * surface.Scale();
    if (!fits && !SDL_TICKS_PASSED(SDL_GetTicks(), window.preparedUntil)) return true;
    window.isPrepared = false;
    x11::SetBackground(display_, window.id, nullptr, 0, 0);
    return false;
}

bool SdlPictures::Present(SdlWindow& window, const Surface& surface, const Region& damage) {
    SDL_Surface* const target = SDL_GetWindowSurface(window.window);
    if (!target) return true;
    if (AwaitsSize(window, surface, *target)) return false;
    const SurfaceHandle source(SDL_CreateRGBSurfaceWithFormatFrom(
        const_cast<std::uint32_t*>(surface.Pixels()), surface.Stride(), surface.Height() * surface.Scale(), 32,
        surface.Stride() * static_cast<int>(sizeof(std::uint32_t)), SDL_PIXELFORMAT_RGB888));
    // The picture comes as a whole when the server has lost it.
    const bool isWhole = Covers(damage.Bounds(), {0, 0, surface.Width(), surface.Height()});
    const bool isKnown =
        !isWhole && target->format->BytesPerPixel == sizeof(std::uint32_t) && target->format->Rmask == 0xFF0000;
    // On fine screens the window may be a pixel larger: what is there goes on to its edge.
    SDL_Rect rest{target->w - source->w, target->h - source->h, 0, 0};
    const bool hasRest = isWhole && std::max(rest.x, rest.y) > 0 && std::max(rest.x, rest.y) < scale_;
    if (hasRest) SDL_BlitSurface(source.get(), nullptr, target, &rest);
    std::vector<SDL_Rect> drawn;
    SDL_Rect all{};
    for (const RECT& r : damage.Rectangles()) {
        RECT pixels = Common(Scaled(r, scale_), {0, 0, target->w, target->h});
        if (isKnown) pixels = ChangedPart(surface, *target, pixels);
        SDL_Rect part{pixels.left, pixels.top, pixels.right - pixels.left, pixels.bottom - pixels.top};
        SDL_Rect placed = part;
        SDL_BlitSurface(source.get(), &part, target, &placed);
        if (placed.w <= 0 || placed.h <= 0) continue;
        drawn.push_back(placed);
        SDL_UnionRect(&all, &placed, &all);
    }
    if (drawn.empty()) return true;
    if (hasRest) drawn.assign(1, {0, 0, target->w, target->h});
    SDL_UpdateWindowSurfaceRects(window.window, drawn.data(), static_cast<int>(drawn.size()));
    drawnParts_.push_back(
        {window.Number(), {all.x, all.y, all.x + all.w, all.y + all.h}, SDL_GetTicks() + SecondReportMilliseconds});
    return true;
}

void SdlPictures::ReportAgain() {
    while (!drawnParts_.empty() && SDL_TICKS_PASSED(SDL_GetTicks(), drawnParts_.front().reportAt)) {
        const DrawnPart& part = drawnParts_.front();
        if (const SdlWindow* window = SdlWindow::Find(part.window)) x11::ReportDrawn(display_, window->id, part.area);
        drawnParts_.pop_front();
    }
}

std::optional<std::chrono::milliseconds> SdlPictures::TimeToNextReport() const {
    if (drawnParts_.empty()) return std::nullopt;
    const auto left = static_cast<Sint32>(drawnParts_.front().reportAt - SDL_GetTicks());
    return std::chrono::milliseconds(std::max(left, 0));
}
