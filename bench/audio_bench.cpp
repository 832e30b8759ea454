// Sample conversion and resampling beside libswresample, on the same sound in the same run.

#include <benchmark/benchmark.h>

extern "C" {
#include <libavutil/channel_layout.h>
#include <libswresample/swresample.h>
}

#include <cmath>
#include <vector>

#include "kernel/audio/convert.h"
#include "kernel/audio/resample.h"

namespace {

constexpr int Frames = 4096;
constexpr int Channels = 2;

struct Layout {
    QVSAMPLETYPE type;
    AVSampleFormat theirs;
    const char* name;
};
constexpr Layout Layouts[] = {
    {QVSAMPLE_PCM8, AV_SAMPLE_FMT_U8, "u8"},         {QVSAMPLE_PCM16, AV_SAMPLE_FMT_S16, "s16"},
    {QVSAMPLE_PCM32, AV_SAMPLE_FMT_S32, "s32"},      {QVSAMPLE_FLOAT32, AV_SAMPLE_FMT_FLT, "float"},
    {QVSAMPLE_FLOAT64, AV_SAMPLE_FMT_DBL, "double"}, {QVSAMPLE_PCM24, AV_SAMPLE_FMT_NONE, "s24"},
};

std::vector<BYTE> Tone(QVSAMPLETYPE type) {
    std::vector<double> tone(Frames * Channels);
    for (int i = 0; i < Frames * Channels; ++i) tone[i] = 0.7 * std::sin(i / Channels * 0.07);
    std::vector<BYTE> samples(tone.size() * QvAudio_BytesFromSampleType(type));
    QvAudio_GetCopyFunction2(type, QVSAMPLE_FLOAT64)(samples.data(), tone.data(), Frames * Channels, 1.0f);
    return samples;
}

void Report(benchmark::State& state) { state.SetItemsProcessed(state.iterations() * Frames * Channels); }

void ConvertOurs(benchmark::State& state, Layout to, Layout from) {
    const std::vector<BYTE> source = Tone(from.type);
    std::vector<BYTE> result(Frames * Channels * 8);
    const tQVAUDIOCOPYFUNC copy = QvAudio_GetCopyFunction2(to.type, from.type);
    for (auto _ : state) {
        copy(result.data(), source.data(), Frames * Channels, 1.0f);
        benchmark::ClobberMemory();
    }
    Report(state);
}

SwrContext* OpenTheirs(AVSampleFormat to, int toRate, AVSampleFormat from, int fromRate) {
    AVChannelLayout stereo = AV_CHANNEL_LAYOUT_STEREO;
    SwrContext* context = nullptr;
    swr_alloc_set_opts2(&context, &stereo, to, toRate, &stereo, from, fromRate, 0, nullptr);
    swr_init(context);
    return context;
}

void ConvertTheirs(benchmark::State& state, Layout to, Layout from) {
    const std::vector<BYTE> source = Tone(from.type);
    std::vector<BYTE> result(Frames * Channels * 8);
    SwrContext* context = OpenTheirs(to.theirs, 44100, from.theirs, 44100);
    const uint8_t* in = source.data();
    uint8_t* out = result.data();
    for (auto _ : state) {
        swr_convert(context, &out, Frames, &in, Frames);
        benchmark::ClobberMemory();
    }
    swr_free(&context);
    Report(state);
}

struct Rates {
    int from, to;
};

void ResampleOurs(benchmark::State& state, Rates rates, DWORD flags) {
    const std::vector<BYTE> source = Tone(QVSAMPLE_FLOAT32);
    std::vector<float> result(Frames * Channels * 8);
    tQVRESAMPLEINSTANCE* stream = nullptr;
    QvAudio_ResampleOpen(&stream, QVSAMPLE_FLOAT32, rates.from, rates.to, Channels, flags);
    for (auto _ : state) {
        QvAudio_ResampleEx(stream, result.data(), source.data(), Frames);
        benchmark::ClobberMemory();
    }
    QvAudio_ResampleClose(stream);
    Report(state);
}

void ResampleTheirs(benchmark::State& state, Rates rates) {
    const std::vector<BYTE> source = Tone(QVSAMPLE_FLOAT32);
    std::vector<float> result(Frames * Channels * 8);
    SwrContext* context = OpenTheirs(AV_SAMPLE_FMT_FLT, rates.to, AV_SAMPLE_FMT_FLT, rates.from);
    const uint8_t* in = source.data();
    uint8_t* out = reinterpret_cast<uint8_t*>(result.data());
    for (auto _ : state) {
        swr_convert(context, &out, Frames * 4, &in, Frames);
        benchmark::ClobberMemory();
    }
    swr_free(&context);
    Report(state);
}

void RegisterResampling() {
    for (const Rates rates : {Rates{44100, 48000}, Rates{48000, 44100}, Rates{22050, 44100}}) {
        const std::string name = "resample/" + std::to_string(rates.from) + "_to_" + std::to_string(rates.to);
        const auto add = [&](const char* kind, DWORD flags) {
            benchmark::RegisterBenchmark((name + kind + "/ours").c_str(), ResampleOurs, rates, flags);
        };
        add("/linear", QVRESAMPLE_LINEAR);
        add("/linear_filter4", QVRESAMPLE_LINEAR | QVRESAMPLE_FILTER4);
        add("/sinc", QVRESAMPLE_SINC);
        add("/sinc_filter4", QVRESAMPLE_SINC | QVRESAMPLE_FILTER4);
        benchmark::RegisterBenchmark((name + "/sinc/swresample").c_str(), ResampleTheirs, rates);
    }
}

void RegisterConversions() {
    for (const Layout& from : Layouts) {
        for (const Layout& to : Layouts) {
            if (to.type == from.type) continue;
            const std::string name = std::string("convert/") + from.name + "_to_" + to.name;
            benchmark::RegisterBenchmark((name + "/ours").c_str(), ConvertOurs, to, from);
            if (to.theirs != AV_SAMPLE_FMT_NONE && from.theirs != AV_SAMPLE_FMT_NONE)
                benchmark::RegisterBenchmark((name + "/swresample").c_str(), ConvertTheirs, to, from);
        }
    }
}

}  // namespace

int main(int argc, char** argv) {
    benchmark::Initialize(&argc, argv);
    RegisterConversions();
    RegisterResampling();
    benchmark::RunSpecifiedBenchmarks();
}
