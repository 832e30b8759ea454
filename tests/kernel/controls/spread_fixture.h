#pragma once

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cstring>
#include <functional>
#include <string>
#include <utility>
#include <vector>

#include "kernel/controls/spread/spread.h"
#include "kernel/ui/ui_resources.h"
#include "platform/window/headless.h"

/// A window with a grid over a list of files, and a note of what the grid told.
class GridTest : public testing::Test {
protected:
    struct File {
        std::string name, status, length, size, type;
        bool isMarked = false;
    };
    struct Notice {
        UINT code;
        DWORD row, column;
        bool operator==(const Notice&) const = default;
    };
    enum Column : DWORD { Mark, Name, Status, Length, Size, Type };
    const LONG rowHeight = QvGetUIFontSize(QVFONT_UI)->cy + 5;

    void SetUp() override {
        current_ = this;
        user::StartHeadless();
        ASSERT_TRUE(SpreadInitialize(nullptr, QVSPREAD_CLASS));
        const WNDCLASS description{.lpfnWndProc = ParentProcedure,
                                   .hbrBackground = reinterpret_cast<HBRUSH>(COLOR_BTNFACE + 1),
                                   .lpszClassName = "GridParent"};
        RegisterClass(&description);
        parent = CreateWindow("GridParent", "", WS_POPUP | WS_VISIBLE, 100, 100, 640, 400, nullptr, nullptr, nullptr,
                              nullptr);
    }
    void TearDown() override {
        DestroyWindow(parent);
        UnregisterClass("GridParent", nullptr);
        SpreadTerminate(nullptr, QVSPREAD_CLASS);
        current_ = nullptr;
    }

    void AddFiles(int count) {
        static constexpr const char* Names[] = {"harbour", "interview", "old tape.avi", "waves", "wind"};
        static constexpr const char* States[] = {"Complete", "45% Converted", "The file could not be opened",
                                                 "Pending"};
        for (int i = 0; i < count; ++i) {
            char number[16];
            std::snprintf(number, sizeof number, " %05d", i);
            files.push_back({Names[i % 5] + std::string(number), States[i % 4], "00:02:14", "21.40MB", "MPEG video"});
        }
    }

    HWND CreateGrid(DWORD style, DWORD options, LONG headerDigits = 0) {
        grid = CreateWindowEx(WS_EX_NOPARENTNOTIFY, QVSPREAD_CLASS, "",
                              WS_CHILD | WS_VISIBLE | WS_BORDER | WS_TABSTOP | style, 8, 8, 624, 384, parent,
                              ChildId(7), nullptr, nullptr);
        Send(QVSPM_SETOPTIONS, options);
        QVSPREADLAYOUT layout{static_cast<DWORD>(columns.size()), static_cast<DWORD>(columns.size()), 0, columns.data(),
                              Titles};
        Send(QVSPM_SETCOLUMNS, 0, &layout);
        QVSPREADHEADER header{QVSPHEADER_NOAPPENDROW, QVSPREAD_MAXINDEX, 0, 0, headerDigits, 0, 2};
        Send(QVSPM_SETHEADEROPTIONS, 0, &header);
        QVSPREADSOURCE source{};
        source.client[0] = this;
        source.GetRowCount = [](QVSPREADSOURCE* s) { return static_cast<DWORD>(Test(s).files.size()); };
        source.GetCell = [](QVSPREADSOURCE* s, DWORD row, DWORD column, DWORD) { return Test(s).Cell(s, row, column); };
        source.SetText = [](QVSPREADSOURCE* s, DWORD row, DWORD, DWORD, LPCSTR text) -> DWORD {
            Test(s).files[row].name = text;
            return QVSPREDRAW_CELL;
        };
        source.GetFormats = [](QVSPREADSOURCE* s, const QVSPREADRANGE*, UINT* formats, LONG, UINT) -> DWORD {
            if (formats) std::copy(Test(s).formats.begin(), Test(s).formats.end(), formats);
            return static_cast<DWORD>(Test(s).formats.size());
        };
        source.DoCommand = [](QVSPREADSOURCE* s, const QVSPREADRANGE* range, const UINT* format, void* data,
                              UINT command) { return Test(s).Do(*range, format, data, command); };
        Send(QVSPM_SETSOURCE, 0, &source);
        user::ServeMessages();
        SetFocus(grid);
        user::ServeMessages();
        notices.clear();
        painted.clear();
        return grid;
    }

    LRESULT Send(UINT message, WPARAM wParam = 0, const void* lParam = nullptr) const {
        return SendMessage(grid, message, wParam, lParam);
    }
    LRESULT Send(UINT message, WPARAM wParam, DWORD lParam) const {
        return SendMessage(grid, message, wParam, static_cast<LPARAM>(lParam));
    }

    /// The middle of a cell that is in view.
    POINT At(DWORD row, DWORD column) const {
        LONG x = HeaderWidth();
        for (DWORD i = 0; i < column; ++i) x += columns[i].pixelWidth;
        const auto top = static_cast<DWORD>(Send(QVSPM_GETTOPROW));
        return {x + columns[column].pixelWidth / 2,
                HeaderHeight() + static_cast<LONG>(row - top) * rowHeight + rowHeight / 2};
    }
    POINT TitleAt(DWORD column) const { return {At(0, column).x, HeaderHeight() / 2}; }
    /// On the line that ends a column.
    POINT DividerAt(DWORD column) const {
        return {At(0, column).x - columns[column].pixelWidth / 2 + columns[column].pixelWidth, HeaderHeight() / 2};
    }
    void Click(POINT point) const { user::Click(grid, point.x, point.y); }
    void ClickHolding(int key, POINT point) const {
        user::KeyDown(key);
        Click(point);
        user::KeyUp(key);
    }

    std::vector<QVSPREADRANGE> Ranges() const {
        std::vector<QVSPREADRANGE> ranges(static_cast<std::size_t>(Send(QVSPM_GETRANGECOUNT)));
        Send(QVSPM_GETRANGES, ranges.size(), ranges.data());
        return ranges;
    }
    /// The selected rows of a list, range by range.
    std::vector<std::pair<DWORD, DWORD>> Rows() const {
        std::vector<std::pair<DWORD, DWORD>> rows;
        for (const QVSPREADRANGE& range : Ranges()) rows.emplace_back(std::minmax(range.firstRow, range.secondRow));
        return rows;
    }
    DWORD CurrentRow() const { return LOWORD(static_cast<DWORD>(Send(QVSPM_GETSELECTION))); }
    DWORD CurrentColumn() const { return HIWORD(static_cast<DWORD>(Send(QVSPM_GETSELECTION))); }
    int CountOf(UINT code) const {
        return static_cast<int>(std::count_if(notices.begin(), notices.end(),
                                              [code](const Notice& notice) { return notice.code == code; }));
    }
    void SavePicture(const std::string& name) const { user::SavePicture(parent, "grid " + name); }

    static constexpr char Titles[] = "Force\0Name\0Status\0Length\0Size\0Type";
    std::vector<_spreadcol> columns{{48, 0, QVSPCOL_CENTER | QVSPCOL_BUTTON | QVSPCOL_IMAGESTRIP, 0, 0, nullptr},
                                    {160, 0, QVSPCOL_LEFT | QVSPCOL_EDITABLE, 6, 0, nullptr},
                                    {120, 0, QVSPCOL_LEFT, 11, 0, nullptr},
                                    {72, 0, QVSPCOL_RIGHT, 18, 0, nullptr},
                                    {72, 0, QVSPCOL_RIGHT, 25, 0, nullptr},
                                    {96, 0, QVSPCOL_LEFT, 30, 0, nullptr}};
    std::vector<File> files;
    std::vector<UINT> formats;
    std::vector<std::string> commands;  ///< that the source was asked to carry out
    std::vector<Notice> notices;
    QVSPREADNMDRAG lastDrop{};
    std::vector<DWORD> painted;          ///< the rows whose names were asked for
    std::function<void()> whenNotified;  ///< the next time
    UINT closesAt = 0;                   ///< the notice at which the grid is closed and its data goes
    LRESULT dragAnswer = 0;
    LRESULT editAnswer = 0;
    HWND parent = nullptr;
    HWND grid = nullptr;

private:
    bool isSortedDown = false;

    static GridTest& Test(QVSPREADSOURCE* source) { return *static_cast<GridTest*>(source->client[0]); }

    LONG HeaderWidth() const {
        QVSPREADHEADER header{};
        Send(QVSPM_GETHEADERMETRICS, 0, &header);
        return header.rowHeaderWidth;
    }
    LONG HeaderHeight() const {
        QVSPREADHEADER header{};
        Send(QVSPM_GETHEADERMETRICS, 0, &header);
        return header.columnHeaderHeight;
    }

    QVSPREADCELL* Cell(QVSPREADSOURCE* source, DWORD row, DWORD column) {
        const File& file = files[row];
        const std::string* const texts[] = {nullptr, &file.name, &file.status, &file.length, &file.size, &file.type};
        QVSPREADCELL& cell = source->cell;
        cell = {};
        if (column == Name) painted.push_back(row);
        if (column == Mark) {
            cell.flags = QVSPCELL_BUTTON | (file.isMarked ? QVSPCELL_CHECKED : 0);
        } else {
            cell.text = texts[column]->data();
            cell.length = static_cast<LONG>(texts[column]->size());
        }
        return &cell;
    }

    LRESULT Do(const QVSPREADRANGE& range, const UINT* format, void* data, UINT command);

    static LRESULT ParentProcedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
        if (message == WM_NOTIFY && current_) return current_->Hear(reinterpret_cast<const NMHDR*>(lParam));
        return DefWindowProc(window, message, wParam, lParam);
    }
    LRESULT Hear(const NMHDR* header) {
        const auto& notice = *reinterpret_cast<const QVSPREADNMHDR*>(header);
        notices.push_back({header->code, notice.row, notice.column});
        if (whenNotified) std::exchange(whenNotified, nullptr)();
        if (header->code == closesAt) {
            DestroyWindow(grid);
            files = {};
            columns = {};
            return 0;
        }
        switch (header->code) {
            case QVSPN_COLUMNDROPPED:
                lastDrop = *reinterpret_cast<const QVSPREADNMDRAG*>(header);
                return 0;
            case QVSPN_COLUMNCLICK:
                isSortedDown = !isSortedDown;
                std::sort(files.begin(), files.end(), [this](const File& a, const File& b) {
                    return isSortedDown ? a.name < b.name : b.name < a.name;
                });
                return Send(QVSPM_SETSORTINDICATOR, isSortedDown, notice.column);
            case QVSPN_BUTTONCLICK:
                files[notice.row].isMarked = !files[notice.row].isMarked;
                return 0;
            case QVSPN_DBLCLK:
                return Send(QVSPM_BEGINEDIT);
            case QVSPN_BEGINEDIT:
                return editAnswer;
            case QVSPN_BEGINDRAG:
                return dragAnswer;
            default:
                return 0;
        }
    }

    static inline GridTest* current_ = nullptr;
};
