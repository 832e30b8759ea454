/*
 * Feeds simulated keys, clicks and program switches to real window calls and checks which window
 * hears what, and where focus, activation and the caret end up. The `user` calls make the input,
 * `ServeMessages` delivers it, and the tests then read the record through `CountOf` and `LastOf`.
 * A test that must act in the middle of a message sets `answer`: a value is the reply, `nullopt`
 * gives none. `Keyboard` supplies a top window with one child, and `Caret` adds a white ground and
 * a caret.
 */
#include "tests/platform/window/window_test.h"

// Keys, characters, focus, activation and the caret.

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

struct Keyboard : WindowTest {
    void SetUp() override {
        WindowTest::SetUp();
        top = CreateTop();
        child = CreateChild(top, {0, 0, 50, 50});
        // Creating windows sends messages too; they are served and forgotten here so that counts
        // start from nothing.
        user::ServeMessages();
        Forget();
    }
    HWND top = nullptr, child = nullptr;
};

TEST_F(Keyboard, TypingADigitMayStartAnEditThatGetsTheCharacter) {
    const HWND edit = CreateChild(top, {50, 0, 100, 50});
    SetFocus(child);
    // The focus moves during the key-down, yet the character still belongs to `child`, which
    // passes it on by hand. The key-up follows the focus and so reaches `edit`.
    answer = [&](HWND window, UINT message, WPARAM wParam, LPARAM lParam) -> std::optional<LRESULT> {
        if (window != child) return std::nullopt;
        if (message == WM_KEYDOWN) SetFocus(edit);
        if (message == WM_CHAR) SendMessage(edit, message, wParam, lParam);
        return std::nullopt;
    };
    user::Type("5");
    user::ServeMessages();
    EXPECT_EQ(CountOf(child, WM_CHAR), 1) << "it goes to the window of the key-down";
    EXPECT_EQ(CountOf(edit, WM_CHAR), 1);
    EXPECT_EQ(CountOf(edit, WM_KEYUP), 1);
}

TEST_F(Keyboard, CharactersArriveWholeAndKeysWithTheirState) {
    SetFocus(child);
    user::Type("€");
    user::ServeMessages();
    // One message carries the whole code point; were its UTF-8 bytes sent apart, the last would be
    // 0xAC.
    EXPECT_EQ(LastOf(WM_CHAR)->wParam, 0x20ACu);
    SHORT shift = 0;
    answer = [&](HWND, UINT message, WPARAM wParam, LPARAM) -> std::optional<LRESULT> {
        // Read during the key-down, since Shift is up again once all is served. A negative SHORT
        // has its high bit set, which means down.
        if (message == WM_KEYDOWN && wParam == 'C') shift = GetKeyState(VK_SHIFT);
        return std::nullopt;
    };
    user::Key('C', {VK_SHIFT});
    user::ServeMessages();
    EXPECT_LT(shift, 0);
    EXPECT_GE(GetKeyState(VK_SHIFT), 0);
    EXPECT_EQ(LastOf(WM_CHAR)->wParam, 'C');
    user::Key('C', {VK_CONTROL});
    user::ServeMessages();
    // Control keeps the low five bits of the letter: 'C' is 0x43, which gives 3, and 'a' is 0x61,
    // which gives 1 below.
    EXPECT_EQ(LastOf(WM_CHAR)->wParam, 3u);
    user::KeyDown(VK_CONTROL);
    user::Type("a");
    user::KeyUp(VK_CONTROL);
    user::ServeMessages();
    EXPECT_EQ(LastOf(WM_CHAR)->wParam, 1u) << "whatever the keyboard says that it types";
    user::KeyDown(VK_DOWN);
    user::KeyDown(VK_DOWN);
    user::ServeMessages();
    EXPECT_TRUE(LastOf(WM_KEYDOWN)->lParam & 1 << 30) << "it was down before";
}

TEST_F(Keyboard, AltKeysBecomeSystemMessages) {
    SetFocus(child);
    user::Key(VK_BACK, {VK_MENU});
    user::ServeMessages();
    EXPECT_EQ(LastOf(WM_SYSCHAR)->wParam, static_cast<WPARAM>(VK_BACK));
    // Comes last, since it closes `top` even though the focus is on `child`.
    user::Key(VK_F4, {VK_MENU});
    user::ServeMessages();
    EXPECT_FALSE(IsWindow(top));
}

TEST_F(Keyboard, F1AsksForHelpUnlessTheLoopDropsIt) {
    SetFocus(child);
    user::Key(VK_F1);
    user::ServeMessages();
    EXPECT_EQ(CountOf(child, WM_HELP), 1);
    EXPECT_EQ(CountOf(top, WM_HELP), 1) << "and up to the parent";
    EXPECT_EQ(CountOf(child, WM_KEYF1), 0);
}

TEST_F(Keyboard, TheFocusMayBeHandedOnInsideItsMessage) {
    const HWND edit = CreateChild(top, {50, 0, 100, 50});
    answer = [&](HWND window, UINT message, WPARAM, LPARAM) -> std::optional<LRESULT> {
        // This call runs inside the outer SetFocus, which must not take the focus back when it
        // resumes.
        if (message == WM_SETFOCUS && window == child) SetFocus(edit);
        return std::nullopt;
    };
    SetFocus(child);
    EXPECT_EQ(GetFocus(), edit);
    std::vector<std::tuple<HWND, UINT, HWND>> moves;
    for (const Heard& entry : heard)
        if (entry.message == WM_SETFOCUS || entry.message == WM_KILLFOCUS)
            moves.emplace_back(entry.window, entry.message, reinterpret_cast<HWND>(entry.wParam));
    // The last handle of each entry is the other side of the move: the window that gains the focus
    // for a kill, the one that lost it for a set.
    EXPECT_THAT(moves, ElementsAre(std::tuple(top, WM_KILLFOCUS, child), std::tuple(child, WM_SETFOCUS, top),
                                   std::tuple(child, WM_KILLFOCUS, edit), std::tuple(edit, WM_SETFOCUS, child)));
}

TEST_F(Keyboard, AnotherProgramIsToldOnceAndTheFocusIsStillThere) {
    SetFocus(child);
    HWND focusThen = nullptr;
    answer = [&](HWND, UINT message, WPARAM, LPARAM) -> std::optional<LRESULT> {
        if (message == WM_ACTIVATEAPP) focusThen = GetFocus();
        return std::nullopt;
    };
    Forget();
    user::LeaveProgram();
    user::ServeMessages();
    // Checked before the return, which sends the message again and overwrites `focusThen`.
    EXPECT_EQ(focusThen, child);
    EXPECT_EQ(GetFocus(), nullptr);
    user::ReturnTo(top);
    user::ServeMessages();
    EXPECT_EQ(GetFocus(), top);
    EXPECT_EQ(CountOf(top, WM_ACTIVATEAPP), 2);
}

TEST_F(Keyboard, AMinimisedDialogComesBackWithItsOwner) {
    const HWND dialog = Create(WS_POPUP | WS_VISIBLE, {400, 100, 500, 200}, top);
    // A modal dialog disables its owner like this, so a return to `top` has to end at the dialog.
    EnableWindow(top, FALSE);
    ShowWindow(dialog, SW_MINIMIZE);
    user::ReturnTo(top);
    user::ServeMessages();
    EXPECT_FALSE(IsIconic(dialog));
    EXPECT_EQ(GetActiveWindow(), dialog);
}

TEST_F(Keyboard, APaneThatADialogHasDisabledGivesTheKeyboardBackToIt) {
    const HWND pane = Create(WS_POPUP | WS_VISIBLE, {0, 300, 100, 400}, top);
    const HWND dialog = Create(WS_POPUP | WS_VISIBLE, {400, 100, 500, 200}, top);
    EnableWindow(top, FALSE);
    // With owner and pane both disabled, `dialog` is the one window left that can take the
    // activation.
    EnableWindow(pane, FALSE);
    user::LeaveProgram();
    user::ReturnTo(pane);
    user::ServeMessages();
    EXPECT_EQ(GetActiveWindow(), dialog);
}

TEST_F(Keyboard, ADisabledOwnerIsActiveAgainOnceItsPopupHasGone) {
    const HWND popup = Create(WS_POPUP | WS_VISIBLE, {400, 100, 500, 200}, top);
    EXPECT_EQ(GetActiveWindow(), popup);
    EXPECT_EQ(GetLastActivePopup(top), popup);
    EnableWindow(top, FALSE);
    user::Click(top, 60, 60);
    user::Type("x");
    user::ServeMessages();
    EXPECT_EQ(CountOf(top, WM_CHAR), 0);
    EXPECT_EQ(GetActiveWindow(), popup);
    EnableWindow(top, TRUE);
    DestroyWindow(popup);
    EXPECT_EQ(GetActiveWindow(), top);
}

struct Caret : Keyboard {
    void SetUp() override {
        Keyboard::SetUp();
        const HDC dc = GetDC(top);
        const RECT all{0, 0, 200, 100};
        FillRect(dc, &all, static_cast<HBRUSH>(GetStockObject(WHITE_BRUSH)));
        ReleaseDC(top, dc);
        // A new caret is hidden until ShowCaret. It stands at x 60, to the right of `child`, so it
        // is drawn on `top` itself.
        CreateCaret(top, nullptr, 2, 10);
        SetCaretPos(60, 10);
    }
    // The caret inverts what lies below it, so on the white ground a lit pixel reads 0.
    bool IsLit() const { return user::PixelAt(top, 60, 10) == 0; }
};

TEST_F(Caret, BlinksOnceItIsShownAsOftenAsHidden) {
    EXPECT_FALSE(IsLit());
    ShowCaret(top);
    EXPECT_TRUE(IsLit());
    user::PassTime(600);
    EXPECT_FALSE(IsLit());
    user::PassTime(600);
    EXPECT_TRUE(IsLit());
    // Hiding counts: after two hides the first show leaves the caret dark, and the second lights
    // it.
    HideCaret(top);
    HideCaret(top);
    ShowCaret(top);
    EXPECT_FALSE(IsLit());
    ShowCaret(top);
    SetCaretPos(90, 10);
    EXPECT_FALSE(IsLit()) << "the old place is as it was";
}

TEST_F(Caret, OutlastsAPaintThatNeverBegan) {
    PAINTSTRUCT paint;
    EXPECT_FALSE(BeginPaint(nullptr, &paint));
    EXPECT_FALSE(EndPaint(nullptr, &paint));
    // One show is enough only if the failed calls left no hide outstanding.
    ShowCaret(top);
    EXPECT_TRUE(IsLit());
}

TEST_F(Caret, IsAwayWhileItsWindowPaints) {
    ShowCaret(top);
    // Starts as true, so the test also fails if the paint handler does not run.
    bool wasLit = true;
    answer = [&](HWND window, UINT message, WPARAM, LPARAM) -> std::optional<LRESULT> {
        if (message != WM_PAINT || window != top) return std::nullopt;
        PAINTSTRUCT paint;
        BeginPaint(window, &paint);
        wasLit = IsLit();
        EndPaint(window, &paint);
        return 0;
    };
    InvalidateRect(top, nullptr, FALSE);
    UpdateWindow(top);
    EXPECT_FALSE(wasLit);
    EXPECT_TRUE(IsLit());
}

}  // namespace
