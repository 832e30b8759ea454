/*
 * Draws rectangles, ellipses, frames, single pixels and flood fills on a device context, and reads
 * pixel colours back. The drawing functions wrap the handle in a Drawing, give up with their
 * failure value if that is false, turn the coordinates into those of the surface and paint through
 * Drawing::Fill. Ellipses and rectangles with a thin solid pen share DrawShape, which asks a row
 * function how far the shape reaches in each row. Rectangles with other pens fill their inside
 * first and leave the outline to DrawLines. Right and bottom edges are exclusive throughout.
 */
#include "platform/screen/shapes.h"

#include <algorithm>
#include <cmath>

namespace {

struct RowSpan {
    int left, right;
};
using RowOfShape = RowSpan (*)(const RECT& box, int y);

RowSpan RectangleRow(const RECT& box, int) { return {box.left, box.right}; }

RowSpan EllipseRow(const RECT& box, int y) {
    const int width = box.right - box.left;
    const double radiusX = width / 2.0, radiusY = (box.bottom - box.top) / 2.0;
    // The height of the row's centre above or below the middle, as a fraction of the radius;
    // taking the nearer edge makes both halves mirror each other. In a 10 x 10 box the top row
    // gives (5 - 0 - 0.5) / 5 = 0.9, hence an inset of 3 and a row of 4 pixels.
    const double up = (radiusY - std::min(y - box.top, box.bottom - 1 - y) - 0.5) / radiusY;
    const int inset = static_cast<int>(std::floor(radiusX - radiusX * std::sqrt(1 - up * up) + 0.5));
    // Leaves at least one pixel of an odd width and two of an even one, so that flat ellipses keep
    // their top and bottom.
    const int kept = std::min(inset, (width - 1) / 2);
    return {box.left + kept, box.right - kept};
}

// Fills the shape with the brush and draws its outermost pixels with the pen, each pixel once.
void DrawShape(Drawing& drawing, const RECT& box, RowOfShape rowOf) {
    const DrawingState& state = drawing->state;
    const PenObject& pen = *state.pen.object;
    const bool hasOutline = pen.style != PS_NULL;
    const Ink inside = drawing.InkOf(state.brush.object.get());
    // Without a pen the brush paints the edge as well, so the shape keeps its full size.
    const Ink outline = hasOutline ? Ink::Plain(drawing->PixelFor(pen.colour)) : inside;
    const auto fill = [&](const Ink& ink, int left, int right, int y) {
        if (ink.draws && left < right) drawing.Fill({left, y, right, y + 1}, ink);
    };

    const int middle = (box.top + box.bottom) / 2;
    for (int y = box.top; y < box.bottom; ++y) {
        const RowSpan row = rowOf(box, y);
        // The neighbour is the next row away from the middle. The first and last rows have none
        // inside the box and are outline from end to end.
        const int outerNeighbour = y < middle ? y - 1 : y + 1;
        if (outerNeighbour < box.top || outerNeighbour >= box.bottom) {
            fill(outline, row.left, row.right, y);
            continue;
        }
        const RowSpan outer = rowOf(box, outerNeighbour);
        // What sticks out beyond the outer neighbour is outline, and at least one pixel at each
        // end. In the 10 x 10 ellipse the second row covers 1 to 8 and the first 3 to 6, so 1, 2,
        // 7 and 8 are outline and 3 to 6 inside.
        const int left = std::max(row.left + 1, outer.left), right = std::min(row.right - 1, outer.right);
        if (left >= right) {
            fill(outline, row.left, row.right, y);
            continue;
        }
        fill(outline, row.left, left, y);
        fill(inside, left, right, y);
        fill(outline, right, row.right, y);
    }
}

}  // namespace

BOOL Rectangle(HDC handle, int left, int top, int right, int bottom) {
    const RECT box = InOrder(left, top, right, bottom);
    // Tested before the handle is, so an empty rectangle succeeds with any handle.
    if (IsEmpty(box)) return TRUE;
    Drawing drawing(handle);
    if (!drawing) return FALSE;
    const PenObject& pen = *drawing->state.pen.object;
    if (pen.style == PS_SOLID && pen.width == 1) {
        DrawShape(drawing, drawing->ToSurface(box), RectangleRow);
        return TRUE;
    }
    const RECT r = drawing->ToSurface(box);
    const Ink ink = drawing.InkOf(drawing->state.brush.object.get());
    // Keeps the brush off the pixels of the outline; without a pen there is no outline to spare.
    const int edge = pen.style == PS_NULL ? 0 : 1;
    if (ink.draws) drawing.Fill({r.left + edge, r.top + edge, r.right - edge, r.bottom - edge}, ink);
    const POINT outline[] = {
        {r.left, r.top}, {r.right - 1, r.top}, {r.right - 1, r.bottom - 1}, {r.left, r.bottom - 1}, {r.left, r.top}};
    // Has to come before DrawLines, so that the dash pattern begins at the top left corner.
    drawing->state.dashOffset = 0;
    DrawLines(drawing, outline, 5);
    return TRUE;
}

BOOL Ellipse(HDC handle, int left, int top, int right, int bottom) {
    Drawing drawing(handle);
    if (!drawing) return FALSE;
    DrawShape(drawing, drawing->ToSurface(InOrder(left, top, right, bottom)), EllipseRow);
    return TRUE;
}

COLORREF SetPixel(HDC handle, int x, int y, COLORREF colour) {
    Drawing drawing(handle);
    if (!drawing) return CLR_INVALID;
    const POINT at = drawing->ToSurface(x, y);
    if (!drawing->surface || !drawing->Clip().Contains(at)) return CLR_INVALID;
    const std::uint32_t pixel = drawing->PixelFor(colour);
    drawing.Fill({at.x, at.y, at.x + 1, at.y + 1}, Ink::Plain(pixel));
    // Tells the colour that the pixel value stands for, which need not be exactly the one asked
    // for.
    return ColourOf(pixel);
}

COLORREF GetPixel(HDC handle, int x, int y) {
    const Drawing drawing(handle);
    if (!drawing || !drawing->surface) return CLR_INVALID;
    const POINT at = drawing->ToSurface(x, y);
    const Surface& surface = *drawing->surface;
    // PixelAt does not check its arguments, so places outside the surface have to be turned away
    // first.
    if (at.x < 0 || at.y < 0 || at.x >= surface.Width() || at.y >= surface.Height()) return CLR_INVALID;
    if (!drawing->Clip().Contains(at)) return CLR_INVALID;
    return ColourOf(surface.PixelAt(at.x, at.y));
}

COLORREF GetNearestColor(HDC handle, COLORREF colour) {
    const auto dc = FindDeviceContext(handle);
    return dc ? ColourOf(dc->PixelFor(colour)) : CLR_INVALID;
}

int FillRect(HDC handle, const RECT* rectangle, HBRUSH brush) {
    Drawing drawing(handle);
    if (!drawing) return 0;
    drawing.Fill(drawing->ToSurface(*rectangle), drawing.InkOf(BrushFromHandle(brush).get()));
    return 1;
}

int FrameRect(HDC handle, const RECT* rectangle, HBRUSH brush) {
    Drawing drawing(handle);
    if (!drawing) return 0;
    const RECT r = drawing->ToSurface(*rectangle);
    if (IsEmpty(r)) return 0;
    const Ink ink = drawing.InkOf(BrushFromHandle(brush).get());
    drawing.Fill({r.left, r.top, r.right, r.top + 1}, ink);
    drawing.Fill({r.left, r.bottom - 1, r.right, r.bottom}, ink);
    // The sides leave out the first and last rows, which already hold the corners.
    drawing.Fill({r.left, r.top + 1, r.left + 1, r.bottom - 1}, ink);
    drawing.Fill({r.right - 1, r.top + 1, r.right, r.bottom - 1}, ink);
    return 1;
}

BOOL InvertRect(HDC handle, const RECT* rectangle) {
    Drawing drawing(handle);
    if (!drawing) return FALSE;
    drawing.Fill(drawing->ToSurface(*rectangle), {}, InvertDestination);
    return TRUE;
}

// Every second pixel of the frame is inverted. Which ones depends on their place on the surface, so that frames
// that are drawn in two parts still meet.
BOOL DrawFocusRect(HDC handle, const RECT* rectangle) {
    Drawing drawing(handle);
    if (!drawing) return FALSE;
    const RECT r = drawing->ToSurface(*rectangle);
    if (IsEmpty(r)) return TRUE;
    // Combined by exclusive or: white cells invert and black ones change nothing. Drawing the same
    // frame again therefore removes it.
    const Ink dots{.cells = {WhitePixel, BlackPixel, BlackPixel, WhitePixel}, .width = 2, .height = 2};
    constexpr RasterOperation Xor{PATINVERT};
    drawing.Fill({r.left, r.top, r.right, r.top + 1}, dots, Xor);
    // In a frame one row high this would be the top row again, and inverting it twice would wipe
    // it out. The same holds below for a frame one column wide.
    if (r.bottom - r.top > 1) drawing.Fill({r.left, r.bottom - 1, r.right, r.bottom}, dots, Xor);
    drawing.Fill({r.left, r.top + 1, r.left + 1, r.bottom - 1}, dots, Xor);
    if (r.right - r.left > 1) drawing.Fill({r.right - 1, r.top + 1, r.right, r.bottom - 1}, dots, Xor);
    return TRUE;
}

BOOL ExtFloodFill(HDC handle, int x, int y, COLORREF colour, UINT type) {
    Drawing drawing(handle);
    if (!drawing || !drawing->surface) return FALSE;
    const Surface& surface = *drawing->surface;
    // Cut to the surface, so that the search, which stays within the bounds of this region, cannot
    // read outside the pixels.
    const Region clip = drawing->Clip().Intersect(Region(RECT{0, 0, surface.Width(), surface.Height()}));
    const std::uint32_t wanted = drawing->PixelFor(colour);
    const POINT start = drawing->ToSurface(x, y);
    // With FLOODFILLSURFACE the fill spreads over pixels of the given colour; with another type it
    // spreads over those that differ from it, which makes the colour a border.
    const auto belongs = [&](int column, int row) {
        return (surface.PixelAt(column, row) == wanted) == (type == FLOODFILLSURFACE) && clip.Contains({column, row});
    };
    if (!clip.Contains(start) || !belongs(start.x, start.y)) return FALSE;

    const RECT box = clip.Bounds();
    const int width = box.right - box.left;
    std::vector<bool> found(static_cast<std::size_t>(width) * (box.bottom - box.top));
    const auto isNew = [&](int column, int row) {
        return !found[static_cast<std::size_t>(row - box.top) * width + (column - box.left)] && belongs(column, row);
    };
    std::vector<POINT> seeds{start};
    std::vector<RECT> spans;
    while (!seeds.empty()) {
        const POINT seed = seeds.back();
        seeds.pop_back();
        // A seed may have been swallowed by a span found after it was pushed.
        if (!isNew(seed.x, seed.y)) continue;
        int left = seed.x, right = seed.x + 1;
        while (left > box.left && isNew(left - 1, seed.y)) --left;
        while (right < box.right && isNew(right, seed.y)) ++right;
        const auto row = found.begin() + static_cast<std::ptrdiff_t>(seed.y - box.top) * width - box.left;
        std::fill(row + left, row + right, true);
        spans.push_back({left, seed.y, right, seed.y + 1});
        for (const int next : {seed.y - 1, seed.y + 1}) {
            if (next < box.top || next >= box.bottom) continue;
            // Pushes one seed for each run of new pixels, at its first column. If columns 4 to 9
            // are looked at and only 6 does not belong, the seeds are 4 and 7.
            for (int column = left; column < right; ++column)
                if (isNew(column, next) && (column == left || !isNew(column - 1, next)))
                    seeds.push_back({column, next});
        }
    }
    // Painting waits for the end of the search, which thus reads the surface as it was. The spans
    // do not overlap, so each place is filled once.
    const Ink ink = drawing.InkOf(drawing->state.brush.object.get());
    for (const RECT& span : spans) drawing.Fill(span, ink);
    return TRUE;
}
