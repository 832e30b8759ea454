// Whole conversions of films by the program's own engine:
//     conversion_bench [--effects] [--wmv TEMPLATE | --wma TEMPLATE | --mov TEMPLATE] FILM...
// With effects the offset of the sound is taken away, and its peak brought to full scale.
// Each comes out beside its source, and a line says how long it took. For a comparison run it in turn with others, on
// the same processors (taskset).

#include <chrono>
#include <cstdio>
#include <filesystem>
#include <string_view>

#include "app/conversion/job/engine.h"
#include "app/shell/plugin_setup.h"
#include "bench/temporary_home.h"
#include "kernel/fileio/file_io_manager.h"
#include "platform/base/file.h"
#include "platform/base/module.h"
#include "platform/window/headless.h"
#include "platform/window/window.h"
#include "plugins/effects/parameter_interfaces.h"
#include "plugins/quicktime/class_ids.h"
#include "plugins/windowsmedia/class_ids.h"

namespace {

constexpr struct {
    std::string_view option;
    CLSID renderer;
} Formats[] = {{"--wmv", CLSID_WMVRendererClass}, {"--wma", CLSID_WMARendererClass}, {"--mov", CLSID_QTRendererClass}};

int filmCount;
char** films;

void TakeEffects(ScriptDocument* script) {
    if (filmCount < 2 || std::string_view(films[0]) != "--effects") return;
    FxChain_AddPlugin(script, &script->effects, CLSID_QvDCOffset, 0);
    FxChain_AddPlugin(script, &script->effects, CLSID_QvNormalize, 1);
    ++films;
    --filmCount;
}

/// Leaves the films alone.
void TakeFormat(OutputSettings& output) {
    for (const auto& [option, renderer] : Formats) {
        if (filmCount < 3 || films[0] != option) continue;
        output.format = renderer;
        output.templateName = films[1];
        films += 2;
        filmCount -= 2;
    }
}

int Convert(HINSTANCE, LPSTR) {
    user::StartHeadless();
    if (FAILED(QvMetric_Open(&program.settings, PROGRAM_SHORTNAME, PROGRAM_VERSION, nullptr))) return 1;
    RegisterDeliveredPlugIns();
    if (FAILED(TarvexKrn_InitFileManager(&program.fileIO, PROGRAM_NAME, FALSE, 0, 0))) return 1;
    ScriptDocument* const script = Script_CreateUsual();
    script->output.usesSourceFolder = true;
    TakeEffects(script);
    TakeFormat(script->output);
    ConversionEngine* engine = nullptr;
    if (FAILED(Engine_Create(&engine, program.fileIO, 0, nullptr, 0))) return 1;
    const UniqueHandle done(CreateEvent(nullptr, FALSE, FALSE, nullptr));
    for (int i = 0; i < filmCount; ++i) {
        ConvertJobRequest job{.cookie = static_cast<DWORD>(i + 1)};
        job.source = FromNativePath(std::filesystem::absolute(films[i]).string());
        job.doneEvent = done.get();
        job.script = Script_Copy(script);
        const auto start = std::chrono::steady_clock::now();
        Engine_AddJob(engine, job);
        WaitServingMessages(done.get(), INFINITE);
        const std::chrono::duration<double> time = std::chrono::steady_clock::now() - start;
        std::printf("%.2f s  %s\n", time.count(), films[i]);
    }
    Engine_Release(engine);
    Script_Release(script);
    program.fileIO->Uninitialize();
    program.fileIO->Release();
    return 0;
}

}  // namespace

int main(int argc, char** argv) {
    const TemporaryHome home;
    filmCount = argc - 1;
    films = argv + 1;
    return RunProgram(argc, argv, Convert);
}
