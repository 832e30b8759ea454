#include "app/conversion/script/script_lock.h"

#include <algorithm>
#include <utility>

#include "platform/base/thread.h"

ScriptLock::ScriptLock() : owner_(GetCurrentThreadId()) {}

std::vector<ScriptLock::Reader>::iterator ScriptLock::FindReader(DWORD thread) {
    return std::find_if(readers_.begin(), readers_.end(),
                        [&](const Reader& reader) { return reader.thread == thread; });
}

void ScriptLock::WaitForChange(std::unique_lock<Lock>& guard) {
    const UniqueHandle freed(CreateEvent(nullptr, TRUE, FALSE, nullptr));
    waiting_.push_back(freed.get());
    guard.unlock();
    WaitForSingleObject(freed.get(), INFINITE);
    guard.lock();
}

/// Each has an event of its own, so that no other one can take the news away.
void ScriptLock::TellWaiting() {
    for (const HANDLE freed : std::exchange(waiting_, {})) SetEvent(freed);
}

void ScriptLock::LockWrite() {
    std::unique_lock guard(lock_);
    const bool isFirst = ++writerDepth_ == 1;
    while (isFirst && !readers_.empty()) WaitForChange(guard);
}

void ScriptLock::UnlockWrite() {
    std::lock_guard guard(lock_);
    writerDepth_ = std::max(writerDepth_ - 1, 0);
    if (writerDepth_ == 0) TellWaiting();
}

void ScriptLock::LockRead() {
    const DWORD thread = GetCurrentThreadId();
    if (IsOwner()) return;
    std::unique_lock guard(lock_);
    while (writerDepth_ > 0 && FindReader(thread) == readers_.end()) WaitForChange(guard);
    const auto reader = FindReader(thread);
    if (reader == readers_.end())
        readers_.push_back({thread, 1});
    else
        ++reader->depth;
}

void ScriptLock::UnlockRead() {
    if (IsOwner()) return;
    std::lock_guard guard(lock_);
    const auto reader = FindReader(GetCurrentThreadId());
    if (reader != readers_.end() && --reader->depth == 0) {
        readers_.erase(reader);
        TellWaiting();
    }
}

DWORD ScriptLock::SetOwner(DWORD thread) { return owner_.exchange(thread); }
bool ScriptLock::IsOwner() const { return owner_ == GetCurrentThreadId(); }
