#include <gtest/gtest.h>

#include "platform/base/clock.h"
#include "platform/window/window.h"
#include "tests/desktop/desktop.h"
#include "tests/support/child.h"
#include "tests/support/clips.h"
#include "tests/support/test_folder.h"

// What only a real window manager and a real mouse show.

namespace {

/// "X", "Y", "WIDTH" or "HEIGHT".
int OfActiveWindow(const std::string& measure) {
    const std::string place = '\n' + Output("xdotool getactivewindow getwindowgeometry --shell");
    const std::size_t at = place.find('\n' + measure + '=');
    return at == std::string::npos ? 0 : std::atoi(place.c_str() + at + measure.size() + 2);
}
int HeightOfActiveWindow() { return OfActiveWindow("HEIGHT"); }

constexpr char Held[] = "held \u2013 \u6301";  ///< a title that Latin-1 can't write, as names of files may be

/// A press on the first window opens a second one, which goes on with it.
LRESULT PullOut(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    if (message == WM_LBUTTONDOWN) {
        const HWND pulled = CreateWindowEx(0, "Puller", "pulled", WS_OVERLAPPEDWINDOW | WS_VISIBLE, 300, 300, 150, 100,
                                           window, nullptr, nullptr, nullptr);
        SetFocus(pulled);
        SetCapture(pulled);
    }
    if (message == WM_MOUSEMOVE && GetCapture() == window) SetWindowText(window, Held);
    if (message == WM_LBUTTONUP) {
        POINT point{};
        GetCursorPos(&point);
        PostQuitMessage(GetCapture() == window && point.x == 900 && point.y == 600 ? 0 : 1);
    }
    return DefWindowProc(window, message, wParam, lParam);
}

int RunWindow(LPCSTR title, WNDPROC procedure) {
    const WNDCLASS description{.style = CS_DBLCLKS, .lpfnWndProc = procedure, .lpszClassName = "Puller"};
    RegisterClass(&description);
    CreateWindowEx(0, "Puller", title, WS_OVERLAPPEDWINDOW | WS_VISIBLE, 100, 100, 300, 200, nullptr, nullptr, nullptr,
                   nullptr);
    MSG message{};
    while (GetMessage(&message, nullptr, 0, 0) > 0) {
        TranslateMessage(&message);
        DispatchMessage(&message);
    }
    return static_cast<int>(message.wParam);
}

const ChildRole puller("puller", [](const std::vector<std::string>&) { return RunWindow("puller", PullOut); });

/// Ends with the second character, 0 when they were "@" and "a". A key with Alt ends it, too.
LRESULT AwaitCharacters(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    static bool hasAt = false;
    if (message == WM_SYSKEYDOWN) PostQuitMessage(2);
    if (message == WM_CHAR && hasAt) PostQuitMessage(wParam == 'a' ? 0 : 1);
    if (message == WM_CHAR) hasAt = wParam == '@';
    if (message == WM_KEYDOWN) Sleep(200);  // the keys after it have long been released when it looks at them
    return DefWindowProc(window, message, wParam, lParam);
}

const ChildRole typist("typist", [](const std::vector<std::string>&) { return RunWindow("typist", AwaitCharacters); });

/// A key opens a second window, which a double click closes. Both take longer than a double click may.
LRESULT WorkSlowly(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    const bool isSecond = GetWindow(window, GW_OWNER) != nullptr;
    const bool opens = message == WM_KEYDOWN && wParam == 'A';
    if (opens)
        CreateWindowEx(0, "Puller", "second", WS_OVERLAPPEDWINDOW | WS_VISIBLE, 600, 500, 200, 150, window, nullptr,
                       nullptr, nullptr);
    if (opens || message == WM_LBUTTONDOWN) Sleep(700);
    if (message == WM_KEYDOWN && wParam == 'M' && GetKeyState(VK_CONTROL) >= 0) PostQuitMessage(1);
    if (message == WM_LBUTTONDBLCLK && isSecond) DestroyWindow(window);
    if (message == WM_LBUTTONDOWN && !isSecond) PostQuitMessage(0);
    return DefWindowProc(window, message, wParam, lParam);
}

const ChildRole worker("worker", [](const std::vector<std::string>&) { return RunWindow("worker", WorkSlowly); });

}  // namespace

TEST(Desktop, ABoxGrowsWithItsDetails) {
    const TestFolder folder;
    folder.Write("a.mpg", "no film");
    const Desktop desktop;
    const Running program("./tarvex '" + folder.Native("a.mpg") + "'");
    ASSERT_TRUE(Desktop::AwaitWindow(BoxTitle));
    const int height = HeightOfActiveWindow();
    Desktop::Keys("alt+d");
    EXPECT_TRUE(Await([&] { return HeightOfActiveWindow() > height + 100; }));
}

/// File managers start it in the folder of the film.
TEST(Desktop, AStickCanBeEjectedThoughTheProgramWasOpenedWithAFilmOfIt) {
    const TestFolder stick;
    MakeClip(stick.Native("a.mpg"), "-f lavfi -i sine=duration=1 -c:a mp2 -f mpeg");
    const Desktop desktop;
    const Running program("env -C '" + stick.Native("") + "' \"$PWD/tarvex\" '" + stick.Native("a.mpg") + "'");
    ASSERT_TRUE(Desktop::AwaitFilms(1));
    const std::string held = "/proc/" + std::to_string(program.Id()) + "/cwd";
    EXPECT_FALSE(std::filesystem::equivalent(held, stick.Native("")));
}

TEST(Desktop, AScreenWith10BitsAColourShowsTheWindow) {
    const Desktop desktop("1280x960x30");
    const Running program("./tarvex");
    ASSERT_TRUE(Desktop::AwaitWindow(ProgramTitle));
    EXPECT_TRUE(Await([] { return Desktop::Pixels(400, 300, 1, 1) == "\xFF\xFF\xFF"; }));
}

/// The server goes by the name: whatever is called so speaks for a program on another machine.
TEST(Desktop, AProgramOnAnotherMachineShowsItsWindow) {
    const Desktop desktop;
    const Running program("bash -c 'exec -a ssh ./tarvex'");
    ASSERT_TRUE(Desktop::AwaitWindow(ProgramTitle));
    EXPECT_TRUE(Await([] { return Desktop::Pixels(400, 300, 1, 1) == "\xFF\xFF\xFF"; }));
}

TEST(Desktop, LettersThatTheUserWantsHalfAsLargeAgainAreNotSmall) {
    for (const auto& [screen, resolution] : {std::pair("1600x1200x24", "144"), {"1920x1080x24", "168"}}) {
        const Desktop desktop(screen);
        const std::string setting = std::string("'Xft.dpi: ") + resolution + "'";
        std::system(("xprop -root -f RESOURCE_MANAGER 8s -set RESOURCE_MANAGER " + setting).c_str());
        const Running program(ChildCommandLine("puller"));
        ASSERT_TRUE(Desktop::AwaitWindow("^puller$"));
        EXPECT_GT(OfActiveWindow("WIDTH"), 500) << "a window of 300 on " << screen;
    }
}

TEST(Desktop, AWindowThatWentBeyondTheScreenComesBack) {
    const Desktop desktop;
    const auto isOnScreen = [] {
        constexpr int Caption = 24;  // which xdotool counts twice
        return OfActiveWindow("X") + OfActiveWindow("WIDTH") <= 1280 &&
               OfActiveWindow("Y") + OfActiveWindow("HEIGHT") <= 960 + Caption;
    };
    const auto pullOut = [&] {
        Desktop::MoveMouse(300, -10);
        std::system(
            "xdotool mousedown 1 mousemove_relative 50 50 sleep 0.1 mousemove_relative 300 300 sleep 0.1 mouseup 1");
        return !isOnScreen();
    };
    Running first("./tarvex");
    ASSERT_TRUE(Desktop::AwaitWindow(ProgramTitle));
    ASSERT_TRUE(Await(pullOut));
    Desktop::Keys("alt+F4");
    ASSERT_TRUE(first.AwaitEnd());
    const Running second("./tarvex");
    ASSERT_TRUE(Desktop::AwaitWindow(ProgramTitle));
    EXPECT_TRUE(isOnScreen());
}

TEST(Desktop, ADialogIsWhereItWasWhenItsProgramComesBack) {
    const Desktop desktop;
    const Running program("./tarvex");
    ASSERT_TRUE(Desktop::AwaitWindow(ProgramTitle));
    const std::string main = Output("xdotool getactivewindow");
    Desktop::Keys("ctrl+m");
    ASSERT_TRUE(Desktop::AwaitWindow("^Add Media$"));
    const auto place = [] { return std::pair(OfActiveWindow("X"), OfActiveWindow("Y")); };
    std::pair<int, int> before;
    ASSERT_TRUE(Await([&] {  // the window manager may still be placing it
        std::this_thread::sleep_for(std::chrono::milliseconds(200));
        const auto last = std::exchange(before, place());
        return last == before;
    }));
    std::system(("xdotool windowminimize " + main).c_str());
    EXPECT_TRUE(Await([] { return Desktop::CountWindows("^Add Media$") == 0; }));
    std::system(("xdotool windowactivate " + main).c_str());
    ASSERT_TRUE(Desktop::AwaitWindow("^Add Media$"));
    EXPECT_TRUE(Await([&] { return place() == before; }));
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
        return Output("xdotool getactivewindow getwindowname") == Held + std::string("\n");
    };
    EXPECT_TRUE(Await(isHeld)) << "outside all windows the mouse got lost";
    std::system("xdotool mousemove 900 600 mouseup 1");
    EXPECT_TRUE(program.AwaitEnd());
    EXPECT_EQ(program.ExitCode(), 0);
}

TEST(Desktop, WhatIsDoneWhileTheProgramIsBusyCountsAsItWasDone) {
    const Desktop desktop;
    Running program(ChildCommandLine("worker"));
    ASSERT_TRUE(Desktop::AwaitWindow("^worker$"));
    std::system("xdotool key a sleep 0.3 keydown ctrl key m sleep 1 keyup ctrl");
    ASSERT_TRUE(Desktop::AwaitWindow("^second$"));
    Desktop::MoveMouse(50, 50);
    std::system("xdotool click 1 mousedown 1");
    EXPECT_TRUE(Await([] { return Desktop::CountWindows("^second$") == 0; }))
        << "a double click became two single ones";
    std::system("xdotool mouseup 1");
    ASSERT_TRUE(Desktop::AwaitWindow("^worker$"));
    Desktop::Click(50, 50);
    EXPECT_TRUE(program.AwaitEnd()) << "the first click after the double click got lost";
    EXPECT_EQ(program.ExitCode(), 0) << "Ctrl got lost";
}

TEST(Desktop, AltGrTypesCharacters) {
    const Desktop desktop;
    std::system("setxkbmap de");
    Running program(ChildCommandLine("typist"));
    ASSERT_TRUE(Desktop::AwaitWindow("^typist$"));
    std::system("xdotool keydown ISO_Level3_Shift key q keyup ISO_Level3_Shift key a");
    EXPECT_TRUE(program.AwaitEnd());
    EXPECT_EQ(program.ExitCode(), 0);
}

TEST(Desktop, AltGrThatIsHeldWhileWindowsChangeIsNoAlt) {
    const Desktop desktop;
    std::system("setxkbmap de");
    Running program(ChildCommandLine("typist"));
    ASSERT_TRUE(Desktop::AwaitWindow("^typist$"));
    std::system("xdotool keydown 108 key q sleep 0.5 getactivewindow windowminimize --sync");
    ASSERT_TRUE(Await([] { return Desktop::CountWindows("^typist$") == 0; }));
    std::system("xdotool search --name '^typist$' windowactivate --sync sleep 1 keyup 108 key a");
    EXPECT_TRUE(program.AwaitEnd());
    EXPECT_EQ(program.ExitCode(), 0);
}
