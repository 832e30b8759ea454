#pragma once

#include <optional>
#include <string>
#include <vector>

#include "platform/window/backends/sdl/x11.h"

// Internal to the SDL backend: what the X server and its window manager are told of a window, where SDL says nothing or
// something else.

namespace x11 {

/// Without this name on the server SDL marks every window as a dialog: tiling desktops would let the program float.
void KnowDecorations(Display* display);
/// On screens with 10 bits a colour, where SDL can't draw: the look of windows that may be transparent, which has 8.
std::optional<unsigned long> VisualOfDeepScreen(Display* display);

/// SDL passes on only titles that the locale can write, which is "C".
void SetTitle(Display* display, WindowId window, const std::string& title);
/// SDL makes a table of colours for each window and leaves it on the server: 33 KB for every menu and tip.
void ShareColours(Display* display, WindowId window);
/// Null: the whole window.
void SetShape(Display* display, WindowId window, const std::vector<RECT>* shape);
void SetOwner(Display* display, WindowId window, WindowId owner);

// Before it is first shown: desktops draw shadows and movements by what a window is.
void AnnounceMenu(Display* display, WindowId window);
/// A dialog has no place in the task list, so there is no button to minimise it, and none to maximise what can't be
/// sized.
void AnnounceDialog(Display* display, WindowId window, bool isResizable);

/// The window's position is that of its client area, whatever frame the window manager draws around it.
void PositionByClientArea(Display* display, WindowId window);
void Place(Display* display, WindowId window, const RECT& area);
/// The window manager holds the program to these limits as well, so those of windows that the user can't size have to
/// follow each size that it gives. SDL would also move the window, by the frame that it had when it was last shown.
void SetLimits(Display* display, WindowId window, SIZE minimum, SIZE maximum);
/// Returns when the window is there. SDL asks for that only once, and would wait for ever where a window manager that
/// has only just begun loses the request. False: the window is on a workspace that isn't shown, and SDL would wait
/// until it is.
bool Map(Display* display, WindowId window);

/// Before it is shown, at the place that it returns to: the window manager remembers that one, and finds the large one.
void AnnounceMaximised(Display* display, WindowId window);
/// While it is shown or minimised.
void AskForMaximised(Display* display, WindowId window, bool isMaximised);
/// The window whose state has changed, if the event tells of that. IsMaximised may have another answer then.
std::optional<WindowId> WindowWithNewState(const _XEvent& event);
/// Or full screen. Also while it is minimised.
bool IsMaximised(Display* display, WindowId window);

bool HasManager(Display* display);
/// What has the keyboard: a window, whatever is under the pointer, or nothing.
WindowId KeyboardHolder(Display* display);
/// Where no window manager does it.
void GiveKeyboard(Display* display, WindowId window);
/// From a window that was given it and isn't to have it.
void HandKeyboardBack(Display* display, WindowId from, WindowId to);
/// Before a window is shown: while another program's window is active, it doesn't take the keyboard from that.
void LeaveKeyboard(Display* display, WindowId window);

/// What the server itself shows in the window as soon as that gets another size: rows of `width` pixels. Null ends it.
void SetBackground(Display* display, WindowId window, const std::uint32_t* pixels, int width, int height);
/// The desktop takes this part for drawn anew, though nothing in it changes.
void ReportDrawn(Display* display, WindowId window, const RECT& area);

}  // namespace x11
