#include <X11/Xlib.h>
#undef Bool
#undef None

#include <gtest/gtest.h>

#include "platform/base/clock.h"
#include "platform/shell/drop.h"
#include "platform/window/window.h"
#include "tests/desktop/desktop.h"
#include "tests/desktop/session_bus.h"
#include "tests/support/child.h"
#include "tests/support/clips.h"
#include "tests/support/test_folder.h"

namespace {

/// Another program that drops files.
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
    void HandOut() {
        Give(list_);
        Answer();
        XSync(display_, False);
    }
    /// As file managers do with long lists.
    bool HandOutInPieces() {
        const XSelectionRequestEvent& asked = request_.xselectionrequest;
        XSelectInput(display_, asked.requestor, PropertyChangeMask);
        const long size = static_cast<long>(list_.size());
        XChangeProperty(display_, asked.requestor, asked.property, Name("INCR"), 32, PropModeReplace,
                        reinterpret_cast<const unsigned char*>(&size), 1);
        Answer();
        const std::size_t half = list_.size() / 2;
        return GiveNext(list_.substr(0, half)) && GiveNext(list_.substr(half)) && GiveNext("");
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
    void Answer() {
        const XSelectionRequestEvent& asked = request_.xselectionrequest;
        XEvent answer{};
        answer.xselection = {SelectionNotify, 0,         True, display_, asked.requestor, asked.selection, asked.target,
                             asked.property,  asked.time};
        XSendEvent(display_, asked.requestor, False, NoEventMask, &answer);
    }
    void Give(const std::string& piece) {
        const XSelectionRequestEvent& asked = request_.xselectionrequest;
        XChangeProperty(display_, asked.requestor, asked.property, asked.target, 8, PropModeReplace,
                        reinterpret_cast<const unsigned char*>(piece.data()), static_cast<int>(piece.size()));
        XFlush(display_);
    }
    /// Once the receiver has taken what it was given before.
    bool GiveNext(const std::string& piece) {
        const XSelectionRequestEvent& asked = request_.xselectionrequest;
        const bool isTaken = Await([&] {
            XEvent event;
            while (XCheckTypedWindowEvent(display_, asked.requestor, PropertyNotify, &event))
                if (event.xproperty.atom == asked.property && event.xproperty.state == PropertyDelete) return true;
            return false;
        });
        Give(piece);
        return isTaken;
    }

    const std::string list_;
    Display* const display_ = XOpenDisplay(nullptr);
    const Window window_ = XCreateSimpleWindow(display_, DefaultRootWindow(display_), 0, 0, 1, 1, 0, 0, 0);
    XEvent request_{};
};

/// A box that works from one key to another, and then closes. The window behind it waits for files.
LRESULT CloseBox(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    if (message == WM_DROPFILES) {
        DragFinish(reinterpret_cast<HDROP>(wParam));
        PostQuitMessage(0);
    }
    if (message == WM_KEYDOWN && wParam == 'A') {
        while (GetAsyncKeyState('B') >= 0) Sleep(10);
        DestroyWindow(window);
    }
    return DefWindowProc(window, message, wParam, lParam);
}

const ChildRole closer("closer", [](const std::vector<std::string>&) {
    const WNDCLASS description{.lpfnWndProc = CloseBox, .lpszClassName = "Closer"};
    RegisterClass(&description);
    const HWND behind = CreateWindowEx(WS_EX_ACCEPTFILES, "Closer", "behind", WS_OVERLAPPEDWINDOW | WS_VISIBLE, 100,
                                       100, 600, 400, nullptr, nullptr, nullptr, nullptr);
    CreateWindowEx(0, "Closer", "closer", WS_OVERLAPPEDWINDOW | WS_VISIBLE, 200, 200, 300, 200, behind, nullptr,
                   nullptr, nullptr);
    MSG message{};
    while (GetMessage(&message, nullptr, 0, 0) > 0) DispatchMessage(&message);
    return 0;
});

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
    EXPECT_TRUE(source.HandOutInPieces());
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
    EXPECT_TRUE(source.HandOutInPieces());
    EXPECT_TRUE(Desktop::AwaitWindow(BoxTitle));
}

/// Those of servers and archives, too.
TEST(Desktop, AFilmThatKdeMountsWhenItIsAskedIsAdded) {
    const TestFolder folder;
    const std::string film = folder.Native("a b.mpg");
    MakeClip(film, "-f lavfi -i sine=duration=1 -c:a mp2 -f mpeg");
    const Desktop desktop;
    const SessionBus bus([&](GDBusConnection*, const std::string& call, GVariant*) {
        return call == "mountUrl" ? g_variant_new("(s)", film.c_str()) : nullptr;
    });
    const Running program("./tarvex");
    ASSERT_TRUE(Desktop::AwaitWindow(ProgramTitle));
    FileSource source("zip:/home/kim/films.zip/a%20b.mpg\r\n");
    source.Drop(std::stoul(Output("xdotool getactivewindow")), 600, 500);
    ASSERT_TRUE(source.AwaitRequest());
    source.HandOut();
    EXPECT_TRUE(Desktop::AwaitFilms(1));

    // It isn't asked for the links of browsers.
    FileSource link("https://example.org/film.mpg\r\n");
    link.Drop(std::stoul(Output("xdotool getactivewindow")), 600, 500);
    ASSERT_TRUE(link.AwaitRequest());
    link.HandOut();
    EXPECT_TRUE(Desktop::AwaitWindow(BoxTitle));
}

/// The other program takes them for delivered.
TEST(Desktop, FilesDroppedOnABoxThatClosesGoToTheWindowBehindIt) {
    const Desktop desktop;
    Running program(ChildCommandLine("closer"));
    ASSERT_TRUE(Desktop::AwaitWindow("^closer$"));
    FileSource source("file:///film.mpg\r\n");
    Desktop::Keys("a");
    source.Drop(std::stoul(Output("xdotool getactivewindow")), 300, 300);
    ASSERT_TRUE(source.AwaitRequest());
    source.HandOut();
    std::system("xdotool keydown b");
    EXPECT_TRUE(program.AwaitEnd());
    EXPECT_EQ(program.ExitCode(), 0);
}
