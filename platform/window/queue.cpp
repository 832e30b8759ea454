#include "platform/window/queue.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <deque>
#include <mutex>

#include "platform/base/clock.h"
#include "platform/base/text.h"
#include "platform/window/backend.h"
#include "platform/window/end_of_session.h"
#include "platform/window/input.h"
#include "platform/window/top_level.h"
#include "platform/window/tree.h"

// Posted messages, and the sleep of the window thread.

namespace {

struct PostedMessages {
    std::deque<MSG> messages;
    std::optional<int> exitCode;  ///< of PostQuitMessage
};

PostedMessages& Posted() {
    static PostedMessages posted;
    return posted;
}

MSG currentMessage{};

/// Lets other threads wake the window thread, and costs them nothing while it is awake.
class Alarm {
public:
    int Descriptor() const { return descriptor_; }
    void LieDown() { isAsleep_ = true; }
    void Ring() {
        if (!isAsleep_.exchange(false)) return;
        const std::uint64_t one = 1;
        [[maybe_unused]] const ssize_t written = write(descriptor_, &one, sizeof one);
    }
    void GetUp() {
        if (isAsleep_.exchange(false)) return;
        std::uint64_t rings = 0;  // whoever was faster has written, or is about to
        [[maybe_unused]] const ssize_t taken = read(descriptor_, &rings, sizeof rings);
    }

private:
    int descriptor_ = eventfd(0, EFD_CLOEXEC);
    std::atomic<bool> isAsleep_ = false;
};

Alarm& WindowThreadAlarm() {
    static Alarm alarm;
    return alarm;
}

bool HasPosted() {
    const std::lock_guard guard(SharedLock());
    return !Posted().messages.empty() || Posted().exitCode;
}

std::vector<pollfd> DescriptorsOf(const HandleWatches& handles) {
    std::vector<pollfd> descriptors;
    for (const auto& watch : handles) descriptors.push_back({watch->Descriptor(), POLLIN, 0});
    return descriptors;
}

std::optional<std::chrono::milliseconds> Sooner(std::optional<std::chrono::milliseconds> a,
                                                std::optional<std::chrono::milliseconds> b) {
    if (!a || !b) return a ? a : b;
    return std::min(*a, *b);
}

/// Sleeps unless `isWorkWaiting` says so once nothing can be missed any more.
template <typename Check>
void Sleep(std::vector<pollfd> descriptors, std::optional<std::chrono::milliseconds> limit, Check isWorkWaiting) {
    Alarm& alarm = WindowThreadAlarm();
    // A handle for which no descriptor was left tells nothing, so it is looked at again soon.
    if (std::ranges::any_of(descriptors, [](const pollfd& each) { return each.fd < 0; }))
        limit = Sooner(limit, std::chrono::milliseconds(10));
    descriptors.push_back({alarm.Descriptor(), POLLIN, 0});
    alarm.LieDown();
    if (!isWorkWaiting()) {
        const int milliseconds = limit ? static_cast<int>(std::min<std::int64_t>(limit->count(), 1 << 30)) : -1;
        poll(descriptors.data(), descriptors.size(), milliseconds);
    }
    alarm.GetUp();
}

BOOL Post(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    const POINT point = IsWindowThread() ? LastPointerPlace() : POINT{};
    const MSG posted{window, message, wParam, lParam, GetTickCount(), point};
    {
        const std::lock_guard guard(SharedLock());
        if (window && !IsWindowHandle(window)) {
            SetLastError(ERROR_INVALID_WINDOW_HANDLE);
            return FALSE;
        }
        Posted().messages.push_back(posted);
    }
    WakeWindowThread();
    return TRUE;
}

}  // namespace

bool MessageFilter::Takes(HWND target, UINT message) const {
    if ((first || last) && (message < first || message > last)) return false;
    if (!window) return true;
    const Window* wanted = FindWindowRecord(window);
    const Window* record = FindWindowRecord(target);
    return wanted && record && IsWithin(*record, *wanted);
}

bool TakePosted(const MessageFilter& filter, bool remove, MSG* message) {
    const std::lock_guard guard(SharedLock());
    PostedMessages& posted = Posted();
    const auto found = std::ranges::find_if(
        posted.messages, [&](const MSG& candidate) { return filter.Takes(candidate.hwnd, candidate.message); });
    if (found != posted.messages.end()) {
        *message = *found;
        if (remove) posted.messages.erase(found);
        return true;
    }
    if (!posted.exitCode || !posted.messages.empty()) return false;
    *message = {nullptr, WM_QUIT, static_cast<WPARAM>(*posted.exitCode), 0, GetTickCount(), {}};
    if (remove) posted.exitCode.reset();
    return true;
}

void DropMessagesOf(HWND window) {
    const std::lock_guard guard(SharedLock());
    std::erase_if(Posted().messages, [&](const MSG& message) { return message.hwnd == window; });
}

void DropAllMessages() {
    const std::lock_guard guard(SharedLock());
    Posted() = {};
}

BOOL PostMessage(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    if (window != HWND_BROADCAST) return Post(window, message, wParam, lParam);
    return OnWindowThread([&] {
        for (const Window* topLevel : Desktop().children) Post(topLevel->handle, message, wParam, lParam);
        return TRUE;
    });
}

void PostQuitMessage(int exitCode) {
    {
        const std::lock_guard guard(SharedLock());
        Posted().exitCode = exitCode;
    }
    WakeWindowThread();
}

void NoteMessage(const MSG& message) { currentMessage = message; }

DWORD GetMessagePos() {
    return MAKELONG(static_cast<DWORD>(currentMessage.pt.x), static_cast<DWORD>(currentMessage.pt.y));
}

LONG GetMessageTime() { return static_cast<LONG>(currentMessage.time); }

Deadline::Deadline(DWORD milliseconds) {
    if (milliseconds != INFINITE) end_ = std::chrono::steady_clock::now() + std::chrono::milliseconds(milliseconds);
}

bool Deadline::HasPassed() const { return end_ && std::chrono::steady_clock::now() >= *end_; }

std::optional<std::chrono::milliseconds> Deadline::Remaining() const {
    if (!end_) return std::nullopt;
    const auto left = std::chrono::ceil<std::chrono::milliseconds>(*end_ - std::chrono::steady_clock::now());
    return std::max(left, std::chrono::milliseconds(0));
}

void WakeWindowThread() { WindowThreadAlarm().Ring(); }

HandleWatches Watch(const HANDLE* handles, DWORD count) {
    HandleWatches watches;
    for (DWORD i = 0; i < count; ++i) watches.push_back(std::make_unique<HandleWatch>(handles[i]));
    return watches;
}

void SleepUntilMessage(const HandleWatches& handles, const Deadline& deadline) {
    PresentDrawn();
    // Presenting may have read events off the connection, which then stays silent.
    if (TakeDesktopEvents() || Backend().ActWhenIdle()) return;
    std::vector<pollfd> descriptors = DescriptorsOf(handles);
    if (const int desktop = Backend().EventDescriptor(); desktop >= 0) descriptors.push_back({desktop, POLLIN, 0});
    Sleep(std::move(descriptors), Sooner(Sooner(deadline.Remaining(), TimeToNextTimer()), Backend().LongestSleep()),
          [] { return HasPosted() || HasCarriedCalls() || IsSessionEnding(); });
}

void SleepUntilCall(const HandleWatches& handles, const Deadline& deadline) {
    Sleep(DescriptorsOf(handles), deadline.Remaining(), HasCarriedCalls);
}
