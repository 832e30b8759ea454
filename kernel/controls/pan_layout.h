#pragma once

#include <array>

#include "kernel/controls/pan.h"

// Where the speakers and bands of a Pan lie, and which places its puck can have.

/// Sides, in the order of their zones.
enum PanSide { PanLeft, PanRight, PanFront, PanRear, PanSides };

/// Zone 0 is the middle. The inner bands of the sides follow from 1 on, the outer ones from 5, and the corners from 9.
struct PanPlace {
    double x = 0, y = 0;
    int zone = 0;
    bool operator==(const PanPlace&) const = default;

    // Along a band only one of them moves, and in a corner none.
    bool MovesX() const;
    bool MovesY() const;
};
constexpr int PanZones = 13;
constexpr double PanReach = 0.99;  ///< how far the puck goes before it is in a band

/// What the client's own pictures need.
struct PanExtents {
    SIZE puck{};
    SIZE speaker{};
    LONG centre = 0;
    LONG corner = 0;
};

struct PanLayout {
    bool hasBorder = false;
    bool isLarge = false;        ///< enough for a steady hand
    bool isOuterCentre = false;  ///< where the speakers in the middle of a side belong
    DWORD speakers = 0;
    RECT field{}, outer{}, inner{};
    RECT travel{};  ///< of the puck's middle
    SIZE puck{};
    std::array<RECT, QVPAN_SPEAKERS> places{};

    bool HasBand(int zone) const;
    LONG Rail(int zone) const;
    int ZoneAt(POINT point) const;
    int SpeakerAt(POINT point) const;  ///< -1 for none
    POINT PointOf(const PanPlace& place) const;
    RECT PuckAt(const PanPlace& place, LONG leastSize = 0) const;
    PanPlace PlaceAt(POINT point) const;
    /// The next place on the way to a side.
    PanPlace Step(PanPlace place, PanSide side, double size) const;
};
PanLayout LayOutPan(const RECT& client, DWORD style, DWORD speakers, const PanExtents* extents);

constexpr bool HasSpeaker(DWORD mask, int speaker) { return (mask >> speaker & 1) != 0; }
DWORD PanSpeakersOfZone(int zone, bool isOuterCentre);
/// The side that a band lies at; -1 for the middle and the corners.
int PanSideOf(int zone);
/// How loud a speaker is for a sound at that place, from 0 to 100.
LONG PanLevelOf(int speaker, const PanPlace& place);
