#pragma once

#include <atomic>
#include <memory>
#include <mutex>

#include "platform/base/types.h"

// Handles, locks, events and waits. Waits serve no window messages: see WaitServingMessages for the few
// places that need it.

constexpr DWORD WAIT_OBJECT_0 = 0;
constexpr DWORD WAIT_ABANDONED = 0x80;
constexpr DWORD WAIT_ABANDONED_0 = WAIT_ABANDONED;
constexpr DWORD WAIT_TIMEOUT = 258;
constexpr DWORD WAIT_FAILED = 0xFFFFFFFF;
constexpr DWORD STILL_ACTIVE = 259;
constexpr DWORD MAXIMUM_WAIT_OBJECTS = 64;

struct SECURITY_ATTRIBUTES;

/// Closes any handle: file, mapping, event, mutex, thread or process. Those who wait on it are not harmed.
BOOL CloseHandle(HANDLE handle);

/// Re-entrant. A fault in guarded code gives up what its thread has entered since, so the program's code
/// locks with nothing else. Zero-filled memory is a critical section that nobody holds.
struct CRITICAL_SECTION {
    std::atomic<DWORD> state;  ///< the owner's thread id, and whether others wait
    LONG recursion;
    CRITICAL_SECTION* previousHeld;  ///< the list of what the owner holds
    CRITICAL_SECTION* nextHeld;
};
void InitializeCriticalSection(CRITICAL_SECTION* section);
void DeleteCriticalSection(CRITICAL_SECTION* section);
void EnterCriticalSection(CRITICAL_SECTION* section);
BOOL TryEnterCriticalSection(CRITICAL_SECTION* section);
void LeaveCriticalSection(CRITICAL_SECTION* section);

/// A lock of the program's own C++ code, for std::lock_guard and std::unique_lock.
class Lock {
public:
    constexpr Lock() = default;
    ~Lock() { DeleteCriticalSection(&section_); }
    Lock(const Lock&) = delete;
    Lock& operator=(const Lock&) = delete;
    void lock() { EnterCriticalSection(&section_); }
    bool try_lock() { return TryEnterCriticalSection(&section_) != FALSE; }
    void unlock() { LeaveCriticalSection(&section_); }

private:
    CRITICAL_SECTION section_{};
};

/// A named event is shared by the processes of one user and one data folder, and dies with its last handle.
HANDLE CreateEvent(SECURITY_ATTRIBUTES* security, BOOL manualReset, BOOL initialState, LPCSTR name);
HANDLE OpenEvent(DWORD access, BOOL inherit, LPCSTR name);
BOOL SetEvent(HANDLE event);
BOOL ResetEvent(HANDLE event);
BOOL PulseEvent(HANDLE event);

/// Owned and re-entrant. Waiters get it in the order in which they came.
HANDLE CreateMutex(SECURITY_ATTRIBUTES* security, BOOL initialOwner, LPCSTR name);
BOOL ReleaseMutex(HANDLE mutex);

DWORD WaitForSingleObject(HANDLE handle, DWORD milliseconds);
/// Any one of them: the lowest ready index wins, and only that object is consumed. `all` is not supported.
DWORD WaitForMultipleObjects(DWORD count, const HANDLE* handles, BOOL all, DWORD milliseconds);

/// For the window side: a descriptor that is readable while `handle` is ready or closed. It takes nothing: wait
/// for the handle with a time-out of 0 afterwards.
class HandleWatch {
public:
    explicit HandleWatch(HANDLE handle);
    ~HandleWatch();
    HandleWatch(const HandleWatch&) = delete;
    HandleWatch& operator=(const HandleWatch&) = delete;
    int Descriptor() const;

private:
    struct State;
    std::unique_ptr<State> state_;
};

// Sequentially consistent, on plain words as the records of the program hold them.
inline LONG InterlockedIncrement(LONG* value) { return __atomic_add_fetch(value, 1, __ATOMIC_SEQ_CST); }
inline LONG InterlockedDecrement(LONG* value) { return __atomic_sub_fetch(value, 1, __ATOMIC_SEQ_CST); }

struct CloseHandleDeleter {
    using pointer = HANDLE;
    void operator()(HANDLE handle) const { CloseHandle(handle); }
};
/// Owns a handle that is NULL when there is none. For files, whose "none" is -1, see UniqueFile.
using UniqueHandle = std::unique_ptr<void, CloseHandleDeleter>;
