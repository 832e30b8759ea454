#include <benchmark/benchmark.h>

#include <string>
#include <vector>

#include "platform/screen/surface.h"

namespace {

constexpr int Width = 1920, Height = 1080;

struct Window {
    explicit Window(int scale = 1)
        : surface(std::make_shared<Surface>(Width / scale, Height / scale, scale)),
          dc(CreateSurfaceDC(surface, {}, Region(RECT{0, 0, Width / scale, Height / scale}), {})) {}
    ~Window() { DeleteDC(dc); }
    std::shared_ptr<Surface> surface;
    HDC dc;
};

/// A grid of 50 x 20 cells that fill, clip and write, as a window repaints itself.
void RepaintGrid(benchmark::State& state) {
    const Window window(static_cast<int>(state.range(0)));
    std::vector<std::string> texts;
    for (int i = 0; i < 1000; ++i) texts.push_back("Cell " + std::to_string(i * 37) + " MB");
    const int columnWidth = window.surface->Width() / 20, rowHeight = window.surface->Height() / 50;
    for (auto _ : state) {
        for (int i = 0; i < 1000; ++i) {
            const int x = i % 20 * columnWidth, y = i / 20 * rowHeight;
            const RECT cell{x, y, x + columnWidth, y + rowHeight};
            SetTextColor(window.dc, GetSysColor(i % 7 ? COLOR_WINDOWTEXT : COLOR_HIGHLIGHTTEXT));
            SetBkColor(window.dc, GetSysColor(i % 7 ? COLOR_WINDOW : COLOR_HIGHLIGHT));
            ExtTextOut(window.dc, x + 3, y + 3, ETO_OPAQUE | ETO_CLIPPED, &cell, texts[i].c_str(),
                       static_cast<UINT>(texts[i].size()), nullptr);
        }
        benchmark::DoNotOptimize(window.surface->TakeDamage());
    }
}
BENCHMARK(RepaintGrid)->Arg(1)->Arg(2)->Unit(benchmark::kMillisecond);

void FillWindow(benchmark::State& state) {
    const Window window;
    const RECT all{0, 0, Width, Height};
    for (auto _ : state) FillRect(window.dc, &all, GetSysColorBrush(COLOR_BTNFACE));
}
BENCHMARK(FillWindow)->Unit(benchmark::kMicrosecond);

void FillSmall(benchmark::State& state) {
    const Window window;
    const RECT cell{100, 100, 120, 118};
    for (auto _ : state) FillRect(window.dc, &cell, GetSysColorBrush(COLOR_BTNFACE));
}
BENCHMARK(FillSmall)->Unit(benchmark::kNanosecond);

void CopyWindow(benchmark::State& state) {
    const Window window;
    const HDC memory = CreateCompatibleDC(window.dc);
    const HBITMAP bitmap = CreateCompatibleBitmap(window.dc, Width, Height);
    const HGDIOBJ old = SelectObject(memory, bitmap);
    for (auto _ : state) BitBlt(window.dc, 0, 0, Width, Height, memory, 0, 0, static_cast<DWORD>(state.range(0)));
    SelectObject(memory, old);
    DeleteObject(bitmap);
    DeleteDC(memory);
}
BENCHMARK(CopyWindow)->Arg(SRCCOPY)->Arg(SRCAND)->Arg(ROP_PAINTWHERE1)->Unit(benchmark::kMicrosecond);

void MeasureText(benchmark::State& state) {
    const Window window;
    const std::string text = "Automatically detect and correct";
    SIZE size;
    for (auto _ : state) {
        GetTextExtentPoint32(window.dc, text.data(), static_cast<int>(text.size()), &size);
        benchmark::DoNotOptimize(size);
    }
}
BENCHMARK(MeasureText)->Unit(benchmark::kNanosecond);

}  // namespace

BENCHMARK_MAIN();
