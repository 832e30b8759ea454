#include <random>

#include "platform/controls/header.h"
#include "platform/controls/list_view.h"
#include "platform/controls/owner_draw.h"
#include "tests/platform/controls/controls_test.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

/// Songs with length and size, in a list 300 wide and 160 high.
class ListForms : public ControlsTest {
protected:
    void SetUp() override {
        ControlsTest::SetUp();
        answer = [this](HWND window, UINT message, WPARAM, LPARAM lParam) -> std::optional<LRESULT> {
            if (window != panel) return std::nullopt;
            if (message == WM_MEASUREITEM) reinterpret_cast<MEASUREITEMSTRUCT*>(lParam)->itemHeight = 30;
            if (message == WM_DRAWITEM) drawn.push_back(*reinterpret_cast<const DRAWITEMSTRUCT*>(lParam));
            if (message != WM_NOTIFY) return std::nullopt;
            const auto& notice = *reinterpret_cast<const NMLISTVIEW*>(lParam);
            if (notice.hdr.code == LVN_COLUMNCLICK) clicked.push_back(notice.iSubItem);
            return onNotify ? onNotify(notice) : 0;
        };
    }

    void Open(DWORD style, int songs) {
        list = Make(WC_LISTVIEW, "", style | LVS_SHAREIMAGELISTS | WS_TABSTOP | WS_CLIPCHILDREN, {10, 10, 310, 170});
        int column = 0;
        for (const auto& [name, width, format] :
             {std::tuple{"Name", 120, LVCFMT_LEFT}, {"Length", 60, LVCFMT_RIGHT}, {"Size", 70, LVCFMT_RIGHT}}) {
            const LVCOLUMN description{.mask = LVCF_TEXT | LVCF_WIDTH | LVCF_FMT,
                                       .fmt = format,
                                       .cx = width,
                                       .pszText = const_cast<char*>(name)};
            EXPECT_EQ(ListView_InsertColumn(list, column, &description), column);
            ++column;
        }
        for (int i = 0; i < songs; ++i) Add(i);
        user::ServeMessages();
    }
    void Add(int song) {
        std::string name = "Song " + std::to_string(song), length = "00:0" + std::to_string(song % 10);
        const LVITEM item{.mask = LVIF_TEXT | LVIF_PARAM, .iItem = song, .pszText = name.data(), .lParam = song};
        const int place = ListView_InsertItem(list, &item);
        ListView_SetItemText(list, place, 1, length.data());
        ListView_SetItemText(list, place, 2, const_cast<char*>("3.5 MB"));
    }
    std::vector<int> Selected() const {
        std::vector<int> selected;
        for (int i = -1; (i = ListView_GetNextItem(list, i, LVNI_SELECTED)) >= 0;) selected.push_back(i);
        return selected;
    }
    std::vector<int> Order() const {
        std::vector<int> order(3);
        EXPECT_TRUE(ListView_GetColumnOrderArray(list, 3, order.data()));
        return order;
    }
    void SetView(DWORD view) const {
        SetWindowLong(list, GWL_STYLE, (GetWindowLong(list, GWL_STYLE) & ~LVS_TYPEMASK) | view);
    }
    void Click(HWND window, int x, int y) const {
        user::Click(window, x, y);
        user::ServeMessages();
    }

    HWND list = nullptr;
    std::vector<int> clicked;
    std::vector<DRAWITEMSTRUCT> drawn;
    std::function<LRESULT(const NMLISTVIEW&)> onNotify;
};

}  // namespace

TEST_F(ListForms, ShowDetailsInColumns) {
    Open(LVS_REPORT, 20);
    const HWND header = ListView_GetHeader(list);
    ASSERT_EQ(Header_GetItemCount(header), 3);
    Click(header, 150, 10);
    EXPECT_THAT(clicked, ElementsAre(1));

    user::Drag(header, {120, 10}, {160, 10});
    user::ServeMessages();
    EXPECT_EQ(ListView_GetColumnWidth(list, 0), 160);
    user::DoubleClick(header, 160, 10);
    user::ServeMessages();
    EXPECT_LT(ListView_GetColumnWidth(list, 0), 80) << "as wide as its widest text";
    ListView_SetColumnWidth(list, 0, 120);

    user::Drag(header, {30, 10}, {170, 10});
    user::ServeMessages();
    EXPECT_THAT(Order(), ElementsAre(0, 1, 2));
    ListView_SetExtendedListViewStyle(list, LVS_EX_HEADERDRAGDROP);
    user::Drag(header, {30, 10}, {170, 10});
    user::ServeMessages();
    EXPECT_THAT(Order(), ElementsAre(1, 0, 2));
    RECT name{};
    ListView_GetItemRect(list, 0, &name, LVIR_LABEL);
    EXPECT_EQ(name.left, 60 + 3);

    const int back[]{0, 1, 2}, wrong[]{0, 0, 2};
    EXPECT_FALSE(ListView_SetColumnOrderArray(list, 3, wrong));
    EXPECT_TRUE(ListView_SetColumnOrderArray(list, 3, back));
    clicked.clear();
    SetWindowLong(list, GWL_STYLE, GetWindowLong(list, GWL_STYLE) | LVS_NOSORTHEADER);
    Click(header, 150, 10);
    EXPECT_THAT(clicked, IsEmpty());
}

TEST_F(ListForms, KeepTheirColumnsWhenTheEndOfADragIsLost) {
    Open(LVS_REPORT, 1);
    ListView_SetExtendedListViewStyle(list, LVS_EX_HEADERDRAGDROP);
    const HWND header = ListView_GetHeader(list);
    user::MoveTo(header, 30, 10);
    user::Press();
    user::MoveTo(header, 60, 10);
    Click(header, 30, 60);  // below the titles
    EXPECT_THAT(Order(), ElementsAre(0, 1, 2));
}

TEST_F(ListForms, SelectNamesOrRows) {
    Open(LVS_REPORT, 20);
    SetFocus(list);
    Click(list, 20, 60);
    const std::vector<int> first = Selected();
    ASSERT_EQ(first.size(), 1u);
    user::ServeMessages();
    user::SavePicture(panel, "list_view_details");
    Click(list, 150, 60);
    EXPECT_THAT(Selected(), IsEmpty()) << "beside the name there is nothing";
    ListView_SetExtendedListViewStyle(list, LVS_EX_FULLROWSELECT);
    Click(list, 150, 60);
    EXPECT_EQ(Selected(), first);
    user::Key(VK_END);
    Serve();
    EXPECT_THAT(Selected(), ElementsAre(19));
    EXPECT_EQ(ListView_GetTopIndex(list) + ListView_GetCountPerPage(list), 20);

    SetWindowLong(list, GWL_STYLE, GetWindowLong(list, GWL_STYLE) | LVS_SINGLESEL);
    ListView_SetItemState(list, 3, LVIS_SELECTED, LVIS_SELECTED);
    user::Key(VK_UP, {VK_SHIFT});
    Serve();
    EXPECT_EQ(Selected().size(), 1u);
}

TEST_F(ListForms, ChangeByTheStyle) {
    Open(LVS_REPORT, 20);
    const HIMAGELIST images = ImageList_Create(32, 32, ILC_COLOR32, 1, 0);
    ListView_SetImageList(list, images, LVSIL_NORMAL);
    SetView(LVS_ICON);
    SetFocus(list);
    user::Key(VK_RIGHT);
    user::Key(VK_DOWN);
    Serve();
    const int perRow = 284 / 84;
    EXPECT_THAT(Selected(), ElementsAre(1 + perRow));
    EXPECT_FALSE(IsWindowVisible(ListView_GetHeader(list)));
    user::SavePicture(panel, "list_view_icons");
    SetView(LVS_LIST);
    RECT second{};
    ListView_GetItemRect(list, 1, &second, LVIR_BOUNDS);
    EXPECT_EQ(second.top, 18);
    SetView(LVS_REPORT);
    char text[20];
    ListView_GetItemText(list, 7, 1, text, sizeof text);
    EXPECT_STREQ(text, "00:07");
    ImageList_Destroy(images);
}

TEST_F(ListForms, LetTheProgramDrawRows) {
    Open(LVS_REPORT | LVS_OWNERDRAWFIXED, 3);
    ASSERT_EQ(drawn.size(), 3u);
    EXPECT_EQ(drawn[2].itemData, 2u);
    EXPECT_EQ(drawn[2].rcItem.bottom - drawn[2].rcItem.top, 30);
}

/// Handlers change the list in every notice, while keys and clicks come at random.
TEST_F(ListForms, SurviveEverything) {
    Open(LVS_REPORT | LVS_EDITLABELS, 20);
    std::mt19937 random(11);
    const auto upTo = [&](int most) { return static_cast<int>(random() % static_cast<unsigned>(most + 1)); };
    int depth = 0;
    const auto change = [&] {
        const int item = upTo(25) - 2;
        switch (upTo(9)) {
            case 0:
            case 1:
            case 2:
            case 3:
                Add(item);
                break;
            case 4:
                ListView_DeleteItem(list, item);
                break;
            case 5:
                ListView_SetItemState(list, item, static_cast<UINT>(upTo(15)), static_cast<UINT>(upTo(15)));
                break;
            case 6: {
                constexpr DWORD Views[] = {LVS_ICON, LVS_REPORT, LVS_LIST};
                SetView(Views[upTo(2)]);
                break;
            }
            case 7:
                ListView_EditLabel(list, item);
                break;
            case 8:
                if (ListView_DeleteColumn(list, upTo(5))) {
                    const LVCOLUMN column{.mask = LVCF_WIDTH, .cx = upTo(200)};
                    ListView_InsertColumn(list, upTo(5), &column);
                }
                break;
            default:
                if (!upTo(50)) ListView_DeleteAllItems(list);
        }
    };
    onNotify = [&](const NMLISTVIEW&) -> LRESULT {
        if (depth > 2) return 0;
        ++depth;
        change();
        --depth;
        return upTo(3) == 0;
    };
    constexpr int Keys[] = {VK_UP,   VK_DOWN,  VK_LEFT,   VK_RIGHT,  VK_HOME, VK_END,
                            VK_NEXT, VK_SPACE, VK_RETURN, VK_ESCAPE, VK_PRIOR};
    SetFocus(list);
    for (int act = 0; act < 3000; ++act) {
        const int x = upTo(299), y = upTo(159);
        switch (upTo(5)) {
            case 0:
                user::Click(list, x, y);
                break;
            case 1:
                user::DoubleClick(list, x, y);
                break;
            case 2:
                user::Drag(list, {x, y}, {upTo(350), upTo(250)});
                break;
            case 3:
                user::RightClick(list, x, y);
                user::Key(VK_ESCAPE);  // an edit shows a menu
                break;
            case 4:
                user::Key(Keys[upTo(std::size(Keys) - 1)], upTo(1) ? std::vector<int>{VK_SHIFT} : std::vector<int>{});
                break;
            default:
                change();
        }
        if (act % 10 == 0) user::PassTime(static_cast<unsigned>(upTo(600)));
    }
    user::ServeMessages();
    onNotify = nullptr;
    EXPECT_EQ(Selected().size(), ListView_GetSelectedCount(list));
    EXPECT_EQ(Header_GetItemCount(ListView_GetHeader(list)), 3);
}
