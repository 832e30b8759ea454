/*
 * Checks how window classes are found and dropped, and what happens to windows from creation
 * through reparenting to their end. Most tests build a small tree of top windows, children and
 * popups, change or destroy one of them, and compare the order of recorded messages or the links
 * that remain. Owner and parent are different links: a popup hangs on a top-level owner, a child
 * on its parent, and both decide what is destroyed together. Handlers set in `answer` act during
 * creation or destruction, where the order matters.
 */
#include "tests/platform/window/window_test.h"

// Classes, the life of windows, and what they keep.

using testing::ElementsAre;

namespace {

// A made-up handle that lets a test speak as a second module.
const HINSTANCE PlugIn = reinterpret_cast<HINSTANCE>(INT_PTR{0x1000});

struct Classes : WindowTest {};

TEST_F(Classes, AreFoundWithoutCaseAndBelongToTheirModule) {
    Register("Shared", CS_GLOBALCLASS);
    WNDCLASS description{
        .style = CS_GLOBALCLASS, .lpfnWndProc = DefWindowProc, .hInstance = PlugIn, .lpszClassName = "SHARED"};
    EXPECT_EQ(RegisterClass(&description), 0) << "the name is taken";
    EXPECT_FALSE(UnregisterClass("Shared", PlugIn)) << "only its own module can drop it";
    // This overwrites `description`, whose procedure was DefWindowProc, so the next check sees the
    // registered class and not the refused one.
    EXPECT_TRUE(GetClassInfo(PlugIn, "shared", &description));
    EXPECT_NE(description.lpfnWndProc, DefWindowProc) << "the first class is left alone";

    const HWND window = CreateTop(10, 10, "sHaReD");
    ASSERT_TRUE(window);
    // Succeeds although `window` still lives: no new window can be made from the class, but the
    // old one keeps its procedure.
    EXPECT_TRUE(UnregisterClass("Shared", nullptr));
    EXPECT_FALSE(CreateTop(10, 10, "Shared"));
    Forget();
    SendMessage(window, WM_USER, 0, 0);
    EXPECT_EQ(CountOf(window, WM_USER), 1) << "living windows go on";
}

struct WindowLife : WindowTest {};

TEST_F(WindowLife, LaysOutOnceItHasAClientArea) {
    RECT clientInCreate{};
    answer = [&](HWND window, UINT message, WPARAM, LPARAM) -> std::optional<LRESULT> {
        if (message == WM_CREATE) GetClientRect(window, &clientInCreate);
        return std::nullopt;
    };
    const HWND window = Create(WS_POPUP | WS_BORDER | WS_VISIBLE, {10, 20, 110, 70});
    // The window is 110 - 10 = 100 wide, and a border of one pixel on each side leaves 98.
    // WM_NCCALCSIZE has run by then, so WM_CREATE can already lay out.
    EXPECT_EQ(clientInCreate.right, 98);
    EXPECT_THAT(HeardBy(window, {WM_NCCREATE, WM_NCCALCSIZE, WM_CREATE, WM_SIZE, WM_MOVE, WM_SHOWWINDOW}),
                ElementsAre(WM_NCCREATE, WM_NCCALCSIZE, WM_CREATE, WM_SIZE, WM_MOVE, WM_SHOWWINDOW));
    // The message gives the client origin, which is the window's corner at (10, 20) moved in by
    // the border.
    EXPECT_EQ(LastOf(WM_MOVE)->lParam, MAKELPARAM(11, 21));
}

TEST_F(WindowLife, RefusedCreationGivesNoWindow) {
    answer = [](HWND, UINT message, WPARAM, LPARAM) {
        return message == WM_CREATE ? std::optional<LRESULT>(-1) : std::nullopt;
    };
    EXPECT_FALSE(CreateTop());
    EXPECT_EQ(GetTopWindow(nullptr), nullptr);
}

TEST_F(WindowLife, ChildrenEndBetweenTheTwoLastMessagesOfTheirParent) {
    const HWND top = CreateTop();
    const HWND child = CreateChild(top, {0, 0, 10, 10});
    // A child can't own a popup, so the ownership goes up to `top`.
    const HWND popup = Create(WS_POPUP, {0, 0, 10, 10}, child);
    EXPECT_EQ(GetWindow(popup, GW_OWNER), top);
    Forget();
    DestroyWindow(top);
    std::vector<std::pair<HWND, UINT>> ends;
    for (const Heard& entry : heard)
        if (entry.message == WM_DESTROY || entry.message == WM_NCDESTROY)
            ends.emplace_back(entry.window, entry.message);
    // Owned popups end completely before their owner hears WM_DESTROY. A child ends inside its
    // parent's pair, so the parent can still reach it in WM_DESTROY but not in WM_NCDESTROY.
    EXPECT_THAT(
        ends, ElementsAre(std::pair(popup, WM_DESTROY), std::pair(popup, WM_NCDESTROY), std::pair(top, WM_DESTROY),
                          std::pair(child, WM_DESTROY), std::pair(child, WM_NCDESTROY), std::pair(top, WM_NCDESTROY)));
    EXPECT_FALSE(IsWindow(child));
    EXPECT_NE(CreateTop(), top) << "a handle value isn't used again soon";
}

TEST_F(WindowLife, PopupsEndWithAnOwnerThatHasBecomeAChild) {
    const HWND top = CreateTop(), page = CreateTop();
    const HWND tip = Create(WS_POPUP, {0, 0, 10, 10}, page);
    // `page` still owns `tip` after it becomes a child, so destroying `top` has to look for popups
    // below its children too.
    SetParent(page, top);
    DestroyWindow(top);
    EXPECT_FALSE(IsWindow(tip));
}

TEST_F(WindowLife, OnlyTopLevelWindowsAreGivenPopups) {
    const HWND top = CreateTop(), popup = CreateTop();
    const HWND child = CreateChild(top, {0, 0, 10, 10});
    SetWindowLong(popup, GWL_HWNDPARENT, reinterpret_cast<LONG_PTR>(child));
    DestroyWindow(child);
    EXPECT_EQ(GetWindow(popup, GW_OWNER), top);
}

TEST_F(WindowLife, AnEndingWindowLeavesNeitherFocusNorCaptureBehind) {
    const HWND top = CreateTop();
    const HWND child = CreateChild(top, {0, 0, 10, 10});
    // `child` is still alive when its parent hears WM_DESTROY, so it can be given both here. They
    // must be cleared again when `child` itself ends.
    answer = [&](HWND window, UINT message, WPARAM, LPARAM) -> std::optional<LRESULT> {
        if (message != WM_DESTROY || window != top) return std::nullopt;
        SetFocus(child);
        SetCapture(child);
        return 0;
    };
    DestroyWindow(top);
    EXPECT_EQ(GetFocus(), nullptr);
    EXPECT_EQ(GetCapture(), nullptr);
    EXPECT_NE(LastOf(WM_NCDESTROY)->window, child);
    EXPECT_EQ(heard.back().message, WM_NCDESTROY) << "nothing comes after the last message";
}

TEST_F(WindowLife, WordsAreSlotsOfPointerSize) {
    const HWND window = CreateTop();
    const LONG_PTR pointer = reinterpret_cast<LONG_PTR>(this);
    // Offsets 0 and 4 each hold a full pointer, which would overlap on a 64-bit platform if they
    // counted bytes. Adding the offset makes the values differ, so slots that were mixed up would
    // show.
    for (int offset : {0, 4, GWL_USERDATA}) SetWindowLong(window, offset, pointer + offset);
    for (int offset : {0, 4, GWL_USERDATA}) EXPECT_EQ(GetWindowLong(window, offset), pointer + offset);
    SetWindowLong(window, 8, pointer);
    EXPECT_EQ(GetWindowLong(window, 8), 0) << "the class has 8 extra bytes";
    SetProp(window, "Name", this);
    EXPECT_EQ(GetProp(window, "NAME"), this);
}

TEST_F(WindowLife, AMovedChildKeepsWhatItHas) {
    const HWND first = CreateTop(), second = CreateTop();
    const HWND child = CreateChild(first, {5, 5, 50, 50});
    const HWND inner = CreateChild(child, {1, 1, 9, 9});
    SetWindowText(inner, "kept");
    // The subtree moves as it is: `inner` keeps its handle, text and visibility.
    SetParent(child, second);
    EXPECT_EQ(GetParent(child), second);
    EXPECT_TRUE(IsChild(second, inner));
    char text[8];
    GetWindowText(inner, text, sizeof text);
    EXPECT_STREQ(text, "kept");
    EXPECT_TRUE(IsWindowVisible(inner));
}

TEST_F(WindowLife, NewChildrenGoToTheBottomAndNewPopupsToTheTop) {
    const HWND top = CreateTop();
    const HWND a = CreateChild(top, {0, 0, 10, 10}), b = CreateChild(top, {0, 0, 10, 10});
    EXPECT_EQ(GetWindow(top, GW_CHILD), a);
    EXPECT_EQ(GetWindow(a, GW_HWNDNEXT), b);
    BringWindowToTop(b);
    EXPECT_EQ(GetWindow(top, GW_CHILD), b);
    const HWND popup = Create(WS_POPUP, {0, 0, 10, 10}, top);
    EXPECT_EQ(GetTopWindow(nullptr), popup);
    BringWindowToTop(top);
    EXPECT_EQ(GetTopWindow(nullptr), popup) << "popups stay above their owner";
}

}  // namespace
