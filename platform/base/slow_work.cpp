#include "platform/base/slow_work.h"

#include <memory>
#include <utility>
#include <vector>

#include "platform/base/sync.h"
#include "platform/base/thread.h"

namespace {

std::vector<UniqueHandle> threads;

DWORD Work(void* parameter) {
    const std::unique_ptr<std::function<void()>> work(static_cast<std::function<void()>*>(parameter));
    (*work)();
    return 0;
}

}  // namespace

HANDLE StartSlowWork(std::function<void()> work) {
    IsSlowWorkRunning();  // forgets what has ended
    threads.emplace_back(CreateThread(nullptr, 0, Work, new std::function(std::move(work)), 0, nullptr));
    return threads.back().get();
}

std::optional<bool> AskSlowDisk(DWORD longest, std::function<bool()> question) {
    const auto answer = std::make_shared<bool>();
    const HANDLE thread = StartSlowWork([answer, question = std::move(question)] { *answer = question(); });
    if (WaitForSingleObject(thread, longest) != WAIT_OBJECT_0) return std::nullopt;
    return *answer;
}

bool IsSlowWorkRunning(DWORD longest) {
    std::erase_if(threads, [&](const auto& thread) {
        const bool isRunning = WaitForSingleObject(thread.get(), longest) == WAIT_TIMEOUT;
        if (isRunning) longest = 0;  // the others have had theirs meanwhile
        return !isRunning;
    });
    return !threads.empty();
}
