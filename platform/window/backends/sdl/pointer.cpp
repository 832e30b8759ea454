#include "platform/window/backends/sdl/pointer.h"

#include <X11/Xlib.h>
#include <X11/extensions/XInput2.h>

#include <algorithm>
#include <utility>

namespace {

using Kind = DesktopEvent::Kind;

int KeyOfButton(unsigned button) {
    return button == SDL_BUTTON_LEFT ? VK_LBUTTON : button == SDL_BUTTON_RIGHT ? VK_RBUTTON : VK_MBUTTON;
}

/// SDL takes the pointer for moved into the window, wherever it is.
void Enter(Display* display, x11::WindowId window) {
    const POINT pointer = x11::QueryPointer(display).place;
    XEvent event{};
    event.xmotion = {.type = MotionNotify,
                     .display = display,
                     .window = window,
                     .root = DefaultRootWindow(display),
                     .x_root = pointer.x,
                     .y_root = pointer.y,
                     .same_screen = True};
    XPutBackEvent(display, &event);
}

/// After SDL has captured the pointer: the server then tells that it entered the window, and SDL would let go again.
void KeepCapture(Display* display) {
    const auto isByCapture = [](Display*, XEvent* event, XPointer) -> Bool {
        return event->type == EnterNotify && event->xcrossing.mode != NotifyNormal;
    };
    XEvent event;
    while (XCheckIfEvent(display, &event, isByCapture, nullptr)) {
    }
}

}  // namespace

// ---- Events

void SdlPointer::Note(const XEvent& event, std::vector<DesktopEvent>& events) {
    serverPoint_.reset();
    serverTime_.reset();
    if (event.type == MotionNotify) {
        serverPoint_ = POINT{event.xmotion.x_root, event.xmotion.y_root};
        lastMoveTime_ = static_cast<DWORD>(event.xmotion.time);
    }
    if (event.type == ButtonPress || event.type == ButtonRelease) {
        serverPoint_ = POINT{event.xbutton.x_root, event.xbutton.y_root};
        serverTime_ = static_cast<DWORD>(event.xbutton.time);
    }
    if (serverPoint_) Learn(*serverPoint_);
    if (event.type == ButtonPress) AddMissedPress(event.xbutton.button, events);
}

void SdlPointer::TakeMove(const SDL_MouseMotionEvent& event, std::vector<DesktopEvent>& events) {
    events.push_back(
        {.kind = Kind::PointerMove, .window = SdlWindow::HandleOf(event.windowID), .point = PlaceOfEvent()});
}

void SdlPointer::TakeButton(const SDL_MouseButtonEvent& event, std::vector<DesktopEvent>& events) {
    if (event.button > SDL_BUTTON_RIGHT) return;
    const bool isPress = event.type == SDL_MOUSEBUTTONDOWN;
    const Uint32 button = SDL_BUTTON(event.button);
    heldButtons_ = isPress ? heldButtons_ | button : heldButtons_ & ~button;
    events.push_back({.kind = isPress ? Kind::ButtonDown : Kind::ButtonUp,
                      .window = SdlWindow::HandleOf(event.windowID),
                      .time = serverTime_.value_or(event.timestamp),
                      .point = PlaceOfEvent(),
                      .button = KeyOfButton(event.button),
                      .isByFinger = serverTime_ == lastMoveTime_});  // it brings the pointer along
}

/// A double click may close its window before the button comes up over another program. To SDL it's held from then on,
/// and the next press is no news.
void SdlPointer::AddMissedPress(unsigned button, std::vector<DesktopEvent>& events) {
    if (button > SDL_BUTTON_RIGHT || !(heldButtons_ & SDL_BUTTON(button))) return;
    SDL_MouseButtonEvent press{};
    press.type = SDL_MOUSEBUTTONDOWN;
    press.windowID = SDL_GetWindowID(SDL_GetMouseFocus());
    press.button = static_cast<Uint8>(button);
    TakeButton(press, events);
}

void SdlPointer::TakeWheel(const SDL_MouseWheelEvent& event, std::vector<DesktopEvent>& events) {
    for (const bool isSideways : {false, true})
        if (const int notches = isSideways ? event.x : event.y)
            events.push_back({.kind = Kind::Wheel,
                              .window = SdlWindow::HandleOf(event.windowID),
                              .point = Place(),
                              .wheel = notches * WHEEL_DELTA,
                              .isSideways = isSideways});
}

/// Moves without a button come by an extension of the server, whose events SDL keeps to itself.
POINT SdlPointer::PlaceOfEvent() {
    const std::optional<POINT> point = std::exchange(serverPoint_, std::nullopt);
    return point ? POINT{point->x / scale_, point->y / scale_} : Place();
}

// ---- The pointer now

/// SDL only knows where it was when it last moved over a window of ours. A server that is far away takes longer to
/// answer than most moves do, and is asked several times for each: what it tells holds for as long as it took.
POINT SdlPointer::Place() {
    if (const Clock::time_point start = Clock::now(); start >= placeEnd_) {
        const POINT place = x11::QueryPointer(display_).place;
        answerTime_ = Clock::now() - start;
        Learn(place);
    }
    return {place_.x / scale_, place_.y / scale_};
}

void SdlPointer::Learn(POINT place) {
    constexpr Clock::duration LongestHold = std::chrono::milliseconds(500);  // a server near by may hang for a moment
    place_ = place;
    placeEnd_ = Clock::now() + std::min(answerTime_, LongestHold);
}

bool SdlPointer::Move(POINT place) {
    const POINT pixel{place.x * scale_, place.y * scale_};
    if (SDL_WarpMouseGlobal(pixel.x, pixel.y) != 0) return false;
    Learn(pixel);
    return true;
}

bool SdlPointer::IsButtonDownNow(int key) {
    const int button = key == VK_LBUTTON ? SDL_BUTTON_LEFT : key == VK_RBUTTON ? SDL_BUTTON_RIGHT : SDL_BUTTON_MIDDLE;
    return (SDL_GetGlobalMouseState(nullptr, nullptr) & SDL_BUTTON(button)) != 0;
}

void SdlPointer::Grab(bool isGrabbed) {
    isGrabbed_ = isGrabbed;
    if (isGrabbed)
        Capture();
    else
        SDL_CaptureMouse(SDL_FALSE);
}

void SdlPointer::KeepGrab() {
    if (isGrabbed_) Capture();
}

/// SDL captures for the window that has the keyboard, and stops when that changes: a press may go on in a new window.
/// SDL 3 does so only while the pointer is in that window as well, so it's told that.
void SdlPointer::Capture() const {
    constexpr int MostTries = 10;  // a mouse that moves is soon back in the old window
    SDL_CaptureMouse(SDL_TRUE);
    SDL_Window* const holder = SDL_GetKeyboardFocus();
    const auto isCaptured = [&] { return !holder || SDL_GetWindowFlags(holder) & SDL_WINDOW_MOUSE_CAPTURE; };
    for (int tries = 0; !isCaptured() && tries < MostTries; ++tries) {
        Enter(display_, SdlWindow::Of(holder)->id);
        SDL_PumpEvents();
        SDL_CaptureMouse(SDL_TRUE);
    }
    KeepCapture(display_);
}

void SdlPointer::TakeFingers(const SdlWindow& window) const {
    unsigned char nothing[XIMaskLen(XI_LASTEVENT)]{};
    XIEventMask events{XIAllMasterDevices, sizeof nothing, nothing};
    XISelectEvents(display_, window.id, &events, 1);
}
