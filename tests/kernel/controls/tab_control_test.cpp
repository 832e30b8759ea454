#include "kernel/controls/tab_control.h"

#include <gmock/gmock.h>

#include <cstdio>
#include <string>
#include <vector>

#include "kernel/controls/tab_control_record.h"
#include "platform/controls/tooltip.h"
#include "platform/window/dialog.h"
#include "platform/window/headless.h"

namespace {

class Tabs : public testing::Test {
protected:
    struct Record : tQVTABS {
        tQVTABITEM more[11];
    };
    static Record Named(std::vector<std::string> names, DWORD flags = 0) {
        Record record{};
        record.size = static_cast<DWORD>(sizeof(tQVTABS) + (names.size() - 1) * sizeof(tQVTABITEM));
        record.count = static_cast<DWORD>(names.size());
        record.flags = flags;
        for (std::size_t i = 0; i < names.size(); ++i) {
            tQVTABITEM& item = i ? record.more[i - 1] : record.items[0];
            std::snprintf(item.text, sizeof item.text, "%s", names[i].c_str());
            item.data = static_cast<int>(i) + 10;
        }
        return record;
    }

    void SetUp() override {
        current_ = this;
        user::StartHeadless();
        const WNDCLASS description{.lpfnWndProc = Procedure, .lpszClassName = "TabsParent"};
        RegisterClass(&description);
        parent_ = CreateWindow("TabsParent", "", WS_POPUP | WS_VISIBLE, 100, 100, 500, 100, nullptr, nullptr, nullptr,
                               nullptr);
    }
    void TearDown() override {
        DestroyWindow(parent_);
        UnregisterClass("TabsParent", nullptr);
    }
    HWND Make(Record record, int width = 400) {
        told.clear();
        return CreateWindow(QVTABCONTROL_CLASS, "", WS_CHILD | WS_VISIBLE | QVTCS_CLICKFOCUS, 0, 0, width, 22, parent_,
                            ChildId(7), nullptr, &record);
    }
    static int Current(HWND tabs) { return static_cast<int>(SendMessage(tabs, QVTCM_GETCURRENT, 0, 0)); }
    static void Select(HWND tabs, int index) { SendMessage(tabs, QVTCM_SETCURRENT, static_cast<WPARAM>(index), 0); }
    static std::string Order(HWND tabs) {
        std::string order;
        char text[32];
        for (WPARAM i = 0; SendMessage(tabs, QVTCM_GETTEXT, i, text) >= 0; ++i) order += text;
        return order;
    }
    /// The middle of a tab, as the hit test sees it.
    static int XOf(HWND tabs, int index) {
        int from = -1, to = -1;
        for (int x = 0; x < 500; ++x) {
            POINT point{x, 8};
            ClientToScreen(tabs, &point);
            if (SendMessage(tabs, QVTCM_HITTEST, 0, MAKELPARAM(point.x, point.y)) != index) continue;
            if (from < 0) from = x;
            to = x;
        }
        return (from + to) / 2;
    }

    std::vector<std::string> told;

private:
    static LRESULT Procedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
        if (message == WM_COMMAND) current_->told.push_back(std::to_string(static_cast<short>(HIWORD(wParam))));
        const auto* const notice = reinterpret_cast<const QVTABNOTIFY*>(lParam);
        if (message == WM_NOTIFY && notice->hdr.code != static_cast<UINT>(QVTCN_BACKGROUND))
            current_->told.push_back(std::to_string(notice->hdr.code) + ": " + std::to_string(notice->index) + " " +
                                     std::to_string(notice->value));
        return DefWindowProc(window, message, wParam, lParam);
    }

    inline static Tabs* current_ = nullptr;
    HWND parent_ = nullptr;
};

}  // namespace

TEST_F(Tabs, FollowTheKeys) {
    const struct {
        int from, key, to;
    } rows[] = {{2, VK_RIGHT, 0}, {-1, VK_LEFT, 2}, {-1, VK_NEXT, 0}, {1, VK_HOME, 0},
                {0, VK_END, 2},   {0, '3', 2},      {1, '4', 1},      {1, VK_F4, 1}};
    const HWND tabs = Make(Named({"A", "B", "C"}));
    SetFocus(tabs);
    for (const auto& row : rows) {
        Select(tabs, row.from);
        told.clear();
        user::Key(row.key);
        user::ServeMessages();
        EXPECT_EQ(Current(tabs), row.to) << row.key;
        EXPECT_THAT(told, testing::ElementsAre(std::to_string(row.to + 10))) << "for every key";
    }
}

TEST_F(Tabs, ChangePlacesInADrag) {
    for (const bool isCancelled : {false, true}) {
        const HWND tabs = Make(Named({"A", "B", "C", "D"}, QVTABS_REORDER));
        user::MoveTo(tabs, XOf(tabs, 1), 8);
        user::Press();
        for (int x = 60; x < 300; x += 20) user::MoveTo(tabs, x, 8);
        user::ServeMessages();
        EXPECT_EQ(Order(tabs), "ACDB");
        if (isCancelled) user::Key(VK_ESCAPE);
        user::Release();
        user::ServeMessages();
        EXPECT_EQ(Order(tabs), isCancelled ? "ABCD" : "ACDB");
        EXPECT_EQ(Current(tabs), isCancelled ? 1 : 3);
        if (isCancelled)
            EXPECT_THAT(told, testing::ElementsAre("11"));
        else
            EXPECT_THAT(told, testing::ElementsAre("11", "4097: 1 3"));
        DestroyWindow(tabs);
    }
}

TEST_F(Tabs, ScrollWhenTheyDoNotFit) {
    const std::string wide(31, 'W');
    for (const auto& names : {std::vector<std::string>{"Alpha", "Beta", "Gamma", "Delta", "Epsilon"},
                              std::vector<std::string>{wide, wide, wide}}) {
        const HWND tabs = Make(Named(names), 150);
        const int last = static_cast<int>(names.size()) - 1;
        Select(tabs, last);
        EXPECT_GT(XOf(tabs, last), 0) << "what is chosen shows";
        Select(tabs, -1);
        for (int i = 0; i < 2 * last; ++i) user::Click(tabs, 150 - 24, 10);
        user::ServeMessages();
        EXPECT_GT(XOf(tabs, 0), 0);
        for (int i = 0; i < 2 * last; ++i) user::Click(tabs, 150 - 6, 10);
        SendMessage(tabs, QVTCM_SETTEXT, 0, "Other");
        user::ServeMessages();
        EXPECT_GT(XOf(tabs, last), 0);
        DestroyWindow(tabs);
    }
}

TEST_F(Tabs, AreAllThereOnceTheyFit) {
    const HWND tabs = Make(Named({"Alpha", "Beta", "Gamma"}), 100);
    const int first = XOf(tabs, 0);
    for (int width = 100; width < 300; width += 3) {
        MoveWindow(tabs, 0, 0, 100, 22, TRUE);
        Select(tabs, 2);
        MoveWindow(tabs, 0, 0, width, 22, TRUE);
        user::Click(tabs, width - 24, 10);  // where the button to the left may be
        user::Click(tabs, width - 24, 10);
        user::ServeMessages();
        EXPECT_EQ(XOf(tabs, 0), first) << width;
    }
}

TEST_F(Tabs, SayWhereTheOthersAre) {
    const auto isTipShown = [] {
        const HWND tip = FindWindow(TOOLTIPS_CLASS, nullptr);
        return tip && IsWindowVisible(tip);
    };
    const HWND tabs = Make(Named({"Alpha", "Beta", "Gamma", "Delta", "Epsilon"}, QVTABS_TIPS), 150);
    user::MoveTo(tabs, 144, 10);
    user::PassTime(700);
    EXPECT_TRUE(isTipShown());
    Select(tabs, 4);
    user::MoveTo(tabs, 143, 10);
    user::PassTime(700);
    EXPECT_FALSE(isTipShown()) << "there are no more";
    DestroyWindow(tabs);
    EXPECT_FALSE(FindWindow(TOOLTIPS_CLASS, nullptr));
}

TEST_F(Tabs, KeepToWhatTheyHave) {
    const HWND tabs = Make(Named({"A", "B", "C"}));
    Select(tabs, 2);
    Record two = Named({"A", "B"});
    EXPECT_EQ(SendMessage(tabs, QVTCM_SETTABS, 0, &two), 2);
    EXPECT_EQ(Current(tabs), -1);
    const std::string longText = std::string(30, 'x') + "äöü";
    EXPECT_EQ(SendMessage(tabs, QVTCM_SETTEXT, 0, longText.c_str()), 30) << "whole characters";
    for (const WPARAM bad : {WPARAM{2}, WPARAM(-1)}) {
        EXPECT_EQ(SendMessage(tabs, QVTCM_GETDATA, bad, 0), -1);
        EXPECT_EQ(SendMessage(tabs, QVTCM_SETTEXT, bad, ""), -1);
        SendMessage(tabs, QVTCM_SHOWGAP, bad, 0);
    }
    two.size = 51;
    EXPECT_EQ(SendMessage(tabs, QVTCM_GETTABS, 0, &two), -1);
    EXPECT_EQ(SendMessage(tabs, QVTCM_GETTABS, 0, 0), 2);
}
