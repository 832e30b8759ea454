#include <algorithm>

#include "platform/base/clock.h"
#include "platform/window/input.h"
#include "platform/window/queue.h"

// Timers of windows, and the layer's own.

namespace {

constexpr std::int64_t NanosecondsPerMillisecond = 1'000'000;

struct Timer {
    HWND window = nullptr;
    UINT message = WM_TIMER;
    UINT_PTR id = 0;  ///< of a layer timer: its function
    std::int64_t period = 0;
    std::int64_t due = 0;
    TIMERPROC callback = nullptr;
};

std::vector<Timer>& Timers() {
    static std::vector<Timer> timers;
    return timers;
}

auto FindTimer(HWND window, UINT message, UINT_PTR id) {
    return std::ranges::find_if(Timers(), [&](const Timer& timer) {
        return timer.window == window && timer.message == message && timer.id == id;
    });
}

bool RemoveTimer(HWND window, UINT message, UINT_PTR id) {
    const auto found = FindTimer(window, message, id);
    if (found == Timers().end()) return false;
    Timers().erase(found);
    return true;
}

/// Setting a timer again restarts it.
void AddTimer(Timer timer, UINT milliseconds) {
    RemoveTimer(timer.window, timer.message, timer.id);
    timer.period = std::max<std::int64_t>(milliseconds, 10) * NanosecondsPerMillisecond;
    timer.due = MonotonicNanoseconds() + timer.period;
    Timers().push_back(timer);
}

UINT_PTR IdOf(LayerTimerFunction function) { return reinterpret_cast<UINT_PTR>(function); }

}  // namespace

UINT_PTR SetTimer(HWND window, UINT_PTR id, UINT milliseconds, TIMERPROC callback) {
    return WithWindow(window, [&](Window&) -> UINT_PTR {
        AddTimer({.window = window, .id = id, .callback = callback}, milliseconds);
        return id ? id : 1;
    });
}

BOOL KillTimer(HWND window, UINT_PTR id) {
    return OnWindowThread([&]() -> BOOL { return RemoveTimer(window, WM_TIMER, id); });
}

void StartLayerTimer(Window& window, LayerTimerFunction function, UINT milliseconds) {
    AddTimer({.window = window.handle, .message = WM_SYSTIMER, .id = IdOf(function)}, milliseconds);
}

void StopLayerTimer(Window& window, LayerTimerFunction function) {
    RemoveTimer(window.handle, WM_SYSTIMER, IdOf(function));
}

bool TakeDueTimer(const MessageFilter& filter, bool remove, MSG* message) {
    const std::int64_t now = MonotonicNanoseconds();
    Timer* next = nullptr;
    for (Timer& timer : Timers())
        if (timer.due <= now && (!next || timer.due < next->due) && filter.Takes(timer.window, timer.message))
            next = &timer;
    if (!next) return false;
    *message = {next->window,   next->message,     next->id, reinterpret_cast<LPARAM>(next->callback),
                GetTickCount(), LastPointerPlace()};
    if (remove) next->due = now + next->period;
    return true;
}

bool DispatchTimer(Window& window, const MSG& message) {
    const auto found = FindTimer(window.handle, message.message, message.wParam);
    if (found == Timers().end()) return message.message == WM_SYSTIMER;
    if (message.message == WM_SYSTIMER) {
        reinterpret_cast<LayerTimerFunction>(message.wParam)(window);
        return true;
    }
    const TIMERPROC callback = found->callback;
    if (!callback) return false;
    callback(window.handle, WM_TIMER, message.wParam, GetTickCount());
    return true;
}

std::optional<std::chrono::milliseconds> TimeToNextTimer() {
    if (Timers().empty()) return std::nullopt;
    const std::int64_t due = std::ranges::min(Timers(), {}, &Timer::due).due;
    const std::int64_t left = due - MonotonicNanoseconds();
    if (left <= 0) return std::chrono::milliseconds(0);
    if (IsClockFrozen()) return std::nullopt;
    return std::chrono::ceil<std::chrono::milliseconds>(std::chrono::nanoseconds(left));
}

void KillTimersOf(HWND window) {
    std::erase_if(Timers(), [&](const Timer& timer) { return timer.window == window; });
}

void KillAllTimers() { Timers().clear(); }
