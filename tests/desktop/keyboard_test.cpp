#include <X11/XKBlib.h>
#undef Bool
#undef None

#include <gtest/gtest.h>

#include "tests/desktop/desktop.h"

namespace {

/// As the sticky keys of a desktop do, without a key of its own.
void Hold(unsigned modifier, decltype(XkbLatchModifiers)* hold, bool isHeld = true) {
    Display* const display = XOpenDisplay(nullptr);
    hold(display, XkbUseCoreKbd, modifier, isHeld ? modifier : 0);
    XCloseDisplay(display);
}

int CountMenus() { return std::atoi(Output("xdotool search --onlyvisible --class '^tarvex$' | wc -l").c_str()) - 1; }

}  // namespace

TEST(Desktop, StickyKeysCountAsHeldForTheNextKeyOnly) {
    const Desktop desktop;
    const Running program("./tarvex");
    ASSERT_TRUE(Desktop::AwaitWindow(ProgramTitle));
    Hold(Mod1Mask, XkbLatchModifiers);
    Desktop::Keys("f");
    ASSERT_TRUE(Await([] { return CountMenus() == 1; }));
    Desktop::Keys("Escape Escape");
    ASSERT_TRUE(Await([] { return CountMenus() == 0; }));
    Hold(ControlMask, XkbLatchModifiers);
    Desktop::Keys("m");
    ASSERT_TRUE(Desktop::AwaitWindow("^Add Media$"));
    Desktop::Keys("Escape");
    ASSERT_TRUE(Await([] { return Desktop::CountWindows("^Add Media$") == 0; }));

    // Alt that only a release tells of is over: it doesn't open the menu bar, which would take the next keys.
    std::system("xdotool keydown a");
    Hold(Mod1Mask, XkbLockModifiers);
    std::system("xdotool keyup a");
    Hold(Mod1Mask, XkbLockModifiers, false);
    Desktop::Keys("ctrl+m");
    EXPECT_TRUE(Desktop::AwaitWindow("^Add Media$"));
}

TEST(Desktop, ShortcutsFollowTheLayoutThatIsInUse) {
    const Desktop desktop;
    std::system("setxkbmap ru,fr");
    const Running program("./tarvex");
    ASSERT_TRUE(Desktop::AwaitWindow(ProgramTitle));
    Desktop::Keys("ctrl+m");  // typed on the second layout, which has it in another place than the others
    ASSERT_TRUE(Desktop::AwaitWindow("^Add Media$"));
    Desktop::Keys("Escape");
    ASSERT_TRUE(Await([] { return Desktop::CountWindows("^Add Media$") == 0; }));

    std::system("setxkbmap il");
    constexpr char KeyH[] = "43", KeyW[] = "25";  // the second one types an apostrophe
    Desktop::Keys(std::string("alt+") + KeyH);
    ASSERT_TRUE(Await([] { return CountMenus() == 1; }));
    Desktop::Keys(KeyW);
    EXPECT_TRUE(Await([] { return CountMenus() == 2; }));
}
