/*
 * Draws the system icons and cursors and finds their handles by identifier. Each picture is a
 * function that takes a size and a scale, draws on a Sketch and returns the finished image. Two
 * tables pair identifiers with these functions, and MakeAll turns a table into permanent icon
 * objects that carry the function instead of pixels. This happens once for each table, when
 * SystemIcon or SystemCursor is first called; an unknown identifier gives null.
 */
#include "platform/screen/icon_objects.h"
#include "platform/screen/sketch.h"

// The system's own icons and cursors are drawn by code, so that every size and scale is crisp.

namespace {

using namespace icon_colours;

// ---- Icons: a ring or triangle of 2.5 units in one colour, with its sign inside.

constexpr PointF Middle{16, 16};
constexpr double RingRadius = 12.5, RingWidth = 2.5;

IconImage DrawQuestion(SIZE size, int scale) {
    Sketch sketch(size, scale);
    sketch.Ring(Middle, RingRadius, Blue, RingWidth);
    // Angles are in degrees, clockwise from the right. The arc runs from the left over the top to
    // 50 degrees past the right, ending at 16 + 3.25 * cos 50 = 18.09 and 12.75 + 3.25 * sin 50 =
    // 15.24, where the line below takes over. A change to the centre or radius has to move that
    // line too.
    sketch.Arc({16, 12.75}, 3.25, 180, 410, Blue, 2.25);
    sketch.Line({{18.1, 15.25}, {16, 17.4}, {16, 18.4}}, Blue, 2.25);
    sketch.Disc({16, 22}, 1.4, Blue);
    return sketch.Finish();
}

IconImage DrawInformation(SIZE size, int scale) {
    Sketch sketch(size, scale);
    sketch.Ring(Middle, RingRadius, Blue, RingWidth);
    sketch.Disc({16, 10.25}, 1.5, Blue);
    sketch.Line({{16, 14.5}, {16, 21.75}}, Blue, 2.5);
    return sketch.Finish();
}

IconImage DrawWarning(SIZE size, int scale) {
    Sketch sketch(size, scale);
    // The first point is repeated to close the triangle, since Line strokes only between the
    // points it gets.
    sketch.Line({{16, 5}, {28, 26}, {4, 26}, {16, 5}}, Amber, 2.5);
    sketch.Line({{16, 12.5}, {16, 18}}, Amber, 2.5);
    sketch.Disc({16, 22}, 1.5, Amber);
    return sketch.Finish();
}

IconImage DrawError(SIZE size, int scale) {
    Sketch sketch(size, scale);
    sketch.Ring(Middle, RingRadius, Red, RingWidth);
    sketch.Line({{12, 12}, {20, 20}}, Red, 2.5);
    sketch.Line({{20, 12}, {12, 20}}, Red, 2.5);
    return sketch.Finish();
}

IconImage DrawApplication(SIZE size, int scale) {
    Sketch sketch(size, scale);
    // The boxes lie on one another: the frame first, then the white inside, which leaves 2 units
    // of frame all round, then the title bar over the top of the white.
    sketch.Box({4, 6, 28, 26}, 3, Frame);
    sketch.Box({6, 8, 26, 24}, 1.5, White);
    sketch.Box({6, 8, 26, 12}, 1, Blue);
    return sketch.Finish();
}

// ---- Cursors: dark, with a white rim that keeps them visible on every ground.

template <std::size_t Count>
void RimmedShape(Sketch& sketch, const std::array<PointF, Count>& points) {
    // The remainder leads from the last point back to the first. The strokes must come before the
    // filling, which covers their inner part and leaves the outer part as the rim.
    for (std::size_t i = 0; i < Count; ++i) sketch.Line({points[i], points[(i + 1) % Count]}, White, 3);
    sketch.Shape(points, Ink);
}

constexpr std::array<PointF, 7> Arrow{
    {{2.5, 2}, {2.5, 17.5}, {6.2, 14.2}, {8.9, 20.2}, {11.6, 19}, {9, 13.2}, {13.8, 13}}};

IconImage DrawArrow(SIZE size, int scale) {
    Sketch sketch(size, scale);
    RimmedShape(sketch, Arrow);
    // The hotspot is given in grid units like the drawing, close to the tip of the arrow; Finish
    // scales it.
    return sketch.Finish({2, 2});
}

IconImage DrawBeam(SIZE size, int scale) {
    Sketch sketch(size, scale);
    // The whole figure is drawn wide in white and then narrow in dark. Doing both colours line by
    // line would let the white of a later line cut through the dark of an earlier one.
    for (const auto& [colour, width] : {std::pair{White, 3.5}, {Ink, 1.25}}) {
        sketch.Line({{16.5, 8.5}, {16.5, 23.5}}, colour, width);
        sketch.Line({{13.5, 7}, {15.5, 7}, {16.5, 8.5}, {17.5, 7}, {19.5, 7}}, colour, width);
        sketch.Line({{13.5, 25}, {15.5, 25}, {16.5, 23.5}, {17.5, 25}, {19.5, 25}}, colour, width);
    }
    return sketch.Finish({16, 16});
}

void DrawClock(Sketch& sketch, PointF centre, double radius) {
    // The white disc is larger than the ring, so it gives the clock its rim and also hides what
    // was drawn beneath it.
    sketch.Disc(centre, radius + 1.25, White);
    sketch.Ring(centre, radius, Ink, 1.75);
    // One line makes both hands, bending at the centre. With a radius of 9 around (16, 16) it runs
    // from (16, 11.05) through the centre to (19.6, 17.8).
    sketch.Line({{centre.x, centre.y - radius * 0.55}, centre, {centre.x + radius * 0.4, centre.y + radius * 0.2}}, Ink,
                1.5);
}

IconImage DrawWait(SIZE size, int scale) {
    Sketch sketch(size, scale);
    DrawClock(sketch, Middle, 9);
    return sketch.Finish({16, 16});
}

IconImage DrawStarting(SIZE size, int scale) {
    Sketch sketch(size, scale);
    RimmedShape(sketch, Arrow);
    // Drawn after the arrow, so that the clock lies on top where they meet.
    DrawClock(sketch, {20, 20}, 5.5);
    return sketch.Finish({2, 2});
}

IconImage DrawHelp(SIZE size, int scale) {
    Sketch sketch(size, scale);
    RimmedShape(sketch, Arrow);
    for (const auto& [colour, width] : {std::pair{White, 4.0}, {Ink, 1.75}}) {
        sketch.Arc({20, 10}, 3, 180, 410, colour, width);
        // Begins where the arc ends: 50 degrees past the right on a radius of 3 around (20, 10) is
        // about (21.9, 12.3).
        sketch.Line({{21.9, 12.3}, {20, 14.2}, {20, 15.2}}, colour, width);
    }
    sketch.Disc({20, 18.75}, 2.25, White);
    sketch.Disc({20, 18.75}, 1.2, Ink);
    return sketch.Finish({2, 2});
}

IconImage DrawCross(SIZE size, int scale) {
    Sketch sketch(size, scale);
    for (const auto& [colour, width] : {std::pair{White, 3.5}, {Ink, 1.25}}) {
        sketch.Line({{16.5, 6.5}, {16.5, 26.5}}, colour, width);
        sketch.Line({{6.5, 16.5}, {26.5, 16.5}}, colour, width);
    }
    return sketch.Finish({16, 16});
}

IconImage DrawUpArrow(SIZE size, int scale) {
    Sketch sketch(size, scale);
    for (const auto& [colour, width] : {std::pair{White, 4.0}, {Ink, 1.75}}) {
        sketch.Line({{16, 5}, {16, 24}}, colour, width);
        sketch.Line({{11.5, 9.5}, {16, 5}, {20.5, 9.5}}, colour, width);
    }
    return sketch.Finish({16, 4});
}

/// A line with an arrow head at both ends; `along` is its half.
void DrawDoubleArrow(Sketch& sketch, PointF along) {
    // Places a point by fractions of the half line: forward along it, aside at a right angle to
    // it. For a half of (8.5, 0), at(1, 0) is the tip (24.5, 16) and at(0.55, 0.45) is (20.675,
    // 19.825), one end of its head. The heads thus grow and turn with the line.
    const auto at = [&](double forward, double aside) {
        return PointF{16 + along.x * forward - along.y * aside, 16 + along.y * forward + along.x * aside};
    };
    for (const auto& [colour, width] : {std::pair{White, 4.0}, {Ink, 1.75}}) {
        sketch.Line({at(-1, 0), at(1, 0)}, colour, width);
        for (const double end : {-1.0, 1.0})
            sketch.Line({at(0.55 * end, -0.45), at(end, 0), at(0.55 * end, 0.45)}, colour, width);
    }
}

// X and Y give the direction, with Y pointing down: <1, 1> runs from top left to bottom right. As
// template arguments they give every direction a function of its own, with the signature the table
// needs.
template <int X, int Y>
IconImage DrawSizing(SIZE size, int scale) {
    Sketch sketch(size, scale);
    // A diagonal half of (6, 6) is about 8.49 long, so slanted arrows look as long as straight
    // ones.
    const double length = X != 0 && Y != 0 ? 6 : 8.5;
    DrawDoubleArrow(sketch, {X * length, Y * length});
    return sketch.Finish({16, 16});
}

IconImage DrawMove(SIZE size, int scale) {
    Sketch sketch(size, scale);
    // Draws all four arms in one colour. It is called for white first and then for dark, so that
    // no rim covers a dark arm near the centre.
    const auto arms = [&](COLORREF colour, double width) {
        for (const PointF way : {PointF{1, 0}, {-1, 0}, {0, 1}, {0, -1}}) {
            // Here the distances are in grid units, as the direction has length 1: to the right,
            // the tip is (26, 16) and its head starts at (23, 13).
            const auto at = [&](double forward, double aside) {
                return PointF{16 + way.x * forward - way.y * aside, 16 + way.y * forward + way.x * aside};
            };
            sketch.Line({Middle, at(10, 0)}, colour, width);
            sketch.Line({at(7, -3), at(10, 0), at(7, 3)}, colour, width);
        }
    };
    arms(White, 4);
    arms(Ink, 1.75);
    return sketch.Finish({16, 16});
}

IconImage DrawNoEntry(SIZE size, int scale) {
    Sketch sketch(size, scale);
    // Both white strokes come before the dark ones, or the white bar would cut through the dark
    // ring.
    sketch.Ring(Middle, 10.25, White, 4.5);
    sketch.Line({{10, 10}, {22, 22}}, White, 4.5);
    sketch.Ring(Middle, 9.25, Ink, 2.25);
    sketch.Line({{10.2, 10.2}, {21.8, 21.8}}, Ink, 2.25);
    return sketch.Finish({16, 16});
}

IconImage DrawHand(SIZE size, int scale) {
    Sketch sketch(size, scale);
    // The pointing finger, the three folded ones, the thumb and the palm, as one outline.
    constexpr std::array<PointF, 18> Hand{{{11, 4.5},
                                           {13, 4.5},
                                           {13.5, 11.5},
                                           {15.5, 11},
                                           {16.5, 12},
                                           {18, 11.75},
                                           {19, 12.75},
                                           {20.5, 12.5},
                                           {21.5, 14},
                                           {21.5, 18.5},
                                           {20, 23},
                                           {12.5, 23},
                                           {11, 20.5},
                                           {7.5, 17},
                                           {6.75, 15.5},
                                           {8, 14.5},
                                           {10.5, 16},
                                           {10.5, 5.5}}};
    // The colours are the other way round from the other cursors: a dark outline around a white
    // filling. The filling comes second and trims the outline's inner part.
    for (std::size_t i = 0; i < Hand.size(); ++i) sketch.Line({Hand[i], Hand[(i + 1) % Hand.size()]}, Ink, 3);
    sketch.Shape(Hand, White);
    // Short lines part the folded fingers; they have to follow the filling, which would hide them.
    for (const double x : {13.75, 16.5, 19.0}) sketch.Line({{x, 13.5}, {x, 16}}, Ink, 1);
    // The hotspot lies at the tip of the pointing finger, whose top edge runs from 11 to 13.
    return sketch.Finish({12, 4});
}

struct SystemPicture {
    int id;
    IconObject::Drawer draw;
};

constexpr SystemPicture Icons[] = {{IDI_APPLICATION, DrawApplication},
                                   {IDI_HAND, DrawError},
                                   {IDI_QUESTION, DrawQuestion},
                                   {IDI_EXCLAMATION, DrawWarning},
                                   {IDI_ASTERISK, DrawInformation}};

constexpr SystemPicture Cursors[] = {{IDC_ARROW, DrawArrow},
                                     {IDC_IBEAM, DrawBeam},
                                     {IDC_WAIT, DrawWait},
                                     {IDC_CROSS, DrawCross},
                                     {IDC_UPARROW, DrawUpArrow},
                                     {IDC_SIZENWSE, DrawSizing<1, 1>},
                                     {IDC_SIZENESW, DrawSizing<1, -1>},
                                     {IDC_SIZEWE, DrawSizing<1, 0>},
                                     {IDC_SIZENS, DrawSizing<0, 1>},
                                     {IDC_SIZEALL, DrawMove},
                                     {IDC_NO, DrawNoEntry},
                                     {IDC_HAND, DrawHand},
                                     {IDC_APPSTARTING, DrawStarting},
                                     {IDC_HELP, DrawHelp}};

// Taking the array by reference keeps its length, so a new table row needs no count changed.
// Identifiers must differ within a table, as a later handle replaces an earlier one.
template <std::size_t Count>
std::map<int, HICON> MakeAll(const SystemPicture (&pictures)[Count], bool isCursor) {
    std::map<int, HICON> handles;
    for (const SystemPicture& picture : pictures) {
        const auto icon = std::make_shared<IconObject>();
        icon->permanent = true;
        icon->isCursor = isCursor;
        icon->systemId = picture.id;
        // The nominal size only; the drawer takes the size and scale to draw as arguments.
        icon->size = {Sketch::Size, Sketch::Size};
        icon->draw = picture.draw;
        handles[picture.id] = NewObjectHandle<HICON>(icon);
    }
    return handles;
}

HICON Find(const std::map<int, HICON>& handles, int id) {
    // A lookup with find adds no entry for an unknown identifier.
    const auto found = handles.find(id);
    return found == handles.end() ? nullptr : found->second;
}

}  // namespace

HICON SystemIcon(int id) {
    // Allocated and never deleted, so the handles can still be found while static objects are
    // destroyed at exit. Icons and cursors have separate maps, so one number may stand for one of
    // each.
    static const auto& icons = *new std::map(MakeAll(Icons, false));
    return Find(icons, id);
}

HCURSOR SystemCursor(int id) {
    static const auto& cursors = *new std::map(MakeAll(Cursors, true));
    return Find(cursors, id);
}
