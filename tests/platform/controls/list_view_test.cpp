#include "platform/controls/list_view.h"

#include <ctime>

#include "platform/base/text.h"
#include "platform/shell/file_info.h"
#include "tests/platform/window/window_test.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

struct Told {
    UINT code;
    int item;
    UINT newState, oldState;

    bool operator==(const Told&) const = default;
};

std::ostream& operator<<(std::ostream& out, const Told& told) {
    return out << static_cast<int>(told.code) << " of item " << told.item << ", states " << told.oldState << " -> "
               << told.newState;
}

/// A list 300 wide and, with its scroll bar, five rows high: the border takes a pixel on each side.
struct List : WindowTest {
    void SetUp() override {
        WindowTest::SetUp();
        answer = [this](HWND window, UINT message, WPARAM, LPARAM lParam) -> std::optional<LRESULT> {
            if (window != top || message != WM_NOTIFY) return std::nullopt;
            return OnNotify(*reinterpret_cast<NMHDR*>(lParam));
        };
        Register("Panel", 0, reinterpret_cast<HBRUSH>(COLOR_BTNFACE + 1));
        top = CreateTop(340, 140, "Panel");
        list = CreateChild(top, {10, 10, 312, 118}, WS_BORDER | LVS_LIST | LVS_SHOWSELALWAYS | LVS_EDITLABELS, 0,
                           WC_LISTVIEW);
        ASSERT_TRUE(list);
    }

    LRESULT OnNotify(NMHDR& header) {
        const auto& item = reinterpret_cast<const NMLISTVIEW&>(header);
        switch (header.code) {
            case LVN_GETDISPINFO: {
                auto& question = reinterpret_cast<NMLVDISPINFO&>(header).item;
                wsprintf(question.pszText, "Asked %d", static_cast<int>(question.lParam));
                return 0;
            }
            case NM_CUSTOMDRAW:
                return draw ? draw(reinterpret_cast<NMLVCUSTOMDRAW&>(header)) : CDRF_DODEFAULT;
            case NM_SETFOCUS:
            case NM_KILLFOCUS:
            case NM_RETURN:
            case LVN_KEYDOWN:
                told.push_back({header.code, -1, 0, 0});
                break;
            case LVN_ITEMCHANGED:
                told.push_back({header.code, item.iItem, item.uNewState, item.uOldState});
                break;
            case LVN_BEGINLABELEDIT:
            case LVN_ENDLABELEDIT: {
                LVITEM& edited = reinterpret_cast<NMLVDISPINFO&>(header).item;
                told.push_back({header.code, edited.iItem, 0, 0});
                return edit ? edit(header.code, edited) : FALSE;
            }
            default:
                told.push_back({header.code, item.iItem, 0, 0});
        }
        return onNotify ? onNotify(header) : 0;
    }

    void Fill(int count) {
        for (int i = 0; i < count; ++i) {
            std::string text = "Item " + std::to_string(i);
            const LVITEM item{.mask = LVIF_TEXT | LVIF_PARAM, .iItem = i, .pszText = text.data(), .lParam = i};
            ListView_InsertItem(list, &item);
        }
        user::ServeMessages();
        told.clear();
    }
    void Add(std::vector<std::string> names) {
        for (std::string& name : names) {
            const LVITEM item{.mask = LVIF_TEXT, .iItem = 1000, .pszText = name.data()};
            ListView_InsertItem(list, &item);
        }
        user::ServeMessages();
        told.clear();
    }

    std::vector<int> Selected() const {
        std::vector<int> selected;
        for (int i = -1; (i = ListView_GetNextItem(list, i, LVNI_SELECTED)) >= 0;) selected.push_back(i);
        EXPECT_EQ(selected.size(), ListView_GetSelectedCount(list));
        return selected;
    }
    int Focused() const { return ListView_GetNextItem(list, -1, LVNI_FOCUSED); }
    std::string TextOf(int item) const {
        char text[MAX_PATH];
        ListView_GetItemText(list, item, 0, text, sizeof text);
        return text;
    }
    POINT MiddleOf(int item) const {
        RECT label;
        EXPECT_TRUE(ListView_GetItemRect(list, item, &label, LVIR_LABEL));
        return {(label.left + label.right) / 2, (label.top + label.bottom) / 2};
    }
    void Click(int item, std::vector<int> held = {}) {
        const POINT point = MiddleOf(item);
        for (int key : held) user::KeyDown(key);
        user::Click(list, point.x, point.y);
        for (int key : held) user::KeyUp(key);
        user::ServeMessages();
    }
    void Key(int key, std::vector<int> held = {}) {
        user::Key(key, std::move(held));
        user::ServeMessages();
    }

    HWND top = nullptr;
    HWND list = nullptr;
    std::vector<Told> told;
    std::function<LRESULT(NMHDR&)> onNotify;
    std::function<LRESULT(NMLVCUSTOMDRAW&)> draw;
    std::function<LRESULT(UINT code, LVITEM& item)> edit;
};

constexpr UINT Both = LVIS_FOCUSED | LVIS_SELECTED;

TEST_F(List, LiesInColumnsAndScrollsSideways) {
    Fill(5);
    EXPECT_FALSE(GetWindowLong(list, GWL_STYLE) & WS_HSCROLL);
    Fill(95);
    EXPECT_TRUE(GetWindowLong(list, GWL_STYLE) & WS_HSCROLL);
    const int width = ListView_GetColumnWidth(list, 0), page = ListView_GetCountPerPage(list);
    EXPECT_EQ(page, 300 / width * 5);
    RECT fifth, sixth;
    ListView_GetItemRect(list, 4, &fifth, LVIR_BOUNDS);
    ListView_GetItemRect(list, 5, &sixth, LVIR_BOUNDS);
    EXPECT_EQ(fifth.left, 0);
    EXPECT_EQ(sixth.left, width);
    EXPECT_EQ(sixth.top, 0);

    SetFocus(list);
    user::Wheel(-2);
    user::ServeMessages();
    EXPECT_EQ(ListView_GetTopIndex(list), 10);
    SendMessage(list, WM_HSCROLL, SB_RIGHT, 0);
    EXPECT_EQ(ListView_GetTopIndex(list), 100 - page);
    ListView_EnsureVisible(list, 0, FALSE);
    EXPECT_EQ(ListView_GetTopIndex(list), 0);
    EXPECT_EQ(GetScrollPos(list, SB_HORZ), 0);
    LVHITTESTINFO hit{.pt = MiddleOf(7)};
    EXPECT_EQ(ListView_HitTest(list, &hit), 7);
    hit.pt = {width - 1, 5};
    EXPECT_EQ(ListView_HitTest(list, &hit), -1) << "beside the name there is nothing";
}

TEST_F(List, TellsOfEachItemAndEachChange) {
    Fill(3);
    SetFocus(list);
    EXPECT_THAT(told, ElementsAre(Told{LVN_ITEMCHANGED, 0, LVIS_FOCUSED, 0}, Told{NM_SETFOCUS, -1, 0, 0}));
    told.clear();
    Click(1);
    EXPECT_THAT(told, ElementsAre(Told{LVN_ITEMCHANGED, 0, 0, LVIS_FOCUSED}, Told{LVN_ITEMCHANGED, 1, Both, 0},
                                  Told{NM_CLICK, 1, 0, 0}));
    told.clear();
    ListView_SetItemState(list, -1, LVIS_SELECTED, LVIS_SELECTED);
    EXPECT_THAT(told,
                ElementsAre(Told{LVN_ITEMCHANGED, 0, LVIS_SELECTED, 0}, Told{LVN_ITEMCHANGED, 2, LVIS_SELECTED, 0}));
    told.clear();
    ListView_DeleteItem(list, 1);
    EXPECT_THAT(told, ElementsAre(Told{LVN_DELETEITEM, 1, 0, 0}, Told{LVN_ITEMCHANGED, 1, Both, LVIS_SELECTED}))
        << "the focus moves on";
    told.clear();
    onNotify = [](NMHDR& header) { return header.code == LVN_DELETEALLITEMS; };
    ListView_DeleteAllItems(list);
    EXPECT_THAT(told, ElementsAre(Told{LVN_DELETEALLITEMS, -1, 0, 0}));
    EXPECT_EQ(ListView_GetItemCount(list), 0);
}

TEST_F(List, IsSelectedByMouse) {
    Fill(12);
    Click(1);
    Click(4, {VK_SHIFT});
    EXPECT_THAT(Selected(), ElementsAre(1, 2, 3, 4));
    Click(2, {VK_CONTROL});
    Click(7, {VK_CONTROL});
    EXPECT_THAT(Selected(), ElementsAre(1, 3, 4, 7));
    told.clear();
    Click(3);
    EXPECT_THAT(Selected(), ElementsAre(3));

    // A right click keeps what it hits.
    Click(5, {VK_SHIFT});
    const POINT point = MiddleOf(4);
    user::RightClick(list, point.x, point.y);
    user::ServeMessages();
    EXPECT_THAT(Selected(), ElementsAre(3, 4, 5));
    EXPECT_EQ(told.back(), (Told{NM_RCLICK, 4, 0, 0}));
    EXPECT_TRUE(LastOf(WM_CONTEXTMENU));
    user::Click(list, 290, 5);
    user::ServeMessages();
    EXPECT_THAT(Selected(), IsEmpty());
    const POINT second = MiddleOf(6);
    user::DoubleClick(list, second.x, second.y);
    user::ServeMessages();
    EXPECT_EQ(told.back(), (Told{NM_DBLCLK, 6, 0, 0}));
}

TEST_F(List, ARubberBandCatchesWhatItTouches) {
    Fill(12);
    const LONG width = ListView_GetColumnWidth(list, 0);
    const POINT beside{width - 2, 40};
    user::MoveTo(list, beside.x, beside.y);
    user::Press();
    user::MoveTo(list, width + 20, 10);
    user::ServeMessages();
    EXPECT_THAT(Selected(), ElementsAre(5, 6, 7));
    user::SavePicture(top, "list_view_band");
    user::MoveTo(list, width + 20, 25);
    user::Release();
    user::ServeMessages();
    EXPECT_THAT(Selected(), ElementsAre(6, 7));
    EXPECT_EQ(Focused(), 6);

    user::KeyDown(VK_CONTROL);
    user::Drag(list, beside, {width + 20, 80});
    user::KeyUp(VK_CONTROL);
    user::ServeMessages();
    EXPECT_THAT(Selected(), ElementsAre(6, 8, 9)) << "those that it touches change";
}

TEST_F(List, ARubberBandScrollsAtTheEdge) {
    Fill(200);
    const LONG width = ListView_GetColumnWidth(list, 0);
    user::MoveTo(list, width - 2, 5);
    user::Press();
    user::MoveTo(list, 320, 80);
    user::ServeMessages();
    user::PassTime(350);
    EXPECT_GT(ListView_GetTopIndex(list), 5);
    EXPECT_EQ(Selected().front(), 5);
    EXPECT_GT(Selected().size(), static_cast<std::size_t>(ListView_GetCountPerPage(list)));
    Key(VK_ESCAPE);
    const int reached = ListView_GetTopIndex(list);
    user::PassTime(350);
    EXPECT_EQ(ListView_GetTopIndex(list), reached);
}

TEST_F(List, IsUsedByKeyboardAlone) {
    Fill(100);
    SetFocus(list);
    const int page = ListView_GetCountPerPage(list);
    const struct {
        int key;
        std::vector<int> held;
        int focus;
        std::vector<int> selected;
    } steps[] = {{VK_DOWN, {}, 1, {1}},
                 {VK_RIGHT, {}, 6, {6}},
                 {VK_LEFT, {}, 1, {1}},
                 {VK_LEFT, {}, 1, {1}},
                 {VK_DOWN, {VK_SHIFT}, 2, {1, 2}},
                 {VK_DOWN, {VK_CONTROL}, 3, {1, 2}},
                 {VK_DOWN, {VK_CONTROL}, 4, {1, 2}},
                 {VK_SPACE, {VK_CONTROL}, 4, {1, 2, 4}},
                 {VK_UP, {VK_SHIFT}, 3, {3, 4}},
                 {VK_END, {}, 99, {99}},
                 {VK_PRIOR, {}, 99 - page, {99 - page}},
                 {VK_HOME, {}, 0, {0}},
                 {VK_UP, {}, 0, {0}},
                 {VK_NEXT, {}, page, {page}}};
    for (std::size_t i = 0; i < std::size(steps); ++i) {
        Key(steps[i].key, steps[i].held);
        EXPECT_EQ(Focused(), steps[i].focus) << "step " << i;
        EXPECT_EQ(Selected(), steps[i].selected) << "step " << i;
        const RECT client{0, 0, 300, 90};
        EXPECT_TRUE(PtInRect(&client, MiddleOf(Focused()))) << "step " << i;
    }
    told.clear();
    Key(VK_RETURN);
    EXPECT_THAT(told, ElementsAre(Told{LVN_KEYDOWN, -1, 0, 0}, Told{NM_RETURN, -1, 0, 0}));
}

TEST_F(List, FindsWhatIsTyped) {
    Add({"Alpha", "beta", "Beta two", "bravo", "\xC3\x84rger", "\u1112\u1161\u11AB from a Mac", "zulu"});
    SetFocus(list);
    const auto type = [&](const char* text) {
        user::Type(text);
        user::ServeMessages();
        return Focused();
    };
    EXPECT_EQ(type("b"), 1);
    EXPECT_EQ(type("b"), 2) << "again the same: the next one";
    user::PassTime(2000);
    EXPECT_EQ(type("beta t"), 2) << "a space belongs to the name";
    EXPECT_THAT(Selected(), ElementsAre(2));
    user::PassTime(2000);
    EXPECT_EQ(type("br"), 3);
    user::PassTime(2000);
    EXPECT_EQ(type("\xC3\xA4"), 4);
    user::PassTime(2000);
    EXPECT_EQ(type("\uD55C"), 5);
    user::PassTime(2000);
    EXPECT_EQ(type("x"), 5);
}

TEST_F(List, BeginsDrags) {
    Fill(12);
    Click(1);
    Click(3, {VK_SHIFT});
    told.clear();
    onNotify = [this](NMHDR& header) {
        if (header.code == LVN_BEGINDRAG) SetCapture(top);
        return 0;
    };
    const POINT from = MiddleOf(2);
    user::MoveTo(list, from.x, from.y);
    user::Press();
    user::MoveTo(list, from.x + 10, from.y);
    user::ServeMessages();
    EXPECT_THAT(told, ElementsAre(Told{LVN_ITEMCHANGED, 3, LVIS_SELECTED, Both},
                                  Told{LVN_ITEMCHANGED, 2, Both, LVIS_SELECTED}, Told{LVN_BEGINDRAG, 2, 0, 0}));
    EXPECT_EQ(GetCapture(), top);
    user::Release();
    user::ServeMessages();
    EXPECT_THAT(Selected(), ElementsAre(1, 2, 3)) << "a drag takes all along";
}

TEST_F(List, SortsByValueAndKeepsTheFocus) {
    Fill(9);
    Click(2);
    ListView_SortItems(
        list, [](LPARAM a, LPARAM b, LPARAM sort) { return static_cast<int>((b - a) * sort); }, 1);
    EXPECT_EQ(TextOf(0), "Item 8");
    EXPECT_EQ(Focused(), 6);
    EXPECT_THAT(Selected(), ElementsAre(6));
    const LVFINDINFO wanted{.flags = LVFI_PARAM, .lParam = 0};
    EXPECT_EQ(ListView_FindItem(list, -1, &wanted), 8);
}

TEST_F(List, AsksForTextsAndColours) {
    Fill(1);
    const LVITEM item{.mask = LVIF_TEXT | LVIF_PARAM, .iItem = 1, .pszText = LPSTR_TEXTCALLBACK, .lParam = 7};
    ListView_InsertItem(list, &item);
    EXPECT_EQ(TextOf(1), "Asked 7");
    draw = [](NMLVCUSTOMDRAW& question) -> LRESULT {
        if (question.nmcd.dwDrawStage == CDDS_PREPAINT) return CDRF_NOTIFYITEMDRAW;
        if (question.nmcd.lItemlParam == 7) question.clrTextBk = RGB(0, 255, 0);
        return CDRF_DODEFAULT;
    };
    user::ServeMessages();
    EXPECT_EQ(user::PixelAt(list, 5, 19), 0xFFFFFFu - 0xFF00FFu);
    EXPECT_EQ(user::PixelAt(list, 5, 1), 0xFFFFFFu);
}

TEST_F(List, SurvivesWhatItsParentDoes) {
    Fill(20);
    Click(4);
    onNotify = [this](NMHDR& header) {
        if (header.code == LVN_ITEMCHANGED) ListView_DeleteAllItems(list);
        return 0;
    };
    Click(2);
    EXPECT_EQ(ListView_GetItemCount(list), 0);
    onNotify = nullptr;
    Fill(20);
    onNotify = [this](NMHDR& header) {
        if (header.code == NM_DBLCLK) DestroyWindow(list);
        return 0;
    };
    user::DoubleClick(list, 10, 10);
    user::ServeMessages();
    EXPECT_FALSE(IsWindow(list));
}

TEST_F(List, NamesAreChangedInPlace) {
    Fill(12);
    SetFocus(list);
    Click(6);
    std::string answered = "Accepted";
    edit = [&](UINT code, LVITEM& item) -> LRESULT {
        if (code == LVN_BEGINLABELEDIT) return item.lParam == 5;
        if (item.pszText) lstrcpyn(item.pszText, (answered + item.pszText).c_str(), item.cchTextMax);
        return TRUE;
    };
    EXPECT_FALSE(ListView_EditLabel(list, 5)) << "refused";

    // A slow second click on the name begins it, unless the user goes on; typing replaces it, Return takes it.
    Click(6);
    SetFocus(top);
    user::PassTime(GetDoubleClickTime() + 10);
    EXPECT_FALSE(ListView_GetEditControl(list));
    SetFocus(list);
    Click(6);
    EXPECT_FALSE(ListView_GetEditControl(list));
    user::PassTime(GetDoubleClickTime() + 10);
    ASSERT_TRUE(ListView_GetEditControl(list));
    EXPECT_EQ(GetFocus(), ListView_GetEditControl(list));
    user::SavePicture(top, "list_view_edit");
    user::Type(" now");
    user::ServeMessages();
    Key(VK_RETURN);
    EXPECT_EQ(TextOf(6), "Accepted now");
    EXPECT_EQ(GetFocus(), list);
    EXPECT_FALSE(ListView_GetEditControl(list));

    ListView_EditLabel(list, 6);
    user::Type("lost");
    user::ServeMessages();
    Key(VK_ESCAPE);
    EXPECT_EQ(TextOf(6), "Accepted now");

    // Turning to something else takes the text, too, though the items have moved meanwhile.
    answered.clear();
    ListView_EditLabel(list, 6);
    user::Type("kept");
    user::ServeMessages();
    ListView_DeleteItem(list, 0);
    Click(1);
    EXPECT_EQ(TextOf(5), "kept");
    ListView_EditLabel(list, 2);
    ListView_DeleteItem(list, 2);
    EXPECT_FALSE(ListView_GetEditControl(list));
}

TEST_F(List, ARowIsPaleAsAWholeWhenTheUserTurnsAwayFromItsName) {
    Fill(3);
    ListView_SetImageList(list, SystemImageList(), LVSIL_SMALL);
    SetFocus(list);
    Click(1);
    ListView_EditLabel(list, 1);
    user::ServeMessages();
    SetFocus(top);
    user::ServeMessages();
    RECT picture, name;
    ListView_GetItemRect(list, 1, &picture, LVIR_ICON);
    ListView_GetItemRect(list, 1, &name, LVIR_LABEL);
    EXPECT_EQ(user::PixelAt(list, picture.left, picture.top), user::PixelAt(list, name.left, name.top));
}

/// For the eye: with and without the focus, with icons, and disabled.
TEST_F(List, IsDrawn) {
    Fill(1);
    ListView_SetImageList(list, SystemImageList(), LVSIL_SMALL);
    ListView_DeleteAllItems(list);
    const struct {
        const char* name;
        DWORD attributes;
    } files[] = {{"harbour 01.mpg", 0}, {"harbour 02.mpg", 0}, {"interview.mov", 0},
                 {"Recordings", 0x10},  {"waves.wma", 0},      {"wind in the old harbour, second take.wma", 0},
                 {"notes.txt", 0},      {"old tape.avi", 0},   {"cover.png", 0},
                 {"zither.wav", 0}};
    for (const auto& file : files) {
        SHFILEINFO information{};
        SHGetFileInfo(file.name, file.attributes, &information, sizeof information,
                      SHGFI_SYSICONINDEX | SHGFI_SMALLICON | SHGFI_USEFILEATTRIBUTES);
        const LVITEM item{.mask = LVIF_TEXT | LVIF_IMAGE,
                          .iItem = 100,
                          .pszText = const_cast<char*>(file.name),
                          .iImage = information.iIcon};
        ListView_InsertItem(list, &item);
    }
    Click(1);
    Click(2, {VK_CONTROL});
    Key(VK_DOWN, {VK_CONTROL});
    user::SavePicture(top, "list_view");

    POINT corner{};
    int width = 0, height = 0;
    const HIMAGELIST dragged = ListView_CreateDragImage(list, 3, &corner);
    RECT place;
    ListView_GetItemRect(list, 3, &place, LVIR_BOUNDS);
    ImageList_GetIconSize(dragged, &width, &height);
    EXPECT_EQ(corner.y, place.top);
    EXPECT_EQ(width, place.right - place.left);
    EXPECT_EQ(height, place.bottom - place.top);
    ImageList_BeginDrag(dragged, 0, 10, 10);
    ImageList_DragEnter(list, 130, 40);
    user::SavePicture(top, "list_view_drag");
    ImageList_DragLeave(list);
    ImageList_EndDrag();
    ImageList_Destroy(dragged);
    SetFocus(top);
    user::ServeMessages();
    user::SavePicture(top, "list_view_without_focus");
    EnableWindow(list, FALSE);
    user::ServeMessages();
    user::SavePicture(top, "list_view_disabled");
}

TEST_F(List, TenThousandItemsCostNoWait) {
    const std::clock_t begin = std::clock();  // of this process: others may be busy
    Fill(10000);
    SetFocus(list);
    for (int i = 0; i < 20; ++i) Key(VK_NEXT);
    Key(VK_END, {VK_SHIFT});
    Key(VK_HOME);
    EXPECT_THAT(Selected(), ElementsAre(0));
    EXPECT_LT(std::clock() - begin, 2 * CLOCKS_PER_SEC);
}

}  // namespace
