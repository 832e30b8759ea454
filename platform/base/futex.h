#pragma once

#include <linux/futex.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <climits>
#include <cstdint>
#include <ctime>

// Internal to the layer: sleeping on a word until somebody changes it.

enum class FutexScope : int { Process = FUTEX_PRIVATE_FLAG, Machine = 0 };

/// Returns at once when the word isn't `expected` any more. `deadline` is a time of CLOCK_MONOTONIC, NULL for none.
/// It may return early: look at the word again.
inline void FutexWait(std::atomic<std::uint32_t>& word, std::uint32_t expected, const timespec* deadline = nullptr,
                      FutexScope scope = FutexScope::Process) {
    syscall(SYS_futex, &word, FUTEX_WAIT_BITSET | static_cast<int>(scope), expected, deadline, nullptr,
            FUTEX_BITSET_MATCH_ANY);
}

inline void FutexWake(std::atomic<std::uint32_t>& word, int threads, FutexScope scope = FutexScope::Process) {
    syscall(SYS_futex, &word, FUTEX_WAKE | static_cast<int>(scope), threads, nullptr, nullptr, 0);
}
