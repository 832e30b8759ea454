#include <benchmark/benchmark.h>

#include <atomic>
#include <condition_variable>
#include <mutex>
#include <thread>

#include "platform/window/headless.h"
#include "platform/window/window.h"

// What the window core costs: a message from another thread beside the round trip that a condition variable takes,
// and a screen full of cells.

namespace {

constexpr int Width = 1920, Height = 1080;
constexpr int Columns = 20, Rows = 50;
constexpr int RowHeight = Height / Rows, ColumnWidth = Width / Columns;

void PaintCells(HDC dc, const RECT& due) {
    for (int row = due.top / RowHeight; row < Rows && row * RowHeight < due.bottom; ++row) {
        for (int column = 0; column < Columns; ++column) {
            const RECT cell{column * ColumnWidth, row * RowHeight, (column + 1) * ColumnWidth - 1,
                            (row + 1) * RowHeight - 1};
            char text[32];
            const int length = std::snprintf(text, sizeof text, "harbour %02d.%02d", row, column);
            ExtTextOut(dc, cell.left + 4, cell.top + 3, ETO_OPAQUE | ETO_CLIPPED, &cell, text,
                       static_cast<UINT>(length), nullptr);
        }
    }
}

LRESULT CellsProcedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    if (message == WM_USER) return 1;
    if (message != WM_PAINT) return DefWindowProc(window, message, wParam, lParam);
    PAINTSTRUCT paint;
    PaintCells(BeginPaint(window, &paint), paint.rcPaint);
    EndPaint(window, &paint);
    return 0;
}

HWND CreateCells() {
    user::StartHeadless(true, Width, Height);
    const WNDCLASS description{.lpfnWndProc = CellsProcedure, .lpszClassName = "Cells"};
    RegisterClass(&description);
    const HWND window =
        CreateWindow("Cells", "", WS_POPUP | WS_VISIBLE, 0, 0, Width, Height, nullptr, nullptr, nullptr, nullptr);
    UpdateWindow(window);
    return window;
}

void RepaintCells(benchmark::State& state) {
    const HWND window = CreateCells();
    for (auto _ : state) {
        InvalidateRect(window, nullptr, FALSE);
        UpdateWindow(window);
    }
}
BENCHMARK(RepaintCells)->Unit(benchmark::kMillisecond);

void ScrollCellsByOneRow(benchmark::State& state) {
    const HWND window = CreateCells();
    for (auto _ : state) {
        ScrollWindowEx(window, 0, -RowHeight, nullptr, nullptr, nullptr, nullptr, SW_INVALIDATE);
        UpdateWindow(window);
    }
}
BENCHMARK(ScrollCellsByOneRow)->Unit(benchmark::kMillisecond);

/// Two threads that hand a turn back and forth.
void ConditionVariableRoundTrip(benchmark::State& state) {
    std::mutex mutex;
    std::condition_variable changed;
    enum { Mine, Yours, Over } turn = Mine;
    std::thread partner([&] {
        std::unique_lock lock(mutex);
        for (;;) {
            changed.wait(lock, [&] { return turn != Mine; });
            if (turn == Over) return;
            turn = Mine;
            changed.notify_one();
        }
    });
    for (auto _ : state) {
        std::unique_lock lock(mutex);
        turn = Yours;
        changed.notify_one();
        changed.wait(lock, [&] { return turn == Mine; });
    }
    {
        const std::lock_guard lock(mutex);
        turn = Over;
    }
    changed.notify_one();
    partner.join();
}
BENCHMARK(ConditionVariableRoundTrip)->Unit(benchmark::kMicrosecond)->UseRealTime();

void SendFromAnotherThread(benchmark::State& state) {
    const HWND window = CreateCells();
    std::thread sender([&] {
        for (auto _ : state) benchmark::DoNotOptimize(SendMessage(window, WM_USER, 0, 0));
        PostQuitMessage(0);
    });
    MSG message;
    while (GetMessage(&message, nullptr, 0, 0)) DispatchMessage(&message);
    sender.join();
}
BENCHMARK(SendFromAnotherThread)->Unit(benchmark::kMicrosecond)->UseRealTime();

}  // namespace

BENCHMARK_MAIN();
