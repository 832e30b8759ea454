#include <gtest/gtest.h>

#include <random>

#include "app/background.h"
#include "app/command_ids.h"
#include "app/conversion/batch.h"
#include "app/shell/command_line.h"
#include "app/shell/frame/frame.h"
#include "app/shell/frame/status_bar.h"
#include "app/shell/main_loop.h"
#include "app/shell/panes/dock_bar.h"
#include "app/shell/splash.h"
#include "app/shell/start.h"
#include "kernel/runtime/results.h"
#include "kernel/ui/msgbox.h"
#include "platform/base/clock.h"
#include "platform/base/module.h"
#include "platform/base/slow_work.h"
#include "platform/base/thread.h"
#include "platform/window/dialog.h"
#include "platform/window/headless.h"
#include "tests/support/await.h"
#include "tests/support/full_disk.h"
#include "tests/support/gray_film.h"
#include "tests/support/test_folder.h"

// The whole program on a desktop without a screen, with somebody who does whatever comes to mind.

namespace {

constexpr int Acts = 300;

int CountBelow(HWND window) {
    int count = 0;
    for (HWND child = GetTopWindow(window); child; child = GetWindow(child, GW_HWNDNEXT))
        count += 1 + CountBelow(child);
    return count;
}

/// Toolbars may make their tips only now.
void PassOver(HWND window) {
    SendMessage(window, WM_MOUSEMOVE, 0, 0);
    for (HWND child = GetTopWindow(window); child; child = GetWindow(child, GW_HWNDNEXT)) PassOver(child);
}

/// The program's own loop, until all acts are through. Questions get the answer that changes least.
void Serve() {
    for (int i = 0; i < 3; ++i)
        user::Then([] {
            if (program.frame && !IsWindowEnabled(program.frame)) PostMessage(user::FrontWindow(), WM_CLOSE, 0, 0);
        });
    user::Then([] { PostQuitMessage(0); });
    App_MessageLoop();
}

/// Work that only the user ends.
struct Endless : BgOp {
    HRESULT Run(int phase) override {
        while (phase == 0 && !IsCancelled()) Sleep(1);
        return QV_E_CANCELLED;
    }
};

void ArrangeAsAtFirst(FrameState* frame) {
    MoveWindow(program.frame, 0, 0, 1100, 800, TRUE);
    for (const UINT id : {PANE_FILES, PANE_SCRIPT}) {
        Frame_OnCommand(frame, COMMAND_FIRSTPANE + id, nullptr, 0);
        Pane_ChangeMode(*Frame_FindPaneById(frame, id), PANE_FLOATING);
        Pane_Dock(*Frame_FindPaneById(frame, id), {.isTab = true});
    }
    Serve();
}

}  // namespace

TEST(WholeProgram, RandomActsLeaveNothingBehind) {
    const TestFolder folder;
    MakeGrayFilm(folder.Native("film.mpg"), "25", 1, "-c:v mpeg2video -c:a mp2 -f vob");
    user::StartHeadless();
    ASSERT_NE(App_Init(GetModuleHandle(nullptr), SW_SHOWNORMAL), nullptr);
    Splash_Close();
    FrameState* const frame = program.frameState;
    EXPECT_EQ(App_RunCommandString('"' + folder.Path("film.mpg") + "\" -nologo", false), S_OK) << "it opens something";
    Serve();
    ArrangeAsAtFirst(frame);
    for (const UINT id : {PANE_FILES, PANE_SCRIPT}) {
        Frame_OnCommand(frame, COMMAND_FIRSTPANE + id, nullptr, 0);
        BgOp_Enqueue(new Endless);
        user::Key(VK_ESCAPE);
        Serve();
        EXPECT_TRUE(Await([] { return Serve(), !BgOp_IsBusy(); })) << id;
    }
    const int windows = CountBelow(GetDesktopWindow());

    std::mt19937 random(11);
    const auto below = [&](int limit) { return static_cast<int>(random() % static_cast<unsigned>(limit)); };
    for (int act = 0; act < Acts; ++act) {
        SCOPED_TRACE(act);
        const UINT id = below(2) ? PANE_SCRIPT : PANE_FILES;
        Pane* const pane = Frame_FindPaneById(frame, id);
        switch (below(12)) {
            case 0:
                if (pane) user::CloseWindow(pane->window);
                break;
            case 1:
                if (pane) Pane_ChangeMode(*pane, below(2) ? PANE_DOCKED : PANE_FLOATING);
                break;
            case 2:
                MoveWindow(program.frame, below(300), below(300), below(1200), below(900), TRUE);
                break;
            case 3:
                user::Key(below(2) ? VK_SPACE : VK_RETURN, {VK_CONTROL});
                break;
            case 4:
                user::Key('N', {VK_CONTROL});
                break;
            case 5:
                Frame_OnCommand(frame, COMMAND_STOP, nullptr, 0);
                break;
            case 6:
                user::Key(VK_TAB);
                user::Type("ab");
                break;
            case 7:
            case 8:
                user::Key(id == PANE_SCRIPT ? '1' : '2', {VK_MENU});
                break;
            default: {
                RECT place{};
                if (pane) GetWindowRect(pane->window, &place);
                const bool isGrip = pane && below(2);
                user::MoveTo(isGrip ? POINT{place.left + 5, place.top + 8} : POINT{below(1100), below(800)});
                user::Press();
                for (int i = below(5); i >= 0; --i) user::MoveTo({below(1280), below(1024)});
                user::Release();
            }
        }
        Serve();
        ASSERT_FALSE(GetCapture());
    }
    Frame_OnCommand(frame, COMMAND_STOP, nullptr, 0);
    while (Batch_IsRunning()) Serve();
    ArrangeAsAtFirst(frame);
    EXPECT_EQ(frame->panes.size(), 3u);
    PassOver(program.frame);
    EXPECT_EQ(CountBelow(GetDesktopWindow()), windows);
    Frame_Close(frame);
    App_MessageLoop();
    App_Shutdown(0);
    user::StartHeadless();
}

TEST(WholeProgram, SettingsThatCannotBeSavedAreNotLostWithoutAWord) {
    user::StartHeadless();
    ASSERT_NE(App_Init(GetModuleHandle(nullptr), SW_SHOWNORMAL), nullptr);
    Frame_Close(program.frameState);
    App_MessageLoop();
    static std::string said;
    QvMsgBoxSetHook([](void*, HWND, LPCSTR text, LPCSTR, UINT) { return said = text, LONG{IDOK}; }, nullptr);
    {
        const FullDisk disk(0);
        App_Shutdown(0);
    }
    QvMsgBoxSetHook(nullptr, nullptr);
    EXPECT_TRUE(said.starts_with("Your settings can't be saved")) << said;
    user::StartHeadless();
}

TEST(WholeProgram, WithoutAWindowACaptionAndAStatusBarShowUntilTheWorkIsDone) {
    user::StartHeadless();
    char name[] = "tarvex", withoutWindow[] = "/NOWINDOW";
    char* arguments[] = {name, withoutWindow};
    SetCommandLineArguments(2, arguments);
    ASSERT_NE(App_Init(GetModuleHandle(nullptr), SW_SHOWNORMAL), nullptr);
    RECT client{};
    GetClientRect(program.frame, &client);
    EXPECT_TRUE(IsWindowVisible(program.frame));
    EXPECT_EQ(client.bottom, StatusBar_DefaultHeight());
    StartSlowWork([] { Sleep(100); });  // a disk that answers soon
    App_Shutdown(App_MessageLoop());
    SetCommandLineArguments(1, arguments);
    user::StartHeadless();
}
