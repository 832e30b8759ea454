#pragma once

#include <memory>
#include <vector>

#include "platform/screen/gdi.h"

// What the window side builds on: pixels in memory, regions, and device contexts that draw into them.

struct pixman_region32;

/// A set of pixels as a list of rectangles.
class Region {
public:
    Region();
    explicit Region(const RECT& rectangle);
    explicit Region(const std::vector<RECT>& rectangles);
    Region(const Region& other);
    Region(Region&& other) noexcept;
    ~Region();
    Region& operator=(const Region& other);
    Region& operator=(Region&& other) noexcept;

    Region& Unite(const Region& other);
    Region& Intersect(const Region& other);
    Region& Subtract(const Region& other);
    Region& Offset(int x, int y);

    bool IsEmpty() const;
    RECT Bounds() const;
    bool Contains(POINT point) const;
    bool Intersects(const RECT& rectangle) const;
    bool Covers(const RECT& rectangle) const;
    std::vector<RECT> Rectangles() const;
    bool operator==(const Region& other) const;

private:
    pixman_region32* Data() const;

    // The library's record itself, without its header: regions are made and copied for every paint.
    alignas(8) mutable std::byte data_[24];
};

/// The region that a handle stands for; the handle stays the caller's.
const Region& RegionFromHandle(HRGN handle);
HRGN NewRegionHandle(Region region);

/// One readable picture of 32-bit pixels (0x00RRGGBB): a top-level window with all its children, or a bitmap.
/// Sizes are in units of 1/96 inch; `scale` pixels stand for each, both ways.
class Surface {
public:
    Surface(int width, int height, int scale = 1);

    int Width() const { return width_; }
    int Height() const { return height_; }
    int Scale() const { return scale_; }
    int Stride() const { return width_ * scale_; }  ///< in pixels
    std::uint32_t* Pixels() { return pixels_.data(); }
    const std::uint32_t* Pixels() const { return pixels_.data(); }
    /// The pixel at a place given in units.
    std::uint32_t PixelAt(int x, int y) const {
        return pixels_[static_cast<std::size_t>(y) * scale_ * Stride() + x * scale_];
    }
    /// Rows are those of pixels.
    std::uint32_t* Row(int y) { return pixels_.data() + static_cast<std::size_t>(y) * Stride(); }
    const std::uint32_t* Row(int y) const { return pixels_.data() + static_cast<std::size_t>(y) * Stride(); }

    /// Keeps what both sizes share; the rest is undefined until painted.
    void Resize(int width, int height);

    /// What was drawn since the last call: the backend shows it.
    Region TakeDamage();
    void AddDamage(const RECT& rectangle);

private:
    int width_ = 0, height_ = 0, scale_ = 1;
    std::vector<std::uint32_t> pixels_;
    std::vector<RECT> damage_;
};

/// Size and scale of the screen: what device contexts without a surface tell, and what bitmaps are made for.
void SetScreen(SIZE size, int scale);
SIZE ScreenSize();
int ScreenScale();

/// What device contexts without a surface copy from: the pixels of the screen in an area, which is narrowed to what
/// there is. The window side knows them.
using ScreenReader = std::shared_ptr<Surface> (*)(RECT& area);
void SetScreenReader(ScreenReader reader);
std::shared_ptr<Surface> ReadScreen(RECT& area);

LOGFONT InterfaceFont(int weight = FW_NORMAL);  ///< the interface typeface at 8 points

/// A device context that draws into a surface: `origin` is where its (0, 0) lies, `clip` the part it may
/// touch, both in the surface's coordinates. `screenOrigin` is where (0, 0) lies on the screen. Without a
/// surface it measures and draws nothing. It begins in the state of a fresh device context.
HDC CreateSurfaceDC(std::shared_ptr<Surface> surface, POINT origin, const Region& clip, POINT screenOrigin);
/// A window's device context may be kept while windows change; this moves it along.
void UpdateSurfaceDC(HDC dc, POINT origin, const Region& clip, POINT screenOrigin);

/// For tests and pictures: the surface as a PNG file (native path).
bool WriteSurfacePng(const Surface& surface, const char* path);
