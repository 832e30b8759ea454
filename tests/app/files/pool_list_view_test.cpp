#include "app/files/pool_list_view.h"

#include "platform/controls/list_view.h"
#include "tests/platform/window/window_test.h"

using testing::ElementsAre;

namespace {

struct PoolList : WindowTest {
    void SetUp() override {
        WindowTest::SetUp();
        top = CreateTop(400, 200);
        list = PoolList_Create(top, 1);
        MoveWindow(list, 0, 0, 400, 200, TRUE);
        ShowWindow(list, SW_SHOW);
        answer = [this](HWND, UINT message, WPARAM, LPARAM lParam) -> std::optional<LRESULT> {
            if (message != WM_NOTIFY) return std::nullopt;
            return PoolList_OnNotify(reinterpret_cast<const NMHDR*>(lParam), events);
        };
    }
    void TearDown() override {
        WindowTest::TearDown();
        MediaPool_Items().clear();
    }

    void Add(const std::string& name, int icon = 0) {
        static DWORD cookie = 0;
        auto details = std::make_shared<ItemDetails>();
        details->texts[COLUMN_NAME] = name;
        details->icon = icon;
        auto item = std::make_unique<ConversionItem>();
        item->cookie = ++cookie;
        item->details = details;
        MediaPool_Items().push_back(std::move(item));
    }
    std::vector<std::string> Names() const {
        std::vector<std::string> names;
        for (int i = 0; i < ListView_GetItemCount(list); ++i) {
            char text[MAX_PATH];
            ListView_GetItemText(list, i, 0, text, sizeof text);
            names.push_back(text);
        }
        return names;
    }

    HWND top = nullptr;
    HWND list = nullptr;
    std::vector<UINT> commands;
    int menus = 0;
    const PoolViewEvents events{.onCurrentFile = [] {},
                                .run = [this](UINT command) { commands.push_back(command); },
                                .showMenu = [this](POINT) { ++menus; },
                                .beginDrag = [](bool) { return false; }};
};

TEST_F(PoolList, FollowsTheFilesInOrderOfTheirNames) {
    for (const char* name : {"waves.wma", "Harbour.mpg", "interview.mov"}) Add(name);
    PoolList_Fill(list);
    EXPECT_THAT(Names(), ElementsAre("Harbour.mpg", "interview.mov", "waves.wma"));
    PoolList_Select(list, {MediaPool_Items()[2].get()}, MediaPool_Items()[2].get());
    EXPECT_EQ(PoolList_Focused(list), MediaPool_Items()[2].get());

    Add("january.avi");
    MediaPool_Items().erase(MediaPool_Items().begin() + 2);
    EXPECT_EQ(PoolList_Focused(list), nullptr) << "its row is still there";
    PoolList_Fill(list);
    EXPECT_THAT(Names(), ElementsAre("Harbour.mpg", "january.avi", "waves.wma"));
    EXPECT_THAT(PoolList_Selection(list), ElementsAre());
    EXPECT_EQ(PoolList_Focused(list), MediaPool_Items()[0].get()) << "the row behind the one that left";
}

TEST_F(PoolList, TurnsKeysIntoCommands) {
    for (const char* name : {"a.wav", "b.wav", "c.wav"}) Add(name);
    PoolList_Fill(list);
    SetFocus(list);
    user::Key('A', {VK_CONTROL});
    user::ServeMessages();
    EXPECT_EQ(PoolList_Selection(list).size(), 3u);
    commands.clear();
    for (int repeats = 0; repeats < 3; ++repeats) user::KeyDown(VK_DELETE);
    user::KeyUp(VK_DELETE);
    user::Key(VK_APPS);
    user::RightClick(list, 10, 10);
    user::ServeMessages();
    EXPECT_THAT(commands, ElementsAre(40180));
    EXPECT_EQ(menus, 2);
}

}  // namespace
