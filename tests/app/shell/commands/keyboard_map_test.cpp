#include "app/shell/commands/keyboard_map.h"

#include <cctype>
#include <cstring>
#include <fstream>
#include <functional>
#include <optional>
#include <set>

#include "app/command_ids.h"
#include "app/shell/commands/command_table.h"
#include "app/shell/frame/frame.h"
#include "kernel/runtime/lang_windows.h"
#include "tests/app/shell/language.h"
#include "tests/platform/window/window_test.h"

namespace {

struct KeyboardMap : WindowTest {
    void SetUp() override {
        WindowTest::SetUp();
        program = {};
        OpenLanguage();
        program.frame = CreateTop();
        program.frameState = &frame.emplace();
        menu = CreateMenu();
        AppendMenu(menu, MF_STRING, COMMAND_REMOVE, "Remove");
        AppendMenu(menu, MF_STRING, COMMAND_REMOVECONVERTED, "Remove Converted");
        SetMenu(program.frame, menu);
        ASSERT_TRUE(Keys_BuildAccelerators(KEYS_DEFAULTS | KEYS_BUILD));
    }
    void TearDown() override {
        CloseLanguage();
        program = {};
        WindowTest::TearDown();
    }

    std::optional<FrameState> frame;
    HMENU menu = nullptr;
};

TEST_F(KeyboardMap, CtrlDeleteRemovesWhatIsConvertedAndNotWhatIsSelected) {
    char text[50];
    GetMenuString(menu, COMMAND_REMOVECONVERTED, text, sizeof text, MF_BYCOMMAND);
    EXPECT_STREQ(text, "Remove Converted\bCtrl+Delete");
    SetFocus(program.frame);
    user::Key(VK_DELETE, {VK_CONTROL});
    MSG message;
    while (PeekMessage(&message, nullptr, 0, 0, PM_REMOVE))
        if (!Keys_TranslateAccelerator(&message)) DispatchMessage(&message);
    ASSERT_TRUE(LastOf(WM_COMMAND));
    EXPECT_EQ(LOWORD(LastOf(WM_COMMAND)->wParam), COMMAND_REMOVECONVERTED);
    EXPECT_EQ(LastOf(WM_KEYDOWN)->wParam, WPARAM{VK_CONTROL});
}

TEST_F(KeyboardMap, CtrlDeleteDeletesAWordWhereTextIsTyped) {
    const HWND field = CreateWindowEx(0, "EDIT", "two words", WS_CHILD | WS_VISIBLE, 0, 0, 100, 20, program.frame,
                                      nullptr, nullptr, nullptr);
    SetFocus(field);
    user::Key(VK_DELETE, {VK_CONTROL});
    MSG message;
    while (PeekMessage(&message, nullptr, 0, 0, PM_REMOVE))
        if (!Keys_TranslateAccelerator(&message)) DispatchMessage(&message);
    char text[20];
    GetWindowText(field, text, sizeof text);
    EXPECT_STREQ(text, "words");
}

TEST_F(KeyboardMap, EachItemOfAMenuHasALetterOfItsOwn) {
    const std::function<void(HMENU)> check = [&](HMENU items) {
        std::set<int> letters;
        for (int i = 0; i < GetMenuItemCount(items); ++i) {
            char text[80]{};
            GetMenuString(items, static_cast<UINT>(i), text, sizeof text, MF_BYPOSITION);
            const char* const mark = std::strchr(text, '&');
            EXPECT_TRUE(!mark || letters.insert(std::tolower(mark[1])).second) << text;
            if (const HMENU popup = GetSubMenu(items, i)) check(popup);
        }
    };
    const HMENU frameMenu = QvLoadMenu(program.language, MAKEINTRESOURCE(82));
    ASSERT_NE(frameMenu, nullptr);
    check(frameMenu);
    DestroyMenu(frameMenu);
}

TEST_F(KeyboardMap, HelpNamesTheKeyOfEachCommand) {
    std::ifstream file("help/tarvex/13210.html");
    const std::string page{std::istreambuf_iterator<char>(file), {}};
    for (const Command& command : CommandTable()) {
        if (!command.standard.key) continue;
        const std::string key = Keys_FormatKeyName(command.standard.flags, command.standard.key);
        EXPECT_THAT(page, testing::HasSubstr("<kbd>" + key + "</kbd>")) << command.name;
    }
}

}  // namespace
