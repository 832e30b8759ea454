#include <gtest/gtest.h>

#include <random>

#include "kernel/runtime/results.h"
#include "platform/base/text.h"
#include "platform/base/time_units.h"
#include "platform/com/stream.h"
#include "platform/media/windowsmedia/asf_objects.h"
#include "platform/media/windowsmedia/editor.h"
#include "platform/window/headless.h"
#include "plugins/windowsmedia/builtin_templates.h"
#include "plugins/windowsmedia/licence_page.h"
#include "plugins/windowsmedia/params.h"
#include "plugins/windowsmedia/read_file.h"
#include "plugins/windowsmedia/reader_class.h"
#include "plugins/windowsmedia/template_store.h"
#include "tests/support/gray_film.h"

namespace {

/// Files that no good writer makes.
class WMStrangeFile : public testing::Test {
protected:
    void SetUp() override {
        MakeGrayFilm(folder.Native("film.wmv"), "25", 1, "-metadata title=Gray -g 20 -c:v wmv2 -c:a wmav2 -b:a 64k");
    }
    ComPtr<IQvReadFile> Open(const char* name) {
        static const auto reader = ComPtr<CWMReadClass>::Adopt(new CWMReadClass(WMFormat::Video));
        ComPtr<IQvReadFile> file;
        reader->CreateInstance(file.Out(), INVALID_HANDLE_VALUE, ToWide(folder.Path(name)).c_str(), 1);
        return file;
    }
    template <typename Change>
    void ChangeHeader(const Change& change) {
        std::string film = folder.Read("film.wmv");
        AsfHeader header = ReadHeader();
        change(header);
        const std::vector<BYTE> bytes = header.Bytes();
        film.replace(0, header.size, std::string(bytes.begin(), bytes.end()));
        folder.Write("film.wmv", film);
    }
    /// Puts more objects into the header of the film.
    void AddToHeader(const std::vector<AsfObject>& objects) {
        ChangeHeader(
            [&](AsfHeader& header) { header.objects.insert(header.objects.end(), objects.begin(), objects.end()); });
    }
    static AsfObject FactsOfPictures(DWORD bitrate, LONGLONG averageTime) {
        AsfWriter facts;
        facts.PutBytes(std::vector<BYTE>(16));
        facts.Put(bitrate);
        facts.PutBytes(std::vector<BYTE>(28));
        facts.Put(DWORD{1});  // the stream, in the first language
        facts.Put(averageTime);
        facts.Put(DWORD{0});
        return {AsfId::StreamExtension, facts.Data()};
    }
    LONGLONG CountPictures() {
        LONGLONG count = 0;
        ComPtr<IQvFileStream> stream;
        EXPECT_EQ(Open("film.wmv")->GetStream(stream.Out(), QVSTREAM_VIDEO, 0, 0, 0, 0), S_OK);
        stream.As<IQvVideoStream>()->GetFrameCount(&count);
        return count;
    }
    AsfHeader ReadHeader() const {
        AsfHeader header;
        const UniqueFile file(CreateFile(folder.Path("film.wmv").c_str(), GENERIC_READ, FILE_SHARE_READ, nullptr,
                                         OPEN_EXISTING, 0, nullptr));
        EXPECT_EQ(header.Read(file.get()), S_OK);
        return header;
    }
    /// A picture and some sound, as far as there are any.
    static HRESULT ReadSome(IQvReadFile& file) {
        HRESULT hr = S_FALSE;
        ComPtr<IQvFileStream> stream;
        void* bits = nullptr;
        SHORT samples[4000];
        DWORD read = 0;
        if (SUCCEEDED(file.GetStream(stream.Out(), QVSTREAM_VIDEO, 0, 0, 0, 0))) {
            const auto pictures = stream.As<IQvVideoStream>();
            hr = pictures->ReadFrame(10, &bits, nullptr, nullptr, nullptr, nullptr, 0, nullptr);
            if (hr == S_OK) pictures->UnlockFrame(TRUE);
        }
        if (SUCCEEDED(file.GetStream(stream.Out(), QVSTREAM_AUDIO, 0, 0, 0, 0)))
            hr = stream.As<IQvAudioStream>()->ReadSamples(20000, samples, 1000, &read);
        return hr;
    }

    const TestFolder folder;
};

TEST_F(WMStrangeFile, DamageDoesNoHarm) {
    const std::string film = folder.Read("film.wmv");
    std::mt19937 random(7);
    int readable = 0;
    for (int i = 0; i < 80; ++i) {
        std::string damaged = film;
        for (int k = 0; k < 1 + i % 8; ++k)
            damaged[random() % (i % 2 ? 700 : film.size())] = static_cast<char>(random());
        if (i % 5 == 0) damaged.resize(random() % film.size());
        folder.Write("damaged.wmv", damaged);
        if (const ComPtr<IQvReadFile> file = Open("damaged.wmv")) readable += ReadSome(*file.Get()) == S_OK;
    }
    EXPECT_GT(readable, 10);
    folder.Write("list.asf",
                 "<ASX version=\"3.0\"><Entry><Ref href=\"" + folder.Path("film.wmv") + "\"/></Entry></ASX>");
    EXPECT_FALSE(Open("list.asf"));
}

/// Some programs leave the rest of an old header in front of the data when they write a shorter one.
TEST_F(WMStrangeFile, TheDataAreFoundBehindTheRestOfAnOldHeader) {
    std::string film = folder.Read("film.wmv");
    film.insert(ReadHeader().size, film.substr(500, 300));
    folder.Write("film.wmv", film);
    EXPECT_EQ(CountPictures(), 25);
    EXPECT_EQ(ReadSome(*Open("film.wmv").Get()), S_OK);
}

TEST_F(WMStrangeFile, NewTextsSpareTheFilmBehindAHeaderOfWrongSize) {
    std::string film = folder.Read("film.wmv");
    film[sizeof(GUID) + 1] ^= 0x04;  // a kilobyte more
    folder.Write("film.wmv", film);
    ComPtr<IWMMetadataEditor> editor;
    WMCreateEditor(editor.Out());
    ASSERT_EQ(editor->Open(ToWide(folder.Path("film.wmv")).c_str()), S_OK);
    ASSERT_EQ(editor->Flush(), S_OK);
    ASSERT_TRUE(Open("film.wmv"));
    EXPECT_EQ(CountPictures(), 25);
}

/// Few recordings keep to the bit rate that their header announces.
TEST_F(WMStrangeFile, ARecordingThatWasNeverFinishedIsAsLongAsItsPictures) {
    MakeGrayFilm(folder.Native("film.wmv"), "25", 3, "-c:v wmv2 -an -f asf - >");
    AddToHeader({FactsOfPictures(5'000'000, 0)});
    EXPECT_EQ(CountPictures(), 75);
}

/// What the header says of their rate is often only what the camera or the encoder was set to.
TEST_F(WMStrangeFile, PicturesComeAtTheirOwnRate) {
    const struct {
        const char* what;
        const char* pictures;  ///< of 20 seconds with 30 a second
        LONGLONG stated;
        LONGLONG early;  ///< by which the film ends before its last picture does
        LONGLONG count;
    } films[] = {
        {"a camera that takes fewer than it says", "not(mod(n,3))", UnitsPerSecond / 15, 0, 200},
        {"an encoder that begins with half of them", "if(lt(n,300),not(mod(n,2)),1)", UnitsPerSecond / 30, 0, 600},
        {"an encoder that leaves some out", "mod(n+1,7)*mod(n+1,11)", UnitsPerSecond / 30, 0, 600},
        {"slides, the last one left early", "not(mod(n,60))", 2 * UnitsPerSecond, UnitsPerSecond / 2, 195},
    };
    for (const auto& film : films) {
        SCOPED_TRACE(film.what);
        MakeGrayFilm(folder.Native("film.wmv"), "30", 20,
                     "-vf \"select='" + std::string(film.pictures) + "'\" -fps_mode vfr -c:v wmv2 -c:a wmav2");
        ChangeHeader([&](AsfHeader& header) {
            header.extension.push_back(FactsOfPictures(100'000, film.stated));
            header.properties.playDuration -= static_cast<ULONGLONG>(film.early);
        });
        EXPECT_EQ(CountPictures(), film.count);
    }
}

/// Its times are those of the broadcast, and so are the lengths in its header, if they mean anything.
TEST_F(WMStrangeFile, ARecordingOfABroadcastHoldsWhatWasRecorded) {
    MakeGrayFilm(folder.Native("film.wmv"), "25", 3, "-output_ts_offset 3600 -c:v wmv2 -c:a wmav2");
    for (const auto& [flags, seconds] : {std::pair{AsfBroadcastFlag, 1}, {AsfBroadcastFlag, 7200}, {DWORD{2}, 3}}) {
        SCOPED_TRACE(seconds);
        ChangeHeader([&](AsfHeader& header) {
            header.properties.flags = flags;
            header.properties.playDuration = static_cast<ULONGLONG>(header.Preroll() + seconds * UnitsPerSecond);
            header.markers = {{3602 * UnitsPerSecond, u"Question"}};
        });
        const ComPtr<IQvReadFile> file = Open("film.wmv");
        LONGLONG duration = 0;
        ASSERT_EQ(file->GetDuration(&duration), S_OK);
        EXPECT_NEAR(static_cast<double>(duration) / UnitsPerSecond, 3, 0.1);
        ComPtr<IQvSummaryInfo> summary;
        ComPtr<IStream> markers;
        ASSERT_EQ(file->GetSummary(summary.Out()), S_OK);
        ASSERT_EQ(summary->GetMarkers(markers.Out()), S_OK);
        const std::vector<MarkerRow> rows = ReadMarkerRows(markers.Get());
        ASSERT_EQ(rows.size(), 1u);
        EXPECT_NEAR(static_cast<double>(rows[0].start) / UnitsPerSecond, 2, 0.1);
    }
}

TEST_F(WMStrangeFile, AWrongLengthInTheHeaderCostsNothing) {
    MakeGrayFilm(folder.Native("film.wmv"), "25", 5, "-c:v wmv2 -c:a wmav2");
    for (const LONGLONG seconds : {2, 1000, 10'000'000}) {
        SCOPED_TRACE(seconds);
        ChangeHeader([&](AsfHeader& header) {
            header.properties.playDuration = static_cast<ULONGLONG>(header.Preroll() + seconds * UnitsPerSecond);
        });
        EXPECT_EQ(CountPictures(), 125);
    }
}

TEST_F(WMStrangeFile, ProtectedFilesSayThatTheyAre) {
    AsfWriter encryption;
    for (int i = 0; i < 3; ++i) encryption.Put(DWORD{0});
    constexpr char Address[] = "http://example.com/licence?a=1";
    encryption.Put(DWORD{sizeof Address});
    encryption.Put(Address);
    AddToHeader({{AsfId::Encryption, encryption.Data()}});
    user::StartHeadless(false);  // else the web browser would open
    const ComPtr<IQvReadFile> file = Open("film.wmv");
    ASSERT_TRUE(file);
    EXPECT_EQ(file.As<IQvDrmInfo>()->IsProtected(nullptr), S_OK);
    EXPECT_EQ(ReadSome(*file.Get()), STG_E_ACCESSDENIED);
    user::StartHeadless();
    EXPECT_EQ(LicencePageAddress(Address, "C:\\a b\".wmv"),
              "http://example.com/licence?a=1&filename=file:///a%20b%22.wmv&embedded=false");
}

TEST_F(WMStrangeFile, PicturesAndSoundOfSeveralRatesGiveOneStreamEach) {
    ASSERT_EQ(MakeFilm("-f lavfi -i testsrc=s=160x128:d=1 -f lavfi -i sine=d=1 -map 0 -map 0 -map 1 -map 1 -c:v wmv2 "
                       "-c:a wmav2 '" +
                       folder.Native("film.wmv") + "'"),
              "");
    const auto exclusion = [](const GUID& by, WORD first, WORD second) {
        AsfWriter group;
        group.Put(by);
        for (const WORD number : {WORD{2}, first, second}) group.Put(number);
        return AsfObject{AsfId::Exclusion, group.Data()};
    };
    const GUID byLanguage{0xD6E22A00, 0x35DA, 0x11D1, {0x90, 0x34, 0x00, 0xA0, 0xC9, 0x03, 0x49, 0xBE}};
    AddToHeader({exclusion(AsfId::ExclusionByBitrate, 1, 2), exclusion(AsfId::ExclusionByBitrate, 3, 4),
                 exclusion(byLanguage, 1, 3)});
    LONG count = 0, sound = 0;
    const ComPtr<IQvReadFile> file = Open("film.wmv");
    file->GetStreamCount(&count);
    EXPECT_EQ(count, 2);
    EXPECT_EQ(file->FindStream(0, QVSTREAM_AUDIO, &sound), S_OK);

    ComPtr<IWMMetadataEditor> editor;
    WMCreateEditor(editor.Out());
    ASSERT_EQ(editor->Open(ToWide(folder.Path("film.wmv")).c_str()), S_OK);
    ASSERT_EQ(editor->Flush(), S_OK);
    EXPECT_EQ(std::ranges::count(ReadHeader().objects, AsfId::Exclusion, &AsfObject::id), 3);

    AsfWriter rates;  // of one stream: the second has a megabit
    for (const WORD word : {1, 2, 0x4240, 0xF}) rates.Put(word);
    ChangeHeader([&](AsfHeader& header) {
        header.objects.insert(header.objects.begin(), {AsfId::Bitrates, rates.Data()});
    });
    const AsfHeader header = ReadHeader();
    EXPECT_EQ(header.Outputs().front()->number, 2) << "the richest, though its rate comes first";
}

TEST(WMStrangeSettings, AreReadAsFarAsTheyGo) {
    std::mt19937 random(3);
    for (int i = 0; i < 400; ++i) {
        // Whatever stands behind the settings, and however long they claim to be.
        std::vector<BYTE> block(sizeof(QVWMF_PARAMS) + random() % 80);
        for (BYTE& byte : block) byte = static_cast<BYTE>(random() % 4 ? random() % 16 : random());
        reinterpret_cast<QVWMF_PARAMS*>(block.data())->optionBytes = random();
        QVAUDIO_SETTINGS audio{};
        audio.own = block.data();
        audio.ownSize = static_cast<DWORD>(block.size());
        const QVRENDER_SETTINGS settings{.audio = &audio};
        WMSummaryTexts texts;
        ReadSummaryTexts(&settings, &texts);
        BufferWindowOf(&settings);

        std::vector<BYTE> tune = BuiltinTemplate(static_cast<std::size_t>(i) % BuiltinTemplateCount);
        for (int k = 0; k < 4; ++k) tune[28 + random() % 200] = static_cast<BYTE>(random());
        tune[20] = 0;
        QvWMF_RestoreTemplateData(tune.data(), static_cast<DWORD>(tune.size()));
    }
}

}  // namespace
