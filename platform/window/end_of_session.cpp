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

void NoteSessionIsAsked() { isAsked = true; }

void ForgetEndOfSession() { isAsked = isEnding = isTerminated = false; }
