#include <gmock/gmock.h>

#include <random>

#include "app/command_ids.h"
#include "app/shell/commands/command_table.h"
#include "app/shell/frame/frame.h"
#include "app/shell/main_loop.h"
#include "app/shell/panes/dock_bar.h"
#include "platform/base/thread.h"
#include "platform/controls/list_box.h"
#include "platform/window/dialog.h"
#include "platform/window/headless.h"
#include "tests/app/shell/open_program.h"

using ::testing::ElementsAre;

namespace {

/// Stands in for the Script pane: a text field and a list.
struct Notes : Pane {
    Notes() : Pane(Kind, PANE_SCRIPT) {}
    static LRESULT OnMessage(Pane& pane, UINT message, WPARAM wParam, LPARAM lParam) {
        auto& notes = static_cast<Notes&>(pane);
        switch (message) {
            case WM_CREATE:
                notes.field = CreateWindowEx(0, "Edit", "", WS_CHILD | WS_VISIBLE | WS_TABSTOP, 10, 10, 100, 20,
                                             pane.window, nullptr, nullptr, nullptr);
                notes.list = CreateWindowEx(0, "ListBox", "", WS_CHILD | WS_VISIBLE | WS_VSCROLL, 10, 40, 100, 60,
                                            pane.window, nullptr, nullptr, nullptr);
                for (int i = 0; i < 50; ++i) SendMessage(notes.list, LB_ADDSTRING, 0, "row");
                return 0;
            case WM_SETFOCUS:
                SetFocus(notes.field);
                return 0;
            default:
                return Pane_Default(pane, message, wParam, lParam);
        }
    }
    static constexpr PaneDescriptor Kind{.message = OnMessage};
    HWND field = nullptr, list = nullptr;
};

HRESULT ShowNotes(const CommandCall& call) {
    if (Pane* const pane = Frame_FindPaneById(call.frame, PANE_SCRIPT))
        Pane_BringToFront(*pane);
    else
        Pane_Create(call.frame, std::make_unique<Notes>(), "Script");
    return S_OK;
}

int CountBelow(HWND window) {
    int count = 0;
    for (HWND child = GetTopWindow(window); child; child = GetWindow(child, GW_HWNDNEXT))
        count += 1 + CountBelow(child);
    return count;
}

constexpr int Acts = 1000;

enum class Start { Tab, Column, Afloat };
enum class End { Release, Ctrl, Escape };

/// Where panes are, in few words: columns from the left, tabs with the front one marked, floating panes behind.
struct Docking : testing::Test {
    void SetUp() override {
        OpenProgram();
        Command& row = const_cast<Command&>(*Command_Find(COMMAND_FIRSTPANE + PANE_SCRIPT));
        before = row.run;
        row.run = ShowNotes;
        OpenFrame();
    }
    void TearDown() override {
        CloseFrame();
        const_cast<Command&>(*Command_Find(COMMAND_FIRSTPANE + PANE_SCRIPT)).run = before;
        CloseProgram();
    }
    void OpenFrame(int width = 1000) {
        ASSERT_NE(Frame_Create(program.instance), nullptr);
        frame = program.frameState;
        MoveWindow(program.frame, 100, 100, width, 600, FALSE);
        ShowWindow(program.frame, SW_SHOW);
        Frame_OpenFloatingPanes(frame);
        Serve();
    }
    static void CloseFrame() {
        Frame_Close(program.frameState);
        App_MessageLoop();
        Frame_Destroy(program.instance);
    }

    std::string Arrangement() const {
        std::string text;
        for (const DockColumn& column : frame->dockBar->columns) {
            text += text.empty() ? "" : " | ";
            for (const UINT id : column.panes)
                text +=
                    std::string(id == column.panes.front() ? "" : " ") + NameOf(id) + (id == column.front ? "*" : "");
        }
        for (const auto& pane : frame->panes)
            if (pane->mode == PANE_FLOATING) text += std::string(" ~ ") + NameOf(pane->id);
        return text;
    }
    static const char* NameOf(UINT id) { return id == PANE_SCRIPT ? "script" : "files"; }
    Pane* Find(UINT id) const { return Frame_FindPaneById(frame, id); }
    Notes& Script() const { return static_cast<Notes&>(*Find(PANE_SCRIPT)); }
    RECT PlaceOf(UINT id) const {
        RECT place{};
        GetWindowRect(Find(id)->window, &place);
        return place;
    }
    /// Where the pane is held: its grip, or its caption.
    POINT HandleOf(UINT id) const {
        const RECT place = PlaceOf(id);
        if (Find(id)->mode == PANE_DOCKED) return {place.left + 5, place.top + 100};
        return {place.left + 5, place.top + 10};
    }
    RECT Bar() const {
        RECT place{};
        GetWindowRect(frame->dockBar->window, &place);
        return place;
    }
    void Arrange(Start start) {
        Pane& script = *Find(PANE_SCRIPT);
        if (start == Start::Column) Pane_Float(script, {0, 0, 300, 200});
        if (start == Start::Column) Pane_Dock(script, {.column = 1, .left = 500});
        if (start == Start::Afloat) Pane_Float(script, {300, 700, 600, 900});
        SetFocus(script.window);
        Serve();
    }

    FrameState* frame = nullptr;
    HRESULT (*before)(const CommandCall& call) = nullptr;
};

}  // namespace

TEST_F(Docking, BeginsWithTwoTabs) {
    EXPECT_EQ(Arrangement(), "script* files");
    EXPECT_TRUE(Pane_HasFocus(*Find(PANE_SCRIPT)));
    EXPECT_FALSE(IsWindowVisible(Find(PANE_FILES)->window));
    user::Key('2', {VK_MENU});
    Serve();
    EXPECT_EQ(Arrangement(), "script files*");
    EXPECT_TRUE(Pane_HasFocus(*Find(PANE_FILES)));
    EXPECT_FALSE(IsWindowVisible(Find(PANE_SCRIPT)->window));
    user::Key('2', {VK_MENU});
    user::Then([&] { EXPECT_TRUE(Pane_HasFocus(*Find(PANE_FILES))) << "and no menu has opened"; });
    user::Key('1', {VK_MENU});
    user::Key('2', {VK_MENU});
    Serve();
    EXPECT_EQ(Arrangement(), "script files*");
    user::SavePicture(program.frame, "panes_tabs");
}

TEST_F(Docking, PanesGoWhereTheyAreDragged) {
    const struct {
        Start start;
        int x;  ///< from the left edge of the dock bar
        End end;
        const char* arrangement;
    } cases[] = {
        {Start::Tab, 500, End::Release, "files* | script*"},    {Start::Tab, 20, End::Release, "script* files"},
        {Start::Tab, 500, End::Ctrl, "files* ~ script"},        {Start::Tab, 500, End::Escape, "files* ~ script"},
        {Start::Tab, 1300, End::Release, "files* ~ script"},    {Start::Column, 20, End::Release, "script* files"},
        {Start::Column, 300, End::Release, "files* | script*"}, {Start::Column, 300, End::Ctrl, "files* ~ script"},
        {Start::Afloat, 600, End::Release, "files* | script*"}, {Start::Afloat, 10, End::Release, "script* files"},
        {Start::Afloat, 600, End::Escape, "files* ~ script"},   {Start::Afloat, 600, End::Ctrl, "files* ~ script"},
    };
    for (const auto& [start, x, end, arrangement] : cases) {
        SCOPED_TRACE(testing::Message() << static_cast<int>(start) << ' ' << x << ' ' << static_cast<int>(end));
        Pane_Float(*Find(PANE_SCRIPT), {0, 0, 300, 200});
        Pane_Dock(*Find(PANE_SCRIPT), {.isTab = true});
        Arrange(start);
        SetWindowText(Script().field, "typed");
        SendMessage(Script().list, LB_SETCURSEL, 21, 0);
        const int scrolled = GetScrollPos(Script().list, SB_VERT);
        EXPECT_GT(scrolled, 0);

        const POINT from = HandleOf(PANE_SCRIPT);
        const RECT bar = Bar();
        user::MoveTo(from);
        if (end == End::Ctrl) user::KeyDown(VK_CONTROL);
        user::Press();
        const POINT to{bar.left + x, bar.top + 200};
        for (int step = 1; step <= 20; ++step)
            user::MoveTo({from.x + (to.x - from.x) * step / 20, from.y + (to.y - from.y) * step / 20});
        if (end == End::Escape) user::Key(VK_ESCAPE);
        user::Release();
        if (end == End::Ctrl) user::KeyUp(VK_CONTROL);
        Serve();

        EXPECT_EQ(Arrangement(), arrangement);
        EXPECT_EQ(GetFocus(), Script().field);
        char text[10];
        GetWindowText(Script().field, text, sizeof text);
        EXPECT_STREQ(text, "typed");
        EXPECT_EQ(GetScrollPos(Script().list, SB_VERT), scrolled);
        EXPECT_EQ(SendMessage(Script().list, LB_GETCURSEL, 0, 0), 21);
        EXPECT_FALSE(GetCapture());
    }
}

TEST_F(Docking, TheKeyboardIsEnough) {
    Frame_OnCommand(frame, COMMAND_FLOATING, nullptr, 0);
    EXPECT_EQ(Arrangement(), "files* ~ script");
    EXPECT_EQ(GetFocus(), Script().field);
    Frame_OnCommand(frame, COMMAND_FIRSTPANE + PANE_FILES, nullptr, 0);
    EXPECT_TRUE(Pane_HasFocus(*Find(PANE_FILES)));
    Pane_BringToFront(Script());
    user::Key(VK_SPACE, {VK_MENU});
    user::Key(VK_UP);
    user::Key(VK_UP);
    user::Key(VK_RETURN);
    Serve();
    EXPECT_EQ(Arrangement(), "script* files");
    EXPECT_EQ(GetFocus(), Script().field);
}

TEST_F(Docking, APaneThatNoLongerDocksIsAWindowOfItsOwn) {
    Arrange(Start::Afloat);
    const SIZE size = Script().floatingSize;
    const auto chooseDocking = [&] {
        SendMessage(Script().window, WM_SYSCOMMAND, COMMAND_DOCKING, 0);
        Serve();
    };
    const auto dragOverDockBar = [&] {
        user::MoveTo(HandleOf(PANE_SCRIPT));
        user::Press();
        user::MoveTo({Bar().left + 300, Bar().top + 150});
        user::MoveTo({Bar().left + 300, Bar().top + 100});
        user::Release();
        Serve();
    };
    chooseDocking();
    EXPECT_EQ(GetFocus(), Script().field);
    dragOverDockBar();
    EXPECT_EQ(Arrangement(), "files* ~ script");
    const RECT place = PlaceOf(PANE_SCRIPT);
    SendMessage(Script().window, WM_SYSCOMMAND, SC_MAXIMIZE, 0);
    Serve();
    EXPECT_TRUE(IsZoomed(Script().window));
    EXPECT_EQ(Script().floatingSize.cx, size.cx);
    SendMessage(Script().window, WM_SYSCOMMAND, SC_MINIMIZE, 0);
    user::Key('1', {VK_MENU});
    Serve();
    EXPECT_FALSE(IsIconic(Script().window)) << "its command brings it back";

    chooseDocking();
    const RECT now = PlaceOf(PANE_SCRIPT);
    EXPECT_TRUE(EqualRect(&now, &place));
    dragOverDockBar();
    EXPECT_EQ(Arrangement(), "files* | script*");
}

TEST_F(Docking, AKeyOpensAPaneWhereItWas) {
    Pane_Float(*Find(PANE_FILES), {300, 200, 700, 500});
    user::CloseWindow(Find(PANE_FILES)->window);
    Serve();
    ASSERT_EQ(Arrangement(), "script*");
    user::Key('M', {VK_CONTROL});
    user::Key(VK_ESCAPE);  // the dialog for media
    Serve();
    EXPECT_EQ(Arrangement(), "script* ~ files");
}

TEST_F(Docking, AShortMoveOfTheGripChangesNothing) {
    const POINT from = HandleOf(PANE_SCRIPT);
    const RECT place = PlaceOf(PANE_SCRIPT);
    user::MoveTo(from);
    user::Press();
    user::MoveTo({from.x + 20, from.y - 20});
    user::Release();
    Serve();
    EXPECT_EQ(Arrangement(), "script* files");
    EXPECT_EQ(PlaceOf(PANE_SCRIPT).left, place.left);
}

TEST_F(Docking, TheUsersColumnsOutliveSmallWindowsAndTheEndOfTheProgram) {
    Arrange(Start::Column);
    const auto edge = [&] { return PlaceOf(PANE_SCRIPT).left - Bar().left; };
    ASSERT_EQ(edge(), 500);
    user::MoveTo({Bar().left + 497, Bar().top + 100});
    user::Press();
    user::MoveTo({Bar().left + 697, Bar().top + 100});
    user::Release();
    Serve();
    EXPECT_EQ(edge(), 700);
    user::SavePicture(program.frame, "panes_columns");
    MoveWindow(program.frame, 100, 100, 400, 300, TRUE);
    Serve();
    EXPECT_LT(edge(), 300) << "still of use";
    for (const int width : {400, 1000}) {
        CloseFrame();
        OpenFrame(width);
        EXPECT_EQ(Arrangement(), "files* | script*");
    }
    EXPECT_EQ(edge(), 700);

    Pane_Float(*Find(PANE_SCRIPT), {200, 300, 555, 666});
    CloseFrame();
    OpenFrame();
    EXPECT_EQ(Arrangement(), "files* ~ script");
    EXPECT_EQ(PlaceOf(PANE_SCRIPT).right, 555);
    user::CloseWindow(Find(PANE_SCRIPT)->window);
    Serve();
    CloseFrame();
    OpenFrame();
    EXPECT_EQ(Arrangement(), "files*");
    EXPECT_TRUE(Pane_HasFocus(*Find(PANE_FILES)));
    user::Key('1', {VK_MENU});
    Serve();
    EXPECT_EQ(Arrangement(), "files* ~ script");
    EXPECT_EQ(PlaceOf(PANE_SCRIPT).right, 555);
}

/// Whatever the store says, both panes can be reached, and are large enough to be used.
TEST_F(Docking, NoStoredLayoutHidesThePanes) {
    std::mt19937 random(13);
    CloseFrame();
    for (int round = 0; round < 100; ++round) {
        SCOPED_TRACE(round);
        std::uint32_t words[7 * 16];
        for (std::uint32_t& word : words)
            word = random() % 3 == 0 ? random() : static_cast<std::uint32_t>(random() % 2000) - 500;
        for (const UINT slot : {1u, 2u}) {
            if (random() % 4) words[slot * 16] = random() % 3 ? COMMAND_FIRSTPANE + slot : 0;
            if (random() % 4) words[slot * 16 + 1] = random() % 2 ? 3 : 1;
        }
        QvSetMetricBinary(program.settings, 101, words, sizeof words);
        OpenFrame(700);
        for (const UINT slot : {PANE_SCRIPT, PANE_FILES}) {
            Frame_OnCommand(frame, COMMAND_FIRSTPANE + slot, nullptr, 0);
            ASSERT_NE(Find(slot), nullptr);
            const RECT place = PlaceOf(slot);
            EXPECT_TRUE(IsWindowVisible(Find(slot)->window));
            EXPECT_GE(place.right - place.left, 60);
            EXPECT_GE(place.bottom - place.top, 30);
            EXPECT_TRUE(place.left < 1260 && place.right > 20 && place.top < 1000 && place.bottom > 20);
        }
        CloseFrame();
    }
    OpenFrame();
}

/// Whatever the user does with panes, nothing of it stays behind.
TEST_F(Docking, RandomActsLeaveNothingBehind) {
    std::mt19937 random(7);
    const auto below = [&](int limit) { return static_cast<int>(random() % static_cast<unsigned>(limit)); };
    const auto countWindows = [&] { return CountBelow(GetDesktopWindow()); };
    const int windows = countWindows();
    const auto anywhere = [&] { return POINT{below(1280), below(1024)}; };
    for (int act = 0; act < Acts; ++act) {
        SCOPED_TRACE(act);
        const UINT id = below(2) ? PANE_SCRIPT : PANE_FILES;
        Pane* const pane = Find(id);
        switch (below(12)) {
            case 0:
                if (pane) user::CloseWindow(pane->window);
                break;
            case 1:
            case 2:
                user::Key(id == PANE_SCRIPT ? '1' : '2', {VK_MENU});
                break;
            case 3:
                if (pane) Pane_ChangeMode(*pane, below(2) ? PANE_DOCKED : PANE_FLOATING);
                break;
            case 4:
                MoveWindow(program.frame, below(400) - 50, below(400) - 50, below(1200), below(900), TRUE);
                break;
            case 5:
                if (pane && pane->mode == PANE_DOCKED) DockBar_MaximizeColumn(*frame->dockBar, *pane);
                break;
            case 6:
                user::Then([] { EXPECT_FALSE(IsWindowEnabled(program.frame)); });
                user::Key(VK_RETURN);
                MessageBox(program.frame, "Done.", "Notes", MB_OK);
                break;
            case 7:
                user::Click(frame->dockBar->window, below(900), frame->dockBar->height - 8);
                break;
            default: {
                const POINT from = pane && below(3) ? HandleOf(id) : anywhere();
                user::MoveTo(from);
                user::Press();
                for (int i = below(6); i >= 0; --i) user::MoveTo(anywhere());
                if (!below(5)) user::Key(VK_ESCAPE);
                if (!below(8) && pane) user::CloseWindow(pane->window);
                user::Release();
            }
        }
        Serve();
        ASSERT_FALSE(GetCapture());
        ASSERT_TRUE(IsWindowEnabled(program.frame));
        const DockColumns& columns = frame->dockBar->columns;
        for (const UINT each : {PANE_SCRIPT, PANE_FILES}) {
            const Pane* const other = Find(each);
            ASSERT_EQ(Dock_ColumnOf(columns, each) >= 0, other && other->mode == PANE_DOCKED);
        }
    }
    MoveWindow(program.frame, 100, 100, 1000, 600, TRUE);
    for (const UINT id : {PANE_FILES, PANE_SCRIPT}) {
        Frame_OnCommand(frame, COMMAND_FIRSTPANE + id, nullptr, 0);
        Pane_ChangeMode(*Find(id), PANE_FLOATING);
        Pane_Dock(*Find(id), {.isTab = true});
    }
    Serve();
    EXPECT_EQ(frame->panes.size(), 3u);
    EXPECT_EQ(countWindows(), windows);
}
