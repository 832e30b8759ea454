#include "kernel/controls/pan_layout.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr LONG LargeTravel = 200;
constexpr LONG BorderWidth = 3;

struct Speaker {
    int x, y;
    bool IsCorner() const { return x && y; }
};
constexpr Speaker Speakers[QVPAN_SPEAKERS] = {{-1, -1}, {0, -1}, {1, -1}, {1, 0}, {1, 1}, {0, 1}, {-1, 1}, {-1, 0}};
// By side: the speaker in its middle, and those in its corners.
constexpr int CentreOf[PanSides] = {7, 3, 1, 5};
constexpr int CornersOf[PanSides][2] = {{0, 6}, {2, 4}, {0, 2}, {4, 6}};
constexpr int SpeakerOfCorner[] = {0, 2, 6, 4};

constexpr int FirstInner = 1, FirstOuter = 5, FirstCorner = 9;
constexpr bool IsHorizontal(int side) { return side == PanLeft || side == PanRight; }
constexpr int CornerZone(int horizontal, int vertical) {
    return FirstCorner + (horizontal == PanRight ? 1 : 0) + (vertical == PanRear ? 2 : 0);
}

LONG& EdgeOf(RECT& r, int side) {
    return side == PanLeft ? r.left : side == PanRight ? r.right : side == PanFront ? r.top : r.bottom;
}
LONG EdgeOf(const RECT& r, int side) { return EdgeOf(const_cast<RECT&>(r), side); }

RECT CentredOn(POINT point, SIZE size) {
    const LONG left = point.x - size.cx / 2, top = point.y - size.cy / 2;
    return {left, top, left + size.cx, top + size.cy};
}

double ValueAt(LONG pixel, LONG from, LONG to) {
    const LONG half = (to - from) / 2;
    return half ? std::clamp((pixel - (from + to) / 2) / static_cast<double>(half), -1.0, 1.0) : 0.0;
}
LONG PixelOf(double value, LONG from, LONG to) {
    return (from + to) / 2 + static_cast<LONG>((to - from) / 2 * value / PanReach);
}

}  // namespace

int PanSideOf(int zone) { return zone >= FirstInner && zone < FirstCorner ? (zone - FirstInner) % PanSides : -1; }

bool PanPlace::MovesX() const {
    const int side = PanSideOf(zone);
    return zone < FirstCorner && (side < 0 || !IsHorizontal(side));
}

bool PanPlace::MovesY() const {
    const int side = PanSideOf(zone);
    return zone < FirstCorner && (side < 0 || IsHorizontal(side));
}

LONG PanLevelOf(int speaker, const PanPlace& place) {
    const auto [x, y] = Speakers[speaker];
    const double dx = place.x - x, dy = place.y - y;
    const double farthest = std::sqrt(Speakers[speaker].IsCorner() ? 8.0 : 5.0);
    return static_cast<LONG>(std::max(0.0, 100 * (1 - std::sqrt(dx * dx + dy * dy) / farthest)));
}

DWORD PanSpeakersOfZone(int zone, bool isOuterCentre) {
    if (zone == 0) return 0;
    if (zone >= FirstCorner) return 1u << SpeakerOfCorner[zone - FirstCorner];
    const int side = PanSideOf(zone);
    const DWORD corners = 1u << CornersOf[side][0] | 1u << CornersOf[side][1];
    const bool isOuter = zone >= FirstOuter;
    return isOuter == isOuterCentre ? corners | 1u << CentreOf[side] : corners;
}

PanLayout LayOutPan(const RECT& client, DWORD style, DWORD speakers, const PanExtents* extents) {
    const bool isOuterCentre = (style & QVPANS_OUTERCENTER) != 0;
    PanLayout layout{.isOuterCentre = isOuterCentre, .speakers = speakers, .field = client};
    const auto width = [](const RECT& r) { return r.right - r.left; };
    const auto height = [](const RECT& r) { return r.bottom - r.top; };
    layout.hasBorder = style & QVPANS_BORDER && width(client) > 7 && height(client) > 7;
    if (layout.hasBorder) InflateRect(&layout.field, -BorderWidth, -BorderWidth);

    std::array<SIZE, QVPAN_SPEAKERS> sizes;
    if (extents) {
        layout.puck = extents->puck;
        sizes.fill(extents->speaker);
    } else {
        const LONG least = std::min(width(layout.field), height(layout.field));
        const LONG unit = least / 8, corner = static_cast<LONG>(3 * unit / std::sqrt(2.0));
        layout.puck = {least / 5, least / 5};
        for (int i = 0; i < QVPAN_SPEAKERS; ++i)
            sizes[i] = Speakers[i].IsCorner() ? SIZE{corner, corner}
                       : Speakers[i].x        ? SIZE{unit, 2 * unit}
                                              : SIZE{2 * unit, unit};
    }

    layout.outer = layout.inner = layout.field;
    for (int side = 0; side < PanSides; ++side) {
        const auto across = [&](SIZE size) { return IsHorizontal(side) ? size.cx : size.cy; };
        const int centre = CentreOf[side];
        const LONG puck = extents ? 0 : across(layout.puck);
        const bool hasCentre = HasSpeaker(speakers, centre);
        LONG band = hasCentre ? std::max(extents ? extents->centre : across(sizes[centre]), puck) : 0;
        LONG depth = band;
        bool hasCorner = false;
        for (const int corner : CornersOf[side]) {
            if (!HasSpeaker(speakers, corner)) continue;
            hasCorner = true;
            depth = std::max({depth, 2 * band, puck, extents ? extents->corner : across(sizes[corner])});
        }
        if (!isOuterCentre && !hasCorner)
            band = 0;
        else if (!isOuterCentre && !hasCentre)
            band = depth;
        const LONG inward = side == PanLeft || side == PanFront ? 1 : -1;
        EdgeOf(layout.outer, side) += inward * band;
        EdgeOf(layout.inner, side) += inward * depth;
    }
    layout.travel = layout.inner;
    InflateRect(&layout.travel, -layout.puck.cx / 2, -layout.puck.cy / 2);
    layout.isLarge = width(layout.travel) >= LargeTravel && height(layout.travel) >= LargeTravel;

    const POINT middle{(layout.travel.left + layout.travel.right) / 2, (layout.travel.top + layout.travel.bottom) / 2};
    for (int side = 0; side < PanSides; ++side) {
        const LONG rail = layout.Rail((isOuterCentre ? FirstOuter : FirstInner) + side);
        const POINT point = IsHorizontal(side) ? POINT{rail, middle.y} : POINT{middle.x, rail};
        layout.places[CentreOf[side]] = CentredOn(point, sizes[CentreOf[side]]);
    }
    for (int corner = 0; corner < 4; ++corner) {
        const int horizontal = corner % 2 ? PanRight : PanLeft, vertical = corner / 2 ? PanRear : PanFront;
        const POINT point{(EdgeOf(layout.field, horizontal) + EdgeOf(layout.inner, horizontal)) / 2,
                          (EdgeOf(layout.field, vertical) + EdgeOf(layout.inner, vertical)) / 2};
        const int speaker = SpeakerOfCorner[corner];
        layout.places[speaker] = CentredOn(point, sizes[speaker]);
    }
    return layout;
}

bool PanLayout::HasBand(int zone) const {
    const int side = PanSideOf(zone);
    if (side < 0) return HasSpeaker(speakers, SpeakerOfCorner[zone - FirstCorner]);
    return zone >= FirstOuter ? EdgeOf(outer, side) != EdgeOf(field, side) : EdgeOf(inner, side) != EdgeOf(outer, side);
}

LONG PanLayout::Rail(int zone) const {
    const int side = PanSideOf(zone);
    return (EdgeOf(outer, side) + (zone >= FirstOuter ? EdgeOf(field, side) : EdgeOf(inner, side))) / 2;
}

int PanLayout::ZoneAt(POINT point) const {
    const LONG x = std::clamp(point.x, field.left, field.right), y = std::clamp(point.y, field.top, field.bottom);
    const int horizontal = x < inner.left ? PanLeft : x > inner.right ? PanRight : PanSides;
    const int vertical = y < inner.top ? PanFront : y > inner.bottom ? PanRear : PanSides;
    if (horizontal == PanSides && vertical == PanSides) return 0;
    if (horizontal != PanSides && vertical != PanSides) {
        const int corner = CornerZone(horizontal, vertical);
        if (HasBand(corner)) return corner;
    }
    const int side = horizontal != PanSides ? horizontal : vertical;
    const bool isOuter = side == PanLeft    ? x < outer.left
                         : side == PanRight ? x > outer.right
                         : side == PanFront ? y < outer.top
                                            : y > outer.bottom;
    return (isOuter ? FirstOuter : FirstInner) + side;
}

int PanLayout::SpeakerAt(POINT point) const {
    const int zone = ZoneAt(point), side = PanSideOf(zone);
    if (zone >= FirstCorner) return SpeakerOfCorner[zone - FirstCorner];
    const bool isOfCentre = side >= 0 && (zone >= FirstOuter) == isOuterCentre && HasSpeaker(speakers, CentreOf[side]);
    return isOfCentre ? CentreOf[side] : -1;
}

POINT PanLayout::PointOf(const PanPlace& place) const {
    if (place.zone >= FirstCorner) {
        const RECT& corner = places[SpeakerOfCorner[place.zone - FirstCorner]];
        return {(corner.left + corner.right) / 2, (corner.top + corner.bottom) / 2};
    }
    POINT point{PixelOf(place.x, travel.left, travel.right), PixelOf(place.y, travel.top, travel.bottom)};
    const int side = PanSideOf(place.zone);
    if (side >= 0) (IsHorizontal(side) ? point.x : point.y) = Rail(place.zone);
    return point;
}

RECT PanLayout::PuckAt(const PanPlace& place, LONG leastSize) const {
    return CentredOn(PointOf(place), {std::max(puck.cx, leastSize), std::max(puck.cy, leastSize)});
}

PanPlace PanLayout::PlaceAt(POINT point) const {
    PanPlace place{ValueAt(point.x, travel.left, travel.right), ValueAt(point.y, travel.top, travel.bottom),
                   ZoneAt(point)};
    // Bands and corners lie at the edge, also where their speakers leave the middle no room.
    place.x = place.MovesX() ? place.x * PanReach : point.x < inner.left ? -1 : 1;
    place.y = place.MovesY() ? place.y * PanReach : point.y < inner.top ? -1 : 1;
    return place;
}

PanPlace PanLayout::Step(PanPlace place, PanSide side, double size) const {
    double& value = IsHorizontal(side) ? place.x : place.y;
    const int sign = side == PanLeft || side == PanFront ? -1 : 1;
    const int own = PanSideOf(place.zone);
    const auto enter = [&](std::initializer_list<int> zones) {
        const auto zone = std::find_if(zones.begin(), zones.end(), [this](int each) { return HasBand(each); });
        if (zone != zones.end()) place.zone = *zone;
    };
    if (place.zone >= FirstCorner) {
        const int corner = place.zone - FirstCorner;
        const int horizontal = corner % 2 ? PanRight : PanLeft, vertical = corner / 2 ? PanRear : PanFront;
        if (side == horizontal || side == vertical) return place;
        const int along = IsHorizontal(side) ? vertical : horizontal;
        value *= PanReach;
        enter({FirstInner + along, FirstOuter + along});
    } else if (own >= 0 && IsHorizontal(own) == IsHorizontal(side)) {
        const bool isOuter = place.zone >= FirstOuter;
        if (own == side) {
            if (!isOuter) enter({FirstOuter + own});
        } else if (isOuter && HasBand(FirstInner + own)) {
            place.zone = FirstInner + own;
        } else {
            value *= PanReach;
            place.zone = 0;
        }
    } else {
        value += sign * size;
        if (std::fabs(value) <= PanReach + 1e-9) return place;
        value = value < 0 ? -1 : 1;
        if (own < 0)
            enter({FirstInner + side, FirstOuter + side});
        else
            enter({IsHorizontal(own) ? CornerZone(own, side) : CornerZone(side, own)});
    }
    return place;
}
