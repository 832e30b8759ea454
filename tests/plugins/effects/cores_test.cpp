#include <gmock/gmock.h>

#include <cmath>
#include <functional>
#include <numbers>

#include "kernel/audio/sample_types.h"
#include "plugins/effects/auto_trim_crop.h"
#include "plugins/effects/bit_depth.h"
#include "plugins/effects/channel_converter.h"
#include "plugins/effects/dc_offset.h"
#include "plugins/effects/normalize.h"
#include "plugins/effects/resample.h"

using ::testing::ElementsAre;
using ::testing::Pointwise;

namespace {

using Sound = std::vector<double>;

const WAVEFORMATEX Mono = FormatOfSampleType(QVSAMPLE_FLOAT32, 1, 44100);
const WAVEFORMATEX Stereo = FormatOfSampleType(QVSAMPLE_FLOAT32, 2, 44100);

Sound Make(LONG frames, const std::function<double(LONG)>& at) {
    Sound sound(frames);
    for (LONG i = 0; i < frames; ++i) sound[i] = at(i);
    return sound;
}
Sound Tone(LONG frames, double hertz, double level, double rate = 44100) {
    return Make(frames, [=](LONG i) { return level * std::sin(2 * std::numbers::pi * hertz * i / rate); });
}
double Peak(const Sound& sound) {
    double peak = 0;
    for (const double sample : sound) peak = std::max(peak, std::abs(sample));
    return peak;
}
double Power(const Sound& sound) {
    double sum = 0;
    for (const double sample : sound) sum += sample * sample;
    return sum / static_cast<double>(sound.size());
}
double Decibels(double amplitude) { return 20 * std::log10(amplitude); }
Sound Difference(const Sound& a, const Sound& b) {
    return Make(static_cast<LONG>(std::min(a.size(), b.size())), [&](LONG i) { return a[i] - b[i]; });
}

/// In blocks of an odd size, as they come in a chain, and with what the core still gives at the end.
template <typename Core>
Sound Through(Core& core, const Sound& source, WORD channels = 1) {
    Sound result, block;
    const std::size_t size = 1001 * channels;
    for (std::size_t i = 0; i < source.size(); i += size) {
        block.assign(source.begin() + i, source.begin() + std::min(i + size, source.size()));
        core.Process(block);
        result.insert(result.end(), block.begin(), block.end());
    }
    if constexpr (requires { core.Drain(block); }) {
        core.Drain(block);
        result.insert(result.end(), block.begin(), block.end());
    }
    return result;
}
/// Hears all of it first.
template <typename Core>
Sound ThroughTwice(const typename Core::Params& params, const WAVEFORMATEX& format, const Sound& source) {
    Core measuring, working;
    measuring.Start(format, params, {});
    measuring.Measure(source);
    working.Start(format, params, measuring.Finish());
    return Through(working, source, format.nChannels);
}

TEST(DCOffset, AddsWholeSteps) {
    struct Case {
        WORD bits;
        LONG offset;
        double expected;
    };
    for (const Case& item : {Case{16, 1, 0},
                             {16, 100, 99 / 32768.0},
                             {16, -100, -99 / 32768.0},
                             {16, 32767, 32767 / 32768.0},
                             {8, 300, 1 / 128.0}}) {
        DCOffsetCore core;
        core.Start({WAVE_FORMAT_PCM, 1, 44100, 0, 0, item.bits, 0}, {0, 0, 0, item.offset}, {});
        EXPECT_THAT(Through(core, {0.5}), ElementsAre(0.5 + item.expected)) << item.offset;
    }
}

TEST(DCOffset, TakesTheMeanAway) {
    const Sound tone = Tone(44100, 441, 0.3);
    Sound source;
    for (const double sample : tone) source.insert(source.end(), {sample + 0.05, sample - 0.2});
    const Sound result = ThroughTwice<DCOffsetCore>({1, 0, 0, 0}, Stereo, source);
    for (std::size_t i = 0; i < tone.size(); ++i) {
        ASSERT_NEAR(result[i * 2], tone[i], 1e-6);
        ASSERT_NEAR(result[i * 2 + 1], tone[i], 1e-6);
    }
}

TEST(Normalize, BringsThePeakToTheLevel) {
    const Sound result = ThroughTwice<NormalizeCore>({0, -300}, Mono, Tone(44100, 1000, 0.1));
    EXPECT_NEAR(Decibels(Peak(result)), -3.01, 0.01);
    const Sound silence(1000);
    EXPECT_EQ(ThroughTwice<NormalizeCore>({0, -300}, Mono, silence), silence);
    const Sound dither = Make(1000, [](LONG i) { return (i % 3 - 1) / 32768.0; });
    EXPECT_LT(Peak(ThroughTwice<NormalizeCore>({0, -300}, Mono, dither)), 2 / 32768.0) << "an empty track";
}

TEST(Normalize, BringsTheLoudnessToTheLevel) {
    const Sound source = Tone(20 * 44100, 1000, std::pow(10, -30 / 20.0) * std::numbers::sqrt2);
    const Sound result = ThroughTwice<NormalizeCore>({1, -1600}, Mono, source);
    EXPECT_EQ(result.size(), source.size());
    EXPECT_NEAR(10 * std::log10(Power(result)), -16, 0.1);
    const Sound pause = Tone(44100, 1000, 0.001);
    EXPECT_NEAR(Peak(ThroughTwice<NormalizeCore>({1, -1600}, Mono, pause)), 0.001, 1e-5) << "neither raised nor cut";
}

TEST(Normalize, KeepsPeaksBelowFullScaleAndInStep) {
    Random random(1);
    const auto noise = [&random] { return random.Draw() / 2147483648.0 - 1; };
    const Sound source = Make(10 * 44100, [&](LONG i) { return noise() * (i % 5000 < 40 ? 0.9 : 0.1); });
    const Sound result = ThroughTwice<NormalizeCore>({1, -600}, Mono, source);
    ASSERT_EQ(result.size(), source.size());
    EXPECT_LT(Decibels(Peak(result)), 0.05);
    for (std::size_t i = 0; i < source.size(); ++i) ASSERT_GE(result[i] * source[i], 0) << i;
}

TEST(Normalize, ComesBackUpAfterAClick) {
    const Sound source = Make(5 * 44100, [](LONG i) { return i == 1000 ? 1 : i < 44100 * 2 ? 0 : 0.01; });
    NormalizeCore core;
    core.Start(Mono, {1, 0}, 0.01f);
    const Sound result = Through(core, source);
    EXPECT_NEAR(result.back(), 0.01 * 10 * 0.999, 1e-4);
}

TEST(Resample, IsExactAtTheSameRate) {
    const Sound source = Tone(10000, 5000, 0.7);
    ResampleCore core;
    core.Start(Mono, {44100, 2, 1, 0});
    const Sound result = Through(core, source);
    ASSERT_EQ(result.size(), source.size());
    EXPECT_LT(Peak(Difference(result, source)), 0.1 / 32768);
}

TEST(Resample, FollowsTheWave) {
    // Pitches up to 12 kHz, as both rates have them.
    const auto wave = [](double rate, LONG frames) {
        return Make(frames, [rate](LONG i) {
            double sum = 0;
            for (int k = 1; k <= 40; ++k) sum += std::sin(2 * std::numbers::pi * 299.3 * k * i / rate + k * k) / k;
            return sum / 8;
        });
    };
    const Sound source = wave(48000, 48000), expected = wave(44100, 44100);
    constexpr double Least[] = {20, 55, 95, 85};
    for (LONG accuracy = 1; accuracy <= 4; ++accuracy) {
        ResampleCore core;
        core.Start(FormatOfSampleType(QVSAMPLE_FLOAT32, 1, 48000), {44100, accuracy, 0, 0});
        const Sound result = Through(core, source);
        EXPECT_NEAR(static_cast<double>(result.size()), 44100, 1);
        Sound error = Difference(result, expected);
        error.erase(error.end() - 100, error.end());
        error.erase(error.begin(), error.begin() + 100);
        EXPECT_GT(10 * std::log10(Power(expected) / Power(error)), Least[accuracy - 1]) << accuracy;
    }
}

TEST(Resample, FiltersWhatALowerRateCannotHold) {
    struct Case {
        double hertz, least, most;
    };
    for (const Case& item : {Case{15000, -200, -50}, {1000, 0, 1}}) {
        ResampleCore core;
        core.Start(Mono, {22050, 3, 1, 0});
        Sound result = Through(core, Tone(44100, item.hertz, 0.5));
        result.erase(result.begin(), result.begin() + 2000);
        const double gain = 10 * std::log10(Power(result) / 0.125);
        EXPECT_GE(gain, item.least) << item.hertz;
        EXPECT_LE(gain, item.most) << item.hertz;
    }
}

TEST(Resample, GoesOnWithNewSettings) {
    const Sound source = Tone(4000, 100, 0.5);
    ResampleCore core;
    core.Start(Mono, {44100, 2, 1, 0});
    Sound result;
    auto place = source.begin();
    for (const LONG accuracy : {2, 4, 1, 3}) {
        Sound block(place, place + 1000);
        place += 1000;
        core.Change({44100, accuracy, 1, 0});
        core.Process(block);
        result.insert(result.end(), block.begin(), block.end());
    }
    EXPECT_EQ(result.size(), 4000u - 12);
    EXPECT_LT(Peak(Difference(result, source)), 1e-4);
}

TEST(BitDepth, RoundsWithEvenNoise) {
    const Sound source = Tone(200000, 1234.5, 0.5);
    for (const LONG type : {QVSAMPLE_PCM16, QVSAMPLE_PCM8}) {
        const double steps = QvAudio_GetNormalizeFactor(QvAudio_BitsFromSampleType(static_cast<QVSAMPLETYPE>(type)));
        BitDepthCore core;
        core.Start(Mono, {type, DITHER_TRIANGULAR, SHAPING_OFF});
        const Sound result = Through(core, source), error = Difference(result, source);
        double mean = 0;
        for (const double sample : error) mean += sample * steps / static_cast<double>(error.size());
        EXPECT_NEAR(mean, 0, 0.01);
        EXPECT_NEAR(std::sqrt(Power(error)) * steps, 0.5, 0.01);
        for (const double sample : result) ASSERT_EQ(sample * steps, std::round(sample * steps));
    }
}

TEST(BitDepth, KeepsTheMeanWithAnyNoise) {
    const Sound source = Tone(100000, 1234.5, 0.5);
    for (LONG dither = DITHER_NONE + 1; dither <= DITHER_GAUSSIAN; ++dither)
        for (LONG shaping = SHAPING_OFF; shaping <= SHAPING_LOUDNESS; ++shaping) {
            BitDepthCore core;
            core.Start(Mono, {QVSAMPLE_PCM8, dither, shaping});
            const Sound error = Difference(Through(core, source), source);
            double mean = 0;
            for (const double sample : error) mean += sample * 128 / static_cast<double>(error.size());
            EXPECT_NEAR(mean, 0, 0.02) << dither << ' ' << shaping;
        }
}

TEST(BitDepth, LeavesRealNumbersAlone) {
    const Sound source = Tone(100, 1000, 1.5);
    BitDepthCore core;
    core.Start(Mono, {QVSAMPLE_FLOAT64, DITHER_TRIANGULAR, SHAPING_OFF});
    EXPECT_EQ(Through(core, source), source);
    BitDepthParams none{25, 0, 0};
    none.Limit();
    EXPECT_EQ(none.sampleType, QVSAMPLE_PCM16);
}

TEST(ChannelConverter, Mixes) {
    struct Case {
        ChannelConverterParams params;
        Sound source, expected;
    };
    const Case cases[] = {
        {{0, 100, 100, 0, 1, 0, 0, 0}, {0.1, 0.2}, {0.2, 0.1}},          // swapped
        {{100, 100, 100, 100, 0, 0, 0, 1}, {0.25, 0.75}, {0.5}},         // the average
        {{100, 100, 100, 100, 1, 0, 0, 1}, {0.25, 0.75}, {0.25, 0.75}},  // as it was
        {{100, -100, 100, 100, 0, 0, 0, 0}, {0.75, 0.25}, {0.5}},        // the difference
        {{50, 50, 50, 50, 1, 0, 1, 0}, {0.5, 0.25}, {0.375, -0.375}},    // inverted
    };
    for (const Case& item : cases) {
        ChannelConverterCore core;
        core.Start(Stereo, item.params);
        EXPECT_EQ(Through(core, item.source, 2), item.expected);
    }
    ChannelConverterCore core;
    core.Start(Mono, {100, -100, 100, -100, 1, 0, 1, 0});
    EXPECT_EQ(Through(core, {0.5}), (Sound{0.5, -0.5}));
    for (const ChannelConverterParams& params : {ChannelConverterParams{0, 100, 0, 100, 1, 0, 0, 0},  // only the right
                                                 {0, 100, 100, 0, 1, 0, 0, 0}}) {                     // swapped
        core.Start(Mono, params);
        EXPECT_EQ(Through(core, {0.5}), (Sound{0.5, 0.5}));
    }
}

/// A tone between silences, in frames.
Sound Between(LONG before, LONG tone, LONG after) {
    return Make(before + tone + after, [=](LONG i) {
        return i < before || i >= before + tone ? 0 : i % 2 == 0 ? 0.5 : -0.5;
    });
}

TEST(AutoTrimCrop, KeepsExactlyWhatItsRulesSay) {
    struct Case {
        const char* what;
        AutoTrimCropParams params;
        Sound source;
        std::vector<std::pair<LONG, LONG>> kept;
    };
    const Case cases[] = {
        {"ends", {TRIM_ENDS, 20, 20, -3000, -3000, 1, 0}, Between(44100, 44100, 44100), {{43218, 89081}}},
        {"a tone from the first frame to the last",
         {TRIM_ENDS, 20, 20, -3000, -3000, 1, 0},
         Between(0, 9000, 0),
         {{0, 8999}}},
        {"no thresholds", {TRIM_ENDS, 20, 20, -8000, -8000, 1, 0}, Between(9000, 9000, 9000), {{0, 26999}}},
        {"an excerpt", {TRIM_LENGTH, 20, 20, -8000, -8000, 10, 1}, Between(0, 5 * 44100, 0), {{44100, 88200}}},
        {"an excerpt behind the end",
         {TRIM_LENGTH, 20, 20, -8000, -8000, 40, 2},
         Between(0, 5 * 44100, 0),
         {{3 * 44100, 5 * 44100 - 1}}},
        {"phrases",
         {TRIM_PAUSES, 20, 20, -3000, -3200, 5, 0},
         [] {
             Sound sound = Between(44100, 44100, 44100);
             const Sound second = Between(0, 44100, 8820), third = Between(0, 44100, 44100);
             sound.insert(sound.end(), second.begin(), second.end());
             sound.insert(sound.end(), third.begin(), third.end());
             return sound;
         }(),
         {{44100, 88200}, {132300, 229320}}},
        {"a phrase between the thresholds",
         {TRIM_PAUSES, 20, 20, -3000, -300, 1, 0},
         Between(44100, 44100, 44100),
         {{44100, 88200}}},
    };
    for (const Case& item : cases) {
        const Sound result = ThroughTwice<AutoTrimCropCore>(item.params, Mono, item.source);
        Sound expected;
        for (const auto& [first, last] : item.kept)
            expected.insert(expected.end(), item.source.begin() + first, item.source.begin() + last + 1);
        ASSERT_EQ(result.size(), expected.size()) << item.what;
        const double fade = 20 * 44.1;
        std::size_t place = 0;
        for (const auto& [first, last] : item.kept)
            for (LONG frame = first; frame <= last; ++frame, ++place) {
                ASSERT_LE(std::abs(result[place]), std::abs(expected[place]));
                const LONG inside = std::min(frame - first, last - frame);
                if (inside >= fade) {
                    ASSERT_EQ(result[place], expected[place]);
                }
                if (inside < 2) {
                    ASSERT_LT(std::abs(result[place]), 0.002) << item.what;
                }
            }
    }
}

TEST(AutoTrimCrop, KeepsWhatNeverGetsLoud) {
    const Sound quiet = Tone(44100, 1000, 0.001);
    for (const LONG function : {TRIM_ENDS, TRIM_PAUSES})
        EXPECT_EQ(ThroughTwice<AutoTrimCropCore>({function, 20, 20, -3000, -3000, 1, 0}, Mono, quiet), quiet);
    AutoTrimCropCore core;
    core.Start(Mono, {TRIM_LENGTH, 20, 20, -3000, -3000, 1, 1}, {});
    EXPECT_EQ(Through(core, quiet), quiet) << "nothing was measured";
}

}  // namespace
