#include "kernel/audio/resample.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>
#include <vector>

#include "kernel/audio/convert.h"

namespace {

constexpr double Level = 0.8;

/// One frame of a stereo sine: the right channel is turned round, and a little softer.
void SineFrame(double* frame, double frequency, double time) {
    frame[0] = Level * std::sin(2 * std::numbers::pi * frequency * time);
    frame[1] = -0.5 * frame[0];
}

std::vector<BYTE> Sine(QVSAMPLETYPE type, double frequency, int rate, int frames) {
    std::vector<double> sound(frames * 2);
    for (int i = 0; i < frames; ++i) SineFrame(&sound[i * 2], frequency, static_cast<double>(i) / rate);
    std::vector<BYTE> samples(sound.size() * QvAudio_BytesFromSampleType(type));
    QvAudio_GetCopyFunction2(type, QVSAMPLE_FLOAT64)(samples.data(), sound.data(), frames * 2, 1.0f);
    return samples;
}

std::vector<double> ToDoubles(QVSAMPLETYPE type, const std::vector<BYTE>& samples) {
    std::vector<double> sound(samples.size() / QvAudio_BytesFromSampleType(type));
    QvAudio_GetCopyFunction2(QVSAMPLE_FLOAT64, type)(sound.data(), samples.data(), static_cast<LONG>(sound.size()),
                                                     1.0f);
    return sound;
}

struct Stream {
    tQVRESAMPLEINSTANCE* handle = nullptr;
    QVSAMPLETYPE type;
    Stream(QVSAMPLETYPE sampleType, int from, int to, DWORD flags) : type(sampleType) {
        EXPECT_EQ(QvAudio_ResampleOpen(&handle, type, from, to, 2, flags), S_OK);
    }
    ~Stream() { QvAudio_ResampleClose(handle); }

    std::vector<BYTE> Convert(const std::vector<BYTE>& source, int blockFrames, double ratio) {
        const int frameBytes = 2 * QvAudio_BytesFromSampleType(type),
                  frames = static_cast<int>(source.size()) / frameBytes;
        std::vector<BYTE> result;
        for (int done = 0; done < frames; done += blockFrames) {
            const int count = std::min(blockFrames, frames - done);
            const std::vector<BYTE> block(&source[done * frameBytes], &source[done * frameBytes] + count * frameBytes);
            std::vector<BYTE> room((static_cast<int>(count * ratio) + 2) * frameBytes);
            const LONGLONG written = QvAudio_ResampleEx(handle, room.data(), block.data(), count);
            result.insert(result.end(), room.begin(), room.begin() + written * frameBytes);
        }
        std::vector<BYTE> rest(static_cast<int>(13 * ratio + 1) * frameBytes);
        const LONGLONG flushed = QvAudio_Resample_Sinc(type, 2, rest.data(),
                                                       static_cast<LONG>(rest.size()) / frameBytes, nullptr, 0, handle);
        result.insert(result.end(), rest.begin(), rest.begin() + flushed * frameBytes);
        return result;
    }
};

}  // namespace

// Pitch, length, level and time at once: every output frame must lie on the sine where its own time says.
TEST(Resample, SineStaysItselfInBlocksOfAnySize) {
    struct Case {
        QVSAMPLETYPE type;
        int from, to;
        DWORD mode;
        double frequency, tolerance;
    };
    // Linear interpolation misses a curve by an eighth of its squared step.
    constexpr Case Cases[] = {
        {QVSAMPLE_FLOAT32, 44100, 48000, QVRESAMPLE_SINC, 9000, 3e-4},
        {QVSAMPLE_FLOAT32, 48000, 44100, QVRESAMPLE_SINC, 9000, 3e-4},
        {QVSAMPLE_FLOAT64, 44101, 48000, QVRESAMPLE_SINC, 9000, 3e-4},
        {QVSAMPLE_FLOAT32, 8000, 192000, QVRESAMPLE_SINC, 1500, 3e-4},
        {QVSAMPLE_FLOAT32, 96000, 8000, QVRESAMPLE_SINC, 3000, 3e-4},
        {QVSAMPLE_FLOAT32, 22050, 44100, QVRESAMPLE_LINEAR, 1000, 0.01},
        {QVSAMPLE_FLOAT64, 44100, 48000, QVRESAMPLE_LINEAR, 5000, 0.06},
        {QVSAMPLE_FLOAT32, 96000, 8000, QVRESAMPLE_LINEAR, 1000, 0.001},
        {QVSAMPLE_PCM16, 96000, 8000, QVRESAMPLE_LINEAR, 1000, 0.001},
        {QVSAMPLE_PCM16, 44100, 48000, QVRESAMPLE_SINC, 1000, 0.01},
        {QVSAMPLE_PCM24, 48000, 44100, QVRESAMPLE_LINEAR, 1000, 0.01},
        {QVSAMPLE_PCM8, 11025, 44100, QVRESAMPLE_LINEAR, 200, 0.02},
    };
    for (const Case& c : Cases) {
        SCOPED_TRACE(testing::Message() << "type " << c.type << ", " << c.from << " to " << c.to << ", mode "
                                        << c.mode);
        constexpr int Frames = 6000;
        const double ratio = static_cast<double>(c.to) / c.from;
        const std::vector<BYTE> source = Sine(c.type, c.frequency, c.from, Frames);
        const std::vector<BYTE> whole = Stream(c.type, c.from, c.to, c.mode).Convert(source, Frames, ratio);
        const std::vector<double> sound = ToDoubles(c.type, whole);
        const int frames = static_cast<int>(sound.size()) / 2;
        EXPECT_NEAR(frames, Frames * ratio, ratio + 1);

        // The ends of a sinc stream meet silence.
        const int margin = c.mode == QVRESAMPLE_SINC ? static_cast<int>(13 * ratio) + 1 : 0;
        for (int i = margin; i < frames - margin; ++i) {
            double expected[2];
            SineFrame(expected, c.frequency, static_cast<double>(i) / c.to);
            ASSERT_NEAR(sound[i * 2], expected[0], c.tolerance) << "frame " << i;
            ASSERT_NEAR(sound[i * 2 + 1], expected[1], c.tolerance) << "frame " << i;
        }

        for (int blockFrames : {1, 7, 441, 1025}) {
            const std::vector<BYTE> blocks = Stream(c.type, c.from, c.to, c.mode).Convert(source, blockFrames, ratio);
            const std::size_t common = std::min(blocks.size(), whole.size());
            EXPECT_LE(std::max(blocks.size(), whole.size()) - common, (ratio + 1) * 2 * sizeof(double));
            ASSERT_TRUE(std::equal(whole.begin(), whole.begin() + common, blocks.begin())) << blockFrames << " a block";
        }
    }
}

TEST(Resample, FilteredSoundHasNoStepsBetweenBlocks) {
    for (const auto& [from, to] : {std::pair{44100, 22050}, std::pair{22050, 48000}}) {
        for (DWORD mode : {QVRESAMPLE_LINEAR, QVRESAMPLE_SINC}) {
            const double ratio = static_cast<double>(to) / from;
            const std::vector<BYTE> source = Sine(QVSAMPLE_FLOAT32, 1000, from, 5000);
            const auto convert = [&](int blockFrames) {
                return ToDoubles(
                    QVSAMPLE_FLOAT32,
                    Stream(QVSAMPLE_FLOAT32, from, to, mode | QVRESAMPLE_FILTER4).Convert(source, blockFrames, ratio));
            };
            const std::vector<double> whole = convert(5000), blocks = convert(317);
            for (std::size_t i = 0; i < std::min(whole.size(), blocks.size()); ++i) ASSERT_EQ(whole[i], blocks[i]);
            const double top = *std::max_element(whole.begin() + 1000, whole.end());
            EXPECT_NEAR(20 * std::log10(top / Level), 0, 1.1);  // the filter's own ripple
        }
    }
}

TEST(Resample, BlocksAreCountedInSourceOrInOutputFrames) {
    const float ramp[] = {0, 1, 2, 3, 4, 5, 6, 7};
    float result[32]{};
    tQVRESAMPLEINSTANCE* stream = nullptr;
    ASSERT_EQ(QvAudio_ResampleOpen(&stream, QVSAMPLE_FLOAT32, 1, 2, 1, QVRESAMPLE_LINEAR), S_OK);
    EXPECT_EQ(QvAudio_ResampleEx(stream, result, ramp, 4), 6);
    EXPECT_EQ(std::vector(result, result + 6), (std::vector<float>{0, 0.5, 1, 1.5, 2, 2.5}));
    EXPECT_EQ(QvAudio_ResampleEx(stream, result, ramp + 4, 0), 0);
    EXPECT_EQ(QvAudio_ResampleEx(stream, result, ramp + 4, 4), 8);
    EXPECT_EQ(std::vector(result, result + 8), (std::vector<float>{3, 3.5, 4, 4.5, 5, 5.5, 6, 6.5}));
    EXPECT_EQ(QvAudio_ResampleGetSrcPos(stream), 8);
    EXPECT_EQ(QvAudio_ResampleGetDstPos(stream), 14);

    EXPECT_EQ(QvAudio_ResampleReset(stream, QVSAMPLE_NONE, 0, 0, 0, TRUE), S_OK);
    float inPlace[8] = {0, 1, 2, 3};
    EXPECT_EQ(QvAudio_ResampleEx(stream, inPlace, inPlace, 4), 6);
    EXPECT_EQ(std::vector(inPlace, inPlace + 6), (std::vector<float>{0, 0.5, 1, 1.5, 2, 2.5}));
    QvAudio_ResampleClose(stream);

    ASSERT_EQ(QvAudio_ResampleOpen(&stream, QVSAMPLE_FLOAT32, 1, 2, 1, QVRESAMPLE_LINEAR | QVRESAMPLE_OUTPUTDRIVEN),
              S_OK);
    EXPECT_EQ(QvAudio_ResampleGetSrcFromDst(stream, 10), 6);
    EXPECT_EQ(QvAudio_ResampleEx(stream, result, ramp, 10), 10);
    EXPECT_EQ(result[9], 4.5f);
    EXPECT_EQ(QvAudio_ResampleGetSrcPos(stream), 5);
    EXPECT_EQ(QvAudio_ResampleEx(stream, result, ramp + 5, 4), 4);
    EXPECT_EQ(std::vector(result, result + 4), (std::vector<float>{5, 5.5, 6, 6.5}));

    // What is copied begins with its first frame, wherever the stream stood, and so does what follows it.
    EXPECT_EQ(QvAudio_ResampleEx(stream, result, ramp, 3), 3);
    EXPECT_EQ(QvAudio_ResampleReset(stream, QVSAMPLE_NONE, 1, 1, 0, FALSE), S_OK);
    EXPECT_EQ(QvAudio_ResampleGetSrcFromDst(stream, 4), 4);
    EXPECT_EQ(QvAudio_ResampleReset(stream, QVSAMPLE_NONE, 1, 2, 0, FALSE), S_OK);
    EXPECT_EQ(QvAudio_ResampleGetSrcFromDst(stream, 4), 3);
    QvAudio_ResampleClose(stream);
}

TEST(Resample, EqualRatesCopyAllButOneFrame) {
    tQVRESAMPLEINSTANCE* stream = nullptr;
    ASSERT_EQ(QvAudio_ResampleOpen(&stream, QVSAMPLE_PCM16, 8000, 8000, 1, QVRESAMPLE_SINC | QVRESAMPLE_FILTER4), S_OK);
    const SHORT source[] = {1, 2, 3, 4};
    SHORT result[4]{};
    EXPECT_EQ(QvAudio_ResampleEx(stream, result, source, 4), 3);
    EXPECT_EQ(std::vector(result, result + 4), (std::vector<SHORT>{1, 2, 3, 0}));
    EXPECT_EQ(QvAudio_ResampleEx(stream, result, source, 0), 0);
    QvAudio_ResampleClose(stream);

    ASSERT_EQ(QvAudio_ResampleOpen(&stream, QVSAMPLE_FLOAT32, 8000, 8000, 1, QVRESAMPLE_SINC), S_OK);
    EXPECT_EQ(QvAudio_ResampleGetSrcFromDst(stream, 4), 4);
    EXPECT_EQ(QvAudio_ResampleGetDstFromSrc(stream, 4), 4);
    QvAudio_ResampleClose(stream);
}

TEST(Resample, RateSetWhileTheSamplesWereIntegersHoldsForRealOnes) {
    tQVRESAMPLEINSTANCE* stream = nullptr;
    ASSERT_EQ(QvAudio_ResampleOpen(&stream, QVSAMPLE_FLOAT32, 1, 2, 1, QVRESAMPLE_SINC | QVRESAMPLE_FILTER4), S_OK);
    EXPECT_EQ(QvAudio_ResampleReset(stream, QVSAMPLE_PCM16, 44100, 48000, 0, TRUE), S_OK);
    EXPECT_EQ(QvAudio_ResampleReset(stream, QVSAMPLE_FLOAT32, 0, 0, 0, TRUE), S_OK);
    const std::vector<float> source(1000, 0.5f);
    std::vector<float> result(1091);
    ASSERT_GT(QvAudio_ResampleEx(stream, result.data(), source.data(), 1000), 1000);
    EXPECT_NEAR(result[1000], 0.5f, 0.001f);
    QvAudio_ResampleClose(stream);
}

TEST(Resample, RefusesWhatItCannotHold) {
    tQVRESAMPLEINSTANCE* stream = nullptr;
    EXPECT_EQ(QvAudio_ResampleOpen(&stream, QVSAMPLE_PCM16, 44100, 48000, 33, QVRESAMPLE_LINEAR), E_INVALIDARG);
    EXPECT_EQ(QvAudio_ResampleOpen(&stream, QVSAMPLE_PCM16, 0, 48000, 2, QVRESAMPLE_LINEAR), E_INVALIDARG);
    EXPECT_EQ(stream, nullptr);
    EXPECT_EQ(QvAudio_ResampleClose(nullptr), 0);
}

TEST(ResampleOneBlock, FillsTheDestinationToItsEnd) {
    for (const auto& [from, to] :
         {std::pair{1000, 2000}, std::pair{1000, 5512}, std::pair{2000, 1000}, std::pair{441, 80}}) {
        const WAVEFORMATEX format = FormatOfSampleType(QVSAMPLE_FLOAT32, 2, 22050);
        std::vector<float> steady(from * 2, 1.0f), result(to * 2, 99.0f);
        EXPECT_EQ(QvAudio_Resample(&format, result.data(), to, steady.data(), from), S_OK);
        for (float sample : result) ASSERT_NEAR(sample, 1.0f, 1e-4f) << from << " to " << to;
        EXPECT_EQ(steady, std::vector<float>(from * 2, 1.0f)) << "the source is the caller's";
    }
    const WAVEFORMATEX format = FormatOfSampleType(QVSAMPLE_PCM16, 1, 22050);
    const SHORT source[] = {0, 100, 200};
    SHORT result[6];
    EXPECT_EQ(QvAudio_Resample(&format, result, 6, source, 3), S_OK);
    EXPECT_EQ(std::vector(result, result + 6), (std::vector<SHORT>{0, 50, 100, 150, 200, 200}));
    EXPECT_EQ(QvAudio_Resample(&format, result, 6, source, 0), S_OK);
    EXPECT_EQ(std::vector(result, result + 6), std::vector<SHORT>(6, 0));
}

TEST(ResampleFixedBlocks, BothLengthsAreGiven) {
    tQVRESAMPLEINSTANCE* stream = nullptr;
    ASSERT_EQ(QvAudio_ResampleOpen(&stream, QVSAMPLE_PCM16, 1, 1, 1, QVRESAMPLE_LINEAR), S_OK);
    SHORT block[8] = {100, 200, 300, 400};
    EXPECT_EQ(QvAudio_ResampleStupid(stream, block, 8, block, 4), 8);
    EXPECT_EQ(std::vector(block, block + 8), (std::vector<SHORT>{50, 100, 150, 200, 250, 300, 350, 400}));
    EXPECT_EQ(QvAudio_ResampleStupid(stream, block, 4, block, 8), 4);
    EXPECT_EQ(std::vector(block, block + 4), (std::vector<SHORT>{75, 175, 275, 375}));
    const SHORT next[] = {1000};
    EXPECT_EQ(QvAudio_ResampleStupid(stream, block, 2, next, 0), 2);
    EXPECT_EQ(std::vector(block, block + 2), (std::vector<SHORT>{600, 800}));
    EXPECT_EQ(QvAudio_ResampleStupid(stream, block, 0, next, 0), 0);
    QvAudio_ResampleClose(stream);
}
