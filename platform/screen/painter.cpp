#include "platform/screen/painter.h"

#include <cairo.h>

#include <algorithm>
#include <cmath>
#include <numbers>

#include "platform/screen/device_context.h"

struct Painter::State {
    explicit State(HDC dc) : drawing(dc) {
        if (!drawing || drawing->ClipBoxes().empty()) return;
        Surface& target = *drawing->surface;
        Begin(target.Pixels(), {target.Width(), target.Height()}, target.Scale(), CAIRO_FORMAT_RGB24);
        for (const RECT& box : drawing->ClipBoxes())
            cairo_rectangle(context, box.left, box.top, box.right - box.left, box.bottom - box.top);
        cairo_clip(context);
        origin = drawing->ToSurface(0, 0);
        cairo_translate(context, origin.x, origin.y);
    }

    State(std::uint32_t* pixels, SIZE size, int scale) : drawing(nullptr) {
        Begin(pixels, size, scale, CAIRO_FORMAT_ARGB32);
    }

    ~State() {
        if (!context) return;
        cairo_destroy(context);
        cairo_surface_finish(picture);
        cairo_surface_destroy(picture);
        if (drawing && !IsEmpty(touched)) CleanPixels();
    }

    void Begin(std::uint32_t* pixels, SIZE size, int scale, cairo_format_t format) {
        const int width = size.cx * scale;
        picture = cairo_image_surface_create_for_data(reinterpret_cast<unsigned char*>(pixels), format, width,
                                                      size.cy * scale, width * static_cast<int>(sizeof(std::uint32_t)));
        context = cairo_create(picture);
        cairo_scale(context, scale, scale);
        cairo_set_line_cap(context, CAIRO_LINE_CAP_ROUND);
        cairo_set_line_join(context, CAIRO_LINE_JOIN_ROUND);
    }

    // The library may leave something in the unused byte, and greys in one-bit pictures.
    void CleanPixels() {
        const bool isOneBit = drawing->IsOneBit();
        drawing.ForEachVisible(touched, [&](const RECT& part) {
            const RECT pixels = Scaled(part, drawing->Scale());
            for (int y = pixels.top; y < pixels.bottom; ++y) {
                std::uint32_t* row = drawing->surface->Row(y);
                for (int x = pixels.left; x < pixels.right; ++x)
                    row[x] = isOneBit ? BlackOrWhite(row[x]) : row[x] & 0xFFFFFF;
            }
        });
    }

    void SetColour(COLORREF colour, double opacity = 1) {
        cairo_set_source_rgba(context, GetRValue(colour) / 255.0, GetGValue(colour) / 255.0, GetBValue(colour) / 255.0,
                              opacity);
    }

    void Touch(double left, double top, double right, double bottom) {
        if (left >= right || top >= bottom) return;
        const RECT box = Moved({static_cast<LONG>(std::floor(left)), static_cast<LONG>(std::floor(top)),
                                static_cast<LONG>(std::ceil(right)), static_cast<LONG>(std::ceil(bottom))},
                               origin.x, origin.y);
        touched = IsEmpty(touched) ? box : CommonBox(touched, box);
    }

    void FillPath() {
        double left, top, right, bottom;
        cairo_fill_extents(context, &left, &top, &right, &bottom);
        Touch(left, top, right, bottom);
        cairo_fill(context);
    }

    void StrokePath(double width) {
        cairo_set_line_width(context, width);
        double left, top, right, bottom;
        cairo_stroke_extents(context, &left, &top, &right, &bottom);
        Touch(left, top, right, bottom);
        cairo_stroke(context);
    }

    void RoundedPath(double left, double top, double right, double bottom, double radius) {
        radius = std::clamp(radius, 0.0, std::min(right - left, bottom - top) / 2);
        constexpr double Quarter = std::numbers::pi / 2;
        cairo_new_sub_path(context);
        cairo_arc(context, right - radius, top + radius, radius, -Quarter, 0);
        cairo_arc(context, right - radius, bottom - radius, radius, 0, Quarter);
        cairo_arc(context, left + radius, bottom - radius, radius, Quarter, 2 * Quarter);
        cairo_arc(context, left + radius, top + radius, radius, 2 * Quarter, 3 * Quarter);
        cairo_close_path(context);
    }
    void RoundedPath(const RECT& r, double radius) { RoundedPath(r.left, r.top, r.right, r.bottom, radius); }

    void Lines(std::span<const PointF> points) {
        for (const PointF& point : points) cairo_line_to(context, point.x, point.y);
    }

    Drawing drawing;  ///< none for pictures with transparent parts
    cairo_surface_t* picture = nullptr;
    cairo_t* context = nullptr;
    POINT origin{};
    RECT touched{};
};

namespace {

// Glyphs sit on whole and half units, so that their ends are alike.
PointF MiddleOf(const RECT& area) {
    return {std::floor(area.left + area.right) / 2.0, std::floor(area.top + area.bottom) / 2.0};
}

}  // namespace

Painter::Painter(HDC dc) : state_(std::make_unique<State>(dc)) {}

Painter::Painter(std::uint32_t* pixels, SIZE size, int scale) : state_(std::make_unique<State>(pixels, size, scale)) {}

Painter::~Painter() = default;

void Painter::Fill(const RECT& area, double radius, COLORREF colour) {
    if (!state_->context || IsEmpty(area)) return;
    state_->SetColour(colour);
    state_->RoundedPath(area, radius);
    state_->FillPath();
}

void Painter::FillShaded(const RECT& area, double radius, COLORREF top, COLORREF bottom) {
    if (!state_->context || IsEmpty(area)) return;
    cairo_pattern_t* shades = cairo_pattern_create_linear(0, area.top, 0, area.bottom);
    const auto add = [&](double place, COLORREF colour) {
        cairo_pattern_add_color_stop_rgb(shades, place, GetRValue(colour) / 255.0, GetGValue(colour) / 255.0,
                                         GetBValue(colour) / 255.0);
    };
    add(0, top);
    add(1, bottom);
    cairo_set_source(state_->context, shades);
    cairo_pattern_destroy(shades);
    state_->RoundedPath(area, radius);
    state_->FillPath();
}

void Painter::Edge(const RECT& area, double radius, COLORREF colour, double width) {
    if (!state_->context || IsEmpty(area)) return;
    state_->SetColour(colour);
    const double half = width / 2;
    state_->RoundedPath(area.left + half, area.top + half, area.right - half, area.bottom - half, radius - half);
    state_->StrokePath(width);
}

void Painter::FocusRing(const RECT& area, double radius) { Edge(area, radius, look::FocusRing, 2); }

void Painter::Shadow(const RECT& area, double radius) {
    if (!state_->context || IsEmpty(area)) return;
    constexpr int Reach = 16, Fall = 3;
    constexpr double Darkness = 0.1;
    const auto darknessAt = [&](int distance) { return Darkness * std::pow(1 - distance / double(Reach), 2); };
    for (int distance = Reach; distance > 0; --distance) {
        state_->SetColour(RGB(0, 0, 0), darknessAt(distance - 1) - darknessAt(distance));
        state_->RoundedPath(area.left - distance + Fall, area.top - distance + 2 * Fall, area.right + distance - Fall,
                            area.bottom + distance, radius + distance);
        state_->FillPath();
    }
}

void Painter::Disc(PointF centre, double radius, COLORREF colour) {
    if (!state_->context) return;
    state_->SetColour(colour);
    cairo_arc(state_->context, centre.x, centre.y, radius, 0, 2 * std::numbers::pi);
    state_->FillPath();
}

void Painter::Ring(PointF centre, double radius, COLORREF colour, double width) {
    Arc(centre, radius - width / 2, 0, 360, colour, width);
}

void Painter::Stroke(std::initializer_list<PointF> points, COLORREF colour, double width) {
    if (!state_->context) return;
    state_->SetColour(colour);
    state_->Lines({points.begin(), points.size()});
    state_->StrokePath(width);
}

void Painter::Arc(PointF centre, double radius, double from, double to, COLORREF colour, double width) {
    if (!state_->context) return;
    state_->SetColour(colour);
    constexpr double Degree = std::numbers::pi / 180;
    cairo_new_sub_path(state_->context);
    cairo_arc(state_->context, centre.x, centre.y, radius, from * Degree, to * Degree);
    state_->StrokePath(width);
}

void Painter::FillShape(std::span<const PointF> points, COLORREF colour) {
    if (!state_->context) return;
    state_->SetColour(colour);
    state_->Lines(points);
    state_->FillPath();
}

void Painter::CheckMark(const RECT& area, COLORREF colour) {
    const PointF middle = MiddleOf(area);
    Stroke({{middle.x - 3, middle.y + 0.25}, {middle.x - 0.75, middle.y + 2.25}, {middle.x + 3, middle.y - 2}}, colour,
           1.75);
}

void Painter::Chevron(const RECT& area, Side pointsTo, COLORREF colour, double size) {
    const PointF middle = MiddleOf(area);
    const double wide = size / 2 - 0.75, deep = wide / 2;
    const double sign = pointsTo == Side::Right || pointsTo == Side::Down ? 1 : -1;
    if (pointsTo == Side::Left || pointsTo == Side::Right)
        Stroke({{middle.x - sign * deep, middle.y - wide},
                {middle.x + sign * deep, middle.y},
                {middle.x - sign * deep, middle.y + wide}},
               colour);
    else
        Stroke({{middle.x - wide, middle.y - sign * deep},
                {middle.x, middle.y + sign * deep},
                {middle.x + wide, middle.y - sign * deep}},
               colour);
}

void Painter::Cross(const RECT& area, COLORREF colour, double size) {
    const PointF middle = MiddleOf(area);
    const double half = size / 2 - 0.5;
    Stroke({{middle.x - half, middle.y - half}, {middle.x + half, middle.y + half}}, colour);
    Stroke({{middle.x - half, middle.y + half}, {middle.x + half, middle.y - half}}, colour);
}
