#include "platform/base/thread.h"

#include <gtest/gtest.h>
#include <sched.h>

#include "platform/base/sync.h"
#include "tests/support/await.h"
#include "tests/support/threads.h"

namespace {

TEST(Thread, IsReadyWhenItHasEnded) {
    const UniqueHandle goOn(CreateEvent(nullptr, TRUE, FALSE, nullptr));
    DWORD id = 0;
    const UniqueHandle thread(CreateThread(
        nullptr, 0, [](void* event) -> DWORD { return WaitForSingleObject(event, INFINITE) + GetCurrentThreadId(); },
        goOn.get(), 0, &id));
    DWORD code = 0;
    EXPECT_TRUE(GetExitCodeThread(thread.get(), &code));
    EXPECT_EQ(code, STILL_ACTIVE);
    EXPECT_EQ(WaitForSingleObject(thread.get(), 0), WAIT_TIMEOUT);
    SetEvent(goOn.get());
    EXPECT_EQ(WaitForSingleObject(thread.get(), LongTime), WAIT_OBJECT_0);
    EXPECT_TRUE(GetExitCodeThread(thread.get(), &code));
    EXPECT_EQ(code, id);
}

TEST(Thread, LowerPriorityCanBeTakenBack) {
    TestThread([] {
        EXPECT_TRUE(SetThreadPriority(GetCurrentThread(), THREAD_PRIORITY_LOWEST));
        EXPECT_EQ(sched_getscheduler(0), SCHED_BATCH);
        EXPECT_TRUE(SetThreadPriority(GetCurrentThread(), THREAD_PRIORITY_HIGHEST));
        EXPECT_EQ(sched_getscheduler(0), SCHED_OTHER);
    });
}

}  // namespace
