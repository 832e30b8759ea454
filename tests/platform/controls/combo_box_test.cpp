#include "platform/controls/combo_box.h"

#include "platform/controls/edit.h"
#include "platform/controls/list_box.h"
#include "tests/platform/controls/controls_test.h"

using ::testing::ElementsAre;
using ::testing::IsEmpty;

namespace {

class ComboBoxTest : public ControlsTest {
protected:
    HWND Box(DWORD style, std::vector<const char*> items = {"Default", "VideoCD PAL", "VideoCD NTSC"}) {
        const HWND box = Make("COMBOBOX", "", style | WS_VSCROLL | WS_TABSTOP, {10, 10, 160, 150});
        for (const char* item : items) SendMessage(box, CB_ADDSTRING, 0, item);
        SetFocus(box);
        user::ServeMessages();
        Forget();
        return box;
    }
    static int Selected(HWND box) { return static_cast<int>(SendMessage(box, CB_GETCURSEL, 0, 0)); }
    static bool IsOpen(HWND box) { return SendMessage(box, CB_GETDROPPEDSTATE, 0, 0) != 0; }
    static HWND OpenList() { return FindWindow("ComboLBox", nullptr); }
};

}  // namespace

TEST_F(ComboBoxTest, OpensByKeyboardAndFindsByTyping) {
    const HWND box = Box(CBS_DROPDOWNLIST);
    RECT place{};
    GetWindowRect(box, &place);
    EXPECT_LT(place.bottom - place.top, 30) << "the given height is that of the open list";
    user::Key(VK_DOWN, {VK_MENU});
    user::Type("video");
    Serve();
    ASSERT_TRUE(IsOpen(box));
    EXPECT_EQ(Selected(box), -1) << "nothing is chosen yet";
    EXPECT_EQ(GetFocus(), box);
    user::SavePicture(OpenList(), "combo_list");
    user::Key(VK_DOWN);
    user::Key(VK_RETURN);
    Serve();
    EXPECT_FALSE(IsOpen(box));
    EXPECT_EQ(TextOf(box), "VideoCD NTSC");
    EXPECT_THAT(CodesFrom(box), ElementsAre(CBN_SELCHANGE));

    user::Key(VK_F4);
    user::Key(VK_HOME);
    user::Key(VK_ESCAPE);
    Serve();
    EXPECT_EQ(Selected(box), 2);
    EXPECT_EQ(CountOf(panel, WM_COMMAND), 1) << "Esc closes the list, not the dialog";
    user::Type("d");
    Serve();
    EXPECT_EQ(Selected(box), 0);
}

TEST_F(ComboBoxTest, OpensAndPicksByMouse) {
    const HWND box = Box(CBS_DROPDOWNLIST);
    const HWND button = Make("Button", "OK", 0, {200, 200, 260, 223});
    user::Click(box, 50, 10);
    user::ServeMessages();
    ASSERT_TRUE(IsOpen(box));
    EXPECT_EQ(GetActiveWindow(), panel);
    user::Click(OpenList(), 30, 35);
    user::ServeMessages();
    EXPECT_EQ(Selected(box), 1);
    EXPECT_EQ(OpenList(), nullptr);

    user::Click(box, 50, 10);
    user::Click(box, 50, 10);
    user::ServeMessages();
    EXPECT_FALSE(IsOpen(box));
    user::Click(box, 50, 10);
    user::Click(button, 5, 5);
    user::ServeMessages();
    EXPECT_FALSE(IsOpen(box));
    EXPECT_THAT(CodesFrom(button), ElementsAre(0u)) << "the press that closes the list goes where it was meant to";
    EXPECT_EQ(Selected(box), 1);
}

TEST_F(ComboBoxTest, ADoubleClickInTheListReachesNothingBelowIt) {
    const HWND button = Make("Button", "OK", 0, {10, 33, 170, 100});
    const HWND box = Box(CBS_DROPDOWNLIST);
    user::Click(box, 50, 10);
    user::ServeMessages();
    user::DoubleClick(OpenList(), 30, 35);
    user::ServeMessages();
    EXPECT_EQ(Selected(box), 1);
    EXPECT_THAT(CodesFrom(button), IsEmpty());
}

TEST_F(ComboBoxTest, APressPicksWhereItEndsUnlessItWasAClickThatSlipped) {
    const HWND box = Box(CBS_DROPDOWNLIST);
    for (const unsigned held : {100, 1000}) {
        user::MoveTo(box, 50, 18);
        user::Press();
        user::MoveTo(box, 51, 35);
        user::Wait(held);
        user::Release();
        user::Key(VK_ESCAPE);
        user::ServeMessages();
        EXPECT_EQ(Selected(box), held > 500 ? 0 : -1);
    }
}

TEST_F(ComboBoxTest, TheFieldOfADropDownBoxIsAnEdit) {
    const HWND box = Box(CBS_DROPDOWN);
    const HWND edit = GetWindow(box, GW_CHILD);
    char name[20] = "";
    GetClassName(edit, name, sizeof name);
    EXPECT_STREQ(name, "Edit");
    EXPECT_EQ(GetFocus(), edit);
    SendMessage(box, CB_SETCURSEL, 1, 0);
    SetWindowText(box, "(Untitled)");
    EXPECT_THAT(CodesFrom(box), IsEmpty());
    EXPECT_EQ(Selected(box), CB_ERR);
    SendMessage(box, CB_LIMITTEXT, 5, 0);
    user::Key('A', {VK_CONTROL});
    user::Type("videos");
    user::ServeMessages();
    EXPECT_EQ(TextOf(box), "video");
    EXPECT_EQ(CodesFrom(box).size(), 5u);
    EXPECT_EQ(CodesFrom(box).back(), CBN_EDITCHANGE);

    Forget();
    user::Key(VK_F4);
    user::Key(VK_RETURN);
    Serve();
    EXPECT_EQ(TextOf(box), "VideoCD PAL");
    EXPECT_THAT(CodesFrom(box), ElementsAre(CBN_SELCHANGE));
    SetFocus(box);
    EXPECT_THAT(CodesFrom(box), ElementsAre(CBN_SELCHANGE)) << "the focus stays inside";
    user::Key(VK_F4);
    SendMessage(box, CB_LIMITTEXT, 0, 0);
    user::Click(edit, 2, 8);
    user::Type("A ");
    user::ServeMessages();
    EXPECT_EQ(TextOf(box).substr(0, 3), "A V") << "the press that closes the list puts the caret";
    Forget();
    SetFocus(panel);
    EXPECT_THAT(CodesFrom(box), ElementsAre(CBN_KILLFOCUS));
    SetParent(box, panel);
    EnableWindow(box, FALSE);
    EXPECT_FALSE(IsWindowEnabled(edit));
}

TEST_F(ComboBoxTest, WhatIsTypedBesideTheOpenListStaysAsItIs) {
    const HWND box = Box(CBS_DROPDOWN, {"400000", "15000000"});
    const auto end = [&](int key) {
        user::Key(key);
        Serve();
        EXPECT_FALSE(IsOpen(box));
        EXPECT_EQ(TextOf(box), "1500000") << key;
    };
    for (const int key : {VK_RETURN, VK_TAB}) {
        SetFocus(box);
        user::Key(VK_F4);
        user::Key('A', {VK_CONTROL});
        user::Type("1500000");
        end(key);
    }
    SetFocus(box);
    user::Key(VK_F4);
    end(VK_TAB);

    SetFocus(box);
    user::Key(VK_F4);
    user::Type("4");
    user::Key(VK_DOWN);
    user::Key(VK_TAB);
    Serve();
    EXPECT_EQ(TextOf(box), "400000") << "it was gone to by hand";
}

TEST_F(ComboBoxTest, SortedItemsKeepTheirValues) {
    const HWND box = Box(CBS_DROPDOWNLIST | CBS_SORT, {});
    const auto add = [&](const char* text, LPARAM value) {
        const LRESULT place = SendMessage(box, CB_ADDSTRING, 0, text);
        SendMessage(box, CB_SETITEMDATA, static_cast<WPARAM>(place), value);
        return place;
    };
    constexpr LPARAM Pointer = 0x7FFF12345678;
    EXPECT_EQ(add("wave", Pointer), 0);
    SendMessage(box, CB_SETCURSEL, 0, 0);
    EXPECT_EQ(add("MPEG", -1), 0);
    EXPECT_EQ(add("QuickTime", 3), 1);
    EXPECT_EQ(Selected(box), 2);
    EXPECT_EQ(SendMessage(box, CB_GETITEMDATA, 2, 0), Pointer);
    EXPECT_EQ(SendMessage(box, CB_FINDSTRINGEXACT, static_cast<WPARAM>(-1), "quicktime"), 1);
    EXPECT_EQ(SendMessage(box, CB_DELETESTRING, 0, 0), 2);
    EXPECT_EQ(TextOf(box), "wave");
    SendMessage(box, CB_RESETCONTENT, 0, 0);
    EXPECT_EQ(TextOf(box), "");
    EXPECT_EQ(SendMessage(box, CB_GETLBTEXT, 0, 0), CB_ERR);
}

TEST_F(ComboBoxTest, ALongListScrollsWhileItIsOpen) {
    const HWND box = Box(CBS_DROPDOWNLIST, std::vector<const char*>(50, "Item"));
    user::Click(box, 50, 10);
    user::ServeMessages();
    const HWND list = OpenList();
    RECT client{}, frame{};
    GetClientRect(list, &client);
    GetWindowRect(list, &frame);
    EXPECT_LT(client.bottom, 140);
    user::RightClick(list, client.right + 8, client.bottom - 8);  // scrolls nothing
    user::Release();                                              // would let go of a bar that it held
    user::Click(list, client.right + 8, client.bottom - 8);
    user::ServeMessages();
    ASSERT_TRUE(IsOpen(box));
    EXPECT_EQ(GetScrollPos(list, SB_VERT), 1);
    user::Wheel(-1);
    user::ServeMessages();
    EXPECT_EQ(GetScrollPos(list, SB_VERT), 4);
    user::Click(list, 20, 10);
    user::ServeMessages();
    EXPECT_EQ(Selected(box), 4);
}

TEST_F(ComboBoxTest, TheWheelTurnsAClosedBoxOnlyWithTheKeyboard) {
    const HWND box = Box(CBS_DROPDOWNLIST, {"Default", "VideoCD NTSC", "VideoCD PAL"});
    SendMessage(box, CB_SETCURSEL, 0, 0);
    for (const bool hasKeyboard : {false, true}) {
        SetFocus(hasKeyboard ? box : panel);
        user::MoveTo(box, 20, 8);
        user::Wheel(-1);
        user::ServeMessages();
        EXPECT_EQ(Selected(box), hasKeyboard ? 1 : 0);
    }
}

TEST_F(ComboBoxTest, ABoxThatComesUpChoosesNothing) {
    const HWND box = Box(CBS_DROPDOWNLIST, std::vector<const char*>(50, "Item"));
    user::Key(VK_F4);
    user::Key(VK_DOWN);
    Serve();
    RECT client{};
    GetClientRect(OpenList(), &client);
    user::MoveTo(OpenList(), client.right + 8, 30);
    user::Press();  // the scroll bar
    ShowBox();
    user::Release();
    user::Key(VK_RETURN);
    Serve();
    EXPECT_FALSE(IsOpen(box));
    EXPECT_EQ(Selected(box), -1);
}

TEST_F(ComboBoxTest, AListBoxTellsWhatTheUserSelects) {
    const HWND list = Make("ListBox", "", LBS_NOTIFY | WS_BORDER | WS_VSCROLL | WS_TABSTOP, {10, 10, 160, 70});
    for (const char* item : {"Normalize", "Resample", "Reverb", "Volume"}) SendMessage(list, LB_ADDSTRING, 0, item);
    SendMessage(list, LB_SETCURSEL, 0, 0);
    EXPECT_THAT(CodesFrom(list), IsEmpty());
    user::Click(list, 20, 25);
    user::ServeMessages();
    EXPECT_EQ(SendMessage(list, LB_GETCURSEL, 0, 0), 1);
    user::Type("vo");
    Serve();
    EXPECT_EQ(SendMessage(list, LB_GETCURSEL, 0, 0), 3);
    EXPECT_EQ(GetScrollPos(list, SB_VERT), 1);
    EXPECT_THAT(CodesFrom(list), ElementsAre(LBN_SELCHANGE, LBN_SELCHANGE));
    EXPECT_EQ(SendMessage(list, LB_DELETESTRING, 0, 0), 3);
    EXPECT_EQ(SendMessage(list, LB_GETCURSEL, 0, 0), 2);
}
