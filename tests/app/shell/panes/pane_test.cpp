#include <dlfcn.h>
#include <gmock/gmock.h>
#include <sys/statvfs.h>

#include <cstring>
#include <fstream>
#include <mutex>

#include "app/background.h"
#include "app/command_ids.h"
#include "app/conversion/list/pool_items.h"
#include "app/conversion/script/script_document.h"
#include "app/shell/commands/command_table.h"
#include "app/shell/commands/keyboard_map.h"
#include "app/shell/crash_report.h"
#include "app/shell/frame/frame.h"
#include "app/shell/frame/status_bar.h"
#include "app/shell/main_loop.h"
#include "app/shell/panes/dock_bar.h"
#include "app/shell/splash.h"
#include "app/shell/toolbars/toolbars.h"
#include "kernel/ui/msgbox.h"
#include "platform/base/clock.h"
#include "platform/base/file.h"
#include "platform/base/slow_work.h"
#include "platform/base/sync.h"
#include "platform/base/thread.h"
#include "platform/controls/toolbar.h"
#include "platform/controls/tooltip.h"
#include "platform/window/dialog.h"
#include "platform/window/headless.h"
#include "tests/app/shell/open_program.h"
#include "tests/support/await.h"
#include "tests/support/test_folder.h"

namespace {

constexpr UINT NotesCommand = 5000;
constexpr UINT NotesPane = 3;
constexpr UINT WithoutAction = 5100;
constexpr UINT OpenAnother = 900;
constexpr UINT OpenWindow = 901;

[[gnu::no_sanitize("address", "undefined")]] HRESULT Crash() {
    *reinterpret_cast<volatile int*>(0x1230) = 1;
    return S_OK;
}

std::string ContentsOf(const std::string& path) {
    std::ifstream file(path);
    return {std::istreambuf_iterator<char>(file), {}};
}

/// A pane of the test's own: a text field and a button.
struct Notes : Pane {
    explicit Notes(UINT number = NotesPane) : Pane(Kind, number) {}
    ~Notes() override { ++ended; }

    static LRESULT OnMessage(Pane& pane, UINT message, WPARAM wParam, LPARAM lParam) {
        auto& notes = static_cast<Notes&>(pane);
        switch (message) {
            case WM_CREATE:
                notes.field = CreateWindowEx(0, "Edit", "", WS_CHILD | WS_VISIBLE | WS_TABSTOP, 10, 10, 100, 20,
                                             pane.window, nullptr, nullptr, nullptr);
                notes.button = CreateWindowEx(0, "Button", "OK", WS_CHILD | WS_VISIBLE | WS_TABSTOP, 10, 40, 60, 20,
                                              pane.window, reinterpret_cast<HMENU>(IDOK), nullptr, nullptr);
                return notes.refuses ? -1 : 0;
            case WM_SIZE:
                notes.width = LOWORD(lParam);
                return 0;
            case WM_SETFOCUS:
                SetFocus(notes.field);
                return 0;
            case WM_COMMAND:
                if (LOWORD(wParam) == OpenAnother)
                    notes.answer = Pane_RunModal(pane.frame, pane.window, std::make_unique<Notes>(301), "More", Place);
                else if (LOWORD(wParam) == OpenWindow)
                    notes.RunWindow();
                else if (LOWORD(wParam) == IDOK || LOWORD(wParam) == IDCANCEL)
                    EndDialog(pane.window, LOWORD(wParam) + 40);
                return 0;
            case PANE_CHANGED:
                notes.changes |= static_cast<DWORD>(wParam);
                if (wParam & CHANGE_COMMANDS) notes.showsRemove = Command_IsPossible(COMMAND_REMOVE);
                return 0;
            case PANE_CANREMOVE:
                return notes.canRemove;
            case PANE_PROPERTIES:
                ++notes.asked;
                return 0;
            case WM_GETMINMAXINFO:
                if (notes.isToolbar && notes.mode == PANE_DOCKED)
                    reinterpret_cast<MINMAXINFO*>(lParam)->ptMaxTrackSize.y = ToolbarHeight;
                return 0;
            case WM_NOTIFY:
                if (const auto tip = reinterpret_cast<NMTTDISPINFO*>(lParam); tip->hdr.code == TTN_NEEDTEXT)
                    std::strcpy(tip->szText, "A note");
                return 0;
            default:
                return Pane_Default(pane, message, wParam, lParam);
        }
    }
    void RunWindow() {
        extra = CreateWindowEx(0, "Edit", "", WS_POPUP, 0, 0, 50, 50, window, nullptr, nullptr, nullptr);
        answer = App_RunModal({.window = extra});
    }
    static LRESULT OnDrop(Pane& pane, OpenList* files, POINT, int mode) {
        if (mode == DROP_HOVER) return IDC_ARROW;
        if (mode == DROP_LEFTBUTTON) static_cast<Notes&>(pane).dropped += files->size();
        return TRUE;
    }
    static constexpr PaneDescriptor Kind{.message = OnMessage, .drop = OnDrop};

    static constexpr RECT Place{100, 100, 400, 300};
    static constexpr int ToolbarHeight = 70;
    HWND field = nullptr, button = nullptr, extra = nullptr;
    INT_PTR answer = 0;
    int width = 0;  ///< that it has heard of
    DWORD changes = 0;
    int asked = 0;  ///< for properties
    std::size_t dropped = 0;
    bool canRemove = false, refuses = false;
    bool showsRemove = false;  ///< as a toolbar does
    static inline int ended = 0;
};

struct Panes : testing::Test {
    void SetUp() override {
        OpenProgram();
        rows = CommandTable().size();
        CommandTable().push_back({.id = NotesCommand,
                                  .last = NotesCommand + 9,
                                  .name = "Notes",
                                  .standard = {FVIRTKEY | FCONTROL, 'J'},
                                  .run =
                                      [](const CommandCall& call) {
                                          last = call.command;
                                          return S_OK;
                                      },
                                  .isPossible = [](UINT) { return isPossible; },
                                  .isTicked = [](UINT id) { return last == id; }});
        CommandTable().push_back({.id = WithoutAction});
        last = 0;
        isPossible = true;
        ASSERT_NE(Frame_Create(program.instance), nullptr);
        frame = program.frameState;
        MoveWindow(program.frame, 0, 0, 800, 600, FALSE);
        ShowWindow(program.frame, SW_SHOW);
        Frame_OnCommand(frame, COMMAND_FIRSTPANE + PANE_FILES, nullptr, 0);
        Serve();
    }
    void TearDown() override {
        DestroyWindow(program.frame);
        App_MessageLoop();
        Frame_Destroy(program.instance);
        CommandTable().resize(rows);
        CloseProgram();
    }

    /// As an opening menu shows it.
    static UINT StateOf(UINT command) {
        const HMENU bar = GetMenu(program.frame);
        for (int i = 0; i < GetMenuItemCount(bar); ++i)
            SendMessage(program.frame, WM_INITMENUPOPUP, reinterpret_cast<WPARAM>(GetSubMenu(bar, i)), i);
        return GetMenuState(bar, command, MF_BYCOMMAND);
    }
    static int WidthOf(HWND window) {
        RECT client;
        GetClientRect(window, &client);
        return client.right;
    }
    Notes* Open(UINT id = NotesPane) const {
        return static_cast<Notes*>(Pane_Create(frame, std::make_unique<Notes>(id), "Notes"));
    }

    Notes* OpenToolbar(UINT id) const {
        auto notes = std::make_unique<Notes>(id);
        notes->isToolbar = notes->canBeToolbar = true;
        return static_cast<Notes*>(Pane_Create(frame, std::move(notes), "Notes"));
    }
    static RECT PlaceOf(HWND window) {
        RECT place{};
        GetWindowRect(window, &place);
        return place;
    }
    static void Drag(POINT from, int dx, int dy) {
        user::MoveTo(from);
        user::Press();
        for (int step = 1; step <= 10; ++step) user::MoveTo({from.x + dx * step / 10, from.y + dy * step / 10});
        user::Release();
        Serve();
    }

    FrameState* frame = nullptr;
    std::size_t rows = 0;
    static inline UINT last = 0;
    static inline bool isPossible = true;
};

}  // namespace

TEST_F(Panes, ACommandIsOneRowForMenusAndKeys) {
    const HMENU file = GetSubMenu(GetMenu(program.frame), 0);
    AppendMenu(file, MF_STRING, NotesCommand + 3, "Fourth note");
    EXPECT_EQ(StateOf(NotesCommand + 3), MF_ENABLED);
    SendMessage(program.frame, WM_COMMAND, NotesCommand + 3, 0);
    EXPECT_EQ(last, NotesCommand + 3);
    EXPECT_EQ(StateOf(NotesCommand + 3), MF_CHECKED);
    user::Key('J', {VK_CONTROL});
    Serve();
    EXPECT_EQ(last, NotesCommand);

    const WORD stored[5]{static_cast<WORD>(rows), FVIRTKEY | FCONTROL | 'K' << 8};
    QvSetMetricBinary(program.settings, 1200, stored, sizeof stored);
    Keys_BuildAccelerators(KEYS_DEFAULTS | KEYS_STORED | KEYS_BUILD);
    last = 0;
    user::Key('K', {VK_CONTROL});
    Serve();
    EXPECT_EQ(last, NotesCommand) << "the user's key";

    isPossible = false;
    last = 0;
    ModifyMenu(file, NotesCommand + 3, MF_BYCOMMAND | MF_STRING, NotesCommand + 3, "Another text");
    user::Key('K', {VK_CONTROL});
    Serve();
    SendMessage(program.frame, WM_COMMAND, NotesCommand + 3, 0);
    EXPECT_EQ(last, 0u);
    EXPECT_EQ(StateOf(NotesCommand + 3), MF_GRAYED);
    AppendMenu(file, MF_STRING, WithoutAction, "No note");
    EXPECT_EQ(StateOf(WithoutAction), MF_GRAYED);
}

TEST_F(Panes, TheStatusTextComesBackWhenAMenuCloses) {
    const auto status = [&] {
        std::vector<std::uint32_t> pixels;
        for (int y = 4; y < 18; ++y)
            for (int x = 0; x < 200; ++x) pixels.push_back(user::PixelAt(frame->statusBar, x, y));
        return pixels;
    };
    StatusBar_ShowProgress(FALSE, "All files processed");
    Serve();
    const auto before = status();
    user::Key('F', {VK_MENU});
    user::Then([&] { EXPECT_NE(status(), before) << "what the command does"; });
    user::Key(VK_ESCAPE);
    user::Key(VK_ESCAPE);
    Serve();
    EXPECT_EQ(status(), before);
}

/// While it is held, no disk answers.
static std::mutex sleepingDisk;
static std::string askedPlace;  ///< of which disk the free space was asked for last

// In place of the system's:
extern "C" int statvfs(const char* path, struct statvfs* volume) noexcept {
    static const auto own = reinterpret_cast<int (*)(const char*, struct statvfs*)>(dlsym(RTLD_NEXT, "statvfs"));
    const std::lock_guard answer(sleepingDisk);
    askedPlace = path;
    return own(path, volume);
}

extern "C" char* realpath(const char* path, char* resolved) noexcept {
    static const auto own = reinterpret_cast<char* (*)(const char*, char*)>(dlsym(RTLD_NEXT, "realpath"));
    const std::lock_guard answer(sleepingDisk);
    return own(path, resolved);
}

static void AwaitDisk() {
    Await([] { return !IsSlowWorkRunning(); });
    Serve();
}

TEST_F(Panes, ADiskThatDoesNotAnswerHoldsUpNoWindow) {
    ScriptDocument script;
    program.script = &script;
    {
        const std::lock_guard asleep(sleepingDisk);
        StatusBar_UpdateDiskFree();
        StatusBar_UpdateDiskFree();
        Serve();
        EXPECT_TRUE(IsSlowWorkRunning());
    }
    AwaitDisk();
    AwaitDisk();  // what had changed since the first question
    EXPECT_FALSE(IsSlowWorkRunning());
    program.script = nullptr;
}

TEST_F(Panes, TheFreeSpaceIsThatOfTheDiskForTheNextResult) {
    const TestFolder results, films;
    ScriptDocument script;
    script.output.destinationFolder = results.Path("");
    program.script = &script;
    MediaFileRecord done, next;
    done.path = results.Path("done.mpg");
    next.path = films.Path("next.mpg");
    next.order = 1;
    for (MediaFileRecord* record : {&done, &next}) {
        MediaPool_Items().push_back(std::make_unique<ConversionItem>());
        MediaPool_Items().back()->record = record;
    }
    for (const bool usesSourceFolder : {false, true}) {
        script.output.usesSourceFolder = usesSourceFolder;
        StatusBar_UpdateDiskFree();
        AwaitDisk();
        EXPECT_THAT(askedPlace, testing::StartsWith((usesSourceFolder ? films : results).Native("")));
    }
    MediaPool_Items().front()->status = ItemStatus::Converting;
    StatusBar_UpdateDiskFree();
    AwaitDisk();
    EXPECT_THAT(askedPlace, testing::StartsWith(results.Native(""))) << "the film before it still grows";
    MediaPool_Items().clear();
    program.script = nullptr;
}

TEST_F(Panes, AResultsFolderThatDoesNotAnswerHoldsUpNoStart) {
    const TestFolder folder;
    {
        const std::lock_guard asleep(sleepingDisk);
        EXPECT_FALSE(TempDir_IsWritable(folder.Path("")));
    }
    AwaitDisk();
    EXPECT_TRUE(TempDir_IsWritable(folder.Path("")));
}

TEST_F(Panes, TheRightPartOfTheStatusBarCanBeFilled) {
    const auto widthOfRed = [&] {
        Serve();
        int width = 0;
        for (int x = 0; x < 780; ++x) width += user::PixelAt(frame->statusBar, x, 6) == 0xFF0000;
        return width;
    };
    StatusBar_FormatPart(0, 40, RGB(255, 0, 0), "%d%% full", 40);
    const int part = widthOfRed();
    EXPECT_GT(part, 0);
    StatusBar_FormatPart(0, 80, RGB(255, 0, 0), "%d%% full", 80);
    EXPECT_NEAR(widthOfRed(), 2 * part, 2);
    StatusBar_FormatPart(0, 0, RGB(255, 0, 0), "empty");
    EXPECT_EQ(widthOfRed(), 0);
}

TEST_F(Panes, APaneGetsFocusKeysDropsAndChanges) {
    EXPECT_EQ(StateOf(COMMAND_REMOVE), MF_ENABLED) << "the list of files has the focus";
    Notes* const notes = Open();
    ASSERT_NE(notes, nullptr);
    user::Click(notes->field, 5, 5);
    user::Type("abc");
    Serve();
    char text[10];
    GetWindowText(notes->field, text, sizeof text);
    EXPECT_STREQ(text, "abc");
    user::Key(VK_TAB);
    Serve();
    EXPECT_EQ(GetFocus(), notes->button);
    EXPECT_EQ(StateOf(COMMAND_REMOVE), MF_GRAYED);
    EXPECT_FALSE(notes->showsRemove);

    NoteChange(CHANGE_BATCH);
    Serve();
    EXPECT_TRUE(notes->changes & CHANGE_BATCH);

    const TestFolder folder;
    folder.Write("a.mpg", "film");
    user::DropFiles(notes->window, 200, 200, {folder.Native("a.mpg")});
    Serve();
    EXPECT_EQ(notes->dropped, 1u);

    user::Key('2', {VK_MENU});
    Serve();
    EXPECT_TRUE(Pane_HasFocus(*Frame_FindPaneById(frame, PANE_FILES)));
    EXPECT_TRUE(notes->showsRemove);
    user::Then([] { NoteChange(CHANGE_COMMANDS); });
    user::Wait(10);
    user::Key(VK_RETURN);
    MessageBox(program.frame, "Done.", "Notes", MB_OK);
    Serve();
    EXPECT_TRUE(notes->showsRemove) << "a box changes nothing";
    DestroyWindow(Frame_FindPaneById(frame, PANE_FILES)->window);
    Serve();
    EXPECT_EQ(Frame_FindPaneById(frame, PANE_FILES), nullptr);
    EXPECT_FALSE(notes->showsRemove);
    EXPECT_TRUE(Pane_HasFocus(*notes)) << "the one that is left";
    user::Key('2', {VK_MENU});
    Serve();
    ASSERT_NE(Frame_FindPaneById(frame, PANE_FILES), nullptr);
    EXPECT_TRUE(Pane_HasFocus(*Frame_FindPaneById(frame, PANE_FILES)));
}

TEST_F(Panes, TheMainToolbarShowsWhatIsPossible) {
    const auto canRemove = [&] { return SendMessage(frame->toolbar, TB_ISBUTTONENABLED, COMMAND_REMOVE, 0) != 0; };
    const auto widthOfRemove = [&] {
        RECT place{};
        SendMessage(frame->toolbar, TB_GETRECT, COMMAND_REMOVE, &place);
        return place.right - place.left;
    };
    EXPECT_TRUE(canRemove());
    Notes* const notes = Open();
    Serve();
    EXPECT_FALSE(canRemove());
    const LONG width = widthOfRemove();
    Frame_OnCommand(frame, 1109, nullptr, 0);
    EXPECT_LT(widthOfRemove(), width) << "without its label";
    EXPECT_FALSE(canRemove());
    notes->canRemove = true;
    NoteChange(CHANGE_COMMANDS);
    Serve();
    EXPECT_TRUE(canRemove());
    Frame_OnCommand(frame, 1109, nullptr, 0);
    EXPECT_EQ(widthOfRemove(), width);
    Pane_Float(*notes, {200, 300, 500, 500});
    SetFocus(notes->window);
    RECT glyph{};
    SendMessage(frame->toolbar, TB_GETRECT, COMMAND_NEWSCRIPT, &glyph);
    user::MoveTo(frame->toolbar, glyph.left + 5, glyph.top + 5);
    user::Wait(1000);
    Serve();
    EXPECT_TRUE(IsWindowVisible(reinterpret_cast<HWND>(SendMessage(frame->toolbar, TB_GETTOOLTIPS, 0, 0))))
        << "its tips show over a floating pane, too";

    const int height = frame->dockBar->height;
    Frame_OnCommand(frame, 1110, nullptr, 0);
    EXPECT_GT(frame->dockBar->height, height) << "the panes get the room of the hidden bar";
    Frame_OnCommand(frame, 1110, nullptr, 0);
    EXPECT_EQ(frame->dockBar->height, height);
}

TEST_F(Panes, PanesInTheStyleOfToolbarsLieInRowsAboveTheOthers) {
    const int height = frame->dockBar->height;
    Notes* const first = OpenToolbar(3);
    Notes* const second = OpenToolbar(4);
    Serve();
    const RECT before = PlaceOf(first->window);
    EXPECT_EQ(frame->dockBar->height, height - Notes::ToolbarHeight);
    EXPECT_EQ(PlaceOf(second->window).left, before.right);
    EXPECT_EQ(PlaceOf(second->window).top, before.top);
    user::SavePicture(program.frame, "pane_toolbars");

    const auto gripOf = [](const Notes& notes) {
        const RECT place = PlaceOf(notes.window);
        return POINT{place.left + 6, place.top + 30};
    };
    Drag(gripOf(*second), -400, 4);
    EXPECT_EQ(PlaceOf(second->window).left, before.left) << "comes before the other one";
    EXPECT_EQ(PlaceOf(first->window).left, PlaceOf(second->window).right);

    Drag(gripOf(*second), 20, 200);
    EXPECT_EQ(second->mode, PANE_FLOATING);
    EXPECT_EQ(PlaceOf(first->window).left, before.left);
    const RECT afloat = PlaceOf(second->window);
    Drag({afloat.left + 60, afloat.top + 12}, 0, before.top - afloat.top + 2);
    EXPECT_EQ(second->mode, PANE_DOCKED);
    EXPECT_EQ(PlaceOf(second->window).top, before.top);

    for (Notes* const notes : {first, second}) {
        Pane_BringToFront(*notes);
        Frame_OnCommand(frame, COMMAND_TOOLBAR, nullptr, 0);
        EXPECT_TRUE(notes->IsInDockBar());
    }
    EXPECT_EQ(frame->dockBar->height, height);
    Frame_OnCommand(frame, COMMAND_TOOLBAR, nullptr, 0);
    DestroyWindow(second->window);
    EXPECT_EQ(frame->dockBar->height, height) << "and nothing stays behind";
    Frame_OnCommand(frame, 1051, nullptr, 0);
    EXPECT_EQ(first->asked, 1);
}

TEST_F(Panes, TheGripCanHaveButtons) {
    auto record = std::make_unique<Notes>(3);
    record->hasCloseButton = record->hasMaximizeButton = true;
    Pane* const notes = Pane_Create(frame, std::move(record), "Notes");
    Pane_Float(*notes, {600, 300, 800, 400});
    Pane_Dock(*notes, {.column = 1, .left = 400});
    Serve();
    user::SavePicture(program.frame, "pane_grip");
    const auto button = [&](int y) {
        const RECT place = PlaceOf(notes->window);
        return POINT{place.left + 6, place.top + y};
    };
    const int width = WidthOf(notes->window);
    const auto click = [&](int y) { Drag(button(y), 0, 0); };
    click(19);
    EXPECT_GT(WidthOf(notes->window), width);
    click(19);
    EXPECT_EQ(WidthOf(notes->window), width);
    Drag(button(6), 30, 30);
    EXPECT_EQ(Frame_FindPaneById(frame, 3), notes) << "slid off the button";
    click(6);
    EXPECT_EQ(Frame_FindPaneById(frame, 3), nullptr);
    EXPECT_FALSE(GetCapture());
}

TEST_F(Panes, APopupIsTornOffByItsSmallCaption) {
    auto record = std::make_unique<Notes>(300);
    record->border = PaneBorder::SmallCaption;
    auto* const notes = static_cast<Notes*>(Pane_CreatePopup(frame, std::move(record), "Notes", {200, 200, 400, 320}));
    ASSERT_NE(notes, nullptr);
    user::Click(notes->field, 5, 5);
    user::Type("abc");
    user::MoveTo({300, 206});
    Serve();
    EXPECT_TRUE(notes->isCaptionHot);
    user::SavePicture(notes->window, "pane_popup");
    user::MoveTo({1200, 900});  // outside the program, which hears nothing more
    user::Then([] { Sleep(600); });
    Serve();
    EXPECT_FALSE(notes->isCaptionHot);
    Drag({300, 206}, 8, 8);
    EXPECT_EQ(PlaceOf(notes->window).left, 200);
    EXPECT_EQ(notes->border, PaneBorder::SmallCaption);
    Drag({300, 206}, 50, 100);
    EXPECT_EQ(notes->border, PaneBorder::Caption);
    EXPECT_EQ(PlaceOf(notes->window).left, 250);
    EXPECT_EQ(PlaceOf(notes->window).top, 300);
    user::Type("d");
    Serve();
    EXPECT_EQ(GetWindowTextLength(notes->field), 4);
    EXPECT_FALSE(GetCapture());

    Pane_SetClientSize(*notes, {240, 90});
    EXPECT_EQ(notes->width, 240);
    EXPECT_EQ(PlaceOf(notes->window).left, 250);
    Pane_TearOff(*notes, false);
    EXPECT_EQ(Frame_FindPaneById(frame, 300), nullptr);
}

TEST_F(Panes, CallbacksRunAlongWithTheMainLoop) {
    Notes* const notes = Open();
    user::Click(notes->field, 5, 5);
    Serve();
    static int periods;
    periods = 0;
    const auto count = [](void*) {
        if (++periods == 5) PostQuitMessage(0);
        if (periods != 10) return;
        user::Key(VK_ESCAPE);
        user::Key(VK_ESCAPE);
        user::Then([] { PostQuitMessage(0); });
    };
    ASSERT_TRUE(App_SetPeriodicCallback(count, 5, nullptr));
    EXPECT_FALSE(App_SetPeriodicCallback(count, 1, nullptr)) << "one at a time";
    App_MessageLoop();
    EXPECT_EQ(periods, 5);
    user::Key('F', {VK_MENU});
    App_MessageLoop();
    EXPECT_GE(periods, 10) << "also while a menu is open";
    EXPECT_TRUE(App_SetPeriodicCallback(nullptr, 0, nullptr));

    int calls = 0;
    const auto swallow = [](MSG* message, void* data) -> BOOL {
        if (!message) return ++*static_cast<int*>(data) % 3 != 0;
        return message->message == WM_KEYDOWN && message->wParam == 'X';
    };
    ASSERT_TRUE(App_SetIdleCallback(swallow, &calls));
    EXPECT_FALSE(App_SetIdleCallback(swallow, nullptr));
    user::Type("axb");
    Serve();
    EXPECT_TRUE(App_SetIdleCallback(nullptr, nullptr));
    EXPECT_GT(calls, 0);
    EXPECT_EQ(calls % 3, 0) << "until it has nothing more to do";
    char text[10];
    GetWindowText(notes->field, text, sizeof text);
    EXPECT_STREQ(text, "ab");
}

TEST_F(Panes, WhatLiesInTheFrameCanHaveTips) {
    Notes* const notes = Open();
    Tooltip_AddTool(frame, notes->window, 7, false);
    Tooltip_SetToolRect(frame, notes->window, 7, {150, 10, 200, 40});
    const auto isShownAt = [&](int x) {
        user::MoveTo(notes->window, x, 20);
        user::Wait(1000);
        Serve();
        return IsWindowVisible(frame->tips) != FALSE;
    };
    EXPECT_FALSE(isShownAt(140));
    EXPECT_TRUE(isShownAt(160));
    EXPECT_FALSE(isShownAt(220));
    Tooltip_DeleteTool(frame, notes->window, 7, false);
    EXPECT_FALSE(isShownAt(160));
}

TEST_F(Panes, WhenAPaneClosesTheKeysGoWhereTheFocusIs) {
    Notes* const below = Open();
    below->canRemove = true;
    Notes* const floating = Open(4);
    Pane_ChangeMode(*floating, PANE_FLOATING);
    user::Click(floating->field, 5, 5);
    Serve();
    EXPECT_EQ(frame->activePane, floating);
    EXPECT_EQ(StateOf(COMMAND_REMOVE), MF_GRAYED);
    user::CloseWindow(floating->window);
    Serve();
    EXPECT_EQ(GetFocus(), below->field);
    EXPECT_EQ(frame->activePane, below);
    EXPECT_EQ(StateOf(COMMAND_REMOVE), MF_ENABLED);
    user::Key(VK_TAB);
    Serve();
    EXPECT_EQ(GetFocus(), below->button);

    Notes* const above = Open(5);
    above->canRemove = true;
    Serve();
    DestroyWindow(above->window);
    EXPECT_EQ(frame->activePane, below) << "the uppermost, not the oldest";
    EXPECT_TRUE(Pane_HasFocus(*below));
}

TEST_F(Panes, AFloatingPaneTakesDropsAndItsBoxesHoldUpTheProgram) {
    Notes* const floating = Open();
    Pane_ChangeMode(*floating, PANE_FLOATING);
    Serve();
    const TestFolder folder;
    folder.Write("a.mpg", "film");
    user::DropFiles(floating->window, 50, 100, {folder.Native("a.mpg")});
    Serve();
    EXPECT_EQ(floating->dropped, 1u);

    user::Then([&] { EXPECT_FALSE(IsWindowEnabled(program.frame)); });
    user::Key(VK_RETURN);
    MessageBox(floating->window, "Done.", "Notes", MB_OK);
    EXPECT_TRUE(IsWindowEnabled(program.frame));
    EXPECT_TRUE(Pane_HasFocus(*floating));
}

TEST_F(Panes, AFloatingPaneThatWasLeftOnALargerScreenShowsWhole) {
    frame->layouts[NotesPane].isDocked = false;
    frame->layouts[NotesPane].placement.rcNormalPosition = {1200, 900, 1700, 1200};
    RECT place{};
    GetWindowRect(Open()->window, &place);
    EXPECT_EQ(place.right, GetSystemMetrics(SM_CXSCREEN));
    EXPECT_EQ(place.bottom, GetSystemMetrics(SM_CYSCREEN));
}

TEST_F(Panes, TheStartPictureClosesBeforeABox) {
    program.flags |= APP_SHOWSPLASH;
    Splash_Show(nullptr);
    ASSERT_NE(program.splash, nullptr);
    user::Then([] { EXPECT_EQ(program.splash, nullptr); });
    user::Key(VK_RETURN);
    QvMsgBox(nullptr, MB_OK, "Done.");
}

TEST_F(Panes, ChangesAndKeysWaitForTheEndOfTheBusyOverlay) {
    struct Work final : BgOp {
        HRESULT Run(int phase) override {
            if (phase == 0) WaitForSingleObject(mayEnd, INFINITE);
            return S_OK;
        }
        HANDLE mayEnd = nullptr;
    };
    const UniqueHandle mayEnd(CreateEvent(nullptr, TRUE, FALSE, nullptr));
    ASSERT_TRUE(BgOp_Init());
    Notes* const notes = Open();
    Notes* const floating = Open(4);
    Pane_ChangeMode(*floating, PANE_FLOATING);
    Pane_BringToFront(*notes);
    Serve();
    notes->changes = 0;
    auto* const work = new Work;
    work->flags = BGOP_OVERLAY;
    work->mayEnd = mayEnd.get();
    BgOp_Enqueue(work);
    Serve();
    EXPECT_TRUE(Frame_IsBusy());
    user::Click(floating->field, 5, 5);
    user::Type("a");
    Serve();
    EXPECT_EQ(GetWindowTextLength(floating->field), 0);
    NoteChange(CHANGE_ROWS);
    user::Key('J', {VK_CONTROL});
    Serve();
    EXPECT_EQ(notes->changes, 0u);
    EXPECT_EQ(last, 0u);

    user::Then([] { EXPECT_FALSE(IsWindowEnabled(program.frame)) << "asks whether to give it up"; });
    user::Then([&] { SetEvent(mayEnd.get()); });
    user::Key(VK_RETURN);
    EXPECT_TRUE(SendMessage(program.frame, WM_QUERYENDSESSION, 0, 0));
    EXPECT_FALSE(BgOp_IsBusy());
    Serve();
    EXPECT_FALSE(Frame_IsBusy());
    EXPECT_TRUE(notes->changes & CHANGE_ROWS);
    EXPECT_TRUE(Pane_HasFocus(*notes));
    EXPECT_TRUE(BgOp_Shutdown());
}

TEST_F(Panes, APaneKeepsItsContentsInAnotherWindow) {
    Notes* const notes = Open();
    user::Click(notes->field, 5, 5);
    user::Type("abc");
    Serve();
    for (const DWORD mode : {PANE_FLOATING, PANE_DOCKED}) {
        EXPECT_TRUE(Pane_ChangeMode(*notes, mode));
        user::Type("d");
        Serve();
        EXPECT_EQ(GetFocus(), notes->field);
        EXPECT_EQ(notes->width, WidthOf(notes->window));
    }
    EXPECT_GT(notes->width, 0);
    SetParent(notes->window, Open(4)->window);
    EXPECT_EQ(Frame_PaneFromWindow(frame, notes->field), notes) << "in another pane";
    char text[10];
    GetWindowText(notes->field, text, sizeof text);
    EXPECT_STREQ(text, "abcdd");
}

TEST_F(Panes, APaneRunsAsADialogAlsoOverAnother) {
    Notes::ended = 0;
    const auto run = [&](std::unique_ptr<Notes> notes) {
        return Pane_RunModal(frame, program.frame, std::move(notes), "Notes", Notes::Place);
    };
    auto record = std::make_unique<Notes>(300);
    Notes* const notes = record.get();
    Notes* const floating = Open();
    Pane_ChangeMode(*floating, PANE_FLOATING);
    Frame_OnCommand(frame, COMMAND_FIRSTPANE + PANE_FILES, nullptr, 0);
    const auto areOthersDisabled = [&] {
        return !IsWindowEnabled(program.frame) && !IsWindowEnabled(floating->window);
    };
    user::Then([&] { EXPECT_TRUE(areOthersDisabled()); });
    user::Key(VK_RETURN);
    MessageBox(program.frame, "Done.", "Notes", MB_OK);
    EXPECT_TRUE(IsWindowEnabled(floating->window));
    SetFocus(floating->window);
    const HWND focus = GetFocus();

    user::Then([&] {
        EXPECT_EQ(notes->width, WidthOf(notes->window));
        EXPECT_GT(notes->width, 250);
        notes->canRemove = true;
        EXPECT_EQ(SendMessage(notes->window, PANE_CANREMOVE, 0, 0), TRUE);
        PostMessage(notes->window, WM_COMMAND, OpenAnother, 0);
    });
    user::Then([&] {
        EXPECT_NE(Frame_FindPaneById(frame, 301), nullptr);
        EXPECT_FALSE(IsWindowEnabled(notes->window));
        NoteChange(CHANGE_FILES);
    });
    user::Key(VK_RETURN);
    user::Then([&] {
        EXPECT_EQ(notes->answer, IDOK + 40);
        EXPECT_TRUE(notes->changes & CHANGE_FILES) << "also under a dialog";
        EXPECT_TRUE(IsWindowEnabled(notes->window));
        EXPECT_TRUE(areOthersDisabled());
    });
    user::Then([&] { EXPECT_EQ(GetFocus(), notes->field); });
    user::Key(VK_TAB);
    user::Then([&] { EXPECT_EQ(GetFocus(), notes->button); });
    user::Then([&] { user::CloseWindow(notes->window); });
    EXPECT_EQ(run(std::move(record)), IDCANCEL + 40);
    EXPECT_EQ(Notes::ended, 2);
    EXPECT_TRUE(IsWindowEnabled(program.frame));
    EXPECT_TRUE(IsWindowEnabled(floating->window));

    auto refusing = std::make_unique<Notes>(300);
    refusing->refuses = true;
    EXPECT_EQ(run(std::move(refusing)), -1);
    EXPECT_EQ(Notes::ended, 3);
    EXPECT_EQ(frame->panes.size(), 4u);
    EXPECT_EQ(GetFocus(), focus);

    // Back in the frame without a click, the keys are the list's again.
    user::ReturnTo(program.frame);
    Serve();
    EXPECT_EQ(StateOf(COMMAND_REMOVE), MF_ENABLED);
    user::ReturnTo(floating->window);
    user::Key(VK_TAB);
    Serve();
    EXPECT_EQ(GetFocus(), floating->button);
    EXPECT_EQ(StateOf(COMMAND_REMOVE), MF_GRAYED);
}

TEST_F(Panes, AWindowRunOverADialogLeavesTheFrameToIt) {
    auto record = std::make_unique<Notes>(300);
    Notes* const notes = record.get();
    user::Then([&] { PostMessage(notes->window, WM_COMMAND, OpenWindow, 0); });
    user::Then([&] { App_EndModal(notes->extra, 7); });
    user::Then([&] {
        EXPECT_EQ(notes->answer, 7);
        EXPECT_FALSE(IsWindowEnabled(program.frame));
    });
    user::Then([&] { user::CloseWindow(notes->window); });
    Pane_RunModal(frame, program.frame, std::move(record), "Notes", Notes::Place);
    EXPECT_TRUE(IsWindowEnabled(program.frame));
}

TEST_F(Panes, AFaultGivesOneBoxAReportAndTheEndOfTheProgram) {
    CommandTable().push_back({.id = 6000, .run = [](const CommandCall&) { return Crash(); }});
    PostMessage(program.frame, WM_COMMAND, 6000, 0);
    int boxes = 0;
    user::Then([&] { boxes += !IsWindowEnabled(program.frame); });
    user::Then([&] { user::SavePicture(user::FrontWindow(), "crash"); });
    user::Key(VK_RETURN);
    EXPECT_EQ(guarded("GUI", App_MessageLoop, CrashExitCode, App_ReportException), CrashExitCode);
    CommandTable().pop_back();
    EXPECT_EQ(boxes, 1);
    const std::string report = ContentsOf(ConfigFolder() + "/crash.txt");
    EXPECT_THAT(report, testing::HasSubstr("GUI"));
    EXPECT_THAT(report, testing::HasSubstr("0xC0000005"));
}
