#include <benchmark/benchmark.h>

#include <mutex>

#include "platform/base/fault.h"
#include "platform/base/sync.h"

// The layer's lock beside the C++ library's, alone and with others about.

namespace {

template <typename Mutex>
void EnterAndLeave(benchmark::State& state) {
    static Mutex mutex;
    for (auto _ : state) {
        std::lock_guard guard(mutex);
        benchmark::ClobberMemory();
    }
}
BENCHMARK(EnterAndLeave<Lock>);
BENCHMARK(EnterAndLeave<std::recursive_mutex>);
BENCHMARK(EnterAndLeave<Lock>)->Threads(4)->UseRealTime();
BENCHMARK(EnterAndLeave<std::recursive_mutex>)->Threads(4)->UseRealTime();

void SetAndTakeEvent(benchmark::State& state) {
    const UniqueHandle event(CreateEvent(nullptr, FALSE, FALSE, nullptr));
    for (auto _ : state) {
        SetEvent(event.get());
        WaitForSingleObject(event.get(), 0);
    }
}
BENCHMARK(SetAndTakeEvent);

void GuardedCall(benchmark::State& state) {
    for (auto _ : state)
        benchmark::DoNotOptimize(guarded(
            "Bench", [] { return 0; }, 1));
}
BENCHMARK(GuardedCall);

}  // namespace

BENCHMARK_MAIN();
