#pragma once

#include <memory>
#include <vector>

#include "platform/base/futex.h"
#include "platform/base/handle.h"
#include "platform/base/sync.h"
#include "platform/base/thread_state.h"

// Internal to the layer: objects that threads wait for.

/// One lock for the states and the waiters of all objects: a wait for several of them takes exactly one, and a
/// signal reaches exactly those who wait at that moment.
extern constinit Lock dispatcher;

class Waitable;

/// One thread's wait, on its stack for as long as it lasts.
struct Waiter {
    static constexpr std::uint32_t Pending = 0xFFFFFFFE;

    ThreadState* thread;
    struct WaitEntry* entries;
    DWORD count;
    std::atomic<std::uint32_t> result{Pending};
};

/// A waiter's place in the queue of one object.
struct WaitEntry {
    Waiter* waiter;
    Waitable* object;
    WaitEntry* previous;
    WaitEntry* next;
    std::uint32_t seenState;  ///< for events of several processes: how it looked when the wait began, 0 before
};

class Waitable : public KernelObject {
public:
    // Everything here is called with the dispatcher's lock held.

    /// Takes the object for the waiter when it is ready: 0, or WAIT_ABANDONED; else WAIT_TIMEOUT.
    virtual DWORD Take(WaitEntry& entry) = 0;
    virtual bool IsReady() const = 0;

    void Append(WaitEntry& entry);
    void Remove(WaitEntry& entry);
    /// Gives the object to those who wait, in the order in which they came, for as long as it is ready.
    void ServeWaiters();

    void AddWatch(int descriptor);
    void RemoveWatch(int descriptor);
    /// Brings the watches' descriptors in line with the state.
    void UpdateWatches();

private:
    WaitEntry* first_ = nullptr;
    WaitEntry* last_ = nullptr;
    std::vector<int> watches_;
    bool watchesSignalled_ = false;
};

/// A thread or process: ready for good once it has ended.
class Ending : public Waitable {
public:
    DWORD Take(WaitEntry&) override { return ended_ ? WAIT_OBJECT_0 : WAIT_TIMEOUT; }
    bool IsReady() const override { return ended_; }

    void End(DWORD exitCode);
    DWORD ExitCode() const;  ///< STILL_ACTIVE until it has ended

private:
    bool ended_ = false;
    DWORD exitCode_ = STILL_ACTIVE;
};
