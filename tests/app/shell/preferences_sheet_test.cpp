#include "app/shell/preferences_sheet.h"

#include <gmock/gmock.h>

#include "app/conversion/script/script_document.h"
#include "app/shell/frame/frame.h"
#include "app/shell/main_loop.h"
#include "kernel/controls/spread/spread.h"
#include "kernel/ui/msgbox.h"
#include "platform/base/file.h"
#include "platform/base/thread.h"
#include "platform/controls/combo_box.h"
#include "platform/controls/property_sheet.h"
#include "platform/window/dialog.h"
#include "platform/window/headless.h"
#include "tests/app/shell/open_program.h"

using ::testing::HasSubstr;

namespace {

constexpr UINT PreferencesCommand = 1086;
constexpr int LanguageList = 40010, Grid = 40015, RecentCheck = 40019, RecentEdit = 40020, Spinner = 40021,
              DefaultsButton = 40022;

class PreferencesSheet : public testing::Test {
protected:
    void SetUp() override {
        OpenProgram();
        ASSERT_NE(Frame_Create(program.instance), nullptr);
        MoveWindow(program.frame, 0, 0, 800, 600, FALSE);
        ShowWindow(program.frame, SW_SHOW);
        said.clear();
        QvMsgBoxSetHook([](void*, HWND, LPCSTR text, LPCSTR, UINT) { return said.push_back(text), answer; }, nullptr);
    }
    void TearDown() override {
        QvMsgBoxSetHook(nullptr, nullptr);
        if (program.frame) DestroyWindow(program.frame);
        App_MessageLoop();
        Frame_Destroy(program.instance);
        CloseProgram();
    }
    static HWND Sheet() {
        HWND window = GetFocus();
        while (window && GetParent(window) && GetParent(window) != program.frame) window = GetParent(window);
        return window;
    }
    static HWND Item(int id) { return GetDlgItem(PropSheet_GetCurrentPageHwnd(Sheet()), id); }
    static DWORD RowOf(const std::string& label) {
        const std::vector<_qvviewfield> fields = Prefs_ViewFields();
        return static_cast<DWORD>(std::ranges::find(fields, label, &_qvviewfield::label) - fields.begin());
    }
    /// The user's acts in the sheet, which is open meanwhile.
    static void Show() { SendMessage(program.frame, WM_COMMAND, PreferencesCommand, 0); }

    static inline std::vector<std::string> said;
    static inline LONG answer = IDNO;
};

}  // namespace

TEST_F(PreferencesSheet, OkTakesWhatWasChosenAndCancelNothing) {
    for (const int end : {VK_ESCAPE, VK_RETURN}) {
        user::Key(VK_SPACE);  // the first choice
        user::Then([] { SetFocus(Item(RecentEdit)); });
        for (const auto& [key, last] : {std::pair{VK_DOWN, 1u}, {VK_UP, 9u}}) {
            for (int i = 0; i < 10; ++i) user::Key(key);
            user::Then(
                [last] { EXPECT_EQ(GetDlgItemInt(GetParent(Item(RecentEdit)), RecentEdit, nullptr, FALSE), last); });
        }
        user::Key(VK_DELETE);
        user::Type("0");
        user::Then([] { user::SavePicture(Sheet(), "preferences"); });
        user::Key(end);
        Show();
        EXPECT_EQ(preferences.reopensLastScript, end == VK_RETURN);
        EXPECT_EQ(preferences.recentScripts, end == VK_RETURN ? 1u : 6u);
    }
    user::Key('F', {VK_MENU});  // Default All
    user::Then([] { EXPECT_EQ(GetDlgItemInt(GetParent(Item(RecentEdit)), RecentEdit, nullptr, FALSE), 6u); });
    user::Key('R', {VK_MENU});
    user::Then([] { EXPECT_FALSE(IsWindowEnabled(Item(RecentEdit))); });
    user::Key(VK_RETURN);
    Show();
    EXPECT_FALSE(preferences.reopensLastScript);
    EXPECT_FALSE(preferences.showsRecentScripts);
    EXPECT_EQ(preferences.recentScripts, 6u);
}

TEST_F(PreferencesSheet, WithShiftAllPreferencesCanBeEdited) {
    user::KeyDown(VK_SHIFT);
    Serve();
    user::KeyUp(VK_SHIFT);
    user::Key(VK_TAB, {VK_CONTROL});
    // The other page shows one of them, too, as it was.
    for (const auto& [row, value] : {std::pair{RowOf("Min Splash Time (ms)"), "1500"},
                                     {RowOf("Maximum Recent Files in Menu"), "3"},
                                     {RowOf("Default Output Directory"), "/films?"}}) {
        user::Then([row] {
            SetFocus(Item(Grid));
            SendMessage(Item(Grid), QVSPM_SETCURRENTCELL, row, 1);
        });
        user::Type(value);
        user::Then([] { user::SavePicture(Sheet(), "preferences_internal"); });
        user::Key(VK_RETURN);
    }
    user::Key(VK_RETURN);
    Show();
    EXPECT_EQ(preferences.splashTime, 1500u);
    EXPECT_EQ(preferences.recentScripts, 3u);
    EXPECT_EQ(preferences.destinationFolder, TypedPath("/films?"));
}

TEST_F(PreferencesSheet, ALanguageIsTakenWhenItCanBeSpoken) {
    struct Case {
        int steps;
        LONG answer;
        const char* says;
        LONG index;
        bool restarts;
    };
    const Case cases[] = {{2, IDOK, "The French language files required", 0, false},
                          {1, IDNO, "You will need to restart", 1, false},
                          {3, IDOK, "The Spanish language files required", 1, false}};
    for (const Case& item : cases) {
        said.clear();
        answer = item.answer;
        user::Then([] { SetFocus(Item(LanguageList)); });
        for (int i = 0; i < item.steps; ++i) user::Key(VK_DOWN);
        user::Key(VK_RETURN);
        Show();
        ASSERT_EQ(said.size(), 1u);
        EXPECT_THAT(said[0], HasSubstr(item.says));
        EXPECT_EQ(preferences.languageIndex, item.index);
        EXPECT_EQ(program.restarts, item.restarts);
    }
    EXPECT_STREQ(preferences.languageTag, "ENU");

    // The user wants to restart, but then stays for the script.
    program.script = Script_Create();
    program.script->isModified = true;
    answer = IDYES;
    user::Then([] { SetFocus(Item(LanguageList)); });
    user::Key(VK_UP);
    user::Key(VK_RETURN);
    user::Then([] { answer = IDCANCEL; });
    Show();
    EXPECT_TRUE(program.restarts);
    answer = IDCANCEL;
    Serve();
    EXPECT_FALSE(program.restarts);
    EXPECT_NE(program.frame, nullptr);
    Script_Release(std::exchange(program.script, nullptr));
}
