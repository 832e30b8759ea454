#include "platform/controls/toolbar.h"

#include "platform/base/text.h"
#include "platform/controls/rebar.h"
#include "platform/controls/tooltip.h"
#include "tests/platform/controls/controls_test.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

constexpr int Add = 10, Save = 11, Follow = 12, Views = 13;

class Toolbars : public ControlsTest {
protected:
    void SetUp() override {
        ControlsTest::SetUp();
        answer = [this](HWND window, UINT message, WPARAM wParam, LPARAM lParam) -> std::optional<LRESULT> {
            if (window != panel) return std::nullopt;
            if (message == WM_COMMAND) {
                EXPECT_EQ(HIWORD(wParam), 0);
                commands.push_back(LOWORD(wParam));
            }
            if (message == WM_HELP) helped = reinterpret_cast<const HELPINFO*>(lParam)->iCtrlId;
            if (message != WM_NOTIFY) return std::nullopt;
            auto& header = *reinterpret_cast<NMHDR*>(lParam);
            if (header.code == TTN_NEEDTEXT) tips.push_back(reinterpret_cast<NMTTDISPINFO&>(header).szText);
            if (header.code == TBN_DROPDOWN) dropped.push_back(reinterpret_cast<NMTOOLBAR&>(header).iItem);
            if (header.code == RBN_HEIGHTCHANGE) ++heights;
            return 0;
        };
    }

    /// With "Add Media" shown beside its picture.
    HWND MakeBar(HWND parent) {
        const HWND made = CreateWindow(
            TOOLBARCLASSNAME, nullptr,
            WS_CHILD | WS_VISIBLE | TBSTYLE_LIST | TBSTYLE_FLAT | TBSTYLE_TOOLTIPS | CCS_NORESIZE | CCS_NODIVIDER, 0, 0,
            0, 0, parent, ChildId(1703), nullptr, nullptr);
        const TBADDBITMAP pictures{HINST_COMMCTRL, IDB_STD_SMALL_COLOR};
        SendMessage(made, TB_ADDBITMAP, 0, &pictures);
        SendMessage(made, TB_SETEXTENDEDSTYLE, 0, TBSTYLE_EX_MIXEDBUTTONS | TBSTYLE_EX_DRAWDDARROWS);
        SendMessage(made, TB_ADDSTRING, 0, "Add Media\0Save Script (Ctrl+S)\0");
        const TBBUTTON buttons[]{{STD_DELETE, Add, TBSTATE_ENABLED, BTNS_SHOWTEXT, 0, 0},
                                 {0, 0, 0, BTNS_SEP, 0, -1},
                                 {STD_FILESAVE, Save, TBSTATE_ENABLED, 0, 0, 1},
                                 {STD_DELETE, Follow, TBSTATE_ENABLED, BTNS_CHECK, 0, 77},
                                 {STD_FILESAVE, Views, TBSTATE_ENABLED, BTNS_DROPDOWN, 0, -1}};
        SendMessage(made, TB_ADDBUTTONS, std::size(buttons), buttons);
        SetWindowPos(made, nullptr, 10, 10, 300, 28, SWP_NOZORDER);
        return made;
    }
    RECT PlaceOf(int command) const {
        RECT place{};
        EXPECT_TRUE(SendMessage(bar, TB_GETRECT, static_cast<WPARAM>(command), &place));
        return place;
    }
    void Click(int command, int fromRight = 20) {
        user::Click(bar, PlaceOf(command).right - fromRight, 12);
        user::ServeMessages();
    }

    HWND bar = nullptr;
    std::vector<int> commands, dropped;
    std::vector<std::string> tips;
    int heights = 0;
    int helped = 0;  ///< the last thing that F1 asked about
};

}  // namespace

TEST_F(Toolbars, SendTheirCommands) {
    bar = MakeBar(panel);
    Click(Add);
    Click(Follow);
    Click(Views);
    EXPECT_THAT(commands, ElementsAre(Add, Follow, Views));
    EXPECT_TRUE(SendMessage(bar, TB_ISBUTTONCHECKED, Follow, 0));
    EXPECT_THAT(dropped, IsEmpty());
    Click(Views, 4);
    EXPECT_THAT(dropped, ElementsAre(Views));

    commands.clear();
    for (const BYTE grey : {BYTE{0}, TBSTATE_INDETERMINATE}) {
        SendMessage(bar, TB_SETSTATE, Save, grey);
        Click(Save);
    }
    const RECT place = PlaceOf(Add);
    user::Drag(bar, {5, 5}, {place.right + 40, 60});
    user::ServeMessages();
    EXPECT_THAT(commands, IsEmpty()) << "who slides off the button has changed their mind";

    SetFocus(bar);
    user::Key(VK_RIGHT);
    user::Key(VK_RETURN);
    Serve();
    EXPECT_THAT(commands, ElementsAre(Follow)) << "the grey button is passed over";
    user::Key(VK_F1);
    Serve();
    EXPECT_EQ(helped, Follow);
    SetFocus(panel);
    SetFocus(bar);
    user::Key(VK_RETURN);
    Serve();
    EXPECT_THAT(commands, ElementsAre(Follow, Follow)) << "the keyboard comes back to the button that it left";
}

TEST_F(Toolbars, NameTheirButtons) {
    bar = MakeBar(panel);
    EXPECT_GT(PlaceOf(Add).right, 80);
    EXPECT_EQ(PlaceOf(Save).right - PlaceOf(Save).left, 28);
    for (const int command : {Add, Save, Follow}) {
        user::MoveTo(bar, PlaceOf(command).left + 5, 10);
        user::PassTime(1000);
    }
    EXPECT_THAT(tips, ElementsAre("", "Save Script (Ctrl+S)", ""));

    user::MoveTo(bar, PlaceOf(Save).left + 5, 10);
    user::PassTime(1000);
    const auto tip = reinterpret_cast<HWND>(SendMessage(bar, TB_GETTOOLTIPS, 0, 0));
    EXPECT_TRUE(IsWindowVisible(tip));
    user::MoveTo(panel, 200, 150);
    Serve();
    EXPECT_FALSE(IsWindowVisible(tip));
    DestroyWindow(bar);
    EXPECT_FALSE(IsWindow(tip));

    const HWND first = CreateWindow("Static", "", WS_POPUP, 0, 0, 100, 100, nullptr, nullptr, nullptr, nullptr);
    bar = MakeBar(first);
    SetParent(bar, panel);
    DestroyWindow(first);
    user::MoveTo(bar, PlaceOf(Save).left + 5, 10);
    user::PassTime(1000);
    EXPECT_TRUE(IsWindowVisible(reinterpret_cast<HWND>(SendMessage(bar, TB_GETTOOLTIPS, 0, 0))));
}

TEST_F(Toolbars, LieInARebar) {
    const HWND rebar =
        Make(REBARCLASSNAME, "", WS_CLIPCHILDREN | WS_BORDER | RBS_VARHEIGHT | RBS_BANDBORDERS, {0, 0, 400, 100});
    bar = MakeBar(rebar);
    const REBARBANDINFO band{.fMask = RBBIM_STYLE | RBBIM_CHILD | RBBIM_CHILDSIZE | RBBIM_SIZE | RBBIM_ID,
                             .fStyle = RBBS_CHILDEDGE | RBBS_GRIPPERALWAYS,
                             .hwndChild = bar,
                             .cxMinChild = 270,
                             .cyMinChild = 28,
                             .cx = 270,
                             .wID = 1703};
    SendMessage(rebar, RB_INSERTBAND, static_cast<WPARAM>(-1), &band);
    const auto height = [&] { return static_cast<int>(SendMessage(rebar, RB_GETBARHEIGHT, 0, 0)); };
    const auto fit = [&] { SetWindowPos(rebar, nullptr, 0, 0, 400, height() + 2, SWP_NOZORDER); };
    EXPECT_EQ(height(), 34);
    fit();
    user::MoveTo(bar, 30, 10);
    user::ServeMessages();
    user::SavePicture(panel, "toolbar");

    heights = 0;
    fit();
    SendMessage(rebar, RB_SHOWBAND, 1, TRUE);
    EXPECT_EQ(heights, 0) << "there is no such band";
    SendMessage(rebar, RB_SHOWBAND, 0, FALSE);
    EXPECT_EQ(heights, 1);
    EXPECT_EQ(height(), 0);
    EXPECT_FALSE(IsWindowVisible(bar));
    SendMessage(rebar, RB_SHOWBAND, 0, TRUE);
    EXPECT_EQ(heights, 2);
    Click(Save);
    EXPECT_THAT(commands, ElementsAre(Save)) << "it goes on to the parent of the rebar";
}
