#include <X11/Xlib.h>
#undef Bool
#undef None

#include <gtest/gtest.h>

#include "tests/desktop/desktop.h"
#include "tests/support/clips.h"
#include "tests/support/test_folder.h"

namespace {

/// Another program that drops files, as file managers do with long lists: it hands the list out in pieces.
class FileSource {
public:
    explicit FileSource(std::string list) : list_(std::move(list)) {
        XSetSelectionOwner(display_, Name("XdndSelection"), window_, CurrentTime);
    }
    ~FileSource() { XCloseDisplay(display_); }
    FileSource(const FileSource&) = delete;
    FileSource& operator=(const FileSource&) = delete;

    void Drop(Window target, int x, int y) {
        Tell(target, "XdndEnter", 5L << 24, static_cast<long>(Name("text/uri-list")));
        Tell(target, "XdndPosition", 0, static_cast<long>(x) << 16 | y, 0, static_cast<long>(Name("XdndActionCopy")));
        Tell(target, "XdndDrop", 0);
    }
    bool AwaitRequest() {
        return Await([&] { return XCheckTypedWindowEvent(display_, window_, SelectionRequest, &request_) == True; });
    }
    bool HandOut() {
        const XSelectionRequestEvent& asked = request_.xselectionrequest;
        XSelectInput(display_, asked.requestor, PropertyChangeMask);
        const long size = static_cast<long>(list_.size());
        XChangeProperty(display_, asked.requestor, asked.property, Name("INCR"), 32, PropModeReplace,
                        reinterpret_cast<const unsigned char*>(&size), 1);
        XEvent answer{};
        answer.xselection = {SelectionNotify, 0,         True, display_, asked.requestor, asked.selection, asked.target,
                             asked.property,  asked.time};
        XSendEvent(display_, asked.requestor, False, NoEventMask, &answer);
        const std::size_t half = list_.size() / 2;
        return Give(list_.substr(0, half)) && Give(list_.substr(half)) && Give("");
    }

private:
    Atom Name(const char* name) const { return XInternAtom(display_, name, False); }
    void Tell(Window target, const char* what, long first, long second = 0, long third = 0, long fourth = 0) const {
        XEvent event{};
        event.xclient.type = ClientMessage;
        event.xclient.window = target;
        event.xclient.message_type = Name(what);
        event.xclient.format = 32;
        const long data[] = {static_cast<long>(window_), first, second, third, fourth};
        std::copy(std::begin(data), std::end(data), event.xclient.data.l);
        XSendEvent(display_, target, False, NoEventMask, &event);
    }
    /// Once the receiver has taken what it was given before.
    bool Give(const std::string& piece) {
        const XSelectionRequestEvent& asked = request_.xselectionrequest;
        const bool isTaken = Await([&] {
            XEvent event;
            while (XCheckTypedWindowEvent(display_, asked.requestor, PropertyNotify, &event))
                if (event.xproperty.atom == asked.property && event.xproperty.state == PropertyDelete) return true;
            return false;
        });
        XChangeProperty(display_, asked.requestor, asked.property, asked.target, 8, PropModeReplace,
                        reinterpret_cast<const unsigned char*>(piece.data()), static_cast<int>(piece.size()));
        XFlush(display_);
        return isTaken;
    }

    const std::string list_;
    Display* const display_ = XOpenDisplay(nullptr);
    const Window window_ = XCreateSimpleWindow(display_, DefaultRootWindow(display_), 0, 0, 1, 1, 0, 0, 0);
    XEvent request_{};
};

}  // namespace

TEST(Desktop, ALongListOfDroppedFilesArrivesWhereItWasDropped) {
    const TestFolder folder;
    MakeClip(folder.Native("a.mpg"), "-f lavfi -i sine=duration=1 -c:a mp2 -f mpeg");
    MakeClip(folder.Native("b.mpg"), "-f lavfi -i sine=duration=1 -c:a mp2 -f mpeg");
    const Desktop desktop;
    const Running program("./tarvex");
    ASSERT_TRUE(Desktop::AwaitWindow(ProgramTitle));
    FileSource source("file://" + folder.Native("a.mpg") + "\r\nfile://" + folder.Native("b.mpg") + "\r\n");
    source.Drop(std::stoul(Output("xdotool getactivewindow")), 600, 500);
    ASSERT_TRUE(source.AwaitRequest());
    std::system("xdotool mousemove 2 2");  // the hand has gone on
    EXPECT_TRUE(source.HandOut());
    EXPECT_TRUE(Desktop::AwaitFilms(2));
}

/// KDE's file manager gives such addresses for the films of phones.
TEST(Desktop, AFilmThatOnlyAFileManagerReadsIsNotForgotten) {
    const Desktop desktop;
    const Running program("./tarvex");
    ASSERT_TRUE(Desktop::AwaitWindow(ProgramTitle));
    FileSource source("mtp:/Phone/DCIM/film.mp4\r\n");
    source.Drop(std::stoul(Output("xdotool getactivewindow")), 600, 500);
    ASSERT_TRUE(source.AwaitRequest());
    EXPECT_TRUE(source.HandOut());
    EXPECT_TRUE(Desktop::AwaitWindow(BoxTitle));
}
