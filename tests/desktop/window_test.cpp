#include <gtest/gtest.h>

#include "platform/window/window.h"
#include "tests/desktop/desktop.h"
#include "tests/support/child.h"
#include "tests/support/test_folder.h"

// What only a real window manager and a real mouse show.

namespace {

int HeightOfActiveWindow() {
    const std::string place = Output("xdotool getactivewindow getwindowgeometry --shell");
    const std::size_t at = place.find("HEIGHT=");
    return at == std::string::npos ? 0 : std::atoi(place.c_str() + at + 7);
}

/// A press on the first window opens a second one, which goes on with it.
LRESULT PullOut(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    if (message == WM_LBUTTONDOWN) {
        const HWND pulled = CreateWindowEx(0, "Puller", "pulled", WS_OVERLAPPEDWINDOW | WS_VISIBLE, 300, 300, 150, 100,
                                           window, nullptr, nullptr, nullptr);
        SetFocus(pulled);
        SetCapture(pulled);
    }
    if (message == WM_MOUSEMOVE && GetCapture() == window) SetWindowText(window, "held");
    if (message == WM_LBUTTONUP) {
        POINT point{};
        GetCursorPos(&point);
        PostQuitMessage(GetCapture() == window && point.x == 900 && point.y == 600 ? 0 : 1);
    }
    return DefWindowProc(window, message, wParam, lParam);
}

const ChildRole puller("puller", [](const std::vector<std::string>&) {
    const WNDCLASS description{.lpfnWndProc = PullOut, .lpszClassName = "Puller"};
    RegisterClass(&description);
    CreateWindowEx(0, "Puller", "puller", WS_OVERLAPPEDWINDOW | WS_VISIBLE, 100, 100, 300, 200, nullptr, nullptr,
                   nullptr, nullptr);
    MSG message{};
    while (GetMessage(&message, nullptr, 0, 0) > 0) DispatchMessage(&message);
    return static_cast<int>(message.wParam);
});

}  // namespace

TEST(Desktop, ABoxGrowsWithItsDetails) {
    const TestFolder folder;
    folder.Write("a.mpg", "no film");
    const Desktop desktop;
    const Running program("./tarvex '" + folder.Native("a.mpg") + "'");
    ASSERT_TRUE(Desktop::AwaitWindow("^Quorvane Tarvex$"));
    const int height = HeightOfActiveWindow();
    Desktop::Keys("alt+d");
    EXPECT_TRUE(Await([&] { return HeightOfActiveWindow() > height + 100; }));
}

TEST(Desktop, APressGoesOnInANewWindow) {
    const Desktop desktop;
    Running program(ChildCommandLine("puller"));
    ASSERT_TRUE(Desktop::AwaitWindow("^puller$"));
    Desktop::MoveMouse(50, 50);
    std::system("xdotool mousedown 1");
    ASSERT_TRUE(Desktop::AwaitWindow("^pulled$"));
    const auto isHeld = [] {
        std::system("xdotool mousemove 800 500 mousemove 850 550");
        return Desktop::CountWindows("^held$") == 1;
    };
    EXPECT_TRUE(Await(isHeld)) << "outside all windows the mouse got lost";
    std::system("xdotool mousemove 900 600 mouseup 1");
    EXPECT_TRUE(program.AwaitEnd());
    EXPECT_EQ(program.ExitCode(), 0);
}
