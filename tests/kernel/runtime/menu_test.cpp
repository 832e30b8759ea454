#include <gtest/gtest.h>

#include <string>

#include "kernel/runtime/lang_record.h"
#include "kernel/runtime/lang_windows.h"
#include "platform/base/module.h"

namespace {

/// "a-(b-)c" is a menu of the commands a and c, a separator, and a popup that holds b and a separator.
HMENU MenuOf(const char*& picture) {
    const HMENU menu = CreatePopupMenu();
    for (; *picture && *picture != ')'; ++picture) {
        if (*picture == '(')
            AppendMenu(menu, MF_POPUP, reinterpret_cast<UINT_PTR>(MenuOf(++picture)), "popup");
        else if (*picture == '-')
            AppendMenu(menu, MF_SEPARATOR, 0, nullptr);
        else
            AppendMenu(menu, MF_STRING, static_cast<UINT_PTR>(*picture), "command");
    }
    return menu;
}

std::string PictureOf(HMENU menu) {
    std::string picture;
    for (int i = 0; i < GetMenuItemCount(menu); ++i) {
        if (const HMENU popup = GetSubMenu(menu, i))
            picture += '(' + PictureOf(popup) + ')';
        else if (GetMenuState(menu, i, MF_BYPOSITION) & MF_SEPARATOR)
            picture += '-';
        else
            picture += static_cast<char>(GetMenuItemID(menu, i));
    }
    return picture;
}

}  // namespace

TEST(KernelMenus, NothingIsLeftOfWhatHeldOnlyRemovedCommands) {
    const struct {
        const char *before, *after;
    } cases[] = {{"a-x-b", "a-b"}, {"x-a", "a"},       {"a-x", "a"},      {"a-(x-x)-b", "a-b"},
                 {"(-)a", "a"},    {"a(b-x)", "a(b)"}, {"a-(x(x))", "a"}, {"a--b", "a-b"}};
    const UINT removed[] = {'x', 'x', 0};  // each takes one command away
    for (const auto& c : cases) {
        const char* picture = c.before;
        const HMENU menu = MenuOf(picture);
        EXPECT_FALSE(QvCullMenu(menu, removed, -1, TRUE)) << c.before;
        EXPECT_EQ(PictureOf(menu), c.after) << c.before;
        DestroyMenu(menu);
    }
}

TEST(KernelMenus, CommandsAreFoundInTheirPopup) {
    const char* picture = "a(b(c))d";
    const HMENU menu = MenuOf(picture);
    LONG position = 7;
    EXPECT_EQ(QvGetSubmenuByID(menu, 'c', &position), GetSubMenu(GetSubMenu(menu, 1), 1));
    EXPECT_EQ(position, 1);
    EXPECT_EQ(QvGetSubmenuByID(menu, 'd', &position), menu);
    EXPECT_EQ(position, -1);
    EXPECT_EQ(QvGetSubmenuByID(menu, 'z', &position), nullptr);
    DestroyMenu(menu);
}

TEST(KernelMenus, TextsAndKeysAreThoseOfTheLanguage) {
    static WORD command;
    const WNDCLASS listener{.lpfnWndProc = [](HWND window, UINT message, WPARAM wParam, LPARAM lParam) -> LRESULT {
                                if (message == WM_COMMAND) command = LOWORD(wParam);
                                return DefWindowProc(window, message, wParam, lParam);
                            },
                            .lpszClassName = "CommandListener"};
    RegisterClass(&listener);
    const HWND window =
        CreateWindowEx(0, listener.lpszClassName, "", WS_POPUP, 0, 0, 9, 9, nullptr, nullptr, nullptr, nullptr);
    tQVLANG lang;
    lang.module = lang.languageModule = GetModuleHandle(nullptr);
    lang.useLanguageModule = true;
    const struct {
        LANGID language;
        const char* text;
        WORD command;
    } cases[] = {{0x407, "Neu", 7}, {0x40C, "Nouveau", 12}};
    for (const auto& c : cases) {
        lang.language = c.language;
        char text[20];
        QvLoadString(&lang, 900, text, sizeof text);
        EXPECT_STREQ(text, c.text);
        const HACCEL keys = QvLoadAccelerators(&lang, MAKEINTRESOURCE(900));
        MSG message{.hwnd = window, .message = WM_KEYDOWN, .wParam = 'N'};
        EXPECT_TRUE(TranslateAccelerator(window, keys, &message));
        EXPECT_EQ(command, c.command);
        DestroyAcceleratorTable(keys);
    }
    DestroyWindow(window);
}
