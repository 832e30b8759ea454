#include <X11/XKBlib.h>
#undef Bool
#undef None

#include <gtest/gtest.h>

#include "tests/desktop/desktop.h"

namespace {

/// As a user of sticky keys does: the modifier is let go before the key is pressed.
void PressLatched(unsigned modifier, const std::string& key) {
    Display* const display = XOpenDisplay(nullptr);
    XkbLatchModifiers(display, XkbUseCoreKbd, modifier, modifier);
    XCloseDisplay(display);
    Desktop::Keys(key);
}

int CountMenus() { return std::atoi(Output("xdotool search --onlyvisible --class '^tarvex$' | wc -l").c_str()) - 1; }

}  // namespace

TEST(Desktop, StickyKeysCountAsHeldForTheNextKeyOnly) {
    const Desktop desktop;
    const Running program("./tarvex");
    ASSERT_TRUE(Desktop::AwaitWindow(ProgramTitle));
    PressLatched(Mod1Mask, "f");
    ASSERT_TRUE(Await([] { return CountMenus() == 1; }));
    Desktop::Keys("Escape Escape");
    ASSERT_TRUE(Await([] { return CountMenus() == 0; }));
    PressLatched(ControlMask, "m");
    ASSERT_TRUE(Desktop::AwaitWindow("^Add Media$"));
    Desktop::Keys("Escape");
    EXPECT_TRUE(Await([] { return Desktop::CountWindows("^Add Media$") == 0; }));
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
