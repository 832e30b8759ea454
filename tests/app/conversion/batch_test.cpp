#include "app/conversion/batch.h"

#include <gmock/gmock.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <filesystem>
#include <mutex>
#include <thread>

#include "app/background.h"
#include "app/conversion/errors.h"
#include "app/conversion/job/engine.h"
#include "app/conversion/list/add_files.h"
#include "app/conversion/list/open_list.h"
#include "app/conversion/list/queue.h"
#include "app/conversion/list/refresh_file.h"
#include "app/preferences.h"
#include "app/shell/frame/frame.h"
#include "app/shell/main_loop.h"
#include "kernel/ui/msgbox.h"
#include "platform/base/module.h"
#include "platform/base/thread.h"
#include "platform/window/headless.h"
#include "tests/app/conversion/fake_plugin.h"
#include "tests/app/shell/open_program.h"
#include "tests/support/await.h"
#include "tests/support/test_folder.h"
#include "tests/support/threads.h"

using ::testing::ElementsAre;
using ::testing::EndsWith;
using ::testing::HasSubstr;
using ::testing::IsEmpty;
using ::testing::StartsWith;
using ::testing::UnorderedElementsAre;

namespace {

std::vector<std::string> boxes;

/// Conversions in the real frame, with the pane that shows their files and without any.
struct Conversion : testing::TestWithParam<bool> {
    void SetUp() override {
        OpenProgram();
        program.fileIO = manager.Get();
        Convert_AddErrorTexts();
        ASSERT_TRUE(BgOp_Init());
        program.script = Script_Create();
        program.script->output = {.usesSourceFolder = true};
        ASSERT_NE(Frame_Create(program.instance), nullptr);
        MediaPool_Sort() = {};
        boxes.clear();
        QvMsgBoxSetNoUIHook([](LPCSTR text) { boxes.emplace_back(text); });
        if (!GetParam()) DestroyWindow(Frame_FindPaneById(program.frameState, PANE_FILES)->window);
        ASSERT_EQ(Frame_FindPaneById(program.frameState, PANE_FILES) != nullptr, GetParam());
        ASSERT_EQ(Engine_Create(&program.engine, manager.Get(), 0, program.frame, ENGINE_MESSAGE), S_OK);
    }
    void TearDown() override {
        isLongFilmDone = true;
        std::vector<MediaFileRecord*> records;
        for (const auto& [path, entry] : MediaCache_Get()) records.push_back(entry.record.get());
        Queue_RemoveRecords(records);
        Frame_Close(program.frameState);
        App_MessageLoop();
        Frame_Destroy(program.instance);
        EXPECT_TRUE(BgOp_Shutdown());
        Script_Release(program.script);
        MediaPool_Items().clear();
        QvMsgBoxSetAppData(nullptr, nullptr, "");
        CloseProgram();
    }

    /// The program's main loop, until something has come about.
    static void ServeUntil(const std::function<bool()>& hasHappened) {
        for (MSG message; !hasHappened() && GetMessage(&message, nullptr, 0, 0) > 0;) {
            DispatchMessage(&message);
            Frame_FlushChanges(false);
        }
    }
    void Add(const std::vector<std::string>& names) const {
        std::vector<std::string> paths;
        for (const std::string& name : names) {
            folder.Write(name, "source");
            paths.push_back(folder.Path(name));
        }
        AddFilesInBackground(paths);
        ServeUntil([] { return !BgOp_IsBusy(); });
    }
    static void Convert() {
        ASSERT_EQ(Batch_Start(program.script), S_OK);
        ServeUntil([] { return !Batch_IsRunning(); });
    }

    ConversionItem* Item(const std::string& name) const {
        for (const auto& item : MediaPool_Items())
            if (item->record && item->record->path == folder.Path(name)) return item.get();
        return nullptr;
    }
    /// Name, number in the queue and status of each row.
    static std::vector<std::string> Rows() {
        std::vector<std::string> rows;
        for (const auto& item : MediaPool_Items())
            rows.push_back(Item_GetColumnText(*item, COLUMN_NAME) + ' ' + Item_GetColumnText(*item, COLUMN_ORDER) +
                           ' ' + item->statusText);
        return rows;
    }
    std::vector<std::string> Names() const {
        std::vector<std::string> names;
        for (const auto& entry : std::filesystem::directory_iterator(folder.Native()))
            names.push_back(entry.path().filename());
        return names;
    }

    /// One film goes on until the test lets it end.
    void MakeLong(const std::string& name) {
        isLongFilmDone = false;
        manager->format.render = [this, path = folder.Path(name)](const std::string& source, const std::string& target,
                                                                  IQvRenderSink* sink) {
            Note(source);
            if (source == path) {
                sink->BeginPass(nullptr, 1000);
                while (!isLongFilmDone) {
                    if (const HRESULT hr = sink->Progress(1); FAILED(hr)) return hr;
                    Sleep(1);
                }
            }
            return FakeFormat::Write(source, target, sink);
        };
    }
    void StartLong(const std::string& name) {
        MakeLong(name);
        ASSERT_EQ(Batch_Start(program.script), S_OK);
        ServeUntil([&] { return Item(name)->status == ItemStatus::Converting; });
    }
    static void ServeToTheEnd() {
        ServeUntil([] { return !Batch_IsRunning(); });
    }
    void Note(const std::string& source) {
        std::lock_guard guard(lock);
        converted.push_back(source.substr(source.rfind('\\') + 1));
    }

    const TestFolder folder;
    const ComPtr<FakeManager> manager = ComPtr<FakeManager>::Adopt(new FakeManager);
    std::atomic<bool> isLongFilmDone = true;
    Lock lock;
    std::vector<std::string> converted;
};

INSTANTIATE_TEST_SUITE_P(Panes, Conversion, testing::Bool(),
                         [](const auto& test) { return test.param ? "WithTheList" : "WithoutPanes"; });

}  // namespace

/// In place of the system's: FTP servers that a desktop has mounted give files from start to end only.
extern "C" off_t lseek(int file, off_t offset, int origin) {
    std::error_code error;
    const std::filesystem::path path = std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(file), error);
    if (path.filename() == "damaged by ftp.in") return errno = ESPIPE, -1;
    return syscall(SYS_lseek, file, offset, origin);
}

TEST_P(Conversion, TakesTheFilesInTheirOrderAndThoseThatJoin) {
    EXPECT_EQ(Batch_Start(program.script), S_FALSE);
    Add({"b.in", "a.in", "c.in"});
    EXPECT_THAT(Rows(), ElementsAre("a.in 2 ", "b.in 1 ", "c.in 3 "));
    StartLong("b.in");
    Queue_ResetAll();
    EXPECT_THAT(Rows(), ElementsAre("a.in 1 ", "b.in   0% Converted", "c.in 2 "));
    Add({"d.in"});
    MediaPool_Sort().Set(COLUMN_ORDER, true);
    MediaPool_SortItems();
    EXPECT_EQ(Queue_MoveItems(0, {Item("c.in")->record}), S_OK);
    isLongFilmDone = true;
    ServeToTheEnd();
    EXPECT_THAT(converted, ElementsAre("b.in", "c.in", "a.in", "d.in"));
    EXPECT_THAT(Batch_Progress().text, StartsWith("All files processed on"));
    EXPECT_EQ(folder.Read("a.out"), "film of " + folder.Path("a.in"));
    EXPECT_EQ(Item("a.in")->outputPath, folder.Path("a.out"));
    for (const auto& item : MediaPool_Items()) EXPECT_EQ(item->status, ItemStatus::Complete);
    EXPECT_EQ(Batch_Start(program.script), S_FALSE);
    EXPECT_THAT(Batch_Progress().text, HasSubstr("Reset All")) << "how to convert them again";
    Queue_ResetAll();
    EXPECT_THAT(Batch_Progress().text, IsEmpty()) << "they wait now";
}

TEST_P(Conversion, AFileThatJoinsWhenTheLastJobHasEndedIsConvertedToo) {
    static WNDPROC frameProcedure;
    static std::string late;
    Add({"a.in"});
    folder.Write("b.in", "source");
    late = folder.Path("b.in");
    const auto addLate = [](HWND window, UINT message, WPARAM wParam, LPARAM lParam) -> LRESULT {
        if (message == ENGINE_MESSAGE && wParam == ENGINE_BATCHDONE && !late.empty()) {
            std::unique_ptr<MediaFileRecord> record;
            MediaFileRecord* added = nullptr;
            MediaFile_Create(std::exchange(late, {}), 0, 0, &record);
            record->details = Item_Describe(*record);
            MediaCache_AddFile(std::move(record), &added);
            MediaCache_AddRefRecord(*added);
            Queue_Join(*added);
            NoteChange(CHANGE_FILES);
        }
        return CallWindowProc(frameProcedure, window, message, wParam, lParam);
    };
    frameProcedure = reinterpret_cast<WNDPROC>(
        SetWindowLong(program.frame, GWL_WNDPROC, reinterpret_cast<LONG_PTR>(static_cast<WNDPROC>(addLate))));
    Convert();
    EXPECT_THAT(Rows(), ElementsAre("a.in   Complete", "b.in   Complete"));
    EXPECT_THAT(Batch_Progress().text, StartsWith("All files processed on"));
    Add({"c.in"});
    EXPECT_THAT(Batch_Progress().text, IsEmpty()) << "it came too late, and waits";
}

TEST_P(Conversion, WaitsForFilesThatAreStillBeingOpenedUnlessItIsStopped) {
    static std::atomic<bool> isHeld;
    struct SlowDisk final : BgOp {
        HRESULT Run(int phase) override {
            while (phase == 0 && isHeld) Sleep(1);
            return S_OK;
        }
    };
    Add({"a.in"});
    // The results lie in the folder that is being opened, and could be opened themselves.
    std::filesystem::create_directories(folder.Native("films/results"));
    folder.Write("films/b.in", "source");
    program.script->output = {.destinationFolder = folder.Path("films") + "\\results"};
    manager->format.render = [](const std::string& source, const std::string& target, IQvRenderSink* sink) {
        return FakeFormat::Write(source, target + ".in", sink);
    };
    isHeld = true;
    BgOp_Enqueue(new SlowDisk);
    AddFilesInBackground({folder.Path("films")});
    ASSERT_EQ(Batch_Start(program.script), S_OK);
    ServeUntil([&] { return Item("a.in")->status == ItemStatus::Complete; });
    Batch_Stop();
    ServeToTheEnd();
    ASSERT_EQ(Batch_Start(program.script), S_OK) << "though none of those in the list waits";
    isHeld = false;
    ServeToTheEnd();
    EXPECT_THAT(Rows(), ElementsAre("a.in   Complete", "b.in   Complete"));
    EXPECT_TRUE(folder.Has("films/results/a.out.in"));
}

TEST_P(Conversion, StopsAfterTheCurrentFileAndGoesOnLater) {
    Add({"a.in", "b.in", "c.in", "d.in"});
    std::filesystem::remove(folder.Native("a.in"));
    StartLong("b.in");
    Batch_StopAfterFile();
    EXPECT_EQ(Batch_Progress().text, "Waiting to Stop");
    isLongFilmDone = true;
    ServeToTheEnd();
    EXPECT_THAT(Rows(), ElementsAre(StartsWith("a.in   The"), "b.in   Complete", "c.in 1 ", "d.in 2 "));
    EXPECT_THAT(Batch_Progress().text, AllOf(StartsWith("Processing stopped on"), HasSubstr("3 files remaining")));
    Convert();
    EXPECT_THAT(converted, ElementsAre("b.in", "c.in", "d.in"));
}

TEST_P(Conversion, StopsAtOnceAndBeginsWithThatFileAgain) {
    Add({"a.in", "b.in"});
    StartLong("a.in");
    Batch_Stop();
    ServeToTheEnd();
    EXPECT_THAT(Rows(), ElementsAre("a.in 1 ", "b.in 2 "));
    EXPECT_THAT(Names(), UnorderedElementsAre("a.in", "b.in"));
    isLongFilmDone = true;
    Convert();
    EXPECT_THAT(converted, ElementsAre("a.in", "a.in", "b.in"));
    EXPECT_THAT(Rows(), ElementsAre("a.in   Complete", "b.in   Complete"));
}

TEST_P(Conversion, TheRunningFileCanBeRemoved) {
    Add({"a.in", "b.in", "c.in"});
    StartLong("a.in");
    EXPECT_EQ(Queue_RemoveRecords({Item("a.in")->record, Item("b.in")->record}), S_OK);
    ServeUntil([] { return MediaPool_Items().size() == 1; });
    isLongFilmDone = true;
    ServeToTheEnd();
    EXPECT_THAT(Rows(), ElementsAre("c.in   Complete"));
    EXPECT_THAT(converted, ElementsAre("a.in", "c.in"));
}

TEST_P(Conversion, TheOthersMoveUpWhereFilesWereRemoved) {
    Add({"a.in", "b.in", "c.in", "d.in", "e.in"});
    EXPECT_EQ(Queue_RemoveRecords({Item("d.in")->record, Item("b.in")->record}), S_OK);
    ServeUntil([] { return MediaPool_Items().size() == 3; });
    EXPECT_THAT(Rows(), ElementsAre("a.in 1 ", "c.in 2 ", "e.in 3 "));
}

TEST_P(Conversion, TheScriptIsFreeAfterFilesWereRemoved) {
    Add({"a.in", "b.in"});
    EXPECT_EQ(Queue_RemoveRecords({Item("a.in")->record}), S_OK);
    const TestThread reader([] {
        Script_Lock(program.script, FALSE);
        Script_Unlock(program.script, FALSE);
    });
    EXPECT_EQ(WaitForSingleObject(reader.Handle(), LongTime), WAIT_OBJECT_0);
    Script_Unlock(program.script, TRUE);  // else a failed test would wait for ever
}

TEST_P(Conversion, CompletedFilesLeaveTheListWhenTheUserWantsIt) {
    preferences.removesConverted = TRUE;
    Add({"a.in", "b.in"});
    Convert();
    ServeUntil([] { return MediaPool_Items().empty(); });
    EXPECT_THAT(converted, IsEmpty());
    EXPECT_THAT(Names(), UnorderedElementsAre("a.in", "b.in", "a.out", "b.out"));
}

TEST_P(Conversion, TheProgramEndsDuringAJob) {
    Add({"a.in", "b.in"});
    folder.Write("a.out", "an older film");
    StartLong("a.in");
    SendMessage(program.frame, WM_CLOSE, 0, 0);
    EXPECT_THAT(boxes, ElementsAre(HasSubstr("Would you like to cancel"))) << "nobody agrees";
    EXPECT_TRUE(Batch_IsRunning());
    Frame_Close(program.frameState);
    EXPECT_EQ(program.engine, nullptr);
    EXPECT_FALSE(Batch_IsRunning());
    EXPECT_THAT(converted, ElementsAre("a.in"));
    EXPECT_THAT(Names(), UnorderedElementsAre("a.in", "b.in", "a.out"));
    EXPECT_EQ(folder.Read("a.out"), "an older film");
}

TEST_P(Conversion, EveryFailureSaysWhyAndLeavesNothingBehind) {
    struct Case {
        const char* text;
        decltype(FakeFormat::render) render;
        bool wantsAudio = false;
        HRESULT audio = E_INVALIDARG;
        LPCWSTR missingFile = u"";
    };
    const Case cases[] = {
        {"An Exception has occurred.",
         [](const std::string& source, const std::string& target, IQvRenderSink* sink) -> HRESULT {
             FakeFormat::Know(sink);
             FakeFormat::Write(source, target, sink);
             __builtin_trap();
         }},
        {"Files of this type can't keep their format. Choose another one below \"File format\".",
         [](const auto&...) { return QV_E_NORENDERER; }},
        {"The disk is full. Please free some space and try again.", [](const auto&...) { return QV_E_DISKFULL; }},
        {"A part of the file is missing or damaged. Copy or download it again.",
         [](const auto&...) { return QV_E_SAMPLES; }},
        {"The file was changed while it was converted.",
         [](const std::string& source, const std::string& target, IQvRenderSink* sink) {
             std::ofstream(ToNativePath(source), std::ios::app) << "more";
             return FakeFormat::Write(source, target, sink);
         }},
        {"The file was changed while it was converted.",
         [](const std::string& source, const auto&...) {
             std::ofstream(ToNativePath(source), std::ios::app) << "more";
             return QV_E_READ;
         }},
        {"The file was changed while it was converted.",
         [](const std::string& source, const std::string& target, IQvRenderSink* sink) {
             const std::string path = ToNativePath(source), newer = path + ".newer";
             std::ofstream(newer) << "source with new titles";
             std::filesystem::rename(newer, path);
             return FakeFormat::Write(source, target, sink);
         }},
        {"The file has no audio.", FakeFormat::Write, true},
        {"An error occurred while opening a codec.", FakeFormat::Write, true, QV_E_AUDIOCODEC},
        {"clip.dat is missing. The film keeps its pictures or sound in another file.", FakeFormat::Write, true,
         QV_E_AUDIOCODEC, u"clip.dat"},
    };
    Add({"a.in", "b.in"});
    folder.Write("a.out", "an older film");
    for (const Case& item : cases) {
        manager->format.wantsAudio = item.wantsAudio;
        manager->format.audio = item.audio;
        manager->format.missingFile = item.missingFile;
        manager->format.render = [&](const std::string& source, const std::string& target, IQvRenderSink* sink) {
            return (source.ends_with("a.in") ? item.render : FakeFormat::Write)(source, target, sink);
        };
        Queue_ResetAll();
        Convert();
        EXPECT_EQ(Item("a.in")->statusText, item.text);
        EXPECT_EQ(Item("b.in")->status, item.wantsAudio ? ItemStatus::Error : ItemStatus::Complete) << "goes on";
        EXPECT_THAT(Batch_Progress().text, StartsWith(item.wantsAudio ? "0 files converted and 2 failed on"
                                                                      : "1 file converted and 1 failed on"));
        EXPECT_EQ(folder.Read("a.out"), "an older film");
        EXPECT_THAT(Names(), UnorderedElementsAre("a.in", "a.out", "b.in", "b.out")) << item.text;
    }
    manager->format.wantsAudio = false;
    manager->format.render = FakeFormat::Write;
    Add({"c.in"});
    Convert();
    EXPECT_THAT(Batch_Progress().text, StartsWith("1 file converted and 2 failed on")) << "before it went on";

    AddFilesInBackground({folder.Path("a.in")});
    ServeUntil([] { return !BgOp_IsBusy(); });
    EXPECT_EQ(Item("a.in")->record->order, 1) << "who adds it again wants it tried again";
    EXPECT_EQ(Item("b.in")->status, ItemStatus::Error);
}

TEST_P(Conversion, APreviewLeavesTheFileWaiting) {
    preferences.removesConverted = TRUE;
    Add({"a.in", "b.in"});
    static std::vector<std::string> told;
    told.clear();
    const auto preview = [&] {
        const PreviewRequest request{
            .cookie = Item("b.in")->cookie,
            .length = 1,
            .path = folder.Path("preview"),
            .play = [](const std::string& film) { return told.push_back(film), true; },
            .tellEnd = [](const PreviewEnd& end) { told.push_back(end.isPlayed ? "played" : end.error); }};
        EXPECT_EQ(Batch_StartPreview(program.script, request), S_OK);
        EXPECT_EQ(Batch_StartPreview(program.script, request), E_FAIL) << "one at a time";
    };
    preview();
    ServeToTheEnd();
    manager->format.render = [](const auto&...) { return QV_E_DISKFULL; };
    preview();
    ServeToTheEnd();
    MakeLong("b.in");
    preview();
    ServeUntil([&] { return Item("b.in")->status == ItemStatus::Converting; });
    Batch_Stop();
    ServeToTheEnd();
    EXPECT_THAT(told, ElementsAre(folder.Path("preview.out"), "played",
                                  "The disk is full. Please free some space and try again."));
    EXPECT_THAT(Rows(), ElementsAre("a.in 1 ", "b.in 2 "));
    EXPECT_EQ(Batch_Progress().text, "");
}

TEST_P(Conversion, TheEngineKeepsOnlyItsJobWhenAllAreRemoved) {
    constexpr DWORD Waiting = 1000;
    DWORD job = 0;
    WORD percentage = 0;
    Add({"a.in"});
    EXPECT_TRUE(Engine_IsIdle(program.engine));
    EXPECT_EQ(Engine_GetCurrentJob(program.engine, &job, &percentage), S_FALSE);
    StartLong("a.in");
    EXPECT_FALSE(Engine_IsIdle(program.engine));
    EXPECT_EQ(Engine_GetCurrentJob(program.engine, &job, &percentage), S_OK);
    EXPECT_EQ(job, Item("a.in")->cookie);
    Engine_AddJob(program.engine, {.cookie = Waiting});
    Engine_RemoveAllJobs(program.engine);
    EXPECT_FALSE(Engine_IsWaiting(program.engine, Waiting));
    isLongFilmDone = true;
    ServeUntil([] { return !Batch_IsRunning(); });
    EXPECT_THAT(Names(), UnorderedElementsAre("a.in", "a.out"));
}

TEST_P(Conversion, NobodyChangesTheFormatBetweenItsSettingsAndItsWriter) {
    Add({"a.in"});
    manager->format.steps.clear();
    Convert();
    EXPECT_THAT(manager->format.steps, ElementsAre("FORMATS", "TEMPLATE", "CREATE"));
    manager->format.steps.clear();
    program.script->output.keepsFormat = true;
    Queue_ResetAll();
    Convert();
    EXPECT_THAT(manager->format.steps, ElementsAre("FORMATS", "CREATE"));
}

TEST_P(Conversion, AProtectedFileIsToldAsOne) {
    Add({"other.in", "protected.in"});
    manager->format.render = [](auto&&...) { return E_ACCESSDENIED; };
    Convert();
    ASSERT_EQ(Rows().size(), 2u);
    EXPECT_THAT(Rows()[0], Not(HasSubstr("protected")));
    EXPECT_THAT(Rows()[1], HasSubstr("The file is protected. Files that need a licence can't be converted."));
}

TEST_P(Conversion, FilmsOfADiskThatStillWakesAreAwaited) {
    const std::filesystem::path disk = folder.Native("disk"), asleep = folder.Native("asleep");
    std::filesystem::create_directory(disk);
    folder.Write("disk/a.in", "source");
    AddFilesInBackground({folder.Path("disk\\a.in")});
    ServeUntil([] { return !BgOp_IsBusy(); });
    std::filesystem::rename(disk, asleep);
    std::thread waking([&] {
        Sleep(300);
        std::filesystem::rename(asleep, disk);
    });
    Convert();
    waking.join();
    EXPECT_THAT(Rows(), ElementsAre("a.in   Complete"));
}

TEST_P(Conversion, AFileThatCannotBeReadTellsWhy) {
    Add({"a.in", "b.in"});
    ASSERT_TRUE(DeleteFile(folder.Path("b.in").c_str()));
    const UniqueFile held(
        CreateFile(folder.Path("a.in").c_str(), GENERIC_WRITE, 0, nullptr, OPEN_EXISTING, 0, nullptr));
    Convert();
    EXPECT_THAT(Rows(), ElementsAre(HasSubstr("Another program is using the file"),
                                    HasSubstr("Make sure the file exists and that you have access")));
    AddFilesInBackground({folder.Path("a.in")});
    ServeUntil([] { return !boxes.empty(); });
    EXPECT_THAT(boxes, ElementsAre(HasSubstr("Another program is using the file")));
}

TEST_P(Conversion, AFolderForResultsThatWentAwayIsNotMadeAnew) {
    Add({"a.in", "b.in"});
    program.script->output.usesSourceFolder = false;
    program.script->output.destinationFolder = folder.Path("disk");
    std::filesystem::create_directory(folder.Native("disk"));
    manager->format.render = [this](auto&&...) {
        std::filesystem::remove_all(folder.Native("disk"));
        return E_ACCESSDENIED;
    };
    Convert();
    EXPECT_THAT(Rows(), Contains(HasSubstr("The folder for the results is gone")));
    EXPECT_FALSE(std::filesystem::exists(folder.Native("disk")));
}

/// Desktops mount it in the session's folder, by another name on the next day. A folder made there would lie in memory.
TEST_P(Conversion, AFolderOfAnotherComputerIsNotOfferedToBeMade) {
    Add({"a.in"});
    const char* const session = getenv("XDG_RUNTIME_DIR");
    const std::string before = session ? session : "";
    setenv("XDG_RUNTIME_DIR", folder.Native().c_str(), 1);
    for (const std::string& gone : {TypedPath("smb://nas/films"), folder.Path("kio-fuse-AbCdEf/smb/nas/films")}) {
        boxes.clear();
        program.script->output = {.destinationFolder = gone};
        EXPECT_NE(Batch_Start(program.script), S_OK);
        EXPECT_THAT(boxes, ElementsAre(HasSubstr("is on another computer"))) << gone;
    }
    session ? setenv("XDG_RUNTIME_DIR", before.c_str(), 1) : unsetenv("XDG_RUNTIME_DIR");
}

TEST_P(Conversion, FilmsFollowTheirFolderWhenItIsRenamed) {
    Add({"a.in", "b.in"});
    program.script->output.usesSourceFolder = false;
    program.script->output.destinationFolder = folder.Path("films");
    std::filesystem::create_directory(folder.Native("films"));
    manager->format.render = [&](auto&&... film) {
        if (folder.Has("films")) std::filesystem::rename(folder.Native("films"), folder.Native("holidays"));
        return FakeFormat::Write(film...);
    };
    Convert();
    EXPECT_TRUE(folder.Has("holidays/a.out") && folder.Has("holidays/b.out"));
}

TEST_P(Conversion, FilmsDontFollowTheirFolderIntoTheTrash) {
    Add({"a.in", "b.in"});
    program.script->output.usesSourceFolder = false;
    program.script->output.destinationFolder = folder.Path("films");
    for (const char* name : {"films", "Trash", "Trash/files", "Trash/info"})
        std::filesystem::create_directory(folder.Native(name));
    manager->format.render = [&](auto&&... film) {
        folder.Write("Trash/info/films.trashinfo", "");
        if (folder.Has("films")) std::filesystem::rename(folder.Native("films"), folder.Native("Trash/files/films"));
        return FakeFormat::Write(film...);
    };
    Convert();
    EXPECT_THAT(Rows(), ElementsAre(HasSubstr("error occurred writing"), HasSubstr("folder for the results is gone")));
}

TEST_P(Conversion, OfAFolderEveryFilmIsAddedOrNamed) {
    std::string deep = "folder";
    std::filesystem::create_directory(folder.Native(deep));
    folder.Write(deep + "/a.in", "source");
    folder.Write(deep + "/crashing.in", "source");
    folder.Write(deep + "/damaged.in", "source");
    folder.Write(deep + "/damaged by ftp.in", "source");
    folder.Write(deep + "/foreign.in", "");
    folder.Write(deep + "/foreign so far.in", "half of a cop");
    FILETIME now{};
    GetSystemTimeAsFileTime(&now);
    UniqueFile copy(CreateFile(folder.Path(deep + "/foreign so far.in").c_str(), GENERIC_WRITE, 0, nullptr,
                               OPEN_EXISTING, 0, nullptr));
    ASSERT_TRUE(SetFileTime(copy.get(), nullptr, nullptr, &now));
    copy.reset();
    folder.Write(deep + "/on a busy server.in", "source");
    folder.Write(deep + "/scratched.in", "source");
    folder.Write(deep + "/Camera.MTS", "of a kind that no plug-in reads");
    for (int i = 1; i <= 200; ++i) folder.Write(deep + "/Camera " + std::to_string(i) + ".MTS", "another one");
    folder.Write(deep + "/notes.txt", "text");
    folder.Write(deep + "/notes.i", "text");
    std::filesystem::create_symlink("nowhere", folder.Native(deep + "/notes.exe"));
    folder.Write(deep + "/.hidden.in", "source");
    for (const char* kept : {"/$RECYCLE.BIN", "/lost+found", "/@eaDir"}) {
        std::filesystem::create_directory(folder.Native(deep + kept));
        folder.Write(deep + kept + "/nobody's.in", "source");
    }
    for (int i = 0; i < 3; ++i) {
        for (int letter = 0; letter < 80; ++letter) deep += letter ? "\u3042" : "/";
        std::filesystem::create_directory(folder.Native(deep));
    }
    folder.Write(deep + "/long.in", "source");
    folder.Write(deep + "/long.txt", "text");
    AddFilesInBackground({folder.Path("folder")});
    ServeUntil([&] { return !boxes.empty(); });
    EXPECT_THAT(Rows(), ElementsAre("a.in 1 ", "on a busy server.in 2 "));
    ASSERT_EQ(boxes.size(), 1u);
    EXPECT_THAT(boxes[0], AllOf(HasSubstr("crashing.in could not be opened. An Exception has occurred"),
                                HasSubstr("damaged.in could not be opened. The file is most likely corrupted"),
                                HasSubstr("so far.in could not be opened. The file isn't complete"),
                                HasSubstr("ftp.in could not be opened. Files can't be converted straight from places"),
                                HasSubstr("foreign.in could not be opened. The file is most likely corrupted"),
                                HasSubstr("scratched.in could not be opened. An error occurred reading the file"),
                                HasSubstr("Camera.MTS could not be opened. The file is an unsupported format"),
                                HasSubstr("Camera 200.MTS could not be opened"),
                                HasSubstr("long.in could not be opened. The path of the file is too long")));
    EXPECT_THAT(boxes[0], Not(AnyOf(HasSubstr(".txt"), HasSubstr("notes"))));
}

TEST_P(Conversion, AFolderWhoseDiskGoesWhileItIsReadIsNamed) {
    std::filesystem::create_directories(folder.Native("disk/later"));
    folder.Write("disk/a.in", "source");
    folder.Write("disk/b.in", "source");
    folder.Write("disk/later/film.in", "source");
    manager->format.afterOpening = [this] {
        if (folder.Has("disk")) std::filesystem::rename(folder.Native("disk"), folder.Native("away"));
    };
    AddFilesInBackground({folder.Path("disk")});
    ServeUntil([] { return !boxes.empty(); });
    EXPECT_THAT(
        boxes, ElementsAre(AllOf(HasSubstr("/disk/b.in could not be opened"), HasSubstr("/disk could not be opened"))));
}

TEST_P(Conversion, FoldersBehindLinksAreAddedOnce) {
    for (const char* name : {"disk", "disk/Music", "other"}) std::filesystem::create_directory(folder.Native(name));
    folder.Write("disk/Music/song.in", "source");
    folder.Write("other/film.in", "source");
    std::filesystem::create_symlink(folder.Native("disk/Music"), folder.Native("disk/Links to music"));
    std::filesystem::create_symlink(folder.Native("disk"), folder.Native("disk/Music/back"));
    std::filesystem::create_symlink(folder.Native("other"), folder.Native("disk/Films"));
    folder.Write("beside.in", "source");
    std::filesystem::create_symlink(folder.Native(), folder.Native("disk/z:"));
    AddFilesInBackground({folder.Path("disk")});
    ServeUntil([] { return !BgOp_IsBusy(); });
    EXPECT_THAT(Rows(), UnorderedElementsAre("song.in 1 ", "film.in 2 "));
    AddFilesInBackground({folder.Path(R"(disk\Music\back)")});
    ServeUntil([] { return !BgOp_IsBusy(); });
    EXPECT_THAT(Rows(), UnorderedElementsAre("song.in 1 ", "film.in 2 ", "song.in 3 ", "film.in 4 "));
}

TEST_P(Conversion, TheListSaysWhenAFileIsGoneAndWhenItIsBack) {
    const auto tells = [this] {
        ServeUntil([] { return !BgOp_IsBusy(); });
        const ConversionItem& item = *Item("a.in");
        return item.details->texts[COLUMN_SIZE] + (item.details->lines.empty() ? "" : item.details->lines.front());
    };
    Add({"a.in"});
    const std::string before = tells();
    std::filesystem::remove(folder.Native("a.in"));
    Convert();
    EXPECT_EQ(tells(), "Offline Media File");
    folder.Write("a.in", "source");
    Queue_ResetAll();
    Convert();
    EXPECT_EQ(tells(), before);
    AddFilesInBackground({folder.Path("a.in")});
    EXPECT_EQ(tells(), before);
    EXPECT_THAT(Rows(), ElementsAre("a.in   Complete"));
    folder.Write("a.in", std::string(5000, 'a'));
    AddFilesInBackground({folder.Path("a.in")});
    EXPECT_NE(tells(), before) << "who adds it again wants the new one";
    EXPECT_THAT(Rows(), ElementsAre("a.in 1 ")) << "which isn't converted yet";
    EXPECT_THAT(boxes, IsEmpty());
}

TEST_P(Conversion, WhatABatchHasComeToStaysWhileFailedFilmsAreLookedAt) {
    const auto status = [] {
        std::vector<std::uint32_t> pixels;
        for (int y = 4; y < 18; ++y)
            for (int x = 0; x < 200; ++x) pixels.push_back(user::PixelAt(program.frameState->statusBar, x, y));
        return pixels;
    };
    ShowWindow(program.frame, SW_SHOW);
    Add({"a.in"});
    manager->format.render = [](const auto&...) { return QV_E_READ; };
    Convert();
    ServeUntil([] { return !BgOp_IsBusy(); });
    user::PassTime(1000);
    const auto before = status();

    folder.Write("a.in", "changed");
    std::atomic<bool> hasAnswered = false;
    manager->format.afterOpening = [&] {
        while (!hasAnswered) Sleep(1);
    };
    MediaPool_RefreshFile(folder.Path("a.in"));
    Frame_FlushChanges(false);
    user::PassTime(1000);
    EXPECT_NE(status(), before) << "the slow disk is awaited";
    hasAnswered = true;
    ServeUntil([] { return !BgOp_IsBusy(); });
    user::PassTime(1000);
    EXPECT_EQ(status(), before);
}

TEST_P(Conversion, AFileThatWasStillCopiedWhenItWasAddedIsShownWhole) {
    Add({"a.in"});
    folder.Write("a.in", std::string(5120, 'a'));
    Convert();
    ServeUntil([] { return !BgOp_IsBusy(); });
    EXPECT_EQ(Item_GetColumnText(*Item("a.in"), COLUMN_SIZE), "5.00KB");
}

/// Its rows are looked at behind all that is still being added, and a card may be swapped by then.
TEST_P(Conversion, TheFilmsOfTheNextMemoryCardWaitThoughTheirRowsShowThemAlready) {
    Add({"a.in"});
    Convert();
    folder.Write("a.in", "of the next card");
    MediaPool_RefreshFile(folder.Path("a.in"));
    for (const char* row : {"a.in 1 ", "a.in   Complete"}) {
        AddFilesInBackground({folder.Path("a.in")});
        ServeUntil([] { return !BgOp_IsBusy(); });
        EXPECT_THAT(Rows(), ElementsAre(row));
        if (Item("a.in")->IsWaiting()) Convert();
    }
}

TEST_P(Conversion, AFileWhoseTimeLosesItsFractionIsTheSame) {
    const auto cutTime = [this](const std::string& name) {
        const std::string path = folder.Native(name);
        std::filesystem::last_write_time(path, floor<std::chrono::seconds>(std::filesystem::last_write_time(path)));
    };
    Add({"a.in"});
    manager->format.render = [&](const auto&... arguments) {
        cutTime("a.in");
        return FakeFormat::Write(arguments...);
    };
    Convert();
    EXPECT_THAT(Rows(), ElementsAre("a.in   Complete"));
    cutTime("a.out");
    AddFilesInBackground({folder.Path("a.in")});
    ServeUntil([] { return !BgOp_IsBusy(); });
    EXPECT_THAT(Rows(), ElementsAre("a.in   Complete")) << "added again";
    Queue_ResetAll();
    Convert();
    EXPECT_THAT(Names(), UnorderedElementsAre("a.in", "a.out"));
}

TEST_P(Conversion, WhatLiesBesideFilmsMayBeNamedWithThem) {
    OpenList files;
    for (const char* name : {"a.qvl", "a.in", "a.in.QVKX"}) {
        folder.Write(name, "source");
        OpenList_AddPath(files, folder.Path(name));
    }
    EXPECT_EQ(OpenList_OpenAll(files), S_OK);
    ServeUntil([] { return !BgOp_IsBusy(); });
    EXPECT_THAT(Rows(), ElementsAre("a.in 1 "));
    EXPECT_THAT(boxes, IsEmpty());
    OpenList_OpenPath(folder.Path("a.qvl"));
    ServeUntil([&] { return !boxes.empty(); });
    ASSERT_EQ(boxes.size(), 1u);
    EXPECT_THAT(boxes[0], HasSubstr("a.qvl could not be opened. The file is an unsupported format"));
    std::filesystem::create_directory(folder.Native("b.crd"));
    EXPECT_EQ(OpenList_ClassifyPath(folder.Path("b.crd")), PathKind::Folder);
    folder.Write("no plug-in.so", "text");
    EXPECT_EQ(OpenList_ClassifyPath(folder.Path("no plug-in.so")), PathKind::Unclassified);
}

TEST_P(Conversion, APathHasRoomForAsManyLettersInEveryScript) {
    std::string film;
    for (std::size_t left = MAX_PATH - 1 - folder.Path(".out").size(); left > 0; --left)
        film += left % 75 || film.empty() ? "\u3042" : "/";
    const std::string inside = folder.Native(film.substr(0, film.rfind('/')));
    std::filesystem::create_directories(inside);
    Add({film + ".in"});
    Convert();
    EXPECT_THAT(Rows(), ElementsAre(EndsWith("Complete")));
    EXPECT_TRUE(folder.Has(film + ".out"));

    // It counts as a whole, not as it is typed.
    folder.Write(film + "xx.in", "source");
    const std::filesystem::path before = std::filesystem::current_path();
    std::filesystem::current_path(inside);
    AddFilesInBackground({film.substr(film.rfind('/') + 1) + "xx.in"});
    ServeUntil([&] { return !boxes.empty(); });
    std::filesystem::current_path(before);
    ASSERT_EQ(boxes.size(), 1u);
    EXPECT_THAT(boxes[0], HasSubstr("The path of the file is too long"));
}

TEST_P(Conversion, AResultWhosePathIsTooLongSaysSo) {
    Add({"a.in"});
    program.script->output.usesSourceFolder = false;
    program.script->output.destinationFolder = folder.Path(std::string(MAX_PATH - 4 - folder.Path().size(), 'x'));
    std::filesystem::create_directory(ToNativePath(program.script->output.destinationFolder));
    Convert();
    EXPECT_THAT(Rows(), ElementsAre(HasSubstr("The path of the file is too long")));
}
