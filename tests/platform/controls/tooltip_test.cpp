#include "platform/controls/tooltip.h"

#include <gtest/gtest.h>

#include <cstring>

#include "platform/window/headless.h"
#include "platform/window/menu.h"

namespace {

HWND tip = nullptr;
int clicks = 0;

/// Relays its mouse messages, and answers what the tip asks.
LRESULT OwnerProcedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    if (message >= WM_MOUSEFIRST && message <= WM_MOUSELAST) {
        const MSG relayed{window, message, wParam, lParam, 0, {}};
        SendMessage(tip, TTM_RELAYEVENT, 0, &relayed);
    }
    if (message == WM_LBUTTONDOWN) ++clicks;
    if (message == WM_NOTIFY && reinterpret_cast<NMHDR*>(lParam)->code == TTN_NEEDTEXT)
        std::strcpy(reinterpret_cast<NMTTDISPINFO*>(lParam)->szText, "Stop After Current File (Ctrl+Enter)");
    return DefWindowProc(window, message, wParam, lParam);
}

class Tooltip : public testing::Test {
protected:
    void SetUp() override {
        user::StartHeadless();
        const WNDCLASS description{.lpfnWndProc = OwnerProcedure, .lpszClassName = "TipOwner"};
        RegisterClass(&description);
        owner =
            CreateWindow("TipOwner", "", WS_POPUP | WS_VISIBLE, 100, 100, 300, 100, nullptr, nullptr, nullptr, nullptr);
        tip = CreateWindow(TOOLTIPS_CLASS, nullptr, WS_POPUP | TTS_ALWAYSTIP, 0, 0, 0, 0, owner, nullptr, nullptr,
                           nullptr);
        clicks = 0;
    }
    void TearDown() override {
        DestroyWindow(owner);
        UnregisterClass("TipOwner", nullptr);
    }
    TOOLINFO Tool(UINT flags, LPSTR text) const {
        return {.cbSize = sizeof(TOOLINFO),
                .uFlags = flags,
                .hwnd = owner,
                .uId = 1,
                .rect = {0, 0, 150, 100},
                .lpszText = text};
    }
    LRESULT Send(UINT message, WPARAM wParam, const TOOLINFO& tool) const {
        return SendMessage(tip, message, wParam, &tool);
    }

    HWND owner = nullptr;
};

}  // namespace

TEST_F(Tooltip, ComesWhenThePointerRestsAndGoesWhenItLeaves) {
    Send(TTM_ADDTOOL, 0, Tool(0, LPSTR_TEXTCALLBACK));
    user::MoveTo(owner, 20, 20);
    user::PassTime(400);
    EXPECT_FALSE(IsWindowVisible(tip));
    user::PassTime(200);
    EXPECT_TRUE(IsWindowVisible(tip));
    user::SavePicture(tip, "tip");
    EXPECT_EQ(GetActiveWindow(), owner);

    user::MoveTo(owner, 200, 20);
    user::ServeMessages();
    EXPECT_FALSE(IsWindowVisible(tip));
    user::MoveTo(owner, 20, 20);
    user::PassTime(600);
    EXPECT_TRUE(IsWindowVisible(tip));
    user::MoveTo({900, 900});
    user::ServeMessages();
    EXPECT_FALSE(IsWindowVisible(tip)) << "the pointer has left the window";

    user::MoveTo(owner, 20, 20);
    user::Press();
    user::Release();
    user::PassTime(600);
    EXPECT_FALSE(IsWindowVisible(tip)) << "who clicks knows what it is";

    user::MoveTo({900, 900});
    user::MoveTo(owner, 20, 20);
    user::ServeMessages();
    const HMENU menu = CreatePopupMenu();
    AppendMenu(menu, 0, 1, "Reset All");
    user::Wait(600);
    user::Then([] { EXPECT_FALSE(IsWindowVisible(tip)) << "the menu covers what it names"; });
    user::Key(VK_ESCAPE);
    TrackPopupMenu(menu, TPM_RETURNCMD, 110, 110, 0, owner, nullptr);
    DestroyMenu(menu);
}

TEST_F(Tooltip, StandsWhereItIsPutAndLetsTheMouseThrough) {
    char text[] = "The file could not be opened";
    const TOOLINFO tool = Tool(TTF_TRACK | TTF_ABSOLUTE, text);
    Send(TTM_ADDTOOL, 0, tool);
    SendMessage(tip, TTM_TRACKPOSITION, 0, MAKELPARAM(150, 120));
    Send(TTM_TRACKACTIVATE, TRUE, tool);
    RECT place{};
    GetWindowRect(tip, &place);
    EXPECT_EQ(place.left, 150);
    EXPECT_EQ(place.top, 120);
    user::Click(owner, 60, 30);  // through the tip
    user::ServeMessages();
    EXPECT_EQ(clicks, 1);
    Send(TTM_TRACKACTIVATE, FALSE, tool);
    EXPECT_FALSE(IsWindowVisible(tip));
}
