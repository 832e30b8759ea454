#include <benchmark/benchmark.h>

#include <filesystem>

#include "app/conversion/script/script_file.h"
#include "app/preferences.h"
#include "app/program_texts.h"
#include "app/shell/plugin_setup.h"
#include "bench/temporary_home.h"
#include "kernel/fileio/file_io_manager.h"
#include "platform/base/file.h"
#include "platform/base/module.h"
#include "platform/com/com.h"
#include "platform/window/headless.h"
#include "plugins/effects/parameter_interfaces.h"

// Opening a script with a full chain of effects, compared with making those effects alone.

namespace {

constexpr const CLSID* Effects[] = {&CLSID_QvDCOffset, &CLSID_QvNormalize,        &CLSID_QvResample,
                                    &CLSID_QvBitDepth, &CLSID_QvChannelConverter, &CLSID_QvAutoTrimCrop};

const CLSID& EffectAt(int place) { return *Effects[static_cast<std::size_t>(place) % std::size(Effects)]; }

void MakeEffects(benchmark::State& state) {
    for (auto _ : state) {
        ComPtr<IPersistStream> made[FXCHAIN_MAXIMUM];
        for (int i = 0; i < FXCHAIN_MAXIMUM; ++i)
            CoCreateInstance(EffectAt(i), nullptr, CLSCTX_INPROC_SERVER, IID_IPersistStream, made[i].OutVoid());
        if (!made[FXCHAIN_MAXIMUM - 1]) state.SkipWithError("no effects");
    }
}
BENCHMARK(MakeEffects)->Unit(benchmark::kMicrosecond);

void OpenScript(benchmark::State& state) {
    const std::string path = FromNativePath((std::filesystem::path(std::getenv("TARVEX_HOME")) / "a.tvs").string());
    const auto written = ComPtr<ScriptDocument>::Adopt(Script_CreateUsual());
    for (int i = 0; i < FXCHAIN_MAXIMUM; ++i) FxChain_AddPlugin(written.Get(), &written->effects, EffectAt(i), i);
    if (written->effects.entries.size() != FXCHAIN_MAXIMUM || FAILED(Script_WriteFile(written.Get(), path)))
        state.SkipWithError("no script");
    for (auto _ : state) {
        const auto script = ComPtr<ScriptDocument>::Adopt(Script_Create());
        if (Script_ReadFile(script.Get(), path) != S_OK) state.SkipWithError("doesn't open");
    }
}
BENCHMARK(OpenScript)->Unit(benchmark::kMicrosecond);

int Run(HINSTANCE instance, LPSTR) {
    user::StartHeadless();
    if (FAILED(QvLang_Open(&program.language, instance, 0x409, 0))) return 1;
    QvLang_AddStringTable(program.language, ProgramTexts(), PROGRAMTEXT_COUNT, FIRST_PROGRAMTEXT);
    if (FAILED(QvMetric_Open(&program.settings, PROGRAM_SHORTNAME, PROGRAM_VERSION, nullptr))) return 1;
    RegisterDeliveredPlugIns();
    if (FAILED(TarvexKrn_InitFileManager(&program.fileIO, PROGRAM_NAME, FALSE, 0, 0))) return 1;
    benchmark::RunSpecifiedBenchmarks();
    program.fileIO->Uninitialize();
    program.fileIO->Release();
    QvLang_DestroyStringTables(program.language);
    QvLang_Close(program.language);
    return 0;
}

}  // namespace

int main(int argc, char** argv) {
    const TemporaryHome home;
    benchmark::Initialize(&argc, argv);
    return RunProgram(argc, argv, Run);
}
