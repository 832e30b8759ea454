#include <gmock/gmock.h>

#include "tests/desktop/desktop.h"
#include "tests/support/child.h"

// Its macros have names that the others use.
#include <X11/Xlib.h>

TEST(Desktop, ChoicesForTheWholeDesktopCountHereToo) {
    const Desktop desktop("1600x1200x24");
    Display* const display = XOpenDisplay(nullptr);
    ASSERT_TRUE(display);
    const Window manager = XCreateSimpleWindow(display, DefaultRootWindow(display), 0, 0, 1, 1, 0, 0, 0);
    const std::string settings(
        "\0\0\0\0\1\0\0\0\2\0\0\0"                             // the count
        "\0\0\x17\0Gdk/WindowScalingFactor\0\0\0\0\0\2\0\0\0"  // a number, its name and value
        "\0\0\x13\0Net/DoubleClickTime\0\0\0\0\0\xDC\5\0\0",   // 1500 milliseconds
        12 + 4 + 24 + 4 + 4 + 4 + 20 + 4 + 4);
    const auto atom = [&](const char* name) { return XInternAtom(display, name, False); };
    XChangeProperty(display, manager, atom("_XSETTINGS_SETTINGS"), atom("_XSETTINGS_SETTINGS"), 8, PropModeReplace,
                    reinterpret_cast<const unsigned char*>(settings.data()), static_cast<int>(settings.size()));
    XSetSelectionOwner(display, atom("_XSETTINGS_S0"), manager, CurrentTime);
    XSync(display, False);

    const Running program(ChildCommandLine("worker"));
    ASSERT_TRUE(Desktop::AwaitWindow("^worker$"));
    EXPECT_THAT(Output("xdotool getactivewindow getwindowgeometry --shell"), testing::HasSubstr("WIDTH=584"))
        << "a window of 300, with its frame";
    Desktop::Keys("a");
    ASSERT_TRUE(Desktop::AwaitWindow("^second$"));
    Desktop::MoveMouse(50, 50);
    std::system("xdotool click 1 sleep 0.8 click 1");
    EXPECT_TRUE(Await([] { return Desktop::CountWindows("^second$") == 0; })) << "a slow double click is none";
    XCloseDisplay(display);
}
