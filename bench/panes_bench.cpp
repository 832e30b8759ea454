#include <benchmark/benchmark.h>

#include "app/shell/frame/frame.h"
#include "app/shell/panes/dock_bar.h"
#include "app/shell/start.h"
#include "bench/temporary_home.h"
#include "platform/base/module.h"
#include "platform/base/thread.h"
#include "platform/window/dialog.h"
#include "platform/window/headless.h"

// One step of a splitter, in the Script pane and beside it, compared with painting that pane once.

namespace {

HWND ScriptWindow() { return Frame_FindPaneById(program.frameState, PANE_SCRIPT)->window; }

void PaintAll(HWND window) {
    RedrawWindow(window, nullptr, nullptr, RDW_INVALIDATE | RDW_ERASE | RDW_ALLCHILDREN | RDW_UPDATENOW);
}

void Repaint(benchmark::State& state) {
    for (auto _ : state) PaintAll(ScriptWindow());
}
BENCHMARK(Repaint)->Unit(benchmark::kMicrosecond);

/// Presses along a line until something holds the mouse.
POINT PressSplitter(HWND window, POINT from, POINT step) {
    RECT client;
    GetClientRect(window, &client);
    for (POINT point = from; PtInRect(&client, point); point = {point.x + step.x, point.y + step.y}) {
        SendMessage(window, WM_LBUTTONDOWN, MK_LBUTTON, MAKELPARAM(point));
        if (GetCapture() == window) return point;
    }
    return {-1, -1};
}

void Drag(benchmark::State& state, HWND window, POINT from, POINT step) {
    const POINT start = PressSplitter(window, from, step);
    if (start.x < 0) {
        state.SkipWithError("no splitter");
        return;
    }
    int distance = 0;
    for (auto _ : state) {
        distance = distance == 40 ? 48 : 40;
        const POINT to{start.x - (step.x ? distance : 0), start.y - (step.y ? distance : 0)};
        SendMessage(window, WM_MOUSEMOVE, MK_LBUTTON, MAKELPARAM(to));
        UpdateWindow(window);
    }
    SendMessage(window, WM_MOUSEMOVE, MK_LBUTTON, MAKELPARAM(start));
    SendMessage(window, WM_LBUTTONUP, 0, MAKELPARAM(start));
}

void BetweenPanes(benchmark::State& state) { Drag(state, program.frameState->dockBar->window, {200, 100}, {2, 0}); }
BENCHMARK(BetweenPanes)->Unit(benchmark::kMicrosecond);

void Across(benchmark::State& state) { Drag(state, GetTopWindow(ScriptWindow()), {20, 100}, {0, 2}); }
BENCHMARK(Across)->Unit(benchmark::kMicrosecond);

void Down(benchmark::State& state) { Drag(state, GetTopWindow(ScriptWindow()), {100, 500}, {2, 0}); }
BENCHMARK(Down)->Unit(benchmark::kMicrosecond);

int Run(HINSTANCE instance, LPSTR) {
    user::StartHeadless();
    if (!App_Init(instance, SW_SHOWNORMAL)) return 1;
    MoveWindow(program.frame, 0, 0, 1180, 800, TRUE);
    Pane& files = *Frame_FindPaneById(program.frameState, PANE_FILES);
    Pane_Float(files, {0, 0, 500, 300});
    Pane_Dock(files, {.column = 1, .left = 606});
    user::ServeMessages();
    benchmark::RunSpecifiedBenchmarks();
    Frame_Close(program.frameState);
    return App_Shutdown(0);
}

}  // namespace

int main(int argc, char** argv) {
    const TemporaryHome home;
    benchmark::Initialize(&argc, argv);
    return RunProgram(argc, argv, Run);
}
