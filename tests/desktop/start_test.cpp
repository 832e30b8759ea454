#include <gmock/gmock.h>

#include <memory>

#include "tests/desktop/desktop.h"
#include "tests/desktop/session_bus.h"

TEST(Desktop, WithoutADisplayTheProgramSaysInOneLineWhatHelps) {
    unsetenv("XDG_RUNTIME_DIR");
    for (const std::string display : {"env -u DISPLAY", "env DISPLAY=:4177"})
        for (const auto& [desktop, help] : {std::pair("", "'ssh -X'"), {" WAYLAND_DISPLAY=wayland-0", "XWayland"}}) {
            const std::string said = Output(display + desktop + " ./tarvex 2>&1 </dev/null");
            EXPECT_EQ(std::count(said.begin(), said.end(), '\n'), 1) << said;
            EXPECT_THAT(said, testing::HasSubstr(help));
        }
}

TEST(Desktop, WhoeverChoosesTheProgramInAMenuLearnsThatXWaylandIsMissing) {
    std::string shown;
    auto bus = std::make_unique<SessionBus>([&](auto*, const std::string& call, GVariant* arguments) -> GVariant* {
        if (call != "Notify") return nullptr;
        const char* text = nullptr;
        g_variant_get_child(arguments, 4, "&s", &text);
        shown = text;
        return g_variant_new("(u)", 1u);
    });
    const std::string said = Output("env -u DISPLAY WAYLAND_DISPLAY=wayland-0 ./tarvex 2>&1 </dev/null");
    bus.reset();
    EXPECT_EQ(shown + '\n', said);
}
