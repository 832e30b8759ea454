#pragma once

#include <memory>
#include <string>
#include <vector>

#include "platform/base/types.h"

// Internal to the SDL backend: how its parts speak to the X server themselves. Only source files include the server's
// own headers, whose macros have common names, and Xutil.h only those that draw nothing: it has a Region, too.

struct _XDisplay;
union _XEvent;

namespace x11 {

using Display = _XDisplay;
using WindowId = unsigned long;
using Atom = unsigned long;

struct CloseDisplay {
    void operator()(Display* display) const;
};
/// For questions before SDL has a connection, and for answers that it isn't to see. Null without a server.
using OwnConnection = std::unique_ptr<Display, CloseDisplay>;
OwnConnection Connect();

/// From now on `end` ends the program when the server is gone, and the program goes on when it refuses a request.
void HandleErrors(void (*end)());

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

}  // namespace x11
