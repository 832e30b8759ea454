#include <gtest/gtest.h>
#include <unistd.h>

#include <chrono>
#include <csignal>
#include <cstring>
#include <ctime>
#include <filesystem>
#include <random>
#include <thread>

#include "app/conversion/errors.h"
#include "app/conversion/job/render_setup.h"
#include "app/conversion/script/render_templates.h"
#include "app/conversion/script/riff_stream.h"
#include "app/conversion/script/script_file.h"
#include "app/preferences.h"
#include "app/shell/plugin_setup.h"
#include "kernel/fileio/file_io_manager.h"
#include "kernel/runtime/errors.h"
#include "platform/base/clock.h"
#include "platform/base/sync.h"
#include "platform/base/text.h"
#include "platform/base/thread.h"
#include "tests/app/shell/language.h"
#include "tests/kernel/fxchain/test_effects.h"
#include "tests/support/await.h"
#include "tests/support/child.h"
#include "tests/support/full_disk.h"
#include "tests/support/test_folder.h"

namespace {

constexpr CLSID Mpeg{0x50851144, 0x8453, 0x41E1, {0xAF, 0x3D, 0x7D, 0x43, 0x87, 0x50, 0x76, 0x57}};
constexpr CLSID QuickTime{0xE8D552C8, 0x9EC1, 0x11D3, {0xBB, 0x2E, 0x00, 0x50, 0xDA, 0x1A, 0x5B, 0x06}};
constexpr DWORD Comment = FourCC("ICMT");

/// A script's file as its description has it, read and made without the program's help.
using Chunks = std::vector<std::pair<std::string, std::string>>;

DWORD NumberAt(const std::string& bytes, std::size_t offset) {
    DWORD number = 0;
    std::memcpy(&number, bytes.data() + offset, sizeof number);
    return number;
}
std::string Number(DWORD number) { return {reinterpret_cast<const char*>(&number), sizeof number}; }

Chunks Split(const std::string& file) {
    Chunks chunks;
    EXPECT_EQ(file.substr(0, 4) + file.substr(8, 4), "RIFFTRVX");
    EXPECT_EQ(NumberAt(file, 4), file.size() - 8);
    std::size_t at = 12;
    while (at + 8 <= file.size()) {
        const DWORD size = NumberAt(file, at + 4);
        chunks.emplace_back(file.substr(at, 4), file.substr(at + 8, size));
        at += 8 + size;
    }
    EXPECT_EQ(at, file.size());
    return chunks;
}
std::string Join(const Chunks& chunks) {
    std::string body = "TRVX";
    for (const auto& [id, data] : chunks) body += id + Number(static_cast<DWORD>(data.size())) + data;
    return "RIFF" + Number(static_cast<DWORD>(body.size())) + body;
}
/// One byte of text in each unit, as programs with a single-byte code page write it.
std::string WideField(const std::string& text) {
    std::string field;
    for (const char letter : text + '\0') field += std::string{letter, 0};
    return field;
}

struct ScriptFile : testing::Test {
    void SetUp() override {
        OpenLanguage();
        RegisterTestEffects();
        RegisterDeliveredPlugIns();
        ASSERT_EQ(TarvexKrn_InitFileManager(manager.Out(), PROGRAM_NAME, FALSE, 0, 0), S_OK);
        program.fileIO = manager.Get();
        ASSERT_EQ(manager->GetRendererClassByID(renderer.Out(), Mpeg), S_OK);
        QvErrorHandler_DetailsInit();
    }
    void TearDown() override {
        renderer.Reset();
        program.fileIO = nullptr;
        manager->Uninitialize();
        CloseLanguage();
    }

    static ComPtr<ScriptDocument> New() {
        auto script = ComPtr<ScriptDocument>::Adopt(Script_Create());
        script->output.format = Mpeg;
        script->output.templateName = "Default";
        MetaField_BuildList(script->metadata, Mpeg);
        return script;
    }
    std::string Save(const ComPtr<ScriptDocument>& script) {
        EXPECT_EQ(Script_WriteFile(script.Get(), folder.Path("a.tvs")), S_OK);
        return folder.Read("a.tvs");
    }
    HRESULT Open(const std::string& bytes, ComPtr<ScriptDocument>* script = nullptr) {
        folder.Write("b.tvs", bytes);
        auto read = ComPtr<ScriptDocument>::Adopt(Script_Create());
        const HRESULT hr = Script_ReadFile(read.Get(), folder.Path("b.tvs"));
        if (script) *script = std::move(read);
        return hr;
    }
    /// A template of the user's own, which differs from the built-in one.
    void KeepTemplate(const char16_t* name, LONG width) {
        QVRENDER_SETTINGS* settings = nullptr;
        manager->ApplyTemplate(renderer.Get(), "SVCD PAL", nullptr);
        ASSERT_EQ(renderer->GetSettings(&settings), S_OK);
        lstrcpynW(settings->name, name, MAX_PATH);
        settings->video->format->biWidth = width;
        renderer->SetSettings(settings);
        renderer->FreeSettings(settings);
        ASSERT_EQ(manager->SaveTemplate(renderer.Get(), nullptr, 0), S_OK);
    }
    LONG WidthOf(const char* name) {
        QVRENDER_SETTINGS* settings = nullptr;
        if (FAILED(manager->ApplyTemplate(renderer.Get(), name, nullptr))) return 0;
        renderer->GetSettings(&settings);
        const LONG width = settings->video->format->biWidth;
        renderer->FreeSettings(settings);
        return width;
    }

    const TestFolder folder;
    ComPtr<IQvFileIOManager> manager;
    ComPtr<IQvRenderFileClass> renderer;
};

TEST_F(ScriptFile, KeepsSettingsWhoseTemplateCantBeRead) {
    KeepTemplate(u"mine", 400);
    auto script = New();
    script->output.templateName = "mine";
    const std::string saved = Save(script);
    for (const auto& entry : std::filesystem::recursive_directory_iterator(DataFolder() + "/File Templates"))
        if (entry.path().filename() == "mine.qvt") std::filesystem::resize_file(entry.path(), 1);
    EXPECT_EQ(WidthOf("mine"), 0);
    EXPECT_EQ(Script_WriteFile(script.Get(), folder.Path("a.tvs")), QV_E_READ);
    EXPECT_TRUE(folder.Read("a.tvs") == saved);
    EXPECT_EQ(Open(saved, &script), S_OK);
    EXPECT_EQ(script->output.templateName, "(Untitled)");
    EXPECT_EQ(WidthOf("(Untitled)"), 400);
}

TEST_F(ScriptFile, OpensWithItsSettingsWhileTheHomeDiskIsFull) {
    for (const char16_t* name : {u"(Untitled)", u"from elsewhere"}) {
        KeepTemplate(name, 400);
        auto script = New();
        script->output.templateName = FromWide(name);
        Save(script);
        ASSERT_EQ(manager->DeleteTemplate(renderer.Get(), FromWide(name).c_str()), S_OK);
        {
            const FullDisk disk(0);
            EXPECT_EQ(Script_ReadFile(script.Get(), folder.Path("a.tvs")), S_OK);
        }
        EXPECT_EQ(script->output.templateName, "(Untitled)");
        EXPECT_EQ(WidthOf("(Untitled)"), 400);
        LONG index = 0;
        EXPECT_TRUE(SUCCEEDED(manager->ApplyTemplate(renderer.Get(), "(Untitled)", &index))) << "the list shows it";
        manager->DeleteTemplate(renderer.Get(), "(Untitled)");
    }
}

TEST_F(ScriptFile, HoldsAllAndDoesTheSameElsewhere) {
    KeepTemplate(u"Müllers 映画", 400);
    const auto script = New();
    script->output.destinationFolder = "C:\\Filme für Oma\\映画";
    script->output.appendedText = " – fertig 完";
    script->output.keepsName = false;
    script->output.keepsSubFolders = true;
    script->output.templateName = "Müllers 映画";
    std::string comment(1000, 'c');
    comment += "é";
    for (MetadataField& field : script->metadata)
        if (field.id == Comment) field.value = comment, field.isEnabled = true;
    for (const CLSID& effect : {AddOneClass, HoldBackClass, LoudestClass})
        ASSERT_EQ(FxChain_AddPlugin(script.Get(), &script->effects, effect, 9), S_OK);
    FxChain_SetPluginBypass(&script->effects, 1, TRUE);
    const std::string file = Save(script);

    std::string order;
    for (const auto& [id, data] : Split(file)) {
        order += id + ' ';
        const std::size_t expected = id == "SHDR"   ? 32 + 2 * NumberAt(data, 12) + 2 * NumberAt(data, 16)
                                     : id == "TKFX" ? 268 + NumberAt(data, 264)
                                     : id == "RNDR" ? 20 + NumberAt(data, 16)
                                                    : data.size();
        EXPECT_EQ(data.size(), expected) << id;
        EXPECT_TRUE(id != "TKFX" || NumberAt(data, 0) == 268) << "or nobody else reads it";
    }
    EXPECT_EQ(order, "SHDR TRCK  AUD TKFX TKFX TKFX RNDR META ");

    ASSERT_EQ(manager->DeleteTemplate(renderer.Get(), "Müllers 映画"), S_OK);
    ComPtr<ScriptDocument> opened;
    ASSERT_EQ(Open(file, &opened), S_OK);
    EXPECT_EQ(opened->output.destinationFolder, "C:\\Filme für Oma\\映画\\");
    EXPECT_EQ(opened->output.appendedText, " – fertig 完");
    EXPECT_TRUE(opened->output.keepsSubFolders && !opened->output.keepsName && !opened->output.usesSourceFolder);
    EXPECT_EQ(FxChain_Copy(&opened->effects).size(), 3u);
    EXPECT_TRUE(FxChain_IsPluginBypassed(&opened->effects, 1));
    EXPECT_EQ(WidthOf("Müllers 映画"), 400);
    EXPECT_STREQ(preferences.outputTemplate, "Müllers 映画");
    EXPECT_TRUE(Save(opened) == file);

    // Whoever has a template of that name keeps it.
    KeepTemplate(u"MÜLLERS 映画", 480);
    ASSERT_EQ(Open(file), S_OK);
    EXPECT_EQ(WidthOf("Müllers 映画"), 480);
}

TEST_F(ScriptFile, BringsItsTemplateAnewWhenThatWasCorrected) {
    std::string files[2];
    for (const LONG width : {400, 480}) {
        KeepTemplate(u"lesson", width);
        const auto script = New();
        script->output.templateName = "lesson";
        files[width == 480] = Save(script);
    }
    ASSERT_EQ(manager->DeleteTemplate(renderer.Get(), "lesson"), S_OK);
    for (const int file : {0, 0, 1, 0}) {
        ASSERT_EQ(Open(files[file]), S_OK);
        EXPECT_EQ(WidthOf("lesson"), file ? 480 : 400);
    }
    const auto first = New();
    first->output.templateName = "lesson";
    first->templateSettings = Render_CopyTemplate(manager.Get(), Mpeg, "lesson");
    ASSERT_EQ(Open(files[1]), S_OK);
    EXPECT_TRUE(Save(first) == files[0]) << "a window goes on with its own while another one opens scripts";
    ASSERT_EQ(Open(files[1]), S_OK);
    EXPECT_EQ(WidthOf("lesson"), 480);
    KeepTemplate(u"lesson", 320);
    ASSERT_EQ(Open(files[1]), S_OK);
    Script_Copy(first.Get());
    EXPECT_EQ(WidthOf("lesson"), 320) << "the user has saved it since";
}

TEST_F(ScriptFile, BringsItsTemplateBackWithSoundAfterASilentFilm) {
    const auto script = New();
    script->output.format = QuickTime;
    script->output.templateName = "lesson";
    ASSERT_EQ(manager->GetRendererClassByID(renderer.Out(), QuickTime), S_OK);
    KeepTemplate(u"lesson", 400);
    script->templateSettings = Render_CopyTemplate(manager.Get(), QuickTime, "lesson");
    ASSERT_EQ(manager->DeleteTemplate(renderer.Get(), "lesson"), S_OK);
    const UsualSource film;
    manager->SetRendererSourceFormat(renderer->GetIndex(), &film.audio, 0, nullptr, &film.video, 1, &film.videoExtra,
                                     0);
    Script_Copy(script.Get());
    QVRENDER_SETTINGS* settings = nullptr;
    ASSERT_TRUE(SUCCEEDED(manager->ApplyTemplate(renderer.Get(), "lesson", nullptr)));
    ASSERT_EQ(renderer->GetSettings(&settings), S_OK);
    EXPECT_EQ(settings->audio->value, 1u);
    renderer->FreeSettings(settings);
}

TEST_F(ScriptFile, SavesInTheHomeOfWhoeverHasIt) {
    const std::string before = getenv("HOME");
    setenv("HOME", folder.Native("homes/ben/").c_str(), 1);
    const auto folderOf = [&](const std::string& path) {
        const auto script = New();
        script->output.destinationFolder = path;
        ComPtr<ScriptDocument> opened;
        EXPECT_EQ(Open(Save(script), &opened), S_OK);
        return opened->output.destinationFolder;
    };
    std::filesystem::create_directories(folder.Native("homes/carl"));
    EXPECT_EQ(folderOf(folder.Path("homes\\anna\\Films")), folder.Path("homes\\ben\\Films\\"));
    for (const char* other : {"homes\\carl\\Films\\", "homes\\ben\\Films\\", "homes\\", "stick\\anna\\Films\\"})
        EXPECT_EQ(folderOf(folder.Path(other)), folder.Path(other));
    std::filesystem::create_directories(folder.Native("homes/carl/For all"));
    std::filesystem::permissions(folder.Native("homes/carl"), std::filesystem::perms{0555});
    static_cast<void>(!chown(folder.Native("homes/carl").c_str(), 1, 1));  // the tests may be run by root
    EXPECT_EQ(folderOf(folder.Path("homes\\carl\\Films\\")), folder.Path("homes\\ben\\Films\\"))
        << "only somebody else may write there";
    EXPECT_EQ(folderOf(folder.Path("homes\\carl\\For all\\")), folder.Path("homes\\carl\\For all\\"));
    std::filesystem::permissions(folder.Native("homes/carl"), std::filesystem::perms{0755});
    setenv("HOME", "/usr/ben", 1);
    EXPECT_EQ(folderOf("C:\\usr\\share\\Films\\"), "C:\\usr\\share\\Films\\") << "is nobody's home";
    setenv("HOME", "/root", 1);
    EXPECT_EQ(folderOf("C:\\disk that is away\\Films"), "C:\\disk that is away\\Films\\");
    setenv("HOME", before.c_str(), 1);
}

TEST_F(ScriptFile, OpensAsOtherWritersMakeIt) {
    Chunks chunks = Split(Save(New()));
    std::string settings = Number(32) + Number(1) + std::string{1, 0, 0, 0} + Number(10) + Number(4);
    settings += std::string(12, '\0') + WideField("D:\\M\xFCll\\\\") + WideField("\\./");
    std::erase_if(chunks, [](const auto& chunk) { return chunk.first == "META"; });
    chunks.front().second = settings;
    chunks.insert(chunks.begin() + 1, {"odd ", "abc"});
    chunks.insert(chunks.begin(), {"JUNK", "12345"});
    ComPtr<ScriptDocument> opened;
    ASSERT_EQ(Open(Join(chunks), &opened), S_OK);
    EXPECT_EQ(opened->output.destinationFolder, "D:\\Müll\\\\");
    EXPECT_EQ(Render_MakeDestPath(opened->output, "C:\\film.mpg", ".wmv"),
              opened->output.destinationFolder + FromNativePath("film\\._.wmv"))
        << "the text leads out of no folder";
    EXPECT_EQ(opened->output.templateName, "Default");
    EXPECT_FALSE(opened->metadata.empty());

    // A format that isn't there any more is the reason, and not the script.
    std::string& format =
        std::find_if(chunks.begin(), chunks.end(), [](const auto& chunk) { return chunk.first == "RNDR"; })->second;
    ++format[0];
    EXPECT_EQ(Open(Join(chunks)), CONVERT_E_NOFORMAT);

    // Without a format the script has that of any new one, and new ones stay as they were.
    lstrcpyn(preferences.outputTemplate, "mine", sizeof preferences.outputTemplate);
    std::erase_if(chunks, [](const auto& chunk) { return chunk.first == "RNDR"; });
    EXPECT_EQ(Open(Join(chunks), &opened), S_OK);
    EXPECT_EQ(opened->output.templateName, "mine");
    EXPECT_STREQ(preferences.outputTemplate, "mine");
    EXPECT_EQ(Open(Join({})), S_FALSE);
}

TEST_F(ScriptFile, CarriesEffectsThatAreNotInstalled) {
    const auto script = New();
    for (const CLSID& effect : {AddOneClass, HoldBackClass, LoudestClass})
        ASSERT_EQ(FxChain_AddPlugin(script.Get(), &script->effects, effect, 9), S_OK);
    std::string file = Save(script);
    const std::string installed(reinterpret_cast<const char*>(&HoldBackClass), sizeof HoldBackClass);
    file.replace(file.find(installed), sizeof MissingClass, reinterpret_cast<const char*>(&MissingClass),
                 sizeof MissingClass);
    ComPtr<ScriptDocument> opened;
    ASSERT_EQ(Open(file, &opened), S_OK);
    EXPECT_EQ(QvErrorHandler_GetLastError(), QV_E_NOPLUGIN);
    ASSERT_EQ(opened->effects.entries.size(), 2u);
    EXPECT_EQ(opened->effects.entries[1].classId, LoudestClass);
    EXPECT_TRUE(Save(opened) == file);
    FxChain_MovePlugin(&opened->effects, 0, 1);
    EXPECT_EQ(Save(opened).find("TKFX"), file.find("TKFX"));
    EXPECT_LT(Save(opened).size(), file.size());
}

TEST_F(ScriptFile, TellsOfEffectsThatLostTheirSettings) {
    const auto script = New();
    ASSERT_EQ(FxChain_AddPlugin(script.Get(), &script->effects, AddOneClass, 9), S_OK);
    script->effects.entries[0].name = "Louder";
    std::string file = Save(script);
    file.replace(file.find("RNDR") - sizeof(DWORD), sizeof(DWORD), Number(0xFFFFFFFF));
    ComPtr<ScriptDocument> opened;
    ASSERT_EQ(Open(file, &opened), S_OK);
    EXPECT_EQ(QvErrorHandler_GetLastError(), HRESULT{0x0004E009});
    ASSERT_EQ(opened->effects.entries.size(), 1u);
    EXPECT_EQ(opened->effects.entries[0].name, "") << "the list names what the effect has";
}

TEST_F(ScriptFile, DamagedOnesAreRefusedOrOpenAndHarmNothing) {
    const auto script = New();
    script->output.destinationFolder = "C:\\films";
    ASSERT_EQ(FxChain_AddPlugin(script.Get(), &script->effects, AddOneClass, 9), S_OK);
    const std::string file = Save(script);
    KeepTemplate(u"mine", 400);
    LONG templates = 0;
    manager->GetTemplateCount(renderer->GetIndex(), &templates);
    const auto open = [&](const std::string& bytes, const std::string& what) {
        lstrcpyn(preferences.outputTemplate, "mine", sizeof preferences.outputTemplate);
        const std::clock_t start = std::clock();
        const HRESULT hr = Open(bytes);
        EXPECT_LT(std::clock() - start, CLOCKS_PER_SEC) << what;
        EXPECT_TRUE(SUCCEEDED(hr) || std::strcmp(preferences.outputTemplate, "mine") == 0) << what;
        QvErrorHandler_DetailsInit();
        return hr;
    };
    for (std::size_t size = 0; size < file.size(); ++size)
        EXPECT_EQ(open(file.substr(0, size), "cut"), QV_E_READ) << size;
    for (std::size_t at = 0; at + 4 <= file.size(); at += 4)
        if (NumberAt(file, at))  // not the room behind short texts
            for (const DWORD value : {0u, 1u, 0x7FFFFFFFu, 0xFFFFFFFFu})
                open(std::string(file).replace(at, 4, Number(value)), std::to_string(at));
    std::mt19937 random(1);
    for (int round = 0; round < 300; ++round) {
        std::string damaged = file;
        for (int i = 0; i < 3; ++i) damaged[random() % damaged.size()] = static_cast<char>(random());
        open(damaged, "random");
    }
    EXPECT_EQ(WidthOf("mine"), 400);
}

TEST_F(ScriptFile, SavingNeverCostsTheOldOne) {
    const auto script = New();
    const std::string before = Save(script);
    {
        const FullDisk disk(100);
        EXPECT_EQ(Script_WriteFile(script.Get(), folder.Path("a.tvs")), QV_E_DISKFULL);
    }
    EXPECT_EQ(Script_WriteFile(script.Get(), folder.Path(std::string(252, 'n') + ".tvs")), QV_E_FILENAME);
    script->output.format = MissingClass;
    EXPECT_TRUE(FAILED(Script_WriteFile(script.Get(), folder.Path("a.tvs"))));
    script->output.format = Mpeg;
    script->output.destinationFolder = "C:\\" + std::string(257, 'f');
    EXPECT_EQ(Script_WriteFile(script.Get(), folder.Path("a.tvs")), QV_E_FILENAME);
    EXPECT_TRUE(folder.Read("a.tvs") == before);
    script->output.destinationFolder = "C:\\films";
    script->output.templateName = "gone";
    Save(script);
    EXPECT_EQ(script->output.templateName, "Default");
}

/// Saves one script after the other under one name, until it is killed.
const ChildRole saver("script-saver", [](const std::vector<std::string>& arguments) {
    OpenLanguage();
    RegisterDeliveredPlugIns();
    if (FAILED(TarvexKrn_InitFileManager(&program.fileIO, PROGRAM_NAME, FALSE, 0, 0))) return 1;
    const auto script = ComPtr<ScriptDocument>::Adopt(Script_CreateUsual());
    for (std::size_t length = 0;; length = (length + 1) % 200) {
        script->output.appendedText.assign(length, 'a');
        if (FAILED(Script_WriteFile(script.Get(), arguments[0]))) return 2;
    }
});

TEST_F(ScriptFile, KilledAtAnyMomentAWholeScriptIsThere) {
    std::mt19937 random(3);
    for (int round = 0; round < 8; ++round) {
        folder.Write("a.tvs", "old");
        RunAndKill("script-saver", '"' + folder.Path("a.tvs") + '"', [&] {
            Await([&] { return folder.Read("a.tvs") != "old"; });
            std::this_thread::sleep_for(std::chrono::microseconds(random() % 20000));
        });
        ASSERT_EQ(Open(folder.Read("a.tvs")), S_OK) << round;
    }
}

TEST(RiffStream, SizesFollowWhatIsWrittenLater) {
    ComPtr<IStream> stream;
    ASSERT_EQ(CreateStreamOnHGlobal(nullptr, TRUE, stream.Out()), S_OK);
    RiffStream_WriteFormHeader(stream.Get(), FourCC("TEST"), 0);
    RiffStream_WriteChunkHeader(stream.Get(), FourCC("1st "), 1);
    RiffStream_Write(stream.Get(), "x", 1);
    RiffStream_WriteChunkHeader(stream.Get(), FourCC("2nd "), 0);
    const LONGLONG second = RiffStream_ChunkStart(stream.Get());
    RiffStream_Write(stream.Get(), "abc", 3);
    EXPECT_EQ(RiffStream_AddToChunkSize(stream.Get(), second, 1), S_OK);
    EXPECT_EQ(RiffStream_AddToChunkSizeById(stream.Get(), FourCC("2nd "), 2), S_OK);
    DWORD type = 0, size = 0;
    EXPECT_EQ(RiffStream_ReadFormHeader(stream.Get(), &type, &size), S_OK);
    EXPECT_EQ(size, 4u + 9 + 11);
    EXPECT_EQ(RiffStream_FindChunk(stream.Get(), FourCC("2nd "), &size), S_OK);
    EXPECT_EQ(size, 3u);
    EXPECT_EQ(RiffStream_FindChunk(stream.Get(), FourCC("3rd "), &size), S_FALSE);
}

}  // namespace
