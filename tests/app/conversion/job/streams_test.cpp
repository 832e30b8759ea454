#include <gtest/gtest.h>

#include "app/conversion/job/audio_source_stream.h"
#include "app/conversion/job/render_sink.h"
#include "tests/app/conversion/fakes.h"

namespace {

constexpr WAVEFORMATEX Pcm16(WORD channels, DWORD rate) {
    return {WAVE_FORMAT_PCM, channels, rate, rate * channels * 2, static_cast<WORD>(channels * 2), 16, 0};
}

ComPtr<AudioSourceStream> Input(FakeAudio* source, const WAVEFORMATEX& format, LONGLONG start = 0,
                                LONGLONG length = 0) {
    const auto owned = ComPtr<FakeAudio>::Adopt(source);
    const auto render = ComPtr<AudioRenderSource>::Adopt(new AudioRenderSource);
    EXPECT_EQ(render->Init(source), S_OK);
    auto stream = ComPtr<AudioSourceStream>::Adopt(new AudioSourceStream);
    EXPECT_EQ(stream->Init(render, format, start, length), S_OK);
    return stream;
}

std::vector<std::int16_t> ReadAll(AudioSourceStream& stream, WORD channels, DWORD block) {
    std::vector<std::int16_t> samples;
    std::vector<std::int16_t> buffer(block * channels);
    DWORD read = 0;
    LONGLONG position = 0;
    while (stream.ReadSamples(position, buffer.data(), block, &read) == S_OK) {
        samples.insert(samples.end(), buffer.begin(), buffer.begin() + read * channels);
        position += read;
    }
    return samples;
}

double Ramp(LONGLONG frame, int) { return static_cast<double>(frame % 30000); }

TEST(AudioSourceStream, GivesExactlyWhatIsAskedForUntilTheSourceEnds) {
    struct Case {
        DWORD from, to;
        LONGLONG frames, expected;
    };
    for (const Case& item : {Case{44100, 44100, 1000, 1000},
                             {44100, 22050, 1001, 501},
                             {32000, 48000, 1000, 1500},
                             {22050, 44100, 1000, 2000},
                             {48000, 44100, 48000, 44100},
                             {44100, 48000, 441, 480}}) {
        const auto stream = Input(new FakeAudio(2, item.from, item.frames, Ramp), Pcm16(2, item.to));
        const std::vector<std::int16_t> samples = ReadAll(*stream.Get(), 2, 147);
        EXPECT_NEAR(static_cast<double>(samples.size() / 2), static_cast<double>(item.expected), 1)
            << item.from << " to " << item.to;
        std::vector<std::int16_t> block(200);
        DWORD read = 0;
        EXPECT_EQ(stream->ReadSamples(0, block.data(), 100, &read), S_OK);
        EXPECT_EQ(read, 100u) << "no frame less in the middle of the sound";
        EXPECT_TRUE(std::equal(block.begin(), block.end(), samples.begin())) << "back at the start";
    }
}

TEST(AudioSourceStream, OtherRatesStayCleanInBlocksOfAnySizeAndAfterJumps) {
    constexpr double Level = 20000;
    const auto tone = [](LONGLONG frame, int) {
        return std::round(Level * std::sin(2 * std::numbers::pi * 1000 * static_cast<double>(frame) / 48000));
    };
    const auto stream = Input(new FakeAudio(1, 48000, 96000, tone), Pcm16(1, 44100));
    std::vector<std::int16_t> samples(44100);
    DWORD read = 0;
    for (DWORD done = 0; done < samples.size(); done += read)
        ASSERT_EQ(stream->ReadSamples(done, samples.data() + done, std::min<DWORD>(1471, 44100 - done), &read), S_OK);
    double noise = 0;
    for (std::size_t i = 1000; i < samples.size(); ++i) {
        const double ideal = Level * std::sin(2 * std::numbers::pi * 1000 * static_cast<double>(i) / 44100);
        noise += (samples[i] - ideal) * (samples[i] - ideal);
    }
    const double decibels = 10 * std::log10(Level * Level / 2 * static_cast<double>(samples.size() - 1000) / noise);
    EXPECT_GT(decibels, 78);
    std::vector<std::int16_t> later(500);
    ASSERT_EQ(stream->ReadSamples(30000, later.data(), 500, &read), S_OK);
    for (std::size_t i = 0; i < later.size(); ++i) EXPECT_NEAR(later[i], samples[30000 + i], 1);
}

TEST(AudioSourceStream, NoRatioAddsFalseTones) {
    constexpr double Level = 20000, Hertz = 3000;
    struct Case {
        DWORD from, to;
    };
    for (const auto& [from, to] :
         {Case{22050, 44100}, {16000, 48000}, {48000, 24000}, {48000, 16000}, {44100, 48000}}) {
        const auto tone = [step = 2 * std::numbers::pi * Hertz / from](LONGLONG frame, int) {
            return Level * std::sin(step * static_cast<double>(frame));
        };
        const auto stream = Input(new FakeAudio(1, from, 2 * from, tone), Pcm16(1, to));
        const std::vector<std::int16_t> samples = ReadAll(*stream.Get(), 1, 1471);
        // Over whole periods of the tone, what a sine and a cosine don't explain is false.
        double sine = 0, cosine = 0, power = 0;
        for (std::size_t i = to / 2; i < to; ++i) {
            const double angle = 2 * std::numbers::pi * Hertz * static_cast<double>(i) / to;
            sine += samples[i] * std::sin(angle);
            cosine += samples[i] * std::cos(angle);
            power += samples[i] * samples[i];
        }
        const double heard = (sine * sine + cosine * cosine) * 2 / (to / 2);
        EXPECT_LT(10 * std::log10((power - heard) / heard), -78) << from << " to " << to;
        EXPECT_NEAR(10 * std::log10(heard / (to / 2) * 2 / Level / Level), 0, 1) << from << " to " << to;
    }
}

TEST(AudioSourceStream, TonesThatTheNewRateCantHoldDontComeBackLower) {
    constexpr double Level = 20000;
    struct Case {
        double hertz;
        DWORD to;
    };
    for (const auto& [hertz, to] : {Case{20000, 32000}, {7000, 8000}}) {
        const auto tone = [step = 2 * std::numbers::pi * hertz / 48000](LONGLONG frame, int) {
            return Level * std::sin(step * static_cast<double>(frame));
        };
        const auto stream = Input(new FakeAudio(1, 48000, 48000, tone), Pcm16(1, to));
        const std::vector<std::int16_t> samples = ReadAll(*stream.Get(), 1, 4000);
        double power = 0;
        for (std::size_t i = 1000; i < samples.size(); ++i) power += samples[i] * samples[i];
        const double decibels = 10 * std::log10(power / static_cast<double>(samples.size() - 1000) * 2 / Level / Level);
        EXPECT_LT(decibels, -45) << to;
    }
}

TEST(AudioSourceStream, ChannelsAndSampleFormats) {
    const auto mixed = [](WORD from, WORD to, std::vector<double> frame) {
        const auto stream =
            Input(new FakeAudio(from, 44100, 10,
                                [=](LONGLONG, int channel) { return frame[static_cast<std::size_t>(channel)]; }),
                  Pcm16(to, 44100));
        std::vector<std::int16_t> samples = ReadAll(*stream.Get(), to, 10);
        samples.resize(to);
        return samples;
    };
    EXPECT_EQ(mixed(2, 1, {100, -101}), std::vector<std::int16_t>({0}));
    EXPECT_EQ(mixed(2, 1, {100, -100}), std::vector<std::int16_t>({100})) << "opposite channels aren't silence";
    EXPECT_EQ(mixed(1, 2, {100}), std::vector<std::int16_t>({100, 100}));
    const auto surround = mixed(6, 2, {32767, 0, 32767, 32767, 32767, 0});
    EXPECT_NEAR(surround[0], 32767, 2) << "loud everywhere, and still no clipping";
    EXPECT_GT(surround[0], surround[1]);
    const auto centre = mixed(4, 2, {0, 0, 20000, 0});
    EXPECT_GT(centre[0], 0);
    EXPECT_EQ(centre[0], centre[1]);
    EXPECT_EQ(mixed(6, 1, {0, 0, 20000, 32767, 0, 0})[0], mixed(6, 2, {0, 0, 20000, 0, 0, 0})[0])
        << "speech is as loud as in stereo, and the bass channel stays out";

    const auto render = ComPtr<AudioRenderSource>::Adopt(new AudioRenderSource);
    const auto quad = ComPtr<FakeAudio>::Adopt(new FakeAudio(4, 44100, 10, Ramp));
    render->Init(quad.Get());
    EXPECT_EQ(ComPtr<AudioSourceStream>::Adopt(new AudioSourceStream)->Init(render, Pcm16(3, 44100), 0, 0), E_NOTIMPL);
}

TEST(AudioSourceStream, ARangeEndsWhereItShould) {
    const auto stream = Input(new FakeAudio(1, 44100, 1000, Ramp), Pcm16(1, 44100), 900, 50);
    LONGLONG count = 0;
    stream->GetSampleCount(&count);
    EXPECT_EQ(count, 50);
    const auto samples = ReadAll(*stream.Get(), 1, 30);
    ASSERT_EQ(samples.size(), 50u);
    EXPECT_EQ(samples[0], 900);

    const auto behind = Input(new FakeAudio(1, 44100, 1000, Ramp), Pcm16(1, 48000), 30 * 48000, 5 * 48000);
    behind->GetSampleCount(&count);
    EXPECT_EQ(count, 0);
    EXPECT_TRUE(ReadAll(*behind.Get(), 1, 100).empty());
}

struct Owner final : RenderSinkOwner {
    bool MustStop() override { return stops; }
    void TellProgress(int percentage) override { told = percentage; }
    void TellStatus(const std::string&) override {}
    bool stops = false;
    int told = -1;
};

TEST(RenderSink, OnePercentageForAllPasses) {
    struct Case {
        int passes, pass;
        LONGLONG total, position;
        int expected;
    };
    for (const Case& item : {Case{1, 1, 1000, 500, 50},
                             {1, 1, 1000, 1000, 100},
                             {3, 2, 1000, 500, 50},
                             {3, 2, 1000, 1000, 66},
                             {1, 1, 0, 5, 0},
                             {1, 1, 100, 900, 100}}) {
        Owner owner;
        const auto sink = ComPtr<RenderSink>::Adopt(new RenderSink(&owner));
        sink->SetPassCount(item.passes);
        for (int pass = 0; pass < item.pass; ++pass) sink->BeginPass(nullptr, item.total);
        EXPECT_EQ(sink->Progress(item.position), S_OK);
        EXPECT_EQ(owner.told, item.expected) << item.passes << ' ' << item.position;
    }
}

TEST(RenderSink, FollowsTheSoundWithinItsRegions) {
    Owner owner;
    const auto render = ComPtr<AudioRenderSource>::Adopt(new AudioRenderSource);
    const auto sound = ComPtr<FakeAudio>::Adopt(new FakeAudio(1, 44100, 1000, Ramp));
    render->Init(sound.Get());
    std::vector<BYTE> buffer(2000);
    DWORD read = 0;
    render->Read(0, buffer.data(), 500, &read);

    const auto sink = ComPtr<RenderSink>::Adopt(new RenderSink(&owner));
    sink->SetAudioSource(render);
    sink->BeginPass(nullptr, 1000);
    sink->Progress(990);
    EXPECT_EQ(owner.told, 50) << "whatever the writer says";
    EXPECT_EQ(sink->SetRegion(0, nullptr), E_INVALIDARG);
    sink->SetRegionCount(2);
    const QVRENDER_REGION regions[] = {{0, 950, 950, 3, {}}, {950, 950, 1000, 0, {}}};
    for (LONG i = 0; i < 2; ++i) EXPECT_EQ(sink->SetRegion(i, &regions[i]), S_OK);
    sink->Progress(100);
    EXPECT_EQ(owner.told, 47);
    sink->Progress(975);
    EXPECT_EQ(owner.told, 97);

    owner.stops = true;
    EXPECT_EQ(sink->Progress(980), QV_E_CANCELLED);
    EXPECT_TRUE(sink->HasRefused());
}

}  // namespace
