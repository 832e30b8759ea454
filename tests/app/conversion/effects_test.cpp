#include <gmock/gmock.h>

#include <cmath>

#include "app/conversion/job/audio_source_stream.h"
#include "kernel/audio/sample_types.h"
#include "kernel/fxchain/graph_adaptor.h"
#include "platform/com/com.h"
#include "platform/window/dialog.h"
#include "platform/window/headless.h"
#include "tests/support/effects.h"
#include "tests/support/own_effects.h"
#include "tests/support/test_folder.h"

using ::testing::ElementsAre;

// The program's own effects at work in a job.

namespace {

class OwnEffects : public testing::Test {
protected:
    static void SetUpTestSuite() { RegisterOwnEffects(); }

    Sound Through(const std::vector<FxCopy>& effects, const Sound& source) {
        Sound out = run.Through(effects, source, folder.Path() + '\\');
        EXPECT_EQ(run.result, S_FALSE);
        return out;
    }
    static Sound Wave(WORD channels, double offset = 0) {
        const WORD align = static_cast<WORD>(channels * 2);
        return Sound::Make<short>({WAVE_FORMAT_PCM, channels, 44100, 44100u * align, align, 16, 0}, 3 * 44100,
                                  [=](LONGLONG frame, int channel) {
                                      return 8000 * std::sin(static_cast<double>(frame) * 0.05 * (channel + 1)) +
                                             offset * 32768;
                                  });
    }
    /// Of one channel, rounded to 16 bits.
    static std::vector<short> Rounded(const Sound& sound, int channel = 0) {
        std::vector<short> samples;
        for (LONGLONG i = channel; i < sound.Frames() * sound.format.nChannels; i += sound.format.nChannels)
            samples.push_back(static_cast<short>(std::lround(sound.As<float>()[i] * 32768)));
        return samples;
    }
    static std::vector<short> Original(const Sound& sound, int channel = 0) {
        std::vector<short> samples;
        for (LONGLONG i = channel; i < sound.Frames() * sound.format.nChannels; i += sound.format.nChannels)
            samples.push_back(sound.As<short>()[i]);
        return samples;
    }

    static constexpr CLSID Effects[] = {CLSID_QvNormalize, CLSID_QvDCOffset,         CLSID_QvResample,
                                        CLSID_QvBitDepth,  CLSID_QvChannelConverter, CLSID_QvAutoTrimCrop};
    const TestFolder folder;
    EffectRun run;
};

TEST_F(OwnEffects, ChangeNothingWhereThereIsNothingToDo) {
    for (const WORD channels : {1, 2}) {
        const Sound source = Wave(channels);
        const Sound out =
            Through({OwnEffect(CLSID_QvDCOffset, {0, 0, 0, 0}), OwnEffect(CLSID_QvResample, {44100, 2, 1, 0})}, source);
        EXPECT_EQ(out.Frames(), source.Frames());
        for (int channel = 0; channel < channels; ++channel)
            EXPECT_TRUE(Rounded(out, channel) == Original(source, channel));
    }
}

/// No other effect takes 24 bits.
TEST_F(OwnEffects, KeepAllOf24Bits) {
    const Sound source = Sound::Make<float>({WAVE_FORMAT_IEEE_FLOAT, 1, 44100, 176400, 4, 32, 0}, 1000,
                                            [](LONGLONG frame, int) { return std::sin(frame * 0.05); });
    const FxCopy deep = OwnEffect(CLSID_QvBitDepth, {QVSAMPLE_PCM24, 0, 0});
    EXPECT_TRUE(Through({deep, OwnEffect(CLSID_QvDCOffset, {0, 0, 0, 0})}, source).bytes ==
                Through({deep}, source).bytes);
}

TEST_F(OwnEffects, MeasureOneAfterTheOther) {
    const Sound source = Wave(2, 0.05);
    for (const LONGLONG duration : {AudioRenderSource::UsualBuffer, LONGLONG{700'000}}) {
        run.bufferDuration = duration;
        const Sound out =
            Through({OwnEffect(CLSID_QvDCOffset, {1, 0, 0, 0}), OwnEffect(CLSID_QvNormalize, {0, 0})}, source);
        EXPECT_THAT(run.passes, ElementsAre("Prescan Pass 1", "Prescan Pass 2"));
        EXPECT_EQ(out.Frames(), source.Frames());
        const std::vector<short> samples = Rounded(out);
        const auto [low, high] = std::minmax_element(samples.begin(), samples.end());
        // Without the offset both sides reach full scale.
        EXPECT_NEAR(*high, 32735, 40);
        EXPECT_NEAR(*low, -32735, 40);
    }
}

TEST_F(OwnEffects, GiveEveryFrameBack) {
    const Sound source = Wave(2);
    const Sound loud = Through({OwnEffect(CLSID_QvNormalize, {1, -1600})}, source);
    ASSERT_EQ(loud.Frames(), source.Frames());
    const std::vector<short> before = Original(source), after = Rounded(loud);
    const double gain = static_cast<double>(after[31]) / before[31];
    for (std::size_t i = 0; i < before.size(); ++i) ASSERT_NEAR(after[i], before[i] * gain, 2) << i;
}

TEST_F(OwnEffects, GiveSoundOfAnotherFormat) {
    const Sound source = Wave(2);
    struct Case {
        FxCopy effect;
        WORD channels;
        DWORD rate;
        LONGLONG frames;
    };
    const LONGLONG all = source.Frames();
    for (const Case& item : {Case{OwnEffect(CLSID_QvResample, {48000, 3, 1, 0}), 2, 48000, 3 * 48000},
                             {OwnEffect(CLSID_QvResample, {8000, 4, 1, 0}), 2, 8000, 3 * 8000},
                             {OwnEffect(CLSID_QvResample, {22050, 2, 1, 1}), 2, 22050, all},
                             {OwnEffect(CLSID_QvChannelConverter, {100, 100, 100, 100, 0, 0, 0, 1}), 1, 44100, all},
                             {OwnEffect(CLSID_QvBitDepth, {16, 3, 0}), 2, 44100, all},
                             {OwnEffect(CLSID_QvAutoTrimCrop, {2, 20, 20, -8000, -8000, 10, 1}), 2, 44100, 44101}}) {
        const Sound out = Through({item.effect}, source);
        EXPECT_EQ(out.format.nChannels, item.channels);
        EXPECT_EQ(out.format.nSamplesPerSec, item.rate);
        EXPECT_NEAR(static_cast<double>(out.Frames()), static_cast<double>(item.frames), 1);
    }
    const Sound swapped = Through({OwnEffect(CLSID_QvChannelConverter, {0, 100, 100, 0, 1, 0, 0, 0})}, source);
    EXPECT_TRUE(Rounded(swapped, 0) == Original(source, 1));
    EXPECT_TRUE(Rounded(swapped, 1) == Original(source, 0));
}

TEST_F(OwnEffects, GiveAPreviewBehindWhatTheyLeaveTheEndOfIt) {
    const Sound source = Wave(1);
    const FxCopy secondSecond = OwnEffect(CLSID_QvAutoTrimCrop, {2, 0, 0, -8000, -8000, 10, 1});
    const FxCopy removeOffset = OwnEffect(CLSID_QvDCOffset, {1, 0, 0, 0});  // measures what the first one has left
    for (const std::vector<FxCopy>& effects : {std::vector{secondSecond}, {secondSecond, removeOffset}}) {
        const auto stream = ComPtr<FakeAudio>::Adopt(new FakeAudio(source.format, source.bytes));
        const auto render = ComPtr<AudioRenderSource>::Adopt(new AudioRenderSource);
        ASSERT_EQ(render->Init(stream.Get()), S_OK);
        ASSERT_EQ(render->SetEffects(effects, folder.Path() + '\\'), S_OK);
        const auto preview = ComPtr<AudioSourceStream>::Adopt(new AudioSourceStream);
        ASSERT_EQ(preview->Init(render, source.format, 2 * 44100, 4410), S_OK);
        ASSERT_EQ(render->RunPrescans(*ComPtr<EffectSink>::Adopt(new EffectSink).Get()), S_OK);
        ASSERT_EQ(render->Rewind(), S_OK);

        std::vector<short> samples(44100);
        DWORD read = 0;
        EXPECT_EQ(preview->ReadSamples(0, samples.data(), 44100, &read), S_OK);
        ASSERT_EQ(read, 4410u);
        EXPECT_NEAR(samples[0], source.As<short>()[2 * 44100 - 4410], 500);
    }
}

TEST_F(OwnEffects, MayBeSetWhileTheyWork) {
    const Sound source = Wave(2);
    ComPtr<IQvGraphAdaptor> adaptor;
    QvAudio_CreateHalvenorGraph(adaptor.OutVoid());
    ComPtr<IQvAudioGraph> graph;
    adaptor->GetGraph(graph.Out());
    ComPtr<IQvFilterWrapper> effects[3];
    const CLSID classes[] = {CLSID_QvResample, CLSID_QvChannelConverter, CLSID_QvBitDepth};
    for (int i = 0; i < 3; ++i) ASSERT_EQ(graph->AddPlugIn(classes[i], nullptr, effects[i].Out()), S_OK);
    ComPtr<IQvResampleParams> resample;
    ComPtr<IQvChannelConverterParams> channels;
    ComPtr<IQvBitDepthParams> depth;
    effects[0]->QueryPlugIn(InterfaceId<IQvResampleParams>, resample.OutVoid());
    effects[1]->QueryPlugIn(InterfaceId<IQvChannelConverterParams>, channels.OutVoid());
    effects[2]->QueryPlugIn(InterfaceId<IQvBitDepthParams>, depth.OutVoid());
    channels->SetStereo(1);
    channels->SetNoMix(1);
    depth->SetDither(0);

    WAVEFORMATEX format{};
    ASSERT_EQ(adaptor->Open(&source.format, &format, 100'000, nullptr), S_OK);
    ASSERT_EQ(adaptor->Start(0), S_OK);
    const int second = 44100;
    std::vector<short> out(static_cast<std::size_t>(second) * 4 * 2);
    int frames = 0;
    for (int part = 0; part < 3; ++part) {
        if (part == 1) resample->SetRate(22050);
        if (part == 2) {
            channels->SetStereo(0);
            depth->SetSampleType(QVSAMPLE_PCM8);
        }
        EXPECT_GE(adaptor->Process(nullptr, 0, source.As<short>() + part * second * 2, second, 0, FALSE), 0);
        frames += adaptor->Read(out.data() + frames * 2, 4 * second - frames);
    }
    adaptor->EndOfStream(TRUE);
    frames += adaptor->Read(out.data() + frames * 2, 4 * second - frames);
    EXPECT_NEAR(frames, 3 * second, 60);
    for (int part = 0; part < 3; ++part) {
        double power = 0;
        for (int i = part * second + 1000; i < (part + 1) * second - 1000; ++i) power += std::pow(out[i * 2], 2.0);
        // One channel of two waves that have nothing in common has half their power.
        EXPECT_NEAR(std::sqrt(power / (second - 2000)), part == 2 ? 4000 : 8000 / std::sqrt(2), 150) << part;
    }
    adaptor->Stop();
    adaptor->Close();
    adaptor->SetGraph(nullptr);
}

TEST_F(OwnEffects, LeaveNothingInTheRegistry) {
    const auto count = [] {
        int found = 0;
        for (const CLSID& effect : Effects)
            for (const CLSID& clsid : {effect, PageOfEffect(effect)}) {
                WCHAR name[40];
                StringFromGUID2(clsid, name, 40);
                if (OpenKey(HKEY_CLASSES_ROOT, "CLSID\\" + FromWide(name))) ++found;
            }
        return found;
    };
    EXPECT_EQ(count(), 12);
    RegisterOwnEffects(FALSE);
    EXPECT_EQ(count(), 0);
    RegisterOwnEffects();
}

TEST_F(OwnEffects, ShowTheirPagesInAChain) {
    user::StartHeadless();
    ComPtr<IQvAudioGraph> graph;
    ComPtr<IQvFilterWrapper> effect;
    ASSERT_EQ(QvAudio_CreateGraphObject(graph.Out()), S_OK);
    for (const CLSID& clsid : Effects) ASSERT_EQ(graph->AddPlugIn(clsid, u"Effect", effect.Out()), S_OK);
    HWND dialog = nullptr;
    ASSERT_EQ(graph->ShowChainDialog(1, nullptr, &dialog), S_OK);
    user::ServeMessages();
    user::SavePicture(dialog, "own-effects");
    SendMessage(dialog, WM_COMMAND, IDOK, 0);
    user::ServeMessages();
    EXPECT_FALSE(IsWindow(dialog));
}

}  // namespace
