#include <X11/Xlib.h>
#undef Bool
#undef None

#include <gtest/gtest.h>

#include "tests/desktop/desktop.h"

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
