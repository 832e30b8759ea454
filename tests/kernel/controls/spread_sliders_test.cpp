#include <gmock/gmock.h>

#include <cstdlib>
#include <functional>
#include <string>
#include <vector>

#include "kernel/controls/fader.h"
#include "kernel/controls/spread/spread.h"
#include "kernel/controls/trackbar.h"
#include "kernel/ui/ui_resources.h"
#include "platform/window/headless.h"

namespace {

/// A grid of levels: a Fader, a Spinner and a Trackbar for each row.
class SliderCells : public testing::Test {
protected:
    enum Column : DWORD { Name, Gain, Depth, Pan };
    static constexpr LONG TextWidth = 20;

    void SetUp() override {
        user::StartHeadless();
        grid = CreateWindow(QVSPREAD_CLASS, "",
                            WS_POPUP | WS_VISIBLE | QVSPS_CELLSELECT | QVSPS_HORZLINES | QVSPS_VERTLINES, 100, 100, 560,
                            200, nullptr, nullptr, nullptr, nullptr);
        const QVSPREADLAYOUT layout{4, 4, 0, columns, "Name\0Gain\0Depth\0Pan"};
        QVSPREADHEADER header{.flags = QVSPHEADER_NOAPPENDROW, .numberLimit = QVSPREAD_MAXINDEX, .extraRowHeight = 2};
        SendMessage(grid, QVSPM_SETCOLUMNS, 0, &layout);
        SendMessage(grid, QVSPM_SETHEADEROPTIONS, 0, &header);
        headerHeight = header.columnHeaderHeight;
        const QVSPREADSOURCE source{
            .client = {this},
            .GetRowCount = [](QVSPREADSOURCE* s) { return Test(s).rows; },
            .GetCell = [](QVSPREADSOURCE* s, DWORD row, DWORD column, DWORD) { return Test(s).Cell(s, row, column); },
            .SetText = [](QVSPREADSOURCE* s, DWORD row, DWORD column, DWORD,
                          LPCSTR text) { return Test(s).Take(row, column, text); }};
        SendMessage(grid, QVSPM_SETSOURCE, 0, &source);
        SetFocus(grid);
        user::ServeMessages();
    }
    void TearDown() override { DestroyWindow(grid); }

    /// A point of a cell, from its right end.
    POINT At(DWORD row, DWORD column, LONG fromRight) const {
        LONG x = 0;
        for (DWORD i = 0; i <= column; ++i) x += columns[i].pixelWidth;
        return {x - fromRight, headerHeight + static_cast<LONG>(row) * rowHeight + rowHeight / 2};
    }

    HWND grid = nullptr;
    DWORD rows = 10000;
    LONG headerHeight = 0;
    const LONG rowHeight = QvGetUIFontSize(QVFONT_UI)->cy + 5;
    LONG values[4] = {0, 50, 50, 50};  ///< of row 2
    std::vector<std::string> taken;
    std::function<void()> whenTaken;

private:
    static SliderCells& Test(QVSPREADSOURCE* source) { return *static_cast<SliderCells*>(source->client[0]); }

    QVSPREADCELL* Cell(QVSPREADSOURCE* source, DWORD row, DWORD column) {
        const LONG value = row == 2 ? values[column] : static_cast<LONG>(row * 10 % 101);
        source->cell.value = value;
        source->cell.length = std::snprintf(source->text, QVSPREAD_TEXTSIZE, column ? "%d" : "Track %d",
                                            column ? value : static_cast<int>(row) + 1);
        return &source->cell;
    }
    DWORD Take(DWORD row, DWORD column, LPCSTR text) {
        taken.push_back(std::to_string(row) + "." + std::to_string(column) + "=" + text);
        if (row == 2) values[column] = std::atoi(text);
        if (whenTaken) whenTaken();
        return QVSPREDRAW_CELL;
    }

    static void ValueText(QVSPREADSOURCE*, DWORD, LONG value, LPSTR text, LONG size) {
        std::snprintf(text, static_cast<std::size_t>(size), "%d", value);
    }

    const QVSPREADCONTROL gain{QVSPCONTROL_FADER, 0, 100, nullptr, 50, 0, TextWidth, 0, ValueText};
    const QVSPREADCONTROL depth{QVSPCONTROL_SPINNER, 0, 100, nullptr, 0x0001, 13, 1, 10, ValueText};
    const QVSPREADCONTROL pan{QVSPCONTROL_TRACKBAR, 0, 100, nullptr, 50, 0, TextWidth, 1, ValueText};
    _spreadcol columns[4]{{96, 0, QVSPCOL_LEFT, 0, 0, nullptr},
                          {160, 0, QVSPCOL_LEFT, 5, 0, &gain},
                          {80, 0, QVSPCOL_RIGHT, 10, 0, &depth},
                          {160, 0, QVSPCOL_RIGHT, 16, 0, &pan}};
};

}  // namespace

TEST_F(SliderCells, WriteWhatTheUserDoes) {
    const struct {
        const char* name;
        std::function<void()> acts;
        std::vector<std::string> taken;
    } rows[] = {
        {"Fader, dragged to its end",
         [&] { user::Drag(grid, At(2, Gain, 49), At(2, Gain, 0)); },
         {"2.1=50", "2.1=80", "2.1=100", "2.1=100"}},
        {"Fader, beside the thumb", [&] { user::Click(grid, At(2, Gain, 10).x, At(2, Gain, 10).y); }, {"2.1=60"}},
        {"Trackbar, dragged to its end",
         [&] { user::Drag(grid, At(2, Pan, 90), At(2, Pan, 0)); },
         {"2.3=100", "2.3=100"}},
        {"Trackbar, double click",
         [&] {
             values[Pan] = 51;
             user::DoubleClick(grid, At(2, Pan, 90).x, At(2, Pan, 90).y);
         },
         {"2.3=51", "2.3=50"}},
        {"Spinner, held",
         [&] {
             user::Click(grid, At(2, Depth, 40).x, At(2, Depth, 40).y);
             user::MoveTo(grid, At(2, Depth, 8).x, At(2, Depth, 8).y - 5);
             user::Press();
             user::Wait(300);
             user::Release();
         },
         {"2.2=51", "2.2=52"}},
        {"Esc",
         [&] {
             const POINT from = At(2, Pan, 90);
             user::MoveTo(grid, from.x, from.y);
             user::Press();
             user::MoveTo(grid, from.x + 300, from.y);
             user::Key(VK_ESCAPE);
             user::Release();
         },
         {"2.3=100", "2.3=50"}},
    };
    for (const auto& row : rows) {
        values[Gain] = values[Depth] = values[Pan] = 50;
        SendMessage(grid, QVSPM_REQUERYROWS, 0, 0);
        user::ServeMessages();
        taken.clear();
        row.acts();
        user::ServeMessages();
        EXPECT_EQ(taken, row.taken) << row.name;
    }
}

TEST_F(SliderCells, OutliveWhatTheClientDoesMeanwhile) {
    const std::function<void()> deeds[] = {[&] { SendMessage(grid, QVSPM_REQUERYROWS, 0, 0); },
                                           [&] { SendMessage(grid, QVSPM_FREECELLCONTROLS, 0, 0); },
                                           [&] {
                                               rows = 1;
                                               SendMessage(grid, QVSPM_REQUERYROWS, 0, 0);
                                           },
                                           [&] { DestroyWindow(grid); }};
    for (const auto& deed : deeds)
        for (const Column column : {Gain, Depth, Pan}) {
            TearDown();
            rows = 10000;
            SetUp();
            SendMessage(grid, QVSPM_SETCURRENTCELL, 2, column);
            whenTaken = deed;
            const POINT from = At(2, column, column == Gain ? 49 : column == Pan ? 90 : 8);
            user::Drag(grid, {from.x, from.y - (column == Depth ? 5 : 0)}, {from.x + 20, from.y});
            user::ServeMessages();
            whenTaken = nullptr;
            EXPECT_FALSE(taken.empty());
            taken.clear();
        }
}

TEST_F(SliderCells, MoveWithTheirColumns) {
    const auto pictureOf = [&](DWORD column) {
        std::vector<std::uint32_t> pixels;
        for (LONG fromRight = 4; fromRight < 100; ++fromRight)
            pixels.push_back(user::PixelAt(grid, At(4, column, fromRight).x, At(4, column, fromRight).y));
        return pixels;
    };
    const auto before = pictureOf(Pan);
    const QVSPREADRANGE moved{QVSPREAD_ALL, Pan, QVSPREAD_ALL, Pan};
    SendMessage(grid, QVSPM_MOVECOLUMNS, Gain, &moved);
    user::ServeMessages();
    EXPECT_TRUE(pictureOf(Gain) == before);
}

TEST_F(SliderCells, Look) {
    SendMessage(grid, QVSPM_SETCURRENTCELL, 2, Depth);
    user::ServeMessages();
    user::SavePicture(grid, "grid sliders");
}
