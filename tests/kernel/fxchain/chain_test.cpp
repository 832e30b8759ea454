#include <gmock/gmock.h>

#include <numeric>

#include "kernel/fxchain/graph_adaptor.h"
#include "tests/kernel/fxchain/test_effects.h"

namespace {

constexpr WAVEFORMATEX Stereo{WAVE_FORMAT_PCM, 2, 44100, 176400, 4, 16, 0};
constexpr LONGLONG Ms = 10000;

/// Effects behind an adaptor.
struct Chain {
    explicit Chain(std::vector<CLSID> effects) {
        RegisterTestEffects();
        SeenSizes().clear();
        QvAudio_CreateHalvenorGraph(adaptor.OutVoid());
        adaptor->GetGraph(graph.Out());
        for (const CLSID& clsid : effects) {
            ComPtr<IQvFilterWrapper> wrapper;
            EXPECT_EQ(graph->AddPlugIn(clsid, nullptr, wrapper.Out()), S_OK);
            wrappers.push_back(wrapper);
        }
    }
    ~Chain() {
        adaptor->Stop();
        adaptor->Close();
        adaptor->SetGraph(nullptr);
    }
    HRESULT Open(bool isVariable, LONGLONG duration = 10 * Ms) {
        output = Stereo;
        const HRESULT hr = adaptor->Open(&Stereo, isVariable ? &output : nullptr, duration, nullptr);
        return FAILED(hr) ? hr : adaptor->Start(0);
    }
    /// All of the sound, fed and read in blocks.
    std::vector<short> Run(const std::vector<short>& sound, int block = 1000) {
        std::vector<short> out;
        const auto read = [&] {
            while (const int frames = adaptor->GetAvailable()) {
                const std::size_t before = out.size();
                out.resize(before + static_cast<std::size_t>(frames) * 2);
                EXPECT_EQ(adaptor->Read(out.data() + before, frames), frames);
            }
        };
        for (std::size_t at = 0; at < sound.size(); at += static_cast<std::size_t>(block) * 2) {
            const auto frames = std::min<int>(block, static_cast<int>((sound.size() - at) / 2));
            failure = adaptor->Process(nullptr, 0, sound.data() + at, frames, 0, FALSE);
            if (failure != 0) return out;
            read();
        }
        failure = adaptor->EndOfStream(TRUE);
        read();
        return out;
    }

    ComPtr<IQvGraphAdaptor> adaptor;
    ComPtr<IQvAudioGraph> graph;
    std::vector<ComPtr<IQvFilterWrapper>> wrappers;
    WAVEFORMATEX output{};
    HRESULT failure = S_OK;
};

std::vector<short> Ramp(int frames) {
    std::vector<short> sound(static_cast<std::size_t>(frames) * 2);
    for (int i = 0; i < frames; ++i) {
        sound[static_cast<std::size_t>(i) * 2] = static_cast<short>(i % 20000);
        sound[static_cast<std::size_t>(i) * 2 + 1] = static_cast<short>(-i % 20000);
    }
    return sound;
}

std::vector<short> Plus(std::vector<short> sound, int number) {
    for (short& sample : sound) sample = static_cast<short>(sample + number);
    return sound;
}

TEST(EffectChain, WorksOnEverySampleWhateverTheBlocks) {
    const std::vector<short> sound = Ramp(30000);
    for (const LONGLONG duration : {0 * Ms, 10 * Ms, 2500 * Ms, INT64_MAX})
        for (const int block : {1, 999, 44100}) {
            if (block == 1 && duration == 0) continue;
            Chain chain({AddOneClass, HoldBackClass, AddOneClass});
            ASSERT_EQ(chain.Open(false, duration), S_OK);
            EXPECT_EQ(chain.Run(sound, block), Plus(sound, 2)) << duration << " " << block;
            EXPECT_EQ(chain.failure, S_OK);
        }
}

TEST(EffectChain, TakesWhatEffectsDeliverOnTheirThreads) {
    const std::vector<short> sound = Ramp(60000);
    Chain chain({ThreadedClass, AddOneClass, ThreadedClass, BytesOnlyClass});
    chain.wrappers[3]->SetBypass(TRUE);
    ASSERT_EQ(chain.Open(false), S_OK);
    const std::vector<short> out = chain.Run(sound, 5000);
    ASSERT_EQ(out.size(), sound.size());
    for (std::size_t i = 0; i < out.size(); ++i) ASSERT_EQ(out[i], (sound[i] + 1) & ~0xFF);
}

TEST(EffectChain, BringsSoundIntoTheFormatThatAnEffectTakes) {
    const std::vector<short> sound = Ramp(20000);
    Chain bytes({BytesOnlyClass, BytesOnlyClass, AddOneClass});
    ASSERT_EQ(bytes.Open(true), S_OK);
    WAVEFORMATEX fed{};
    EXPECT_EQ(bytes.wrappers[0]->GetInfo(QVFILTERINFO_INPUTNEGOTIATED, &fed), S_OK);
    EXPECT_EQ(fed.wBitsPerSample, 8);
    EXPECT_EQ(bytes.wrappers[0]->GetInfo(QVFILTERINFO_OUTPUTLINK, &fed), S_FALSE);
    EXPECT_EQ(bytes.wrappers[2]->GetInfo(QVFILTERINFO_INPUTNEGOTIATED, &fed), S_FALSE);
    EXPECT_EQ(bytes.output.wBitsPerSample, 16);
    const std::vector<short> out = bytes.Run(sound);
    ASSERT_EQ(out.size(), sound.size());
    for (std::size_t i = 0; i < out.size(); ++i) ASSERT_EQ(out[i], (sound[i] & ~0xFF) + 1);

    Chain mono({MonoClass});
    ASSERT_EQ(mono.Open(false), S_OK);
    EXPECT_EQ(mono.Run(std::vector<short>(20000, 100)), std::vector<short>(20000, 200));
}

TEST(EffectChain, ResamplesWithoutASeamBetweenBuffers) {
    Chain chain({SlowRateClass});
    ASSERT_EQ(chain.Open(false), S_OK);
    const std::vector<short> sound = Ramp(19000);
    const std::vector<short> out = chain.Run(sound, 441);
    ASSERT_NEAR(static_cast<double>(out.size()), static_cast<double>(sound.size()), 8);
    for (std::size_t i = 2; i < out.size(); ++i) ASSERT_LE(std::abs(out[i] - out[i - 2]), 2) << i;
}

TEST(EffectChain, HandsOnWhatAnEffectMakesOfTheFormat) {
    Chain fixed({HalfRateClass, AddOneClass}), variable({HalfRateClass, BytesOnlyClass});
    const std::vector<short> sound = Ramp(20000);
    ASSERT_EQ(variable.Open(true, 20 * Ms), S_OK);
    EXPECT_EQ(variable.output.nSamplesPerSec, 22050u);
    EXPECT_EQ(variable.output.wBitsPerSample, 16);
    EXPECT_EQ(variable.Run(sound).size(), sound.size() / 2);
    ASSERT_EQ(fixed.Open(false, 20 * Ms), S_OK);
    EXPECT_NEAR(static_cast<double>(fixed.Run(sound).size()), static_cast<double>(sound.size()), 8);
}

TEST(EffectChain, KeepsItsFormatWhenAnEffectChangesInTheMiddle) {
    Chain chain({TurnsMonoClass, AddOneClass});
    ASSERT_EQ(chain.Open(true), S_OK);
    const std::vector<short> sound(20000, 100);
    EXPECT_EQ(chain.Run(sound), Plus(sound, 1));
    ASSERT_EQ(chain.adaptor->Start(0), S_OK);
    EXPECT_EQ(chain.Run(sound), Plus(sound, 1)) << "the effect tells of its new format only once";
}

TEST(EffectChain, CutsLargeBuffersAtWholeFrames) {
    Chain chain({AddOneClass});
    ASSERT_EQ(chain.Open(false, 10 * Ms), S_OK);
    chain.Run(Ramp(5000), 5000);
    for (const LONG size : SeenSizes()) EXPECT_LE(size, 441 * 4);
    EXPECT_EQ(std::accumulate(SeenSizes().begin(), SeenSizes().end(), 0), 5000 * 4);
}

TEST(EffectChain, TellsWhenAnEffectDoesntWork) {
    Chain failing({FailingClass}), refusing({NothingFitsClass}), unfinished({AddOneClass, FailsAtEndClass});
    ASSERT_EQ(failing.Open(false), S_OK);
    EXPECT_TRUE(failing.Run(Ramp(1000)).empty());
    EXPECT_EQ(failing.failure, E_OUTOFMEMORY);
    ASSERT_EQ(unfinished.Open(false), S_OK);
    unfinished.Run(Ramp(1000));
    EXPECT_EQ(unfinished.failure, E_OUTOFMEMORY);
    const std::vector<short> late(20);
    EXPECT_EQ(unfinished.adaptor->Process(nullptr, 0, late.data(), 10, 0, FALSE), E_UNEXPECTED);
    EXPECT_TRUE(FAILED(refusing.Open(true)));
    ComPtr<IQvFilterWrapper> wrapper;
    EXPECT_EQ(failing.graph->AddPlugIn(MissingClass, nullptr, wrapper.Out()), REGDB_E_CLASSNOTREG);
}

TEST(EffectChain, PassesSoundRoundABypassedEffect) {
    Chain chain({AddOneClass, BytesOnlyClass});
    ASSERT_EQ(chain.Open(false), S_OK);
    EXPECT_EQ(chain.graph->SetBypassAll(TRUE), S_OK);
    EXPECT_EQ(chain.wrappers[0]->IsBypassed(), S_OK);
    const std::vector<short> sound(20000, 0x1200);
    EXPECT_EQ(chain.Run(sound), sound);
    chain.wrappers[0]->SetBypass(FALSE);
    BOOL isAll = TRUE;
    chain.graph->GetProperty(QVGRAPHPROPERTY_BYPASSALL, &isAll);
    EXPECT_FALSE(isAll);
}

TEST(EffectChain, ChangesWhileItRuns) {
    Chain chain({AddOneClass, AddOneClass, HoldBackClass});
    ASSERT_EQ(chain.Open(false), S_OK);
    const std::vector<short> sound(2000, 5);
    chain.adaptor->Process(nullptr, 0, sound.data(), 1000, 0, FALSE);
    EXPECT_EQ(chain.graph->MovePlugIn(chain.wrappers[2].Get(), -2), S_OK);
    EXPECT_EQ(chain.graph->MovePlugIn(chain.wrappers[2].Get(), -1), E_INVALIDARG);
    EXPECT_EQ(chain.graph->RemovePlugIn(chain.wrappers[0].Get()), S_OK);
    CLSID clsid;
    EXPECT_EQ(chain.wrappers[0]->GetCLSID(&clsid), E_UNEXPECTED);
    chain.adaptor->Start(0);
    EXPECT_EQ(chain.Run(sound), Plus(sound, 1));
    const int maximum = 1, exact = 2;
    EXPECT_EQ(chain.graph->SetProperty(QVGRAPHPROPERTY_MAXIMUM, &maximum), S_FALSE);
    EXPECT_EQ(chain.graph->SetProperty(QVGRAPHPROPERTY_MAXIMUM, &exact), S_OK);
    EXPECT_EQ(chain.graph->AddPlugIn(AddOneClass, nullptr, nullptr), S_FALSE);
    EXPECT_EQ(chain.graph->RemoveAll(), S_OK);
}

TEST(EffectChain, ANewPositionDropsWhatCameBefore) {
    Chain chain({HoldBackClass});
    ASSERT_EQ(chain.Open(false), S_OK);
    const std::vector<short> before(1764, 1), after(1764, 2);
    chain.adaptor->Process(nullptr, 0, before.data(), 882, 0, FALSE);
    EXPECT_EQ(chain.adaptor->GetAvailable(), 441);
    std::vector<short> out(882);
    // The effect still holds one buffer of the old sound back.
    EXPECT_EQ(chain.adaptor->Process(out.data(), 441, after.data(), 441, 5000, TRUE), 0);
    EXPECT_EQ(chain.adaptor->Process(out.data(), 441, after.data(), 441, 0, FALSE), 441);
    EXPECT_EQ(out, std::vector<short>(882, 2));
}

}  // namespace
