#include "platform/window/menu.h"

#include <thread>

#include "platform/base/clock.h"
#include "platform/window/dialog.h"
#include "tests/platform/window/window_test.h"

using ::testing::ElementsAre;

namespace {

constexpr UINT New = 10, Save = 11, Exit = 12, Bar = 20, Large = 21, Sound = 30, Picture = 31;

class MenuTest : public WindowTest {
protected:
    void SetUp() override {
        WindowTest::SetUp();
        bar = CreateMenu();
        file = CreatePopupMenu();
        AppendMenu(file, 0, New, "&New\bCtrl+N");
        AppendMenu(file, MF_GRAYED, Save, "&Save\bCtrl+S");
        AppendMenu(file, MF_SEPARATOR, 0, nullptr);
        AppendMenu(file, 0, Exit, "E&xit\bAlt+F4");
        view = CreatePopupMenu();
        AppendMenu(view, MF_CHECKED, Bar, "Status &Bar");
        AppendMenu(view, MF_CHECKED | MFT_RADIOCHECK, Large, "&Large Icons");
        kinds = CreatePopupMenu();
        AppendMenu(kinds, 0, Sound, "&Sound && Music");
        AppendMenu(kinds, 0, Picture, "&Picture");
        AppendMenu(view, MF_POPUP, reinterpret_cast<UINT_PTR>(kinds), "&Kinds");
        AppendMenu(bar, MF_POPUP, reinterpret_cast<UINT_PTR>(file), "&File");
        AppendMenu(bar, MF_POPUP, reinterpret_cast<UINT_PTR>(view), "&View");
        top = CreateWindowEx(0, "Listener", "", WS_POPUP | WS_VISIBLE, 100, 100, 300, 200, nullptr, bar, nullptr,
                             nullptr);
        user::ServeMessages();
        Forget();
    }

    std::vector<UINT> Commands() const {
        std::vector<UINT> commands;
        for (const Heard& entry : heard)
            if (entry.message == WM_COMMAND) commands.push_back(static_cast<UINT>(entry.wParam));
        return commands;
    }
    static POINT OnScreen(HWND window, int x, int y) {
        POINT point{x, y};
        ClientToScreen(window, &point);
        return point;
    }

    HMENU bar = nullptr, file = nullptr, view = nullptr, kinds = nullptr;
    HWND top = nullptr;
};

}  // namespace

TEST_F(MenuTest, ItemsAreFoundByCommandThroughAllPopups) {
    EXPECT_EQ(GetMenuState(bar, Picture, MF_BYCOMMAND), 0u);
    EXPECT_EQ(CheckMenuItem(bar, Picture, MF_CHECKED), 0u);
    EXPECT_EQ(GetMenuState(kinds, 1, MF_BYPOSITION), MF_CHECKED);
    EXPECT_EQ(EnableMenuItem(bar, 999, MF_GRAYED), -1);
    EXPECT_EQ(GetMenuItemID(view, 2), static_cast<UINT>(-1));
    EXPECT_EQ(GetMenuItemID(file, 2), 0u);
    char text[32];
    EXPECT_EQ(GetMenuString(bar, Exit, text, sizeof text, MF_BYCOMMAND), 12);
    EXPECT_STREQ(text, "E&xit\bAlt+F4");
    InsertMenu(bar, Exit, MF_BYCOMMAND, 50, "&Recent");
    EXPECT_EQ(GetMenuItemID(file, 3), 50u);
    DeleteMenu(bar, 50, MF_BYCOMMAND);
    EXPECT_EQ(GetMenuItemCount(file), 4);
}

TEST_F(MenuTest, ClicksInTheBarAndAPopupChooseACommand) {
    RECT client;
    GetClientRect(top, &client);
    EXPECT_LT(client.bottom, 200) << "the bar takes its place from the client area";
    user::MoveTo(OnScreen(top, 15, -10));
    user::Press();
    user::Release();
    user::Then([] { user::SavePicture(FindWindow("#32768", nullptr), "menu"); });
    user::MoveTo(OnScreen(top, 40, 12));
    user::Press();
    user::Release();
    user::ServeMessages();
    EXPECT_THAT(Commands(), ElementsAre(New));
    EXPECT_THAT(HeardBy(top, {WM_ENTERMENULOOP, WM_INITMENUPOPUP, WM_EXITMENULOOP, WM_COMMAND}),
                ElementsAre(WM_ENTERMENULOOP, WM_INITMENUPOPUP, WM_EXITMENULOOP, WM_COMMAND));
    EXPECT_EQ(FindWindow("#32768", nullptr), nullptr);
}

TEST_F(MenuTest, ADoubleClickOnAnItemReachesNothingBelowIt) {
    user::Click(top, 15, -10);
    user::DoubleClick(top, 40, 12);
    user::ServeMessages();
    EXPECT_THAT(Commands(), ElementsAre(New));
    EXPECT_THAT(HeardBy(top, {WM_LBUTTONDOWN, WM_LBUTTONDBLCLK}), ElementsAre());
}

TEST_F(MenuTest, APressOnATitleChoosesWhereItEndsUnlessItWasAClickThatSlipped) {
    // The program may need a second for the menu, while the button is long up.
    for (const auto& [held, busy] : {std::pair{100u, 0u}, {100u, 900u}, {1000u, 0u}}) {
        user::MoveTo(OnScreen(top, 15, -10));
        user::Press();
        user::MoveTo(OnScreen(top, 16, 12));
        user::Then([busy] { AdvanceClock(busy); });
        user::Wait(held);
        user::Release();
        user::Key(VK_ESCAPE);
        user::Key(VK_ESCAPE);
        user::ServeMessages();
        EXPECT_EQ(Commands().size(), held > 500 ? 1u : 0u);
    }
}

TEST_F(MenuTest, AClickOnAnItemCountsAlsoWhenThePointerWasThereBeforeTheMenu) {
    answer = [&](HWND, UINT message, WPARAM, LPARAM) -> std::optional<LRESULT> {
        if (message != WM_ENTERMENULOOP) return std::nullopt;
        const POINT item = OnScreen(top, 40, 12);
        SetCursorPos(item.x, item.y);  // while the program was held up
        return 0;
    };
    user::Click(top, 15, -10);
    user::Press();
    user::Release();
    user::Key(VK_ESCAPE);
    user::Key(VK_ESCAPE);
    user::ServeMessages();
    EXPECT_THAT(Commands(), ElementsAre(New));
}

TEST_F(MenuTest, ATapOnTheNextTitleOpensItsPopupAndASecondOneClosesIt) {
    user::Tap(top, 15, -10);
    user::Tap(top, 50, -10);
    user::Then([] { EXPECT_TRUE(FindWindow("#32768", nullptr)); });
    user::Tap(top, 50, -10);
    user::Then([] { EXPECT_FALSE(FindWindow("#32768", nullptr)); });
    user::Click(top, 200, 100);
    user::ServeMessages();
}

TEST_F(MenuTest, TheKeyboardReachesEveryItemAndGreyOnesStay) {
    SetFocus(top);
    user::Key('F', {VK_MENU});
    user::Key(VK_DOWN);  // from New to the grey Save
    user::Key(VK_RETURN);
    user::Then([&] { EXPECT_THAT(Commands(), ElementsAre()); });
    user::Key(VK_RIGHT);  // View
    user::Key(VK_UP);
    user::Key(VK_RIGHT);  // into Kinds
    user::Then([&] {
        user::SavePicture(top, "menu_bar");
        user::SavePicture(GetWindow(FindWindow("#32768", nullptr), GW_HWNDNEXT), "menu_open");
    });
    user::Type("p");
    user::ServeMessages();
    EXPECT_THAT(Commands(), ElementsAre(Picture));

    Forget();
    user::Key('F', {VK_MENU});
    user::Then([&] { PostMessage(top, WM_CHAR, U'\u0442', 'N' << 16); });  // typed on a Russian keyboard
    user::ServeMessages();
    EXPECT_THAT(Commands(), ElementsAre(New));

    Forget();
    user::Key(VK_MENU);  // into the bar, and out again
    user::Key(VK_MENU);
    user::Key(VK_F10);
    user::Key(VK_DOWN);
    user::Key(VK_ESCAPE);
    user::Key(VK_ESCAPE);
    user::ServeMessages();
    EXPECT_THAT(Commands(), ElementsAre());
    EXPECT_EQ(GetCapture(), nullptr);

    Forget();
    user::Key(VK_MENU, {VK_SHIFT});  // as to change the keyboard's layout
    user::Key(VK_ESCAPE);
    user::ServeMessages();
    EXPECT_THAT(HeardBy(top, {WM_ENTERMENULOOP}), ElementsAre());
}

TEST_F(MenuTest, TheBarLooksAsBeforeWhenTheKeyboardHasLeftIt) {
    const auto picture = [&] {
        user::ServeMessages();
        std::vector<std::uint32_t> pixels;
        for (int y = -25; y < 0; ++y)
            for (int x = 0; x < 150; ++x) pixels.push_back(user::PixelAt(top, x, y));
        return pixels;
    };
    const auto before = picture();
    user::Key(VK_MENU);
    user::Key(VK_ESCAPE);
    EXPECT_TRUE(picture() == before);
}

TEST_F(MenuTest, APressOutsideClosesAPopupAndStillReachesItsTarget) {
    const HWND child = CreateChild(top, {200, 100, 290, 150});
    user::Click(child, 5, 5);
    const POINT at = OnScreen(top, 10, 10);
    EXPECT_EQ(TrackPopupMenu(kinds, TPM_RETURNCMD | TPM_RIGHTBUTTON, at.x, at.y, 0, top, nullptr), 0);
    user::ServeMessages();
    EXPECT_THAT(HeardBy(child, {WM_LBUTTONDOWN, WM_LBUTTONUP}), ElementsAre(WM_LBUTTONDOWN, WM_LBUTTONUP));

    user::Type("s");
    EXPECT_EQ(TrackPopupMenu(kinds, TPM_RETURNCMD, at.x, at.y, 0, top, nullptr), static_cast<int>(Sound));
    EXPECT_THAT(Commands(), ElementsAre());
}

TEST_F(MenuTest, AMenuEndsWhenTheUserTurnsToAnotherProgram) {
    user::LeaveProgram();
    user::MoveTo({150, 130});
    user::Press();
    user::Release();
    EXPECT_EQ(TrackPopupMenu(kinds, TPM_RETURNCMD, 120, 120, 0, top, nullptr), 0);
    EXPECT_EQ(GetCapture(), nullptr);
}

TEST_F(MenuTest, KeysOfCommandsFollowTheStateOfTheirItems) {
    const ACCEL rows[] = {{FVIRTKEY | FCONTROL, 'N', New}, {FVIRTKEY | FCONTROL, 'S', Save}, {FVIRTKEY, VK_F2, 77}};
    const HACCEL table = CreateAcceleratorTable(rows, 3);
    SetFocus(top);
    const auto press = [&](int key, std::vector<int> held) {
        bool isUsed = false;
        user::Key(key, std::move(held));
        MSG message;
        while (PeekMessage(&message, nullptr, 0, 0, PM_REMOVE))
            isUsed |= TranslateAccelerator(top, table, &message) != 0;
        return isUsed;
    };
    EXPECT_TRUE(press('N', {VK_CONTROL}));
    EXPECT_TRUE(press('S', {VK_CONTROL})) << "grey: used up all the same";
    EXPECT_FALSE(press('N', {VK_CONTROL, VK_SHIFT}));
    EXPECT_TRUE(press(VK_F2, {}));
    EXPECT_THAT(Commands(), ElementsAre(MAKEWPARAM(New, 1), MAKEWPARAM(77, 1)));
    EXPECT_EQ(HeardBy(top, {WM_INITMENUPOPUP}).size(), 2u);
    DestroyAcceleratorTable(table);
}

TEST_F(MenuTest, AMenuTallerThanTheScreenScrolls) {
    const HMENU long_ = CreatePopupMenu();
    constexpr UINT First = 1000, Count = 80;
    for (UINT i = 0; i < Count; ++i)
        AppendMenu(long_, i == 2 ? MF_CHECKED | MFT_RADIOCHECK : 0, First + i, ("Item " + std::to_string(i)).c_str());
    user::Key(VK_UP);  // from the first to the last
    user::Then([] { user::SavePicture(FindWindow("#32768", nullptr), "menu_scrolled"); });
    user::Key(VK_RETURN);
    EXPECT_EQ(TrackPopupMenu(long_, TPM_RETURNCMD, 200, 900, 0, top, nullptr), static_cast<int>(First + Count - 1));

    RECT place{};
    user::Then([&] { GetWindowRect(FindWindow("#32768", nullptr), &place); });
    user::MoveTo({250, 1010});  // the strip at the lower end
    user::Wait(3000);
    user::Then([&] {
        user::MoveTo({250, place.bottom - 40});
        user::Press();
        user::Release();
    });
    EXPECT_EQ(TrackPopupMenu(long_, TPM_RETURNCMD, 200, 900, 0, top, nullptr), static_cast<int>(First + Count - 1));
    EXPECT_EQ(place.top, 0);
    EXPECT_EQ(place.bottom, 1024);
    DestroyMenu(long_);
}

TEST_F(MenuTest, OtherThreadsAreServedAndChangeTheMenuWhileItIsOpen) {
    constexpr UINT Ask = WM_APP, AllDone = WM_APP + 1;
    answer = [](HWND, UINT message, WPARAM, LPARAM) -> std::optional<LRESULT> {
        if (message == Ask) return 42;
        if (message == AllDone) {
            user::Key(VK_DOWN);
            user::Key(VK_RETURN);
        }
        return std::nullopt;
    };
    LRESULT answered = 0;
    std::thread worker;
    SetFocus(top);
    user::Key('F', {VK_MENU});
    user::Then([&] {
        worker = std::thread([&] {
            answered = SendMessage(top, Ask, 0, 0);
            DeleteMenu(bar, New, MF_BYCOMMAND);
            EnableMenuItem(bar, Save, MF_ENABLED);
            PostMessage(top, AllDone, 0, 0);
        });
    });
    user::ServeMessages();
    while (Commands().empty()) {
        WaitMessage();
        user::ServeMessages();
    }
    worker.join();
    EXPECT_EQ(answered, 42);
    EXPECT_THAT(Commands(), ElementsAre(Save));
}

TEST_F(MenuTest, ABoxThatComesUpMeanwhileIsNotHiddenByTheMenu) {
    answer = [](HWND window, UINT message, WPARAM, LPARAM) -> std::optional<LRESULT> {
        if (message != WM_APP) return std::nullopt;
        return MessageBox(window, "A file couldn't be opened.", "Box", MB_OK);
    };
    const auto isMenuShown = [] {
        char name[16]{};
        const HWND uppermost = GetTopWindow(nullptr);
        GetClassName(uppermost, name, sizeof name);
        return std::string(name) == "#32768" && IsWindowVisible(uppermost);
    };
    SetFocus(top);
    user::Key('F', {VK_MENU});
    user::Then([&] {
        EXPECT_TRUE(isMenuShown());
        PostMessage(top, WM_APP, 0, 0);
    });
    user::Then([&] {
        EXPECT_FALSE(isMenuShown());
        Forget();
    });
    user::Key(VK_SPACE, {VK_MENU});
    user::Then([&] { EXPECT_TRUE(isMenuShown()) << "that of the box"; });
    user::Key(VK_ESCAPE);
    user::Key(VK_RETURN);
    user::ServeMessages();
    EXPECT_TRUE(IsWindowEnabled(top));
    EXPECT_FALSE(GetCapture());
    EXPECT_TRUE(std::ranges::any_of(heard, [](const Heard& entry) {
        return entry.message == WM_ENTERIDLE && entry.wParam == MSGF_MENU;
    })) << "the window goes on showing what happens";
}
