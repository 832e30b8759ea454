// Comparing names as lists sort them, beside the C library's order of bytes without case; numbers and memory blocks
// beside their plain forms.

#include <benchmark/benchmark.h>
#include <strings.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <random>
#include <string>
#include <vector>

#include "platform/base/locale.h"
#include "platform/base/memory.h"
#include "platform/base/text.h"

namespace {

constexpr std::size_t Names = 100'000;

/// File names as they lie in one folder; `accents` of 100 hold letters beyond ASCII.
std::vector<std::string> FileNames(unsigned accents) {
    static const char* const plain[] = {"Track", "Holiday", "recording", "Interview", "live", "Concert"};
    static const char* const accented[] = {"Für Elise", "Übung", "café", "Señorita"};
    std::mt19937 random(7);
    std::vector<std::string> names(Names);
    for (std::string& name : names) {
        name = random() % 100 < accents ? accented[random() % std::size(accented)] : plain[random() % std::size(plain)];
        name += " " + std::to_string(random() % Names) + ".wav";
    }
    return names;
}

void Sort(benchmark::State& state, int (*compare)(const char*, const char*)) {
    const std::vector<std::string> names = FileNames(static_cast<unsigned>(state.range(0)));
    std::vector<const char*> unsorted;
    for (const std::string& name : names) unsorted.push_back(name.c_str());
    for (auto _ : state) {
        std::vector<const char*> sorted = unsorted;
        std::stable_sort(sorted.begin(), sorted.end(),
                         [compare](const char* a, const char* b) { return compare(a, b) < 0; });
        benchmark::DoNotOptimize(sorted.data());
    }
}
BENCHMARK_CAPTURE(Sort, lstrcmpi, lstrcmpi)->Arg(0)->Arg(10)->Arg(100)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(Sort, strcasecmp, strcasecmp)->Arg(0)->Arg(10)->Arg(100)->Unit(benchmark::kMillisecond);

void GroupedNumber(benchmark::State& state) {
    const NUMBERFMT format{2, 1, 3, ",", ".", 1};
    char out[64];
    for (auto _ : state) {
        benchmark::DoNotOptimize(GetNumberFormat(LOCALE_USER_DEFAULT, 0, "-1234567.891", &format, out, sizeof out));
    }
}
BENCHMARK(GroupedNumber);

void LocaleText(benchmark::State& state) {
    char out[8];
    for (auto _ : state) benchmark::DoNotOptimize(GetLocaleInfo(LOCALE_USER_DEFAULT, LOCALE_SDECIMAL, out, sizeof out));
}
BENCHMARK(LocaleText);

void FormatText(benchmark::State& state) {
    char out[64];
    for (auto _ : state) benchmark::DoNotOptimize(FormatBounded(out, sizeof out, "%s %d: %04X", "Track", 12, 0xAB));
}
BENCHMARK(FormatText);

void FormatTextPlainly(benchmark::State& state) {
    char out[64];
    for (auto _ : state) benchmark::DoNotOptimize(std::snprintf(out, sizeof out, "%s %d: %04X", "Track", 12, 0xAB));
}
BENCHMARK(FormatTextPlainly);

void MemoryBlock(benchmark::State& state) {
    for (auto _ : state) {
        HGLOBAL block = GlobalAlloc(GMEM_FIXED, 200);
        benchmark::DoNotOptimize(GlobalHandle(block));
        GlobalFree(block);
    }
}
BENCHMARK(MemoryBlock)->ThreadRange(1, 4);

void MemoryBlockPlainly(benchmark::State& state) {
    for (auto _ : state) {
        void* block = std::malloc(200);
        benchmark::DoNotOptimize(block);
        std::free(block);
    }
}
BENCHMARK(MemoryBlockPlainly)->ThreadRange(1, 4);

void NameFromOutside(benchmark::State& state) {
    for (auto _ : state)
        benchmark::DoNotOptimize(
            TextFromOutside("St\xFC"
                            "ck 12.wav"));
}
BENCHMARK(NameFromOutside);

}  // namespace

BENCHMARK_MAIN();
