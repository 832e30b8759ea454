#pragma once

#include "platform/window/core.h"

// Internal to the core: a top-level window and its window of the desktop's own.

/// The desktop draws the title bar of these and moves them.
bool IsDecorated(const Window& window);
/// The part that the surface holds: the frame without what the desktop draws. On the screen.
RECT SurfaceArea(const Window& topLevel);

void ShowOnDesktop(Window& topLevel, int command);  ///< an SW_ value
void FollowPlaceOnDesktop(Window& topLevel);
/// The place that was held, and with it at once what has been painted for it.
void ShowPlaceWithPicture(Window& topLevel);
void FollowLookOnDesktop(Window& topLevel);  ///< title, icon, shape and kind of order
void RaiseOnDesktop(Window& topLevel, bool activate);
/// It ends, or becomes a child.
void LeaveDesktop(Window& topLevel);
/// Shows what has been drawn since the last call.
void PresentDrawn();
