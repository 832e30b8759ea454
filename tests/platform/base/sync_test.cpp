#include "platform/base/sync.h"

#include <gtest/gtest.h>
#include <poll.h>

#include <atomic>
#include <deque>
#include <mutex>
#include <vector>

#include "platform/base/clock.h"
#include "tests/support/await.h"
#include "tests/support/threads.h"

namespace {

UniqueHandle ManualEvent(BOOL isSet = FALSE) { return UniqueHandle(CreateEvent(nullptr, TRUE, isSet, nullptr)); }
UniqueHandle AutoEvent(BOOL isSet = FALSE) { return UniqueHandle(CreateEvent(nullptr, FALSE, isSet, nullptr)); }
UniqueHandle NewMutex() { return UniqueHandle(CreateMutex(nullptr, FALSE, nullptr)); }

bool IsReady(HANDLE handle) {
    const DWORD result = WaitForSingleObject(handle, 0);
    EXPECT_TRUE(result == WAIT_OBJECT_0 || result == WAIT_TIMEOUT);
    return result == WAIT_OBJECT_0;
}

/// Threads that wait for a handle and keep what the wait answered.
class Waiters {
public:
    Waiters(HANDLE handle, int count, DWORD milliseconds = LongTime) : results(static_cast<std::size_t>(count), 1) {
        for (DWORD& result : results)
            threads_.emplace_back([this, &result, handle, milliseconds] {
                result = WaitForSingleObject(handle, milliseconds);
                served_ += result == WAIT_OBJECT_0;
            });
        for (const TestThread& thread : threads_) thread.AwaitSleep();
    }
    int Served() {
        threads_.clear();
        return served_;
    }
    /// Whether each signal serves one of them, the first one being under way already.
    bool AreServedOneByOne(HANDLE event) {
        for (int expected = 1; expected <= static_cast<int>(results.size()); ++expected) {
            if (expected > 1) SetEvent(event);
            Await([&] { return served_ >= expected; });
            Sleep(10);
            if (served_ != expected) return false;
        }
        return true;
    }
    std::vector<DWORD> results;

private:
    std::atomic<int> served_ = 0;
    std::deque<TestThread> threads_;
};

TEST(CriticalSection, IsReentrantAndExclusive) {
    Lock lock;
    int count = 0;
    {
        std::deque<TestThread> threads;
        for (int i = 0; i < 8; ++i)
            threads.emplace_back([&] {
                for (int round = 0; round < 20'000; ++round) {
                    const std::lock_guard outer(lock);
                    const std::lock_guard inner(lock);
                    ++count;
                }
            });
    }
    EXPECT_EQ(count, 160'000);
}

TEST(CriticalSection, CanBeLeftOutOfOrder) {
    Lock first, second, third;
    first.lock();
    second.lock();
    third.lock();
    second.unlock();
    first.unlock();
    third.unlock();
    TestThread([&] {
        for (Lock* lock : {&first, &second, &third}) {
            EXPECT_TRUE(lock->try_lock());
            lock->unlock();
        }
    });
}

TEST(Event, SetThenResetReleasesEverybodyWhoWaited) {
    const UniqueHandle event = ManualEvent();
    for (int round = 0; round < 20; ++round) {
        Waiters waiters(event.get(), 6);
        SetEvent(event.get());
        ResetEvent(event.get());
        EXPECT_EQ(waiters.Served(), 6);
    }
    EXPECT_FALSE(IsReady(event.get()));
}

TEST(Event, PulseReleasesPresentWaitersAndLeavesItClear) {
    const UniqueHandle manual = ManualEvent();
    Waiters all(manual.get(), 3);
    PulseEvent(manual.get());
    EXPECT_EQ(all.Served(), 3);
    EXPECT_FALSE(IsReady(manual.get()));

    const UniqueHandle single = AutoEvent();
    PulseEvent(single.get());
    EXPECT_FALSE(IsReady(single.get()));
    Waiters waiters(single.get(), 3);
    PulseEvent(single.get());
    EXPECT_TRUE(waiters.AreServedOneByOne(single.get()));
}

TEST(Event, AutoResetIsTakenByOneSuccessfulWait) {
    const UniqueHandle event = AutoEvent();
    EXPECT_EQ(WaitForSingleObject(event.get(), 5), WAIT_TIMEOUT);
    SetEvent(event.get());
    SetEvent(event.get());
    EXPECT_TRUE(IsReady(event.get())) << "set until the next wait";
    EXPECT_FALSE(IsReady(event.get())) << "repeated signals are one";

    Waiters waiters(event.get(), 4);
    SetEvent(event.get());
    EXPECT_TRUE(waiters.AreServedOneByOne(event.get()));
    EXPECT_FALSE(IsReady(event.get()));
}

TEST(Event, NoSignalIsLostToAWaitThatTimesOut) {
    const UniqueHandle event = AutoEvent(), answer = AutoEvent();
    std::atomic<bool> isOver = false;
    TestThread waiter([&] {
        while (!isOver)
            if (WaitForSingleObject(event.get(), 1) == WAIT_OBJECT_0) SetEvent(answer.get());
    });
    for (int i = 0; i < 500 && !testing::Test::HasFailure(); ++i) {
        // Signals that come just when the wait runs out.
        std::this_thread::sleep_for(std::chrono::microseconds(1000 + i % 100));
        SetEvent(event.get());
        EXPECT_EQ(WaitForSingleObject(answer.get(), LongTime), WAIT_OBJECT_0);
    }
    isOver = true;
}

TEST(Mutex, BelongsToItsOwnerAsOftenAsItWasTaken) {
    const UniqueHandle mutex = NewMutex();
    EXPECT_TRUE(IsReady(mutex.get()));
    EXPECT_TRUE(IsReady(mutex.get()));
    TestThread([&] {
        EXPECT_FALSE(IsReady(mutex.get()));
        EXPECT_FALSE(ReleaseMutex(mutex.get()));
    });
    EXPECT_TRUE(ReleaseMutex(mutex.get()));
    TestThread([&] { EXPECT_FALSE(IsReady(mutex.get())); });
    EXPECT_TRUE(ReleaseMutex(mutex.get()));
    EXPECT_FALSE(ReleaseMutex(mutex.get()));
}

TEST(Mutex, ServesInTheOrderOfArrival) {
    const UniqueHandle mutex = NewMutex();
    WaitForSingleObject(mutex.get(), INFINITE);
    std::vector<int> order;
    {
        std::deque<TestThread> threads;
        for (int i = 0; i < 5; ++i) {
            threads.emplace_back([&, i] {
                WaitForSingleObject(mutex.get(), INFINITE);
                order.push_back(i);
                ReleaseMutex(mutex.get());
            });
            threads.back().AwaitSleep();
        }
        ReleaseMutex(mutex.get());
        // A newcomer doesn't overtake those who wait.
        WaitForSingleObject(mutex.get(), INFINITE);
        order.push_back(5);
        ReleaseMutex(mutex.get());
    }
    EXPECT_EQ(order, (std::vector{0, 1, 2, 3, 4, 5}));
}

TEST(Mutex, IsGivenUpByAnEndingThreadAndOwnedByTheNext) {
    const UniqueHandle mutex = NewMutex();
    const UniqueHandle event = ManualEvent();
    TestThread([&] { WaitForSingleObject(mutex.get(), INFINITE); });
    const HANDLE handles[] = {event.get(), mutex.get()};
    EXPECT_EQ(WaitForMultipleObjects(2, handles, FALSE, 0), WAIT_ABANDONED + 1);
    TestThread([&] { EXPECT_FALSE(IsReady(mutex.get())); });
    EXPECT_TRUE(ReleaseMutex(mutex.get()));
    EXPECT_TRUE(IsReady(mutex.get())) << "told once only";
    ReleaseMutex(mutex.get());
}

TEST(WaitForMultipleObjects, TakesOnlyTheLowestReadyOne) {
    const UniqueHandle mutex = NewMutex(), event = AutoEvent(TRUE), other = AutoEvent(TRUE);
    const HANDLE handles[] = {event.get(), mutex.get(), other.get()};
    EXPECT_EQ(WaitForMultipleObjects(3, handles, FALSE, LongTime), 0u);
    EXPECT_FALSE(IsReady(event.get()));
    EXPECT_FALSE(ReleaseMutex(mutex.get())) << "not taken";
    EXPECT_EQ(WaitForMultipleObjects(3, handles, FALSE, LongTime), 1u);
    EXPECT_TRUE(ReleaseMutex(mutex.get()));
    EXPECT_TRUE(IsReady(other.get()));
}

TEST(WaitForMultipleObjects, EndedByTheEventLeavesTheMutex) {
    const UniqueHandle mutex = NewMutex(), event = AutoEvent();
    WaitForSingleObject(mutex.get(), INFINITE);
    {
        TestThread thread([&] {
            const HANDLE handles[] = {mutex.get(), event.get()};
            EXPECT_EQ(WaitForMultipleObjects(2, handles, FALSE, LongTime), 1u);
        });
        thread.AwaitSleep();
        SetEvent(event.get());
    }
    ReleaseMutex(mutex.get());
    EXPECT_EQ(WaitForSingleObject(mutex.get(), 0), WAIT_OBJECT_0) << "neither owned nor given up by the thread";
    ReleaseMutex(mutex.get());
}

TEST(CloseHandle, HarmsNobodyWhoWaits) {
    UniqueHandle event = ManualEvent();
    const HANDLE handle = event.get();
    Waiters waiters(handle, 2, 100);
    event.reset();
    EXPECT_EQ(waiters.Served(), 0);
    EXPECT_EQ(waiters.results, (std::vector<DWORD>{WAIT_TIMEOUT, WAIT_TIMEOUT}));
    EXPECT_EQ(WaitForSingleObject(handle, INFINITE), WAIT_FAILED) << "at once";
    EXPECT_EQ(GetLastError(), ERROR_INVALID_HANDLE);
}

TEST(HandleWatch, IsReadableWhileTheHandleIsReady) {
    const auto isReadable = [](const HandleWatch& watch) {
        pollfd descriptor{watch.Descriptor(), POLLIN, 0};
        return poll(&descriptor, 1, 0) == 1;
    };
    const UniqueHandle event = AutoEvent(TRUE);
    const HandleWatch first(event.get()), second(event.get());
    EXPECT_TRUE(isReadable(first) && isReadable(second));
    EXPECT_TRUE(IsReady(event.get()));
    EXPECT_FALSE(isReadable(first) || isReadable(second));
    SetEvent(event.get());
    EXPECT_TRUE(isReadable(first) && isReadable(second));

    UniqueHandle mutex = NewMutex();
    WaitForSingleObject(mutex.get(), INFINITE);
    const HandleWatch owned(mutex.get());
    EXPECT_FALSE(isReadable(owned));
    ReleaseMutex(mutex.get());
    EXPECT_TRUE(isReadable(owned));
}

}  // namespace
