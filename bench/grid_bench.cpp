#include <benchmark/benchmark.h>

#include <cstdio>
#include <iterator>
#include <vector>

#include "kernel/controls/spread/spread.h"
#include "platform/window/headless.h"

// Scrolling through 10,000 rows of 22 columns on a full screen, beside painting all of it.

namespace {

constexpr int Width = 1920, Height = 1080;
constexpr DWORD Columns = 22, Rows = 10000;

QVSPREADCELL* GetCell(QVSPREADSOURCE* source, DWORD row, DWORD column, DWORD) {
    source->cell.length = std::snprintf(source->text, QVSPREAD_TEXTSIZE, "harbour %05u.%02u", row, column);
    return &source->cell;
}

HWND CreateGrid() {
    user::StartHeadless(true, Width, Height);
    SpreadInitialize(nullptr, QVSPREAD_CLASS);
    constexpr DWORD Style = QVSPS_ROWSELECT | QVSPS_MULTIROW | QVSPS_HORZLINES | QVSPS_VERTLINES | QVSPS_SOLIDLINES;
    const HWND grid = CreateWindow(QVSPREAD_CLASS, "", WS_POPUP | WS_VISIBLE | Style, 0, 0, Width, Height, nullptr,
                                   nullptr, nullptr, nullptr);
    static _spreadcol columns[Columns];
    for (_spreadcol& column : columns) column = {.width = 96, .flags = QVSPCOL_LEFT};
    const QVSPREADLAYOUT layout{Columns, Columns, 0, columns, "Name"};
    SendMessage(grid, QVSPM_SETOPTIONS, QVSPO_LIST | QVSPO_MULTIRANGE, 0);
    SendMessage(grid, QVSPM_SETCOLUMNS, 0, &layout);
    const QVSPREADSOURCE source{.GetRowCount = [](QVSPREADSOURCE*) { return Rows; }, .GetCell = GetCell};
    SendMessage(grid, QVSPM_SETSOURCE, 0, &source);
    UpdateWindow(grid);
    return grid;
}

void Repaint(benchmark::State& state) {
    const HWND grid = CreateGrid();
    for (auto _ : state) {
        InvalidateRect(grid, nullptr, FALSE);
        UpdateWindow(grid);
    }
}
BENCHMARK(Repaint)->Unit(benchmark::kMillisecond);

/// Up and down, so that every step scrolls.
void Scroll(benchmark::State& state, WPARAM forth, WPARAM back) {
    const HWND grid = CreateGrid();
    bool isBack = false;
    for (auto _ : state) {
        SendMessage(grid, WM_VSCROLL, isBack ? back : forth, 0);
        UpdateWindow(grid);
        isBack = !isBack;
    }
}
BENCHMARK_CAPTURE(Scroll, ByLine, SB_LINEDOWN, SB_LINEUP)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Scroll, ByPage, SB_PAGEDOWN, SB_PAGEUP)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Scroll, ByThumb, MAKEWPARAM(SB_THUMBTRACK, 9000), MAKEWPARAM(SB_THUMBTRACK, 0))
    ->Unit(benchmark::kMillisecond);

/// Every other row is a selected range of its own.
void RepaintManyRanges(benchmark::State& state) {
    const HWND grid = CreateGrid();
    std::vector<QVSPREADRANGE> ranges;
    for (DWORD row = 0; row < Rows; row += 2) ranges.push_back({row, QVSPREAD_ALL, row, QVSPREAD_ALL});
    SendMessage(grid, QVSPM_SETRANGES, ranges.size(), ranges.data());
    for (auto _ : state) {
        InvalidateRect(grid, nullptr, FALSE);
        UpdateWindow(grid);
    }
}
BENCHMARK(RepaintManyRanges)->Unit(benchmark::kMillisecond);

/// With a Fader, a Spinner and a Trackbar column, and without them.
void RequeryRows(benchmark::State& state, bool hasSliders) {
    const HWND grid = CreateGrid();
    static const QVSPREADCONTROL controls[] = {{.kind = QVSPCONTROL_FADER, .maximum = 100},
                                               {.kind = QVSPCONTROL_SPINNER, .maximum = 100, .style = 13},
                                               {.kind = QVSPCONTROL_TRACKBAR, .maximum = 100}};
    auto* const columns = reinterpret_cast<_spreadcol*>(SendMessage(grid, QVSPM_GETCOLUMNS, 0, 0));
    for (std::size_t i = 0; i < std::size(controls); ++i) columns[i].control = hasSliders ? &controls[i] : nullptr;
    UpdateWindow(grid);
    for (auto _ : state) SendMessage(grid, QVSPM_REQUERYROWS, 0, 0);
}
BENCHMARK_CAPTURE(RequeryRows, Texts, false)->Unit(benchmark::kNanosecond);
BENCHMARK_CAPTURE(RequeryRows, Sliders, true)->Unit(benchmark::kNanosecond);

}  // namespace

BENCHMARK_MAIN();
