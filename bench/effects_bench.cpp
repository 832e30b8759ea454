// Sound through a chain without effects, beside the two copies that it can't do without: into the chain and out of it.

#include <benchmark/benchmark.h>

#include <cstring>
#include <vector>

#include "kernel/fxchain/graph_adaptor.h"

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

}  // namespace

BENCHMARK_MAIN();
