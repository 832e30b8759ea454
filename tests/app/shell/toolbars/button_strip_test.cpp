#include <gmock/gmock.h>

#include "app/shell/toolbars/button_strip.h"
#include "platform/window/headless.h"

using ::testing::ElementsAre;
using ::testing::IsEmpty;

namespace {

constexpr UINT MenuAsked = 9999;

ButtonStrip* strip = nullptr;
std::vector<std::pair<UINT, UINT>> heard;  ///< commands and notices

LRESULT OnMessage(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    if (message == WM_COMMAND) heard.emplace_back(LOWORD(wParam), HIWORD(wParam));
    if (message == WM_CONTEXTMENU) heard.emplace_back(MenuAsked, 0);
    const bool isOfMouse = (message >= WM_MOUSEMOVE && message <= WM_RBUTTONUP) || message == WM_CANCELMODE;
    return strip && isOfMouse ? ButtonStrip_OnMouse(*strip, message, wParam, lParam)
                              : DefWindowProc(window, message, wParam, lParam);
}

}  // namespace

TEST(ButtonStrips, TellOfTheButtonsThatAreClicked) {
    user::StartHeadless();
    const WNDCLASS description{.lpfnWndProc = OnMessage, .lpszClassName = "Strip"};
    RegisterClass(&description);
    const HWND window =
        CreateWindowEx(0, "Strip", "", WS_POPUP | WS_VISIBLE, 0, 0, 200, 100, nullptr, nullptr, nullptr, nullptr);
    ButtonStrip own{.window = window,
                    .place = {0, 0, 150, 20},
                    .dragLimits = {4, 4},
                    .items = {{.place = {0, 0, 20, 20}, .command = 1},
                              {.place = {20, 0, 40, 20}, .command = 2, .tellsPress = true},
                              {.place = {40, 0, 60, 20}, .command = 3, .isButton = false}}};
    strip = &own;
    const auto after = [](auto... acts) {
        heard.clear();
        (acts(), ...);
        user::ServeMessages();
        return heard;
    };
    const auto drag = [&](int from, int to) { return [=] { user::Drag(window, {from, 10}, {to, 10}); }; };
    EXPECT_THAT(after([&] { user::Click(window, 5, 5); }), ElementsAre(std::pair(1, STRIPNOTICE_CLICKED)));
    EXPECT_EQ(own.hot, STRIPHIT_FIRSTBUTTON);
    EXPECT_THAT(after([&] { user::Click(window, 25, 5); }),
                ElementsAre(std::pair(2, STRIPNOTICE_PRESSED), std::pair(2, STRIPNOTICE_CLICKED)));
    EXPECT_THAT(after([&] { user::Click(window, 45, 5); }), IsEmpty());
    EXPECT_THAT(after(drag(5, 35)), IsEmpty()) << "it was released elsewhere";
    EXPECT_THAT(after([&] { user::RightClick(window, 5, 5); }), ElementsAre(std::pair(MenuAsked, 0)));
    after([&] { user::MoveTo(window, 5, 50); });
    EXPECT_EQ(own.hot, STRIPHIT_NONE);

    own.items.clear();
    own.hasChanged = true;
    EXPECT_THAT(after([&] { user::Click(window, 5, 5); }), IsEmpty());
    EXPECT_FALSE(GetCapture());
    strip = nullptr;
    DestroyWindow(window);
    UnregisterClass("Strip", nullptr);
}
