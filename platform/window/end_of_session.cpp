#include "platform/window/end_of_session.h"

#include <atomic>
#include <csignal>

#include "platform/window/queue.h"

namespace {

std::atomic<bool> isEnding = false;
std::atomic<bool> isAsked = false;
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

}  // namespace

void WatchForEndOfSession() {
    WakeWindowThread();  // makes what the handler needs and can't make itself
    std::signal(SIGTERM, HandleTermination);
    if (std::signal(SIGHUP, HandleHangUp) == SIG_IGN) std::signal(SIGHUP, SIG_IGN);  // started with nohup
}

bool IsSessionEnding() { return isEnding && !isAsked; }

void NoteSessionIsAsked() { isAsked = true; }

void ForgetEndOfSession() { isAsked = isEnding = isTerminated = false; }
