#pragma once

#include <array>
#include <optional>
#include <string>

#include "kernel/controls/pan_layout.h"
#include "kernel/controls/slider_record.h"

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
