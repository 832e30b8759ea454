#pragma once

#include <sys/syscall.h>
#include <unistd.h>

#include "platform/base/types.h"

// Internal to the layer: what is looked up so often that it has to lie at a fixed place of the thread.

struct CRITICAL_SECTION;

struct ThreadState {
    DWORD id = 0;
    bool isPrepared = false;
    CRITICAL_SECTION* heldSections = nullptr;  ///< the one entered last comes first
    class Mutex* ownedMutexes = nullptr;       ///< changed under the dispatcher's lock
    struct FaultGuard* guard = nullptr;        ///< the innermost one
    struct FaultStack* faultStack = nullptr;
    const char* loading = nullptr;  ///< the library that the dynamic linker is busy with
};

extern thread_local constinit ThreadState threadState [[gnu::tls_model("initial-exec")]];

inline DWORD CurrentThreadId() {
    if (threadState.id == 0) [[unlikely]]
        threadState.id = static_cast<DWORD>(syscall(SYS_gettid));
    return threadState.id;
}

/// Gives the calling thread its alternate signal stack, and sees to what is due at its end.
void PrepareThread();

inline ThreadState& PreparedThread() {
    if (!threadState.isPrepared) [[unlikely]]
        PrepareThread();
    return threadState;
}
