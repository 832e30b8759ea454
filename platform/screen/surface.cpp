/*
 * Holds the pixels of surfaces with the record of what was drawn on them, and the settings of the
 * one screen. Drawing code reports rectangles through AddDamage, which clips and joins them;
 * TakeDamage hands them over as a region and starts afresh. Sizes and damage are in units, while
 * rows and strides count pixels, so the scale enters wherever memory is touched.
 */
#include "platform/screen/surface.h"

#include <cairo.h>

#include <algorithm>
#include <atomic>
#include <cstring>

#include "platform/screen/pixels.h"

namespace {

// Beyond this many rectangles their common box costs the desktop less than the list.
constexpr std::size_t MaximumDamageRectangles = 4096;

struct Screen {
    std::atomic<int> width{1280}, height{1024}, scale{1};
    std::atomic<ScreenReader> reader{nullptr};
};
// Initialised at compile time, so other static initialisers may already use it.
constinit Screen screen;

std::size_t PixelCount(int width, int height, int scale) {
    // The cast comes first, so the whole product is computed in std::size_t.
    return static_cast<std::size_t>(width) * scale * height * scale;
}

}  // namespace

void SetScreen(SIZE size, int scale) {
    screen.width = size.cx;
    screen.height = size.cy;
    screen.scale = std::max(scale, 1);
}

SIZE ScreenSize() { return {screen.width, screen.height}; }

int ScreenScale() { return screen.scale; }

void SetScreenReader(ScreenReader reader) { screen.reader = reader; }

std::shared_ptr<Surface> ReadScreen(RECT& area) {
    // Loaded once, so that the test and the call use the same reader.
    const ScreenReader reader = screen.reader;
    return reader ? reader(area) : nullptr;
}

Surface::Surface(int width, int height, int scale)
    : width_(std::max(width, 0)),
      height_(std::max(height, 0)),
      scale_(std::max(scale, 1)),
      pixels_(PixelCount(width_, height_, scale_)) {}

void Surface::Resize(int width, int height) {
    if (width == width_ && height == height_) return;
    Surface resized(width, height, scale_);
    // Rows are copied one by one because the strides differ. Going from 100 to 150 units at scale
    // 2, they are 200 and 300 pixels, and 800 bytes of each row are kept.
    const std::size_t sharedBytes = sizeof(std::uint32_t) * std::min(Stride(), resized.Stride());
    const int sharedRows = std::min(height_, resized.height_) * scale_;
    if (sharedBytes != 0)
        for (int y = 0; y < sharedRows; ++y) std::memcpy(resized.Row(y), Row(y), sharedBytes);
    width_ = resized.width_;
    height_ = resized.height_;
    pixels_.swap(resized.pixels_);
    damage_.assign(1, {0, 0, width_, height_});
}

void Surface::AddDamage(const RECT& rectangle) {
    const RECT inside = Common(rectangle, {0, 0, width_, height_});
    if (IsEmpty(inside)) return;
    if (!damage_.empty()) {
        RECT& last = damage_.back();
        if (Covers(last, inside)) return;
        // Rows are mostly drawn cell by cell.
        if (last.top == inside.top && last.bottom == inside.bottom && inside.left <= last.right &&
            last.left <= inside.right) {
            // Both cover the same rows and touch or overlap, so their box adds nothing undrawn:
            // columns 0 to 8 and 8 to 16 become 0 to 16.
            last = CommonBox(last, inside);
            return;
        }
    }
    if (damage_.size() >= MaximumDamageRectangles) {
        RECT box = inside;
        for (const RECT& other : damage_) box = CommonBox(box, other);
        damage_.assign(1, box);
        return;
    }
    damage_.push_back(inside);
}

Region Surface::TakeDamage() {
    Region damage(damage_);
    damage_.clear();
    return damage;
}

bool WriteSurfacePng(const Surface& surface, const char* path) {
    cairo_surface_t* picture = cairo_image_surface_create_for_data(
        reinterpret_cast<unsigned char*>(const_cast<std::uint32_t*>(surface.Pixels())), CAIRO_FORMAT_RGB24,
        surface.Stride(), surface.Height() * surface.Scale(),
        surface.Stride() * static_cast<int>(sizeof(std::uint32_t)));
    const cairo_status_t status = cairo_surface_write_to_png(picture, path);
    cairo_surface_destroy(picture);
    return status == CAIRO_STATUS_SUCCESS;
}
