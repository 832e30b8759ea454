// Sound through a chain without effects, beside the two copies that it can't do without: into the chain and out of it.
// Then the effect that works hardest, beside the kernel's own resampling.

#include <benchmark/benchmark.h>

#include <cstring>
#include <vector>

#include "kernel/audio/resample.h"
#include "kernel/fxchain/graph_adaptor.h"
#include "plugins/effects/resample.h"
#include "plugins/effects/sound_sample.h"

namespace {

constexpr int Second = 44100;
constexpr WAVEFORMATEX Format{WAVE_FORMAT_IEEE_FLOAT, 2, Second, Second * 8, 8, 32, 0};
constexpr LONGLONG UsualBuffer = 25'000'000;

void TwoCopies(benchmark::State& state) {
    const std::vector<float> in(Second * 2, 0.5f);
    std::vector<float> between(in.size()), out(in.size());
    for (auto _ : state) {
        std::memcpy(between.data(), in.data(), in.size() * sizeof(float));
        benchmark::ClobberMemory();
        std::memcpy(out.data(), between.data(), in.size() * sizeof(float));
        benchmark::ClobberMemory();
    }
}
BENCHMARK(TwoCopies);

void Adaptor(benchmark::State& state) {
    const std::vector<float> in(Second * 2, 0.5f);
    std::vector<float> out(in.size());
    ComPtr<IQvGraphAdaptor> adaptor;
    ComPtr<IQvAudioGraph> graph;
    WAVEFORMATEX format;
    QvAudio_CreateHalvenorGraph(adaptor.OutVoid());
    adaptor->GetGraph(graph.Out());
    adaptor->Open(&Format, &format, UsualBuffer, nullptr);
    adaptor->Start(0);
    for (auto _ : state) {
        if (adaptor->Process(out.data(), Second, in.data(), Second, 0, FALSE) != Second) state.SkipWithError("lost");
        benchmark::ClobberMemory();
    }
    adaptor->Stop();
    adaptor->Close();
    adaptor->SetGraph(nullptr);
}
BENCHMARK(Adaptor);

constexpr LONG NewRate = 48000;

void ResampleByKernel(benchmark::State& state) {
    const std::vector<float> in(Second * 2, 0.5f);
    std::vector<float> out(NewRate * 2 + 100);
    tQVRESAMPLEINSTANCE* stream = nullptr;
    QvAudio_ResampleOpen(&stream, QVSAMPLE_FLOAT32, Second, NewRate, 2, QVRESAMPLE_SINC);
    for (auto _ : state) {
        QvAudio_ResampleEx(stream, out.data(), in.data(), Second);
        benchmark::ClobberMemory();
    }
    QvAudio_ResampleClose(stream);
}
BENCHMARK(ResampleByKernel);

void ResampleByEffect(benchmark::State& state) {
    const std::vector<float> in(Second * 2, 0.5f);
    std::vector<float> out(NewRate * 2 + 100);
    std::vector<double> sound;
    ResampleCore core;
    core.Start(Format, {NewRate, static_cast<LONG>(state.range(0)), 1, 0});
    for (auto _ : state) {
        LoadSound(Format, in.data(), Second, sound);
        core.Process(sound);
        StoreSound(Format, sound.data(), static_cast<LONG>(sound.size() / 2), out.data());
        benchmark::ClobberMemory();
    }
}
BENCHMARK(ResampleByEffect)->DenseRange(1, 4);

}  // namespace

BENCHMARK_MAIN();
