#include <gtest/gtest.h>

#include <functional>

#include "tests/desktop/desktop.h"

// People arrange the window once, and find it again like that.

namespace {

struct Place {
    int x = 0, y = 0, width = 0, height = 0;
    bool operator==(const Place&) const = default;
};

void Do(const std::string& acts) { std::system(("xdotool " + acts).c_str()); }
std::string At(int x, int y) { return "mousemove " + std::to_string(x) + ' ' + std::to_string(y) + " sleep 0.03 "; }

Place ActiveWindow() {
    const std::string text = Output("xdotool getactivewindow getwindowgeometry --shell");
    const auto value = [&](const char* name) {
        const std::size_t at = text.find(name);
        return at == std::string::npos ? 0 : std::atoi(text.c_str() + at + std::string(name).size());
    };
    return {value("\nX="), value("\nY="), value("WIDTH="), value("HEIGHT=")};
}

void DragTo(int fromX, int fromY, int toX, int toY) {
    std::string acts = At(fromX, fromY) + "mousedown 1 ";
    for (int i = 1; i <= 20; ++i) acts += At(fromX + (toX - fromX) * i / 20, fromY + (toY - fromY) * i / 20);
    Do(acts + "sleep 0.2 mouseup 1 sleep 0.3");
}

/// The panes at rest, with the keyboard in the list and the mouse out of the way. The status bar has news of its own.
std::string Panes() {
    Do("key alt+2 mousemove 1279 959");
    std::string panes, before;
    Await([&] {
        before = std::move(panes);
        Do("sleep 0.5");
        const Place window = ActiveWindow();
        panes = Desktop::Pixels(0, 0, window.width, window.height - 30);
        return !panes.empty() && panes == before;
    });
    return panes;
}

}  // namespace

TEST(Desktop, TheWindowIsFoundAgainAsItWasLeft) {
    const Desktop desktop;
    auto program = std::make_unique<Running>("./tarvex -nologo");
    ASSERT_TRUE(Desktop::AwaitWindow(ProgramTitle));
    Do("getactivewindow windowsize --sync 1000 700 windowmove --sync 90 80 sleep 0.5 key alt+2 sleep 0.3");
    const Place first = ActiveWindow();
    DragTo(first.x + 6, first.y + 200, first.x + 600, first.y + 300);
    Desktop::AwaitWindow(ProgramTitle);
    const std::string arranged = Panes();
    const Place place = ActiveWindow();
    ASSERT_GT(arranged.size(), 1000000u);
    Desktop::SavePicture("arranged");

    const std::string onTitle = At(first.x + 500, first.y - 28) + "click --repeat 2 --delay 1 1";
    Do(onTitle);
    EXPECT_TRUE(Await([] { return ActiveWindow().width > 1200; })) << "maximised";
    const std::string maximised = Panes();
    const std::function<void()> ends[] = {
        [] { Do("getactivewindow windowkill"); },  // as when the session's display goes away
        [&] { program->Signal(SIGTERM); },
        [] { Desktop::Keys("alt+F4"); },
    };
    for (const auto& end : ends) {
        end();
        ASSERT_TRUE(program->AwaitEnd());
        program = std::make_unique<Running>("./tarvex -nologo");
        ASSERT_TRUE(Desktop::AwaitWindow(ProgramTitle));
        EXPECT_TRUE(Await([&] { return Panes() == maximised; }));
    }
    Do(At(600, 8) + "click --repeat 2 --delay 1 1");
    EXPECT_TRUE(Await([&] { return Panes() == arranged; }));
    EXPECT_TRUE(ActiveWindow() == place);
    Desktop::SavePicture("arranged_again");
}
