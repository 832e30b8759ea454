#pragma once

#include <chrono>
#include <optional>

#include "platform/window/core.h"

// Internal to the core: what waits for the window thread, and how it sleeps.

/// Which messages a caller wants: those of a window and what lies in it, within a range. Zeros want everything.
struct MessageFilter {
    HWND window = nullptr;
    UINT first = 0;
    UINT last = 0;

    bool Takes(HWND target, UINT message) const;
};

/// The oldest posted message that passes; WM_QUIT when none is left at all.
bool TakePosted(const MessageFilter& filter, bool remove, MSG* message);
void DropMessagesOf(HWND window);
void DropAllMessages();

/// Runs what other threads have sent.
void ServeCarriedCalls();
std::uint64_t CountOfServedCalls();
bool HasCarriedCalls();
/// Called with the shared lock held: those who still wait for this window get no answer.
void AbandonCallsTo(HWND window);
/// From now on windows belong to the calling thread.
void BecomeWindowThread();

bool TakeDueTimer(const MessageFilter& filter, bool remove, MSG* message);
/// None while no timer can fall due by itself.
std::optional<std::chrono::milliseconds> TimeToNextTimer();
/// Calls the function of a timer that has one.
bool DispatchTimer(Window& window, const MSG& message);
void KillTimersOf(HWND window);
void KillAllTimers();

/// Time-outs of waits go by real time, also while tests have stopped the program's clocks.
class Deadline {
public:
    explicit Deadline(DWORD milliseconds);
    bool HasPassed() const;
    std::optional<std::chrono::milliseconds> Remaining() const;  ///< none: for ever

private:
    std::optional<std::chrono::steady_clock::time_point> end_;
};

/// Other threads call this after they have left something.
void WakeWindowThread();
/// Sleep until something may have come; they may return early. The first wakes up for everything, the second only for
/// calls of other threads. Handles are watched before they are tested, so that nothing is missed in between.
using HandleWatches = std::vector<std::unique_ptr<HandleWatch>>;
HandleWatches Watch(const HANDLE* handles, DWORD count);
void SleepUntilMessage(const HandleWatches& handles, const Deadline& deadline);
void SleepUntilCall(const HandleWatches& handles, const Deadline& deadline);

/// The message that is handled from now on, for GetMessagePos and GetMessageTime.
void NoteMessage(const MSG& message);
