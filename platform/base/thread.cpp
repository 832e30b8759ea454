#include "platform/base/thread.h"

#include <pthread.h>
#include <sched.h>

#include <atomic>
#include <climits>
#include <mutex>

#include "platform/base/fault.h"
#include "platform/base/fault_stack.h"
#include "platform/base/held_locks.h"
#include "platform/base/module_events.h"
#include "platform/base/native.h"
#include "platform/base/wait.h"

namespace {

class Thread : public Ending {
public:
    DWORD Id() {
        std::uint32_t id;
        while ((id = id_.load(std::memory_order_acquire)) == 0) FutexWait(id_, 0);
        return id;
    }
    void SetId(DWORD id) {
        id_.store(id, std::memory_order_release);
        FutexWake(id_, INT_MAX);
    }

    bool SetPriority(int priority) {
        const DWORD id = Id();
        std::lock_guard guard(dispatcher);
        if (IsReady()) return false;  // the id may be another thread's by now
        const sched_param none{};
        return sched_setscheduler(static_cast<pid_t>(id), priority < 0 ? SCHED_BATCH : SCHED_OTHER, &none) == 0;
    }

private:
    std::atomic<std::uint32_t> id_ = 0;
};

/// What is due when a thread ends. It is made before any other object of its thread, so it goes last.
struct ThreadLife {
    std::shared_ptr<Thread> thread;
    DWORD exitCode = 0;
    bool isAttached = false;

    ~ThreadLife() {
        if (IsMainThread()) return;  // the process ends
        if (isAttached) NotifyThreadDetach();
        GiveUpSections({});
        GiveUpMutexes({});
        if (thread) thread->End(exitCode);
        RemoveFaultStack();
    }

    static bool IsMainThread() { return static_cast<pid_t>(CurrentThreadId()) == getpid(); }
};

ThreadLife& CurrentLife() {
    thread_local ThreadLife life;
    return life;
}

const HANDLE CurrentThreadHandle = reinterpret_cast<HANDLE>(INT_PTR{-2});

std::shared_ptr<Thread> ThreadFromHandle(HANDLE handle) {
    if (handle != CurrentThreadHandle) return ObjectFromHandle<Thread>(handle);
    PreparedThread();
    ThreadLife& life = CurrentLife();
    if (!life.thread) {
        life.thread = std::make_shared<Thread>();
        life.thread->SetId(CurrentThreadId());
    }
    return life.thread;
}

struct ThreadStart {
    std::shared_ptr<Thread> thread;
    THREAD_START_ROUTINE routine;
    void* parameter;
};

void* RunThread(void* data) {
    const std::unique_ptr<ThreadStart> start(static_cast<ThreadStart*>(data));
    ThreadLife& life = CurrentLife();
    life.thread = start->thread;
    life.thread->SetId(CurrentThreadId());
    AdoptCurrentThread();
    life.exitCode = guarded(
        "Thread", [&] { return start->routine(start->parameter); }, static_cast<DWORD>(GuardedFault));
    return nullptr;
}

}  // namespace

void PrepareThread() {
    threadState.isPrepared = true;
    CurrentLife();
    AddFaultStack();
}

void AdoptCurrentThread() {
    PreparedThread();
    ThreadLife& life = CurrentLife();
    if (life.isAttached || ThreadLife::IsMainThread()) return;
    life.isAttached = true;
    NotifyThreadAttach();
}

HANDLE CreateThread(SECURITY_ATTRIBUTES*, std::size_t stackSize, THREAD_START_ROUTINE routine, void* parameter, DWORD,
                    DWORD* threadId) {
    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    pthread_attr_setdetachstate(&attributes, PTHREAD_CREATE_DETACHED);
    std::size_t defaultSize = 0;
    pthread_attr_getstacksize(&attributes, &defaultSize);
    if (stackSize > defaultSize) pthread_attr_setstacksize(&attributes, stackSize);

    auto thread = std::make_shared<Thread>();
    auto start = std::make_unique<ThreadStart>(thread, routine, parameter);
    pthread_t ignored;
    const int error = pthread_create(&ignored, &attributes, RunThread, start.get());
    pthread_attr_destroy(&attributes);
    if (error != 0) {
        SetLastError(ERROR_NOT_ENOUGH_MEMORY);
        return nullptr;
    }
    start.release();
    if (threadId) *threadId = thread->Id();
    return NewHandle(std::move(thread));
}

DWORD GetCurrentThreadId() { return CurrentThreadId(); }

HANDLE GetCurrentThread() { return CurrentThreadHandle; }

BOOL GetExitCodeThread(HANDLE handle, DWORD* code) {
    // A process's main thread counts as well.
    const std::shared_ptr<Ending> ending =
        handle == CurrentThreadHandle ? ThreadFromHandle(handle) : ObjectFromHandle<Ending>(handle);
    if (!ending) return Fail(ERROR_INVALID_HANDLE);
    *code = ending->ExitCode();
    return TRUE;
}

BOOL SetThreadPriority(HANDLE handle, int priority) {
    if (priority < THREAD_PRIORITY_LOWEST || priority > THREAD_PRIORITY_HIGHEST) return Fail(ERROR_INVALID_PARAMETER);
    const auto thread = ThreadFromHandle(handle);
    return thread && thread->SetPriority(priority) ? TRUE : Fail(ERROR_INVALID_HANDLE);
}
