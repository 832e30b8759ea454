#include "platform/window/end_of_session.h"

#include <atomic>
#include <csignal>

#include "platform/window/queue.h"

namespace {

std::atomic<bool> isEnding = false;
std::atomic<bool> isAsked = false;

void HandleTermination(int signal) {
    if (isEnding.exchange(true)) {
        std::signal(signal, SIG_DFL);
        std::raise(signal);
    }
    WakeWindowThread();
}

}  // namespace

void WatchForEndOfSession() {
    WakeWindowThread();  // makes what the handler needs and can't make itself
    std::signal(SIGTERM, HandleTermination);
}

bool IsSessionEnding() { return isEnding && !isAsked; }

void NoteSessionIsAsked() { isAsked = true; }

void ForgetEndOfSession() { isAsked = isEnding = false; }
