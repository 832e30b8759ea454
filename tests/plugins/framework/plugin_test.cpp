#include <gmock/gmock.h>

#include "kernel/fileio/file_io_manager.h"
#include "kernel/fileio/render_settings.h"
#include "kernel/runtime/lang_windows.h"
#include "platform/base/text.h"
#include "platform/com/com.h"
#include "platform/controls/button.h"
#include "platform/window/dialog.h"
#include "platform/window/headless.h"
#include "tests/plugins/framework/tape.h"
#include "tests/support/test_folder.h"

using ::testing::ElementsAre;

namespace {

/// What `ask` puts into a buffer.
template <typename Ask>
std::string Asked(Ask ask) {
    WCHAR text[MAX_PATH]{};
    ask(text, LONG{MAX_PATH});
    return FromWide(text);
}

}  // namespace

TEST(ReadFile, StreamsOfOtherKindsAreThereAndDisturbNobody) {
    const TestFolder folder;
    folder.Write("a.tape", std::string(10240, ' '));
    const auto file = ComPtr<TapeFile>::Adopt(
        new TapeFile({OtherStream, QVSTREAM_VIDEO, OtherStream, QVSTREAM_AUDIO, QVSTREAM_VIDEO}));
    file->SetPath(ToWide(folder.Path("a.tape")).c_str());
    ASSERT_EQ(file->Open(0, 0), S_OK);

    LONG stream = -1;
    EXPECT_EQ(file->FindStream(0, QVSTREAM_VIDEO, &stream), S_OK);
    EXPECT_EQ(stream, 1);
    EXPECT_EQ(file->FindStream(1, QVSTREAM_VIDEO, &stream), S_OK);
    EXPECT_EQ(stream, 4);
    QVSTREAM_FORMAT_ENTRY entries[5]{};
    EXPECT_EQ(file->GetStreamFormats(entries, 0, 5), S_OK);
    EXPECT_EQ(entries[0].kind, OtherStream);
    EXPECT_EQ(entries[1].count, 25);
    EXPECT_EQ(entries[3].count, 16000);
    ComPtr<IQvFileStream> object;
    EXPECT_TRUE(FAILED(file->GetStream(object.Out(), -1, 0, 0, 0, 0)));

    ASSERT_EQ(file->GetStream(object.Out(), QVSTREAM_VIDEO, 1, 0, 0, 0), S_OK);
    EXPECT_TRUE(object.As<IQvVideoStream>());
    EXPECT_FALSE(object.As<IQvPictureStream>()) << "its decoder gives none";
    DWORD kind = 0;
    LONG inKind = 0;
    object->GetStreamId(&kind, &inKind, &stream);
    EXPECT_THAT((std::vector<LONG>{static_cast<LONG>(kind), inKind, stream}), ElementsAre(2, 1, 4));

    std::vector<std::string> texts;
    for (LONG text = 1; text <= 3; ++text) {
        texts.push_back(Asked([&](LPWSTR out, LONG size) { file->GetInfoText(out, size, text); }));
        texts.push_back(Asked([&](LPWSTR out, LONG size) { file->GetStreamText(out, size, 3, text); }));
        texts.push_back(Asked([&](LPWSTR out, LONG size) { file->GetStreamText(out, size, 4, text); }));
    }
    EXPECT_THAT(texts, ElementsAre("Tape", "Reel", "Frames", "40 KBits/Sec", "8,000 Hz, Mono", "32x16, 24 bit", "",
                                   "2,000 Bytes/Sec", "9,000 Bytes/Sec"));
}

namespace {

class Writer : public testing::Test {
protected:
    void SetUp() override {
        ASSERT_EQ(QvFileIOManager_CreateDefault(nullptr, InterfaceId<IQvFileIOManager>, host.OutVoid(), 0, 0), S_OK);
        renderer = ComPtr<TapeWriterClass>::Adopt(new TapeWriterClass);
        ASSERT_EQ(renderer->SetSite(host.Get()), S_OK);
    }
    void TearDown() override {
        renderer.Reset();
        host->Uninitialize();
    }
    DWORD CurrentRate() {
        QVRENDER_SETTINGS* settings = nullptr;
        if (FAILED(renderer->GetSettings(&settings))) return 0;
        const DWORD rate = settings->audio->format.nSamplesPerSec;
        renderer->FreeSettings(settings);
        return rate;
    }

    ComPtr<IQvFileIOManager> host;
    ComPtr<TapeWriterClass> renderer;
};

}  // namespace

TEST_F(Writer, TemplatesCarryNumberNameAndDescription) {
    const auto settings = NewRenderSettings();
    settings->audio->format.nSamplesPerSec = 96000;
    ASSERT_EQ(renderer->SetDefaultSettings(settings.get()), S_OK);
    const struct {
        const char *name, *description;
        DWORD rate;
    } templates[] = {{"Default", "As the source", 22050}, {"Speech", "Small and clear", 8000}};
    for (LONG i = 0; i < 2; ++i) {
        ASSERT_EQ(renderer->FillFromTemplate(settings.get(), i), S_OK);
        EXPECT_EQ(settings->ownValue, static_cast<DWORD>(i));
        EXPECT_EQ(FromWide(settings->name), templates[i].name);
        EXPECT_EQ(FromWide(settings->description), templates[i].description);
        EXPECT_EQ(Asked([&](LPWSTR out, LONG size) { renderer->TemplateDescription(i, out, size); }),
                  templates[i].description);
        EXPECT_EQ(settings->audio->format.nSamplesPerSec, templates[i].rate);
    }
    EXPECT_EQ(renderer->FillFromTemplate(settings.get(), 2), E_FAIL);
    EXPECT_EQ(renderer->SelectTemplate(-1), E_FAIL);
}

TEST_F(Writer, NamesTheTextsThatItStores) {
    const auto fields = ComPtr<IQvRenderFileClass>(renderer.Get()).As<IQvSummaryFieldEnum>();
    ASSERT_TRUE(fields);
    for (int round = 0; round < 2; ++round) {
        fields->Reset();
        std::vector<DWORD> ids;
        DWORD id = 0, longest = 0;
        while (fields->Next(&id, &longest) == S_OK) ids.push_back(id);
        EXPECT_THAT(ids, ElementsAre(FourCC("INAM"), FourCC("ICMT")));
    }
}

TEST_F(Writer, TakesARecordOfTheHosts) {
    ComPtr<IQvRenderFile> film;
    ASSERT_EQ(renderer->CreateInstance(film.Out(), nullptr, 0, nullptr), S_OK);
    const auto options = film.As<IQvRenderFileOptions>();
    ASSERT_TRUE(options);
    QVRENDER_SETTINGS *old = nullptr, *own = nullptr;
    options->GetSettingsRecord(&old);
    ASSERT_EQ(host.As<IQvRenderSettings>()->Alloc(&own), S_OK);
    own->audio->format.nSamplesPerSec = 11025;
    EXPECT_EQ(options->SetSettingsRecord(own), S_OK);
    renderer->FreeSettings(old);
    QVRENDER_SETTINGS* copy = nullptr;
    ASSERT_EQ(film->GetSettings(&copy), S_OK);
    EXPECT_EQ(copy->audio->format.nSamplesPerSec, 11025u);
    film->FreeSettings(copy);
    ComPtr<IUnknown> tag;
    EXPECT_EQ(film->GetFormatTag(tag.Out()), E_NOTIMPL);
}

namespace {

/// A page in a window of the host's, as a template editor has it.
class Page : public Writer {
protected:
    void SetUp() override {
        Writer::SetUp();
        user::StartHeadless();
        renderer->SelectTemplate(1);
        ASSERT_EQ(renderer->CreatePage(0, page.Out()), S_OK);
        const auto leave = [](HWND, UINT, WPARAM, LPARAM) -> INT_PTR { return FALSE; };
        frame = QvCreateDialogParam(PlugInLanguage(), MAKEINTRESOURCE(210), nullptr, leave, 0);
        IUnknown* object = static_cast<IQvRenderFileClass*>(renderer.Get());
        ASSERT_EQ(page->SetObjects(1, &object), S_OK);
    }
    void TearDown() override {
        page->SetObjects(0, nullptr);
        page.Reset();
        DestroyWindow(frame);
        Writer::TearDown();
    }
    HWND Activate() {
        EXPECT_EQ(page->Activate(frame, &area, FALSE), S_OK);
        user::ServeMessages();
        return GetWindow(frame, GW_CHILD);
    }

    const RECT area{10, 10, 370, 150};
    ComPtr<IPropertyPage> page;
    HWND frame = nullptr;
};

}  // namespace

TEST_F(Page, StoresWhatTheUserChangesWhenItIsApplied) {
    PROPPAGEINFO information{};
    ASSERT_EQ(page->GetPageInfo(&information), S_OK);
    EXPECT_EQ(FromWide(information.pszTitle), "Sound");
    EXPECT_TRUE(FromWide(information.pszHelpFile).ends_with("\\TAPE.HLP"));
    EXPECT_GT(information.size.cx, 200);
    CoTaskMemFree(information.pszTitle);
    CoTaskMemFree(information.pszHelpFile);

    const HWND dialog = Activate();
    EXPECT_EQ(page->Activate(frame, &area, FALSE), E_UNEXPECTED);
    EXPECT_EQ(GetDlgItemInt(dialog, TapePage::RateEdit, nullptr, FALSE), 8000u);
    EXPECT_EQ(page->IsPageDirty(), S_FALSE) << "the page itself has filled its controls";
    EXPECT_EQ(page->Apply(), S_OK);
    EXPECT_EQ(renderer->IsDirty(), S_FALSE) << "nothing to store";

    SetFocus(GetDlgItem(dialog, TapePage::RateEdit));
    user::Key('A', {VK_CONTROL});
    user::Type("11025");
    user::ServeMessages();
    user::SavePicture(frame, "settings-page");
    EXPECT_EQ(page->IsPageDirty(), S_OK);
    EXPECT_EQ(CurrentRate(), 8000u);
    EXPECT_EQ(page->Apply(), S_OK);
    EXPECT_EQ(page->IsPageDirty(), S_FALSE);
    EXPECT_EQ(renderer->IsDirty(), S_OK);
    EXPECT_EQ(CurrentRate(), 11025u);

    // A button that changes nothing by itself; then what it brings about.
    EXPECT_EQ(page->IsPageDirty(), S_FALSE);
    SendMessage(GetDlgItem(dialog, TapePage::ResetButton), BM_CLICK, 0, 0);
    EXPECT_EQ(page->IsPageDirty(), S_OK);
    EXPECT_EQ(page->Deactivate(), S_OK);
    EXPECT_FALSE(IsWindow(dialog));
    EXPECT_EQ(page->Apply(), S_OK) << "its controls were read when it went";
    EXPECT_EQ(CurrentRate(), 44100u);
}

TEST_F(Page, FollowsAnotherTemplate) {
    const HWND dialog = Activate();
    SendMessage(GetDlgItem(dialog, TapePage::SoundBox), BM_CLICK, 0, 0);
    EXPECT_EQ(page->IsPageDirty(), S_OK);
    renderer->SelectTemplate(0);
    EXPECT_EQ(ComPtr(page).As<IQvPropertyPage>()->Refresh(), S_OK);
    EXPECT_EQ(GetDlgItemInt(dialog, TapePage::RateEdit, nullptr, FALSE), 22050u);
    EXPECT_EQ(page->IsPageDirty(), S_FALSE);
}
