#include "plugins/windowsmedia/exports.h"

#include <gmock/gmock.h>

#include "kernel/runtime/results.h"
#include "platform/base/clock.h"
#include "platform/base/memory.h"
#include "platform/base/text.h"
#include "platform/com/com.h"
#include "platform/window/headless.h"
#include "plugins/windowsmedia/builtin_templates.h"
#include "plugins/windowsmedia/editor.h"
#include "plugins/windowsmedia/library_reader.h"
#include "plugins/windowsmedia/net_reader.h"
#include "plugins/windowsmedia/script_file.h"
#include "plugins/windowsmedia/template_store.h"
#include "tests/support/await.h"
#include "tests/support/gray_film.h"

using ::testing::HasSubstr;

namespace {

GUID IdOf(const std::vector<BYTE>& block) {
    GUID id;
    std::memcpy(&id, block.data() + 4, sizeof id);
    return id;
}

TEST(WMTemplates, AreInstalledListedAndCopied) {
    QvWMF_Initialize(nullptr);
    tQVLIST* list = nullptr;
    ASSERT_EQ(QvWMF_GetTemplateListEx(&list, 0), S_OK);
    ASSERT_EQ(list->count, 22);
    EXPECT_STREQ(QvList_Item<QVWMF_TEMPLATE_ITEM>(list, 3)->name, "28.8 FM Radio Stereo");
    QvWMF_FreeTemplateList(list);
    QvWMF_GetTemplateList(list, QVWMFLIST_AUDIOONLY);
    EXPECT_EQ(list->count, 9);
    QvWMF_FreeTemplateListEx(&list);

    const GUID voice = IdOf(BuiltinTemplate(0)), radio = IdOf(BuiltinTemplate(1));
    EXPECT_EQ(QvWMF_GetResampleRate(&voice), -1);
    EXPECT_EQ(QvWMF_GetResampleRate(&radio), 44100);
    EXPECT_TRUE(QvWMF_IsWMA(&radio));
    WAVEFORMATEX* format = nullptr;
    ASSERT_EQ(QvWMF_GetTemplateWfx(&radio, &format), S_OK);
    EXPECT_EQ(format->nSamplesPerSec, 16000u);
    GlobalFree(GlobalHandle(format));
    GUID match;
    const QVFIND_TEMPLATE wanted{1, 0, 32, 0, 0};
    ASSERT_EQ(QvWMF_GetMatchingTemplate(&wanted, &match), S_OK);
    EXPECT_EQ(match, IdOf(BuiltinTemplate(8)));

    void* block = nullptr;
    DWORD size = 0;
    ASSERT_EQ(QvWMF_GetTemplateData(&radio, &block, &size), S_OK);
    EXPECT_EQ(QvWMF_DoesTemplateExist(block, size), S_OK);
    static_cast<BYTE*>(block)[20] = 0;  // a copy of the user's own
    EXPECT_EQ(QvWMF_DoesTemplateExist(block, size), QV_E_NOTFOUND);
    for (const DWORD less : {36u, 100u, size - 1}) EXPECT_EQ(QvWMF_RestoreTemplateData(block, less), E_INVALIDARG);
    EXPECT_EQ(QvWMF_RestoreTemplateData(block, size), S_OK);
    EXPECT_EQ(QvWMF_DoesTemplateExist(block, size), S_OK);
    GlobalFree(GlobalHandle(block));
}

TEST(WMScriptFile, ReadsWhatItWritesAndStopsAtAWrongLine) {
    const TestFolder folder;
    folder.Write("list.txt",
                 "; first comment\r\nTITLE:\tMöwen\r\nstart_marker_table\r\n; the beginning\r\n1:30.5 Intro\r\n"
                 "0.7 Seven\n2:00:00 too late\nend_marker_table\nstart_command_table\n0.29 URL http://a b\nend\n"
                 "start_marker_table\n1:60 wrong\n3 never read\n");
    QVASF3_PARAMS params{};
    params.timeLimit = 600;
    EXPECT_EQ(QvWMF_ProcessScriptFile(folder.Path("list.txt").c_str(), &params), QV_E_SCRIPTLINE);
    ASSERT_EQ(params.markerCount, 2);
    EXPECT_EQ(params.markers[0].time, 90500);
    EXPECT_STREQ(params.markers[0].comment, "the beginning");
    EXPECT_EQ(params.markers[1].time, 700);
    ASSERT_EQ(params.commandCount, 1);
    EXPECT_EQ(params.commands[0].time, 290);
    EXPECT_STREQ(params.commands[0].parameter, "http://a b");
    params.markers[1].time = 3'723'400;
    ASSERT_EQ(QvWMF_WriteScriptFile(folder.Path("new.txt").c_str(), &params), S_OK);
    EXPECT_EQ(folder.Read("new.txt"),
              "start_marker_table\r\n; the beginning\r\n00:01:30.5 Intro\r\n01:02:03.4 Seven\r\nend_marker_table\r\n"
              "start_command_table\r\n00:00:00.2 URL http://a b\r\nend_command_table\r\nTITLE:\tMöwen\r\n");
    GlobalFree(GlobalHandle(params.markers));
    GlobalFree(GlobalHandle(params.commands));
}

TEST(WMPlayList, GetsOneEntryAfterTheOther) {
    const TestFolder folder;
    QVASF3_ASX_PARAMS params{.fileName = "film.wmv", .base = "http://example.com", .duration = 90500, .hasDetails = 1};
    const std::string path = folder.Path("list.asx");
    ASSERT_EQ(QvWMF_SaveASXFile(path.c_str(), &params), S_OK);
    ASSERT_EQ(QvWMF_SaveASXFile(path.c_str(), &params), S_OK);
    const std::string entry =
        "<Entry>\r\n    <Duration Value = \"00:01:30.50\" />\r\n    <Ref href = \"http://example.com/film.wmv\" />\r\n"
        "</Entry>\r\n</ASX>\r\n";
    EXPECT_EQ(folder.Read("list.asx"), "<ASX version = \"3.0\">\r\n" + entry + entry);
}

/// A film of two seconds, for whoever reads it.
class WMFilm : public testing::Test {
protected:
    void SetUp() override {
        MakeGrayFilm(folder.Native("film.wmv"), "25", 2, "-metadata title=Gray -g 20 -c:v wmv2 -c:a wmav2 -b:a 64k");
    }
    /// Its pictures are coded as nobody codes them.
    void ForgetCodec() const {
        std::string film = folder.Read("film.wmv");
        for (std::size_t at = 0; (at = film.find("WMV2", at)) != std::string::npos;) film.replace(at, 4, "XQZ9");
        folder.Write("film.wmv", film);
    }
    const TestFolder folder;
};

TEST_F(WMFilm, IsReadByTheLibraryAlone) {
    const std::string path = folder.Path("film.wmv");
    EXPECT_TRUE(QvWMF_IsFile(path.c_str()));
    CFileIO* reader = nullptr;
    ASSERT_EQ(QvWMF_GetReader(path.c_str(), &reader, 0), S_OK);
    EXPECT_EQ(reader->GetFrameCount(), 50);
    void* picture = nullptr;
    ASSERT_EQ(reader->LockFrame(7, &picture, nullptr, 0), S_OK);
    EXPECT_EQ(GrayNumber(static_cast<const BYTE*>(picture)), 7);
    std::vector<SHORT> samples(2000);
    DWORD read = 0;
    EXPECT_EQ(reader->ReadAudio(reader->GetSampleCount() - 10, 1000, samples.data(), nullptr, &read), S_OK);
    EXPECT_EQ(read, 1000u) << "silence follows";
    char text[40];
    reader->GetVideoCodecText(text, sizeof text);
    EXPECT_STREQ(text, "Windows Media Video 8");
    reader->Release();
}

TEST_F(WMFilm, GivesItsSoundWhenNobodyKnowsItsPictures) {
    ForgetCodec();
    CFileIO* reader = nullptr;
    ASSERT_EQ(QvWMF_GetReader(folder.Path("film.wmv").c_str(), &reader, 0), S_OK);
    EXPECT_FALSE(reader->HasVideo());
    EXPECT_EQ(reader->GetSampleCount(), 96000);
    reader->Release();
}

TEST_F(WMFilm, GetsANewIndexAndTexts) {
    QVWMF_MARKER marker{1000, "One", ""};
    QVASF3_PARAMS params{.hasMarkers = 1, .markers = &marker, .markerCount = 1, .title = "Möwen"};
    ASSERT_EQ(QvWMF_ReindexFile(folder.Path("film.wmv").c_str(), &params), S_OK);
    EXPECT_EQ(DecodingErrors(folder.Native("film.wmv")), "");
    EXPECT_EQ(
        OutputOf("ffprobe -v error -show_entries format_tags=title -of csv=p=0 '" + folder.Native("film.wmv") + "'"),
        "Möwen\n")
        << "other programs have stored it twice";
    const auto editors = ComPtr<CWMEditClass>::Adopt(new CWMEditClass);
    ComPtr<IQvEditFile> file;
    ASSERT_EQ(editors->CreateInstance(file.Out(), ToWide(folder.Path("film.wmv")).c_str(), 0, 0), S_OK);
    LONG width = 0, height = 0;
    file->GetFrameSize(&width, &height);
    EXPECT_EQ(width, GrayFilmWidth);
    ComPtr<IQvSummaryInfo> summary;
    file->GetSummary(summary.Out());
    WCHAR title[40];
    summary->GetText(FourCC("INAM"), title, 40);
    EXPECT_EQ(FromWide(title), "Möwen");
    ComPtr<IStream> rows;
    summary->GetMarkers(rows.Out());
    EXPECT_EQ(ReadMarkerRows(rows.Get()).at(0).start, 10'000'000);
}

TEST_F(WMFilm, StaysAsItIsWhenItWasNeverFinished) {
    ASSERT_EQ(
        MakeFilm("-i '" + folder.Native("film.wmv") + "' -c copy -f asf_stream '" + folder.Native("live.wmv") + "'"),
        "");
    const std::string before = folder.Read("live.wmv");
    EXPECT_EQ(QvWMF_ReindexFile(folder.Path("live.wmv").c_str(), nullptr), QV_E_FORMAT);
    EXPECT_TRUE(folder.Read("live.wmv") == before);
}

/// Serves a folder for as long as it lives.
class WebServer {
public:
    explicit WebServer(const TestFolder& folder)
        : process_(OutputOf("python3 -u -m http.server 0 --bind 127.0.0.1 --directory '" + folder.Native() + "' >'" +
                            folder.Native("said") + "' 2>/dev/null & echo $!")) {
        std::string said;
        EXPECT_TRUE(Await([&] { return (said = folder.Read("said")).ends_with('\n'); }));
        const std::size_t begin = said.find("http://");
        address = said.substr(begin, said.find("/)") - begin);
    }
    ~WebServer() { OutputOf("kill " + process_); }
    WebServer(const WebServer&) = delete;
    WebServer& operator=(const WebServer&) = delete;

    std::string address;

private:
    std::string process_;
};

struct NetCallback final : ComObject<IQvNetReadCallback> {
    explicit NetCallback(NetStatus status) : awaited(status) {}
    HRESULT OnStatus(DWORD code, const void*, DWORD size) override {
        const auto status = static_cast<NetStatus>(code);
        if (status == NetStatus::Buffering && size == 0) isBuffering = true;
        if (status == NetStatus::BufferingEnd) isBuffering = false;
        if (status == awaited) SetEvent(hasCome.get());
        return S_OK;
    }
    const NetStatus awaited;
    const UniqueHandle hasCome{CreateEvent(nullptr, TRUE, FALSE, nullptr)};
    std::atomic<bool> isBuffering = false;
};

TEST_F(WMFilm, PlaysFromTheNetwork) {
    struct Sink final : ComObject<IQvNetAudioSink> {
        HRESULT OnSound(LONGLONG, const void*, DWORD frames) override {
            total += frames;
            return S_OK;
        }
        std::atomic<LONGLONG> total = 0;
    };
    const WebServer server(folder);
    const std::string& host = server.address;
    folder.Write("list.asx", "<ASX version = \"3.0\"><Entry><Ref href = \"" + host + "/film.wmv\" /></Entry></ASX>");
    folder.Write("local.asx", "<ASX version = \"3.0\"><Entry><Ref href = \"film.wmv\" /></Entry></ASX>");
    const auto readers = ComPtr<CWMNetReadClass>::Adopt(new CWMNetReadClass);
    const auto callback = ComPtr<NetCallback>::Adopt(new NetCallback(NetStatus::Ended));
    ComPtr<IQvNetReadFile> file;
    readers->SetCallback(callback.Get());
    ASSERT_EQ(readers->CreateInstance(file.Out(), ToWide(host + "/list.asx").c_str(), nullptr), S_OK);
    const auto sink = ComPtr<Sink>::Adopt(new Sink);
    LONG count = 0;
    file->GetStreamCount(&count);
    EXPECT_EQ(count, 2);
    for (LONG i = 0; i < count; ++i) {
        ComPtr<IUnknown> stream;
        file->GetStream(stream.Out(), i);
        if (const auto sound = stream.As<IQvNetAudioStream>()) sound->SetSink(sink.Get());
    }
    EXPECT_EQ(file->Start(0, 0, 0, nullptr), S_OK);
    file->PauseResume(0);
    file->PauseResume(0);
    // Two seconds, whose end is told once the last sample is due.
    int tenths = 0;
    EXPECT_TRUE(Await([&] {
        user::PassTime(100);
        ++tenths;
        return WaitForSingleObject(callback->hasCome.get(), 0) == WAIT_OBJECT_0;
    }));
    EXPECT_GE(tenths, 15);
    EXPECT_NEAR(static_cast<double>(sink->total) / 48000, 2, 0.1);
    file->Start(0, 0, 0, nullptr);
    file.Reset();
    callback->AddRef();
    EXPECT_EQ(callback->Release(), 1u) << "nobody else holds a file that plays";

    EXPECT_EQ(readers->CreateInstance(file.Out(), ToWide(host + "/local.asx").c_str(), nullptr), QV_E_OPEN);
    EXPECT_EQ(readers->CreateInstance(file.Out(), u"", nullptr), E_INVALIDARG);
    EXPECT_EQ(readers->CreateInstance(file.Out(), u"mmsu://127.0.0.1/film.wmv", nullptr), QV_E_OPEN);
}

TEST_F(WMFilm, DoesNotLoadForEverWhenNobodyKnowsItsPictures) {
    ForgetCodec();
    const WebServer server(folder);
    const auto readers = ComPtr<CWMNetReadClass>::Adopt(new CWMNetReadClass);
    const auto callback = ComPtr<NetCallback>::Adopt(new NetCallback(NetStatus::MissingCodec));
    readers->SetCallback(callback.Get());
    ComPtr<IQvNetReadFile> file;
    ASSERT_EQ(readers->CreateInstance(file.Out(), ToWide(server.address + "/film.wmv").c_str(), nullptr), S_OK);
    file->Start(0, 0, 0, nullptr);
    EXPECT_TRUE(Await([&] { return WaitForSingleObject(callback->hasCome.get(), 0) == WAIT_OBJECT_0; }));
    EXPECT_FALSE(callback->isBuffering);
}

}  // namespace
