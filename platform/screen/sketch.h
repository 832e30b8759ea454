/*
 * Turns drawing steps given in a fixed grid into the pixels of an icon. A Sketch owns both the
 * image and a Painter that works directly on the image's pixels. The drawing methods multiply
 * places, radii and widths by one common factor and pass them on. Finish ends the painter and
 * gives the image away, so it must be the last call.
 */
#pragma once

#include <array>
#include <vector>

#include "platform/screen/icon_image.h"
#include "platform/screen/painter.h"

// Internal to the layer: icons that code draws.

namespace icon_colours {
constexpr COLORREF White = RGB(255, 255, 255);
constexpr COLORREF Ink = RGB(27, 31, 36);
constexpr COLORREF Blue = RGB(44, 107, 214);
constexpr COLORREF Amber = RGB(217, 134, 12);
constexpr COLORREF Red = RGB(207, 58, 58);
constexpr COLORREF Frame = RGB(118, 126, 137);
}  // namespace icon_colours

/// Draws in units of a 32 x 32 picture, whatever its real size.
class Sketch {
public:
    static constexpr int Size = 32;

    // The factor follows from the width alone. A 16 x 16 icon at scale 2 gets 32 * 32 = 1024
    // pixels and a factor of 0.5.
    Sketch(SIZE size, int scale)
        : image_{size,
                 scale,
                 {},
                 std::vector<std::uint32_t>(static_cast<std::size_t>(size.cx) * scale * size.cy * scale)},
          factor_(double(size.cx) / Size),
          painter_(std::make_unique<Painter>(image_.pixels.data(), size, scale)) {}

    // Strokes each pair of neighbouring points by itself. It needs at least one point, and closes
    // no outline unless the first point is repeated at the end.
    void Line(std::initializer_list<PointF> points, COLORREF colour, double width) {
        for (const PointF* point = points.begin(); point + 1 != points.end(); ++point)
            painter_->Stroke({At(point[0]), At(point[1])}, colour, width * factor_);
    }
    void Ring(PointF centre, double radius, COLORREF colour, double width) {
        painter_->Ring(At(centre), radius * factor_, colour, width * factor_);
    }
    void Disc(PointF centre, double radius, COLORREF colour) { painter_->Disc(At(centre), radius * factor_, colour); }
    void Arc(PointF centre, double radius, double from, double to, COLORREF colour, double width) {
        painter_->Arc(At(centre), radius * factor_, from, to, colour, width * factor_);
    }
    template <std::size_t Count>
    void Shape(const std::array<PointF, Count>& points, COLORREF colour) {
        std::array<PointF, Count> placed;
        for (std::size_t i = 0; i < Count; ++i) placed[i] = At(points[i]);
        painter_->FillShape(placed, colour);
    }
    void Box(const RECT& r, double radius, COLORREF colour) {
        // Rounds edges to whole units, which keeps them sharp: at a factor of 0.5, 6 becomes 3 and
        // 7 becomes 4.
        const auto place = [&](LONG value) { return static_cast<LONG>(value * factor_ + 0.5); };
        painter_->Fill({place(r.left), place(r.top), place(r.right), place(r.bottom)}, radius * factor_, colour);
    }

    IconImage Finish(POINT hotspot = {}) {
        // The painter holds a pointer into the pixels, so it has to go before they are moved out.
        painter_.reset();
        image_.hotspot = {static_cast<LONG>(hotspot.x * factor_), static_cast<LONG>(hotspot.y * factor_)};
        return std::move(image_);
    }

private:
    PointF At(PointF point) const { return {point.x * factor_, point.y * factor_}; }

    // Must stay ahead of the painter, whose initialiser takes the address of these pixels.
    IconImage image_;
    double factor_;
    std::unique_ptr<Painter> painter_;
};
