#include <gmock/gmock.h>

#include "tests/desktop/desktop.h"
#include "tests/support/child.h"

// Its macros have names that the others use.
#include <X11/Xlib.h>

TEST(Desktop, AWindowIsTwiceAsLargeWhereXfceShowsEverythingSo) {
    const Desktop desktop("1600x1200x24");
    Display* const display = XOpenDisplay(nullptr);
    ASSERT_TRUE(display);
    const Window manager = XCreateSimpleWindow(display, DefaultRootWindow(display), 0, 0, 1, 1, 0, 0, 0);
    const std::string settings(
        "\0\0\0\0\1\0\0\0\1\0\0\0"                              // the count
        "\0\0\x17\0Gdk/WindowScalingFactor\0\0\0\0\0\2\0\0\0",  // a number, its name and value
        12 + 4 + 24 + 4 + 4);
    const auto atom = [&](const char* name) { return XInternAtom(display, name, False); };
    XChangeProperty(display, manager, atom("_XSETTINGS_SETTINGS"), atom("_XSETTINGS_SETTINGS"), 8, PropModeReplace,
                    reinterpret_cast<const unsigned char*>(settings.data()), static_cast<int>(settings.size()));
    XSetSelectionOwner(display, atom("_XSETTINGS_S0"), manager, CurrentTime);
    XSync(display, False);

    const Running program(ChildCommandLine("puller"));
    ASSERT_TRUE(Desktop::AwaitWindow("^puller$"));
    EXPECT_THAT(Output("xdotool getactivewindow getwindowgeometry --shell"), testing::HasSubstr("WIDTH=584"))
        << "a window of 300, with its frame";
    XCloseDisplay(display);
}
