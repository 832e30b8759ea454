#include <gmock/gmock.h>

#include <filesystem>

#include "app/conversion/script/script_document.h"
#include "platform/base/fault.h"
#include "tests/kernel/fxchain/test_effects.h"
#include "tests/support/effects.h"
#include "tests/support/test_folder.h"

using ::testing::ElementsAre;

namespace {

constexpr WAVEFORMATEX Stereo{WAVE_FORMAT_PCM, 2, 44100, 176400, 4, 16, 0};

FxCopy Effect(REFCLSID clsid, int setting = 1) {
    RegisterTestEffects();
    const auto* bytes = reinterpret_cast<const BYTE*>(&setting);
    return {clsid, false, "", {bytes, bytes + sizeof setting}};
}

Sound Tone(const WAVEFORMATEX& format = Stereo) {
    return Sound::Make<short>(format, 100000, [](LONGLONG frame, int) { return 8000 * std::sin(frame * 0.05); });
}

TEST(AudioRenderSource, GivesTheSameSoundHoweverItIsRead) {
    const TestFolder folder;
    const Sound source = Tone();
    Sound first;
    for (const EffectRun& settings : {EffectRun{}, EffectRun{100000, 10000}, EffectRun{25000000, 77}}) {
        EffectRun run = settings;
        const Sound out =
            run.Through({Effect(HoldBackClass), Effect(LoudestClass), Effect(HoldBackClass), Effect(LoudestClass)},
                        source, folder.Path() + '\\');
        EXPECT_EQ(run.result, S_FALSE);
        EXPECT_THAT(run.passes, ElementsAre("Prescan Pass 1", "Prescan Pass 2"));
        EXPECT_EQ(out.Frames(), source.Frames());
        if (first.bytes.empty()) first = out;
        EXPECT_TRUE(out.bytes == first.bytes);
    }
    const float* samples = first.As<float>();
    EXPECT_FLOAT_EQ(*std::max_element(samples, samples + first.Frames() * 2), 1);
    EXPECT_TRUE(std::filesystem::is_empty(folder.Native()));
}

TEST(AudioRenderSource, GoesBackAndForth) {
    const TestFolder folder;
    const Sound source = Tone();
    const Sound whole =
        EffectRun{}.Through({Effect(LoudestClass), Effect(HoldBackClass)}, source, folder.Path() + '\\');
    const auto render = ComPtr<AudioRenderSource>::Adopt(new AudioRenderSource);
    const auto stream = ComPtr<FakeAudio>::Adopt(new FakeAudio(source.format, source.bytes));
    const auto sink = ComPtr<EffectSink>::Adopt(new EffectSink);
    ASSERT_EQ(render->Init(stream.Get()), S_OK);
    ASSERT_EQ(render->SetEffects({Effect(LoudestClass), Effect(HoldBackClass)}, folder.Path() + '\\'), S_OK);
    ASSERT_EQ(render->RunPrescans(*sink.Get()), S_OK);
    ASSERT_EQ(render->Rewind(), S_OK);
    std::vector<BYTE> block(1000 * 8);
    for (const LONGLONG position : {60000, 59999, 95000, 3, 99500, 0}) {
        DWORD read = 0;
        ASSERT_EQ(render->Read(position, block.data(), 1000, &read), S_OK) << position;
        EXPECT_EQ(read, std::min<LONGLONG>(1000, 100000 - position));
        EXPECT_TRUE(std::equal(block.begin(), block.begin() + read * 8, whole.bytes.begin() + position * 8))
            << position;
    }
}

TEST(AudioRenderSource, BringsManyChannelsToStereo) {
    const TestFolder folder;
    const WAVEFORMATEX surround{WAVE_FORMAT_PCM, 6, 48000, 576000, 12, 16, 0};
    EffectRun run;
    EXPECT_EQ(run.Through({Effect(HoldBackClass)}, Tone(surround), folder.Path() + '\\').format.nChannels, 2);
    FxCopy bypassed = Effect(MissingClass);
    bypassed.isBypassed = true;
    const Sound out = run.Through({bypassed}, Tone(surround), folder.Path() + '\\');
    EXPECT_EQ(out.format.nChannels, 6);
    EXPECT_EQ(out.Frames(), 100000);
}

TEST(AudioRenderSource, FailsWithItsEffects) {
    const TestFolder folder;
    const Sound source = Tone();
    struct Case {
        CLSID effect;
        HRESULT expected;
    };
    for (const Case& item :
         {Case{MissingClass, QV_E_NOPLUGIN}, {UnlicensedClass, GuardedFault}, {FailingClass, E_OUTOFMEMORY}}) {
        EffectRun run;
        EXPECT_EQ(run.Through({Effect(LoudestClass), Effect(item.effect)}, source, folder.Path() + '\\').Frames(), 0);
        EXPECT_EQ(run.result, item.expected);
    }
    EffectRun run;
    run.Through({Effect(NothingFitsClass)}, source, folder.Path() + '\\');
    EXPECT_TRUE(FAILED(run.result));
    run.Through({Effect(HoldBackClass), Effect(LoudestClass)}, source, folder.Path() + "\\none\\");
    EXPECT_TRUE(FAILED(run.result));
    EXPECT_TRUE(std::filesystem::is_empty(folder.Native()));
}

TEST(AudioRenderSource, FailsWithItsSource) {
    const TestFolder folder;
    const Sound source = Tone();
    const auto stream = ComPtr<FakeAudio>::Adopt(new FakeAudio(source.format, source.bytes));
    const auto render = ComPtr<AudioRenderSource>::Adopt(new AudioRenderSource);
    const auto sink = ComPtr<EffectSink>::Adopt(new EffectSink);
    ASSERT_EQ(render->Init(stream.Get()), S_OK);
    stream->brokenAt = 50000;
    ASSERT_EQ(render->SetEffects({Effect(LoudestClass)}, folder.Path() + '\\'), S_OK);
    EXPECT_EQ(render->RunPrescans(*sink.Get()), QV_E_READ);
    ASSERT_EQ(render->SetEffects({Effect(HoldBackClass)}, folder.Path() + '\\'), S_OK);
    ASSERT_EQ(render->Rewind(), S_OK);
    std::vector<BYTE> block(1000 * 8);
    DWORD read = 0;
    EXPECT_EQ(render->Read(60000, block.data(), 1000, &read), QV_E_READ);
    stream->brokenAt = INT64_MAX;
    EXPECT_EQ(render->Read(0, block.data(), 1000, &read), QV_E_READ) << "there is no second half of a film";
}

TEST(AudioRenderSource, APlugInThatCountsBytesOverrunsNothing) {
    const TestFolder folder;
    const Sound source = Tone();
    const auto stream = ComPtr<FakeAudio>::Adopt(new FakeAudio(source.format, source.bytes));
    const auto render = ComPtr<AudioRenderSource>::Adopt(new AudioRenderSource);
    stream->countsBytes = true;
    ASSERT_EQ(render->Init(stream.Get()), S_OK);
    ASSERT_EQ(render->SetEffects({Effect(HoldBackClass)}, folder.Path() + '\\'), S_OK);
    ASSERT_EQ(render->Rewind(), S_OK);
    std::vector<BYTE> block(1000 * 8);
    DWORD read = 0;
    EXPECT_EQ(render->Read(0, block.data(), 1000, &read), S_OK);
    EXPECT_EQ(read, 1000u);
}

struct ScriptEffects : testing::Test {
    void SetUp() override {
        RegisterTestEffects();
        program = {};
        script = Script_Create();
        chain = &script->effects;
    }
    void TearDown() override {
        Script_Release(script);
        program = {};
    }
    ScriptDocument* script = nullptr;
    FxChain* chain = nullptr;
};

TEST_F(ScriptEffects, StandInAnOrder) {
    EXPECT_EQ(FxChain_AddPlugin(script, chain, MissingClass, 0), REGDB_E_CLASSNOTREG);
    EXPECT_EQ(FxChain_AddPlugin(script, chain, UnlicensedClass, 0), GuardedFault);
    EXPECT_FALSE(FxChain_HasPlugins(chain));
    for (const CLSID& clsid : {AddOneClass, MonoClass, LoudestClass})
        EXPECT_EQ(FxChain_AddPlugin(script, chain, clsid, 100), S_OK);
    EXPECT_FALSE(FxChain_CanMovePlugin(chain, 0, TRUE));
    EXPECT_FALSE(FxChain_CanMovePlugin(chain, 2, FALSE));
    FxChain_MovePluginUpDown(chain, 2, TRUE);
    EXPECT_EQ(FxChain_MovePlugin(chain, 0, 2), S_OK);
    FxChain_SetPluginBypass(chain, 1, TRUE);
    FxChain_SetPluginBypass(chain, 3, TRUE);
    EXPECT_EQ(FxChain_RemovePlugin(script, chain, 3), S_FALSE);
    std::vector<CLSID> classes;
    const auto copied = Script_Copy(script);
    for (const FxCopy& copy : copied->effects) {
        classes.push_back(copy.classId);
        EXPECT_EQ(copy.isBypassed, copy.classId == MonoClass);
        EXPECT_EQ(copy.settings.size(), sizeof(int));
    }
    EXPECT_THAT(classes, ElementsAre(LoudestClass, MonoClass, AddOneClass));
    while (FxChain_CanAddPlugin(chain)) FxChain_AddPlugin(script, chain, AddOneClass, 0);
    EXPECT_EQ(chain->entries.size(), 32u);
    EXPECT_EQ(FxChain_AddPlugin(script, chain, AddOneClass, 0), FXCHAIN_FULL);
}

TEST_F(ScriptEffects, CostTheirJobAndNothingElseWhenTheyFailHard) {
    ASSERT_EQ(FxChain_AddPlugin(script, chain, CrashingClass, 0), S_OK);
    ComPtr<IStream> settings;
    CreateStreamOnHGlobal(nullptr, TRUE, settings.Out());
    const int whenSaved = 3;
    settings->Write(&whenSaved, sizeof whenSaved, nullptr);
    settings->Seek(0, STREAM_SEEK_SET, nullptr);
    ASSERT_EQ(chain->entries[0].filter.As<IPersistStream>()->Load(settings.Get()), S_OK);
    EXPECT_EQ(Script_Copy(script)->effects[0].failure, GuardedFault);
}

TEST_F(ScriptEffects, ComeBackFromTheirRecords) {
    FxChain_AddPlugin(script, chain, AddOneClass, 0);
    FxChain_SetPluginBypass(chain, 0, TRUE);
    std::vector<BYTE> record;
    ASSERT_EQ(FxChainEntry_Save(chain->entries[0], &record), S_OK);
    FxChainEntry entry;
    std::string name = "?";
    EXPECT_EQ(FxChainEntry_Load(&entry, record.data(), static_cast<DWORD>(record.size()), &name), S_OK);
    EXPECT_EQ(entry.flags, FXENTRY_BYPASSED);
    EXPECT_TRUE(entry.filter);
    EXPECT_EQ(name, "");
    for (std::size_t size = 0; size < record.size(); ++size) {
        const std::vector<BYTE> cut(record.begin(), record.begin() + static_cast<std::ptrdiff_t>(size));
        EXPECT_TRUE(FAILED(FxChainEntry_Load(&entry, cut.data(), static_cast<DWORD>(size), nullptr)));
    }
    for (std::size_t i = 0; i < record.size(); ++i)
        for (const BYTE damage : {0x00, 0x7F, 0xFF}) {
            std::vector<BYTE> damaged = record;
            damaged[i] = damage;
            FxChainEntry_Load(&entry, damaged.data(), static_cast<DWORD>(damaged.size()), &name);
        }
}

}  // namespace
