#include <gtest/gtest.h>

#include "app/conversion/engine.h"
#include "app/program.h"
#include "app/shell/plugin_setup.h"
#include "kernel/fileio/file_io_manager.h"
#include "platform/window/window.h"
#include "tests/support/gray_film.h"

namespace {

constexpr GUID Mpeg{0x50851144, 0x8453, 0x41E1, {0xAF, 0x3D, 0x7D, 0x43, 0x87, 0x50, 0x76, 0x57}};
constexpr GUID WindowsMediaVideo{0xE16FEA10, 0x2108, 0x11D4, {0x8B, 0x1C, 0x00, 0xC0, 0x4F, 0x8E, 0xF3, 0x56}};
constexpr GUID WindowsMediaAudio{0x644D409E, 0x325D, 0x11D4, {0x8B, 0x2F, 0x00, 0xC0, 0x4F, 0x8E, 0xF3, 0x56}};

/// The engine with the plug-ins that the program comes with.
class Formats : public testing::Test {
protected:
    void SetUp() override {
        RegisterDeliveredPlugIns();
        ASSERT_EQ(TarvexKrn_InitFileManager(manager.Out(), PROGRAM_NAME, FALSE, 0, 0), S_OK);
        ASSERT_EQ(Engine_Create(&engine, manager.Get(), 0, nullptr, ENGINE_MESSAGE), S_OK);
    }
    void TearDown() override {
        Engine_Release(engine);
        manager->Uninitialize();
    }

    bool Convert(const std::string& from, const std::string& to, const GUID* format, const char* preset) {
        ScriptCopy script;
        script.output.keepsFormat = format == nullptr;
        if (format) script.output.format = *format;
        script.output.templateName = preset;
        const UniqueHandle done(CreateEvent(nullptr, TRUE, FALSE, nullptr));
        ConvertJobRequest job;
        job.cookie = ++cookie;
        job.source = folder.Path(from);
        job.destination = folder.Path(to);
        job.doneEvent = done.get();
        job.script = std::make_shared<const ScriptCopy>(script);
        Engine_AddJob(engine, job);
        EXPECT_EQ(WaitServingMessages(done.get(), 30000), WAIT_OBJECT_0);
        return folder.Has(to);
    }

    const TestFolder folder;
    ComPtr<IQvFileIOManager> manager;
    ConversionEngine* engine = nullptr;
    DWORD cookie = 0;
};

TEST_F(Formats, FilmsGoFromOneToTheOtherAndBack) {
    MakeGrayFilm(folder.Native("film.mpg"), "25", 4, "-c:v mpeg2video -bf 2 -g 12 -c:a mp2 -f vob");
    ASSERT_TRUE(Convert("film.mpg", "film.wmv", &WindowsMediaVideo, "512 Kbps Video"));
    EXPECT_EQ(ProbeStream(folder.Native("film.wmv"), "v:0", "codec_name,width,height,r_frame_rate,nb_read_frames"),
              "wmv1|320|240|25/1|100");
    ASSERT_TRUE(Convert("film.wmv", "again.mpg", &Mpeg, "Default"));
    EXPECT_EQ(DecodingErrors(folder.Native("again.mpg")), "");
    ASSERT_TRUE(Convert("film.wmv", "same.wmv", nullptr, ""));
    EXPECT_EQ(ProbeStream(folder.Native("same.wmv"), "v:0", "codec_name,width,height,r_frame_rate,nb_read_frames"),
              "wmv1|320|240|25/1|100");
    ASSERT_TRUE(Convert("film.mpg", "film.wma", &WindowsMediaAudio, "64 Kbps Stereo Music"));
    EXPECT_EQ(ProbeStream(folder.Native("film.wma"), "a:0", "codec_name,sample_rate"), "wmav2|44100");
}

}  // namespace
