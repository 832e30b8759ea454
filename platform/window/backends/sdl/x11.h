#pragma once

#include <optional>
#include <string>
#include <vector>

#include "platform/base/types.h"

// Internal to the SDL backend: what only the X server knows or does. The names of its headers stay in x11.cpp.

namespace x11 {

using Display = void*;
using WindowId = unsigned long;

/// From now on the program ends at once when the server does.
void EndWithoutServer();

int Descriptor(Display display);

/// The window's position is that of its client area, whatever frame the window manager draws around it.
void PositionByClientArea(Display display, WindowId window);
void Place(Display display, WindowId window, const RECT& area);
/// Null: the whole window.
void SetShape(Display display, WindowId window, const std::vector<RECT>* shape);
void SetOwner(Display display, WindowId window, WindowId owner);

/// SDL only knows where the pointer was when it last moved over a window of ours.
POINT PointerPosition(Display display);
/// Asks the server, so it works before there is any window. None without a server.
struct Modifiers {
    bool shift = false, control = false, alt = false;
};
std::optional<Modifiers> ModifiersNow();
/// The dots per inch that the user has chosen for texts, 96 when there is no choice.
int TextResolution();

}  // namespace x11
