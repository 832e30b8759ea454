#include "platform/base/memory.h"
#include "tests/platform/window/window_test.h"
#include "tests/support/test_folder.h"

// Who gets the mouse, and what comes before its messages.

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

const std::vector<UINT> ButtonMessages{WM_LBUTTONDOWN, WM_LBUTTONUP, WM_LBUTTONDBLCLK, WM_CAPTURECHANGED,
                                       WM_CANCELMODE};

struct Mouse : WindowTest {
    void SetUp() override {
        WindowTest::SetUp();
        top = CreateTop();
        user::ServeMessages();
        Forget();
    }
    HWND top = nullptr;
};

TEST_F(Mouse, AWindowIsAskedForThePointAndTheCursorBeforeEachMessage) {
    user::Click(top, 10, 20);
    user::ServeMessages();
    EXPECT_THAT(
        HeardBy(top, {WM_NCHITTEST, WM_MOUSEACTIVATE, WM_SETCURSOR, WM_MOUSEMOVE, WM_LBUTTONDOWN, WM_LBUTTONUP}),
        ElementsAre(WM_NCHITTEST, WM_SETCURSOR, WM_MOUSEMOVE, WM_NCHITTEST, WM_MOUSEACTIVATE, WM_SETCURSOR,
                    WM_LBUTTONDOWN, WM_NCHITTEST, WM_SETCURSOR, WM_LBUTTONUP));
    const Heard press = *LastOf(WM_LBUTTONDOWN);
    EXPECT_EQ(press.lParam, MAKELPARAM(10, 20));
    EXPECT_EQ(press.wParam, MK_LBUTTON);
    EXPECT_EQ(LastOf(WM_SETCURSOR)->lParam, MAKELPARAM(HTCLIENT, WM_LBUTTONUP));
    EXPECT_EQ(GetFocus(), top) << "the activation has given it the focus, not the click";
}

TEST_F(Mouse, PassesOverDisabledAndTransparentWindows) {
    const HWND seeThrough = CreateChild(top, {0, 0, 50, 50}, 0, WS_EX_TRANSPARENT);
    const HWND below = CreateChild(top, {0, 0, 50, 50});
    user::Click(top, 10, 10);
    user::ServeMessages();
    EXPECT_EQ(CountOf(seeThrough, WM_LBUTTONDOWN), 1) << "WS_EX_TRANSPARENT only concerns painting";
    EnableWindow(seeThrough, FALSE);
    user::Click(top, 10, 10);
    user::ServeMessages();
    EXPECT_EQ(CountOf(below, WM_LBUTTONDOWN), 1);
    answer = [&](HWND window, UINT message, WPARAM, LPARAM) {
        return message == WM_NCHITTEST && window == below ? std::optional<LRESULT>(HTTRANSPARENT) : std::nullopt;
    };
    EXPECT_EQ(WindowFromPoint({110, 110}), top);
    EnableWindow(top, FALSE);
    Forget();
    user::Click(top, 10, 10);
    user::ServeMessages();
    EXPECT_THAT(HeardBy(top, ButtonMessages), IsEmpty());
}

TEST_F(Mouse, TheSecondPressOfADoubleClickReplacesTheButtonDown) {
    user::DoubleClick(top, 5, 5);
    user::ServeMessages();
    EXPECT_THAT(HeardBy(top, ButtonMessages),
                ElementsAre(WM_LBUTTONDOWN, WM_LBUTTONUP, WM_LBUTTONDBLCLK, WM_LBUTTONUP));
    Register("Single", 0);
    const HWND single = CreateChild(top, {50, 0, 80, 50}, 0, 0, "Single");
    user::DoubleClick(single, 5, 5);
    user::ServeMessages();
    EXPECT_EQ(CountOf(single, WM_LBUTTONDOWN), 2);
}

TEST_F(Mouse, TwoTapsOfAFingerNeedNotMeetTheSamePoint) {
    user::Tap(top, 20, 20);
    user::Tap(top, 27, 14);
    user::Tap(top, 60, 20);
    user::Tap(top, 60, 40);
    user::ServeMessages();
    EXPECT_THAT(HeardBy(top, {WM_LBUTTONDOWN, WM_LBUTTONDBLCLK}),
                ElementsAre(WM_LBUTTONDOWN, WM_LBUTTONDBLCLK, WM_LBUTTONDOWN, WM_LBUTTONDOWN));
}

TEST_F(Mouse, ACaptureBringsEverythingAndTellsWhenItIsLost) {
    const HWND other = CreateChild(top, {100, 0, 150, 50});
    SetCapture(top);
    user::MoveTo({50, 50});
    user::Press();
    user::ServeMessages();
    EXPECT_EQ(LastOf(WM_MOUSEMOVE)->lParam, MAKELPARAM(static_cast<DWORD>(-50), static_cast<DWORD>(-50)));
    EXPECT_THAT(HeardBy(top, {WM_NCHITTEST, WM_SETCURSOR, WM_MOUSEACTIVATE}), IsEmpty());
    Forget();
    SetCapture(other);
    EXPECT_THAT(HeardBy(top, ButtonMessages), ElementsAre(WM_CAPTURECHANGED));
    EnableWindow(top, FALSE);
    EXPECT_THAT(HeardBy(other, ButtonMessages), ElementsAre(WM_CANCELMODE, WM_CAPTURECHANGED));
    EXPECT_EQ(GetCapture(), nullptr);

    EnableWindow(top, TRUE);
    SetCapture(top);
    user::MinimiseWindow(top);
    user::ServeMessages();
    EXPECT_EQ(GetCapture(), nullptr) << "a drag would go on without its button when the window comes back";
}

TEST_F(Mouse, APressMayOnlyActivate) {
    const HWND second = CreateTop();
    answer = [](HWND, UINT message, WPARAM, LPARAM) {
        return message == WM_MOUSEACTIVATE ? std::optional<LRESULT>(MA_ACTIVATEANDEAT) : std::nullopt;
    };
    MoveWindow(second, 400, 100, 100, 100, TRUE);
    user::Click(top, 5, 5);
    user::ServeMessages();
    EXPECT_EQ(CountOf(top, WM_LBUTTONDOWN), 0);
    EXPECT_EQ(GetActiveWindow(), top);
    answer = [](HWND, UINT message, WPARAM, LPARAM) {
        return message == WM_MOUSEACTIVATE ? std::optional<LRESULT>(MA_NOACTIVATE) : std::nullopt;
    };
    user::Click(second, 5, 5);
    user::ServeMessages();
    EXPECT_EQ(CountOf(second, WM_LBUTTONDOWN), 1);
    EXPECT_EQ(GetActiveWindow(), top);
}

TEST_F(Mouse, PlacingThePointerGivesExactlyOneMove) {
    user::MoveTo(top, 5, 5);
    user::ServeMessages();
    Forget();
    SetCursorPos(105, 105);
    user::ServeMessages();
    EXPECT_EQ(CountOf(top, WM_MOUSEMOVE), 1);
    const RECT cage{100, 100, 120, 120};
    ClipCursor(&cage);
    user::MoveTo({300, 110});
    user::ServeMessages();
    EXPECT_EQ(LastOf(WM_MOUSEMOVE)->lParam, MAKELPARAM(19, 10));
    ClipCursor(nullptr);
}

TEST_F(Mouse, TheWheelGoesToTheFocusAndUpFromThere) {
    const HWND child = CreateChild(top, {0, 0, 50, 50});
    SetFocus(child);
    user::MoveTo(top, 150, 50);
    user::Wheel(-1);
    user::ServeMessages();
    EXPECT_EQ(CountOf(child, WM_MOUSEWHEEL), 1);
    EXPECT_EQ(CountOf(top, WM_MOUSEWHEEL), 1);
    EXPECT_EQ(GET_Y_LPARAM(static_cast<LPARAM>(LastOf(WM_MOUSEWHEEL)->wParam)), -120);
}

TEST_F(Mouse, TurnedSidewaysTheWheelScrollsWhatLiesBelowThePointer) {
    const HWND child = CreateChild(top, {0, 0, 50, 50});
    user::MoveTo(child, 5, 5);
    user::Wheel(1, true);
    user::ServeMessages();
    EXPECT_FALSE(LastOf(WM_HSCROLL)) << "it has no bar";
    SetWindowLong(child, GWL_STYLE, GetWindowLong(child, GWL_STYLE) | WS_HSCROLL);
    user::Wheel(1, true);
    user::ServeMessages();
    EXPECT_EQ(CountOf(child, WM_HSCROLL), 1);
    EXPECT_EQ(LastOf(WM_HSCROLL)->wParam, static_cast<WPARAM>(SB_LINERIGHT));
}

TEST_F(Mouse, ARightClickAsksForAMenuAtTheScreenPoint) {
    const HWND child = CreateChild(top, {0, 0, 50, 50});
    user::RightClick(child, 7, 8);
    user::ServeMessages();
    EXPECT_EQ(LastOf(WM_CONTEXTMENU)->window, top);
    EXPECT_EQ(LastOf(WM_CONTEXTMENU)->wParam, reinterpret_cast<WPARAM>(child));
    EXPECT_EQ(LastOf(WM_CONTEXTMENU)->lParam, MAKELPARAM(107, 108));
}

TEST_F(Mouse, DroppedFilesReachTheNextWindowThatTakesThem) {
    SetWindowLong(top, GWL_EXSTYLE, WS_EX_ACCEPTFILES);
    const HWND child = CreateChild(top, {10, 10, 50, 50});
    std::vector<std::string> names;
    POINT point{};
    answer = [&](HWND window, UINT message, WPARAM drop, LPARAM) -> std::optional<LRESULT> {
        if (message != WM_DROPFILES || window != top) return std::nullopt;
        const auto* block = reinterpret_cast<const DWORD*>(drop);
        point = {static_cast<LONG>(block[1]), static_cast<LONG>(block[2])};
        for (const char* name = reinterpret_cast<const char*>(drop) + block[0]; *name; name += names.back().size() + 1)
            names.emplace_back(name);
        GlobalFree(reinterpret_cast<HGLOBAL>(drop));
        return 0;
    };
    const TestFolder folder;
    folder.Write("a:b.wav", "");
    folder.Write("c.wav", "");
    user::DropFiles(child, 5, 6, {folder.Native("a:b.wav"), folder.Native("c.wav")});
    user::ServeMessages();
    EXPECT_THAT(names, ElementsAre(FromNativePath(folder.Native("a:b.wav")), folder.Path("c.wav")));
    EXPECT_EQ(point.x, 15);
    EXPECT_EQ(point.y, 16);
}

}  // namespace
