#include <gmock/gmock.h>

#include "app/command_ids.h"
#include "app/conversion/job/engine.h"
#include "app/conversion/list/queue.h"
#include "app/files/open_dialog.h"
#include "app/files/pool_columns.h"
#include "app/preferences.h"
#include "app/program_texts.h"
#include "app/shell/frame/drop_target.h"
#include "app/shell/frame/frame.h"
#include "app/shell/main_loop.h"
#include "kernel/controls/spread/spread.h"
#include "kernel/ui/msgbox.h"
#include "kernel/ui/ui_resources.h"
#include "platform/base/module.h"
#include "platform/base/text.h"
#include "platform/base/thread.h"
#include "platform/controls/toolbar.h"
#include "platform/controls/tooltip.h"
#include "platform/shell/clipboard.h"
#include "platform/shell/file_dialog.h"
#include "platform/window/backend.h"
#include "platform/window/dialog.h"
#include "platform/window/headless.h"
#include "tests/app/shell/open_program.h"
#include "tests/support/opener.h"
#include "tests/support/test_folder.h"

using testing::ElementsAre;

namespace {

constexpr int GridId = 65001, ListId = 65002, StripId = 65003;
constexpr UINT ShowNames = 40142, ShowDetails = 40143, AutoSizeColumns = 40177, ReorderBySort = 40200,
               PlayDestination = 40206, PlaySource = 40207;

/// The program's window over some files that nobody has to read.
struct PoolPane : testing::Test {
    void SetUp() override {
        OpenProgram();
        program.script = Script_Create();
        MediaPool_Sort() = {};
        ASSERT_NE(Frame_Create(program.instance), nullptr);
        MoveWindow(program.frame, 0, 0, 900, 500, FALSE);
        ShowWindow(program.frame, SW_SHOW);
        Frame_OnCommand(program.frameState, COMMAND_FIRSTPANE + PANE_FILES, nullptr, 0);
        Serve();
    }
    void TearDown() override {
        std::vector<MediaFileRecord*> records;
        for (const auto& [path, entry] : MediaCache_Get()) records.push_back(entry.record.get());
        Queue_RemoveRecords(records);
        MediaPool_RebuildItems();
        DestroyWindow(program.frame);
        App_MessageLoop();
        Frame_Destroy(program.instance);
        Script_Release(program.script);
        CloseProgram();
    }

    /// The first is the largest. All of them wait.
    static void Add(const std::vector<std::string>& names) {
        LONGLONG size = 1000;
        for (const std::string& name : names) {
            auto details = std::make_shared<ItemDetails>();
            details->texts[COLUMN_NAME] = name;
            details->texts[COLUMN_STATUS] = "Pending";
            details->texts[COLUMN_SIZE] = std::to_string(--size);
            details->texts[COLUMN_PATH] = "C:\\films of a long winter at the sea\\" + name;
            details->size = size;
            details->lines = {"Audio: " + name, "Video: " + name};
            auto record = std::make_unique<MediaFileRecord>();
            static DWORD lastId = 0;
            record->id = ++lastId;
            record->path = details->texts[COLUMN_PATH];
            record->details = details;
            MediaFileRecord* added = nullptr;
            MediaCache_AddFile(std::move(record), &added);
            MediaCache_AddRefRecord(*added);
            Queue_Join(*added);
        }
        NoteChange(CHANGE_FILES);
        Serve();
    }
    static std::string NameOf(const ConversionItem& item) { return Item_GetColumnText(item, COLUMN_NAME); }
    /// From the first row to the last.
    static std::vector<std::string> Names() {
        std::vector<std::string> names;
        for (const auto& item : MediaPool_Items()) names.push_back(NameOf(*item));
        return names;
    }
    static DWORD RowOf(const std::string& name) {
        const std::vector<std::string> names = Names();
        return static_cast<DWORD>(std::ranges::find(names, name) - names.begin());
    }
    static std::vector<LONG> Orders() {
        std::vector<LONG> orders;
        for (const auto& item : MediaPool_Items()) orders.push_back(item->record->order);
        return orders;
    }

    static HWND Child(int id) {
        return GetDlgItem(GetWindow(Frame_FindPaneById(program.frameState, PANE_FILES)->window, GW_CHILD), id);
    }
    static HWND Grid() { return Child(GridId); }
    static std::vector<std::string> Selected() {
        std::vector<QVSPREADRANGE> ranges(static_cast<std::size_t>(SendMessage(Grid(), QVSPM_GETRANGECOUNT, 0, 0)));
        SendMessage(Grid(), QVSPM_GETRANGES, ranges.size(), ranges.data());
        std::vector<std::string> names;
        for (const QVSPREADRANGE& range : ranges)
            for (DWORD row = std::min(range.firstRow, range.secondRow);
                 row <= std::max(range.firstRow, range.secondRow); ++row)
                names.push_back(Names().at(row));
        return names;
    }
    static POINT At(DWORD row, int column) {
        QVSPREADHEADER header{};
        SendMessage(Grid(), QVSPM_GETHEADERMETRICS, 0, &header);
        QVSPREADLAYOUT layout{};
        SendMessage(Grid(), QVSPM_GETCOLUMNS, 0, &layout);
        LONG x = header.rowHeaderWidth;
        const _spreadcol* shown = layout.columns;
        while (shown->value != column) x += shown++->pixelWidth;
        const int height = QvGetUIFontSize(QVFONT_UI)->cy + 5;
        const LONG y = row == QVSPREAD_ALL ? header.columnHeaderHeight / 2
                                           : header.columnHeaderHeight + static_cast<LONG>(row) * height + height / 2;
        return {x + shown->pixelWidth / 2, y};
    }
    static void Click(const std::string& name) {
        const POINT place = At(RowOf(name), COLUMN_STATUS);
        user::Click(Grid(), place.x, place.y);
        Serve();
    }
    static void ClickTitle(int column) {
        const POINT place = At(QVSPREAD_ALL, column);
        user::Click(Grid(), place.x, place.y);
        Serve();
    }
    static void Press(int key, std::vector<int> held = {}) {
        user::Key(key, std::move(held));
        Serve();
    }
    static void Run(UINT command) {
        SendMessage(Frame_FindPaneById(program.frameState, PANE_FILES)->window, WM_COMMAND, command, 0);
        Serve();
    }
    /// As the engine reports it.
    static void Report(const std::string& name, WORD code) {
        SendMessage(program.frame, ENGINE_MESSAGE, MAKEWPARAM(code, 50), MediaPool_Items()[RowOf(name)]->cookie);
    }
    static void Convert(const std::string& name) {
        Report(name, ENGINE_PROGRESS);
        Report(name, ENGINE_COMPLETE);
    }
};

}  // namespace

TEST_F(PoolPane, CommandsHitTheChosenFileWhereverItGoes) {
    Add({"a.mpg", "b.mpg", "c.mpg", "d.mpg", "e.mpg"});
    EXPECT_THAT(Selected(), ElementsAre()) << "nobody has chosen one";
    Press(VK_DELETE);
    EXPECT_EQ(Names().size(), 5u);

    Click("b.mpg");
    ClickTitle(COLUMN_SIZE);
    EXPECT_THAT(Names(), ElementsAre("e.mpg", "d.mpg", "c.mpg", "b.mpg", "a.mpg"));
    EXPECT_THAT(Selected(), ElementsAre("b.mpg"));
    Press(VK_DELETE);
    EXPECT_THAT(Names(), ElementsAre("e.mpg", "d.mpg", "c.mpg", "a.mpg"));
    EXPECT_THAT(Selected(), ElementsAre("a.mpg")) << "the neighbour";

    Add({"0.mpg", "1.mpg"});
    EXPECT_THAT(Selected(), ElementsAre("a.mpg"));
    for (int repeats = 0; repeats < 3; ++repeats) user::KeyDown(VK_DELETE);
    user::KeyUp(VK_DELETE);
    Serve();
    EXPECT_THAT(Names(), testing::UnorderedElementsAre("0.mpg", "1.mpg", "c.mpg", "d.mpg", "e.mpg"))
        << "also when the key is held for long";
}

TEST_F(PoolPane, ADoubleClickOnRemoveMediaRemovesWhatWasChosenAndNothingElse) {
    Add({"a.mpg", "b.mpg", "c.mpg", "d.mpg"});
    Click("b.mpg");
    RECT button{};
    SendMessage(program.frameState->toolbar, TB_GETRECT, COMMAND_REMOVE, &button);
    user::DoubleClick(program.frameState->toolbar, button.left + 5, button.top + 5);
    Serve();
    EXPECT_THAT(Names(), ElementsAre("a.mpg", "c.mpg", "d.mpg"));
    user::PassTime(1000);
    user::Click(program.frameState->toolbar, button.left + 5, button.top + 5);
    Serve();
    EXPECT_THAT(Names(), ElementsAre("a.mpg", "d.mpg")) << "a click of its own";
}

TEST_F(PoolPane, ABatchThatRemovesFilesLeavesTheChoiceAlone) {
    preferences.removesConverted = TRUE;
    Add({"a.mpg", "b.mpg", "c.mpg", "d.mpg", "e.mpg", "f.mpg"});
    Click("c.mpg");
    user::KeyDown(VK_CONTROL);
    Click("e.mpg");
    user::KeyUp(VK_CONTROL);
    Convert("a.mpg");
    Serve();
    EXPECT_THAT(Selected(), ElementsAre("c.mpg", "e.mpg"));
    Convert("c.mpg");
    Serve();
    EXPECT_THAT(Selected(), ElementsAre("e.mpg")) << "nobody has chosen the neighbour of one out of several";
    // A button that is down while the row under it becomes another.
    const POINT place = At(RowOf("d.mpg"), COLUMN_STATUS);
    user::MoveTo(Grid(), place.x, place.y);
    user::Press();
    user::Then([] { Convert("b.mpg"); });
    user::Release();
    Serve();
    EXPECT_THAT(Selected(), ElementsAre("d.mpg"));
    // The chosen file leaves by itself, right before the key.
    Convert("d.mpg");
    Serve();
    Press(VK_DELETE);
    EXPECT_THAT(Names(), ElementsAre("e.mpg", "f.mpg"));
}

TEST_F(PoolPane, AClickThatSlipsOnASelectedFileCounts) {
    Add({"a.mpg", "b.mpg", "c.mpg"});
    const auto slip = [] {
        const POINT place = At(RowOf("b.mpg"), COLUMN_STATUS);
        user::MoveTo(Grid(), place.x, place.y + 7), user::Press();
        user::MoveTo(Grid(), place.x + 5, place.y + 10), user::Release();  // over the next one
        Serve();
    };
    Press('A', {VK_CONTROL});
    user::KeyDown(VK_CONTROL);
    slip();
    user::KeyUp(VK_CONTROL);
    EXPECT_THAT(Selected(), ElementsAre("a.mpg", "c.mpg"));
    Press('A', {VK_CONTROL});
    slip();
    EXPECT_THAT(Selected(), ElementsAre("b.mpg"));
}

TEST_F(PoolPane, AClickCountsForItsFileAlsoWhenOthersComeMeanwhile) {
    Add({"b.mpg", "c.mpg", "d.mpg", "e.mpg"});
    // The file comes while the button is down.
    const auto click = [](const std::string& name, const std::string& coming, int button = VK_LBUTTON,
                          int shaking = 0) {
        const POINT place = At(RowOf(name), COLUMN_STATUS);
        user::MoveTo(Grid(), place.x, place.y);
        user::Press(button);
        user::Then([=] { Add({coming}); });
        user::MoveTo(Grid(), place.x + shaking, place.y);
        user::Release(button);
        if (button == VK_RBUTTON) user::Key('R');  // Remove Media
        Serve();
    };
    Click("b.mpg");
    user::KeyDown(VK_CONTROL);
    click("d.mpg", "a1.mpg", VK_LBUTTON, 5);
    click("e.mpg", "z.mpg");
    EXPECT_THAT(Selected(), ElementsAre("b.mpg", "d.mpg", "e.mpg"));
    click("b.mpg", "a2.mpg");
    user::KeyUp(VK_CONTROL);
    EXPECT_THAT(Selected(), ElementsAre("d.mpg", "e.mpg"));
    click("d.mpg", "a3.mpg");
    EXPECT_THAT(Selected(), ElementsAre("d.mpg")) << "alone";

    click("c.mpg", "a4.mpg", VK_RBUTTON);
    EXPECT_THAT(Names(), ElementsAre("a1.mpg", "a2.mpg", "a3.mpg", "a4.mpg", "b.mpg", "d.mpg", "e.mpg", "z.mpg"));

    // Its file leaves, and only then another one comes.
    preferences.removesConverted = TRUE;
    const POINT place = At(RowOf("d.mpg"), COLUMN_STATUS);
    user::MoveTo(Grid(), place.x, place.y);
    user::Press();
    Serve();
    Convert("d.mpg");
    Serve();
    Add({"a5.mpg"});
    user::Release();
    Serve();
    EXPECT_THAT(Selected(), ElementsAre()) << "nobody has chosen the neighbour";
}

TEST_F(PoolPane, ALongListIsFullToItsLastRowAfterItWasSorted) {
    std::vector<std::string> names;
    for (int i = 100; i < 160; ++i) names.push_back(std::to_string(i) + ".mpg");
    Add(names);
    SendMessage(Grid(), QVSPM_SETTOPROW, 2, 0);
    ClickTitle(COLUMN_SIZE);
    EXPECT_EQ(Names().back(), "100.mpg");
    const LRESULT top = SendMessage(Grid(), QVSPM_SETTOPROW, names.size(), 0);
    EXPECT_EQ(top, SendMessage(Grid(), QVSPM_GETTOPROW, 0, 0)) << "as far as one can scroll";
}

TEST_F(PoolPane, TheWheelTurnsTheListAlsoWhileAButtonHasTheKeyboard) {
    std::vector<std::string> names;
    for (int i = 100; i < 160; ++i) names.push_back(std::to_string(i) + ".mpg");
    Add(names);
    SetFocus(
        CreateWindowEx(0, "Button", "", WS_CHILD | WS_VISIBLE, 0, 0, 1, 1, program.frame, nullptr, nullptr, nullptr));
    user::MoveTo(Grid(), 200, 100);
    user::Wheel(-1);
    Serve();
    EXPECT_EQ(SendMessage(Grid(), QVSPM_GETTOPROW, 0, 0), 3);
}

TEST_F(PoolPane, ATitleSortsAlsoWhenFilesComeWhileItIsHeld) {
    Add({"a.mpg", "b.mpg"});
    Click("b.mpg");
    const POINT title = At(QVSPREAD_ALL, COLUMN_SIZE);
    user::MoveTo(Grid(), title.x, title.y);
    user::Press();
    user::Then([] { Add({"0.mpg"}); });
    user::Key(VK_ESCAPE);
    user::Release();
    Serve();
    EXPECT_THAT(Selected(), ElementsAre("b.mpg"));

    user::Press();
    user::Then([] { Add({"c.mpg"}); });
    user::Release();
    Serve();
    EXPECT_EQ(MediaPool_Sort().column, COLUMN_SIZE);
}

TEST_F(PoolPane, AMenuIsForTheFilesThatWereChosenWhenItOpened) {
    preferences.removesConverted = TRUE;
    Add({"a.mpg", "b.mpg", "c.mpg"});
    const POINT place = At(RowOf("b.mpg"), COLUMN_STATUS);
    user::RightClick(Grid(), place.x, place.y);
    user::Then([] {
        user::SavePicture(program.frame, "files_menu");
        Convert("b.mpg");
    });
    user::Key('R');  // Remove Media
    Serve();
    EXPECT_THAT(Names(), ElementsAre("a.mpg", "c.mpg"));
}

TEST_F(PoolPane, AMenuOpensAlsoWhenTheHandIsNotQuiteStill) {
    Add({"a.mpg", "b.mpg"});
    const POINT place = At(RowOf("b.mpg"), COLUMN_STATUS);
    user::MoveTo(Grid(), place.x, place.y);
    user::Press(VK_RBUTTON);
    user::MoveTo(Grid(), place.x + 5, place.y);
    user::Release(VK_RBUTTON);
    user::Key('R');  // Remove Media
    Serve();
    EXPECT_THAT(Names(), ElementsAre("a.mpg"));
}

TEST_F(PoolPane, WhatIsConvertedGoesButNotTheRunningFile) {
    Add({"a.mpg", "b.mpg", "c.mpg"});
    Convert("a.mpg");
    Report("b.mpg", ENGINE_PROGRESS);
    Press(VK_DELETE, {VK_CONTROL});
    EXPECT_THAT(Names(), ElementsAre("b.mpg", "c.mpg"));
}

TEST_F(PoolPane, FailedFilesAreSeenInBothViewsAndResetFromAnyPane) {
    Add({"a.mpg"});
    Convert("a.mpg");
    const auto hasRedText = [](HWND view) {
        Serve();
        for (int y = 0; y < 60; ++y)
            for (int x = 0; x < 400; ++x)
                if (const std::uint32_t pixel = user::PixelAt(view, x, y); pixel >> 16 > (pixel >> 8 & 0xFF) + 100)
                    return true;
        return false;
    };
    for (const ItemStatus status : {ItemStatus::Complete, ItemStatus::Error}) {
        MediaPool_Items()[0]->status = status;
        NoteChange(CHANGE_ROWS);
        for (const UINT view : {ShowNames, ShowDetails}) {
            Run(view);
            EXPECT_EQ(hasRedText(view == ShowNames ? Child(ListId) : Grid()), status == ItemStatus::Error) << view;
        }
    }
    Press('1', {VK_MENU});
    SendMessage(program.frame, WM_COMMAND, COMMAND_RESETALL, 0);
    EXPECT_THAT(Orders(), ElementsAre(1));
}

TEST_F(PoolPane, TheQueueIsOrderedByDraggingAndBySorting) {
    Add({"d.mpg", "c.mpg", "b.mpg", "a.mpg"});
    EXPECT_THAT(Orders(), ElementsAre(4, 3, 2, 1));
    const auto picture = [] {
        std::vector<std::uint32_t> pixels;
        for (int y = 0; y < 120; ++y)
            for (int x = 0; x < 200; ++x) pixels.push_back(user::PixelAt(Grid(), At(0, COLUMN_ORDER).x - 30 + x, y));
        return pixels;
    };
    const auto before = picture();
    Run(ReorderBySort);
    EXPECT_THAT(Orders(), ElementsAre(1, 2, 3, 4));
    EXPECT_NE(picture(), before) << "the numbers on the screen";

    ClickTitle(COLUMN_ORDER);
    user::Drag(Grid(), At(0, COLUMN_STATUS), At(2, COLUMN_STATUS));
    Serve();
    EXPECT_THAT(Names(), ElementsAre("b.mpg", "c.mpg", "a.mpg", "d.mpg"));
    EXPECT_THAT(Orders(), ElementsAre(1, 2, 3, 4));
    EXPECT_THAT(Selected(), ElementsAre("a.mpg"));
    Convert("b.mpg");
    Serve();
    Click("b.mpg");
    Run(COMMAND_RESET);
    EXPECT_THAT(Names(), ElementsAre("c.mpg", "a.mpg", "d.mpg", "b.mpg")) << "at the end again";
    EXPECT_THAT(Selected(), ElementsAre("b.mpg"));
}

TEST_F(PoolPane, TextsAreWholeAfterAutoSizeAndBeforeItInTips) {
    Add({"a film with a very long name that nobody can read here.mpg", "b.mpg"});
    const auto isTipOver = [](int column) {
        user::MoveTo(Grid(), 100, 200);  // below the rows
        user::MoveTo(Grid(), At(0, column).x, At(0, column).y);
        Serve();
        const HWND tip = FindWindow(TOOLTIPS_CLASS, nullptr);
        return tip && IsWindowVisible(tip);
    };
    EXPECT_TRUE(isTipOver(COLUMN_NAME));
    user::SavePicture(program.frame, "files");
    SendMessage(Grid(), WM_HSCROLL, SB_PAGERIGHT, 0);
    Run(AutoSizeColumns);
    for (int i = 0; i < POOLCOLUMN_COUNT; ++i) SendMessage(Grid(), WM_HSCROLL, SB_LINELEFT, 0);
    EXPECT_FALSE(isTipOver(COLUMN_NAME));
    user::SavePicture(program.frame, "files_fitted");
}

TEST_F(PoolPane, CopiedFilesAreNativePathsInBothViews) {
    Add({"a.mpg", FromNativePath("Gr\xFC\xDF\x65?.mpg")});
    for (const UINT view : {ShowDetails, ShowNames}) {
        CopyTextToClipboard(program.frame, "before");
        Run(view);
        Press('A', {VK_CONTROL});
        Press('C', {VK_CONTROL});
        EXPECT_EQ(Backend().ClipboardText(),
                  "/films of a long winter at the sea/a.mpg\n"
                  "/films of a long winter at the sea/Gr\xFC\xDF\x65?.mpg")
            << view;
    }
}

TEST_F(PoolPane, TheStripTellsOfTheCurrentFile) {
    Add({"a.mpg", "b.mpg"});
    const auto strip = [] {
        std::vector<std::uint32_t> pixels;
        for (int y = 2; y < 16; ++y)
            for (int x = 0; x < 100; ++x) pixels.push_back(user::PixelAt(Child(StripId), x, y));
        return pixels;
    };
    Click("a.mpg");
    const auto ofA = strip();
    Click("b.mpg");
    const auto ofB = strip();
    EXPECT_NE(ofA, ofB);
    Press(VK_DELETE);
    EXPECT_EQ(strip(), ofA);
}

TEST_F(PoolPane, ItCanBeClosedAndOpenedWhileTheFilesLiveOn) {
    Add({"a.mpg", "b.mpg", "c.mpg"});
    ClickTitle(COLUMN_SIZE);
    DestroyWindow(Frame_FindPaneById(program.frameState, PANE_FILES)->window);
    Convert("c.mpg");
    Add({"d.mpg"});
    EXPECT_EQ(Names().size(), 4u);
    Press('2', {VK_MENU});
    ASSERT_NE(Frame_FindPaneById(program.frameState, PANE_FILES), nullptr);
    Click("c.mpg");
    Run(ShowNames);
    Run(ShowDetails);
    EXPECT_THAT(Selected(), ElementsAre("c.mpg")) << "also by way of the other view";
    Press(VK_DELETE);
    EXPECT_THAT(Names(), testing::UnorderedElementsAre("a.mpg", "b.mpg", "d.mpg"));
}

constexpr LONG SortColumn = 3702, GridLines = 3708;

TEST_F(PoolPane, ItsOrderOutlivesALogOut) {
    ClickTitle(COLUMN_SIZE);
    EXPECT_TRUE(SendMessage(program.frame, WM_QUERYENDSESSION, 0, 0));
    EXPECT_EQ(QvGetMetric(program.settings, SortColumn), DWORD{COLUMN_SIZE});
}

TEST_F(PoolPane, ColumnsAndOrderThatAnotherWindowHasStoredMeanwhileStay) {
    PoolColumnSet theirs, stored;
    theirs.Hide(0);
    theirs.Save();
    QvSetMetric(program.settings, SortColumn, COLUMN_SIZE);
    QvSetMetric(program.settings, GridLines, TRUE);
    Frame_SaveLayout(program.frameState);
    stored.Load();
    EXPECT_EQ(stored.Visible().size(), theirs.Visible().size());
    EXPECT_EQ(QvGetMetric(program.settings, SortColumn), DWORD{COLUMN_SIZE});
    EXPECT_TRUE(QvGetMetric(program.settings, GridLines));
}

TEST_F(PoolPane, AFloatingListTakesFilesBehindABox) {
    Pane* const pane = Frame_FindPaneById(program.frameState, PANE_FILES);
    Pane_ChangeMode(*pane, PANE_FLOATING);
    Serve();
    const HWND list = pane->window;
    EnableWindow(list, FALSE);
    RECT place;
    GetWindowRect(list, &place);
    OpenList files{{.path = "C:\\a.mpg"}};
    EXPECT_NE(DragDrop_Over(program.frameState, files, {place.left + 50, place.top + 100}), IDC_NO);
    EnableWindow(list, TRUE);
}

TEST_F(PoolPane, AFilmThatIsGoneLacksNoPlayer) {
    static std::string said;
    QvMsgBoxSetHook([](void*, HWND, LPCSTR text, LPCSTR, UINT) { return said = text, LONG{IDOK}; }, nullptr);
    Add({"a.mpg"});
    Click("a.mpg");
    Run(PlaySource);
    QvMsgBoxSetHook(nullptr, nullptr);
    EXPECT_EQ(said, "File /films of a long winter at the sea/a.mpg could not be opened.");
}

TEST_F(PoolPane, ADesktopThatLooksLongForAPlayerHoldsUpNothing) {
    const TestFolder folder;
    folder.Write("a.mpg", "a");
    const DesktopOpener opener;
    opener.AnswerWith(3, "until [ -e '" + folder.Native("found") + "' ]; do sleep 0.05; done");
    static std::string said;
    QvMsgBoxSetHook([](void*, HWND, LPCSTR text, LPCSTR, UINT) { return said = text, LONG{IDOK}; }, nullptr);
    Add({"a.mpg"});
    Click("a.mpg");
    MediaPool_Items()[0]->outputPath = folder.Path("a.mpg");
    Run(PlayDestination);
    folder.Write("found", "none");
    EXPECT_TRUE(Await([] { return Serve(), !said.empty(); }));
    QvMsgBoxSetHook(nullptr, nullptr);
    EXPECT_EQ(said, ProgramText(TEXT_NOPLAYER));
}

TEST_F(PoolPane, MoreFilesThanTheDialogHoldsEndWithAMessage) {
    const TestFolder folder;
    folder.Write("a.mpg", "a");
    folder.Write("b.mpg", "b");
    lstrcpyn(preferences.lastMediaFolder, folder.Path("").c_str(), sizeof preferences.lastMediaFolder);
    std::string paths(folder.Path("a.mpg").size() + 2, '\0');  // for one of them
    QVFILE_DLG_PARAMS parameters{
        .title = "Add Media", .flags = QVFILEDLG_SEVERAL, .room = static_cast<DWORD>(paths.size())};
    bool isTold = false;
    user::Key('A', {VK_CONTROL});
    user::Key(VK_RETURN);
    user::Then([&] {
        const HWND box = GetForegroundWindow();
        isTold = box != program.frame && !GetDlgItem(box, FILEDIALOG_NAMEFIELD);
        user::SavePicture(box, "too_many_files");
    });
    user::Key(VK_RETURN);
    EXPECT_EQ(Project_FileOpenDlg(program.frame, paths.data(), &parameters, nullptr), 1);
    EXPECT_TRUE(isTold);
}
