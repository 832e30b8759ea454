#include <algorithm>
#include <mutex>

#include "platform/base/held_locks.h"
#include "platform/base/native.h"
#include "platform/base/wait.h"

class Mutex : public Waitable {
public:
    ~Mutex() override {
        std::lock_guard guard(dispatcher);
        if (owner_) RemoveFromOwned();
    }

    DWORD Take(WaitEntry& entry) override {
        ThreadState* thread = entry.waiter->thread;
        if (owner_ && owner_ != thread) return WAIT_TIMEOUT;
        if (owner_ == thread) {
            ++count_;
            return WAIT_OBJECT_0;
        }
        GiveTo(*thread);
        return std::exchange(isAbandoned_, false) ? WAIT_ABANDONED : WAIT_OBJECT_0;
    }
    bool IsReady() const override { return !owner_; }

    void GiveTo(ThreadState& thread) {
        owner_ = &thread;
        count_ = 1;
        previousOwned_ = nullptr;
        nextOwned_ = thread.ownedMutexes;
        if (nextOwned_) nextOwned_->previousOwned_ = this;
        thread.ownedMutexes = this;
    }

    bool Release(const ThreadState& thread) {
        if (owner_ != &thread) return false;
        if (--count_ == 0) PassOn();
        return true;
    }

    void GiveUp(LONG keptCount) {
        count_ = std::min(count_, keptCount);
        if (count_ > 0) return;
        isAbandoned_ = true;
        PassOn();
    }

    LONG Count() const { return count_; }
    Mutex* NextOwned() const { return nextOwned_; }

private:
    void PassOn() {
        RemoveFromOwned();
        owner_ = nullptr;
        ServeWaiters();
    }

    void RemoveFromOwned() {
        (previousOwned_ ? previousOwned_->nextOwned_ : owner_->ownedMutexes) = nextOwned_;
        if (nextOwned_) nextOwned_->previousOwned_ = previousOwned_;
    }

    ThreadState* owner_ = nullptr;
    LONG count_ = 0;
    bool isAbandoned_ = false;
    Mutex* previousOwned_ = nullptr;
    Mutex* nextOwned_ = nullptr;
};

HANDLE CreateMutex(SECURITY_ATTRIBUTES*, BOOL initialOwner, LPCSTR name) {
    if (name) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return nullptr;
    }
    auto mutex = std::make_shared<Mutex>();
    if (initialOwner) {
        ThreadState& thread = PreparedThread();
        std::lock_guard guard(dispatcher);
        mutex->GiveTo(thread);
    }
    return NewHandle(std::move(mutex));
}

BOOL ReleaseMutex(HANDLE handle) {
    const auto mutex = ObjectFromHandle<Mutex>(handle);
    if (!mutex) return Fail(ERROR_INVALID_HANDLE);
    std::lock_guard guard(dispatcher);
    return mutex->Release(threadState) ? TRUE : Fail(ERROR_NOT_OWNER);
}

std::vector<HeldLock<Mutex>> OwnedMutexes() {
    std::vector<HeldLock<Mutex>> owned;
    std::lock_guard guard(dispatcher);
    for (const Mutex* mutex = threadState.ownedMutexes; mutex; mutex = mutex->NextOwned())
        owned.push_back({mutex, mutex->Count()});
    return owned;
}

void GiveUpMutexes(std::span<const HeldLock<Mutex>> kept) {
    std::lock_guard guard(dispatcher);
    Mutex* next = nullptr;
    for (Mutex* mutex = threadState.ownedMutexes; mutex; mutex = next) {
        next = mutex->NextOwned();
        mutex->GiveUp(KeptCount(kept, mutex));
    }
}
