#include "platform/window/end_of_session.h"

#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <csignal>
#include <cstdio>
#include <utility>

#include "platform/base/thread.h"
#include "platform/window/backend.h"
#include "platform/window/queue.h"
#include "platform/window/tree.h"

namespace {

constexpr unsigned LongestFarewell = 5;  // in seconds

std::atomic<bool> isEnding = false;
std::atomic<bool> isAsked = false;  ///< a window may ask the user, in a message loop of its own
std::atomic<bool> isTerminated = false;

void HandleTermination(int signal) {
    if (isTerminated.exchange(true)) {
        std::signal(signal, SIG_DFL);
        std::raise(signal);
    }
    isEnding = true;
    WakeWindowThread();
}

/// A closed terminal and its shell both send it, and some desktops together with the other one: it may come often.
void HandleHangUp(int) {
    isEnding = true;
    WakeWindowThread();
}

/// Whoever has started the program may want it to go on, as nohup does.
void Watch(int signal, void (*handler)(int)) {
    if (std::signal(signal, handler) == SIG_IGN) std::signal(signal, SIG_IGN);
}

}  // namespace

void WatchForEndOfSession() {
    WakeWindowThread();  // makes what the handler needs and can't make itself
    Watch(SIGTERM, HandleTermination);
}

void WatchForEndOfTerminal() {
    Watch(SIGINT, HandleTermination);
    Watch(SIGHUP, HandleHangUp);
}

bool IsSessionEnding() { return isEnding && !isAsked; }

void AskToEndSession() { TellWindowsOfEnd(WindowsAgreeToEnd()); }

bool WindowsAgreeToEnd() {
    return OnWindowThread([] {
        isAsked = true;
        const std::vector<Window*> windows = Desktop().children;
        const bool agreed = std::ranges::all_of(
            windows, [](Window* window) { return window->isDestroyed || Send(*window, WM_QUERYENDSESSION); });
        isAsked = isEnding = isTerminated = false;  // who has refused may be asked again
        return agreed;
    });
}

void RestoreMinimisedWindows() {
    OnWindowThread([] {
        const std::vector<Window*> windows = Desktop().children;
        for (const Window* window : windows)
            if (IsIconic(window->handle)) ShowWindow(window->handle, SW_RESTORE);
        return true;
    });
}

void TellWindowsOfEnd(bool isReal) {
    OnWindowThread([&] {
        const std::vector<Window*> windows = Desktop().children;
        for (Window* window : windows) Send(*window, WM_ENDSESSION, isReal);
        if (isReal) ExitProcess(0);
        return true;
    });
}

void EndWithoutDisplay() {
    static bool isTold = false;  // whoever asks the display for something meanwhile ends up here again
    if (IsWindowThread() && !std::exchange(isTold, true)) {
        std::fputs("The display is gone.\n", stderr);
        alarm(LongestFarewell);  // the call that has lost the display may hold what the windows wait for
        const std::vector<Window*> windows = Desktop().children;
        static std::vector<std::shared_ptr<NativeWindow>> lost;  // can be neither shown nor freed
        for (Window* window : windows) lost.push_back(std::move(window->native));
        for (Window* window : windows) Send(*window, WM_ENDSESSION, TRUE);
    }
    _exit(1);
}
