#include "platform/base/fault.h"

#include <gtest/gtest.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cfenv>
#include <cstdlib>
#include <mutex>
#include <stdexcept>
#include <string>
#include <thread>

#include "platform/base/sync.h"
#include "platform/base/thread.h"
#include "tests/support/await.h"

// Given by the sanitizers' libraries, so that a test can stand in the allocator's way.
extern "C" [[gnu::weak]] int __sanitizer_install_malloc_and_free_hooks(void (*onMalloc)(const volatile void*,
                                                                                        std::size_t),
                                                                       void (*onFree)(const volatile void*));

namespace {

#define UNCHECKED [[maybe_unused, gnu::noinline, gnu::no_sanitize("address", "undefined")]]

UNCHECKED void WriteThroughBadPointer() { *reinterpret_cast<volatile int*>(0x1230) = 1; }
UNCHECKED void ReadThroughBadPointer() { [[maybe_unused]] int value = *reinterpret_cast<volatile int*>(0x1230); }
UNCHECKED void DivideByZero() {
    volatile int zero = 0;
    [[maybe_unused]] volatile int result = 100 / zero;
}
UNCHECKED void RunIllegalInstruction() { asm volatile(".4byte 0x0B0F"); }  // on x86 and ARM alike
UNCHECKED int OverflowStack(int depth) {
    volatile char frame[1024];
    frame[0] = 1;
    return frame[0] == 0 ? depth : OverflowStack(depth + 1) + frame[0];
}
UNCHECKED void ReadBehindShortenedFile() {
    char name[] = "/tmp/tarvex-fault-XXXXXX";
    const int file = mkstemp(name);
    unlink(name);
    const auto* data = static_cast<volatile char*>(mmap(nullptr, 4096, PROT_READ, MAP_SHARED, file, 0));
    close(file);
    [[maybe_unused]] const char value = *data;
}

struct Fault {
    const char* name;
    void (*strike)();
    DWORD code;
};

constexpr Fault Faults[] = {
    {"BadWrite", WriteThroughBadPointer, EXCEPTION_ACCESS_VIOLATION},
    {"BadRead", ReadThroughBadPointer, EXCEPTION_ACCESS_VIOLATION},
#ifdef __x86_64__  // elsewhere the result is 0
    {"DivisionByZero", DivideByZero, EXCEPTION_INT_DIVIDE_BY_ZERO},
#endif
    {"IllegalInstruction", RunIllegalInstruction, EXCEPTION_ILLEGAL_INSTRUCTION},
    {"StackOverflow", [] { OverflowStack(0); }, EXCEPTION_STACK_OVERFLOW},
    {"ShortenedFile", ReadBehindShortenedFile, EXCEPTION_IN_PAGE_ERROR},
    {"Exception", [] { throw std::runtime_error("no such codec"); }, EXCEPTION_CPP},
};

FaultAnswer Keep(const FaultRecord& record, void* context) {
    *static_cast<FaultRecord*>(context) = record;
    return FaultAnswer::Take;
}

DWORD RunInThread(THREAD_START_ROUTINE routine, void* parameter) {
    const UniqueHandle thread(CreateThread(nullptr, 0, routine, parameter, 0, nullptr));
    EXPECT_EQ(WaitForSingleObject(thread.get(), LongTime), WAIT_OBJECT_0);
    DWORD exitCode = 0;
    EXPECT_TRUE(GetExitCodeThread(thread.get(), &exitCode));
    return exitCode;
}

bool IsFreeForOthers(Lock& lock) {
    return RunInThread(
        [](void* other) -> DWORD {
            Lock& section = *static_cast<Lock*>(other);
            if (!section.try_lock()) return 0;
            section.unlock();
            return 1;
        },
        &lock);
}

DWORD WaitInThread(HANDLE handle) {
    return RunInThread([](void* mutex) { return WaitForSingleObject(mutex, 0); }, handle);
}

class GuardTest : public testing::TestWithParam<Fault> {};

void CheckGuard(const Fault& fault) {
    Lock outer, inner;
    const UniqueHandle mutex(CreateMutex(nullptr, FALSE, nullptr));
    FaultRecord record;
    for (int round = 0; round < 3; ++round) {
        outer.lock();
        const HRESULT result = guarded(
            "FxView",
            [&] {
                Lock onStack;
                onStack.lock();
                outer.lock();
                inner.lock();
                WaitForSingleObject(mutex.get(), INFINITE);
                fault.strike();
                return HRESULT{0};
            },
            GuardedFault, Keep, &record);
        EXPECT_EQ(result, GuardedFault);
        EXPECT_EQ(record.code, fault.code);
        EXPECT_STREQ(record.place, "FxView");
        EXPECT_EQ(record.threadId, GetCurrentThreadId());
        EXPECT_FALSE(IsFreeForOthers(outer)) << "held since before the guard";
        outer.unlock();
        EXPECT_TRUE(IsFreeForOthers(outer));
        EXPECT_TRUE(IsFreeForOthers(inner));
        EXPECT_EQ(WaitInThread(mutex.get()), WAIT_ABANDONED);
    }
}

TEST_P(GuardTest, CostsOneCallAndGivesUpLocks) { CheckGuard(GetParam()); }

TEST_P(GuardTest, WorksInEveryThread) {
    RunInThread(
        [](void* fault) -> DWORD {
            CheckGuard(*static_cast<const Fault*>(fault));
            return 0;
        },
        const_cast<Fault*>(&GetParam()));
}

TEST_P(GuardTest, WorksInThreadsOfLibraries) {
    std::thread([] { CheckGuard(GetParam()); }).join();
}

INSTANTIATE_TEST_SUITE_P(Faults, GuardTest, testing::ValuesIn(Faults),
                         [](const auto& info) { return std::string(info.param.name); });

TEST(Guard, RecordTellsWhatHappened) {
    FaultRecord record;
    guarded(
        "A", [] { return WriteThroughBadPointer(), 0; }, 1, Keep, &record);
    EXPECT_EQ(record.parameterCount, 2u);
    EXPECT_EQ(record.parameters[0], 1u);
    EXPECT_EQ(record.parameters[1], 0x1230u);
    EXPECT_EQ(record.stackBytes, sizeof record.stack);

    guarded(
        "A", [] { return throw std::runtime_error("no such codec"), 0; }, 1, Keep, &record);
    EXPECT_STREQ(record.text, "no such codec");
    EXPECT_EQ(record.parameterCount, 0u);
}

TEST(Guard, PassesOnToTheOuterGuard) {
    FaultRecord record;
    bool innerWentOn = false;
    const int result = guarded(
        "Outer",
        [&] {
            guarded(
                "Inner", [] { return RunIllegalInstruction(), 0; }, 1,
                [](const FaultRecord&, void*) { return FaultAnswer::PassOn; });
            innerWentOn = true;
            return 2;
        },
        3, Keep, &record);
    EXPECT_EQ(result, 3);
    EXPECT_FALSE(innerWentOn);
    EXPECT_STREQ(record.place, "Outer");
    EXPECT_EQ(record.code, EXCEPTION_ILLEGAL_INSTRUCTION);
}

TEST(Guard, FilterMayRunGuardedCodeThatFails) {
    DWORD code = 0;
    guarded(
        "Outer", [] { return RunIllegalInstruction(), 0; }, 1,
        [](const FaultRecord& record, void* context) {
            guarded(
                "Report", [] { return WriteThroughBadPointer(), 0; }, 1);
            *static_cast<DWORD*>(context) = record.code;
            return FaultAnswer::Take;
        },
        &code);
    EXPECT_EQ(code, EXCEPTION_ILLEGAL_INSTRUCTION);
}

TEST(Guard, PutsFloatingPointBack) {
    guarded(
        "A", [] { return std::fesetround(FE_TOWARDZERO), ReadThroughBadPointer(), 0; }, 1);
    EXPECT_EQ(std::fegetround(), FE_TONEAREST);
}

TEST(Thread, EndsReadyAfterAFault) {
    const UniqueHandle mutex(CreateMutex(nullptr, FALSE, nullptr));
    const DWORD exitCode = RunInThread(
        [](void* handle) -> DWORD {
            WaitForSingleObject(handle, INFINITE);
            WriteThroughBadPointer();
            return 0;
        },
        mutex.get());
    EXPECT_EQ(exitCode, static_cast<DWORD>(GuardedFault));
    EXPECT_EQ(WaitForSingleObject(mutex.get(), 0), WAIT_ABANDONED);
}

void FaultWithStuckHeap() {
    static bool isStuck = false;
    __sanitizer_install_malloc_and_free_hooks(
        [](const volatile void*, std::size_t bytes) {
            while (isStuck && bytes > 16 * 1024) pause();  // the sanitizer itself takes small blocks at the fault
        },
        [](const volatile void*) {});
    guarded(
        "Heap",
        [] {
            isStuck = true;
            return RunIllegalInstruction(), 0;
        },
        1);
}

TEST(GuardDeathTest, WhatNobodyTakesEndsTheProcess) {
    testing::GTEST_FLAG(death_test_style) = "threadsafe";
    const auto crashes = testing::ExitedWithCode(CrashExitCode);
    EXPECT_EXIT(guarded(
                    "Main", [] { return RunIllegalInstruction(), 0; }, 1,
                    [](const FaultRecord&, void*) { return FaultAnswer::PassOn; }),
                crashes, "0xC000001D.*Program");
    EXPECT_EXIT(guarded(
                    "Allocator", [] { return std::abort(), 0; }, 1),
                crashes, "0xC0000025.*Allocator");
    if (!__sanitizer_install_malloc_and_free_hooks) return;
    EXPECT_EXIT(FaultWithStuckHeap(), crashes, "0xC000001D.*Heap");
}

}  // namespace
