// What every list on the screen asks of the kernel: numbers and names in texts, and order. Each beside the plain way.

#include <benchmark/benchmark.h>

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <random>
#include <vector>

#include "bench/temporary_home.h"
#include "kernel/kernel.h"
#include "kernel/runtime/list.h"
#include "kernel/runtime/printf.h"
#include "platform/base/module.h"
#include "platform/window/headless.h"

namespace {

constexpr LONG Items = 100'000;

void NumberAndToken(benchmark::State& state) {
    char out[QVPRINTF_ROOM];
    LONG number = 1234567;
    for (auto _ : state) {
        benchmark::DoNotOptimize(number);
        benchmark::DoNotOptimize(QvPrintF(out, "$(AppName): $d", number));
    }
}
BENCHMARK(NumberAndToken);

void NumberAndTokenPlainly(benchmark::State& state) {
    char out[QVPRINTF_ROOM];
    LONG number = 1234567;
    const char* name = "Tarvex";
    for (auto _ : state) {
        benchmark::DoNotOptimize(number);
        benchmark::DoNotOptimize(name);
        benchmark::DoNotOptimize(std::snprintf(out, sizeof out, "%s: %d,%03d,%03d", name, number / 1'000'000,
                                               number / 1000 % 1000, number % 1000));
    }
}
BENCHMARK(NumberAndTokenPlainly);

LONG Compare(LONG_PTR, const void* a, const void* b) {
    const LONG left = *static_cast<const LONG*>(a), right = *static_cast<const LONG*>(b);
    return left < right ? -1 : left > right;
}

/// Numbers in no order, each several times.
const std::vector<LONG>& Numbers() {
    static const std::vector<LONG> numbers = [] {
        std::mt19937 random(7);
        std::vector<LONG> made(Items);
        for (LONG& number : made) number = static_cast<LONG>(random() % (Items / 3));
        return made;
    }();
    return numbers;
}

std::vector<const void*> Pointers() {
    std::vector<const void*> pointers;
    for (const LONG& number : Numbers()) pointers.push_back(&number);
    return pointers;
}

void SortList(benchmark::State& state) {
    const std::vector<const void*> pointers = Pointers();
    tQVLIST* list = nullptr;
    QvList_CreateExZ(&list, 0, Items, 0, 0, 0, 0, 0);
    QvList_InsertList(list, -1, pointers.data(), Items);
    for (auto _ : state) {
        std::memcpy(list->items, pointers.data(), pointers.size() * sizeof(void*));
        QvList_Sort(list, 0, Compare);
    }
    QvList_Destroy(list);
}
BENCHMARK(SortList)->Unit(benchmark::kMillisecond);

void SortPlainly(benchmark::State& state) {
    const std::vector<const void*> pointers = Pointers();
    std::vector<const void*> sorted(pointers.size());
    QVLISTCOMPARE compare = Compare;
    benchmark::DoNotOptimize(compare);
    for (auto _ : state) {
        sorted = pointers;
        std::stable_sort(sorted.begin(), sorted.end(),
                         [compare](const void* a, const void* b) { return compare(0, a, b) < 0; });
        benchmark::DoNotOptimize(sorted.data());
    }
}
BENCHMARK(SortPlainly)->Unit(benchmark::kMillisecond);

}  // namespace

int main(int argc, char** argv) {
    const TemporaryHome home;
    user::StartHeadless();
    KernelMain(GetModuleHandle(nullptr), DLL_PROCESS_ATTACH, nullptr);
    QvPrintF_AddToken("AppName", "Tarvex");
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}
