#pragma once

#include "platform/window/core.h"

// Internal to the core: how records come, go and move in the tree.

/// Guards what other threads touch: the table of windows, the posted messages and the calls carried over.
Lock& SharedLock();

/// A record with a handle value that isn't used again.
Window& AddWindowRecord();
/// The handle is no window any more. Whoever still waits for an answer of the window gets 0.
void RetireWindowRecord(Window& window);
bool IsWindowHandle(HWND handle);  ///< from any thread

/// Position 0 is the top of the order.
void Link(Window& window, Window& parent, std::size_t position);
void Unlink(Window& window);
std::size_t PositionOf(const Window& window);  ///< among its siblings
