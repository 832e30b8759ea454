#include "platform/window/backends/sdl/clipboard.h"

#include <SDL.h>
#include <X11/Xatom.h>
#include <X11/Xlib.h>
#include <poll.h>

namespace {

using x11::AtomOf;

/// False when the other program takes too long.
bool NextAnswer(Display* display, XEvent& event) {
    constexpr int LongestAnswer = 1000;
    pollfd answers{.fd = ConnectionNumber(display), .events = POLLIN, .revents = 0};
    if (XPending(display) == 0 && poll(&answers, 1, LongestAnswer) <= 0) return false;
    XNextEvent(display, &event);
    return true;
}

/// The window whose program has copied last; 0 when there is none.
x11::WindowId OwnerOf(Display* display) { return XGetSelectionOwner(display, AtomOf(display, "CLIPBOARD")); }

/// The addresses of files that were copied in a file manager; empty when there are none.
std::string CopiedFiles() {
    const x11::OwnConnection connection = x11::Connect();
    Display* const display = connection.get();
    if (!display) return {};
    const Atom list = AtomOf(display, "text/uri-list");
    const x11::WindowId asker = XCreateSimpleWindow(display, DefaultRootWindow(display), 0, 0, 1, 1, 0, 0, 0);
    XConvertSelection(display, AtomOf(display, "CLIPBOARD"), list, list, asker, CurrentTime);
    XEvent event;
    do
        if (!NextAnswer(display, event)) return {};
    while (event.type != SelectionNotify);
    if (event.xselection.property == None) return {};

    const x11::Property answer = x11::ReadProperty(display, asker, list);
    if (answer.type != list) return {};
    return answer.bytes.substr(0, answer.bytes.find_last_not_of("\r\n") + 1);
}

/// SDL owns the text until now, but doesn't answer the way in which clipboard managers ask.
void LeaveToManager(const std::string& text) {
    const x11::OwnConnection connection = x11::Connect();
    Display* const display = connection.get();
    if (!display) return;
    const Atom manager = AtomOf(display, "CLIPBOARD_MANAGER"), save = AtomOf(display, "SAVE_TARGETS"),
               several = AtomOf(display, "MULTIPLE"), utf8 = AtomOf(display, "UTF8_STRING");
    if (XGetSelectionOwner(display, manager) == None) return;

    const x11::WindowId owner = XCreateSimpleWindow(display, DefaultRootWindow(display), 0, 0, 1, 1, 0, 0, 0);
    XSetSelectionOwner(display, AtomOf(display, "CLIPBOARD"), owner, CurrentTime);
    XChangeProperty(display, owner, save, XA_ATOM, 32, PropModeReplace, reinterpret_cast<const unsigned char*>(&utf8),
                    1);
    XConvertSelection(display, manager, save, save, owner, CurrentTime);

    XEvent event;
    while (NextAnswer(display, event)) {
        if (event.type == SelectionNotify) return;
        if (event.type != SelectionRequest) continue;
        const XSelectionRequestEvent request = event.xselectionrequest;
        const auto give = [&](Atom property) {
            XChangeProperty(display, request.requestor, property, utf8, 8, PropModeReplace,
                            reinterpret_cast<const unsigned char*>(text.data()), static_cast<int>(text.size()));
        };
        if (request.target == utf8) give(request.property);
        if (request.target == several) {
            const x11::Property pairs = x11::ReadProperty(display, request.requestor, request.property);
            if (pairs.type == AtomOf(display, "ATOM_PAIR") && pairs.numbers.size() >= 2)
                give(static_cast<Atom>(pairs.numbers[1]));
        }
        const bool isGiven = request.target == utf8 || request.target == several;
        event = {};
        event.xselection = {.type = SelectionNotify,
                            .requestor = request.requestor,
                            .selection = request.selection,
                            .target = request.target,
                            .property = isGiven ? request.property : None,
                            .time = request.time};
        XSendEvent(display, request.requestor, False, NoEventMask, &event);
    }
}

}  // namespace

SdlClipboard::~SdlClipboard() {
    if (IsOurs()) LeaveToManager(Text());
}

std::string SdlClipboard::Text() {
    char* text = SDL_GetClipboardText();
    std::string result = text ? text : "";
    SDL_free(text);
    // KDE's file manager gives no text beside the files on Wayland.
    return result.empty() && !IsOurs() ? CopiedFiles() : result;
}

void SdlClipboard::SetText(const std::string& text) {
    SDL_SetClipboardText(text.c_str());
    owner_ = OwnerOf(display_);
}

bool SdlClipboard::IsOurs() const { return owner_ && OwnerOf(display_) == owner_; }

/// SDL leaves the text that was pasted where it looks for the next one, and finds it again when that clipboard has
/// none.
void SdlClipboard::Note(const XEvent& event) {
    if (event.type != SelectionNotify || event.xselection.property == None) return;
    const XSelectionEvent& answer = event.xselection;
    if (answer.selection == AtomOf(answer.display, "CLIPBOARD"))
        XDeleteProperty(answer.display, answer.requestor, answer.property);
}
