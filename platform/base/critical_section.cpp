#include <algorithm>

#include "platform/base/futex.h"
#include "platform/base/held_locks.h"
#include "platform/base/sync.h"
#include "platform/base/thread_state.h"

thread_local constinit ThreadState threadState;

namespace {

// The state is the owner's thread id, with this bit while others may be asleep.
constexpr DWORD WaitingBit = 0x80000000;

DWORD OwnerOf(DWORD state) { return state & ~WaitingBit; }

void TakeWithWaiting(CRITICAL_SECTION* section, DWORD thread) {
    for (;;) {
        DWORD seen = 0;
        // Whoever slept can't know whether others still do, so it keeps the bit.
        if (section->state.compare_exchange_strong(seen, thread | WaitingBit, std::memory_order_acquire)) return;
        if (!(seen & WaitingBit) && !section->state.compare_exchange_strong(seen, seen | WaitingBit)) continue;
        FutexWait(section->state, seen | WaitingBit);
    }
}

void AddToHeld(CRITICAL_SECTION* section) {
    section->recursion = 1;
    section->previousHeld = nullptr;
    section->nextHeld = threadState.heldSections;
    if (section->nextHeld) section->nextHeld->previousHeld = section;
    threadState.heldSections = section;
}

void RemoveFromHeld(CRITICAL_SECTION* section) {
    (section->previousHeld ? section->previousHeld->nextHeld : threadState.heldSections) = section->nextHeld;
    if (section->nextHeld) section->nextHeld->previousHeld = section->previousHeld;
}

void Release(CRITICAL_SECTION* section) {
    RemoveFromHeld(section);
    if (section->state.exchange(0, std::memory_order_release) & WaitingBit) FutexWake(section->state, 1);
}

}  // namespace

void InitializeCriticalSection(CRITICAL_SECTION* section) {
    section->state.store(0, std::memory_order_relaxed);
    section->recursion = 0;
    section->previousHeld = section->nextHeld = nullptr;
}

void DeleteCriticalSection(CRITICAL_SECTION* section) {
    if (OwnerOf(section->state.load(std::memory_order_relaxed)) == CurrentThreadId()) Release(section);
}

void EnterCriticalSection(CRITICAL_SECTION* section) {
    const DWORD thread = CurrentThreadId();
    DWORD seen = 0;
    if (!section->state.compare_exchange_strong(seen, thread, std::memory_order_acquire)) {
        if (OwnerOf(seen) == thread) {
            ++section->recursion;
            return;
        }
        TakeWithWaiting(section, thread);
    }
    AddToHeld(section);
}

BOOL TryEnterCriticalSection(CRITICAL_SECTION* section) {
    const DWORD thread = CurrentThreadId();
    DWORD seen = 0;
    if (section->state.compare_exchange_strong(seen, thread, std::memory_order_acquire)) {
        AddToHeld(section);
        return TRUE;
    }
    if (OwnerOf(seen) != thread) return FALSE;
    ++section->recursion;
    return TRUE;
}

void LeaveCriticalSection(CRITICAL_SECTION* section) {
    if (OwnerOf(section->state.load(std::memory_order_relaxed)) != CurrentThreadId()) return;
    if (--section->recursion == 0) Release(section);
}

std::vector<HeldLock<CRITICAL_SECTION>> HeldSections() {
    std::vector<HeldLock<CRITICAL_SECTION>> held;
    for (const CRITICAL_SECTION* section = threadState.heldSections; section; section = section->nextHeld)
        held.push_back({section, section->recursion});
    return held;
}

void GiveUpSections(std::span<const HeldLock<CRITICAL_SECTION>> kept) {
    CRITICAL_SECTION* next = nullptr;
    for (CRITICAL_SECTION* section = threadState.heldSections; section; section = next) {
        next = section->nextHeld;
        section->recursion = std::min(section->recursion, KeptCount(kept, section));
        if (section->recursion == 0) Release(section);
    }
}
