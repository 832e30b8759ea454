// Copying and scaling pictures beside libswscale and memcpy, on the same pictures in the same run.

#include <benchmark/benchmark.h>

extern "C" {
#include <libswscale/swscale.h>
}

#include <cstring>
#include <random>

#include "kernel/image/dibcopy.h"

namespace {

constexpr SIZE Frame{720, 576};
constexpr DWORD VideoFlags = 3;  // what every caller passes

UniqueDib Noise(QVPIXELTYPE type, SIZE size) {
    BITMAPINFOHEADER* dib;
    QvDibAlloc(&dib, type, size.cx, size.cy, nullptr, 0, QVDIB_ZEROINIT);
    std::mt19937 random(1);
    BYTE* pixels = RowsOfDib(dib, static_cast<void*>(nullptr), 0).bottom;
    for (DWORD i = 0; i < dib->biSizeImage; ++i) pixels[i] = static_cast<BYTE>(random());
    return UniqueDib(dib);
}

BYTE* PixelsOf(const UniqueDib& dib) { return RowsOfDib(dib.get(), static_cast<void*>(nullptr), 0).bottom; }

void Report(benchmark::State& state) { state.SetItemsProcessed(state.iterations() * Frame.cx * Frame.cy); }

void Ours(benchmark::State& state, QVPIXELTYPE to, QVPIXELTYPE from, SIZE fromSize, DWORD flags) {
    const UniqueDib source = Noise(from, fromSize), destination = Noise(to, Frame);
    for (auto _ : state) {
        QvDibCopy(destination.get(), nullptr, nullptr, 0, source.get(), nullptr, nullptr, 0, flags);
        benchmark::ClobberMemory();
    }
    Report(state);
}

AVPixelFormat FormatOf(QVPIXELTYPE type) {
    switch (type) {
        case QVPIXEL_RGB24:
            return AV_PIX_FMT_BGR24;
        case QVPIXEL_RGB565:
            return AV_PIX_FMT_BGR565;
        default:
            return AV_PIX_FMT_BGRA;
    }
}

void Swscale(benchmark::State& state, QVPIXELTYPE to, QVPIXELTYPE from, SIZE fromSize, int filter) {
    const UniqueDib source = Noise(from, fromSize), destination = Noise(to, Frame);
    SwsContext* context = sws_getContext(fromSize.cx, fromSize.cy, FormatOf(from), Frame.cx, Frame.cy, FormatOf(to),
                                         filter, nullptr, nullptr, nullptr);
    const uint8_t* in[] = {PixelsOf(source)};
    uint8_t* out[] = {PixelsOf(destination)};
    const int inStride[] = {PaddedRowSize(source.get())}, outStride[] = {PaddedRowSize(destination.get())};
    for (auto _ : state) {
        sws_scale(context, in, inStride, 0, fromSize.cy, out, outStride);
        benchmark::ClobberMemory();
    }
    sws_freeContext(context);
    Report(state);
}

void Memcpy(benchmark::State& state, QVPIXELTYPE type) {
    const UniqueDib source = Noise(type, Frame), destination = Noise(type, Frame);
    for (auto _ : state) {
        std::memcpy(PixelsOf(destination), PixelsOf(source), source->biSizeImage);
        benchmark::ClobberMemory();
    }
    Report(state);
}

struct Pair {
    const char* name;
    QVPIXELTYPE to, from;
    SIZE fromSize;
};
constexpr Pair Pairs[] = {
    {"copy 24 to 32 bits", QVPIXEL_RGB32, QVPIXEL_RGB24, Frame},
    {"copy 32 to 24 bits", QVPIXEL_RGB24, QVPIXEL_RGB32, Frame},
    {"copy 565 to 24 bits", QVPIXEL_RGB24, QVPIXEL_RGB565, Frame},
    {"enlarge 32 bits", QVPIXEL_RGB32, QVPIXEL_RGB32, {640, 480}},
    {"shrink 32 bits", QVPIXEL_RGB32, QVPIXEL_RGB32, {1280, 720}},
    {"enlarge 24 bits", QVPIXEL_RGB24, QVPIXEL_RGB24, {640, 480}},
    {"shrink 24 bits", QVPIXEL_RGB24, QVPIXEL_RGB24, {1280, 720}},
};

}  // namespace

int main(int argc, char** argv) {
    for (const QVPIXELTYPE type : {QVPIXEL_RGB24, QVPIXEL_RGB32}) {
        const std::string name = "plain copy, " + std::to_string(BitsPerPixel(type)) + " bits";
        benchmark::RegisterBenchmark((name + "/ours").c_str(), Ours, type, type, Frame, VideoFlags);
        benchmark::RegisterBenchmark((name + "/memcpy").c_str(), Memcpy, type);
    }
    for (const auto& [name, to, from, fromSize] : Pairs) {
        const std::string text = name;
        benchmark::RegisterBenchmark((text + "/ours").c_str(), Ours, to, from, fromSize, VideoFlags);
        benchmark::RegisterBenchmark((text + "/swscale").c_str(), Swscale, to, from, fromSize, SWS_BILINEAR);
        if (fromSize.cx != Frame.cx)
            benchmark::RegisterBenchmark((text + "/swscale fast").c_str(), Swscale, to, from, fromSize,
                                         SWS_FAST_BILINEAR);
    }
    constexpr SIZE HighDefinition{1920, 1080};
    for (const QVPIXELTYPE type : {QVPIXEL_RGB24, QVPIXEL_RGB32}) {
        const std::string name = "average areas, " + std::to_string(BitsPerPixel(type)) + " bits";
        benchmark::RegisterBenchmark((name + "/ours").c_str(), Ours, type, type, HighDefinition,
                                     VideoFlags | QVDIB_AREA);
        benchmark::RegisterBenchmark((name + "/swscale").c_str(), Swscale, type, type, HighDefinition, SWS_AREA);
    }
    benchmark::Initialize(&argc, argv);
    benchmark::RunSpecifiedBenchmarks();
}
