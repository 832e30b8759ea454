#include "plugins/quicktime/write_file.h"

#include <gtest/gtest.h>

#include <filesystem>

#include "kernel/fileio/file_io_manager.h"
#include "kernel/runtime/results.h"
#include "platform/base/text.h"
#include "platform/window/headless.h"
#include "plugins/framework/summary_rows.h"
#include "plugins/quicktime/params.h"
#include "plugins/quicktime/read_class.h"
#include "plugins/quicktime/render_class.h"
#include "plugins/quicktime/templates.h"
#include "tests/app/conversion/fakes.h"
#include "tests/support/full_disk.h"
#include "tests/support/gray_film.h"
#include "tests/support/render_sink.h"

namespace {

class QTWriting : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_EQ(QvFileIOManager_CreateDefault(nullptr, InterfaceId<IQvFileIOManager>, host.OutVoid(), 0, 0), S_OK);
        renderer->SetSite(host.Get());
    }
    void TearDown() override {
        renderer->SetSite(nullptr);
        renderer.Reset();
        host->Uninitialize();
    }

    /// The template, changed by a test.
    ComPtr<IQvRenderFile> NewFile(LONG index, const std::function<void(SettingsAtoms&)>& change = {}) {
        EXPECT_EQ(renderer->SelectTemplate(index), S_OK);
        if (change) {
            QVRENDER_SETTINGS* record = nullptr;
            renderer->GetSettings(&record);
            HostSettings settings(host.As<IQvRenderSettings>(), record);
            SettingsAtoms atoms = *AtomsOf(record);
            change(atoms);
            EXPECT_EQ(ApplyAtoms(settings, atoms), S_OK);
            renderer->SetSettings(record);
        }
        ComPtr<IQvRenderFile> file;
        EXPECT_EQ(renderer->CreateInstance(file.Out(), ToWide(folder.Path("film.mov")).c_str(), 0, nullptr), S_OK);
        return file;
    }
    ComPtr<IQvReadFile> Open(const std::string& name) const {
        static const auto reader = ComPtr<CQTReadClass>::Adopt(new CQTReadClass);
        ComPtr<IQvReadFile> film;
        EXPECT_EQ(reader->CreateInstance(film.Out(), INVALID_HANDLE_VALUE, ToWide(folder.Path(name)).c_str(), 1), S_OK);
        return film;
    }
    void AddFilm(IQvRenderFile& to, const std::string& name) {
        const ComPtr<IQvReadFile> from = Open(name);
        LONG count = 0;
        from->GetStreamCount(&count);
        for (LONG i = 0; i < count; ++i) {
            ComPtr<IQvFileStream> stream;
            ASSERT_EQ(from->GetStream(stream.Out(), -1, i, 0, 0, 0), S_OK);
            to.AddSource(stream.Get(), i);
        }
    }
    std::vector<std::string> Names() const {
        std::vector<std::string> names;
        for (const auto& entry : std::filesystem::directory_iterator(folder.Native()))
            names.push_back(entry.path().filename());
        std::ranges::sort(names);
        return names;
    }
    std::string Film() const { return folder.Native("film.mov"); }

    const TestFolder folder;
    const ComPtr<RenderSink> sink = ComPtr<RenderSink>::Adopt(new RenderSink);
    ComPtr<IQvFileIOManager> host;
    ComPtr<CQTRenderClass> renderer = ComPtr<CQTRenderClass>::Adopt(new CQTRenderClass);
};

TEST_F(QTWriting, EveryTemplateComesOutAsItSays) {
    MakeGrayFilm(folder.Native("source.mov"), "30000/1001", 3, "-c:v libx264 -c:a pcm_s16le");
    const struct {
        std::size_t bytes;
        const char* picture;
        const char* sound;
    } templates[] = {
        {622, "rawvideo|30000/1001|90", "pcm_s16le|44100|2"}, {1266, "", "adpcm_ima_qt|11025|1"},
        {1286, "svq1|15/1|46", "adpcm_ima_qt|11025|1"},       {1310, "svq1|15/1|46", "adpcm_ima_qt|16000|1"},
        {1422, "svq1|30000/1001|90", "mp3|32000|2"},          {1358, "svq1|30000/1001|90", "mp3|44100|2"},
        {1402, "svq1|30000/1001|90", "mp3|48000|2"},          {1458, "svq1|30000/1001|90", "mp3|48000|2"}};
    for (LONG i = 0; i < QTTemplates; ++i) {
        SCOPED_TRACE(i);
        EXPECT_EQ(TemplateAtoms(i).Bytes().size(), templates[i].bytes);
        // The first one has the rate of its defaults, which know no source here.
        const ComPtr<IQvRenderFile> file = NewFile(i);
        if (i == 0) continue;
        AddFilm(*file.Get(), "source.mov");
        ASSERT_EQ(file->Render(sink.Get()), S_OK);
        EXPECT_EQ(sink->last, 10000);
        EXPECT_EQ(ProbeStream(Film(), "v:0", "codec_name,r_frame_rate,nb_read_frames"), templates[i].picture);
        EXPECT_EQ(ProbeStream(Film(), "a:0", "codec_name,sample_rate,channels"), templates[i].sound);
        EXPECT_EQ(DecodingErrors(Film()), "");
    }
}

TEST(QTSettings, OfEarlierVersionsGiveStereoTheBitsOfToday) {
    constexpr std::size_t bitRateAt = 32;
    SettingsAtoms atoms = TemplateAtoms(5);
    const auto told = atoms.Data({QTAtom::Sound, QTAtom::Private});
    std::vector<BYTE> old(told.begin(), told.end());
    ASSERT_EQ(SoundParamsOf(atoms).bitRate, 96000U);
    std::ranges::copy(NumberBytes().Add(4, 48000).Take(), old.begin() + bitRateAt);
    atoms.SetData({QTAtom::Sound, QTAtom::Private}, old);
    EXPECT_EQ(SoundParamsOf(atoms).bitRate, 96000U);
}

TEST_F(QTWriting, SaysWhatItWillTake) {
    const auto sound = ComPtr<FakeAudio>::Adopt(new FakeAudio(2, 44100, 3 * 44100, [](LONGLONG, int) { return 0; }));
    LONGLONG bytes = 0;
    ComPtr<IQvRenderFile> file = NewFile(0);
    file->AddSource(sound.Get(), 0);
    EXPECT_EQ(file->EstimateSize(&bytes), S_OK);
    EXPECT_EQ(bytes, 3 * 176400 + 10000);
    QVRENDER_SETTINGS* settings = nullptr;
    file = NewFile(1);
    ASSERT_EQ(file->GetSettings(&settings), S_OK);
    WCHAR text[64];
    LONGLONG rate = 0;
    const auto texts = ComPtr<IQvRenderFileClass>(renderer.Get()).As<IQvRenderFormatText>();
    EXPECT_EQ(texts->GetFormatText(settings, text, 64, QVFORMATTEXT_AUDIOCODEC), S_OK);
    EXPECT_EQ(std::u16string(text), u"IMA 4:1");
    EXPECT_EQ(texts->GetFormatText(settings, text, 64, QVFORMATTEXT_AUDIORATE), S_OK);
    EXPECT_EQ(std::u16string(text), u"43 KBits/Sec");
    EXPECT_EQ(texts->GetFormatValue(settings, &rate, sizeof rate, 3), S_OK);
    EXPECT_EQ(rate, 44100);
    EXPECT_EQ(texts->GetFormatValue(settings, &rate, 4, 3), QV_E_BUFFERSIZE);
    EXPECT_EQ(texts->GetFormatText(settings, text, 64, QVFORMATTEXT_VIDEOCODEC), S_FALSE);
    file->FreeSettings(settings);
}

TEST_F(QTWriting, ChangedDefaultsKeepTheRateOfFineSound) {
    QVRENDER_SETTINGS* record = nullptr;
    ASSERT_EQ(renderer->GetSettings(&record), S_OK);
    record->audio->format.nSamplesPerSec = 96000;
    ASSERT_EQ(renderer->SetDefaultSettings(record), S_OK);
    renderer->FreeSettings(record);
    const ComPtr<IQvRenderFile> file = NewFile(0, [](SettingsAtoms& atoms) {
        atoms.SetNumber({QTAtom::Save, QTAtom::IsStreamed}, 1, 1);
    });
    ASSERT_EQ(file->GetSettings(&record), S_OK);
    EXPECT_EQ(record->audio->format.nSamplesPerSec, 96000U);
    file->FreeSettings(record);
}

TEST_F(QTWriting, FilmsRunAsEvenlyAsTheirRateAllows) {
    for (const auto& [rate, setting, seconds, written] : {std::tuple{"1/5", 0.2, 60, "1/5|12"},
                                                          {"30000/1001", 29.97, 1, "30000/1001|30"},
                                                          {"25", 29.97, 1, "25/1|25"},
                                                          {"50", 29.97, 1, "25/1|25"}}) {
        MakeGrayFilm(folder.Native("source.mov"), rate, seconds, "-c:v libx264 -an");
        QVRENDER_SETTINGS* record = nullptr;
        ASSERT_EQ(renderer->GetSettings(&record), S_OK);
        record->video->extra.frameRate = setting;
        renderer->SetSettings(record);
        renderer->FreeSettings(record);
        ComPtr<IQvRenderFile> file;
        renderer->CreateInstance(file.Out(), ToWide(folder.Path("film.mov")).c_str(), 0, nullptr);
        AddFilm(*file.Get(), "source.mov");
        ASSERT_EQ(file->Render(sink.Get()), S_OK);
        EXPECT_EQ(ProbeStream(Film(), "v:0", "r_frame_rate,nb_read_frames"), written);
    }
}

TEST_F(QTWriting, PicturesKeepTheirDataRate) {
    ASSERT_EQ(MakeFilm("-f lavfi -i \"testsrc2=s=160x120:r=15:d=20,noise=alls=20:allf=t\" -c:v libx264 -preset "
                       "ultrafast " +
                       folder.Native("source.mov")),
              "");
    for (const DWORD code : {MovieCode("SVQ1"), MovieCode("mp4v"), MovieCode("avc1")}) {
        const ComPtr<IQvRenderFile> file = NewFile(2, [&](SettingsAtoms& atoms) {
            atoms.SetData({QTAtom::Video, QTAtom::Pictures},
                          NumberBytes().Add(4, code).Add(4, 0).Add(2, 24).Add(4, 512).Take());
            atoms.SetNumber({QTAtom::Video, QTAtom::RateControl}, 4, 0);
            atoms.SetData({QTAtom::Video, QTAtom::DataRate}, NumberBytes().Add(4, 20480).Add(12, 0).Take());
        });
        AddFilm(*file.Get(), "source.mov");
        ASSERT_EQ(file->Render(sink.Get()), S_OK) << code;
        const double bytes = std::stod(ProbeStream(Film(), "v:0", "bit_rate")) / 8;
        EXPECT_LT(bytes, 20480 * 1.02) << code;
        EXPECT_GT(bytes, 20480 * 0.95) << code;
    }
}

TEST_F(QTWriting, FieldsComeInTheOrderThatWasChosen) {
    ASSERT_EQ(MakeFilm("-f lavfi -i \"color=black:s=160x128:r=50:d=1,geq=lum='20+mod(N*70,200)':cb=128:cr=128,"
                       "interlace=scan=bff:lowpass=0\" -c:v libx264 -flags +ilme+ildct '" +
                       folder.Native("source.mov") + "'"),
              "");
    for (const DWORD code : {MovieCode("raw "), MovieCode("jpeg"), MovieCode("rpza"), MovieCode("avc1")}) {
        NewFile(3, [&](SettingsAtoms& atoms) {
            atoms.SetData({QTAtom::Video, QTAtom::Pictures},
                          NumberBytes().Add(4, code).Add(4, 0).Add(2, 24).Add(4, 512).Take());
        });
        QVRENDER_SETTINGS* record = nullptr;
        ASSERT_EQ(renderer->GetSettings(&record), S_OK);
        record->video->extra.pictureProperty = 2;
        renderer->SetSettings(record);
        renderer->FreeSettings(record);
        ComPtr<IQvRenderFile> file;
        renderer->CreateInstance(file.Out(), ToWide(folder.Path("film.mov")).c_str(), 0, nullptr);
        AddFilm(*file.Get(), "source.mov");
        ASSERT_EQ(file->Render(sink.Get()), S_OK);
        EXPECT_EQ(ProbeStream(Film(), "v:0", "field_order"), "bb") << code;
        const std::string lines = DecodedBytes(Film(), "-vf format=gray,crop=1:2:80:64 -f rawvideo");
        ASSERT_EQ(lines.size(), 2 * 15) << code;
        for (int i = 0; i < 2 * 15; i += 2)
            EXPECT_GT(std::abs(static_cast<BYTE>(lines[i]) - static_cast<BYTE>(lines[i + 1])), 50) << code << ", " << i;
    }
}

TEST_F(QTWriting, SorensonVideoCanHoldSizes) {
    MakeGrayFilm(folder.Native("source.mov"), "15", 6, "-vf noise=alls=20:allf=t -c:v libx264 -an");
    user::StartHeadless(false);
    for (const QTRateMode mode : {QTRateMode::PeakSuppression, QTRateMode::TwoPass}) {
        const ComPtr<IQvRenderFile> file = NewFile(2, [&](SettingsAtoms& atoms) {
            atoms.SetData({QTAtom::Video, QTAtom::RateControl},
                          NumberBytes().Add(4, 0).Add(4, static_cast<DWORD>(mode)).Add(4, 20).Add(8, 0).Take());
        });
        AddFilm(*file.Get(), "source.mov");
        ASSERT_EQ(file->Render(sink.Get()), S_OK);
        EXPECT_EQ(ProbeStream(Film(), "v:0", "nb_read_frames"), "90");
        EXPECT_NEAR(std::stod(ProbeStream(Film(), "v:0", "bit_rate")) / 8, 20480, 20480 * 0.15);
    }
}

TEST_F(QTWriting, TextsComeWithTheFilm) {
    const auto summary = ComPtr<SummaryRows>::Adopt(new SummaryRows);
    summary->texts = {{FourCC("INAM"), u"Größe 日本"}, {FourCC("ICOP"), u"© Müller"}, {FourCC("IART"), u"Artist"},
                      {FourCC("ICMT"), u"Comment"},    {FourCC("ISRC"), u"Album"},    {FourCC("TRCK"), u"7"},
                      {FourCC("ICRD"), u"1984"},       {FourCC("IGNR"), u"Jazz"},     {FourCC("IMUS"), u"Composer"}};
    const ComPtr<IQvRenderFile> file = NewFile(1);
    file->AddSource(ComPtr<FakeAudio>::Adopt(new FakeAudio(2, 44100, 44100, [](LONGLONG, int) { return 0; })).Get(), 0);
    file->SetSummary(summary.Get());
    std::string name = "xx.mov";
    while (name.size() < NAME_MAX) name.insert(0, "\u3042");  // which leaves no room for that of a side file
    file->SetPath(ToWide(folder.Path(name)).c_str());
    ASSERT_EQ(file->Render(sink.Get()), S_OK);
    const std::string tags =
        OutputOf("ffprobe -v error -show_entries format_tags -of default=nw=1 " + folder.Native(name));
    for (const std::string text : {"title=Größe 日本", "copyright=© Müller", "artist=Artist", "comment=Comment",
                                   "album=Album", "track=7", "date=1984", "genre=Jazz", "composer=Composer"})
        EXPECT_NE(tags.find(text), std::string::npos) << tags;
}

TEST_F(QTWriting, MarkersComeBackAtTheirTime) {
    for (const char* const sound : {"-c:a pcm_s16le", "-an"}) {
        MakeGrayFilm(folder.Native("source.mov"), "15", 1, std::string("-c:v libx264 ") + sound);
        const auto summary = ComPtr<SummaryRows>::Adopt(new SummaryRows);
        summary->markers = {{5'000'000, 0, false, u"here"}};
        const ComPtr<IQvRenderFile> file = NewFile(5, [](SettingsAtoms& atoms) {
            // MP3 takes the nearest one that it knows.
            atoms.SetNumber({QTAtom::Sound, QTAtom::SoundRate}, 4, Fixed16(11127));
        });
        AddFilm(*file.Get(), "source.mov");
        // Of a microphone that was off: the movie gets no track for it.
        file->AddSource(ComPtr<FakeAudio>::Adopt(new FakeAudio(2, 48000, 0, [](LONGLONG, int) { return 0; })).Get(), 0);
        file->SetSummary(summary.Get());
        ASSERT_EQ(file->Render(sink.Get()), S_OK);

        const ComPtr<IQvReadFile> film = Open("film.mov");
        ComPtr<IQvSummaryInfo> read;
        ComPtr<IStream> markers;
        film->GetSummary(read.Out());
        read->GetMarkers(markers.Out());
        EXPECT_NEAR(ReadMarkerRows(markers.Get()).at(0).start, 5'000'000, 1000) << sound;
    }
}

TEST_F(QTWriting, LeavesNothingThatIsntWhole) {
    MakeGrayFilm(folder.Native("source.mov"), "25", 4, "-c:v libx264 -c:a pcm_s16le");
    const std::vector<std::string> before = Names();
    for (const LONGLONG stopAt : {1, 3000, 9000}) {
        const ComPtr<IQvRenderFile> file = NewFile(3);
        AddFilm(*file.Get(), "source.mov");
        sink->stopAt = stopAt;
        EXPECT_EQ(file->Render(sink.Get()), QV_E_CANCELLED);
        EXPECT_EQ(Names(), before);
    }
    sink->stopAt = INT64_MAX;
    for (const rlim_t room : {1000, 30000}) {
        const ComPtr<IQvRenderFile> file = NewFile(3);
        AddFilm(*file.Get(), "source.mov");
        const FullDisk disk(room);
        EXPECT_EQ(file->Render(sink.Get()), QV_E_DISKFULL);
    }
    ComPtr<IQvRenderFile> file = NewFile(1);
    const auto broken = ComPtr<FakeAudio>::Adopt(new FakeAudio(2, 44100, 441000, [](LONGLONG, int) { return 0; }));
    broken->brokenAt = 100'000;
    file->AddSource(broken.Get(), 0);
    EXPECT_EQ(file->Render(sink.Get()), QV_E_READ);
    file = NewFile(3, [](SettingsAtoms& atoms) {
        atoms.SetData({QTAtom::Video, QTAtom::Pictures},
                      NumberBytes().Add(4, MovieCode("cvid")).Add(4, 0).Add(2, 24).Add(4, 512).Take());
    });
    AddFilm(*file.Get(), "source.mov");
    EXPECT_EQ(file->Render(sink.Get()), MakeHresult(0x8004E011));
    file = NewFile(3, [](SettingsAtoms& atoms) { atoms.SetNumber({QTAtom::Save, QTAtom::Style}, 2, QTStyleHints); });
    AddFilm(*file.Get(), "source.mov");
    EXPECT_EQ(file->Render(sink.Get()), MakeHresult(0x8004E03B)) << "this compressor can't be streamed";
    EXPECT_EQ(Names(), before);
}

}  // namespace
