#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "platform/screen/drawing_objects.h"
#include "platform/screen/pixels.h"
#include "platform/screen/raster.h"

// Internal to the drawing side: the state of a device context, and the act of drawing with it.

/// An object lives on while it is selected, even when its handle has been deleted.
template <typename T>
struct Selection {
    HGDIOBJ handle = nullptr;
    std::shared_ptr<T> object;
};

/// What SaveDC keeps.
struct DrawingState {
    Selection<PenObject> pen;
    Selection<BrushObject> brush;
    Selection<FontObject> font;
    COLORREF textColour = RGB(0, 0, 0);
    COLORREF backColour = RGB(255, 255, 255);
    int backMode = OPAQUE;
    int stretchMode = BLACKONWHITE;
    UINT textAlign = TA_LEFT | TA_TOP;
    POINT viewport{};
    POINT position{};
    int dashOffset = 0;                 ///< how far a dotted line has come since MoveToEx
    std::optional<Region> programClip;  ///< from the device context's own (0, 0)
};

/// "Surface coordinates" are the surface's units, whatever its scale.
struct DeviceContext : DrawingObject {
    std::shared_ptr<Surface> surface;
    Selection<BitmapObject> bitmap;  ///< of a memory device context
    POINT origin{};                  ///< where (0, 0) lies on the surface
    POINT screenOrigin{};
    Region systemClip;  ///< in surface coordinates
    DrawingState state;
    std::vector<DrawingState> saved;

    bool IsOneBit() const { return bitmap.object && bitmap.object->isOneBit; }
    int Scale() const { return surface ? surface->Scale() : ScreenScale(); }

    POINT ToSurface(int x, int y) const { return {x + state.viewport.x + origin.x, y + state.viewport.y + origin.y}; }
    RECT ToSurface(const RECT& r) const { return Moved(r, state.viewport.x + origin.x, state.viewport.y + origin.y); }

    /// Both clips together, in surface coordinates.
    Region Clip() const;
    /// The same as boxes, none without a surface. They hold until the next ClipChanged.
    const std::vector<RECT>& ClipBoxes();
    void ClipChanged() { clippedFor_ = {-1, -1}; }

    /// The pixel that a colour gives here: black or white on one-bit pictures.
    std::uint32_t PixelFor(COLORREF colour) const {
        return IsOneBit() ? BlackOrWhite(PixelOf(colour)) : PixelOf(colour);
    }

private:
    std::vector<RECT> clipBoxes_;
    SIZE clippedFor_{-1, -1};  ///< the surface's size: a window may become smaller at any time
};

std::shared_ptr<DeviceContext> FindDeviceContext(HDC dc);

/// What a pen or brush gives: one pixel everywhere, or a pattern that repeats.
struct Ink {
    bool draws = true;
    std::uint32_t pixel = 0;
    std::vector<std::uint32_t> cells;  ///< empty for a plain colour
    int width = 0, height = 0;
    POINT origin{};  ///< of the pattern, in surface coordinates

    static Ink Plain(std::uint32_t pixel) { return {.pixel = pixel}; }
    std::uint32_t At(int x, int y) const;
};

/// One drawing call on a device context, which passes on what has been drawn.
class Drawing {
public:
    explicit Drawing(HDC dc);
    explicit Drawing(std::shared_ptr<DeviceContext> dc);
    ~Drawing();
    Drawing(const Drawing&) = delete;
    Drawing& operator=(const Drawing&) = delete;

    explicit operator bool() const { return dc_ != nullptr; }
    DeviceContext* operator->() const { return dc_.get(); }
    DeviceContext& operator*() const { return *dc_; }

    Ink InkOf(const BrushObject* brush) const;

    // Areas and spans are in surface coordinates.
    void Fill(const RECT& area, const Ink& ink, RasterOperation operation = CopyPattern);
    /// Calls `draw` with each visible part of the area.
    template <typename Draw>
    void ForEachVisible(const RECT& area, Draw&& draw) {
        for (const RECT& box : dc_->ClipBoxes()) {
            if (box.top >= area.bottom) break;  // they are sorted by rows
            const RECT part = Common(box, area);
            if (IsEmpty(part)) continue;
            AddDrawn(part);
            draw(part);
        }
    }

private:
    void AddDrawn(const RECT& part) { drawn_ = IsEmpty(drawn_) ? part : CommonBox(drawn_, part); }

    std::shared_ptr<DeviceContext> dc_;
    RECT drawn_{};
};
