#include <gmock/gmock.h>

#include "app/conversion/errors.h"
#include "app/conversion/job/engine.h"
#include "app/program.h"
#include "app/shell/plugin_setup.h"
#include "kernel/fileio/file_io_manager.h"
#include "kernel/runtime/results.h"
#include "platform/base/fault.h"
#include "platform/window/headless.h"
#include "platform/window/window.h"
#include "tests/kernel/fxchain/test_effects.h"
#include "tests/support/full_disk.h"
#include "tests/support/gray_film.h"
#include "tests/support/own_effects.h"

using ::testing::ElementsAre;
using ::testing::HasSubstr;

namespace {

constexpr GUID Mpeg{0x50851144, 0x8453, 0x41E1, {0xAF, 0x3D, 0x7D, 0x43, 0x87, 0x50, 0x76, 0x57}};
constexpr GUID WindowsMediaAudio{0x644D409E, 0x325D, 0x11D4, {0x8B, 0x2F, 0x00, 0xC0, 0x4F, 0x8E, 0xF3, 0x56}};

FxCopy Effect(REFCLSID clsid, int setting = 1) {
    const auto* bytes = reinterpret_cast<const BYTE*>(&setting);
    return {clsid, false, "", {bytes, bytes + sizeof setting}};
}

/// What the engine has told of its jobs.
struct Told {
    std::vector<std::string> texts;
    std::vector<int> percentages;
    HRESULT error = S_OK;
    bool isCancelled = false;
    ConversionEngine* stopsInPrescan = nullptr;
} told;

LRESULT Listen(HWND window, UINT message, WPARAM wParam, LPARAM lParam) {
    if (message != ENGINE_MESSAGE) return DefWindowProc(window, message, wParam, lParam);
    const WORD code = LOWORD(wParam);
    if (code == ENGINE_PROGRESS) told.percentages.push_back(HIWORD(wParam));
    if (code == ENGINE_CANCELLED) told.isCancelled = true;
    if (code != ENGINE_STATUSTEXT && code != ENGINE_ERROR && code != ENGINE_OUTPUTPATH) return 0;
    const std::unique_ptr<EngineNotifyRecord> notice(reinterpret_cast<EngineNotifyRecord*>(lParam));
    if (code == ENGINE_ERROR) told.error = notice->result;
    if (code == ENGINE_STATUSTEXT) {
        told.texts.push_back(notice->text);
        if (told.stopsInPrescan && !notice->text.empty()) Engine_SetControl(told.stopsInPrescan, ENGINE_CANCEL, 0);
    }
    return 0;
}

class FilmsWithEffects : public testing::Test {
protected:
    void SetUp() override {
        user::StartHeadless();
        RegisterTestEffects();
        RegisterDeliveredPlugIns();
        told = {};
        WNDCLASS listener{};
        listener.lpfnWndProc = Listen;
        listener.lpszClassName = "EffectsListener";
        RegisterClass(&listener);
        window = CreateWindowEx(0, listener.lpszClassName, "", 0, 0, 0, 10, 10, nullptr, nullptr, nullptr, nullptr);
        ASSERT_EQ(TarvexKrn_InitFileManager(manager.Out(), PROGRAM_NAME, FALSE, 0, 0), S_OK);
        ASSERT_EQ(Engine_Create(&engine, manager.Get(), 0, window, ENGINE_MESSAGE), S_OK);
        MakeGrayFilm(folder.Native("film.mpg"), "25", 4, "-c:v mpeg2video -bf 2 -g 12 -c:a mp2 -f vob");
    }
    void TearDown() override {
        Engine_Release(engine);
        manager->Uninitialize();
        DestroyWindow(window);
    }

    bool Convert(std::vector<FxCopy> effects, const std::string& name = "1.mpg", const GUID& format = Mpeg,
                 const char* preset = "Default") {
        ScriptCopy script;
        script.output.format = format;
        script.output.templateName = preset;
        script.effects = std::move(effects);
        const UniqueHandle done(CreateEvent(nullptr, TRUE, FALSE, nullptr));
        ConvertJobRequest job;
        job.cookie = ++cookie;
        job.source = folder.Path("film.mpg");
        job.destination = folder.Path(name);
        job.doneEvent = done.get();
        job.script = std::make_shared<const ScriptCopy>(script);
        Engine_AddJob(engine, job);
        EXPECT_EQ(WaitServingMessages(done.get(), 60000), WAIT_OBJECT_0);
        return folder.Has(name);
    }
    std::vector<std::string> Files() const {
        std::vector<std::string> names;
        for (const auto& entry : std::filesystem::directory_iterator(folder.Native()))
            names.push_back(entry.path().filename());
        return names;
    }
    /// Of 16-bit samples, in both channels.
    static std::vector<short> SoundOf(const std::string& native) {
        const std::string bytes = DecodedBytes(native, "-vn -ar 48000 -ac 2 -f s16le");
        const auto* samples = reinterpret_cast<const short*>(bytes.data());
        return {samples, samples + bytes.size() / 2};
    }

    const TestFolder folder;
    ComPtr<IQvFileIOManager> manager;
    ConversionEngine* engine = nullptr;
    HWND window = nullptr;
    DWORD cookie = 0;
};

TEST_F(FilmsWithEffects, HaveTheirSoundChangedAndNothingElse) {
    ASSERT_TRUE(Convert({}));
    const std::string plain = folder.Native("plain.mpg"), out = folder.Native("1.mpg");
    std::filesystem::rename(out, plain);
    told = {};
    ASSERT_TRUE(Convert({Effect(HoldBackClass), Effect(LoudestClass), Effect(HoldBackClass)}));
    EXPECT_THAT(Files(), testing::UnorderedElementsAre("film.mpg", "plain.mpg", "1.mpg")) << "and no 1.TMP";
    EXPECT_THAT(told.texts, testing::Contains("Prescan Pass 1"));
    EXPECT_TRUE(std::is_sorted(told.percentages.begin(), told.percentages.end()));
    EXPECT_EQ(told.percentages.back(), 100);

    EXPECT_EQ(DecodingErrors(out), "");
    const std::string pictures = "-an -f rawvideo";
    EXPECT_TRUE(DecodedBytes(out, pictures) == DecodedBytes(plain, pictures));
    const std::vector<short> before = SoundOf(plain), after = SoundOf(out);
    ASSERT_EQ(after.size(), before.size());
    const auto loudest = [](const std::vector<short>& sound) {
        return *std::max_element(sound.begin() + 10000, sound.end() - 10000);
    };
    EXPECT_GT(loudest(after), 30900);  // half a decibel
    // The same tone at the same place, only louder.
    const double gain = static_cast<double>(loudest(after)) / loudest(before);
    for (const std::size_t place : {std::size_t{20000}, before.size() - 20000})
        for (std::size_t i = place; i < place + 200; ++i) EXPECT_NEAR(after[i], before[i] * gain, 700);
}

TEST_F(FilmsWithEffects, GetLouder) {
    ASSERT_TRUE(Convert({OwnEffect(CLSID_QvDCOffset, {1, 0, 0, 0}), OwnEffect(CLSID_QvNormalize, {0, 0})}));
    EXPECT_THAT(told.texts, testing::IsSupersetOf({"Prescan Pass 1", "Prescan Pass 2"}));
    EXPECT_TRUE(std::is_sorted(told.percentages.begin(), told.percentages.end()));
    const std::vector<short> sound = SoundOf(folder.Native("1.mpg"));
    EXPECT_GT(*std::max_element(sound.begin() + 10000, sound.end() - 10000), 30900);
}

TEST_F(FilmsWithEffects, StayInStepWhenSoundIsCut) {
    const FxCopy secondSecond = OwnEffect(CLSID_QvAutoTrimCrop, {TRIM_LENGTH, 20, 20, -8000, -8000, 10, 1});
    ASSERT_TRUE(Convert({secondSecond}));
    const std::vector<short> sound = SoundOf(folder.Native("1.mpg"));
    ASSERT_NEAR(static_cast<double>(sound.size()) / 2 / 48000, 4, 0.05);
    for (const int half : {1, 3, 5, 7}) {
        const auto place = sound.begin() + half * 48000;
        EXPECT_EQ(*std::max_element(place, place + 960) > 1000, half == 3) << half;
    }
    ASSERT_TRUE(Convert({secondSecond}, "1.wma", WindowsMediaAudio, "64 Kbps Stereo Music"));
    EXPECT_NEAR(static_cast<double>(SoundOf(folder.Native("1.wma")).size()) / 2 / 48000, 1, 0.1) << "without pictures";
}

TEST_F(FilmsWithEffects, FailWhenAnEffectDoes) {
    struct Case {
        const char* what;
        FxCopy effect;
        HRESULT expected;
    };
    for (const Case& item : {Case{"isn't installed", Effect(MissingClass), QV_E_NOPLUGIN},
                             {"takes no format", Effect(NothingFitsClass), CONVERT_E_EFFECTFORMAT},
                             {"fails", Effect(FailingClass), E_OUTOFMEMORY},
                             {"crashes", Effect(CrashingClass, 1), GuardedFault},
                             {"crashes when it goes", Effect(CrashingClass, 2), GuardedFault}}) {
        told = {};
        EXPECT_FALSE(Convert({Effect(HoldBackClass), item.effect, Effect(LoudestClass)})) << item.what;
        EXPECT_EQ(told.error, item.expected) << item.what;
        EXPECT_THAT(Files(), ElementsAre("film.mpg")) << item.what;
    }
    EXPECT_TRUE(Convert({Effect(HoldBackClass)})) << "the next job goes on";
}

TEST_F(FilmsWithEffects, LeaveNothingWhenAPassIsInterrupted) {
    told.stopsInPrescan = engine;
    EXPECT_FALSE(Convert({Effect(HoldBackClass), Effect(LoudestClass)}));
    EXPECT_TRUE(told.isCancelled);
    EXPECT_THAT(Files(), ElementsAre("film.mpg"));
    told = {};
    {
        const FullDisk disk(300000);
        EXPECT_FALSE(Convert({Effect(HoldBackClass), Effect(LoudestClass)}));
    }
    EXPECT_EQ(told.error, QV_E_DISKFULL);
    EXPECT_THAT(Files(), ElementsAre("film.mpg"));
}

}  // namespace
