#include <set>

#include "platform/controls/combo_box_ex.h"
#include "platform/controls/list_view.h"
#include "platform/controls/tree_view.h"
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

TEST_F(Repaints, ARenamedItemShowsOnlyItsEditAndLosesTheFocusWithIt) {
    const HWND list = Make(WC_LISTVIEW, "", LVS_LIST | LVS_EDITLABELS | LVS_SHOWSELALWAYS, {10, 10, 190, 200});
    const HWND tree = Make(WC_TREEVIEW, "", TVS_EDITLABELS, {200, 10, 390, 200});
    const HWND other = Make("Edit", "", 0, {10, 210, 190, 230});
    char name[] = "Winter at the sea";
    const LVITEM item{.mask = LVIF_TEXT, .pszText = name};
    ListView_InsertItem(list, &item);
    ListView_SetItemState(list, 0, LVIS_SELECTED, LVIS_SELECTED);
    const TVINSERTSTRUCT node{.item = {.mask = TVIF_TEXT, .pszText = name}};
    TreeView_SelectItem(tree, TreeView_InsertItem(tree, &node));

    std::vector<HWND> left;
    answer = [&](HWND, UINT message, WPARAM, LPARAM lParam) -> std::optional<LRESULT> {
        if (message != WM_NOTIFY) return std::nullopt;
        const auto& header = *reinterpret_cast<const NMHDR*>(lParam);
        if (header.code == NM_KILLFOCUS) left.push_back(header.hwndFrom);
        return 0;
    };
    for (const HWND owner : {list, tree}) {
        SetFocus(owner);
        owner == list ? ListView_EditLabel(list, 0) : TreeView_EditLabel(tree, TreeView_GetSelection(tree));
        user::Type("i");
        user::ServeMessages();
        RECT edit{};
        GetClientRect(GetFocus(), &edit);
        std::set<std::uint32_t> colours;
        for (int x = edit.right + 5; x < edit.right + 30; ++x)
            for (int y = 3; y < edit.bottom - 3; ++y) colours.insert(user::PixelAt(GetFocus(), x, y));
        EXPECT_EQ(colours.size(), 1u) << "the old name is gone";
        left.clear();
        SetFocus(other);
        EXPECT_THAT(left, testing::ElementsAre(owner));
        ExpectWhole(owner == list ? "list" : "tree");
    }
}

TEST_F(Repaints, AHeaderShowsWhatChangedWhileItsListWasStill) {
    const HWND list = Make(WC_LISTVIEW, "", LVS_REPORT | WS_CLIPCHILDREN, {10, 10, 310, 200});
    char before[] = "Size", after[] = "Free space";
    LVCOLUMN column{.mask = LVCF_TEXT | LVCF_WIDTH, .cx = 120, .pszText = before};
    ListView_InsertColumn(list, 0, &column);
    user::ServeMessages();
    SendMessage(list, WM_SETREDRAW, FALSE, 0);
    ListView_DeleteColumn(list, 0);
    column.pszText = after;
    ListView_InsertColumn(list, 0, &column);
    SendMessage(list, WM_SETREDRAW, TRUE, 0);
    ExpectWhole("other columns");
}
