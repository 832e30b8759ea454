#include "platform/base/system.h"

#include <gtest/gtest.h>

#include <atomic>

#include "platform/base/clock.h"
#include "platform/base/thread.h"

namespace {

struct Ticks {
    std::atomic<int> count = 0;
    std::atomic<bool> isInside = false;
    std::atomic<bool> endsItself = false;

    static void Count(UINT id, UINT, DWORD_PTR user, DWORD_PTR, DWORD_PTR) {
        auto* ticks = reinterpret_cast<Ticks*>(user);
        ticks->isInside = true;
        Sleep(5);
        if (++ticks->count == 3 && ticks->endsItself) timeKillEvent(id);
        ticks->isInside = false;
    }
    DWORD_PTR Address() { return reinterpret_cast<DWORD_PTR>(this); }
    void WaitFor(int wanted) const {
        while (count < wanted) Sleep(1);
    }
};

}  // namespace

TEST(PeriodicTick, IsOverWhenItsEndReturns) {
    for (int turn = 0; turn < 20; ++turn) {
        Ticks ticks;
        const UINT id = timeSetEvent(1, 0, Ticks::Count, ticks.Address(), TIME_PERIODIC);
        ASSERT_NE(id, 0u);
        ticks.WaitFor(1 + turn % 3);
        EXPECT_EQ(timeKillEvent(id), 0u);
        EXPECT_FALSE(ticks.isInside);
        const int count = ticks.count;
        Sleep(3);
        EXPECT_EQ(ticks.count, count);
        EXPECT_NE(timeKillEvent(id), 0u);
    }
}

TEST(PeriodicTick, MayEndItself) {
    Ticks ticks;
    ticks.endsItself = true;
    const UINT id = timeSetEvent(1, 0, Ticks::Count, ticks.Address(), TIME_PERIODIC);
    ticks.WaitFor(3);
    while (timeKillEvent(id) == 0) Sleep(1);
    EXPECT_EQ(ticks.count, 3);
}

TEST(System, PassesTheProgramsTests) {
    OSVERSIONINFO version;
    ASSERT_TRUE(GetVersionEx(&version));
    EXPECT_GE(version.dwMajorVersion, 4u);
    EXPECT_NE(version.dwPlatformId, VER_PLATFORM_WIN32_WINDOWS);
    EXPECT_NE(version.dwPlatformId, VER_PLATFORM_WIN32_NT);

    SYSTEM_INFO system;
    GetSystemInfo(&system);
    EXPECT_GE(system.dwNumberOfProcessors, 1u);
    EXPECT_LT(system.lpMinimumApplicationAddress, &system);
    EXPECT_GT(system.lpMaximumApplicationAddress, &system);

    MEMORYSTATUS memory;
    GlobalMemoryStatus(&memory);
    EXPECT_GT(memory.dwTotalPhys, 64u << 20);
    EXPECT_GE(memory.dwTotalPageFile, memory.dwTotalPhys);
    EXPECT_LE(memory.dwMemoryLoad, 100u);
}

TEST(System, SoundsNeverWaitOrFail) {
    const DWORD start = GetTickCount();
    for (const char* name : {"SystemDefault", "SystemExclamation", "Quorvane_DoneProcessing", "Unknown"})
        EXPECT_TRUE(sndPlaySound(name, SND_ASYNC | SND_ALIAS));
    EXPECT_LT(GetTickCount() - start, 10'000u);
}
