#pragma once

#include <array>
#include <optional>
#include <string>

#include "kernel/controls/pan.h"
#include "kernel/controls/slider_record.h"

/// Sides, in the order of their zones.
enum PanSide { PanLeft, PanRight, PanFront, PanRear, PanSides };

/// Zone 0 is the middle. The inner bands of the sides follow from 1 on, the outer ones from 5, and the corners from 9.
struct PanPlace {
    double x = 0, y = 0;
    int zone = 0;
    bool operator==(const PanPlace&) const = default;
};

/// What the client's own pictures need.
struct PanExtents {
    SIZE puck{};
    SIZE speaker{};
    LONG centre = 0;
    LONG corner = 0;
};

struct PanLayout {
    bool hasBorder = false;
    bool isLarge = false;  ///< enough for a steady hand
    DWORD speakers = 0;
    RECT field{}, outer{}, inner{};
    RECT travel{};  ///< of the puck's middle
    SIZE puck{};
    std::array<RECT, QVPAN_SPEAKERS> places{};

    bool HasBand(int zone) const;
    LONG Rail(int zone) const;
    int ZoneAt(POINT point) const;
    POINT PointOf(const PanPlace& place) const;
    PanPlace PlaceAt(POINT point) const;
    /// The next place on the way to a side.
    PanPlace Step(PanPlace place, PanSide side, double size) const;
};
PanLayout LayOutPan(const RECT& client, DWORD style, DWORD speakers, const PanExtents* extents);

DWORD PanSpeakersOfZone(int zone, bool isOuterCentre);
/// The side that a band lies at; -1 for the middle and the corners.
int PanSideOf(int zone);

struct tQVPAN final {
    explicit tQVPAN(const SliderSetup& setup, QVPANSCROLL scroll = nullptr);

    std::optional<LRESULT> Handle(UINT message, WPARAM wParam, LPARAM lParam);
    LRESULT DialogCode() const;
    void Move(const RECT& area);
    void Draw(HDC dc) const;
    void DrawWithGround(HDC dc) const { Draw(dc); }
    void PlaceCaret();
    void End();
    int SetId(int id) { return id_ = id; }
    void SetHost(HWND host);

private:
    enum class Part { None, Puck, Speaker };
    struct Hit {
        Part part = Part::None;
        int speaker = 0;
        bool operator==(const Hit&) const = default;
    };

    LRESULT HandlePrivate(UINT message, WPARAM wParam, LPARAM lParam);
    LRESULT GetLevels(WPARAM wParam, LONG* levels) const;
    void SetState(const QVPANSTATE& state, bool laysOut);
    void SetPosition(const QVPANPOSITION& position);
    void SetImages(const QVPANIMAGES* images);
    std::string PositionText() const;

    void LayOut();
    void Update();  ///< the levels, and what shows
    void Redraw() const;
    DWORD Silent() const;
    int Count() const;
    void ToggleSpeaker(int speaker);
    void Place(const PanPlace& place);

    bool Tell(int code);
    LRESULT TellOwner(NMHDR* record, int code) const;
    HWND Target() const { return owner_ ? owner_ : GetParent(window_); }

    Hit HitTest(POINT point) const;
    bool IsHeld() const { return held_.part != Part::None && IsWindow(window_); }
    void Press(POINT point, WPARAM keys);
    void EndPress(std::optional<POINT> point);
    void Cancel();
    void GoHome();
    void Drag(POINT pointer, WPARAM keys);
    POINT MoveFinely(POINT pointer);
    void Step(int code, double amount);
    void OnKeyDown(WPARAM key, LPARAM data);
    bool WalkSpeakers();
    void OnWheel(WPARAM wParam);
    void ShowTip(bool isNew) const;

    RECT PuckRect() const;
    bool HasOwnPictures() const { return images_.images != nullptr; }
    void DrawRails(HDC dc) const;
    void DrawSpeaker(HDC dc, int speaker, bool isPlaying) const;

    const DWORD style_;
    HWND window_;
    HWND owner_;
    int id_;
    void* userData_;
    const bool isWindowless_;
    const QVPANSCROLL scroll_;
    RECT area_;

    PanLayout layout_;
    QVPANIMAGES images_{};
    PanPlace place_;
    DWORD speakers_ = 0xFF;
    DWORD mute_ = 0;
    DWORD toggles_ = 0;  ///< until the zone changes
    std::array<LONG, QVPAN_SPEAKERS> levels_{};

    bool hasFocus_ = false;
    int focused_ = -1;  ///< a speaker, or -1 for the puck
    FocusCaret caret_;

    Hit held_;
    PanPlace placeBefore_;
    POINT grab_{};
    POINT last_{};
    DWORD lastTime_ = 0;
    bool isFine_ = false;
    bool isMovingPointer_ = false;
    bool hidesRightButton_ = false;
    HWND tip_ = nullptr;
};
