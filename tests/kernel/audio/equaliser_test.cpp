#include "kernel/audio/equaliser.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>
#include <vector>

#include "kernel/audio/sample_types.h"

namespace {

constexpr int Rate = 48000;

WAVEFORMATEX Format(QVSAMPLETYPE type = QVSAMPLE_FLOAT32) { return FormatOfSampleType(type, 2, Rate); }

std::vector<float> Sine(double frequency, int frames) {
    std::vector<float> samples;
    for (int i = 0; i < frames; ++i) {
        const double value = 0.1 * std::sin(2 * std::numbers::pi * frequency * i / Rate);
        samples.insert(samples.end(), {static_cast<float>(value), static_cast<float>(value / 2)});
    }
    return samples;
}

/// What one band does to a sine once it has settled, in dB.
double LevelOf(tQVEQBAND band, double frequency) {
    const WAVEFORMATEX format = Format();
    HQVEQ equaliser = nullptr;
    EXPECT_EQ(QvEq_Init(&equaliser, &format, &band, 1, FALSE), S_OK);
    const std::vector<float> source = Sine(frequency, Rate / 2);
    std::vector<float> result = source;
    QvEq_ProcessFloat(equaliser, result.data(), result.data(), Rate / 2);
    QvEq_Close(equaliser);
    double before = 0, after = 0;
    for (std::size_t i = source.size() / 2; i < source.size(); i += 2) {
        before += source[i] * source[i];
        after += result[i] * result[i];
        EXPECT_NEAR(result[i + 1], result[i] / 2, 1e-6);
    }
    return 10 * std::log10(after / before);
}

}  // namespace

TEST(Equaliser, BandsRaiseAndLowerTheirOwnFrequencies) {
    struct Case {
        tQVEQBAND band;
        double frequency, decibels, tolerance;
    };
    constexpr Case Cases[] = {
        {{6, 1, 500, QVEQ_LOWSHELF, 1}, 20, 6, 0.1},          {{6, 1, 500, QVEQ_LOWSHELF, 1}, 15000, 0, 0.1},
        {{-12, 1, 5000, QVEQ_HIGHSHELF, 1}, 23000, -12, 0.2}, {{-12, 1, 5000, QVEQ_HIGHSHELF, 1}, 50, 0, 0.1},
        {{10, 1, 1000, QVEQ_PEAK, 1}, 1000, 10, 0.1},         {{10, 1, 1000, QVEQ_PEAK, 1}, 20, 0, 0.1},
        {{-100, 1, 1000, QVEQ_PEAK, 1}, 1000, -40, 15},       {{10, 1, 1000, QVEQ_PEAK, 0}, 1000, 0, 1e-9},
    };
    for (const Case& c : Cases)
        EXPECT_NEAR(LevelOf(c.band, c.frequency), c.decibels, c.tolerance)
            << "kind " << c.band.kind << ", " << c.band.level << " dB at " << c.frequency;
}

TEST(Equaliser, ClampsItsBandsAndTakesRealNumbersOnly) {
    const WAVEFORMATEX format = Format(), pcm = Format(QVSAMPLE_PCM16);
    tQVEQBAND bands[] = {{30, 0, 0, 7, 1}, {-200, 9, 30000, -1, 1}};
    HQVEQ equaliser = nullptr;
    EXPECT_EQ(QvEq_Init(&equaliser, &pcm, bands, 2, FALSE), E_NOTIMPL);
    ASSERT_EQ(QvEq_Init(&equaliser, &format, bands, 2, FALSE), S_OK);
    QvEq_Reset(equaliser, bands, FALSE);
    EXPECT_EQ(bands[0].level, 25);
    EXPECT_EQ(bands[0].freq, 1);
    EXPECT_EQ(bands[0].kind, QVEQ_HIGHSHELF);
    EXPECT_EQ(bands[1].level, -100);
    EXPECT_EQ(bands[1].width, 5);
    EXPECT_EQ(bands[1].freq, Rate / 2 - 1);
    EXPECT_EQ(bands[1].kind, QVEQ_LOWSHELF);
    QvEq_Close(equaliser);
}

TEST(Equaliser, NewSettingsFadeIn) {
    const WAVEFORMATEX format = Format();
    tQVEQBAND band{6, 1, 20000, QVEQ_LOWSHELF, 1};
    HQVEQ faded = nullptr, plain = nullptr;
    ASSERT_EQ(QvEq_Init(&faded, &format, &band, 1, TRUE), S_OK);
    ASSERT_EQ(QvEq_Init(&plain, &format, &band, 1, FALSE), S_OK);
    const std::vector<float> source = Sine(300, 64);
    std::vector<float> fading(source.size()), target(source.size());
    QvEq_ProcessFloat(faded, fading.data(), source.data(), 64);
    QvEq_ProcessFloat(plain, target.data(), source.data(), 64);
    for (int i = 0; i < 64; ++i) {
        const float weight = std::min(i / 32.0f, 1.0f);
        EXPECT_NEAR(fading[i * 2], (1 - weight) * source[i * 2] + weight * target[i * 2], 1e-7) << "frame " << i;
    }
    QvEq_Close(faded);
    QvEq_Close(plain);
}

TEST(Equaliser, AShelfBecomesAPeakWithoutABang) {
    const WAVEFORMATEX format = Format();
    tQVEQBAND band{6, 1, 100, QVEQ_HIGHSHELF, 1};
    HQVEQ equaliser = nullptr;
    ASSERT_EQ(QvEq_Init(&equaliser, &format, &band, 1, FALSE), S_OK);
    std::vector<float> samples = Sine(50, Rate / 100);
    QvEq_ProcessFloat(equaliser, samples.data(), samples.data(), Rate / 100);
    band.kind = QVEQ_PEAK;
    QvEq_Reset(equaliser, &band, FALSE);
    samples = Sine(50, Rate / 2);
    QvEq_ProcessFloat(equaliser, samples.data(), samples.data(), Rate / 2);
    EXPECT_LT(*std::ranges::max_element(samples), 0.3);
    QvEq_Close(equaliser);
}
