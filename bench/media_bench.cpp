#include <benchmark/benchmark.h>

#include <vector>

#include "platform/media/ffmpeg/colours.h"
#include "platform/media/gomotion/gomotion.h"

// One frame of a DVD on its way: out of the planes that it was coded in, back into them, and through the encoder.

namespace {

constexpr int Width = 720;
constexpr int Height = 576;
constexpr int Stride = Width * 3;

std::vector<BYTE> NoisyPicture(int seed) {
    std::vector<BYTE> picture(static_cast<std::size_t>(Stride) * Height);
    for (std::size_t i = 0; i < picture.size(); ++i)
        picture[i] = static_cast<BYTE>(i % Stride / 9 + i / Stride / 3 + (i * 7919 + seed * 104729) % 11);
    return picture;
}

struct Planes {
    std::vector<BYTE> bytes = std::vector<BYTE>(Width * Height * 3 / 2, 100);
    PlanarPicture picture{{bytes.data(), bytes.data() + Width* Height, bytes.data() + Width* Height * 5 / 4},
                          {Width, Width / 2, Width / 2},
                          Width,
                          Height};
};

void ToPixels(benchmark::State& state) {
    const Planes planes;
    std::vector<BYTE> pixels = NoisyPicture(0);
    for (auto _ : state) PlanarToPacked(planes.picture, {pixels.data(), Stride, 3}, {});
}
BENCHMARK(ToPixels)->Unit(benchmark::kMicrosecond);

void ToPlanes(benchmark::State& state) {
    const Planes planes;
    const std::vector<BYTE> pixels = NoisyPicture(0);
    for (auto _ : state) PackedToPlanar({pixels.data(), Stride, 3}, planes.picture, {});
}
BENCHMARK(ToPlanes)->Unit(benchmark::kMicrosecond);

void Encode(benchmark::State& state) {
    GOMOTION_VIDEO_BLOCK settings{};
    settings.nGopSize = 12;
    settings.nAnchorDistance = 3;
    settings.nFrameRateCode = 3;
    settings.nVideoBitrate = 4000000;
    settings.nProfile = 4;
    settings.nLevel = 8;
    settings.nAspectCode = 2;
    settings.nClosedGop = settings.nBitrateType = 1;
    GOMOTION_STREAM_BLOCK streams{};
    streams.bHasVideo = TRUE;
    const BITMAPINFOHEADER format{sizeof(BITMAPINFOHEADER), Width, Height, 1, 24};
    GoMotionOutput output{&format};
    output.writeSystem = [](const void*, DWORD, HANDLE) { return 0; };
    const int context = GoMotionCreateContext();
    if (OpenGoMotionEncoder(context, &output, &streams, &settings) != 0) return state.SkipWithError("no encoder");
    const std::vector<BYTE> pictures[] = {NoisyPicture(1), NoisyPicture(2), NoisyPicture(3)};
    int number = 0, status = 0;
    for (auto _ : state) CompressVideoFrame(context, pictures[number++ % 3].data(), 0, &status);
    CloseGoMotionEncoder(context);
    GoMotionDeleteContext(context);
}
BENCHMARK(Encode)->Unit(benchmark::kMicrosecond)->UseRealTime();

}  // namespace

BENCHMARK_MAIN();
