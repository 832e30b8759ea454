#include "platform/controls/tree_view.h"

#include <random>

#include "tests/platform/controls/controls_test.h"

using testing::ElementsAre;

namespace {

/// A tree, ten rows high: Audio {FX {Normalize, Resample}, Packages {Usual}}, Notes.
class Trees : public ControlsTest {
protected:
    void SetUp() override {
        ControlsTest::SetUp();
        answer = [this](HWND window, UINT message, WPARAM, LPARAM lParam) -> std::optional<LRESULT> {
            if (window != panel || message != WM_NOTIFY) return std::nullopt;
            return Hear(*reinterpret_cast<NMHDR*>(lParam));
        };
        tree =
            Make(WC_TREEVIEW, "", TVS_HASBUTTONS | TVS_LINESATROOT | TVS_EDITLABELS | WS_TABSTOP, {10, 10, 210, 190});
        audio = Insert(TVI_ROOT, "Audio");
        effects = Insert(audio, "FX");
        normalize = Insert(effects, "Normalize");
        Insert(effects, "Resample");
        packages = Insert(audio, "Packages");
        Insert(packages, "Usual");
        notes = Insert(nullptr, "Notes");
        told.clear();
    }

    LRESULT Hear(NMHDR& header) {
        const auto& item = reinterpret_cast<const NMTREEVIEW&>(header);
        switch (header.code) {
            case TVN_SELCHANGED:
                told.push_back("selected " + NameOf(item.itemNew.hItem));
                break;
            case TVN_ITEMEXPANDED:
                told.push_back((item.action == TVE_EXPAND ? "opened " : "closed ") + NameOf(item.itemNew.hItem));
                break;
            case TVN_BEGINDRAG:
                told.push_back("dragged " + NameOf(item.itemNew.hItem));
                break;
            case NM_RCLICK:
                told.push_back("menu");
                break;
            case TVN_ENDLABELEDIT: {
                const LPCSTR text = reinterpret_cast<const NMTVDISPINFO&>(header).item.pszText;
                told.push_back(text ? std::string("named ") + text : "not named");
                return text && *text;
            }
            default:
                break;
        }
        return onNotify ? onNotify(header) : 0;
    }

    HTREEITEM Insert(HTREEITEM parent, const char* name, HTREEITEM after = TVI_LAST) const {
        const TVINSERTSTRUCT item{parent, after, {.mask = TVIF_TEXT, .pszText = const_cast<char*>(name)}};
        return TreeView_InsertItem(tree, &item);
    }
    std::string NameOf(HTREEITEM item) const {
        char text[100] = "nothing";
        TVITEM request{.mask = TVIF_TEXT, .hItem = item, .pszText = text, .cchTextMax = sizeof text};
        TreeView_GetItem(tree, &request);
        return text;
    }
    /// Parts of a row from the left: its button at 8 pixels for each level of 16.
    POINT At(HTREEITEM item, int x) const {
        RECT row{};
        EXPECT_TRUE(TreeView_GetItemRect(tree, item, &row, FALSE));
        return {x, (row.top + row.bottom) / 2};
    }
    void Click(HTREEITEM item, int x) const {
        const POINT point = At(item, x);
        user::Click(tree, point.x, point.y);
        user::ServeMessages();
    }
    std::vector<std::string> Press(std::vector<int> keys) {
        told.clear();
        for (const int key : keys) user::Key(key);
        Serve();
        return told;
    }

    HWND tree = nullptr;
    HTREEITEM audio = nullptr, effects = nullptr, normalize = nullptr, packages = nullptr, notes = nullptr;
    std::vector<std::string> told;
    std::function<LRESULT(NMHDR&)> onNotify;
};

}  // namespace

TEST_F(Trees, AreUsedByKeyboard) {
    SetFocus(tree);
    EXPECT_THAT(Press({VK_DOWN, VK_RIGHT, VK_RIGHT}), ElementsAre("selected Audio", "opened Audio", "selected FX"));
    EXPECT_THAT(Press({VK_END, VK_UP, VK_MULTIPLY}),
                ElementsAre("selected Notes", "selected Packages", "opened Packages"));
    EXPECT_THAT(
        Press({VK_RIGHT, VK_LEFT, VK_LEFT, VK_LEFT, VK_LEFT}),
        ElementsAre("selected Usual", "selected Packages", "closed Packages", "selected Audio", "closed Audio"));
    user::Type("no");
    EXPECT_THAT(Press({}), ElementsAre("selected Notes"));
    TreeView_SelectItem(tree, normalize);
    EXPECT_THAT(told, ElementsAre("selected Notes", "opened Audio", "opened FX", "selected Normalize"));
    TreeView_Expand(tree, audio, TVE_COLLAPSE);
    EXPECT_EQ(TreeView_GetSelection(tree), audio) << "a closed item keeps the selection in view";
}

TEST_F(Trees, AreUsedByMouse) {
    Click(audio, 8);
    Click(effects, 24);
    Click(effects, 150);
    EXPECT_THAT(told, ElementsAre("opened Audio", "opened FX", "selected FX"));
    told.clear();
    user::Drag(tree, At(normalize, 60), At(notes, 60));
    const POINT place = At(packages, 60);
    user::ServeMessages();
    user::RightClick(tree, place.x, place.y);
    user::ServeMessages();
    EXPECT_THAT(told, ElementsAre("selected Normalize", "dragged Normalize", "menu"));
    EXPECT_EQ(TreeView_GetSelection(tree), normalize);
    TreeView_SelectDropTarget(tree, notes);
    TVHITTESTINFO hit{.pt = At(packages, 24)};
    EXPECT_EQ(TreeView_HitTest(tree, &hit), packages);
    EXPECT_EQ(hit.flags, TVHT_ONITEMBUTTON);
    user::ServeMessages();
    user::SavePicture(panel, "tree_view");
}

TEST_F(Trees, RenameTheirItems) {
    SetFocus(tree);
    for (const int end : {VK_ESCAPE, VK_RETURN}) {
        ASSERT_TRUE(TreeView_EditLabel(tree, notes));
        user::Type("Ideas");
        user::Key(end);
        Serve();
        EXPECT_EQ(NameOf(notes), end == VK_RETURN ? "Ideas" : "Notes");
    }
    EXPECT_THAT(told, ElementsAre("not named", "named Ideas"));
    EXPECT_EQ(GetFocus(), tree);

    TreeView_EditLabel(tree, notes);
    user::Type("More ");
    ShowBox();
    user::Key(VK_RETURN);
    user::Type("ideas");
    user::Key(VK_RETURN);
    Serve();
    EXPECT_EQ(NameOf(notes), "More ideas") << "whoever is interrupted by a box goes on behind it";

    // A second click on the name begins it, too, unless the user goes on meanwhile.
    TreeView_SelectItem(tree, notes);
    for (const HWND next : {panel, tree}) {
        SetFocus(tree);
        Click(notes, 48);
        SetFocus(next);
        user::PassTime(GetDoubleClickTime() + 10);
        EXPECT_EQ(TreeView_GetEditControl(tree) != nullptr, next == tree);
    }
}

/// What folders hold is made when they are opened, in place of an item that only lets them have a button.
TEST_F(Trees, MayBeFilledInsideTheirNotices) {
    const HTREEITEM folder = Insert(nullptr, "Folder");
    Insert(folder, "");
    onNotify = [&](NMHDR& header) -> LRESULT {
        if (header.code != TVN_ITEMEXPANDED) return 0;
        TreeView_DeleteItem(tree, TreeView_GetChild(tree, folder));
        for (int i = 0; i < 30; ++i) Insert(folder, ("Song " + std::to_string(i)).c_str());
        return 0;
    };
    Click(folder, 8);
    EXPECT_EQ(TreeView_GetFirstVisible(tree), folder) << "as much as possible of what is inside comes into view";
    EXPECT_EQ(TreeView_GetCount(tree), 7 + 1 + 30);
    onNotify = nullptr;
    const HTREEITEM first = TreeView_GetChild(tree, folder);
    TreeView_SelectItem(tree, first);
    TreeView_DeleteItem(tree, first);
    EXPECT_EQ(NameOf(TreeView_GetSelection(tree)), "Song 1");
    EXPECT_FALSE(TreeView_SelectItem(tree, first)) << "the handle of a deleted item names nothing";
    TreeView_DeleteAllItems(tree);
    EXPECT_EQ(TreeView_GetCount(tree), 0);
    EXPECT_EQ(TreeView_GetSelection(tree), nullptr);
}

/// Handlers change the tree in every notice, while keys and clicks come at random.
TEST_F(Trees, SurviveEverything) {
    std::mt19937 random(7);
    const auto upTo = [&](int most) { return static_cast<int>(random() % static_cast<unsigned>(most + 1)); };
    std::vector<HTREEITEM> known{nullptr, TVI_ROOT, audio, effects, notes};
    int depth = 0;
    const auto change = [&] {
        const HTREEITEM item = known[static_cast<std::size_t>(upTo(static_cast<int>(known.size()) - 1))];
        switch (upTo(9)) {
            case 0:
            case 1:
            case 2:
            case 3:
                known.push_back(Insert(item, "New", upTo(1) ? TVI_FIRST : TVI_LAST));
                break;
            case 4:
                if (item && item != TVI_ROOT) TreeView_DeleteItem(tree, item);
                break;
            case 5:
                TreeView_Expand(tree, item, static_cast<UINT>(1 + upTo(2)));
                break;
            case 6:
                TreeView_Select(tree, item == TVI_ROOT ? nullptr : item, upTo(1) ? TVGN_CARET : TVGN_DROPHILITE);
                break;
            case 7:
                TreeView_SelectSetFirstVisible(tree, item);
                break;
            case 8:
                TreeView_EditLabel(tree, item);
                break;
            default:
                if (!upTo(100)) TreeView_DeleteAllItems(tree);
        }
    };
    onNotify = [&](NMHDR&) -> LRESULT {
        if (depth > 3) return 0;
        ++depth;
        change();
        --depth;
        return upTo(3) == 0;
    };
    constexpr int Keys[] = {VK_UP,   VK_DOWN,     VK_LEFT,   VK_RIGHT,  VK_HOME, VK_END, VK_PRIOR,
                            VK_NEXT, VK_MULTIPLY, VK_RETURN, VK_ESCAPE, VK_F2,   VK_BACK};
    SetFocus(tree);
    for (int act = 0; act < 3000; ++act) {
        const int x = upTo(199), y = upTo(179);
        switch (upTo(5)) {
            case 0:
                user::Click(tree, x, y);
                break;
            case 1:
                user::DoubleClick(tree, x, y);
                break;
            case 2:
                user::Drag(tree, {x, y}, {upTo(250), upTo(250)});
                break;
            case 3:
                user::RightClick(tree, x, y);
                user::Key(VK_ESCAPE);  // an edit shows a menu
                break;
            case 4:
                user::Key(Keys[upTo(std::size(Keys) - 1)]);
                break;
            default:
                change();
        }
        if (act % 10 == 0) user::PassTime(static_cast<unsigned>(upTo(600)));
    }
    user::ServeMessages();
    const HTREEITEM selected = TreeView_GetSelection(tree);
    EXPECT_TRUE(!selected || NameOf(selected) != "nothing");
    onNotify = [&](NMHDR& header) -> LRESULT {
        if (header.code == TVN_SELCHANGED) DestroyWindow(tree);
        return 0;
    };
    TreeView_SelectItem(tree, nullptr);
    TreeView_SelectItem(tree, Insert(nullptr, "Last"));
    EXPECT_FALSE(IsWindow(tree));
}
