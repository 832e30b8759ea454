#include <X11/Xlib.h>
#undef Bool
#undef None

#include <gtest/gtest.h>

#include "platform/base/clock.h"
#include "platform/window/window.h"
#include "tests/desktop/desktop.h"
#include "tests/support/child.h"
#include "tests/support/test_folder.h"

namespace {

/// Begins when a file is there.
int HideAndShow(const std::vector<std::string>& arguments) {
    const WNDCLASS description{.lpfnWndProc = DefWindowProc, .lpszClassName = "Hider"};
    RegisterClass(&description);
    const HWND window = CreateWindowEx(0, "Hider", "hider", WS_OVERLAPPEDWINDOW | WS_VISIBLE, 100, 100, 300, 200,
                                       nullptr, nullptr, nullptr, nullptr);
    while (!std::filesystem::exists(arguments[0])) Sleep(10);
    for (int i = 0; i < 20; ++i) {
        Sleep(100);
        ShowWindow(window, i % 2 ? SW_SHOW : SW_HIDE);
    }
    return 0;
}

const ChildRole hider("hider", HideAndShow);

}  // namespace

TEST(Desktop, TheWindowComesThoughItsManagerHasLostIt) {
    Desktop desktop;
    desktop.EndManager();
    Display* const display = XOpenDisplay(nullptr);
    ASSERT_TRUE(display);
    XSelectInput(display, DefaultRootWindow(display), SubstructureRedirectMask);
    XSync(display, False);

    const Running program("./tarvex");
    const auto isAsked = [&] {
        XEvent request;
        return XCheckTypedEvent(display, MapRequest, &request) != 0;
    };
    EXPECT_TRUE(Await(isAsked));
    XCloseDisplay(display);
    EXPECT_TRUE(Await([] { return Desktop::CountWindows(ProgramTitle) == 1; }));
}

TEST(Desktop, AProgramOutlivesARequestThatTheServerRefuses) {
    Desktop desktop;
    desktop.EndManager();
    const TestFolder folder;
    Running program(ChildCommandLine("hider", '"' + folder.Native("begin") + '"'));
    std::string window;
    ASSERT_TRUE(Await([&] { return !(window = Output("xdotool search --name '^hider$' 2>/dev/null")).empty(); }));
    Display* const display = XOpenDisplay(nullptr);
    ASSERT_TRUE(display);
    // In a frame that isn't shown, as on another workspace, no window can be given the keyboard.
    const Window frame = XCreateSimpleWindow(display, DefaultRootWindow(display), 0, 0, 300, 200, 0, 0, 0);
    XReparentWindow(display, std::stoul(window), frame, 0, 0);
    XSync(display, False);
    folder.Write("begin", "");
    EXPECT_TRUE(program.AwaitEnd());
    EXPECT_EQ(program.ExitCode(), 0);
    XCloseDisplay(display);
}

TEST(Desktop, MenusAndDialogsLeaveTheKeyboardToTheirWindowAlsoWithoutAManager) {
    Desktop desktop;
    desktop.EndManager();
    const Running program("./tarvex");
    const auto owner = [] { return Output("xdotool getwindowfocus -f getwindowname 2>/dev/null"); };
    const auto hasKeyboard = [&] { return owner().starts_with("Quorvane Tarvex - "); };
    ASSERT_TRUE(Await(hasKeyboard));
    const auto countWindows = [] { return Output("xdotool search --onlyvisible --class '^tarvex$' | wc -l"); };
    Desktop::Keys("alt+f");
    EXPECT_TRUE(Await([&] { return countWindows() == "2\n"; }));
    EXPECT_TRUE(hasKeyboard());
    Desktop::Keys("Escape Escape");
    EXPECT_TRUE(Await([&] { return countWindows() == "1\n"; }));
    Desktop::Keys("ctrl+m");
    EXPECT_TRUE(Await([] { return Desktop::CountWindows("^Add Media$") == 1; }));
    EXPECT_TRUE(Await([] {
        Desktop::Keys("Escape");  // again, where the dialog wasn't ready for it
        return Desktop::CountWindows("^Add Media$") == 0;
    }));
    EXPECT_TRUE(Await(hasKeyboard));
}
