#pragma once

#include <sys/syscall.h>
#include <unistd.h>

#include "platform/base/types.h"

// Internal to the layer: what is looked up so often that it has to lie at a fixed place of the thread.

struct CRITICAL_SECTION;

struct ThreadState {
    DWORD id = 0;
    CRITICAL_SECTION* heldSections = nullptr;  ///< the one entered last comes first
};

extern thread_local constinit ThreadState threadState [[gnu::tls_model("initial-exec")]];

inline DWORD CurrentThreadId() {
    if (threadState.id == 0) [[unlikely]]
        threadState.id = static_cast<DWORD>(syscall(SYS_gettid));
    return threadState.id;
}
