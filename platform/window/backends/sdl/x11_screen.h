#pragma once

#include <optional>
#include <string>
#include <vector>

#include "platform/window/backends/sdl/x11.h"

// Internal to the SDL backend: the screen, and what the user has chosen for it on the desktop.

namespace x11 {

struct Monitor {
    RECT area{}, work{};
    bool isPrimary = false;
    std::string name;
};
/// SDL knows only the sizes that they had when they were plugged in. None where the server doesn't tell.
std::vector<Monitor> Monitors(Display* display);
/// From now on events tell when the window manager has arranged itself with other monitors.
void FollowMonitors(Display* display);
bool IsMonitorChange(const _XEvent& event);

/// Pixels of an area as 0x00RRGGBB, row by row; none where the screen has no such pixels.
std::vector<std::uint32_t> ReadScreen(Display* display, const RECT& area);

/// The dots per inch that the user has chosen for texts, 96 when there is no choice.
int TextResolution(Display* display);
/// The milliseconds that the user has chosen for a double click; nothing where the desktop doesn't tell.
std::optional<int> DoubleClickTime(Display* display);

}  // namespace x11
