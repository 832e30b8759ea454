#include "platform/window/backends/headless/headless_backend.h"
#include "tests/platform/window/window_test.h"

// Surfaces, update regions and clips, told by the pixels.

using testing::ElementsAre;

namespace {

constexpr std::uint32_t White = 0xFFFFFF;
constexpr std::uint32_t Red = 0xFF0000;
constexpr std::uint32_t Green = 0x00FF00;

struct Painting : WindowTest {
    void SetUp() override {
        WindowTest::SetUp();
        Register("White", CS_DBLCLKS, static_cast<HBRUSH>(GetStockObject(WHITE_BRUSH)));
        Register("WhiteAnew", CS_HREDRAW | CS_VREDRAW, static_cast<HBRUSH>(GetStockObject(WHITE_BRUSH)));
        answer = [this](HWND window, UINT message, WPARAM, LPARAM) -> std::optional<LRESULT> {
            const auto colour = colours.find(window);
            if (message != WM_PAINT || colour == colours.end()) return std::nullopt;
            PAINTSTRUCT paint;
            const HDC dc = BeginPaint(window, &paint);
            painted.emplace_back(window, paint.rcPaint);
            Fill(dc, {-1000, -1000, 1000, 1000}, colour->second);
            EndPaint(window, &paint);
            return 0;
        };
    }

    static void Fill(HDC dc, RECT area, COLORREF colour) {
        const HBRUSH brush = CreateSolidBrush(colour);
        FillRect(dc, &area, brush);
        DeleteObject(brush);
    }
    static void Draw(HWND window, RECT area, COLORREF colour) {
        const HDC dc = GetDC(window);
        Fill(dc, area, colour);
        ReleaseDC(window, dc);
    }

    std::map<HWND, COLORREF> colours;  ///< of windows that fill themselves
    std::vector<std::pair<HWND, RECT>> painted;
};

TEST_F(Painting, ShowsWhatHasChangedWhileTheWindowWasMinimised) {
    const HWND window = CreateTop(200, 100, "White"), child = CreateChild(window, {10, 10, 60, 60}, 0, 0, "White");
    colours[child] = RGB(255, 0, 0);
    user::ServeMessages();
    ShowWindow(window, SW_MINIMIZE);
    colours[child] = RGB(0, 255, 0);
    InvalidateRect(child, nullptr, FALSE);
    UpdateWindow(child);
    ShowWindow(window, SW_RESTORE);
    user::ServeMessages();
    EXPECT_EQ(user::PixelAt(child, 5, 5), Green);
}

TEST_F(Painting, ComesLaterOrAtOnceAndOnlyWhereItIsDue) {
    const HWND window = CreateTop(200, 100, "White");
    colours[window] = RGB(255, 0, 0);
    user::ServeMessages();
    EXPECT_EQ(user::PixelAt(window, 150, 50), Red);

    colours[window] = RGB(0, 255, 0);
    const RECT part{10, 10, 20, 20};
    InvalidateRect(window, &part, FALSE);
    EXPECT_EQ(user::PixelAt(window, 15, 15), Red) << "invalidating never paints";
    UpdateWindow(window);
    EXPECT_EQ(user::PixelAt(window, 15, 15), Green);
    EXPECT_EQ(user::PixelAt(window, 20, 20), Red) << "the clip is exactly the update region";
    Forget();
    UpdateWindow(window);
    EXPECT_EQ(CountOf(window, WM_PAINT), 0) << "nothing is due any more";
}

TEST_F(Painting, KeepsTheWishToEraseUntilTheNextPaint) {
    const HWND window = CreateTop(200, 100, "White");
    user::ServeMessages();
    Forget();
    const RECT part{0, 0, 10, 10};
    InvalidateRect(window, &part, TRUE);
    InvalidateRect(window, &part, FALSE);
    user::ServeMessages();
    EXPECT_EQ(CountOf(window, WM_ERASEBKGND), 1);
    InvalidateRect(window, &part, TRUE);
    ValidateRect(window, nullptr);
    user::ServeMessages();
    EXPECT_EQ(CountOf(window, WM_ERASEBKGND), 1);
}

TEST_F(Painting, WhatIsDrawnDirectlyStaysAndInvertingTwiceGivesItBack) {
    const HWND window = CreateTop(200, 100, "White");
    user::ServeMessages();
    Draw(window, {0, 0, 50, 50}, RGB(255, 0, 0));
    const HDC dc = GetDC(window);
    const RECT mark{40, 40, 60, 60};
    DrawFocusRect(dc, &mark);
    DrawFocusRect(dc, &mark);
    ReleaseDC(window, dc);
    user::ServeMessages();
    EXPECT_EQ(user::PixelAt(window, 40, 40), Red);
    EXPECT_EQ(user::PixelAt(window, 59, 59), White);
}

TEST_F(Painting, AParentThatDrawsOverItsChildrenHasThemPaintAfterwards) {
    const HWND open = CreateTop(200, 100, "White");
    const HWND child = CreateChild(open, {10, 10, 50, 50}, 0, 0, "White");
    colours = {{open, RGB(255, 0, 0)}, {child, RGB(0, 255, 0)}};
    user::ServeMessages();
    painted.clear();
    InvalidateRect(open, nullptr, FALSE);
    ValidateRect(child, nullptr);
    user::ServeMessages();
    EXPECT_EQ(painted.size(), 2u);
    EXPECT_EQ(user::PixelAt(open, 20, 20), Green);

    SetWindowLong(open, GWL_STYLE, GetWindowLong(open, GWL_STYLE) | WS_CLIPCHILDREN);
    painted.clear();
    InvalidateRect(open, nullptr, FALSE);
    user::ServeMessages();
    EXPECT_EQ(painted.size(), 1u) << "with WS_CLIPCHILDREN they are left alone";
    Draw(open, {0, 0, 200, 100}, RGB(255, 0, 0));
    EXPECT_EQ(user::PixelAt(open, 20, 20), Green);
}

TEST_F(Painting, GoesOnUnderASeeThroughOverlay) {
    const HWND frame = CreateTop(200, 100, "White");
    const HWND pane = CreateChild(frame, {0, 0, 100, 100}, WS_CLIPSIBLINGS, 0, "White");
    Register("Overlay", 0, static_cast<HBRUSH>(GetStockObject(NULL_BRUSH)));
    const HWND overlay = CreateChild(frame, {0, 0, 200, 100}, 0, WS_EX_TRANSPARENT, "Overlay");
    BringWindowToTop(overlay);
    colours[pane] = RGB(0, 255, 0);
    user::ServeMessages();
    EXPECT_EQ(user::PixelAt(pane, 5, 5), Green);
    EXPECT_EQ(user::PixelAt(frame, 150, 50), White);
    colours[pane] = RGB(255, 0, 0);
    InvalidateRect(pane, nullptr, FALSE);
    user::ServeMessages();
    EXPECT_EQ(user::PixelAt(pane, 5, 5), Red);
}

TEST_F(Painting, OverlappingSiblingsShowTheLowerOneUnlessItSparesThem) {
    const HWND frame = CreateTop(200, 100, "White");
    const HWND upper = CreateChild(frame, {0, 0, 60, 60}, 0, 0, "White");
    const HWND lower = CreateChild(frame, {30, 30, 90, 90}, 0, 0, "White");
    colours = {{upper, RGB(255, 0, 0)}, {lower, RGB(0, 255, 0)}};
    user::ServeMessages();
    EXPECT_EQ(user::PixelAt(frame, 40, 40), Green);
    SetWindowLong(lower, GWL_STYLE, GetWindowLong(lower, GWL_STYLE) | WS_CLIPSIBLINGS);
    InvalidateRect(frame, nullptr, TRUE);
    user::ServeMessages();
    EXPECT_EQ(user::PixelAt(frame, 40, 40), Red);
}

TEST_F(Painting, AMovedWindowTakesItsPictureAlong) {
    const HWND frame = CreateTop(200, 100, "White");
    const HWND child = CreateChild(frame, {0, 0, 40, 40}, 0, 0, "White");
    user::ServeMessages();
    Draw(child, {0, 0, 40, 40}, RGB(255, 0, 0));
    Forget();
    MoveWindow(child, 20, 10, 50, 40, TRUE);
    user::ServeMessages();
    EXPECT_EQ(user::PixelAt(frame, 20, 10), Red);
    EXPECT_EQ(user::PixelAt(frame, 59, 49), Red);
    EXPECT_EQ(user::PixelAt(frame, 60, 49), White) << "what is new in it gets painted";
    EXPECT_EQ(user::PixelAt(frame, 10, 5), White) << "and what it uncovered";

    const HWND anew = CreateChild(frame, {100, 0, 140, 40}, 0, 0, "WhiteAnew");
    user::ServeMessages();
    Draw(anew, {0, 0, 40, 40}, RGB(255, 0, 0));
    MoveWindow(anew, 100, 0, 41, 40, TRUE);
    user::ServeMessages();
    EXPECT_EQ(user::PixelAt(anew, 0, 0), White) << "CS_HREDRAW paints everything anew";
}

TEST_F(Painting, WhatASmallerWindowCannotTakeAlongIsPaintedAnew) {
    LONG frame = 20;  // at the left
    answer = [&, paints = answer](HWND window, UINT message, WPARAM wParam, LPARAM lParam) -> std::optional<LRESULT> {
        if (message != WM_NCCALCSIZE) return paints(window, message, wParam, lParam);
        reinterpret_cast<RECT*>(lParam)->left += frame;
        return 0;
    };
    const HWND window = CreateTop(200, 100, "White");
    colours[window] = RGB(255, 0, 0);
    user::ServeMessages();
    colours[window] = RGB(0, 255, 0);
    frame = 0;
    SetWindowPos(window, nullptr, 0, 0, 170, 100, SWP_NOMOVE | SWP_NOZORDER | SWP_FRAMECHANGED);
    user::ServeMessages();
    EXPECT_EQ(user::PixelAt(window, 149, 50), Red);
    EXPECT_EQ(user::PixelAt(window, 150, 50), Green);
}

TEST_F(Painting, WindowsThatMoveTogetherShowNothingInBetween) {
    struct Watched : HeadlessBackend {
        explicit Watched(int* shown) : HeadlessBackend(true, {1280, 1024}), shown_(shown) {}
        void Present(NativeWindow&, const Surface&, const Region&) override { ++*shown_; }
        int* shown_;
    };
    int shown = 0;
    UseBackend(std::make_unique<Watched>(&shown));
    const HWND window = CreateTop(200, 100, "White");
    const HWND children[] = {CreateChild(window, {0, 0, 50, 50}), CreateChild(window, {50, 0, 100, 50})};
    UpdateWindow(window);
    answer = [](HWND moved, UINT message, WPARAM, LPARAM) -> std::optional<LRESULT> {
        if (message == WM_MOVE) Draw(moved, {0, 0, 50, 50}, RGB(255, 0, 0));
        return std::nullopt;
    };
    shown = 0;
    HDWP positions = BeginDeferWindowPos(2);
    for (const HWND child : children)
        positions = DeferWindowPos(positions, child, nullptr, 100, 20, 50, 50, SWP_NOZORDER);
    EXPECT_TRUE(EndDeferWindowPos(positions));
    EXPECT_EQ(shown, 0);
    Draw(children[1], {0, 0, 1, 1}, RGB(255, 0, 0));
    EXPECT_EQ(shown, 1);
}

TEST_F(Painting, AWindowOfAnotherSizeIsShownOnlyWhole) {
    struct Watched : HeadlessBackend {
        explicit Watched(std::vector<std::uint32_t>* corners)
            : HeadlessBackend(true, {1280, 1024}), corners_(corners) {}
        void Present(NativeWindow&, const Surface& surface, const Region&) override {
            corners_->push_back(surface.PixelAt(surface.Width() - 5, surface.Height() - 5));
        }
        std::vector<std::uint32_t>* corners_;
    };
    std::vector<std::uint32_t> corners;
    UseBackend(std::make_unique<Watched>(&corners));
    const auto serve = [] {
        for (MSG message; PeekMessage(&message, nullptr, 0, 0, PM_REMOVE);) DispatchMessage(&message);
    };
    const HWND window = Create(WS_POPUP | WS_BORDER | WS_VISIBLE, {0, 0, 100, 100}, nullptr, "White");
    serve();
    answer = [](HWND framed, UINT message, WPARAM, LPARAM) -> std::optional<LRESULT> {
        if (message == WM_SIZE) ReleaseDC(framed, GetDC(framed));  // as to measure a text
        if (message != WM_NCPAINT) return std::nullopt;
        const HDC dc = GetWindowDC(framed);
        Fill(dc, {0, 0, 10, 10}, RGB(255, 0, 0));
        ReleaseDC(framed, dc);
        return 0;
    };
    corners.clear();
    MoveWindow(window, 0, 0, 300, 300, TRUE);
    serve();
    EXPECT_THAT(corners, testing::Each(White));
    EXPECT_FALSE(corners.empty());
}

TEST_F(Painting, AWindowTooLargeForTheDesktopIsSeenOnceItIsSmaller) {
    struct Limited : HeadlessBackend {
        explicit Limited(std::uint32_t* shown) : HeadlessBackend(true, {1280, 1024}), shown_(shown) {}
        std::unique_ptr<NativeWindow> CreateNativeWindow(const NativeWindowRequest& request) override {
            const bool isTooLarge = request.client.right - request.client.left > 16384;
            return isTooLarge ? nullptr : HeadlessBackend::CreateNativeWindow(request);
        }
        void Present(NativeWindow&, const Surface& surface, const Region&) override {
            *shown_ = surface.PixelAt(150, 50);
        }
        std::uint32_t* shown_;
    };
    std::uint32_t shown = 0;
    UseBackend(std::make_unique<Limited>(&shown));
    const HWND window = CreateTop(20000, 100, "White");
    colours[window] = RGB(255, 0, 0);
    SetWindowText(window, "a title");
    UpdateWindow(window);
    MoveWindow(window, 0, 0, 200, 100, TRUE);
    UpdateWindow(window);
    ShowWindow(window, SW_HIDE);
    ShowWindow(window, SW_SHOW);
    UpdateWindow(window);
    EXPECT_EQ(shown, Red);
}

TEST_F(Painting, TheScreenCanBeCopied) {
    const HWND lower = CreateTop(200, 100, "White");
    const HWND upper = Create(WS_POPUP | WS_VISIBLE, {150, 120, 160, 130}, nullptr, "White");
    colours = {{lower, RGB(255, 0, 0)}, {upper, RGB(0, 255, 0)}};
    user::ServeMessages();
    const HDC screen = GetDC(nullptr), memory = CreateCompatibleDC(screen);
    const HBITMAP bitmap = CreateCompatibleBitmap(screen, 20, 20);
    const HGDIOBJ old = SelectObject(memory, bitmap);
    EXPECT_TRUE(BitBlt(memory, 0, 0, 20, 20, screen, 145, 115, SRCCOPY));
    EXPECT_EQ(GetPixel(memory, 4, 4), RGB(255, 0, 0));
    EXPECT_EQ(GetPixel(memory, 5, 5), RGB(0, 255, 0));
    EXPECT_TRUE(BitBlt(memory, 0, 0, 20, 20, screen, -10, -10, SRCCOPY));
    EXPECT_EQ(GetPixel(memory, 4, 4), RGB(255, 0, 0)) << "nothing lies beside the screen";
    EXPECT_EQ(GetPixel(memory, 10, 10), GetSysColor(COLOR_BACKGROUND));
    SelectObject(memory, old);
    DeleteObject(bitmap);
    DeleteDC(memory);
    ReleaseDC(nullptr, screen);
}

TEST_F(Painting, ScrollingMovesPixelsAndWhatIsStillDue) {
    const HWND window = CreateTop(100, 100, "White");
    user::ServeMessages();
    Draw(window, {0, 50, 100, 60}, RGB(255, 0, 0));
    const RECT due{0, 70, 100, 80}, area{0, 20, 100, 100};
    InvalidateRect(window, &due, FALSE);
    RECT uncovered;
    ScrollWindowEx(window, 0, -20, &area, nullptr, nullptr, &uncovered, 0);
    EXPECT_EQ(user::PixelAt(window, 50, 30), Red);
    EXPECT_EQ(user::PixelAt(window, 50, 50), White);
    EXPECT_EQ(uncovered.top, 80);
    RECT update;
    GetUpdateRect(window, &update, FALSE);
    EXPECT_EQ(update.top, 50);
    ScrollWindowEx(window, 0, 8192, &area, nullptr, nullptr, &uncovered, 0);
    EXPECT_EQ(uncovered.top, 20);
    EXPECT_EQ(uncovered.bottom, 100);
}

TEST_F(Painting, StopsForAWindowAndItsChildrenWhileRedrawIsOff) {
    const HWND frame = CreateTop(200, 100, "White");
    const HWND child = CreateChild(frame, {0, 0, 40, 40}, 0, 0, "White");
    user::ServeMessages();
    SendMessage(frame, WM_SETREDRAW, FALSE, 0);
    Draw(child, {0, 0, 40, 40}, RGB(255, 0, 0));
    InvalidateRect(child, nullptr, TRUE);
    Forget();
    SendMessage(frame, WM_SETREDRAW, TRUE, 0);
    user::ServeMessages();
    EXPECT_EQ(user::PixelAt(child, 5, 5), White);
    EXPECT_EQ(CountOf(child, WM_PAINT), 0);
    EXPECT_TRUE(IsWindowVisible(frame));
}

TEST_F(Painting, AHiddenWindowDrawsNothing) {
    const HWND frame = CreateTop(200, 100, "White");
    const HWND child = CreateChild(frame, {0, 0, 40, 40}, 0, 0, "White");
    user::ServeMessages();
    ShowWindow(child, SW_HIDE);
    user::ServeMessages();
    Draw(child, {0, 0, 40, 40}, RGB(255, 0, 0));
    EXPECT_EQ(user::PixelAt(frame, 5, 5), White);
}

}  // namespace
