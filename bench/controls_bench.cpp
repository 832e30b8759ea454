#include <benchmark/benchmark.h>

#include "kernel/controls/trackbar.h"
#include "platform/window/headless.h"

// Painting a hundred Trackbars, beside as many push buttons of their size.

namespace {

constexpr int Count = 100, Columns = 10;
constexpr int Width = 120, Height = 21;

void Repaint(benchmark::State& state, const char* className) {
    user::StartHeadless();
    TrackbarInitialize(nullptr, QVTRACKBAR_CLASS);
    const WNDCLASS description{.lpfnWndProc = DefWindowProc,
                               .hbrBackground = reinterpret_cast<HBRUSH>(COLOR_BTNFACE + 1),
                               .lpszClassName = "Panel"};
    RegisterClass(&description);
    const HWND panel = CreateWindow("Panel", "", WS_POPUP | WS_VISIBLE, 0, 0, Columns * Width, Count / Columns * Height,
                                    nullptr, nullptr, nullptr, nullptr);
    for (int i = 0; i < Count; ++i)
        CreateWindow(className, "Browse...", WS_CHILD | WS_VISIBLE, i % Columns * Width, i / Columns * Height, Width,
                     Height, panel, nullptr, nullptr, nullptr);
    for (auto _ : state) RedrawWindow(panel, nullptr, nullptr, RDW_INVALIDATE | RDW_ALLCHILDREN | RDW_UPDATENOW);
    DestroyWindow(panel);
}
BENCHMARK_CAPTURE(Repaint, PushButtons, "Button")->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(Repaint, Trackbars, QVTRACKBAR_CLASS)->Unit(benchmark::kMicrosecond);

}  // namespace

BENCHMARK_MAIN();
