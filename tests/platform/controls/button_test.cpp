#include "platform/controls/button.h"

#include "platform/controls/scroll_bar_control.h"
#include "platform/controls/static_control.h"
#include "platform/window/dialog_record.h"
#include "tests/platform/controls/controls_test.h"

using ::testing::ElementsAre;
using ::testing::IsEmpty;

namespace {

class ButtonTest : public ControlsTest {
protected:
    static bool IsChecked(HWND button) { return SendMessage(button, BM_GETCHECK, 0, 0) == BST_CHECKED; }
};

}  // namespace

TEST_F(ButtonTest, AClickNeedsPressAndReleaseOverTheButton) {
    const HWND button = Make("button", "&Browse...", WS_TABSTOP, {10, 10, 85, 33});
    user::Click(button, 5, 5);
    user::ServeMessages();
    EXPECT_THAT(CodesFrom(button), ElementsAre(BN_CLICKED));
    EXPECT_EQ(GetFocus(), button);

    Forget();
    user::Drag(button, {5, 5}, {5, 50});
    user::KeyDown(VK_SPACE);
    user::ServeMessages();
    EXPECT_THAT(CodesFrom(button), IsEmpty());
    user::KeyUp(VK_SPACE);
    user::Press();
    user::ServeMessages();
    EXPECT_THAT(CodesFrom(button), ElementsAre(BN_CLICKED));
    EnableWindow(button, FALSE);
    user::Release();
    user::ServeMessages();
    EXPECT_THAT(CodesFrom(button), ElementsAre(BN_CLICKED));
}

TEST_F(ButtonTest, BoxesTellOnlyWhatTheUserDoes) {
    const HWND box = Make("Button", "&Preserve", BS_AUTOCHECKBOX | WS_TABSTOP, {10, 10, 150, 25});
    bool wasChecked = false;
    answer = [&](HWND, UINT message, WPARAM, LPARAM lParam) -> std::optional<LRESULT> {
        if (message == WM_COMMAND) wasChecked = IsChecked(reinterpret_cast<HWND>(lParam));
        return std::nullopt;
    };
    SendMessage(box, BM_SETCHECK, BST_CHECKED, 0);
    SendMessage(box, BM_SETCHECK, BST_UNCHECKED, 0);
    EXPECT_THAT(CodesFrom(box), IsEmpty());
    SetFocus(panel);
    user::Key('P', {VK_MENU});
    Serve();
    EXPECT_THAT(CodesFrom(box), ElementsAre(BN_CLICKED));
    EXPECT_TRUE(wasChecked) << "the new state holds when the parent hears of it";
}

TEST_F(ButtonTest, AltLeavesNoMarks) {
    Make("Button", "&Preserve", BS_AUTOCHECKBOX, {20, 30, 150, 55});
    Make("Button", "&Names", BS_GROUPBOX, {10, 10, 200, 70});
    const auto picture = [&] {
        user::ServeMessages();
        std::vector<std::uint32_t> pixels;
        for (int y = 0; y < 80; ++y)
            for (int x = 0; x < 220; ++x) pixels.push_back(user::PixelAt(panel, x, y));
        return pixels;
    };
    const auto before = picture();
    user::KeyDown(VK_MENU);
    EXPECT_FALSE(picture() == before) << "the letters are underlined";
    user::LeaveProgram();
    user::KeyUp(VK_MENU);
    EXPECT_TRUE(picture() == before);
}

TEST_F(ButtonTest, ArrowsMoveInAGroupOfRadioButtons) {
    constexpr DWORD Radio = BS_AUTORADIOBUTTON | WS_TABSTOP;
    const HWND before = Make("Edit", "", WS_TABSTOP | WS_GROUP, {10, 10, 100, 30});
    const HWND same = Make("Button", "Same", Radio | WS_GROUP, {10, 40, 100, 55});
    const HWND folder = Make("Button", "Folder", Radio, {10, 60, 100, 75});
    const HWND other = Make("Button", "Other", Radio | WS_GROUP, {10, 80, 100, 95});
    SendMessage(folder, BM_SETCHECK, BST_CHECKED, 0);
    SendMessage(other, BM_SETCHECK, BST_CHECKED, 0);
    SetFocus(before);
    user::Key(VK_TAB);
    Serve();
    EXPECT_EQ(GetFocus(), folder) << "Tab goes to the chosen one";
    user::Key(VK_DOWN);
    Serve();
    EXPECT_EQ(GetFocus(), same);
    EXPECT_TRUE(IsChecked(same));
    EXPECT_FALSE(IsChecked(folder));
    EXPECT_TRUE(IsChecked(other));
    EXPECT_THAT(CodesFrom(same), ElementsAre(BN_CLICKED));
    EXPECT_THAT(CodesFrom(folder), IsEmpty());
}

TEST_F(ButtonTest, LabelsAndGroupsLetTheMouseThrough) {
    const HWND group = Make("Button", "&Names", BS_GROUPBOX, {10, 10, 200, 100});
    const HWND label = Make("Static", "&Folder:", SS_LEFTNOWORDWRAP, {20, 30, 80, 45});
    const HWND edit = Make("Edit", "", WS_TABSTOP, {90, 30, 180, 50});
    user::Click(label, 5, 5);
    user::ServeMessages();
    EXPECT_EQ(CountOf(panel, WM_LBUTTONDOWN), 1);
    SetFocus(panel);
    user::Key('F', {VK_MENU});
    Serve();
    EXPECT_EQ(GetFocus(), edit);
    EXPECT_THAT(CodesFrom(group), IsEmpty());
}

TEST_F(ButtonTest, AGroupShowsNothingOfItsLongerOldTitle) {
    const HWND fresh = Make("Button", "New", BS_GROUPBOX, {10, 10, 200, 60});
    const HWND renamed = Make("Button", "A longer title", BS_GROUPBOX, {10, 110, 200, 160});
    Serve();
    SetWindowText(renamed, "New");
    Serve();
    const auto titleOf = [](HWND group) {
        std::vector<COLORREF> pixels;
        const HDC dc = GetDC(group);
        for (int y = 0; y < 16; ++y)
            for (int x = 0; x < 190; ++x) pixels.push_back(GetPixel(dc, x, y));
        ReleaseDC(group, dc);
        return pixels;
    };
    EXPECT_TRUE(titleOf(renamed) == titleOf(fresh));
}

TEST_F(ButtonTest, TheSizeGripSizesTheWindowItLiesIn) {
    const HWND grip = Make("Scrollbar", "", SBS_SIZEGRIP, {384, 284, 400, 300});
    user::Drag(grip, {8, 8}, {48, 28});
    user::ServeMessages();
    RECT place{};
    GetWindowRect(panel, &place);
    EXPECT_EQ(place.right - place.left, 440);
    EXPECT_EQ(place.bottom - place.top, 320);
}

TEST_F(ButtonTest, AScrollBarTellsItsParent) {
    const HWND bar = Make("ScrollBar", "", SBS_VERT, {10, 10, 26, 210});
    const SCROLLINFO range{.cbSize = sizeof range, .fMask = SIF_RANGE | SIF_PAGE, .nMax = 99, .nPage = 10};
    SetScrollInfo(bar, SB_CTL, &range, TRUE);
    user::Click(bar, 8, 195);
    user::ServeMessages();
    const auto message = LastOf(WM_VSCROLL);
    ASSERT_TRUE(message);
    EXPECT_EQ(message->lParam, reinterpret_cast<LPARAM>(bar));
}

/// Which button looks like the default is the program's choice as long as none has the focus.
TEST_F(ButtonTest, TheDefaultLookStaysBetweenOtherControls) {
    const HWND dialog = CreateDialogParam(
        nullptr, MAKEINTRESOURCE(4), panel, [](HWND, UINT, WPARAM, LPARAM) -> INT_PTR { return FALSE; }, 0);
    const auto defaults = [&] {
        std::vector<int> ids;
        for (const int id : {10, IDOK})
            if (SendMessage(GetDlgItem(dialog, id), WM_GETDLGCODE, 0, 0) & DLGC_DEFPUSHBUTTON) ids.push_back(id);
        return ids;
    };
    const auto goTo = [&](int id) {
        SendMessage(dialog, WM_NEXTDLGCTL, reinterpret_cast<WPARAM>(GetDlgItem(dialog, id)), TRUE);
        return defaults();
    };
    ShowWindow(dialog, SW_SHOW);
    EXPECT_THAT(goTo(100), ElementsAre(IDOK));
    SendMessage(GetDlgItem(dialog, IDOK), BM_SETSTYLE, BS_PUSHBUTTON, TRUE);
    SendMessage(GetDlgItem(dialog, 10), BM_SETSTYLE, BS_DEFPUSHBUTTON, TRUE);
    EXPECT_THAT(goTo(101), ElementsAre(10));
    EXPECT_THAT(goTo(10), ElementsAre(10));
    EXPECT_THAT(goTo(100), ElementsAre(IDOK));

    SendMessage(dialog, DM_SETDEFID, 10, 0);
    EXPECT_THAT(defaults(), ElementsAre(10));
    SendMessage(dialog, DM_SETDEFID, 0, 0);
    SendMessage(GetDlgItem(dialog, 10), BM_SETSTYLE, BS_PUSHBUTTON, TRUE);
    SendMessage(GetDlgItem(dialog, IDOK), BM_SETSTYLE, BS_DEFPUSHBUTTON, TRUE);
    EXPECT_THAT(goTo(10), ElementsAre(10));
    EXPECT_THAT(goTo(100), ElementsAre(IDOK)) << "what the program marked, where no button is the dialog's own";
    DestroyWindow(dialog);
}
