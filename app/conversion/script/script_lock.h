#pragma once

#include <atomic>
#include <mutex>
#include <vector>

#include "platform/base/sync.h"

/// Many readers or one writer. The thread that made the script writes and never waits as a reader; both sides nest,
/// and who reads already goes on reading while a writer waits.
class ScriptLock {
public:
    ScriptLock();
    ScriptLock(const ScriptLock&) = delete;
    ScriptLock& operator=(const ScriptLock&) = delete;

    void LockWrite();
    void UnlockWrite();
    void LockRead();
    void UnlockRead();
    DWORD SetOwner(DWORD thread);
    bool IsOwner() const;

private:
    struct Reader {
        DWORD thread;
        int depth;
    };
    std::vector<Reader>::iterator FindReader(DWORD thread);
    void WaitForChange(std::unique_lock<Lock>& guard);
    void TellWaiting();

    Lock lock_;
    std::vector<HANDLE> waiting_;
    std::atomic<DWORD> owner_;
    int writerDepth_ = 0;
    std::vector<Reader> readers_;
};
