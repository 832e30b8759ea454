#include "platform/window/backends/sdl/file_drops.h"

#include <X11/Xlib.h>
#include <poll.h>

#include <algorithm>
#include <iterator>
#include <optional>
#include <sstream>
#include <utility>

#include "platform/base/mounted_address.h"
#include "platform/base/native.h"
#include "platform/window/backends/sdl/x11.h"

namespace {

using x11::AtomOf;

/// Where files of another program are over the screen; none when the event tells something else.
std::optional<POINT> DragPosition(const XEvent& event) {
    if (event.type != ClientMessage) return std::nullopt;
    const XClientMessageEvent& message = event.xclient;
    if (message.message_type != AtomOf(message.display, "XdndPosition")) return std::nullopt;
    const long point = message.data.l[2];
    return POINT{static_cast<std::int16_t>(point >> 16), static_cast<std::int16_t>(point)};
}

/// File managers give the addresses of what they show of phones, cameras and servers. These are the paths where it is
/// mounted, or else the addresses: those of phones, for example, are read by KDE's programs only.
std::vector<std::string> FilesElsewhere(const XSelectionEvent& answer) {
    if (answer.target != AtomOf(answer.display, "text/uri-list")) return {};
    std::istringstream list(x11::ReadProperty(answer.display, answer.requestor, answer.property).bytes);
    std::vector<std::string> files;
    bool isKdeAsked = true;  // until it can't: a server that is gone would hold up the window for each file
    for (std::string address; std::getline(list, address);) {
        if (address.ends_with('\r')) address.pop_back();
        if (address.find(":/") == std::string::npos || address.starts_with("file:")) continue;
        std::optional<std::string> path = MountedPath(address);
        if (!path && isKdeAsked) isKdeAsked = (path = MountedByKde(address)).has_value();
        files.push_back(path.value_or(WithoutEscapes(address)));  // which nobody but the user will read
    }
    return files;
}

/// A long list of files comes in pieces, which SDL doesn't fetch: then it is told of the drop once more, with the whole
/// list.
void GatherPieces(const XSelectionEvent& answer) {
    Display* const display = answer.display;
    const auto takePiece = [&] { return x11::TakeProperty(display, answer.requestor, answer.property); };
    if (takePiece().type != AtomOf(display, "INCR")) return;

    constexpr int WaitMilliseconds = 10, MostWaits = 200;
    std::string files;
    for (int waits = 0; waits < MostWaits; ++waits) {
        const x11::Property piece = takePiece();
        if (piece.type == None) {
            pollfd connection{ConnectionNumber(display), POLLIN, 0};
            poll(&connection, 1, WaitMilliseconds);
            continue;
        }
        if (piece.bytes.empty()) {
            XChangeProperty(display, answer.requestor, answer.property, answer.target, 8, PropModeReplace,
                            reinterpret_cast<const unsigned char*>(files.data()), static_cast<int>(files.size()));
            XEvent again{};
            again.xselection = answer;
            XSendEvent(display, answer.requestor, False, NoEventMask, &again);
            return;
        }
        files += piece.bytes;
        waits = 0;
    }
}

}  // namespace

void FileDrops::Note(const XEvent& event) {
    place_ = DragPosition(event).value_or(place_);
    if (event.type != SelectionNotify) return;
    const XSelectionEvent& answer = event.xselection;
    if (answer.selection != AtomOf(answer.display, "XdndSelection")) return;
    std::ranges::move(FilesElsewhere(answer), std::back_inserter(files_));
    GatherPieces(answer);
}

std::vector<std::string> FileDrops::TakeFiles() { return std::exchange(files_, {}); }
