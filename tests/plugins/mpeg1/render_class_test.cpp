#include "plugins/mpeg1/render_class.h"

#include <gmock/gmock.h>
#include <sys/resource.h>

#include <cmath>
#include <csignal>

#include "kernel/fileio/file_io_manager.h"
#include "kernel/fileio/render_settings.h"
#include "kernel/fileio/template_store.h"
#include "kernel/image/pixeltype.h"
#include "platform/base/text.h"
#include "plugins/mpeg1/params.h"
#include "plugins/mpeg1/reader.h"
#include "tests/app/conversion/fakes.h"
#include "tests/support/clips.h"
#include "tests/support/render_sink.h"
#include "tests/support/test_folder.h"

using ::testing::ElementsAre;

namespace {

/// The class in a host without other plug-ins.
class MpegRenderer : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_EQ(QvFileIOManager_CreateDefault(nullptr, InterfaceId<IQvFileIOManager>, host.OutVoid(), 0, 0), S_OK);
        renderer = ComPtr<CMpegRenderClass>::Adopt(new CMpegRenderClass);
        renderer->SetSite(host.Get());
    }
    void TearDown() override {
        renderer.Reset();
        if (host) host->Uninitialize();
    }

    /// The settings that the class proposes for a film.
    const QVVIDEO_SETTINGS* Propose(LONG width, LONG height, double rate, double pixelAspect) {
        source = NewRenderSettings();
        QVVIDEO_SETTINGS& video = *source->video;
        for (BITMAPINFOHEADER** format : {&video.format, &video.secondFormat}) {
            *format = static_cast<BITMAPINFOHEADER*>(host.As<IQvRenderSettings>()->MemAlloc(0x42, 40));
            QvVideo_InitBitmapInfo(*format, QVPIXEL_RGB24, width, height, nullptr, 0, nullptr);
        }
        video.extra.frameRate = video.secondExtra.frameRate = rate;
        video.extra.pixelAspect = video.secondExtra.pixelAspect = pixelAspect;
        video.extra.pictureProperty = fieldOrder;
        source->audio->format = sound;
        EXPECT_TRUE(SUCCEEDED(renderer->SetDefaultSettings(source.get())));
        EXPECT_TRUE(SUCCEEDED(renderer->SelectTemplate(0)));
        proposed = NewRenderSettings();
        EXPECT_TRUE(SUCCEEDED(renderer->FillFromTemplate(proposed.get(), 0)));
        return proposed->video;
    }

    HRESULT RenderSound(const std::string& path, LONGLONG frames) {
        struct Sink final : ComObject<IQvRenderSink> {
            HRESULT BeginPass(LPCWSTR, LONGLONG) override { return S_OK; }
            HRESULT SetStatusText(LPCWSTR) override { return S_OK; }
            HRESULT Begin(LONGLONG) override { return S_OK; }
            HRESULT Progress(LONGLONG) override { return S_OK; }
            HRESULT IsCancelled() override { return S_OK; }
            HRESULT ReservedSink(DWORD_PTR) override { return S_OK; }
        };
        const auto sound = ComPtr<FakeAudio>::Adopt(new FakeAudio(2, 44100, frames, [](LONGLONG, int) { return 0.0; }));
        ComPtr<IQvRenderFile> film;
        EXPECT_EQ(renderer->CreateInstance(film.Out(), ToWide(path).c_str(), 0, nullptr), S_OK);
        film->AddSource(sound.Get(), 0);
        return film->Render(ComPtr<Sink>::Adopt(new Sink).Get());
    }

    ComPtr<IQvFileIOManager> host;
    ComPtr<CMpegRenderClass> renderer;
    UniqueRenderSettings source, proposed;
    // Of the next film.
    LONG fieldOrder = 0;
    WAVEFORMATEX sound{WAVE_FORMAT_PCM, 2, 48000, 192000, 4, 16, 0};
};

}  // namespace

TEST_F(MpegRenderer, FollowsTheSourceAsFarAsTheFormatGoes) {
    const struct {
        LONG width, height;
        double rate, pixelAspect;
        LONG wantedWidth, wantedHeight;
        double wantedRate;
        LONG wantedAspect;  ///< 1 is square pixels, 2 is 4:3, 3 is 16:9
    } cases[] = {
        {320, 240, 25, 1, 320, 240, 25, 2},
        {720, 576, 25, 64.0 / 45, 720, 576, 25, 3},
        {1920, 1080, 25, 1, 720, 576, 25, 3},
        // No level for all lines at this rate: the rate stays.
        {1920, 1080, 29.97, 1, 720, 480, 30000.0 / 1001, 3},
        {100, 75, 24, 1, 112, 80, 24, 2},
        {720, 480, 30000.0 / 1001, 8.0 / 9, 720, 480, 30000.0 / 1001, 2},
        // Neither 4:3 nor 16:9: upright, very wide with wide pixels, and smaller than the largest picture.
        {1080, 1920, 30, 1, 324, 576, 30, 1},
        {720, 576, 25, 2.35 * 576 / 720, 720, 306, 25, 1},
        {400, 400, 25, 1, 400, 400, 25, 1},
        // More than 30 pictures a second.
        {640, 480, 50, 1, 640, 480, 25, 2},
        {640, 480, 60000.0 / 1001, 1, 640, 480, 30000.0 / 1001, 2},
        {640, 480, 40, 1, 640, 480, 30, 2},
        // Old cameras and CD-ROMs: each picture comes equally often.
        {320, 240, 15, 1, 320, 240, 30, 2},
        {320, 240, 12.5, 1, 320, 240, 25, 2},
        {320, 240, 10, 1, 320, 240, 30, 2},
        {320, 240, 20, 1, 320, 240, 24000.0 / 1001, 2},
        // As clocks of phones and screen recorders have it.
        {640, 480, 25.01, 1, 640, 480, 25, 2},
        {640, 480, 1000 / 33.0, 1, 640, 480, 30, 2},
        {640, 480, 60.04, 1, 640, 480, 30, 2},
    };
    for (const auto& row : cases) {
        SCOPED_TRACE(std::to_string(row.width) + "x" + std::to_string(row.height));
        const QVVIDEO_SETTINGS* const video = Propose(row.width, row.height, row.rate, row.pixelAspect);
        EXPECT_EQ(video->format->biWidth, row.wantedWidth);
        EXPECT_EQ(video->format->biHeight, row.wantedHeight);
        EXPECT_NEAR(video->extra.frameRate, row.wantedRate, 0.01);
        ASSERT_NE(MpegParamsOf(proposed.get()), nullptr);
        EXPECT_EQ(MpegParamsOf(proposed.get())->video.nAspectCode, row.wantedAspect);
    }
}

TEST_F(MpegRenderer, InterlacedFilmsStayInterlacedInEverySize) {
    for (const LONG height : {576, 1080}) {
        fieldOrder = 2;
        Propose(height * 16 / 9, height, 25, 1);
        EXPECT_EQ(MpegParamsOf(proposed.get())->stream.nFieldOrder, 2u);
    }
}

TEST_F(MpegRenderer, SoundOf8BitsGetsRoomForItsNewRate) {
    sound = {WAVE_FORMAT_PCM, 1, 8000, 8000, 1, 8, 0};
    Propose(320, 240, 10, 1);
    EXPECT_EQ(proposed->audio->format.wBitsPerSample, 16);
    EXPECT_EQ(proposed->audio->format.nAvgBytesPerSec, 88200u);
}

TEST_F(MpegRenderer, DiscsHaveTheFieldsInTheOrderOfTheFilm) {
    constexpr LONG svcd = 4;
    for (const auto& [order, wanted] : {std::pair{0, 2u}, {1, 1u}, {2, 2u}}) {
        fieldOrder = order;
        Propose(720, 576, 25, 16.0 / 15);
        renderer->SelectTemplate(svcd);
        ComPtr<IQvRenderFile> film;
        ASSERT_EQ(renderer->CreateInstance(film.Out(), nullptr, 0, nullptr), S_OK);
        QVRENDER_SETTINGS* settings = nullptr;
        ASSERT_EQ(film->GetSettings(&settings), S_OK);
        EXPECT_EQ(MpegParamsOf(settings)->stream.nFieldOrder, wanted) << order;
        film->FreeSettings(settings);
    }
}

TEST_F(MpegRenderer, TapesThatBecomeAsSmallAsAFieldLoseTheirFields) {
    for (const auto& [lines, wanted] : {std::pair{576, 0u}, {288, 2u}}) {
        fieldOrder = 2;
        Propose(352, lines, 25, 1);
        QVRENDER_SETTINGS* settings = nullptr;
        ASSERT_EQ(renderer->GetSettings(&settings), S_OK);
        settings->video->format->biHeight = 288;
        EXPECT_EQ(renderer->SetSettings(settings), S_OK);
        renderer->FreeSettings(settings);
        ComPtr<IQvRenderFile> film;
        ASSERT_EQ(renderer->CreateInstance(film.Out(), nullptr, 0, nullptr), S_OK);
        ASSERT_EQ(film->GetSettings(&settings), S_OK);
        EXPECT_EQ(MpegParamsOf(settings)->stream.nFieldOrder, wanted) << lines;
        film->FreeSettings(settings);
    }
}

TEST_F(MpegRenderer, SaysThatTheDiskIsFull) {
    const TestFolder folder;
    Propose(320, 240, 25, 1);
    std::signal(SIGXFSZ, SIG_IGN);
    rlimit before{};
    getrlimit(RLIMIT_FSIZE, &before);
    const rlimit small{20000, before.rlim_max};
    setrlimit(RLIMIT_FSIZE, &small);  // the same to a program as a full disk
    const HRESULT hr = RenderSound(folder.Path("a.mpg"), 441000);
    setrlimit(RLIMIT_FSIZE, &before);
    EXPECT_EQ(hr, QV_E_DISKFULL);
}

TEST_F(MpegRenderer, WritesSoundAloneButNoFilmOfNothing) {
    const TestFolder folder;
    Propose(320, 240, 25, 1);
    EXPECT_EQ(RenderSound(folder.Path("a.mpg"), 44100), S_OK);
    EXPECT_EQ(RenderSound(folder.Path("b.mpg"), 0), QV_E_READ);
}

TEST_F(MpegRenderer, VideoCdSizesAreVideoCdsWhereTheyFit) {
    const TestFolder folder;
    MakeClip(folder.Native("film.mpg"), "-f lavfi -i testsrc=s=352x288:r=25:d=1 -f mpeg");
    ComPtr<IQvReadFile> source;
    const auto reader = ComPtr<CMpegReadClass>::Adopt(new CMpegReadClass);
    const std::u16string path = ToWide(folder.Path("film.mpg"));
    ASSERT_EQ(reader->CreateInstance(source.Out(), INVALID_HANDLE_VALUE, path.c_str(), 1), S_OK);
    ComPtr<IQvFileStream> pictures;
    ASSERT_EQ(source->GetStream(pictures.Out(), QVSTREAM_VIDEO, 0, 0, 0, 0), S_OK);

    Propose(352, 288, 25, 1);
    GOMOTION_VIDEO_BLOCK& video = MpegParamsOf(proposed.get())->video;
    video.nStreamType = 1;
    for (const LONG rate : {1123000, 1856000}) {
        video.nVideoBitrate = rate;
        renderer->SetSettings(proposed.get());
        ComPtr<IQvRenderFile> film;
        ASSERT_EQ(renderer->CreateInstance(film.Out(), ToWide(folder.Path("cd.mpg")).c_str(), 0, nullptr), S_OK);
        film->AddSource(pictures.Get(), 0);
        ASSERT_EQ(film->Render(ComPtr<RenderSink>::Adopt(new RenderSink).Get()), S_OK);
        // The first pack says how fast the film arrives: 22 bits, in units of 400 bits a second.
        const std::string bytes = folder.Read("cd.mpg");
        const auto byte = [&](std::size_t offset) { return static_cast<BYTE>(bytes.at(offset)); };
        const LONG arrival = 400 * ((byte(9) & 0x7F) << 15 | byte(10) << 7 | byte(11) >> 1);
        EXPECT_GT(arrival, rate);
        EXPECT_EQ(arrival == 75 * 2352 * 8, rate == 1123000);
        // None of the disc's sectors is empty.
        for (std::size_t at = 0; rate == 1123000 && at < bytes.size(); at += 2324)
            EXPECT_EQ(bytes.compare(at, 4, "\0\0\1\xBA", 4), 0) << at;
    }
}

TEST_F(MpegRenderer, UsersTemplatesAreStoredUnderTheirOwnNames) {
    Propose(320, 240, 25, 1);
    for (const char16_t* name : {u"a/b", u"a:b"}) {
        lstrcpynW(proposed->name, name, MAX_PATH);
        ASSERT_TRUE(SUCCEEDED(renderer->SetSettings(proposed.get())));
        ASSERT_EQ(host->SaveTemplate(renderer.Get(), nullptr, 0), S_OK);
    }
    std::vector<std::string> names;
    ListStoredTemplates(renderer.Get(), &names);
    EXPECT_THAT(names, ElementsAre("a/b", "a:b"));

    // They are two templates: one goes, the other stays.
    EXPECT_TRUE(SUCCEEDED(host->DeleteTemplate(renderer.Get(), "a/b")));
    EXPECT_TRUE(SUCCEEDED(host->ApplyTemplate(renderer.Get(), "a:b", nullptr)));
    EXPECT_TRUE(FAILED(host->ApplyTemplate(renderer.Get(), "a/b", nullptr)));
}
