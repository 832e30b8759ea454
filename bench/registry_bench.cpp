// Reading a setting, beside a bare prepared query of the same row.

#include <benchmark/benchmark.h>
#include <sqlite3.h>

#include <cstdlib>
#include <filesystem>
#include <string>

#include "platform/base/file.h"
#include "platform/base/registry.h"

namespace {

constexpr int Settings = 500;

HKEY FilledKey() {
    HKEY key = nullptr;
    RegCreateKey(HKEY_CURRENT_USER, "Software\\Bench\\5.0\\Metrics", &key);
    for (DWORD i = 0; i < Settings; ++i) {
        const std::string name = std::to_string(10000 + i);
        RegSetValueEx(key, name.c_str(), 0, REG_DWORD, reinterpret_cast<const BYTE*>(&i), sizeof i);
    }
    return key;
}

void ReadSetting(benchmark::State& state) {
    const HKEY key = FilledKey();
    for (auto _ : state) {
        DWORD type, value = 0, size = sizeof value;
        RegQueryValueEx(key, "10250", nullptr, &type, reinterpret_cast<BYTE*>(&value), &size);
        benchmark::DoNotOptimize(value);
    }
}
BENCHMARK(ReadSetting);

void BareQuery(benchmark::State& state) {
    FilledKey();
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
    std::string home = (std::filesystem::temp_directory_path() / "tarvex-bench-XXXXXX").string();
    if (!mkdtemp(home.data())) return 1;
    setenv("TARVEX_HOME", home.c_str(), 1);
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
    std::filesystem::remove_all(home);
}
