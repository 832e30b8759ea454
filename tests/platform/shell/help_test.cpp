#include "platform/shell/help.h"

#include "platform/controls/tooltip.h"
#include "platform/window/dialog.h"
#include "tests/platform/window/window_test.h"
#include "tests/support/opener.h"

namespace {

constexpr int Combo = 20, Field = 21;

class Help : public WindowTest {
protected:
    void SetUp() override {
        WindowTest::SetUp();
        std::filesystem::create_directories(folder.Native("tarvex"));
        folder.Write("tarvex/index.html", "");
        folder.Write("tarvex/7.html", "");
        folder.Write("tarvex/popups.txt", "7\tThe format that the results have.\n8\t" + LongText + "\n");
        top = CreateTop(400, 200);
        combo = CreateChild(top, {10, 10, 200, 100}, WS_TABSTOP | 2, 0, "ComboBox");
        SetWindowLong(combo, GWL_ID, Combo);
        field = CreateChild(top, {10, 60, 200, 81}, WS_TABSTOP, 0, "Edit");
        SetWindowLong(field, GWL_ID, Field);
        answer = [this](HWND, UINT message, WPARAM, LPARAM lParam) -> std::optional<LRESULT> {
            if (message != WM_HELP) return std::nullopt;
            static constexpr DWORD Table[] = {Combo, 7, Field, 8, 0, 0};
            const auto& help = *reinterpret_cast<const HELPINFO*>(lParam);
            WinHelp(static_cast<HWND>(help.hItemHandle), file.c_str(), HELP_WM_HELP,
                    reinterpret_cast<DWORD_PTR>(Table));
            return 1;
        };
    }

    static HWND ShownText() {
        const HWND tip = FindWindow(TOOLTIPS_CLASS, nullptr);
        return tip && IsWindowVisible(tip) ? tip : nullptr;
    }

    const std::string LongText =
        "Files are searched with everything in them, and what can't be read is left out. "
        "Your own files are never changed.";
    TestFolder folder;
    DesktopOpener opener;
    const std::string file = folder.Path("tarvex.hlp");
    HWND top = nullptr, combo = nullptr, field = nullptr;
};

TEST_F(Help, OpensOnePageOfABook) {
    const std::string page = folder.Native("tarvex/index.html") + '|';
    EXPECT_TRUE(HtmlHelp(nullptr, folder.Path("tarvex.chm").c_str(), HH_DISPLAY_TOPIC, 0));
    EXPECT_EQ(opener.TakeAsked(), page);
    EXPECT_TRUE(WinHelp(nullptr, file.c_str(), HELP_CONTEXT, 7));
    EXPECT_EQ(opener.TakeAsked(), folder.Native("tarvex/7.html") + '|');
    EXPECT_TRUE(HtmlHelp(nullptr, file.c_str(), HH_HELP_CONTEXT, 99));
    EXPECT_EQ(opener.TakeAsked(), page) << "the contents in place of a missing topic";
    folder.Write("8.html", "");
    std::filesystem::create_symlink("../8.html", folder.Native("tarvex/8.html"));
    EXPECT_TRUE(HtmlHelp(nullptr, file.c_str(), HH_HELP_CONTEXT, 8));
    EXPECT_EQ(opener.TakeAsked(), folder.Native("8.html") + '|') << "not every browser sees where the link is";
    EXPECT_FALSE(HtmlHelp(nullptr, folder.Path("other.chm").c_str(), HH_DISPLAY_TOPIC, 0));
    EXPECT_EQ(opener.Asked(), "");
}

TEST_F(Help, ShowsTheTextOfAControlUntilTheNextAct) {
    const auto ask = [&](HWND control) {
        SetFocus(control);
        user::Key(VK_F1);
        user::Then([] { EXPECT_TRUE(ShownText()); });
    };
    ask(combo);
    user::Then([&] {
        RECT text{}, box{};
        GetWindowRect(ShownText(), &text);
        GetWindowRect(combo, &box);
        EXPECT_NEAR(text.left, box.left, 3) << "the edit in the box stands for the box";
    });
    user::Key(VK_ESCAPE);
    user::ServeMessages();
    EXPECT_FALSE(ShownText());
    EXPECT_EQ(CountOf(top, WM_COMMAND), 0) << "Esc did nothing else";

    ask(field);
    user::Then([] {
        RECT text{};
        GetWindowRect(ShownText(), &text);
        EXPECT_LE(text.right - text.left, 320);
        EXPECT_GT(text.bottom - text.top, 30);
        user::SavePicture(ShownText(), "help_text");
    });
    user::Type("x");
    user::ServeMessages();
    EXPECT_FALSE(ShownText());
    char typed[8];
    GetWindowText(field, typed, sizeof typed);
    EXPECT_STREQ(typed, "x") << "the key that ends the text still counts";

    ask(field);
    user::Click(top, 300, 150);
    user::ServeMessages();
    EXPECT_FALSE(ShownText());
    EXPECT_TRUE(LastOf(WM_LBUTTONDOWN)) << "and so does a press";
    EXPECT_FALSE(WinHelp(top, file.c_str(), HELP_CONTEXTPOPUP, 99));
}

}  // namespace
