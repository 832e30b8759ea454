#include "platform/base/wait.h"

#include <sys/eventfd.h>

#include <array>
#include <mutex>
#include <span>

constinit Lock dispatcher;

namespace {

using Objects = std::span<const std::shared_ptr<Waitable>>;

DWORD Fail(DWORD error) {
    SetLastError(error);
    return WAIT_FAILED;
}

timespec DeadlineAfter(DWORD milliseconds) {
    timespec time;
    clock_gettime(CLOCK_MONOTONIC, &time);
    time.tv_sec += milliseconds / 1000;
    time.tv_nsec += milliseconds % 1000 * 1'000'000L;
    if (time.tv_nsec >= 1'000'000'000L) {
        ++time.tv_sec;
        time.tv_nsec -= 1'000'000'000L;
    }
    return time;
}

bool HasPassed(const timespec& deadline) {
    timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    return now.tv_sec != deadline.tv_sec ? now.tv_sec > deadline.tv_sec : now.tv_nsec >= deadline.tv_nsec;
}

void LeaveQueues(Waiter& waiter) {
    for (WaitEntry& entry : std::span(waiter.entries, waiter.count)) entry.object->Remove(entry);
}

void Finish(Waiter& waiter, DWORD result) {
    LeaveQueues(waiter);
    // From here on the waiter may be gone; only its address is still used, to wake it.
    waiter.result.store(result, std::memory_order_release);
    FutexWake(waiter.result, 1);
}

DWORD SleepUntilServed(Waiter& waiter, DWORD milliseconds) {
    const timespec deadline = milliseconds == INFINITE ? timespec{} : DeadlineAfter(milliseconds);
    for (;;) {
        const std::uint32_t result = waiter.result.load(std::memory_order_acquire);
        if (result != Waiter::Pending) return result;
        if (milliseconds != INFINITE && HasPassed(deadline)) break;
        FutexWait(waiter.result, Waiter::Pending, milliseconds == INFINITE ? nullptr : &deadline);
    }
    std::lock_guard guard(dispatcher);
    const std::uint32_t result = waiter.result.load(std::memory_order_relaxed);
    if (result != Waiter::Pending) return result;  // served at the last moment: that counts, or it would be lost
    LeaveQueues(waiter);
    return WAIT_TIMEOUT;
}

DWORD WaitForAny(Objects objects, DWORD milliseconds) {
    WaitEntry entries[MAXIMUM_WAIT_OBJECTS];
    Waiter waiter{&PreparedThread(), entries, static_cast<DWORD>(objects.size())};
    {
        std::lock_guard guard(dispatcher);
        for (DWORD i = 0; i < objects.size(); ++i) {
            entries[i] = {&waiter, objects[i].get(), nullptr, nullptr, 0};
            const DWORD taken = objects[i]->Take(entries[i]);
            if (taken == WAIT_TIMEOUT) continue;
            objects[i]->UpdateWatches();
            return taken + i;
        }
        if (milliseconds == 0) return WAIT_TIMEOUT;
        for (DWORD i = 0; i < objects.size(); ++i) objects[i]->Append(entries[i]);
    }
    return SleepUntilServed(waiter, milliseconds);
}

}  // namespace

void Waitable::Append(WaitEntry& entry) {
    entry.previous = last_;
    entry.next = nullptr;
    (last_ ? last_->next : first_) = &entry;
    last_ = &entry;
}

void Waitable::Remove(WaitEntry& entry) {
    (entry.previous ? entry.previous->next : first_) = entry.next;
    (entry.next ? entry.next->previous : last_) = entry.previous;
}

void Waitable::ServeWaiters() {
    for (WaitEntry* entry = first_; entry; entry = first_) {
        const DWORD taken = Take(*entry);
        if (taken == WAIT_TIMEOUT) break;
        Waiter& waiter = *entry->waiter;
        Finish(waiter, taken + static_cast<DWORD>(entry - waiter.entries));
    }
    UpdateWatches();
}

void Waitable::AddWatch(int descriptor) {
    if (watches_.empty()) watchesSignalled_ = false;
    watches_.push_back(descriptor);
    if (watchesSignalled_) eventfd_write(descriptor, 1);
    UpdateWatches();
}

void Waitable::RemoveWatch(int descriptor) { std::erase(watches_, descriptor); }

void Waitable::UpdateWatches() {
    if (watches_.empty() || IsReady() == watchesSignalled_) return;
    watchesSignalled_ = !watchesSignalled_;
    for (const int descriptor : watches_) {
        eventfd_t ignored;
        watchesSignalled_ ? eventfd_write(descriptor, 1) : eventfd_read(descriptor, &ignored);
    }
}

void Ending::End(DWORD exitCode) {
    std::lock_guard guard(dispatcher);
    ended_ = true;
    exitCode_ = exitCode;
    ServeWaiters();
}

DWORD Ending::ExitCode() const {
    std::lock_guard guard(dispatcher);
    return exitCode_;
}

DWORD WaitForSingleObject(HANDLE handle, DWORD milliseconds) {
    const auto object = ObjectFromHandle<Waitable>(handle);
    return object ? WaitForAny({&object, 1}, milliseconds) : Fail(ERROR_INVALID_HANDLE);
}

DWORD WaitForMultipleObjects(DWORD count, const HANDLE* handles, BOOL all, DWORD milliseconds) {
    if (count == 0 || count > MAXIMUM_WAIT_OBJECTS || all) return Fail(ERROR_INVALID_PARAMETER);
    std::array<std::shared_ptr<Waitable>, MAXIMUM_WAIT_OBJECTS> objects;
    for (DWORD i = 0; i < count; ++i) {
        objects[i] = ObjectFromHandle<Waitable>(handles[i]);
        if (!objects[i]) return Fail(ERROR_INVALID_HANDLE);
    }
    return WaitForAny({objects.data(), count}, milliseconds);
}

struct HandleWatch::State {
    std::shared_ptr<Waitable> object;
    int descriptor = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
};

HandleWatch::HandleWatch(HANDLE handle) : state_(std::make_unique<State>(ObjectFromHandle<Waitable>(handle))) {
    if (!state_->object) {
        eventfd_write(state_->descriptor, 1);  // whoever waits finds out that the handle is closed
        return;
    }
    std::lock_guard guard(dispatcher);
    state_->object->AddWatch(state_->descriptor);
}

HandleWatch::~HandleWatch() {
    if (state_->object) {
        std::lock_guard guard(dispatcher);
        state_->object->RemoveWatch(state_->descriptor);
    }
    close(state_->descriptor);
}

int HandleWatch::Descriptor() const { return state_->descriptor; }
