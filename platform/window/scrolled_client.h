#pragma once

#include "platform/window/core.h"

// Internal to the window side: client areas that are higher than the room in their frame. They reach beyond it, so that
// whoever lays out and paints there need not know what is in view.

/// The answer to a wheel that has scrolled something: the program's controls don't turn with it then.
constexpr LRESULT WheelIsTaken = 105;

/// Where the client area lies when the frame has this room for it.
RECT ClientForRoom(Window& window, RECT room);
void ScrollClientByBar(Window& window, int code);
/// False when nothing is out of view.
bool ScrollClientByWheel(Window& window, int delta);
/// Nobody types where it can't be seen: for when the keyboard goes to another control.
void BringFocusIntoView();
/// The same for when the room changes. What is dragged to another size comes to rest first.
void NoteNewRoom();
void FollowNewRoom();  ///< once the button may have been let go
