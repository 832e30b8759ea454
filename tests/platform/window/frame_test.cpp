#include <array>

#include "tests/platform/window/window_test.h"

// What surrounds the client area: sizes, scroll bars, moving and sizing by hand, places that are kept.

using testing::ElementsAre;

namespace {

using Box = std::array<LONG, 4>;  ///< left, top, right, bottom

Box BoxOf(const RECT& r) { return {r.left, r.top, r.right, r.bottom}; }
Box FrameOf(HWND window) {
    RECT frame;
    GetWindowRect(window, &frame);
    return BoxOf(frame);
}
SIZE ClientOf(HWND window) {
    RECT client;
    GetClientRect(window, &client);
    return {client.right, client.bottom};
}

struct Frame : WindowTest {};

TEST_F(Frame, TakesFromTheClientAreaWhatAdjustWindowRectSays) {
    constexpr struct {
        DWORD style, exStyle;
        int around, caption;
    } Cases[] = {
        {WS_BORDER, 0, 1, 0},
        {0, WS_EX_STATICEDGE, 1, 0},
        {0, WS_EX_CLIENTEDGE, 2, 0},
        {WS_CAPTION, 0, 3, 19},
        {WS_CAPTION | WS_THICKFRAME, 0, 4, 19},
        {WS_CAPTION | WS_THICKFRAME, WS_EX_TOOLWINDOW | WS_EX_CLIENTEDGE, 6, 16},
    };
    for (const auto& [style, exStyle, around, caption] : Cases) {
        const HWND window = Create(WS_POPUP | style, {0, 0, 200, 100}, nullptr, "Listener", exStyle);
        EXPECT_EQ(ClientOf(window).cx, 200 - 2 * around);
        EXPECT_EQ(ClientOf(window).cy, 100 - 2 * around - caption);
        RECT frame;
        GetClientRect(window, &frame);
        AdjustWindowRectEx(&frame, WS_POPUP | style, FALSE, exStyle);
        EXPECT_EQ(frame.right - frame.left, 200);
        EXPECT_EQ(frame.bottom - frame.top, 100);
    }
}

TEST_F(Frame, AWindowMayWidenItsClientAreaOverTheBorder) {
    answer = [](HWND window, UINT message, WPARAM wParam, LPARAM lParam) -> std::optional<LRESULT> {
        if (message != WM_NCCALCSIZE) return std::nullopt;
        DefWindowProc(window, message, wParam, lParam);
        reinterpret_cast<RECT*>(lParam)->left -= 1;
        return 0;
    };
    const HWND top = CreateTop();
    const HWND child = CreateChild(top, {10, 10, 60, 60}, WS_BORDER);
    EXPECT_EQ(ClientOf(child).cx, 49);
    MoveWindow(child, 20, 10, 80, 50, TRUE);
    EXPECT_EQ(ClientOf(child).cx, 79);
}

TEST_F(Frame, AScrollBarGoesWhenThePageCoversTheRange) {
    const HWND window = Create(WS_POPUP | WS_VISIBLE, {0, 0, 100, 100});
    Forget();
    SCROLLINFO information{
        .cbSize = sizeof(SCROLLINFO), .fMask = SIF_ALL, .nMin = 0, .nMax = 99, .nPage = 10, .nPos = 500};
    EXPECT_EQ(SetScrollInfo(window, SB_VERT, &information, TRUE), 90) << "the greatest position is maximum - page + 1";
    EXPECT_EQ(CountOf(window, WM_SIZE), 1) << "inside the call";
    EXPECT_EQ(ClientOf(window).cx, 84);
    information.nPage = 100;
    SetScrollInfo(window, SB_VERT, &information, TRUE);
    EXPECT_EQ(ClientOf(window).cx, 100);
}

TEST_F(Frame, AHeldArrowScrollsAgainAndAThumbFollowsThePointer) {
    const HWND window = Create(WS_POPUP | WS_VISIBLE | WS_VSCROLL, {0, 0, 100, 232});
    const SCROLLINFO information{.cbSize = sizeof(SCROLLINFO), .fMask = SIF_RANGE | SIF_PAGE, .nMax = 99, .nPage = 10};
    SetScrollInfo(window, SB_VERT, &information, TRUE);
    std::vector<std::pair<int, int>> scrolls;
    answer = [&](HWND, UINT message, WPARAM wParam, LPARAM lParam) -> std::optional<LRESULT> {
        if (message == WM_VSCROLL) {
            EXPECT_EQ(lParam, 0);
            scrolls.emplace_back(LOWORD(wParam), HIWORD(wParam));
        }
        return std::nullopt;
    };
    user::MoveTo({92, 225});
    user::Press();
    user::Wait(310);
    user::Release();
    user::ServeMessages();
    EXPECT_THAT(scrolls, ElementsAre(std::pair(SB_LINEDOWN, 0), std::pair(SB_LINEDOWN, 0), std::pair(SB_LINEDOWN, 0),
                                     std::pair(SB_ENDSCROLL, 0)));
    scrolls.clear();
    user::MoveTo({92, 20});
    user::Press();
    user::MoveTo({92, 500});
    user::Release();
    user::ServeMessages();
    EXPECT_THAT(scrolls,
                ElementsAre(std::pair(SB_THUMBTRACK, 90), std::pair(SB_THUMBPOSITION, 90), std::pair(SB_ENDSCROLL, 0)));
}

TEST_F(Frame, AMaximisedPositionIsNeverStored) {
    const HWND window = Create(WS_OVERLAPPEDWINDOW | WS_VISIBLE, {50, 60, 350, 260});
    ShowWindow(window, SW_MAXIMIZE);
    EXPECT_TRUE(IsZoomed(window));
    EXPECT_GE(ClientOf(window).cx, 1280);
    WINDOWPLACEMENT placement;
    GetWindowPlacement(window, &placement);
    EXPECT_EQ(placement.showCmd, static_cast<UINT>(SW_SHOWMAXIMIZED));
    EXPECT_EQ(placement.ptMaxPosition.x, -1);
    EXPECT_THAT(BoxOf(placement.rcNormalPosition), ElementsAre(50, 60, 350, 260));
    user::MinimiseWindow(window);  // with its button, or in the task bar
    user::ServeMessages();
    GetWindowPlacement(window, &placement);
    EXPECT_EQ(placement.flags, WPF_RESTORETOMAXIMIZED);
    user::BringBackWindow(window);
    user::ServeMessages();
    EXPECT_TRUE(IsZoomed(window));
    ShowWindow(window, SW_MINIMIZE);
    GetWindowPlacement(window, &placement);
    EXPECT_THAT(BoxOf(placement.rcNormalPosition), ElementsAre(50, 60, 350, 260));
    ShowWindow(window, SW_RESTORE);
    EXPECT_TRUE(IsZoomed(window));
    placement = {.length = sizeof placement, .showCmd = SW_SHOWNORMAL, .rcNormalPosition = {1, 2, 301, 202}};
    SetWindowPlacement(window, &placement);
    EXPECT_THAT(FrameOf(window), ElementsAre(1, 2, 301, 202));
    placement.showCmd = SW_HIDE;
    SetWindowPlacement(window, &placement);
    EXPECT_FALSE(IsWindowVisible(window));
}

TEST_F(Frame, TheDesktopKnowsWhereAMaximisedWindowReturnsTo) {
    const HWND window = Create(WS_OVERLAPPEDWINDOW, {50, 60, 350, 260});
    const auto unmaximise = [&] {
        EXPECT_TRUE(IsZoomed(window));
        user::UnmaximiseWindow(window);
        user::ServeMessages();
        EXPECT_THAT(FrameOf(window), ElementsAre(50, 60, 350, 260));
    };
    ShowWindow(window, SW_SHOWMAXIMIZED);
    unmaximise();
    ShowWindow(window, SW_MAXIMIZE);
    unmaximise();
    ShowWindow(window, SW_MAXIMIZE);
    ShowWindow(window, SW_HIDE);
    ShowWindow(window, SW_SHOW);
    unmaximise();
}

TEST_F(Frame, AWindowThatItsDesktopLeavesAsLargeAsTheScreenGetsItsOwnSizeBack) {
    const HWND window = Create(WS_OVERLAPPEDWINDOW, {50, 60, 350, 260});
    const auto clientOnScreen = [&] {
        RECT client;
        GetClientRect(window, &client);
        MapWindowPoints(window, nullptr, reinterpret_cast<POINT*>(&client), 2);
        return client;
    };
    const auto tellStateAlone = [&] {
        ShowWindow(window, SW_SHOWMAXIMIZED);
        RECT large = clientOnScreen();
        user::PlaceWindow(window, large);
        OffsetRect(&large, 0, 20);  // below its title bar, which some desktops hide while it is maximised
        user::PlaceWindow(window, large);
        user::PassTime(100);
        EXPECT_FALSE(IsZoomed(window));
        EXPECT_EQ(BoxOf(clientOnScreen()), BoxOf(large)) << "some desktops tell its place a moment later";
    };
    tellStateAlone();
    user::PassTime(200);
    EXPECT_THAT(FrameOf(window), ElementsAre(50, 60, 350, 260));

    tellStateAlone();
    user::PlaceWindow(window, {400, 300, 700, 500});
    user::PassTime(200);
    EXPECT_THAT(BoxOf(clientOnScreen()), ElementsAre(400, 300, 700, 500));
}

TEST_F(Frame, PopupsHideWithTheirOwnerAndComeBackWithIt) {
    const HWND owner = CreateTop();
    const HWND shown = Create(WS_POPUP | WS_VISIBLE, {0, 0, 10, 10}, owner);
    const HWND hidden = Create(WS_POPUP, {0, 0, 10, 10}, owner);
    ShowWindow(owner, SW_HIDE);
    EXPECT_FALSE(IsWindowVisible(shown));
    ShowWindow(owner, SW_SHOW);
    EXPECT_TRUE(IsWindowVisible(shown));
    EXPECT_FALSE(IsWindowVisible(hidden));
}

// ---- Moving by hand

struct MoveLoop : WindowTest {
    void SetUp() override {
        WindowTest::SetUp();
        answer = [this](HWND window, UINT message, WPARAM, LPARAM lParam) -> std::optional<LRESULT> {
            if (message == WM_NCHITTEST) return HTCAPTION;
            if (message == WM_ENTERSIZEMOVE) enteredAt = {GET_X_LPARAM(GetMessagePos()), GET_Y_LPARAM(GetMessagePos())};
            if (message == WM_MOVING && onMoving) onMoving(window, *reinterpret_cast<RECT*>(lParam));
            return std::nullopt;
        };
        pane = CreateTop(100, 50);
    }
    std::vector<UINT> LoopMessages(HWND window) const {
        return HeardBy(window, {WM_ENTERSIZEMOVE, WM_MOVING, WM_EXITSIZEMOVE});
    }

    HWND pane = nullptr;
    POINT enteredAt{};
    std::function<void(HWND, RECT&)> onMoving;
};

TEST_F(MoveLoop, FollowsThePointerAndEscPutsTheWindowBack) {
    user::MoveTo({110, 110});
    user::Press();
    user::MoveTo({140, 130});
    user::Then([this] { EXPECT_EQ(FrameOf(pane)[0], 130); });
    user::Release();
    user::ServeMessages();
    EXPECT_EQ(enteredAt.x, 110);
    EXPECT_THAT(FrameOf(pane), ElementsAre(130, 120, 230, 170));
    EXPECT_THAT(LoopMessages(pane), ElementsAre(WM_ENTERSIZEMOVE, WM_MOVING, WM_EXITSIZEMOVE));
    user::Press();
    user::MoveTo({300, 300});
    user::Key(VK_ESCAPE);
    user::Release();
    user::ServeMessages();
    EXPECT_EQ(FrameOf(pane)[0], 130);
}

TEST_F(MoveLoop, AHandlerThatPutsTheRectangleBackSumsTheMotionUp) {
    LONG sum = 0;
    onMoving = [&](HWND, RECT& frame) {
        sum += frame.left - 100;
        frame = {100, 100, 200, 150};
    };
    user::MoveTo({110, 110});
    user::Press();
    for (LONG x : {113, 118, 121}) user::MoveTo({x, 110});
    user::Release();
    user::ServeMessages();
    EXPECT_EQ(sum, 11);
    EXPECT_EQ(FrameOf(pane)[0], 100);
}

TEST_F(MoveLoop, HandsTheSamePressOnToTheWindowThatReplacesThisOne) {
    for (const bool isPosted : {true, false}) {
        if (!IsWindow(pane)) pane = CreateTop(100, 50);
        HWND next = nullptr;
        onMoving = [&](HWND window, RECT& frame) {
            if (next) return;
            next = Create(WS_POPUP | WS_VISIBLE, frame);
            DestroyWindow(window);
            const LPARAM point = static_cast<LPARAM>(GetMessagePos());
            if (isPosted)
                PostMessage(next, WM_NCLBUTTONDOWN, HTCAPTION, point);
            else
                SendMessage(next, WM_NCLBUTTONDOWN, HTCAPTION, point);
        };
        user::MoveTo({110, 110});
        user::Press();
        user::MoveTo({120, 110});
        user::MoveTo({150, 110});
        user::Release();
        user::MoveTo({500, 500});
        user::ServeMessages();
        EXPECT_EQ(FrameOf(next)[0], 140) << "posted: " << isPosted;
        DestroyWindow(next);
    }
}

TEST_F(MoveLoop, EndsAtOnceWhenTheButtonIsUp) {
    SendMessage(pane, WM_NCLBUTTONDOWN, HTCAPTION, MAKELPARAM(110, 110));
    EXPECT_THAT(LoopMessages(pane), ElementsAre(WM_ENTERSIZEMOVE, WM_EXITSIZEMOVE));
}

/// Whoever holds the button holds something there.
TEST_F(MoveLoop, WhereOneTypesComesIntoViewOnceTheButtonIsUp) {
    MoveWindow(pane, 100, 100, 100, 200, FALSE);
    SetLeastHeight(pane, 200);
    const HWND field = CreateChild(pane, {0, 170, 50, 190});
    SetFocus(field);
    const auto isInView = [&] {
        return FrameOf(field)[1] >= FrameOf(pane)[1] && FrameOf(field)[3] <= FrameOf(pane)[3];
    };
    onMoving = [](HWND, RECT& frame) { frame.bottom = frame.top + 60; };
    const auto drag = [&] {
        user::MoveTo({110, 110});
        user::Press();
        user::MoveTo({120, 110});
        user::MoveTo({110, 110});
        user::Then([&] { EXPECT_FALSE(isInView()); });
        user::Release();
        user::ServeMessages();
    };
    drag();
    EXPECT_TRUE(isInView());
    user::Wheel(9);
    drag();
    EXPECT_FALSE(isInView()) << "where the wheel has left it";
}

TEST_F(Frame, ACornerInsideTheClientAreaSizesADecoratedWindow) {
    const HWND window = Create(WS_OVERLAPPEDWINDOW | WS_VISIBLE, {100, 100, 300, 250});
    answer = [](HWND, UINT message, WPARAM, LPARAM lParam) -> std::optional<LRESULT> {
        if (message == WM_GETMINMAXINFO) reinterpret_cast<MINMAXINFO*>(lParam)->ptMinTrackSize = {150, 100};
        return message == WM_NCHITTEST ? std::optional<LRESULT>(HTBOTTOMRIGHT) : std::nullopt;
    };
    user::MoveTo({290, 240});
    user::Press();
    user::MoveTo({310, 250});
    user::Then([&] { EXPECT_THAT(FrameOf(window), ElementsAre(100, 100, 320, 260)); });
    user::MoveTo({0, 0});
    user::Release();
    user::ServeMessages();
    EXPECT_THAT(FrameOf(window), ElementsAre(100, 100, 250, 200));

    ShowWindow(window, SW_MAXIMIZE);
    const SIZE whole = ClientOf(window);
    user::Drag(window, {whole.cx - 5, whole.cy - 5}, {300, 200});
    user::ServeMessages();
    EXPECT_EQ(ClientOf(window).cx, whole.cx) << "a desktop keeps it as large as the screen";
}

}  // namespace
