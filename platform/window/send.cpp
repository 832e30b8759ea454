#include <deque>
#include <functional>
#include <mutex>
#include <optional>

#include "platform/base/fault.h"
#include "platform/base/futex.h"
#include "platform/base/thread_state.h"
#include "platform/window/queue.h"
#include "platform/window/tree.h"

// Sent messages, and how calls of other threads get to the window thread.

namespace {

enum CallState : std::uint32_t { Waiting, Done, Abandoned };

struct CarriedCall {
    HWND target = nullptr;
    std::function<void()> run;
    std::atomic<std::uint32_t>* state = nullptr;  ///< on the stack of the thread that waits; null when none does
};

std::deque<CarriedCall>& CarriedCalls() {
    static std::deque<CarriedCall> calls;
    return calls;
}

std::atomic<DWORD> windowThread{0};
std::uint64_t servedCalls = 0;

/// The waiter may be gone as soon as the state is stored; waking needs no more than the address.
void Finish(std::atomic<std::uint32_t>* state, CallState end) {
    if (!state) return;
    state->store(end, std::memory_order_release);
    FutexWake(*state, 1);
}

/// The guard around the message loop gets the fault; whoever waits for the call must not wait for ever.
FaultAnswer LetCallerGo(const FaultRecord&, void* state) {
    Finish(static_cast<std::atomic<std::uint32_t>*>(state), Abandoned);
    return FaultAnswer::PassOn;
}

/// False when its target is given but is no window.
bool Carry(CarriedCall call) {
    {
        const std::lock_guard guard(SharedLock());
        if (call.target && !IsWindowHandle(call.target)) return false;
        CarriedCalls().push_back(std::move(call));
    }
    WakeWindowThread();
    return true;
}

std::optional<CarriedCall> NextCarriedCall() {
    const std::lock_guard guard(SharedLock());
    if (CarriedCalls().empty()) return std::nullopt;
    std::optional<CarriedCall> call(std::move(CarriedCalls().front()));
    CarriedCalls().pop_front();
    return call;
}

void SendToTopLevelWindows(UINT message, WPARAM wParam, LPARAM lParam) {
    const std::vector<Window*> windows = Desktop().children;
    for (Window* window : windows) Send(*window, message, wParam, lParam);
}

}  // namespace

bool IsWindowThread() {
    const DWORD thread = windowThread.load(std::memory_order_relaxed);
    return CurrentThreadId() == (thread ? thread : static_cast<DWORD>(getpid()));
}

void BecomeWindowThread() { windowThread = CurrentThreadId(); }

DWORD GetWindowThreadProcessId(HWND window, DWORD* processId) {
    if (!IsWindow(window)) return 0;
    const DWORD process = static_cast<DWORD>(getpid());
    if (processId) *processId = process;
    const DWORD thread = windowThread.load(std::memory_order_relaxed);
    return thread ? thread : process;
}

bool CarryToWindowThread(HWND target, void (*run)(void* context), void* context) {
    std::atomic<std::uint32_t> state = Waiting;
    if (!Carry({target, [=] { run(context); }, &state})) return false;
    while (state.load(std::memory_order_acquire) == Waiting) FutexWait(state, Waiting);
    return state.load(std::memory_order_relaxed) == Done;
}

void ServeCarriedCalls() {
    while (const std::optional<CarriedCall> call = NextCarriedCall()) {
        ++servedCalls;
        const bool done = guarded(
            "Call of another thread", [&] { return call->run(), true; }, false, LetCallerGo, call->state);
        if (done) Finish(call->state, Done);
    }
}

std::uint64_t CountOfServedCalls() { return servedCalls; }

bool HasCarriedCalls() {
    const std::lock_guard guard(SharedLock());
    return !CarriedCalls().empty();
}

void AbandonCallsTo(HWND window) {
    std::erase_if(CarriedCalls(), [&](const CarriedCall& call) {
        if (call.target != window) return false;
        Finish(call.state, Abandoned);
        return true;
    });
}

LRESULT Send(Window& window, UINT message, WPARAM wParam, LPARAM lParam) {
    if (window.isDestroyed) return 0;
    return window.procedure(window.handle, message, wParam, lParam);
}

LRESULT SendMessage(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    if (window == HWND_BROADCAST)
        return OnWindowThread([&]() -> LRESULT {
            SendToTopLevelWindows(message, wParam, lParam);
            return 1;
        });
    return WithWindow(window, [&](Window& record) { return Send(record, message, wParam, lParam); });
}

BOOL SendNotifyMessage(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    const auto send = [=] { SendMessage(window, message, wParam, lParam); };
    if (!IsWindowThread()) return Carry({.target = window, .run = send});
    send();
    return TRUE;
}

LRESULT CallWindowProc(WNDPROC procedure, HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    return procedure(window, message, wParam, lParam);
}
