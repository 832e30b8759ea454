#pragma once

#include "platform/base/sync.h"

/// Holds a mutex until it goes, or for whoever gives it back later.
class MutexGuard {
public:
    explicit MutexGuard(HANDLE mutex, DWORD longest = INFINITE)
        : mutex_(WaitForSingleObject(mutex, longest) == WAIT_TIMEOUT ? nullptr : mutex) {}
    ~MutexGuard() {
        if (mutex_) ReleaseMutex(mutex_);
    }
    MutexGuard(const MutexGuard&) = delete;
    MutexGuard& operator=(const MutexGuard&) = delete;
    explicit operator bool() const { return mutex_ != nullptr; }
    void Keep() { mutex_ = nullptr; }

private:
    HANDLE mutex_;
};
