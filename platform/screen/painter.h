#pragma once

#include <initializer_list>
#include <memory>
#include <span>

#include "platform/screen/gdi.h"

// Smooth shapes for the layer's own controls. What the program draws itself keeps to gdi.h and its exact pixels.

/// Colours of the family that no system index stands for.
namespace look {
constexpr COLORREF Hover = RGB(223, 230, 242);
constexpr COLORREF Pressed = RGB(203, 215, 236);
constexpr COLORREF GridLine = RGB(228, 231, 235);
constexpr COLORREF Done = RGB(159, 192, 242);  ///< the finished part of a progress bar
constexpr COLORREF FocusRing = RGB(141, 178, 236);
constexpr COLORREF HoverEdge = RGB(143, 176, 230);
constexpr COLORREF PressedEdge = RGB(126, 163, 224);
constexpr COLORREF FieldTopEdge = RGB(164, 171, 181);
constexpr COLORREF Thumb = RGB(170, 178, 189);
constexpr COLORREF Glyph = RGB(63, 71, 82);
constexpr COLORREF GreyGlyph = RGB(180, 186, 195);
constexpr double Radius = 3.5;  ///< of buttons and menus; fields have 2
}  // namespace look

struct PointF {
    double x, y;
};

enum class Side { Left, Up, Right, Down };

/// Draws into a device context within its clip, at the scale of its surface. Coordinates are the device context's.
/// Whole numbers lie between pixels: a line of width 1 is crisp at 0.5.
class Painter {
public:
    explicit Painter(HDC dc);
    /// For pictures with transparent parts: premultiplied 0xAARRGGBB pixels of a size in units.
    Painter(std::uint32_t* pixels, SIZE size, int scale);
    ~Painter();
    Painter(const Painter&) = delete;
    Painter& operator=(const Painter&) = delete;

    void Fill(const RECT& area, double radius, COLORREF colour);
    void FillShaded(const RECT& area, double radius, COLORREF top, COLORREF bottom);
    /// A line along the inner side of the rectangle.
    void Edge(const RECT& area, double radius, COLORREF colour, double width = 1);
    /// The focus of every control: two soft pixels along its edge.
    void FocusRing(const RECT& area, double radius = look::Radius);
    /// What a floating rectangle casts around itself, up to 16 units far. Paint the rectangle afterwards.
    void Shadow(const RECT& area, double radius = look::Radius);
    void Disc(PointF centre, double radius, COLORREF colour);
    void Ring(PointF centre, double radius, COLORREF colour, double width = 1);

    // Glyphs: round ends, 1.5 wide.
    void Stroke(std::initializer_list<PointF> points, COLORREF colour, double width = 1.5);
    /// From one angle to another, clockwise from the right, in degrees.
    void Arc(PointF centre, double radius, double from, double to, COLORREF colour, double width = 1.5);
    void FillShape(std::span<const PointF> points, COLORREF colour);
    void CheckMark(const RECT& area, COLORREF colour);  ///< in its middle, 9 units wide
    void Chevron(const RECT& area, Side pointsTo, COLORREF colour, double size = 8);
    void Cross(const RECT& area, COLORREF colour, double size = 8);

private:
    struct State;
    std::unique_ptr<State> state_;
};
