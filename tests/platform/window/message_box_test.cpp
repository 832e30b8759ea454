#include "platform/base/locale.h"
#include "platform/shell/clipboard.h"
#include "platform/window/dialog.h"
#include "tests/platform/window/window_test.h"
#include "tests/support/threads.h"

using ::testing::ElementsAre;

namespace {

class MessageBoxTest : public WindowTest {
protected:
    void SetUp() override {
        WindowTest::SetUp();
        top = CreateTop(600, 400);
        user::ServeMessages();
        Forget();
    }
    static HWND Box() { return FindWindow("#32770", nullptr); }

    HWND top = nullptr;
};

}  // namespace

TEST_F(MessageBoxTest, IsAnsweredOverADisabledFrame) {
    EnableWindow(top, FALSE);
    Forget();
    user::Then([&] {
        RECT over, box;
        GetWindowRect(top, &over);
        GetWindowRect(Box(), &box);
        EXPECT_NEAR(box.left - over.left, over.right - box.right, 1);
        EXPECT_NEAR(2 * (box.top - over.top), over.bottom - box.bottom, 2) << "a third of the way down";
        user::SavePicture(Box(), "message_box");
    });
    user::Key(VK_TAB);
    user::Key(VK_TAB);
    user::Key(VK_RETURN);
    EXPECT_EQ(
        MessageBox(top, "The folder 'C:\\home\\kim\\Videos\\Out\\' does not exist.\n\nWould you like to create it?",
                   "Tarvex", MB_YESNO | MB_ICONQUESTION | MB_DEFBUTTON2),
        IDNO);
    EXPECT_FALSE(IsWindowEnabled(top));
    EXPECT_EQ(CountOf(top, WM_ENABLE), 0);
}

TEST_F(MessageBoxTest, ClosesByEscOnlyWhereThatIsAnAnswer) {
    user::Key(VK_ESCAPE);
    EXPECT_EQ(MessageBox(top, "Done.", "Tarvex", MB_OK), IDOK);
    user::Key(VK_ESCAPE);
    EXPECT_EQ(MessageBox(top, "Save?", "Tarvex", MB_YESNOCANCEL), IDCANCEL);
    user::Key(VK_ESCAPE);
    user::Then([&] { user::CloseWindow(Box()); });
    user::Type("y");
    EXPECT_EQ(MessageBox(top, "Sure?", "Tarvex", MB_YESNO | MB_DEFBUTTON2), IDYES);
}

TEST_F(MessageBoxTest, ShowsAllOfALongPath) {
    const std::string path = "C:\\" + std::string(245, 'w') + ".mpg";
    user::Then([&] {
        RECT box;
        GetWindowRect(Box(), &box);
        EXPECT_LT(box.right - box.left, 700);
        user::SavePicture(Box(), "message_box_path");
        // The path's last line, two above the end of the text, has letters.
        const HWND text = GetWindow(GetWindow(Box(), GW_CHILD), GW_HWNDNEXT);
        RECT client;
        GetClientRect(text, &client);
        int inked = 0;
        for (int x = 0; x < client.right; ++x) inked += user::PixelAt(text, x, client.bottom - 3 * 13 + 7) != 0xEEF0F3;
        EXPECT_GT(inked, 10);
    });
    user::Key(VK_RETURN);
    MessageBox(top, (path + "\n\nThe file couldn't be opened.").c_str(), "Tarvex", MB_OK | MB_ICONHAND);
}

TEST_F(MessageBoxTest, SpeaksTheUsersLanguageAndCopiesItsText) {
    SetUserLocale(0x0407);
    user::Key('C', {VK_CONTROL});
    user::Then([&] {
        char text[32];
        GetDlgItemText(Box(), IDCANCEL, text, sizeof text);
        EXPECT_STREQ(text, "Abbrechen");
        user::SavePicture(Box(), "message_box_german");
    });
    user::Key(VK_ESCAPE);
    EXPECT_EQ(MessageBox(top, "Laufwerk\nnicht bereit", "Tarvex", MB_RETRYCANCEL | MB_ICONHAND), IDCANCEL);
    SetUserLocale(0);
    OpenClipboard(top);
    EXPECT_STREQ(static_cast<const char*>(GetClipboardData(CF_TEXT)), "Laufwerk\r\nnicht bereit");
    CloseClipboard();
}

TEST_F(MessageBoxTest, WithoutAUserTakesTheDefaultAnswer) {
    user::StartHeadless(false);
    int answered = 0;
    const TestThread worker([&] { answered = MessageBox(nullptr, "Replace it?", "Tarvex", MB_YESNO | MB_DEFBUTTON2); });
    WaitServingMessages(worker.Handle(), INFINITE);
    EXPECT_EQ(answered, IDNO);
    EXPECT_EQ(user::LoggedBoxes().back(), "Tarvex: Replace it?");
}
