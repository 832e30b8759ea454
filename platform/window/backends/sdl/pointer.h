#pragma once

#include <chrono>
#include <optional>
#include <vector>

#include "platform/window/backend.h"
#include "platform/window/backends/sdl/sdl_window.h"

// Internal to the SDL backend.

/// The mouse. SDL passes on where in its window an event happened, which may have moved since, and when it read it; the
/// X server knows where on the screen, and when. Its events come before what SDL makes of them.
class SdlPointer {
public:
    SdlPointer(x11::Display* display, int scale) : display_(display), scale_(scale) {}

    void Note(const _XEvent& event, std::vector<DesktopEvent>& events);
    void TakeMove(const SDL_MouseMotionEvent& event, std::vector<DesktopEvent>& events);
    void TakeButton(const SDL_MouseButtonEvent& event, std::vector<DesktopEvent>& events);
    void TakeWheel(const SDL_MouseWheelEvent& event, std::vector<DesktopEvent>& events);

    POINT Place();
    bool Move(POINT place);  ///< false where the desktop forbids it
    static bool IsButtonDownNow(int key);

    void Grab(bool isGrabbed);
    /// Another window of ours has got the keyboard.
    void KeepGrab();
    /// A finger on the screen presses the mouse's left button. SDL would take it for itself, and when the pointer is
    /// captured meanwhile miss that it's lifted: no other finger would do anything after that.
    void TakeFingers(const SdlWindow& window) const;

private:
    void AddMissedPress(unsigned button, std::vector<DesktopEvent>& events);
    POINT PlaceOfEvent();
    void Learn(POINT place);
    void Capture() const;

    x11::Display* const display_;
    const int scale_;
    bool isGrabbed_ = false;
    Uint32 heldButtons_ = 0;            ///< as SDL tells them
    std::optional<POINT> serverPoint_;  ///< of the mouse event that comes next, in pixels
    std::optional<DWORD> serverTime_;   ///< of the press or release to come
    DWORD lastMoveTime_ = 0;            ///< as the server tells it

    using Clock = std::chrono::steady_clock;
    POINT place_{};                 ///< the last one that the server told, in pixels
    Clock::duration answerTime_{};  ///< that the server took
    Clock::time_point placeEnd_{};  ///< when it is asked again
};
