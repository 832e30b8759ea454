#pragma once

#include <span>
#include <vector>

#include "platform/base/types.h"

// Internal to the layer: what the calling thread holds, so that a guard can give up what was taken since.

struct CRITICAL_SECTION;
class Mutex;

template <typename T>
struct HeldLock {
    const T* lock;
    LONG count;  ///< how many times it was taken
};

std::vector<HeldLock<CRITICAL_SECTION>> HeldSections();
std::vector<HeldLock<Mutex>> OwnedMutexes();

// Bring what the thread holds back to `kept`. What was left since stays free.
void GiveUpSections(std::span<const HeldLock<CRITICAL_SECTION>> kept);
void GiveUpMutexes(std::span<const HeldLock<Mutex>> kept);

template <typename T>
LONG KeptCount(std::span<const HeldLock<T>> kept, const T* lock) {
    for (const HeldLock<T>& held : kept)
        if (held.lock == lock) return held.count;
    return 0;
}
