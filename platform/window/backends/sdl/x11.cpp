#include "platform/window/backends/sdl/x11.h"

#include <X11/Xlib.h>
#include <X11/Xutil.h>

namespace x11 {

namespace {

/// Window managers hide and reparent windows at any time, and a request that comes too late is refused.
int TakeRefusal(Display* display, XErrorEvent* error) {
    const XErrorHandler current = XSetErrorHandler(TakeRefusal);
    XSetErrorHandler(current);
    if (current == TakeRefusal || error->error_code != BadRequest) return 0;
    // SDL asks whether it may share its pictures with the server, and passes on what isn't a plain no. To programs of
    // another machine, as over ssh, servers say that there is no such request, and all windows would stay black.
    XErrorEvent refusal = *error;
    refusal.error_code = BadAccess;
    return current(display, &refusal);
}

Property Read(Display* display, WindowId window, Atom name, Bool isTaken) {
    constexpr long Whole = 0x1FFFFFFF;
    Property property;
    int bits = 0;
    unsigned long count = 0, rest = 0;
    unsigned char* data = nullptr;
    XGetWindowProperty(display, window, name, 0, Whole, isTaken, AnyPropertyType, &property.type, &bits, &count, &rest,
                       &data);
    if (!data) return property;
    if (bits == 8) property.bytes.assign(reinterpret_cast<const char*>(data), count);
    const long* const numbers = reinterpret_cast<const long*>(data);
    if (bits == 32) property.numbers.assign(numbers, numbers + count);
    XFree(data);
    return property;
}

}  // namespace

void CloseDisplay::operator()(Display* display) const { XCloseDisplay(display); }

OwnConnection Connect() { return OwnConnection(XOpenDisplay(nullptr)); }

/// Xlib would call exit() for either, which frees what a running conversion uses.
void HandleErrors(void (*end)()) {
    static void (*endProgram)() = end;
    XSetErrorHandler(TakeRefusal);
    XSetIOErrorHandler([](Display*) -> int {
        endProgram();
        return 0;
    });
}

Atom AtomOf(Display* display, const char* name) { return XInternAtom(display, name, False); }

Property ReadProperty(Display* display, WindowId window, Atom name) { return Read(display, window, name, False); }

Property TakeProperty(Display* display, WindowId window, Atom name) { return Read(display, window, name, True); }

PointerState QueryPointer(Display* display) {
    PointerState state;
    WindowId root = 0, child = 0;
    int x = 0, y = 0;
    XQueryPointer(display, DefaultRootWindow(display), &root, &child, &state.place.x, &state.place.y, &x, &y,
                  &state.mask);
    return state;
}

unsigned long SymbolOf(XEvent event) {
    KeySym symbol = NoSymbol;
    XLookupString(&event.xkey, nullptr, 0, &symbol, nullptr);
    return symbol;
}

}  // namespace x11
