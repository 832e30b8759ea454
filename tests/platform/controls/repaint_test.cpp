#include "platform/controls/combo_box_ex.h"
#include "tests/platform/controls/controls_test.h"

namespace {

/// After each act the panel shows what a fresh paint of everything would.
class Repaints : public ControlsTest {
protected:
    std::vector<std::uint32_t> Picture() const {
        RECT client{};
        GetClientRect(panel, &client);
        std::vector<std::uint32_t> pixels;
        for (int y = 0; y < client.bottom; ++y)
            for (int x = 0; x < client.right; ++x) pixels.push_back(user::PixelAt(panel, x, y));
        return pixels;
    }
    void ExpectWhole(const char* act) const {
        user::ServeMessages();
        const auto shown = Picture();
        RedrawWindow(panel, nullptr, nullptr, RDW_INVALIDATE | RDW_ERASE | RDW_FRAME | RDW_ALLCHILDREN);
        user::ServeMessages();
        EXPECT_TRUE(shown == Picture()) << act;
    }
};

}  // namespace

TEST_F(Repaints, AnAddressLosesItsPictureWithTheFirstLetter) {
    const HWND box = Make(WC_COMBOBOXEX, "", CBS_DROPDOWN, {10, 10, 210, 240});
    const HDC screen = GetDC(panel);
    const HBITMAP black = CreateCompatibleBitmap(screen, 16, 16);
    ReleaseDC(panel, screen);
    const HIMAGELIST images = ImageList_Create(16, 16, ILC_COLOR32, 1, 0);
    ImageList_Add(images, black, nullptr);
    DeleteObject(black);
    SendMessage(box, CBEM_SETIMAGELIST, 0, images);
    const COMBOBOXEXITEM item{.mask = CBEIF_TEXT | CBEIF_IMAGE, .iItem = -1, .pszText = const_cast<char*>("Desktop")};
    SendMessage(box, CBEM_INSERTITEM, 0, &item);
    SendMessage(box, CB_SETCURSEL, 0, 0);
    SetFocus(box);
    user::ServeMessages();
    user::Type("x");
    ExpectWhole("typed");
    SendMessage(box, CBEM_SETIMAGELIST, 0, 0);
    ImageList_Destroy(images);
}

TEST_F(Repaints, AGroupKeepsTheColourOfItsCorners) {
    const HWND group = Make("Button", "File &names", BS_GROUPBOX, {10, 10, 210, 100});
    for (int i = 0; i < 3; ++i) {
        EnableWindow(group, i % 2 != 0);
        user::ServeMessages();
    }
    ExpectWhole("painted three times");
}
