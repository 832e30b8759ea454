// Reading a setting, beside a bare prepared query of the same row.

#include <benchmark/benchmark.h>
#include <sqlite3.h>

#include <string>

#include "bench/temporary_home.h"
#include "kernel/runtime/metric.h"
#include "platform/base/file.h"

namespace {

constexpr int Settings = 500;

HQVMETRIC FilledStore() {
    HQVMETRIC store = nullptr;
    QvMetric_Open(&store, "Bench", 0x5000000, nullptr);
    for (DWORD i = 0; i < Settings; ++i) QvSetMetric(store, 10000 + i, i);
    return store;
}

void ReadSetting(benchmark::State& state) {
    const HQVMETRIC store = FilledStore();
    for (auto _ : state) benchmark::DoNotOptimize(QvGetMetric(store, 10250));
    QvMetric_Close(store);
}
BENCHMARK(ReadSetting);

void BareQuery(benchmark::State& state) {
    QvMetric_Close(FilledStore());
    sqlite3* database = nullptr;
    sqlite3_stmt* query = nullptr;
    sqlite3_open((ConfigFolder() + "/registry.db").c_str(), &database);
    sqlite3_prepare_v2(database, "SELECT key FROM settings WHERE folded = '10250'", -1, &query, nullptr);
    sqlite3_step(query);
    const sqlite3_int64 key = sqlite3_column_int64(query, 0);
    sqlite3_finalize(query);
    sqlite3_prepare_v2(database, "SELECT type, data FROM settings WHERE key = ? AND folded = ?", -1, &query, nullptr);
    for (auto _ : state) {
        sqlite3_bind_int64(query, 1, key);
        sqlite3_bind_text(query, 2, "10250", -1, SQLITE_STATIC);
        sqlite3_step(query);
        benchmark::DoNotOptimize(sqlite3_column_blob(query, 1));
        sqlite3_reset(query);
    }
    sqlite3_finalize(query);
    sqlite3_close(database);
}
BENCHMARK(BareQuery);

}  // namespace

int main(int argc, char** argv) {
    const TemporaryHome home;
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}
