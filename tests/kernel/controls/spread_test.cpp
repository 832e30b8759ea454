#include "tests/kernel/controls/spread_fixture.h"

#include <cstring>

#include "platform/base/memory.h"
#include "platform/controls/edit.h"
#include "platform/controls/tooltip.h"
#include "platform/screen/image_list.h"
#include "platform/shell/clipboard.h"
#include "platform/window/dialog.h"

using testing::Each;
using testing::ElementsAre;
using testing::Pair;
using testing::SizeIs;

namespace {

constexpr DWORD Lines = QVSPS_HORZLINES | QVSPS_VERTLINES | QVSPS_SOLIDLINES;
constexpr DWORD ListStyle =
    QVSPS_SIZECOLUMNS | QVSPS_ROWSELECT | QVSPS_MULTIROW | QVSPS_DRAGROWS | QVSPS_DRAGCOLUMNS | QVSPS_FILLLASTCOLUMN;
constexpr DWORD ListOptions =
    QVSPO_DRAGCURSOR | QVSPO_DRAGSELECTION | QVSPO_LIST | QVSPO_MULTIRANGE | QVSPO_CLICKTHROUGH;
constexpr DWORD SheetStyle = QVSPS_SIZECOLUMNS | QVSPS_EDIT | QVSPS_CELLSELECT | QVSPS_MULTIROW | QVSPS_MULTICOLUMN |
                             QVSPS_FILLLASTCOLUMN | Lines;

}  // namespace

LRESULT GridTest::Do(const QVSPREADRANGE& range, const UINT* format, void* data, UINT command) {
    if (range.firstRow >= files.size()) return 0;
    switch (command) {
        case WM_COPY:
        case WM_CUT: {
            const std::string& text = files[range.firstRow].name;
            const HGLOBAL block = GlobalAlloc(GMEM_MOVEABLE, text.size() + 1);
            std::memcpy(block, text.c_str(), text.size() + 1);
            commands.push_back("render " + std::to_string(*format));
            return reinterpret_cast<LRESULT>(block);
        }
        case WM_PASTE:
            files[range.firstRow].name = static_cast<const char*>(static_cast<QVSPREADPASTE*>(data)->data);
            return QVSPREDRAW_CELL;
        case WM_CLEAR:
            files[range.firstRow].name.clear();
            return QVSPREDRAW_CELL;
        default:
            return 0;
    }
}

/// The list of files: whole rows, of which several can be picked, dragged and sorted.
class FileList : public GridTest {
protected:
    void SetUp() override {
        GridTest::SetUp();
        AddFiles(10000);
        CreateGrid(ListStyle, ListOptions, 4);
    }
};

/// Cells that are edited.
class Sheet : public GridTest {
protected:
    void SetUp() override {
        GridTest::SetUp();
        AddFiles(40);
        CreateGrid(SheetStyle, 0);
    }
    std::string Typed() const {
        char text[100] = "";
        GetWindowText(Box(), text, sizeof text);
        return text;
    }
    HWND Box() const { return reinterpret_cast<HWND>(Send(QVSPM_GETEDITWINDOW)); }
};

TEST_F(FileList, IsSortedByAClickOnATitle) {
    Click(TitleAt(Name));
    user::ServeMessages();
    EXPECT_EQ(files.front().name, "harbour 00000");
    SavePicture("sorted");
    Click(TitleAt(Name));  // so soon after the first that it is a double-click
    user::ServeMessages();
    EXPECT_EQ(files.front().name, "wind 09999");
    SavePicture("sorted backwards");
    EXPECT_EQ(CountOf(QVSPN_SELCHANGE), 0);
}

TEST_F(GridTest, WithoutRowsHasItsFocusFrameOnlyWhereItEnds) {
    CreateGrid(ListStyle, ListOptions);
    MoveWindow(grid, 8, 8, 624, 200, TRUE);
    SetFocus(grid);
    user::ServeMessages();
    constexpr int End = 200 - 3;
    ASSERT_NE(user::PixelAt(grid, 100, End), 0xFFFFFFu);
    MoveWindow(grid, 8, 8, 624, 300, TRUE);
    user::ServeMessages();
    EXPECT_EQ(user::PixelAt(grid, 100, End), 0xFFFFFFu);
}

TEST_F(FileList, HasColumnsThatAreSizedMovedHiddenAndMeasured) {
    const POINT divider = DividerAt(Name);
    const short before = columns[Name].pixelWidth;
    user::MoveTo(grid, divider.x, divider.y);
    user::Press();
    user::MoveTo(grid, divider.x + 40, divider.y + 50);
    user::Then([&] { SavePicture("sized"); });
    user::Key(VK_ESCAPE);
    user::Release();
    user::ServeMessages();
    EXPECT_EQ(columns[Name].pixelWidth, before) << "Esc leaves it as it was";
    const std::uint32_t cells = user::PixelAt(grid, divider.x + 40, 200);

    user::Drag(grid, divider, {divider.x + 40, divider.y});
    user::ServeMessages();
    EXPECT_NEAR(columns[Name].pixelWidth, before + 40, 1);
    EXPECT_EQ(cells, 0xFFFFFFu) << "the line is gone";

    user::DoubleClick(grid, DividerAt(Status).x, divider.y);
    user::ServeMessages();
    SavePicture("measured");
    EXPECT_GT(columns[Status].pixelWidth, 150) << "wide enough for the longest status";

    user::Drag(grid, TitleAt(Length), TitleAt(Name));
    user::ServeMessages();
    EXPECT_EQ(lastDrop.draggedColumn, Length);
    EXPECT_EQ(lastDrop.column, Name);
    const QVSPREADRANGE moved{QVSPREAD_ALL, Length, QVSPREAD_ALL, Length};
    Send(QVSPM_MOVECOLUMNS, Name, &moved);
    EXPECT_EQ(columns[1].title, 18);

    user::Drag(grid, TitleAt(Size), {300, -40});
    user::ServeMessages();
    EXPECT_EQ(lastDrop.column, QVSPREAD_ALL) << "dropped outside";
    EXPECT_EQ(lastDrop.draggedColumn, Size);
    EXPECT_EQ(CountOf(QVSPN_COLUMNCLICK), 0);

    const POINT title = TitleAt(Name);
    user::Drag(grid, title, {title.x + 6, title.y + 2});
    user::ServeMessages();
    EXPECT_EQ(CountOf(QVSPN_COLUMNCLICK), 1) << "no hand is quite still";
    user::Drag(grid, title, {title.x + 25, title.y});
    user::ServeMessages();
    EXPECT_EQ(CountOf(QVSPN_COLUMNCLICK), 1) << "taken up and put back";
}

TEST_F(FileList, NumbersItsRowsReadablyToTheLastDigit) {
    Send(QVSPM_SETTOPROW, 8880);
    user::ServeMessages();
    const auto numberOf = [&](DWORD row) {
        std::vector<std::uint32_t> pixels;
        const POINT cell = At(row, Mark);
        for (int y = cell.y - 6; y < cell.y + 6; ++y)
            for (int x = 2; x < cell.x - columns[Mark].pixelWidth / 2 - 2; ++x)
                pixels.push_back(user::PixelAt(grid, x, y));
        return pixels;
    };
    EXPECT_TRUE(numberOf(8887) != numberOf(8888));
}

TEST_F(FileList, FitsItsColumnsAsTheirDividersDo) {
    user::DoubleClick(grid, DividerAt(Status).x, DividerAt(Status).y);
    user::ServeMessages();
    const short fitting = columns[Status].pixelWidth;
    user::Drag(grid, DividerAt(Status), {DividerAt(Status).x - 60, DividerAt(Status).y});
    Send(QVSPM_SETSTYLE, ListStyle | QVSPS_TOOLTIPS);
    const auto isTipShown = [&] {
        Click(At(2, Status));
        user::ServeMessages();
        const HWND tip = FindWindow(TOOLTIPS_CLASS, nullptr);
        return tip && IsWindowVisible(tip);
    };
    EXPECT_TRUE(isTipShown());
    EXPECT_EQ(CurrentColumn(), QVSPREAD_ALL) << "rows are selected whole, with tips as without";
    Send(QVSPM_FITCOLUMNS, QVSPREAD_ALL);
    EXPECT_EQ(columns[Status].pixelWidth, fitting);
    EXPECT_FALSE(isTipShown());
}

TEST_F(FileList, SelectsRowsByMouseAndKeyboardTogether) {
    char text[4] = "?";
    EXPECT_EQ(Send(QVSPM_GETCELLTEXT, sizeof text, text), 0);
    EXPECT_STREQ(text, "") << "a row has no text of its own";
    Click(At(2, Name));
    ClickHolding(VK_SHIFT, At(5, Status));
    ClickHolding(VK_CONTROL, At(8, Name));
    user::ServeMessages();
    EXPECT_THAT(Rows(), ElementsAre(Pair(2, 5), Pair(8, 8)));
    EXPECT_EQ(CurrentRow(), 8u);
    SavePicture("selected");

    ClickHolding(VK_CONTROL, At(3, Name));  // out of the middle
    user::ServeMessages();
    EXPECT_THAT(Rows(), ElementsAre(Pair(2, 2), Pair(8, 8), Pair(4, 5)));

    Click(At(10, Name));
    user::Key(VK_DOWN, {VK_SHIFT});
    user::Key(VK_DOWN, {VK_SHIFT});
    user::Key(VK_UP, {VK_SHIFT});
    user::ServeMessages();
    EXPECT_THAT(Rows(), ElementsAre(Pair(10, 11)));
    user::Key(VK_END, {VK_SHIFT});
    user::ServeMessages();
    EXPECT_THAT(Rows(), ElementsAre(Pair(10, 9999)));
    EXPECT_EQ(Send(QVSPM_GETTOPROW), 9999 - 19);

    user::Key(VK_HOME);
    user::Key(VK_UP);  // there is nothing above
    user::Key(VK_RIGHT);
    user::ServeMessages();
    EXPECT_THAT(Rows(), ElementsAre(Pair(0, 0)));
    user::Key(VK_NEXT);
    user::ServeMessages();
    EXPECT_EQ(CurrentRow(), 19u);
    user::Key(VK_DOWN, {VK_CONTROL});
    user::ServeMessages();
    EXPECT_EQ(CurrentRow(), 20u);
    EXPECT_THAT(Rows(), ElementsAre(Pair(19, 19))) << "Ctrl only moves";
    SavePicture("current row beside the selection");

    user::Key(VK_HOME);
    user::Key(VK_DOWN, {VK_SHIFT});
    user::Key(VK_UP, {VK_CONTROL});
    user::ServeMessages();
    EXPECT_THAT(Rows(), ElementsAre(Pair(0, 1)));
    user::Key(VK_HOME);
    user::ServeMessages();
    EXPECT_THAT(Rows(), ElementsAre(Pair(0, 0))) << "though the current row stays where it is";
}

TEST_F(FileList, DragsTheSelectionAndLeavesItToTheMenu) {
    Click(At(2, Name));
    ClickHolding(VK_SHIFT, At(4, Name));
    dragAnswer = 1;  // the window takes it over, and carries it out of the grid
    user::Drag(grid, At(3, Name), {-50, 100});
    user::ServeMessages();
    EXPECT_EQ(CountOf(QVSPN_BEGINDRAG), 1);
    EXPECT_EQ(CountOf(QVSPN_ROWSDROPPED), 0);
    EXPECT_THAT(Rows(), ElementsAre(Pair(2, 4)));

    dragAnswer = 0;  // the grid goes on by itself
    user::Drag(grid, At(3, Name), At(9, Name));
    user::ServeMessages();
    EXPECT_THAT(notices, testing::Contains(Notice{QVSPN_ROWSDROPPED, 9, Name}));

    user::RightClick(grid, At(3, Name).x, At(3, Name).y);
    user::ServeMessages();
    EXPECT_THAT(Rows(), ElementsAre(Pair(2, 4)));
    EXPECT_EQ(notices.back().code, QVSPN_RCLICK);

    user::Drag(grid, At(7, Name), At(9, Name));  // the press itself selects
    user::ServeMessages();
    EXPECT_THAT(Rows(), ElementsAre(Pair(7, 7)));
    EXPECT_EQ(CountOf(QVSPN_BEGINDRAG), 3);

    Click(At(4, Name));
    user::ServeMessages();
    EXPECT_THAT(Rows(), ElementsAre(Pair(4, 4)));
}

TEST_F(FileList, PaintsOnlyWhatScrollingUncovers) {
    user::MoveTo(grid, 200, 200);
    user::Wheel(-1);
    user::ServeMessages();
    EXPECT_EQ(Send(QVSPM_GETTOPROW), 3);
    EXPECT_THAT(painted, testing::AllOf(SizeIs(testing::Le(6)), Each(testing::Ge(20u))));
    SavePicture("scrolled");

    painted.clear();
    Send(WM_VSCROLL, SB_PAGEDOWN);
    Send(WM_VSCROLL, SB_PAGEUP);
    Send(WM_VSCROLL, MAKEWPARAM(SB_THUMBTRACK, 7000));
    user::ServeMessages();
    EXPECT_EQ(Send(QVSPM_GETTOPROW), 7000);
    EXPECT_THAT(painted, testing::AllOf(SizeIs(testing::Le(22)), Each(testing::Ge(7000u))));
}

TEST_F(FileList, StaysInTouchWhenRowsComeAndGo) {
    user::Key(VK_END);
    user::ServeMessages();
    files.resize(12);
    Send(QVSPM_REQUERYROWS);
    user::ServeMessages();
    EXPECT_EQ(CurrentRow(), 11u);
    EXPECT_EQ(Send(QVSPM_GETTOPROW), 0);
    EXPECT_FALSE(GetWindowLong(grid, GWL_STYLE) & WS_VSCROLL);
    SavePicture("few rows");

    files.clear();
    Send(QVSPM_REQUERYROWS);
    user::Key(VK_DOWN);
    user::Key(VK_END, {VK_SHIFT});
    Click({200, 100});
    user::ServeMessages();
    EXPECT_EQ(CurrentRow(), 0u);
    SavePicture("empty");

    whenNotified = [this] { DestroyWindow(grid); };
    AddFiles(3);
    Send(QVSPM_REQUERYROWS);
    Click(At(2, Name));
    user::ServeMessages();
    EXPECT_FALSE(IsWindow(grid)) << "closed by the handler of its own notification";
}

TEST_F(Sheet, IsEditedFromTheFirstCharacterOn) {
    Click(At(2, Name));
    user::Type("Winter");
    user::ServeMessages();
    EXPECT_EQ(Typed(), "Winter");
    SavePicture("edited");
    user::Wheel(-1);
    user::ServeMessages();
    EXPECT_FALSE(IsWindowVisible(Box())) << "its cell is out of view";
    user::Wheel(1);
    user::Type("s");
    user::Key(VK_DOWN);
    user::ServeMessages();
    EXPECT_EQ(files[2].name, "Winters");
    EXPECT_EQ(CurrentRow(), 3u);
    EXPECT_EQ(CountOf(QVSPN_CELLEDITED), 1);

    user::Type("x");
    user::Key(VK_ESCAPE);
    user::ServeMessages();
    EXPECT_EQ(files[3].name, "waves 00003");
    EXPECT_EQ(GetFocus(), grid);

    user::Key(VK_SPACE);
    user::ServeMessages();
    EXPECT_EQ(Typed(), "waves 00003") << "opened, not replaced by a blank";
    user::Key(VK_ESCAPE);

    editAnswer = -1;
    user::Key(VK_F2);
    user::ServeMessages();
    EXPECT_FALSE(IsWindowVisible(Box()));
    editAnswer = 0;
    user::DoubleClick(grid, At(5, Name).x, At(5, Name).y);
    user::Type("y");
    user::Then([&] { SetFocus(parent); });  // as a click on another control does
    user::ServeMessages();
    EXPECT_EQ(files[5].name, "y");
    EXPECT_EQ(notices.back().code, QVSPN_CELLEDITED);
    SetFocus(Box());  // by a dialog that remembers who had it
    EXPECT_EQ(GetFocus(), grid);

    files[5].name.assign(2000, 'a');
    Click(At(5, Name));
    user::Key(VK_F2);
    user::Key(VK_END);
    user::Key(VK_BACK);
    user::Key(VK_RETURN);
    user::ServeMessages();
    EXPECT_THAT(files[5].name, SizeIs(1999)) << "only what is typed has a limit";

    Click(At(5, Status));  // not editable
    user::Type("z");
    user::ServeMessages();
    EXPECT_FALSE(IsWindowVisible(Box()));
}

TEST_F(Sheet, TellsInputMethodsWhereTheFirstLettersAreTyped) {
    Click(At(2, Name));
    user::ServeMessages();
    POINT caret{};
    GetCaretPos(&caret);
    EXPECT_NEAR(caret.y, At(2, Name).y - rowHeight / 2, 1);
    EXPECT_NEAR(caret.x, At(2, Name).x - columns[Name].pixelWidth / 2, 2);
}

TEST_F(Sheet, KeepsTheArrowKeysFromItsDialog) {
    EXPECT_TRUE(Send(WM_GETDLGCODE, VK_DOWN) & DLGC_WANTARROWS);
    EXPECT_FALSE(Send(WM_GETDLGCODE, VK_RETURN) & DLGC_WANTALLKEYS);
}

TEST_F(Sheet, ClosesWheneverItsOwnerWants) {
    const auto layout = columns;
    const POINT cell = At(2, Name), below = At(3, Name), title = TitleAt(Name), box = At(2, Mark);
    const POINT divider = DividerAt(Name);
    const HWND other = CreateWindow("BUTTON", "", WS_CHILD | WS_VISIBLE, 0, 0, 5, 5, parent, nullptr, nullptr, nullptr);
    const struct {
        UINT notice;
        std::function<void()> act;
    } cases[] = {
        {QVSPN_KILLFOCUS, [&] { SetFocus(other); }},
        {QVSPN_CELLEDITED, [&] { Click(below); }},
        {QVSPN_CELLEDITED, [&] { Click(divider); }},
        {QVSPN_CURRENTCELL, [&] { user::Key(VK_DOWN); }},
        {QVSPN_SELCHANGE, [&] { user::Key(VK_DOWN, {VK_SHIFT}); }},
        {QVSPN_COLUMNHEADERDBLCLK, [&] { user::DoubleClick(grid, title.x, title.y); }},
        {QVSPN_BUTTONDOWN, [&] { Click(box); }},
        {QVSPN_BUTTONCLICK, [&] { Click(box); }},
    };
    for (const auto& [notice, act] : cases) {
        DestroyWindow(grid);
        columns = layout;
        AddFiles(40);
        CreateGrid(SheetStyle | QVSPS_TOOLTIPS, 0);
        Click(cell);
        user::Type("Winter");
        user::ServeMessages();
        ASSERT_TRUE(IsWindowVisible(Box()));
        closesAt = notice;
        act();
        user::ServeMessages();
        EXPECT_FALSE(IsWindow(grid)) << notice;
        closesAt = 0;
    }
}

TEST_F(Sheet, LeavesThePointerToABoxThatAPressBringsUp) {
    Click(At(2, Name));
    user::Type("Winter");
    user::ServeMessages();
    whenNotified = [&] { MessageBox(parent, "This name is taken.", "", MB_OK); };
    Click(At(3, Name));
    user::Key(VK_RETURN);
    user::MoveTo(grid, At(6, Length).x, At(6, Length).y);
    user::ServeMessages();
    EXPECT_EQ(files[2].name, "Winter");
    EXPECT_NE(GetCapture(), grid) << "the button is up";
    EXPECT_THAT(Ranges(), ElementsAre(QVSPREADRANGE{2, Name, 2, Name}));
}

TEST_F(Sheet, ExtendsItsSelectionUnderTheMouseUntilEsc) {
    Click(At(1, Name));
    const POINT from = At(3, Name), to = At(6, Length);
    user::MoveTo(grid, from.x, from.y);
    user::Press();
    user::MoveTo(grid, to.x, to.y);
    user::Then([&] {
        EXPECT_THAT(Ranges(), ElementsAre(QVSPREADRANGE{3, Name, 6, Length}));
        SavePicture("block");
    });
    user::MoveTo(grid, to.x, 500);  // below the window it scrolls on
    user::Wait(500);
    user::Then([&] {
        EXPECT_GT(Send(QVSPM_GETTOPROW), 4);
        EXPECT_GT(Ranges().front().secondRow, 20u);
    });
    user::Key(VK_ESCAPE);
    user::Release();
    user::ServeMessages();
    EXPECT_THAT(Ranges(), ElementsAre(QVSPREADRANGE{1, Name, 1, Name}));
}

TEST_F(GridTest, SelectsColumnsAlongTheirTitlesAndScrollsToTheRest) {
    AddFiles(3);
    columns[Name].width = columns[Status].width = 320;
    CreateGrid(QVSPS_COLUMNSELECT | QVSPS_MULTICOLUMN, 0);
    const POINT from = TitleAt(Name);
    user::MoveTo(grid, from.x, from.y);
    user::Press();
    user::MoveTo(grid, -5, from.y);
    user::Then([&] { EXPECT_THAT(Ranges(), ElementsAre(QVSPREADRANGE{QVSPREAD_ALL, Name, QVSPREAD_ALL, Mark})); });
    user::MoveTo(grid, 640, from.y);
    user::Wait(800);
    user::Release();
    user::ServeMessages();
    EXPECT_THAT(Ranges(), ElementsAre(QVSPREADRANGE{QVSPREAD_ALL, Name, QVSPREAD_ALL, Type}));
}

TEST_F(GridTest, MovesTheSelectedColumnsTogetherWithTheirSelection) {
    AddFiles(3);
    CreateGrid(QVSPS_COLUMNSELECT | QVSPS_MULTICOLUMN, 0);
    Click(TitleAt(Length));
    user::ServeMessages();
    Send(QVSPM_MOVECOLUMNS, Mark);
    EXPECT_THAT(Ranges(), ElementsAre(QVSPREADRANGE{QVSPREAD_ALL, Mark, QVSPREAD_ALL, Mark}));
    Send(QVSPM_MOVECOLUMNS, columns.size());
    EXPECT_THAT(Ranges(), ElementsAre(QVSPREADRANGE{QVSPREAD_ALL, Type, QVSPREAD_ALL, Type}));
    user::Drag(grid, TitleAt(Status), TitleAt(Length));
    user::ServeMessages();
    Send(QVSPM_MOVECOLUMNS, Mark);
    EXPECT_THAT(Ranges(), ElementsAre(QVSPREADRANGE{QVSPREAD_ALL, Mark, QVSPREAD_ALL, Name}));
}

TEST_F(GridTest, PaintsAfterEachActWhatItWouldPaintAnew) {
    AddFiles(60);
    CreateGrid(QVSPS_ROWSELECT | QVSPS_COLUMNSELECT | QVSPS_MULTIROW, QVSPO_MULTIRANGE, 4);
    MoveWindow(grid, 8, 8, 300, 160, TRUE);
    const auto picture = [&] {
        std::vector<std::uint32_t> pixels;
        for (int y = 0; y < 140; ++y)
            for (int x = 0; x < 280; ++x) pixels.push_back(user::PixelAt(grid, x, y));
        return pixels;
    };
    const auto expectWhole = [&](const char* act) {
        user::ServeMessages();
        const auto shown = picture();
        InvalidateRect(grid, nullptr, TRUE);
        user::ServeMessages();
        EXPECT_TRUE(shown == picture()) << act;
    };
    Click({5, 5});
    expectWhole("everything selected");
    Click(At(1, Name));
    expectWhole("one cell instead");
    Send(QVSPM_SETTOPROW, 30);
    Click(At(31, Mark));
    expectWhole("a cell in another column, with the first one scrolled away");
    Click({5, At(33, Mark).y});
    user::Key(VK_DOWN, {VK_SHIFT});
    user::ServeMessages();
    Send(WM_HSCROLL, SB_LINERIGHT);
    expectWhole("scrolled along two rows");
    Send(WM_HSCROLL, SB_LINELEFT);
    Click(At(32, Mark));
    ClickHolding(VK_CONTROL, At(32, Mark));
    user::ServeMessages();
    ClickHolding(VK_SHIFT, At(32, Mark));
    expectWhole("a cell taken out of the selection and back in");
    EXPECT_THAT(Rows(), ElementsAre(Pair(32, 32)));
    Send(QVSPM_SETSTYLE, Lines);
    Send(QVSPM_SETFROZENCOLUMNS, 1);
    Click(At(32, Name));
    user::ServeMessages();
    Send(WM_HSCROLL, SB_LINERIGHT);
    expectWhole("a cell scrolled away beside the frozen columns");
    files.clear();
    Send(QVSPM_REQUERYROWS);
    user::ServeMessages();
    Send(WM_HSCROLL, SB_LINERIGHT);
    expectWhole("no rows, scrolled");
}

TEST_F(Sheet, ShowsClippedTextsInTips) {
    Send(QVSPM_SETSTYLE, SheetStyle | QVSPS_TOOLTIPS);
    const auto isTipShown = [&] {
        const HWND tip = FindWindow(TOOLTIPS_CLASS, nullptr);
        return tip && IsWindowVisible(tip);
    };
    user::MoveTo(grid, At(2, Status).x, At(2, Status).y);
    user::ServeMessages();
    EXPECT_TRUE(isTipShown());
    files.erase(files.begin());
    Send(QVSPM_REQUERYROWS);
    user::ServeMessages();
    EXPECT_FALSE(isTipShown()) << "another row lies there now";
    files.erase(files.begin(), files.begin() + 3);
    Send(QVSPM_REQUERYROWS);
    user::ServeMessages();
    EXPECT_TRUE(isTipShown());
    user::MoveTo(grid, At(2, Name).x, At(2, Name).y);
    user::ServeMessages();
    EXPECT_FALSE(isTipShown()) << "that one shows its text whole";
    user::MoveTo(grid, At(6, Status).x, At(6, Status).y);
    user::ServeMessages();
    user::MoveTo({5, 5});
    user::PassTime(500);
    EXPECT_FALSE(isTipShown()) << "the pointer has left the grid";
    user::MoveTo(grid, At(6, Status).x, At(6, Status).y);
    user::ServeMessages();
    DestroyWindow(grid);
    EXPECT_FALSE(isTipShown());
}

TEST_F(Sheet, ChecksABoxWithEachClick) {
    Click(At(4, Mark));
    user::ServeMessages();
    EXPECT_TRUE(files[4].isMarked);
    user::DoubleClick(grid, At(4, Mark).x, At(4, Mark).y);
    user::ServeMessages();
    EXPECT_TRUE(files[4].isMarked) << "off and on again";
    SavePicture("checked");

    user::Drag(grid, At(5, Mark), At(8, Name));
    user::ServeMessages();
    EXPECT_FALSE(files[5].isMarked) << "released elsewhere";
}

TEST_F(Sheet, CopiesCutsAndPastesThroughItsSource) {
    constexpr UINT Private = 0x0301;
    formats = {Private, CF_TEXT};
    Click(At(2, Name));
    user::Key('X', {VK_CONTROL});
    user::ServeMessages();
    EXPECT_EQ(files[2].name, "");
    EXPECT_THAT(commands, ElementsAre("render 1", "render 769"));
    EXPECT_EQ(CountOf(QVSPN_COMMANDDONE), 1);
    EXPECT_EQ(CountOf(QVSPN_CHANGED), 1);

    user::CopyElsewhere("From outside");
    user::Key(VK_DOWN);
    user::Key('V', {VK_CONTROL});
    user::ServeMessages();
    EXPECT_EQ(files[3].name, "From outside");

    formats.clear();
    user::Key('V', {VK_CONTROL});
    user::Key(VK_DOWN);
    user::ServeMessages();
    EXPECT_EQ(files[4].name, "wind 00004");
    EXPECT_EQ(Send(QVSPM_GETCOMMANDSTATE), 0);
}

TEST_F(Sheet, StepsOverHiddenColumns) {
    columns[Status].width = 0;
    QVSPREADLAYOUT layout{};
    Send(QVSPM_GETCOLUMNS, 0, &layout);
    Send(QVSPM_SETCOLUMNS, 0, &layout);
    Click(At(1, Name));
    user::Key(VK_RIGHT);
    user::ServeMessages();
    EXPECT_EQ(CurrentColumn(), Length);
    user::Key(VK_TAB, {VK_SHIFT});
    user::ServeMessages();
    EXPECT_EQ(CurrentColumn(), Name);
    user::Key(VK_END);
    user::Key(VK_TAB);  // there is no next row
    user::ServeMessages();
    EXPECT_EQ(CurrentRow(), 39u);
    EXPECT_EQ(CurrentColumn(), Mark);

    for (_spreadcol& column : columns) column.width = 0;
    Send(QVSPM_SETSTYLE, SheetStyle & ~QVSPS_FILLLASTCOLUMN);
    Send(QVSPM_SETCOLUMNS, 0, &layout);
    user::Key(VK_TAB);
    user::ServeMessages();
    EXPECT_EQ(CurrentColumn(), Mark) << "there is no column to go to";
}

TEST_F(Sheet, FindsItsScrollBarsAtEverySize) {
    // Shares that a user has dragged a little too wide: beside a vertical bar they fit, without one they don't.
    columns = {{.width = -550}, {.width = -500}};
    const QVSPREADLAYOUT layout{2, 2, 0, columns.data(), Titles};
    Send(QVSPM_SETSTYLE, SheetStyle & ~QVSPS_FILLLASTCOLUMN);
    Send(QVSPM_SETCOLUMNS, 0, &layout);
    files.resize(5);
    Send(QVSPM_REQUERYROWS);
    const int rowsEnd = 6 * rowHeight;
    for (int width = 10; width < 80; ++width)
        for (int height = rowsEnd - 5; height < rowsEnd + 25; ++height)
            SetWindowPos(grid, nullptr, 0, 0, width, height, SWP_NOMOVE);
    EXPECT_TRUE(IsWindow(grid));
}

TEST_F(Sheet, AnswersItsMessages) {
    char text[4];
    Send(QVSPM_SETCURRENTCELL, 2, DWORD{Name});
    EXPECT_EQ(Send(QVSPM_GETCELLTEXT, sizeof text, text), 18);
    EXPECT_STREQ(text, "old");
    EXPECT_EQ(Send(QVSPM_SETCURRENTCELL, 99999, DWORD{Name}), MAKELONG(0, Name));
    EXPECT_EQ(Send(QVSPM_SETCURRENTCELL, 500, DWORD{77}), MAKELONG(39, Type));
    EXPECT_EQ(Send(QVSPM_SETSORTINDICATOR, 1, DWORD{77}), 6);

    QVSPREADVIEW view{3, Name, 6, Status, 2, 0};
    Send(QVSPM_SETVIEWSTATE, sizeof view, &view);
    QVSPREADVIEW stored{};
    EXPECT_EQ(Send(QVSPM_GETVIEWSTATE, sizeof stored, &stored), LRESULT{sizeof stored});
    EXPECT_EQ(std::memcmp(&view, &stored, sizeof view), 0);
    QVSPREADEXTENT extent{};
    EXPECT_EQ(Send(QVSPM_GETSELECTION, QVSPSELECTION_EXTENT, &extent), 1);
    EXPECT_EQ(extent.rows, 4u);
    EXPECT_EQ(extent.columns, 2u);

    QVSPREADRANGE ranges[2]{};
    QVSPREADSELECTION state{.count = 1, .ranges = ranges};
    EXPECT_EQ(Send(QVSPM_GETSELECTIONSTATE, 0, &state), 0) << "one more than needed";
    state.count = 2;
    EXPECT_EQ(Send(QVSPM_GETSELECTIONSTATE, 0, &state), 1);
    EXPECT_EQ(ranges[0], (QVSPREADRANGE{3, Name, 6, Status}));

    // Locked, it keeps its picture and asks for nothing.
    Send(QVSPM_SETREDRAWLOCK, TRUE);
    painted.clear();
    InvalidateRect(grid, nullptr, FALSE);
    user::ServeMessages();
    EXPECT_TRUE(painted.empty());
    Send(QVSPM_SETREDRAWLOCK, FALSE);
    user::ServeMessages();
    EXPECT_FALSE(painted.empty());

    Send(QVSPM_SETTOPROW, 5);
    user::ServeMessages();
    painted.clear();
    Send(QVSPM_REDRAWCELL, 0, static_cast<DWORD>(MAKELONG(Name, QVSPREDRAW_COLUMN)));
    user::ServeMessages();
    EXPECT_FALSE(painted.empty()) << "the change was in a row out of view";

    EnableWindow(grid, FALSE);
    SavePicture("disabled");
}

TEST_F(GridTest, GivesPicturesAndTheirTextsRoomInFittedColumns) {
    constexpr LONG Picture = 80;
    static HIMAGELIST images;
    images = ImageList_Create(Picture, 16, ILC_COLOR32, 1, 0);
    const QVSPREADCONTROL atRightEnd{QVSPCONTROL_BUTTON, 0x2, 0, images, Picture, 0, 0, 0, nullptr};
    columns = {{.width = 8, .flags = QVSPCOL_IMAGE | QVSPCOL_CENTER},
               {.width = 8, .flags = QVSPCOL_IMAGE | QVSPCOL_RIGHT},
               {.width = 8, .flags = QVSPCOL_LEFT, .control = &atRightEnd}};
    CreateGrid(0, 0);
    QVSPREADSOURCE source{.rowCount = 1, .GetCell = [](QVSPREADSOURCE* own, DWORD, DWORD column, DWORD) {
                              own->cell = {.text = "Beside", .length = column ? 6 : 0, .images = images};
                              return &own->cell;
                          }};
    Send(QVSPM_SETSOURCE, 0, &source);
    Send(QVSPM_FITCOLUMNS, QVSPREAD_ALL);
    SIZE text{};
    QvGetTextExtent(QvGetUIFont(QVFONT_UI), "Beside", 6, &text);
    EXPECT_GT(columns[0].pixelWidth, Picture);
    EXPECT_GT(columns[1].pixelWidth, Picture + text.cx);
    EXPECT_GT(columns[2].pixelWidth, Picture + text.cx);
    DestroyWindow(grid);
    ImageList_Destroy(images);
}
