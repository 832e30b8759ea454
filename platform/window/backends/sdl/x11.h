#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "platform/base/types.h"

// Internal to the SDL backend: what only the X server knows or does. Only source files include the server's own
// headers, whose macros have common names.

struct _XDisplay;
union _XEvent;

namespace x11 {

using Display = _XDisplay;
using WindowId = unsigned long;
using Atom = unsigned long;

/// SDL's connection, known from the first window on.
struct Connection {
    Display* display = nullptr;  ///< null on Wayland
    int descriptor = -1;         ///< readable when there are events, on Wayland too
};

struct CloseDisplay {
    void operator()(Display* display) const;
};
/// For questions before there is a window, and for answers that SDL isn't to see. Null without a server.
using OwnConnection = std::unique_ptr<Display, CloseDisplay>;
OwnConnection Connect();

Atom AtomOf(Display* display, const char* name);

/// What programs tell of a window, in bytes or numbers. Of type 0 when the window has no such property.
struct Property {
    Atom type = 0;
    std::string bytes;
    std::vector<long> numbers;
};
Property ReadProperty(Display* display, WindowId window, Atom name);
/// Whoever gave it may wait for that to give the next one.
Property TakeProperty(Display* display, WindowId window, Atom name);

struct PointerState {
    POINT place{};      ///< in pixels
    unsigned mask = 0;  ///< buttons and modifiers
};
PointerState QueryPointer(Display* display);
/// Of a key event, as the server names what the key means with the keys that are held.
unsigned long SymbolOf(_XEvent event);

/// From now on `end` ends the program when the server is gone, and the program goes on when it refuses a request.
void HandleErrors(void (*end)());
/// Without this name on the server SDL marks every window as a dialog: tiling desktops would let the program float.
void KnowDecorations();
/// On screens with 10 bits a colour, where SDL can't draw: the look of windows that may be transparent, which has 8.
std::optional<unsigned long> VisualOfDeepScreen();

/// SDL passes on only titles that the locale can write, which is "C".
void SetTitle(Display* display, WindowId window, const std::string& title);
/// SDL makes a table of colours for each window and leaves it on the server: 33 KB for every menu and tip.
void ShareColours(Display* display, WindowId window);
/// The window's position is that of its client area, whatever frame the window manager draws around it.
void PositionByClientArea(Display* display, WindowId window);
void Place(Display* display, WindowId window, const RECT& area);
/// What the server itself shows in the window as soon as that gets another size: rows of `width` pixels. Null ends it.
void SetBackground(Display* display, WindowId window, const std::uint32_t* pixels, int width, int height);
/// The desktop takes this part for drawn anew, though nothing in it changes.
void ReportDrawn(Display* display, WindowId window, const RECT& area);
/// The window manager holds the program to these limits as well, so those of windows that the user can't size have to
/// follow each size that it gives. SDL would also move the window, by the frame that it had when it was last shown.
void SetLimits(Display* display, WindowId window, SIZE minimum, SIZE maximum);
/// Before it is first shown: desktops draw shadows and movements by what a window is.
void AnnounceMenu(Display* display, WindowId window);
/// Before it is first shown. A dialog has no place in the task list, so there is no button to minimise it, and none to
/// maximise what can't be sized.
void AnnounceDialog(Display* display, WindowId window, bool isResizable);
/// Returns when the window is there, or waits on a workspace that isn't shown. SDL asks for that only once, and would
/// wait for ever where a window manager that has only just begun loses the request.
void Map(Display* display, WindowId window);
/// Before a window is shown: while another program's window is active, it doesn't take the keyboard from that.
void LeaveKeyboard(Display* display, WindowId window);
/// Null: the whole window.
void SetShape(Display* display, WindowId window, const std::vector<RECT>* shape);
void SetOwner(Display* display, WindowId window, WindowId owner);

/// Pixels of an area as 0x00RRGGBB, row by row; none where the screen has no such pixels.
std::vector<std::uint32_t> ReadScreen(Display* display, const RECT& area);
/// What has the keyboard: a window, whatever is under the pointer, or nothing.
WindowId KeyboardHolder(Display* display);
/// Where no window manager does it.
void GiveKeyboard(Display* display, WindowId window);
/// From a window that was given it and isn't to have it.
void HandKeyboardBack(Display* display, WindowId from, WindowId to);
/// Another program may come to the front with the answer; empty without a server.
std::string AnnounceProgram();
struct Monitor {
    RECT area{}, work{};
    bool isPrimary = false;
    std::string name;
};
/// SDL knows only the sizes that they had when they were plugged in. None where the server doesn't tell.
std::vector<Monitor> Monitors();
/// From now on events tell when the window manager has arranged itself with other monitors.
void FollowMonitors(Display* display);
bool IsMonitorChange(const _XEvent& event);
/// The dots per inch that the user has chosen for texts, 96 when there is no choice.
int TextResolution();
/// The milliseconds that the user has chosen for a double click; nothing where the desktop doesn't tell.
std::optional<int> DoubleClickTime();

}  // namespace x11
