#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "kernel/ui/msgbox.h"
#include "platform/window/dialog.h"
#include "platform/window/headless.h"

namespace {

std::vector<std::string> logged;

class Boxes : public testing::Test {
protected:
    void SetUp() override {
        user::StartHeadless();
        logged.clear();
        QvMsgBoxSetAppData(nullptr, nullptr, "Tarvex");
    }
    void TearDown() override { QvMsgBoxSetAppData(nullptr, nullptr, ""); }
};

}  // namespace

TEST_F(Boxes, AnswerThemselvesWithoutAUser) {
    QvMsgBoxSetNoUIHook([](LPCSTR text) { logged.emplace_back(text); });
    const std::pair<UINT, LONG> cases[] = {{MB_YESNOCANCEL | MB_DEFBUTTON2, IDNO},
                                           {MB_YESNO | MB_DEFBUTTON3, IDNO},
                                           {QVMSGBOX_YESNODELETE | MB_DEFBUTTON3, QVIDDELETE},
                                           {MB_RETRYCANCEL, IDRETRY}};
    for (const auto& [style, expected] : cases) EXPECT_EQ(QvMsgBox(nullptr, style, "%d%%", 100), expected);
    EXPECT_EQ(QvMsgBox_Custom(nullptr, MB_OK | QVMSGBOX_DETAILS, "why", "%s", "100%s"), IDOK);
    ASSERT_EQ(logged.size(), 5u);
    EXPECT_EQ(logged[0], "100%");
    EXPECT_EQ(logged[4], "100%s/r/n-----DETAILS START-----/r/nwhy/r/n-----DETAILS END-----");
}

TEST_F(Boxes, CustomBoxesEndByTheirButtons) {
    const struct {
        UINT style;
        std::vector<int> keys;
        LONG expected;
    } cases[] = {{MB_OK, {VK_ESCAPE}, IDOK},
                 {MB_OKCANCEL, {VK_ESCAPE}, IDCANCEL},
                 {MB_YESNO | MB_DEFBUTTON2, {VK_ESCAPE, VK_RETURN}, IDNO},
                 {QVMSGBOX_YESALLNOCANCEL, {VK_TAB, VK_RETURN}, QVIDYESTOALL}};
    for (const auto& c : cases) {
        for (const int key : c.keys) user::Key(key);
        EXPECT_EQ(QvMsgBox_Custom(nullptr, c.style, nullptr, "Overwrite the file?"), c.expected);
    }
}

TEST_F(Boxes, DetailsAndCheckBox) {
    BOOL isChecked = FALSE;
    int closed = 0, open = 0;
    const auto placeOf = [](HWND window) {
        RECT place{};
        GetWindowRect(window, &place);
        return place;
    };
    const auto height = [&] {
        const RECT place = placeOf(GetActiveWindow());
        return static_cast<int>(place.bottom - place.top);
    };
    user::Then([&] {
        closed = height();
        constexpr int Icon = 1001, Text = 1003;
        EXPECT_LT(placeOf(GetDlgItem(GetActiveWindow(), Text)).left,
                  placeOf(GetDlgItem(GetActiveWindow(), Icon)).right + 20);
        user::SavePicture(GetActiveWindow(), "custom_box");
    });
    user::Key('T', {VK_MENU});
    user::Key('D', {VK_MENU});
    user::Then([&] {
        open = height();
        user::SavePicture(GetActiveWindow(), "custom_box_details");
    });
    user::Key('Y', {VK_MENU});
    EXPECT_EQ(QvMsgBox_CustomEx(nullptr, MB_YESNOCANCEL | MB_ICONEXCLAMATION | QVMSGBOX_CHECKBOX | QVMSGBOX_DETAILS,
                                "song.wav\r\nThe disk is full.", nullptr, &isChecked,
                                "%s could not be written.\n\nGo on with the next file?", "C:\\Music\\song.wav"),
              IDYES);
    EXPECT_TRUE(isChecked);
    EXPECT_GT(open, closed + 50);

    user::Key('T', {VK_MENU});
    user::Key(VK_RETURN);
    user::Key('Y', {VK_MENU});
    EXPECT_EQ(
        QvMsgBox_CustomEx(nullptr, MB_YESNO | MB_DEFBUTTON2 | QVMSGBOX_CHECKBOX, nullptr, nullptr, &isChecked, "x"),
        IDNO);
    EXPECT_FALSE(isChecked);
    EXPECT_EQ(QvMsgBox_CustomEx(nullptr, QVMSGBOX_CHECKBOX, nullptr, nullptr, nullptr, "x"), 0);
}
