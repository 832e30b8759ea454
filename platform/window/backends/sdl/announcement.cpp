#include "platform/window/backends/sdl/announcement.h"

#include <X11/Xatom.h>
#include <X11/Xlib.h>
#include <unistd.h>

#include <algorithm>

#include "platform/window/backends/sdl/x11.h"

std::string AnnounceOtherProgram() {
    const x11::OwnConnection connection = x11::Connect();
    Display* const display = connection.get();
    if (!display) return {};
    const x11::WindowId screen = DefaultRootWindow(display);
    const x11::WindowId sender = XCreateSimpleWindow(display, screen, 0, 0, 1, 1, 0, 0, 0);
    const Atom begin = x11::AtomOf(display, "_NET_STARTUP_INFO_BEGIN");

    // Desktops compare the server's time with that of the user's last click, and only events tell it.
    XSelectInput(display, sender, PropertyChangeMask);
    XChangeProperty(display, sender, begin, XA_STRING, 8, PropModeReplace, nullptr, 0);
    XEvent event;
    XWindowEvent(display, sender, PropertyChangeMask, &event);
    const std::string id = "tarvex-" + std::to_string(getpid()) + "_TIME" + std::to_string(event.xproperty.time);

    const std::string text = "new: ID=" + id + " NAME=Tarvex SCREEN=0";
    event = {};
    XClientMessageEvent& message = event.xclient;
    message.type = ClientMessage;
    message.window = sender;
    message.message_type = begin;
    message.format = 8;
    constexpr std::size_t PieceSize = sizeof message.data.b;
    for (std::size_t i = 0; i <= text.size(); i += PieceSize) {  // to the zero at its end
        std::ranges::fill(message.data.b, '\0');
        text.copy(message.data.b, PieceSize, i);
        XSendEvent(display, screen, False, PropertyChangeMask, &event);
        message.message_type = x11::AtomOf(display, "_NET_STARTUP_INFO");
    }
    return id;
}
