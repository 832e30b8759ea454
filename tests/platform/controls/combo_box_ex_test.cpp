#include "platform/controls/combo_box_ex.h"

#include "platform/controls/button.h"
#include "tests/platform/controls/controls_test.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

class ExtendedBox : public ControlsTest {
protected:
    void SetUp() override {
        ControlsTest::SetUp();
        answer = [this](HWND window, UINT message, WPARAM wParam, LPARAM lParam) -> std::optional<LRESULT> {
            if (window != panel) return std::nullopt;
            if (message == WM_COMMAND && reinterpret_cast<HWND>(lParam) == box)
                codes.push_back(static_cast<int>(HIWORD(wParam)));
            if (message == WM_HELP) helped = reinterpret_cast<const HELPINFO*>(lParam)->iCtrlId;
            if (message == WM_NOTIFY && reinterpret_cast<const NMHDR*>(lParam)->code == CBEN_ENDEDIT)
                ended.push_back(*reinterpret_cast<const NMCBEENDEDIT*>(lParam));
            return std::nullopt;
        };
        box = Make(WC_COMBOBOXEX, "", CBS_DROPDOWN | CBS_AUTOHSCROLL | WS_TABSTOP, {10, 10, 210, 240});
        images = ImageList_Create(16, 16, ILC_COLOR32, 1, 0);
        const HDC screen = GetDC(panel);
        const HBITMAP picture = CreateCompatibleBitmap(screen, 16, 16);
        ReleaseDC(panel, screen);
        ImageList_Add(images, picture, nullptr);
        DeleteObject(picture);
        SendMessage(box, CBEM_SETIMAGELIST, 0, images);
        Insert(-1, "Desktop", 0);
        Insert(-1, "C:", 2);
        Insert(1, "My Computer", 1);
        SendMessage(box, CB_SETCURSEL, 1, 0);
        user::ServeMessages();
    }
    void TearDown() override {
        ControlsTest::TearDown();
        ImageList_Destroy(images);
    }

    void Insert(int place, const char* text, int indent) const {
        const COMBOBOXEXITEM item{.mask = CBEIF_TEXT | CBEIF_IMAGE | CBEIF_INDENT | CBEIF_LPARAM,
                                  .iItem = place,
                                  .pszText = const_cast<char*>(text),
                                  .iIndent = indent,
                                  .lParam = indent * 100};
        SendMessage(box, CBEM_INSERTITEM, 0, &item);
    }

    HWND box = nullptr;
    HIMAGELIST images = nullptr;
    std::vector<int> codes;
    int helped = 0;  ///< the control that F1 asked about
    std::vector<NMCBEENDEDIT> ended;
};

}  // namespace

TEST_F(ExtendedBox, TellsHowItsListCloses) {
    EXPECT_THAT(codes, IsEmpty()) << "setting the selection tells nobody";
    char text[50];
    COMBOBOXEXITEM item{
        .mask = CBEIF_TEXT | CBEIF_INDENT | CBEIF_LPARAM, .iItem = 1, .pszText = text, .cchTextMax = 50};
    ASSERT_TRUE(SendMessage(box, CBEM_GETITEM, 0, &item));
    EXPECT_STREQ(text, "My Computer");
    EXPECT_EQ(item.lParam, 100);

    SetFocus(box);
    user::Key(VK_F4);
    user::Then([&] { user::SavePicture(FindWindow("ComboLBox", nullptr), "combo_box_ex_list"); });
    user::Key(VK_ESCAPE);
    Serve();
    user::SavePicture(panel, "combo_box_ex");
    EXPECT_THAT(codes, ElementsAre(CBN_DROPDOWN, CBN_SELENDCANCEL, CBN_CLOSEUP));
    codes.clear();
    user::Key(VK_F4);
    user::Key(VK_DOWN);
    user::Key(VK_RETURN);
    Serve();
    EXPECT_THAT(codes, ElementsAre(CBN_DROPDOWN, CBN_SELENDOK, CBN_SELCHANGE, CBN_CLOSEUP));
    EXPECT_EQ(SendMessage(box, CB_GETCURSEL, 0, 0), 2);
    EXPECT_THAT(ended, IsEmpty()) << "Return was meant for the list";
}

TEST_F(ExtendedBox, KeepsReturnForItself) {
    Make("Button", "OK", BS_DEFPUSHBUTTON | WS_TABSTOP, {10, 50, 85, 73});
    SetFocus(box);
    Forget();
    user::Type("C:\\Music");
    user::Key(VK_RETURN);
    Serve();
    ASSERT_EQ(ended.size(), 1u);
    EXPECT_STREQ(ended[0].szText, "C:\\Music");
    EXPECT_EQ(ended[0].iWhy, CBENF_RETURN);
    EXPECT_TRUE(ended[0].fChanged);
    EXPECT_EQ(ended[0].iNewSelection, -1);
    for (const Heard& entry : heard)
        EXPECT_FALSE(entry.message == WM_COMMAND && LOWORD(entry.wParam) == IDOK) << "no button was meant";
    user::Key(VK_F1);
    Serve();
    EXPECT_EQ(helped, GetDlgCtrlID(box)) << "and not its edit";
    user::Key(VK_TAB);
    Serve();
    EXPECT_EQ(ended.back().iWhy, CBENF_KILLFOCUS);
}
