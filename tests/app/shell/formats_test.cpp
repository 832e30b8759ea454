#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstring>
#include <filesystem>
#include <functional>

#include "app/conversion/job/engine.h"
#include "app/conversion/script/render_templates.h"
#include "app/program.h"
#include "app/shell/plugin_setup.h"
#include "kernel/fileio/file_io_manager.h"
#include "kernel/image/pixeltype.h"
#include "platform/base/module.h"
#include "platform/base/text.h"
#include "platform/com/com.h"
#include "platform/window/dialog.h"
#include "platform/window/headless.h"
#include "plugins/mpeg1/params.h"
#include "plugins/windowsmedia/encode_driver.h"
#include "tests/support/gray_film.h"

namespace {

constexpr GUID QuickTime{0xE8D552C8, 0x9EC1, 0x11D3, {0xBB, 0x2E, 0x00, 0x50, 0xDA, 0x1A, 0x5B, 0x06}};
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
        program.fileIO = manager.Get();
    }
    void TearDown() override {
        program.fileIO = nullptr;
        Engine_Release(engine);
        manager->Uninitialize();
    }

    bool Convert(
        const std::string& from, const std::string& to, const GUID* format, const char* preset,
        const std::function<void()>& meanwhile = [] {}) {
        ScriptDocument script;
        script.output.keepsFormat = format == nullptr;
        if (format) script.output.format = *format;
        script.output.templateName = preset;
        const UniqueHandle done(CreateEvent(nullptr, TRUE, FALSE, nullptr));
        ConvertJobRequest job;
        job.cookie = ++cookie;
        job.source = folder.Path(from);
        job.destination = folder.Path(to);
        job.doneEvent = done.get();
        job.script = Script_Copy(&script);
        meanwhile();
        Engine_AddJob(engine, job);
        EXPECT_EQ(WaitServingMessages(done.get(), 30000), WAIT_OBJECT_0);
        return folder.Has(to);
    }

    const TestFolder folder;
    ComPtr<IQvFileIOManager> manager;
    ConversionEngine* engine = nullptr;
    DWORD cookie = 0;
};

/// The disk has no room for the end of the next film, and tells only who wrote that.
std::atomic<bool> isFullAtTheEnd = false;

/// More than the few bytes that the folder is tried with.
bool IsWrittenFilm(int file) {
    struct stat facts;
    if ((fcntl(file, F_GETFL) & O_ACCMODE) == O_RDONLY || fstat(file, &facts) != 0 || facts.st_size < 100) return false;
    return std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(file)).stem() == "result";
}

}  // namespace

// In place of the system's.
extern "C" int close(int file) {
    const bool fails = isFullAtTheEnd && IsWrittenFilm(file) && isFullAtTheEnd.exchange(false);
    const int result = static_cast<int>(syscall(SYS_close, file));
    return fails ? errno = EDQUOT, -1 : result;
}

namespace {

TEST_F(Formats, AFilmWhoseEndTheDiskRefusesIsNoFilm) {
    MakeGrayFilm(folder.Native("film.mpg"), "25", 1, "-c:v mpeg2video -c:a mp2 -f vob");
    for (const auto& [result, format, preset] : {std::tuple{"result.mpg", &Mpeg, "Default"},
                                                 {"result.wmv", &WindowsMediaVideo, "512 Kbps Video"},
                                                 {"result.mov", &QuickTime, "100 Kbps Video"}}) {
        isFullAtTheEnd = true;
        EXPECT_FALSE(Convert("film.mpg", result, format, preset)) << result;
        EXPECT_FALSE(isFullAtTheEnd) << result;
    }
}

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
    MakeGrayFilm(folder.Native("old.wma"), "25", 1, "-vn -c:a wmav1 -ar 22050 -ac 1");
    ASSERT_TRUE(Convert("old.wma", "same.wma", nullptr, ""));
    EXPECT_EQ(ProbeStream(folder.Native("same.wma"), "a:0", "codec_name,sample_rate,channels"), "wmav1|22050|1");
}

TEST_F(Formats, MoviesGoBothWays) {
    constexpr const char* entries = "codec_name,width,height,r_frame_rate,nb_read_frames,display_aspect_ratio";
    MakeGrayFilm(folder.Native("film.mov"), "25", 4, "-vf scale=256:144,setsar=1 -c:v libx264 -c:a aac");
    ASSERT_TRUE(Convert("film.mov", "film.mpg", &Mpeg, "Default"));
    EXPECT_EQ(ProbeStream(folder.Native("film.mpg"), "v:0", "codec_name,r_frame_rate,nb_read_frames"),
              "mpeg2video|25/1|100");
    ASSERT_TRUE(Convert("film.mpg", "again.mov", &QuickTime, "56 Kbps Video"));
    const std::string again = folder.Native("again.mov");
    EXPECT_EQ(ProbeStream(again, "v:0", "codec_name,width,height,r_frame_rate,nb_read_frames"), "svq1|160|120|15/1|60");
    EXPECT_EQ(ProbeStream(again, "a:0", "codec_name,sample_rate,channels"), "adpcm_ima_qt|11025|1");
    // Its shape stays, whatever size it gets.
    ASSERT_TRUE(Convert("film.mov", "small.mov", &QuickTime, "100 Kbps Video"));
    EXPECT_EQ(ProbeStream(folder.Native("small.mov"), "v:0", entries), "svq1|320|240|16:9|15/1|60");
    ASSERT_TRUE(Convert("film.mov", "plain.mov", &QuickTime, "Default Template"));
    EXPECT_EQ(ProbeStream(folder.Native("plain.mov"), "v:0", entries), "rawvideo|256|144|16:9|25/1|100");
    EXPECT_EQ(ProbeStream(folder.Native("plain.mov"), "a:0", "codec_name,sample_rate"), "pcm_s16le|48000");
    EXPECT_FALSE(Convert("film.mov", "same.mov", nullptr, ""));
    // Video CDs have one shape for all films: black fills the rest.
    ASSERT_TRUE(Convert("film.mov", "disc.mpg", &Mpeg, "VideoCD PAL"));
    const std::string disc =
        DecodedBytes(folder.Native("disc.mpg"), "-ss 0.8 -frames:v 1 -vf extractplanes=y -f rawvideo");
    ASSERT_EQ(disc.size(), 352u * 288);
    for (const auto& [line, lowest, highest] : {std::array{30, 14, 18}, {42, 150, 190}, {245, 150, 190}, {257, 14, 18}})
        for (int x = 0; x < 352; x += 50) {
            EXPECT_GE(static_cast<BYTE>(disc[std::size_t(line) * 352 + x]), lowest) << line << " " << x;
            EXPECT_LE(static_cast<BYTE>(disc[std::size_t(line) * 352 + x]), highest) << line << " " << x;
        }

    MakeGrayFilm(folder.Native("silent.mov"), "25", 1, "-c:v libx264 -an");
    EXPECT_TRUE(Convert("silent.mov", "silent again.mov", &QuickTime, "100 Kbps Video"));
    EXPECT_FALSE(Convert("silent.mov", "sound.mov", &QuickTime, "28.8 Kbps Audio"));
    MakeGrayFilm(folder.Native("music.mov"), "25", 1, "-vn -c:a aac");
    EXPECT_TRUE(Convert("music.mov", "music again.mov", &QuickTime, "100 Kbps Video"));
}

TEST_F(Formats, WhatStandsOnTheMpegPagesIsInTheFilm) {
    struct Case {
        const char* name;
        void (*change)(QVMPEG_PARAMS& params, QVVIDEO_SETTINGS& video);
        const char* stream;
        const char* entries;
        std::string expected;
        const char* extension = ".mpg";
    };
    const Case cases[] = {
        {"default", [](auto&, auto&) {}, "v:0", "codec_name,width,height,r_frame_rate", "mpeg2video|352|288|25/1"},
        {"MPEG-1", [](auto& p, auto&) { p.video.nStreamType = 1; }, "v:0", "codec_name", "mpeg1video"},
        {"size",
         [](auto& p, auto& video) {
             p.video.reserved1 = 0;
             for (auto* format : {video.format, video.secondFormat})
                 QvVideo_InitBitmapInfo(format, QVPIXEL_RGB24, 480, 240, nullptr, 0, nullptr);
         },
         "v:0", "width,height", "480|240"},
        {"rate", [](auto& p, auto&) { p.video.reserved1 = 0, p.video.nFrameRateCode = 5; }, "v:0", "r_frame_rate",
         "30/1"},
        {"shape", [](auto& p, auto&) { p.video.reserved1 = 0, p.video.nAspectCode = 3; }, "v:0", "display_aspect_ratio",
         "16:9"},
        {"profile", [](auto& p, auto&) { p.video.nProfile = 1, p.video.nLevel = 4; }, "v:0", "profile,level", "High|4"},
        {"bit rate", [](auto& p, auto&) { p.video.nVideoBitrate = 4000000; }, "v:0", "bit_rate", "4000000"},
        {"apart", [](auto& p, auto&) { p.bSeparateStreams = 1; }, "v:0", "codec_name", "mpeg2video", ".m2v"},
        {"mono", [](auto& p, auto&) { p.video.nAudioMode = 0; }, "a:0", "channels", "1"},
        {"sound", [](auto& p, auto&) { p.video.nAudioBitrateIndex = 9, p.video.nAudioRate = 48000; }, "a:0",
         "sample_rate,bit_rate", "48000|384000"},
    };
    MakeGrayFilm(folder.Native("gray.mpg"), "25", 1, "-s 352x288 -c:v mpeg2video -c:a mp2 -f vob");
    ComPtr<IQvRenderFileClass> renderer;
    ASSERT_EQ(manager->GetRendererClassByID(renderer.Out(), Mpeg), S_OK);
    for (const Case& item : cases) {
        SCOPED_TRACE(item.name);
        QVRENDER_SETTINGS* settings = nullptr;
        Render_DescribeUsualSource(manager.Get(), renderer.Get());
        manager->ApplyTemplate(renderer.Get(), "Default", nullptr);
        renderer->GetSettings(&settings);
        item.change(*static_cast<QVMPEG_PARAMS*>(settings->audio->own), *settings->video);
        lstrcpynW(settings->name, u"changed", MAX_PATH);
        renderer->SetSettings(settings);
        renderer->FreeSettings(settings);
        ASSERT_EQ(manager->SaveTemplate(renderer.Get(), nullptr, 0), S_OK);
        Convert("gray.mpg", std::string(item.name) + ".mpg", &Mpeg, "changed");
        EXPECT_EQ(ProbeStream(folder.Native(std::string(item.name) + item.extension), item.stream, item.entries),
                  item.expected);
    }
    EXPECT_TRUE(folder.Has("apart.mp2"));
    EXPECT_EQ(
        MakeFilm("-i '" + folder.Native("gray.mpg") + "' -an -c copy -f vob '" + folder.Native("silent.mpg") + "'"),
        "");
    EXPECT_TRUE(Convert("silent.mpg", "still silent.mpg", &Mpeg, "changed")) << "it follows the source in that, too";
    const auto remove = [&] { manager->DeleteTemplate(renderer.Get(), "changed"); };
    EXPECT_TRUE(Convert("gray.mpg", "kept.mpg", &Mpeg, "changed", remove)) << "another window deletes it meanwhile";
}

/// Half a second of gray pictures, for whoever knows nothing of files and streams.
struct GraySource final : IQvDriverVideoSource {
    HRESULT GetFormat(BITMAPINFO* format, DWORD* size) override {
        format->bmiHeader = {sizeof format->bmiHeader, 320, 180, 1, 24, BI_RGB, DWORD{sizeof bits}, 0, 0, 0, 0};
        return *size = sizeof format->bmiHeader, S_OK;
    }
    HRESULT GetFrame(DWORD frame, void** picture) override {
        std::memset(bits, static_cast<int>(frame * 10), sizeof bits);
        return *picture = bits, S_OK;
    }
    HRESULT GetFrameCount(DWORD* frames) override { return *frames = 15, S_OK; }
    HRESULT GetFrameRate(double* rate) override { return *rate = 30, S_OK; }
    BYTE bits[320 * 180 * 3];
};

ComPtr<IQvEncodeDriver> NewEncodeDriver() {
    constexpr CLSID Format{0x52EEE45E, 0xD508, 0x11D3, {0x8A, 0xC5, 0x00, 0xAA, 0x00, 0x6B, 0xA2, 0xBA}};
    const HMODULE module = LoadLibrary("ondrel.so");
    const auto getClass = reinterpret_cast<DLLGETCLASSOBJECT>(GetProcAddress(module, "DllGetClassObject"));
    ComPtr<IClassFactory> factory;
    ComPtr<IQvEncodeDriver> driver;
    if (getClass && SUCCEEDED(getClass(Format, IID_IClassFactory, factory.OutVoid())))
        factory->CreateInstance(nullptr, InterfaceId<IQvEncodeDriver>, driver.OutVoid());
    return driver;
}

TEST_F(Formats, WindowsMediaFilmsAreWrittenInOneCall) {
    const ComPtr<IQvEncodeDriver> driver = NewEncodeDriver();
    ASSERT_TRUE(driver);
    LONG count = 0;
    EXPECT_EQ(driver.As<IQvDriverTemplates>()->CountTemplates(TRUE, TRUE, &count), S_OK);
    EXPECT_EQ(count, 6);
    const auto templates = std::make_unique<QVWMF_DRIVER_TEMPLATE[]>(8);
    count = 8;
    driver.As<IQvDriverTemplates>()->ListTemplates(TRUE, TRUE, templates.get(), 8, &count);
    EXPECT_EQ(count, 6) << "there are no more";
    EXPECT_EQ(FromWide(templates[5].name), "1 Mbps Video");
    const auto source = std::make_unique<GraySource>();
    const auto settings = std::make_unique<QVWMF_DRIVER_SETTINGS>();
    lstrcpynW(settings->templateName, u"256 Kbps Video", 100);
    settings->hasVideo = 1;
    const std::u16string path = ToWide(folder.Path("film.wmv"));
    EXPECT_EQ(driver->Encode(path.c_str(), source.get(), nullptr, nullptr, nullptr, settings.get()), S_OK);
    EXPECT_EQ(ProbeStream(folder.Native("film.wmv"), "v:0", "codec_name,display_aspect_ratio,nb_read_frames"),
              "wmv1|16:9|15");
}

TEST_F(Formats, WindowsMediaTemplatesAreEditedForWhoeverAsks) {
    constexpr int TemplateBox = 302, PageFrame = 305, FramesEdit = 1006;
    user::StartHeadless();
    const ComPtr<IQvEncodeDriver> driver = NewEncodeDriver();
    ASSERT_TRUE(driver);
    const auto settings = std::make_unique<QVWMF_DRIVER_SETTINGS>();
    lstrcpynW(settings->templateName, u"256 Kbps Video", 100);
    settings->hasVideo = settings->flags = 1;
    const auto type = [](int control, const char* text) {
        user::Then([=] {
            const HWND page = GetWindow(GetDlgItem(GetForegroundWindow(), PageFrame), GW_CHILD);
            SetFocus(GetDlgItem(control == TemplateBox ? GetForegroundWindow() : page, control));
        });
        user::Key('A', {VK_CONTROL});
        user::Type(text);
    };
    user::Then([] { SendMessage(GetForegroundWindow(), WM_COMMAND, MAKEWPARAM(304, 1), 0); });
    type(TemplateBox, "Slow");
    type(FramesEdit, "10");
    user::Then([] { user::SavePicture(GetForegroundWindow(), "wm-template-editor"); });
    user::Key(VK_RETURN);
    ASSERT_EQ(driver->EditSettings(nullptr, settings.get()), S_OK);
    EXPECT_EQ(FromWide(settings->templateName), "Slow");
    ASSERT_GT(settings->blockSize, 0u);

    // What came along makes the template anew where nobody has it.
    ComPtr<IQvRenderFileClass> renderer;
    ASSERT_EQ(manager->GetRendererClassByID(renderer.Out(), WindowsMediaVideo), S_OK);
    ASSERT_EQ(manager->DeleteTemplate(renderer.Get(), "Slow"), S_OK);
    const auto source = std::make_unique<GraySource>();
    const std::u16string path = ToWide(folder.Path("film.wmv"));
    EXPECT_EQ(driver->Encode(path.c_str(), source.get(), nullptr, nullptr, nullptr, settings.get()), S_OK);
    EXPECT_EQ(ProbeStream(folder.Native("film.wmv"), "v:0", "nb_read_frames"), "5");
    manager->DeleteTemplate(renderer.Get(), "Slow");
    CoTaskMemFree(settings->block);
}

}  // namespace
