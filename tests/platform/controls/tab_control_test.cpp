#include "platform/controls/tab_control.h"

#include "tests/platform/controls/controls_test.h"

using testing::ElementsAre;

/// A page that lies on the tabs' window, as dialogs make it: behind it in their order.
TEST_F(ControlsTest, TabsAndTheirPagesLeaveEachOtherAlone) {
    std::vector<int> shown;
    bool refuses = false;
    const HWND tabs = Make(WC_TABCONTROL, "", WS_TABSTOP, {10, 10, 310, 210});
    answer = [&](HWND window, UINT message, WPARAM, LPARAM lParam) -> std::optional<LRESULT> {
        if (window != panel || message != WM_NOTIFY) return std::nullopt;
        if (reinterpret_cast<const NMHDR*>(lParam)->code == TCN_SELCHANGING) return refuses;
        shown.push_back(TabCtrl_GetCurSel(tabs));
        return 0;
    };
    for (const char* name : {"Normalize", "Resample", "A name that is too long for the room that there is"}) {
        const TCITEM tab{.mask = TCIF_TEXT, .pszText = const_cast<char*>(name)};
        TabCtrl_InsertItem(tabs, 100, &tab);
    }
    RECT area{10, 10, 310, 210};
    TabCtrl_AdjustRect(tabs, FALSE, &area);
    Register("Page", 0, static_cast<HBRUSH>(GetStockObject(BLACK_BRUSH)));
    const HWND page = Make("Page", "", 0, area);
    user::ServeMessages();
    ASSERT_EQ(user::PixelAt(page, 50, 50), 0x000000u);

    user::Click(tabs, 90, 10);
    user::ServeMessages();
    refuses = true;
    user::Click(tabs, 10, 10);
    user::ServeMessages();
    refuses = false;
    user::Click(page, 50, 50);
    user::ServeMessages();
    EXPECT_THAT(shown, ElementsAre(1));
    EXPECT_EQ(CountOf(page, WM_LBUTTONDOWN), 1);
    EXPECT_EQ(user::PixelAt(page, 50, 50), 0x000000u) << "tabs that change don't paint over their page";
    SetFocus(tabs);
    user::Key(VK_END);
    Serve();
    EXPECT_THAT(shown, ElementsAre(1, 2));
    RECT last{};
    SendMessage(tabs, TCM_GETITEMRECT, 2, &last);
    EXPECT_LE(last.right, 300);
    EXPECT_EQ(user::PixelAt(page, 50, 50), 0x000000u);
}
