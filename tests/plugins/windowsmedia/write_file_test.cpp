#include "plugins/windowsmedia/write_file.h"

#include <gmock/gmock.h>

#include <cmath>
#include <numbers>
#include <sstream>

#include "kernel/fileio/file_io_manager.h"
#include "kernel/fileio/render_settings.h"
#include "kernel/image/pixeltype.h"
#include "kernel/runtime/results.h"
#include "platform/base/text.h"
#include "platform/base/time_units.h"
#include "platform/media/windowsmedia/encoders.h"
#include "platform/media/windowsmedia/writer.h"
#include "plugins/windowsmedia/reader_class.h"
#include "plugins/windowsmedia/render_class.h"
#include "plugins/windowsmedia/summary.h"
#include "tests/app/conversion/fakes.h"
#include "tests/support/clips.h"
#include "tests/support/full_disk.h"
#include "tests/support/gray_film.h"
#include "tests/support/render_sink.h"

using ::testing::ElementsAre;

namespace {

struct Summary final : SummaryRows {};

/// In milliseconds: when a film's first packet is due.
DWORD FirstSendTime(const std::string& film) {
    constexpr std::size_t dataObjectBytes = 50, lengthFlags = 3, parsingInformation = 5;
    const std::size_t packet = film.find("\x36\x26\xB2\x75\x8E\x66\xCF\x11") + dataObjectBytes;
    const int paddingKind = film.at(packet + lengthFlags) >> 3 & 3;  // 1 and 2 are also the bytes of its size
    DWORD time = 0;
    film.copy(reinterpret_cast<char*>(&time), sizeof time, packet + parsingInformation + paddingKind);
    return time;
}

/// Films go through the plug-in into files of its own.
class WMWriting : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_EQ(QvFileIOManager_CreateDefault(nullptr, InterfaceId<IQvFileIOManager>, host.OutVoid(), 0, 0), S_OK);
    }
    void TearDown() override {
        for (const auto& each : renderers) each->SetSite(nullptr);
        renderers.clear();
        if (host) host->Uninitialize();
    }

    ComPtr<IQvRenderFile> NewFile(WMFormat format, LONG preset, const std::string& name) {
        auto renderer = ComPtr<CWMRenderClass>::Adopt(new CWMRenderClass(format));
        renderer->SetSite(host.Get());
        EXPECT_EQ(renderer->SelectTemplate(preset), S_OK);
        ComPtr<IQvRenderFile> file;
        EXPECT_EQ(renderer->CreateInstance(file.Out(), ToWide(folder.Path(name)).c_str(), 0, nullptr), S_OK);
        renderers.push_back(std::move(renderer));
        return file;
    }

    ComPtr<IQvReadFile> OpenFile(const std::string& name) {
        static const auto reader = ComPtr<CWMReadClass>::Adopt(new CWMReadClass(WMFormat::Video));
        ComPtr<IQvReadFile> file;
        EXPECT_EQ(reader->CreateInstance(file.Out(), INVALID_HANDLE_VALUE, ToWide(folder.Path(name)).c_str(), 1), S_OK);
        return file;
    }

    static void AddStreams(IQvRenderFile& to, IQvReadFile& from) {
        LONG count = 0;
        from.GetStreamCount(&count);
        for (LONG i = 0; i < count; ++i) {
            ComPtr<IQvFileStream> stream;
            ASSERT_EQ(from.GetStream(stream.Out(), -1, i, 0, 0, 0), S_OK);
            to.AddSource(stream.Get(), i);
        }
    }

    const TestFolder folder;
    const ComPtr<RenderSink> sink = ComPtr<RenderSink>::Adopt(new RenderSink);
    ComPtr<IQvFileIOManager> host;
    std::vector<ComPtr<CWMRenderClass>> renderers;
};

TEST_F(WMWriting, EveryFilmPresetComesOutAsItSays) {
    MakeGrayFilm(folder.Native("source.wmv"), "30", 8, "-b:v 4M -g 30 -c:v wmv2 -c:a wmav2 -b:a 128k");
    const struct {
        const char* picture;
        const char* sound;
        int count;
    } presets[] = {{"wmv1|176|144|15/1", "wmav2|8000|1", 120},  {"wmv1|176|144|15/1", "wmav2|16000|1", 120},
                   {"wmv1|320|240|15/1", "wmav2|16000|1", 120}, {"wmv1|320|240|30/1", "wmav2|22050|2", 240},
                   {"wmv1|320|240|30/1", "wmav2|44100|2", 240}, {"wmv1|320|240|30/1", "wmav2|44100|2", 240}};
    for (LONG i = 0; i < 6; ++i) {
        SCOPED_TRACE(i);
        const ComPtr<IQvReadFile> source = OpenFile("source.wmv");
        const ComPtr<IQvRenderFile> file = NewFile(WMFormat::Video, i, "film.wmv");
        AddStreams(*file.Get(), *source.Get());
        ASSERT_EQ(file->Render(sink.Get()), S_OK);
        const std::string film = folder.Native("film.wmv");
        EXPECT_EQ(ProbeStream(film, "v:0", "codec_name,width,height,r_frame_rate"), presets[i].picture);
        EXPECT_EQ(ProbeStream(film, "a:0", "codec_name,sample_rate,channels"), presets[i].sound);
        EXPECT_EQ(DecodingErrors(film), "");
        EXPECT_EQ(FirstSendTime(folder.Read("film.wmv")), 0u) << "players leave out what is due before that";
        const UniqueFile bytes(CreateFile(folder.Path("film.wmv").c_str(), GENERIC_READ, FILE_SHARE_READ, nullptr,
                                          OPEN_EXISTING, 0, nullptr));
        AsfHeader header;
        ASSERT_EQ(header.Read(bytes.get()), S_OK);
        EXPECT_LT(header.properties.bitrate, folder.Read("film.wmv").size())
            << "eight seconds have as many bytes as one has bits; players seek by them";
        const ComPtr<IQvReadFile> written = OpenFile("film.wmv");
        LONGLONG duration = 0;
        written->GetDuration(&duration);
        EXPECT_NEAR(static_cast<double>(duration) / 1e7, 8, 0.001);
        ComPtr<IQvFileStream> stream;
        ASSERT_EQ(written->GetStream(stream.Out(), QVSTREAM_VIDEO, 0, 0, 0, 0), S_OK);
        LONGLONG count = 0;
        stream.As<IQvVideoStream>()->GetFrameCount(&count);
        EXPECT_EQ(count, presets[i].count);
    }
}

TEST_F(WMWriting, FastFilmsLosePicturesEvenly) {
    MakeGrayFilm(folder.Native("source.wmv"), "50", 2, "-b:v 4M -c:v wmv2 -c:a wmav2");
    const ComPtr<IQvReadFile> source = OpenFile("source.wmv");
    const ComPtr<IQvRenderFile> file = NewFile(WMFormat::Video, 4, "film.wmv");
    AddStreams(*file.Get(), *source.Get());
    ASSERT_EQ(file->Render(sink.Get()), S_OK);
    EXPECT_EQ(ProbeStream(folder.Native("film.wmv"), "v:0", "r_frame_rate,nb_read_frames"), "25/1|50");
}

TEST_F(WMWriting, DetailedFilmsKeepTheirFirstPictures) {
    ASSERT_EQ(
        MakeFilm("-f lavfi -i color=gray:s=1280x960:r=30:d=2,noise=alls=100,scale=640:480,crop=320:240:80+20*t:80 "
                 "-b:v 20M -c:v wmv2 '" +
                 folder.Native("source.wmv") + "'"),
        "");
    const ComPtr<IQvReadFile> source = OpenFile("source.wmv");
    const ComPtr<IQvRenderFile> file = NewFile(WMFormat::Video, 3, "film.wmv");
    AddStreams(*file.Get(), *source.Get());
    ASSERT_EQ(file->Render(sink.Get()), S_OK);
    EXPECT_EQ(ProbeStream(folder.Native("film.wmv"), "v:0", "nb_read_frames"), "60");
}

TEST_F(WMWriting, SoundKeepsItsFirstAndLastSample) {
    constexpr LONGLONG Frames = 100'001;
    const auto tone = [](LONGLONG position, int) {
        return 16000 * std::sin(2 * std::numbers::pi * 440 * static_cast<double>(position) / 44100);
    };
    const auto source = ComPtr<FakeAudio>::Adopt(new FakeAudio(2, 44100, Frames, tone));
    const ComPtr<IQvRenderFile> file = NewFile(WMFormat::Audio, 5, "music.wma");
    file->AddSource(source.Get(), 0);
    ASSERT_EQ(file->Render(sink.Get()), S_OK);
    const ComPtr<IQvReadFile> written = OpenFile("music.wma");
    ComPtr<IQvFileStream> stream;
    ASSERT_EQ(written->GetStream(stream.Out(), QVSTREAM_AUDIO, 0, 0, 0, 0), S_OK);
    const auto sound = stream.As<IQvAudioStream>();
    LONGLONG count = 0;
    sound->GetSampleCount(&count);
    EXPECT_NEAR(static_cast<double>(count), Frames, 1);
    std::vector<SHORT> samples(static_cast<std::size_t>(Frames) * 2);
    DWORD read = 0;
    ASSERT_EQ(sound->ReadSamples(0, samples.data(), static_cast<DWORD>(Frames), &read), S_OK);
    EXPECT_GE(read, Frames - 1);
    double signal = 0, noise = 0;
    for (LONGLONG i = 0; i < read; ++i) {
        const double wanted = tone(i, 0), got = samples[static_cast<std::size_t>(i) * 2];
        signal += wanted * wanted;
        noise += (wanted - got) * (wanted - got);
    }
    EXPECT_GT(10 * std::log10(signal / noise), 25);
}

TEST_F(WMWriting, EveryMusicPresetComesOutAsItSays) {
    const char* const presets[] = {"8000|1", "22050|1", "22050|2", "44100|2", "44100|2", "44100|2", "44100|2"};
    // Louder than full scale once it has another rate.
    const auto noise = [](LONGLONG frame, int) { return frame / 60 % 2 ? 32767.0 : -32768.0; };
    for (LONG i = 0; i < 7; ++i) {
        SCOPED_TRACE(i);
        const ComPtr<IQvRenderFile> file = NewFile(WMFormat::Audio, i, "music.wma");
        file->AddSource(ComPtr<FakeAudio>::Adopt(new FakeAudio(2, 48000, 96000, noise)).Get(), 0);
        ASSERT_EQ(file->Render(sink.Get()), S_OK);
        EXPECT_EQ(ProbeStream(folder.Native("music.wma"), "a:0", "sample_rate,channels"), presets[i]);
        EXPECT_EQ(DecodingErrors(folder.Native("music.wma")), "");
        EXPECT_EQ(ProbeStream(folder.Native("music.wma"), "a:0", "start_time"), "0.000000") << "some players stumble";
    }
    EXPECT_LT(folder.Read("music.wma").size(), 52'000U) << "there is hardly any padding between 42,688 bytes of sound";

    const ComPtr<IQvRenderFile> file = NewFile(WMFormat::Video, 5, "music.wmv");
    file->AddSource(ComPtr<FakeAudio>::Adopt(new FakeAudio(2, 48000, 96000, noise)).Get(), 0);
    ASSERT_EQ(file->Render(sink.Get()), S_OK);
    EXPECT_EQ(ProbeStream(folder.Native("music.wmv"), "a:0", "start_time"), "0.000000") << "a song among films";
}

TEST_F(WMWriting, TextsMarkersCommandsAndLoopsComeBack) {
    const auto summary = ComPtr<Summary>::Adopt(new Summary);
    for (const WMTextField& field : WMTextFields)
        summary->texts.push_back(
            {field.id, field.id == FourCC("TRCK") ? u"12" : field.attribute + std::u16string(u" Ümläut 日本")});
    summary->markers = {{0, 0, false, u"Anfang"}, {5'000'000, 1, true, u"region"}, {12'340'000, 0, false, u"日本"}};
    summary->commands = {{10'000'000, u"URL", u"http://example.com/ü"}, {15'000'000, u"TEXT", u""}};
    summary->loops = LoopData{{{1, 2, 3}}, {{4, 5, 6}}, {{{7}}, {{8}}}};
    const ComPtr<IQvRenderFile> file = NewFile(WMFormat::Audio, 3, "music.wma");
    file->AddSource(ComPtr<FakeAudio>::Adopt(new FakeAudio(2, 44100, 88200, [](LONGLONG, int) { return 0; })).Get(), 0);
    file->SetSummary(summary.Get());
    ASSERT_EQ(file->Render(sink.Get()), S_OK);

    const auto compare = [&] {
        const ComPtr<IQvReadFile> written = OpenFile("music.wma");
        ComPtr<IQvSummaryInfo> read;
        ASSERT_EQ(written->GetSummary(read.Out()), S_OK);
        for (const TextRow& row : summary->texts) {
            WCHAR text[260];
            read->GetText(row.id, text, 260);
            EXPECT_EQ(FromWide(text), FromWide(row.text));
        }
        ComPtr<IStream> rows;
        read->GetMarkers(rows.Out());
        const std::vector<MarkerRow> markers = ReadMarkerRows(rows.Get());
        ASSERT_EQ(markers.size(), 2U);
        EXPECT_EQ(markers[1].start, 12'340'000);
        EXPECT_EQ(markers[1].name, u"日本");
        read->GetCommands(rows.Out());
        const std::vector<CommandRow> commands = ReadCommandRows(rows.Get());
        ASSERT_EQ(commands.size(), 2U);
        EXPECT_EQ(commands[0].time, 10'000'000);
        EXPECT_EQ(commands[0].parameter, u"http://example.com/ü");
        const std::optional<LoopData> loops = ReadLoopData(read.Get());
        ASSERT_TRUE(loops);
        EXPECT_EQ(loops->chunk, summary->loops->chunk);
        EXPECT_EQ(loops->stretches, summary->loops->stretches);
    };
    compare();
    // In the finished file, first where there is room and then where there is none.
    for (const std::size_t length : {100, 5000}) {
        summary->texts[0].text.assign(length, u'ä');
        ASSERT_EQ(file->WriteSummary(0), S_OK);
        if (length < 260) compare();
        EXPECT_EQ(DecodingErrors(folder.Native("music.wma")), "");
    }
    EXPECT_EQ(OpenFile("music.wma")->IsClosed(), S_OK);
}

TEST_F(WMWriting, EachBandIsFoundThroughItsOwnIndex) {
    // So restless that the lower bands leave pictures out.
    ASSERT_EQ(MakeFilm("-f lavfi -i testsrc2=s=320x240:r=25:d=20 -f lavfi -i sine=d=20 -b:v 4M -c:v wmv2 -c:a wmav2 '" +
                       folder.Native("source.wmv") + "'"),
              "");
    const ComPtr<IQvReadFile> source = OpenFile("source.wmv");
    const ComPtr<IQvRenderFile> file = NewFile(WMFormat::Video, 3, "film.wmv");
    QVRENDER_SETTINGS* settings = nullptr;
    ASSERT_EQ(file.As<IQvRenderFileOptions>()->GetSettingsRecord(&settings), S_OK);
    QVWMF_PARAMS& params = *WMParamsOf(settings);
    params.bandUsed[1] = params.bandUsed[2] = params.bandUsed[3] = 1;
    params.bandTotal[1] = 60000;
    AddStreams(*file.Get(), *source.Get());
    ASSERT_EQ(file->Render(sink.Get()), S_OK);
    const std::string film = folder.Native("film.wmv");
    EXPECT_EQ(ProbeStream(film, "v:2", "codec_name"), "wmv1");
    for (const char* const stream : {"v:0", "v:1", "v:2"})
        for (const int second : {3, 9, 15}) {
            const std::string first =
                OutputOf("ffprobe -v error -select_streams " + std::string(stream) + " -read_intervals " +
                         std::to_string(second) + "%+#1 -show_entries packet=pts_time -of csv=p=0 '" + film + "'");
            EXPECT_LE(std::stod(first), second + 0.001) << stream;
            EXPECT_GT(std::stod(first), second - 4.1) << stream;
        }
    // Some players know the first index alone, and others the last: each leads to the key frames of all.
    const std::string bytes = folder.Read("film.wmv"), id("\x90\x08\x00\x33\xB1\xE5\xCF\x11", 8);
    const std::size_t firstIndex = bytes.find(id), lastIndex = bytes.rfind(id);
    ASSERT_LT(firstIndex, lastIndex);
    EXPECT_TRUE(bytes.substr(lastIndex) == bytes.substr(firstIndex, bytes.size() - lastIndex));
    // Whoever reads it gets the richest one, which is also the first one, for players that know no bands.
    EXPECT_GT(std::stoi(ProbeStream(film, "v:0", "bit_rate")), std::stoi(ProbeStream(film, "v:1", "bit_rate")));
    EXPECT_GT(std::stoi(ProbeStream(film, "v:1", "bit_rate")), std::stoi(ProbeStream(film, "v:2", "bit_rate")));
    LONG count = 0;
    OpenFile("film.wmv")->GetStreamCount(&count);
    EXPECT_EQ(count, 2);
}

TEST_F(WMWriting, SaysWhyNothingCame) {
    MakeGrayFilm(folder.Native("source.wmv"), "25", 4, "-c:v wmv2 -c:a wmav2");
    const ComPtr<IQvReadFile> source = OpenFile("source.wmv");
    for (const LONGLONG stopAt : {100, 960}) {
        const ComPtr<IQvRenderFile> file = NewFile(WMFormat::Video, 3, "film.wmv");
        AddStreams(*file.Get(), *source.Get());
        sink->stopAt = stopAt;
        EXPECT_EQ(file->Render(sink.Get()), QV_E_CANCELLED);
    }
    sink->stopAt = INT64_MAX;
    {
        const ComPtr<IQvRenderFile> file = NewFile(WMFormat::Video, 4, "film.wmv");
        AddStreams(*file.Get(), *source.Get());
        const FullDisk disk(20000);
        EXPECT_EQ(file->Render(sink.Get()), QV_E_DISKFULL);
    }
    {
        const ComPtr<IQvRenderFile> file = NewFile(WMFormat::Video, 4, "film.wmv");
        QVRENDER_SETTINGS* settings = nullptr;
        ASSERT_EQ(renderers.back()->GetSettings(&settings), S_OK);
        WMParamsOf(settings)->video.height = 0;
        EXPECT_EQ(renderers.back()->SetSettings(settings), S_OK);
        renderers.back()->FreeSettings(settings);
        ComPtr<IQvRenderFile> flat;
        renderers.back()->CreateInstance(flat.Out(), ToWide(folder.Path("film.wmv")).c_str(), 0, nullptr);
        AddStreams(*flat.Get(), *source.Get());
        EXPECT_EQ(flat->Render(sink.Get()), NS_E_VIDEO_CODEC_NOT_INSTALLED);
    }
    const auto silence = [](LONGLONG, int) { return 0; };
    ComPtr<IQvRenderFile> file = NewFile(WMFormat::Audio, 3, "music.wma");
    file->AddSource(ComPtr<FakeAudio>::Adopt(new FakeAudio(2, 44100, 0, silence)).Get(), 0);
    EXPECT_EQ(file->Render(sink.Get()), QV_E_READ);
    file = NewFile(WMFormat::Audio, 3, "music.wma");
    AddStreams(*file.Get(), *source.Get());
    EXPECT_EQ(file->Render(sink.Get()), E_FAIL) << "there are no pictures in such files";
    EXPECT_EQ(file.As<IQvRenderFileAutoFormat>()->DeriveFormat(), E_NOTIMPL) << "which the user is to hear";
    MakeGrayFilm(folder.Native("plain.wma"), "25", 1, "-vn -c:a pcm_s16le -f asf");
    AddStreams(*(file = NewFile(WMFormat::Audio, 3, "music.wma")).Get(), *OpenFile("plain.wma").Get());
    EXPECT_EQ(file.As<IQvRenderFileAutoFormat>()->DeriveFormat(), E_NOTIMPL) << "such sound is only read";
    file = NewFile(WMFormat::Audio, 3, "music.wma");
    file->AddSource(ComPtr<FakeAudio>::Adopt(new FakeAudio(2, 44100, 1000, silence)).Get(), 0);
    file.As<IQvRenderFileOptions>()->SetUseDrm(TRUE);
    EXPECT_TRUE(FAILED(file->Render(sink.Get())));
}

TEST_F(WMWriting, ALargeFirstPictureLeavesNoHoleBehindIt) {
    MakeClip(folder.Native("source.wmv"),
             "-f lavfi -i mandelbrot=size=320x240:rate=25 -t 3 -c:v wmv2 -b:v 60k -maxrate 60k -bufsize 60k -g 100");
    const ComPtr<IQvReadFile> source = OpenFile("source.wmv");
    const ComPtr<IQvRenderFile> file = NewFile(WMFormat::Video, 0, "film.wmv");
    AddStreams(*file.Get(), *source.Get());
    ASSERT_EQ(file.As<IQvRenderFileAutoFormat>()->DeriveFormat(), S_OK);
    ASSERT_EQ(file->Render(sink.Get()), S_OK);
    std::istringstream times(OutputOf("ffprobe -v error -select_streams v -show_entries packet=pts_time -of csv=p=0 '" +
                                      folder.Native("film.wmv") + "'"));
    double last = 0, time = 0;
    for (; times >> time; last = time) EXPECT_LT(time - last, 0.25);
    EXPECT_GT(last, 2.5);
}

TEST_F(WMWriting, PicturesThatNeedMoreThanTheirRateAreAsBright) {
    MakeClip(folder.Native("source.wmv"),
             "-f lavfi -i color=silver:s=320x240:r=25,noise=alls=100 -t 1 -c:v msmpeg4 -b:v 60k -qmax 4 -g 5");
    const ComPtr<IQvReadFile> source = OpenFile("source.wmv");
    const ComPtr<IQvRenderFile> file = NewFile(WMFormat::Video, 0, "film.wmv");
    AddStreams(*file.Get(), *source.Get());
    ASSERT_EQ(file.As<IQvRenderFileAutoFormat>()->DeriveFormat(), S_OK);
    ASSERT_EQ(file->Render(sink.Get()), S_OK);
    const auto brightness = [&](const std::string& name) {
        const std::string mean = OutputOf("ffmpeg -v error -i '" + folder.Native(name) +
                                          "' -frames:v 1 -vf scale=1:1:flags=area -pix_fmt gray -f rawvideo -");
        return mean.empty() ? 0 : static_cast<BYTE>(mean[0]);
    };
    EXPECT_NEAR(brightness("film.wmv"), brightness("source.wmv"), 3);
}

TEST(WMPictures, MayStayForLongerThanPlayersHoldBack) {
    WM_STREAM_CONFIG slides;
    slides.compression = FourCC("WMV1");
    slides.bitrate = 1'000'000;
    slides.width = 320;
    slides.height = 240;
    for (const AVRational rate : {AVRational{1, 10}, {3, 11}}) EXPECT_NO_THROW(OpenPictureEncoder(slides, rate, 1));
}

TEST_F(WMWriting, TheLastOfTwoSlidesStaysUntilTheEnd) {
    constexpr LONG Width = 64, Height = 48;
    const QVWMF_VIDEO_PART band{
        .codec = FourCC("WMV1"), .bitrate = 1'000'000, .width = Width, .height = Height, .framesPerSecond = 30};
    ComPtr<IWMProfile> profile;
    ASSERT_EQ(WmProfile_FromParams(nullptr, {&band, 1}, WM_DEFAULT_BUFFER, profile.Out()), S_OK);
    ComPtr<IWMWriter> writer;
    ASSERT_EQ(WMCreateWriter(writer.Out()), S_OK);
    writer->SetProfile(profile.Get());
    writer->SetOutputFilename(ToWide(folder.Path("slides.wmv")).c_str());
    BITMAPINFOHEADER picture;
    QvVideo_InitBitmapInfo(&picture, QVPIXEL_RGB24, Width, Height, nullptr, 0, nullptr);
    const auto* const format = reinterpret_cast<const BYTE*>(&picture);
    ASSERT_EQ(writer->SetInputProps(0, {.format = {format, format + sizeof picture}, .frameRate = 0.2}), S_OK);
    ASSERT_EQ(writer->BeginWriting(), S_OK);
    for (const LONGLONG second : {0, 5}) {
        ComPtr<INSSBuffer> slide;
        ASSERT_EQ(writer->AllocateSample(Width * Height * 3, slide.Out()), S_OK);
        ASSERT_EQ(writer->WriteSample(0, second * UnitsPerSecond, slide.Get()), S_OK);
    }
    ASSERT_EQ(writer->EndWriting(), S_OK);
    EXPECT_EQ(OutputOf("ffprobe -v error -show_entries packet=pts_time:format=duration -of csv=p=0 '" +
                       folder.Native("slides.wmv") + "'"),
              "0.000000\n5.000000\n9.960000\n10.000000\n")
        << "players take a picture away at once when nothing comes behind it";
}

TEST_F(WMWriting, PicturesKeepTheShapeOfTheirSource) {
    const auto renderer = ComPtr<CWMRenderClass>::Adopt(new CWMRenderClass(WMFormat::Video));
    renderer->SetSite(host.Get());
    renderers.push_back(renderer);
    // A template without a size of its own, made when another film was at hand.
    renderer->SelectTemplate(4);
    QVRENDER_SETTINGS* settings = nullptr;
    ASSERT_EQ(renderer->GetSettings(&settings), S_OK);
    WMParamsOf(settings)->video.sizeChoice = WMSizeKept;
    renderer->SetSettings(settings);
    renderer->FreeSettings(settings);
    ComPtr<IStream> stored;
    CreateStreamOnHGlobal(nullptr, TRUE, stored.Out());
    ASSERT_EQ(renderer->SaveSettings(stored.Get(), TRUE), S_OK);
    stored->Seek(0, STREAM_SEEK_SET, nullptr);

    const UniqueRenderSettings source = NewRenderSettings();
    QVVIDEO_SETTINGS& video = *source->video;
    video.format = static_cast<BITMAPINFOHEADER*>(host.As<IQvRenderSettings>()->MemAlloc(0x42, 40));
    QvVideo_InitBitmapInfo(video.format, QVPIXEL_RGB24, 1440, 1080, nullptr, 0, nullptr);
    video.value = 1;
    video.extra.pixelAspect = 4.0 / 3;  // shown as 16:9
    ASSERT_EQ(renderer->SetDefaultSettings(source.get()), S_OK);
    const auto check = [&](DWORD width, DWORD height, double aspect) {
        QVRENDER_SETTINGS* current = nullptr;
        ASSERT_EQ(renderer->GetSettings(&current), S_OK);
        EXPECT_EQ(WMParamsOf(current)->video.width, width);
        EXPECT_EQ(WMParamsOf(current)->video.height, height);
        EXPECT_EQ(current->video->format->biWidth, static_cast<LONG>(width));
        EXPECT_NEAR(current->video->extra.pixelAspect, aspect, 0.001);
        EXPECT_EQ(current->audio->value, 0u) << "the source is silent";
        renderer->FreeSettings(current);
    };
    ASSERT_EQ(renderer->LoadSettings(stored.Get()), S_OK);
    check(1440, 1080, 4.0 / 3);
    ASSERT_EQ(renderer->SelectTemplate(4), S_OK);
    check(320, 240, 4.0 / 3);
    ASSERT_EQ(renderer->SelectTemplate(0), S_OK);
    check(176, 144, 16.0 / 9 * 144 / 176);

    const auto music = ComPtr<CWMRenderClass>::Adopt(new CWMRenderClass(WMFormat::Audio));
    music->SetSite(host.Get());
    renderers.push_back(music);
    ASSERT_EQ(music->SetDefaultSettings(source.get()), S_OK);
    ASSERT_EQ(music->SelectTemplate(0), S_OK);
    ComPtr<IQvRenderFile> writer;
    ASSERT_EQ(music->CreateInstance(writer.Out(), u"C:\\music.wma", 0, nullptr), S_OK);
    QVRENDER_SETTINGS* wanted = nullptr;
    ASSERT_EQ(writer->GetSettings(&wanted), S_OK);
    EXPECT_EQ(wanted->audio->value, 1u) << "or nobody would hear what is missing";
    writer->FreeSettings(wanted);
}

}  // namespace
