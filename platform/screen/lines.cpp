#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <utility>

#include "platform/screen/shapes.h"

namespace {

constexpr int DotLength = 3;
constexpr int DashLength = 18, DashGap = 6;

struct DashRhythm {
    int mark = 1, gap = 0;

    static DashRhythm Of(int style) {
        if (style == PS_DOT) return {DotLength, DotLength};
        if (style == PS_DASH) return {DashLength, DashGap};
        return {};
    }
    bool IsMark(int place) const { return place % (mark + gap) < mark; }
};

/// A line from pixel to pixel. The same pixels come out of both directions, so that drawing back inverts them back.
class PixelLine {
public:
    PixelLine(POINT from, POINT to)
        : isFlat_(std::abs(std::int64_t{to.x} - from.x) >= std::abs(std::int64_t{to.y} - from.y)),
          major0_(isFlat_ ? from.x : from.y),
          major1_(isFlat_ ? to.x : to.y),
          minor0_(isFlat_ ? from.y : from.x),
          minor1_(isFlat_ ? to.y : to.x) {}

    bool IsFlat() const { return isFlat_; }
    std::int64_t Length() const { return std::abs(major1_ - major0_); }

    /// The pixel that is `step` steps away from the start.
    POINT At(std::int64_t step) const {
        const std::int64_t major = major0_ + (major1_ < major0_ ? -step : step);
        std::int64_t minor = minor0_;
        if (major0_ != major1_) {
            const std::int64_t run = std::abs(major1_ - major0_);
            const std::int64_t rise = major0_ < major1_ ? minor1_ - minor0_ : minor0_ - minor1_;
            const std::int64_t base = major0_ < major1_ ? minor0_ : minor1_;
            const std::int64_t covered = major - std::min(major0_, major1_);
            // Halfway between two pixels the upper or left one is taken.
            minor = base + FloorDivide(2 * rise * covered + run - 1, 2 * run);
        }
        return isFlat_ ? POINT{static_cast<LONG>(major), static_cast<LONG>(minor)}
                       : POINT{static_cast<LONG>(minor), static_cast<LONG>(major)};
    }

    /// The steps whose pixels may lie inside a box.
    std::pair<std::int64_t, std::int64_t> StepsWithin(const RECT& box) const {
        const std::int64_t low = isFlat_ ? box.left : box.top, high = (isFlat_ ? box.right : box.bottom) - 1;
        if (major0_ <= major1_) return {low - major0_, high - major0_};
        return {major0_ - high, major0_ - low};
    }

private:
    static std::int64_t FloorDivide(std::int64_t a, std::int64_t b) { return a / b - (a % b != 0 && a < 0); }

    bool isFlat_;
    std::int64_t major0_, major1_, minor0_, minor1_;
};

RECT VisibleBox(DeviceContext& dc) {
    RECT box{};
    for (const RECT& part : dc.ClipBoxes()) box = IsEmpty(box) ? part : CommonBox(box, part);
    return box;
}

void DrawThinLine(Drawing& drawing, const PixelLine& line) {
    DeviceContext& dc = *drawing;
    const PenObject& pen = *dc.state.pen.object;
    const DashRhythm rhythm = DashRhythm::Of(pen.style);
    const Ink marks = Ink::Plain(dc.PixelFor(pen.colour));
    const Ink gaps = dc.state.backMode == OPAQUE ? Ink::Plain(dc.PixelFor(dc.state.backColour)) : Ink{.draws = false};

    const auto [first, last] = line.StepsWithin(VisibleBox(dc));
    const std::int64_t end = std::min(line.Length(), last + 1);
    const int rhythmLength = rhythm.mark + rhythm.gap;
    for (std::int64_t step = std::max<std::int64_t>(first, 0); step < end;) {
        // As many pixels at once as lie in one row or column and have one colour.
        const POINT start = line.At(step);
        const bool isMark = rhythm.IsMark(static_cast<int>((dc.state.dashOffset + step) % rhythmLength));
        RECT run{start.x, start.y, start.x + 1, start.y + 1};
        for (++step; step < end; ++step) {
            const POINT next = line.At(step);
            if (line.IsFlat() ? next.y != start.y : next.x != start.x) break;
            if (rhythm.IsMark(static_cast<int>((dc.state.dashOffset + step) % rhythmLength)) != isMark) break;
            run = CommonBox(run, {next.x, next.y, next.x + 1, next.y + 1});
        }
        const Ink& ink = isMark ? marks : gaps;
        if (ink.draws) drawing.Fill(run, ink);
    }
    dc.state.dashOffset = static_cast<int>((dc.state.dashOffset + line.Length()) % rhythmLength);
}

void DrawWideLines(Drawing& drawing, const POINT* points, int count) {
    DeviceContext& dc = *drawing;
    const PenObject& pen = *dc.state.pen.object;
    const RECT visible = VisibleBox(dc);
    const RECT reached{visible.left - pen.width, visible.top - pen.width, visible.right + pen.width,
                       visible.bottom + pen.width};
    const Ink ink = Ink::Plain(dc.PixelFor(pen.colour));
    for (int i = 1; i < count; ++i) {
        const PixelLine line(points[i - 1], points[i]);
        const auto [first, last] = line.StepsWithin(reached);
        for (std::int64_t step = std::max<std::int64_t>(first, 0); step <= std::min(line.Length(), last); ++step) {
            const POINT at = line.At(step);
            const int left = at.x - pen.width / 2, top = at.y - pen.width / 2;
            drawing.Fill({left, top, left + pen.width, top + pen.width}, ink);
        }
    }
}

std::vector<POINT> OnSurface(const DeviceContext& dc, const POINT* points, int count) {
    std::vector<POINT> moved;
    moved.reserve(std::max(count, 0));
    for (int i = 0; i < count; ++i) moved.push_back(dc.ToSurface(points[i].x, points[i].y));
    return moved;
}

}  // namespace

void DrawLines(Drawing& drawing, const POINT* points, int count) {
    const PenObject& pen = *drawing->state.pen.object;
    if (pen.style == PS_NULL || drawing->ClipBoxes().empty()) return;
    if (pen.width > 1) return DrawWideLines(drawing, points, count);
    for (int i = 1; i < count; ++i) DrawThinLine(drawing, PixelLine(points[i - 1], points[i]));
}

BOOL MoveToEx(HDC handle, int x, int y, POINT* previous) {
    const auto dc = FindDeviceContext(handle);
    if (!dc) return FALSE;
    if (previous) *previous = dc->state.position;
    dc->state.position = {x, y};
    dc->state.dashOffset = 0;
    return TRUE;
}

BOOL LineTo(HDC handle, int x, int y) {
    Drawing drawing(handle);
    if (!drawing) return FALSE;
    const POINT from = drawing->state.position;
    const POINT ends[] = {drawing->ToSurface(from.x, from.y), drawing->ToSurface(x, y)};
    DrawLines(drawing, ends, 2);
    drawing->state.position = {x, y};
    return TRUE;
}

BOOL Polyline(HDC handle, const POINT* points, int count) {
    Drawing drawing(handle);
    if (!drawing || count < 2) return FALSE;
    drawing->state.dashOffset = 0;
    DrawLines(drawing, OnSurface(*drawing, points, count).data(), count);
    return TRUE;
}

BOOL Polygon(HDC handle, const POINT* points, int count) {
    Drawing drawing(handle);
    if (!drawing || count < 2) return FALSE;
    std::vector<POINT> outline = OnSurface(*drawing, points, count);
    outline.push_back(outline.front());

    const Ink ink = drawing.InkOf(drawing->state.brush.object.get());
    const RECT visible = VisibleBox(*drawing);
    std::vector<int> crossings;
    for (int y = visible.top; ink.draws && y < visible.bottom; ++y) {
        crossings.clear();
        for (std::size_t i = 1; i < outline.size(); ++i) {
            POINT upper = outline[i - 1], lower = outline[i];
            if (upper.y > lower.y) std::swap(upper, lower);
            if (y < upper.y || y >= lower.y) continue;
            const double x = upper.x + double(lower.x - upper.x) * (y - upper.y) / (lower.y - upper.y);
            crossings.push_back(static_cast<int>(std::ceil(x)));
        }
        std::sort(crossings.begin(), crossings.end());
        for (std::size_t i = 1; i < crossings.size(); i += 2)
            drawing.Fill({crossings[i - 1], y, crossings[i], y + 1}, ink);
    }
    drawing->state.dashOffset = 0;
    DrawLines(drawing, outline.data(), static_cast<int>(outline.size()));
    return TRUE;
}
