#include "app/conversion/batch.h"

#include <algorithm>
#include <optional>

#include "app/conversion/job/engine.h"
#include "app/conversion/list/add_files.h"
#include "app/conversion/list/queue.h"
#include "app/preferences.h"
#include "kernel/runtime/path.h"
#include "kernel/runtime/results.h"
#include "kernel/ui/msgbox.h"
#include "platform/base/clock.h"
#include "platform/base/file.h"
#include "platform/base/slow_work.h"
#include "platform/base/sync.h"
#include "platform/base/text.h"
#include "platform/base/thread.h"
#include "platform/base/time_units.h"
#include "platform/shell/stay_awake.h"
#include "platform/window/dialog.h"

namespace {

constexpr DWORD LongestEnd = 10'000;
constexpr DWORD OpeningInterval = 50;
constexpr DWORD LongestWaking = 30'000;  ///< large disks sleep deeply, and whoever has left answers no question
constexpr std::string_view NothingWaits =
    "No file is waiting. To convert a file again, select it and choose Convert > Reset, or Reset All.";

struct Run {
    std::shared_ptr<const ScriptCopy> script;
    std::int64_t start = 0;  ///< in seconds of the count
    UniqueHandle jobEnd;
    UniqueHandle thread;
    LONG convertedCount = 0;
    std::optional<PreviewRequest> preview;
    bool isPlayed = false;
};
std::unique_ptr<Run> run;  ///< the window's thread makes and frees it
BatchProgress progress;

/// In seconds. The time of day leaps in some nights, and when a wrong clock is set.
std::int64_t Now() { return MonotonicNanoseconds() / 1'000'000'000; }

std::string ElapsedText(std::int64_t start, std::int64_t end) {
    const auto elapsed = static_cast<int>(end - start);
    const int days = elapsed / 86400, hours = elapsed % 86400 / 3600, minutes = elapsed % 3600 / 60;
    return days ? FormatProgramText("%d Days, %d:%d", days, hours, minutes)
                : FormatProgramText("%02d:%02d:%02d", hours, minutes, elapsed % 60);
}

/// Asks before a folder is made. The folder keeps a backslash at its end.
bool PrepareDestination(ScriptDocument* script) {
    std::string& folder = script->output.destinationFolder;
    if (!folder.empty() && !folder.ends_with('\\')) folder += '\\';
    if (script->output.usesSourceFolder) return true;
    if (folder.empty()) {
        QvMsgBox(program.frame, MB_OK, "Please enter a destination folder.");
        return false;
    }
    const std::optional<bool> isThere = AskSlowDisk(LongestWaking, [folder] { return IsFolder(folder); });
    if (isThere == true) return true;
    const std::string name = ReadablePath(folder);
    if (!isThere) {
        QvMsgBox(program.frame, MB_ICONEXCLAMATION, "The folder '%s' doesn't answer. Is its disk connected?",
                 name.c_str());
        return false;
    }
    if (IsUnmounted(folder)) {
        QvMsgBox(program.frame, MB_ICONEXCLAMATION,
                 "The folder '%s' is on another computer or device.\n\n"
                 "Open it in the file manager, and enter its address again.",
                 name.c_str());
        return false;
    }
    if (QvMsgBox(program.frame, MB_YESNO | MB_ICONQUESTION,
                 "The folder '%s' does not exist.\n\nWould you like to create it?", name.c_str()) != IDYES)
        return false;
    QvCreateDirectory(folder.c_str(), nullptr);
    if (IsFolder(folder)) return true;
    QvMsgBox(program.frame, MB_OK, "The folder '%s' could not be created.", name.c_str());
    return false;
}

ConversionItem* FirstWaiting() {
    ConversionItem* next = nullptr;
    for (const auto& item : MediaPool_Items()) {
        if (!item->IsWaiting()) continue;
        if (!next || item->record->order < next->record->order) next = item.get();
    }
    return next;
}

ConversionItem* NextItem() {
    if (!run->preview) return FirstWaiting();
    ConversionItem* const item = MediaPool_FindItemByCookie(run->preview->cookie);
    return item && item->record ? item : nullptr;  // the user may have removed it
}

/// The job is for a part of what would be converted.
void TakePart(ConvertJobRequest& request, const PreviewRequest& preview, const ConversionItem& item) {
    LONGLONG whole = request.length, start = preview.start, length = preview.length;
    if (whole == 0 && item.details) whole = item.details->length - request.start;
    if (whole > 0) {
        if (start >= whole) start = std::max<LONGLONG>(whole - length, 0);
        length = std::min(length, whole - start);
    }
    request.start += start;
    request.length = length;
    request.destination = preview.path;
}

ConvertJobRequest RequestFor(const ConversionItem& item) {
    const MediaFileRecord& record = *item.record;
    ConvertJobRequest request;
    request.cookie = item.cookie;
    request.source = record.path;
    request.start = record.rangeStart;
    request.length = record.rangeLength;
    request.doneEvent = run->jobEnd.get();
    request.script = run->script;
    if (run->preview) TakePart(request, *run->preview, item);
    return request;
}

bool IsStopped() {
    return (Engine_GetControl(program.engine) & (ENGINE_CANCEL | ENGINE_SHUTDOWN | ENGINE_STOPAFTERFILE)) != 0;
}

/// Choosing and queuing are one step for who removes files or stops the batch.
bool QueueNextJob() {
    DWORD cookie = 0;
    WORD place = 0;
    {
        std::lock_guard list(ListLock());
        std::lock_guard jobs(Engine_JobLock(program.engine));
        if (const ConversionItem* item = IsStopped() ? nullptr : NextItem()) {
            cookie = item->cookie;
            place = Engine_QueueJob(program.engine, RequestFor(*item));
        }
    }
    if (cookie) Engine_TellQueued(program.engine, cookie, place);
    return cookie != 0;
}

/// Who starts it while a folder is still being read wants all films of the folder.
void ConvertAll() {
    const StayAwake awake(PROGRAM_NAME, "Converting files");  // people leave it alone for a night
    for (;;) {
        const bool mayGoOn = AreFilesOpening();
        if (QueueNextJob())
            WaitForSingleObject(run->jobEnd.get(), INFINITE);
        else if (mayGoOn && !IsStopped())
            Sleep(OpeningInterval);
        else
            return;
    }
}

void ConvertPreview() {
    if (!QueueNextJob()) return;
    WaitForSingleObject(run->jobEnd.get(), INFINITE);
    std::string film;
    {
        std::lock_guard list(ListLock());
        if (const ConversionItem* const item = NextItem()) film = item->outputPath;
    }
    run->isPlayed = !film.empty() && run->preview->play(film);
}

DWORD ControllerThread(void*) {
    if (run->preview)
        ConvertPreview();
    else
        ConvertAll();
    SendMessage(program.frame, ENGINE_MESSAGE, ENGINE_BATCHDONE, 0);
    return 0;
}

bool StartController() {
    run->thread.reset(CreateThread(nullptr, 0, ControllerThread, nullptr, 0, nullptr));
    return static_cast<bool>(run->thread);
}

/// The row is again as it was.
void FinishPreview(const PreviewRequest& preview, bool isPlayed) {
    ConversionItem* const item = MediaPool_FindItemByCookie(preview.cookie);
    if (!item) return;
    const PreviewEnd end{item->status == ItemStatus::Error ? item->statusText : "", isPlayed};
    const bool wasStopped = end.error.empty() && item->outputPath.empty();
    item->outputPath.clear();
    item->status = ItemStatus::None;
    Item_UpdateStatusText(*item);
    if (item->record) item->record->flags &= ~MEDIAFILE_PREVIEWED;
    NoteChange(CHANGE_ROWS);
    if (!wasStopped) preview.tellEnd(end);
}

std::string FilesText(LONG count) { return count == 1 ? std::string("1 file") : FormatProgramText("$d files", count); }

std::string ClosingText(const Run& ended) {
    SYSTEMTIME end;
    GetLocalTime(&end);
    const std::string time = DateTimeText(end), elapsed = ElapsedText(ended.start, Now());
    const PoolItems& items = MediaPool_Items();
    const auto waiting = static_cast<LONG>(
        std::count_if(items.begin(), items.end(), [](const auto& item) { return item->IsWaiting(); }));
    // Also those from before a stop: nobody may take them for converted, and delete their sources.
    const auto failed = static_cast<LONG>(
        std::count_if(items.begin(), items.end(), [](const auto& item) { return item->status == ItemStatus::Error; }));
    if (waiting)
        return FormatProgramText("Processing stopped on %s. %s remaining. (Elapsed: %s)", time.c_str(),
                                 FilesText(waiting + failed).c_str(), elapsed.c_str());
    if (failed)
        return FormatProgramText("%s converted and $d failed on %s. (Elapsed: %s)",
                                 FilesText(ended.convertedCount).c_str(), failed, time.c_str(), elapsed.c_str());
    return FormatProgramText("All files processed on %s. (Elapsed: %s)", time.c_str(), elapsed.c_str());
}

void Finish() {
    if (run->preview) {
        const auto ended = std::move(run);
        progress.text.clear();
        NoteChange(CHANGE_BATCH | CHANGE_COMMANDS);
        FinishPreview(*ended->preview, ended->isPlayed);
        return;
    }
    progress.text = ClosingText(*run);
    run.reset();
    NoteChange(CHANGE_BATCH | CHANGE_COMMANDS);
}

HRESULT Begin(const ScriptDocument* script) {
    Engine_SetControl(program.engine, 0, ENGINE_CANCEL | ENGINE_STOPAFTERFILE);
    run->script = Script_Copy(script);
    run->jobEnd.reset(CreateEvent(nullptr, FALSE, FALSE, nullptr));
    run->start = Now();
    NoteChange(CHANGE_BATCH | CHANGE_COMMANDS);
    if (StartController()) return S_OK;
    Finish();
    return E_FAIL;
}

}  // namespace

HRESULT Batch_Start(ScriptDocument* script) {
    if (run || !program.engine) return E_FAIL;
    if (MediaPool_Items().empty()) return S_FALSE;
    if (!FirstWaiting() && !AreFilesOpening()) {
        progress.text = NothingWaits;
        NoteChange(CHANGE_BATCH);
        return S_FALSE;
    }
    if (!PrepareDestination(script)) return QV_E_CANCELLED;  // and has said why
    Queue_CountDone();
    Prefs_SetText(preferences.temporaryFolder, script->output.destinationFolder);
    NoteChange(CHANGE_DISK);

    run = std::make_unique<Run>();
    SYSTEMTIME now;
    GetLocalTime(&now);
    const auto count = static_cast<LONG>(MediaPool_Items().size());
    progress = {FormatProgramText("Started: %s", DateTimeText(now).c_str()), 0, std::min(Queue_DoneCount() + 1, count),
                count};
    return Begin(script);
}

HRESULT Batch_StartPreview(ScriptDocument* script, const PreviewRequest& request) {
    ConversionItem* const item = MediaPool_FindItemByCookie(request.cookie);
    if (run || !program.engine || !item || !item->IsWaiting()) return E_FAIL;
    item->record->flags |= MEDIAFILE_PREVIEWED;
    item->outputPath.clear();
    progress = {"", 0, 1, 1};
    run = std::make_unique<Run>();
    run->preview = request;
    return Begin(script);
}

bool Batch_IsRunning() { return run != nullptr; }

bool Batch_IsPreview() { return run && run->preview; }

void Batch_StopAfterFile() {
    if (!run) return;
    Engine_SetControl(program.engine, ENGINE_STOPAFTERFILE, 0);
    progress.text = "Waiting to Stop";
    NoteChange(CHANGE_BATCH);
}

void Batch_Stop() {
    if (run) Engine_Stop(program.engine);
}

void Batch_OnFinished() {
    if (!run) return;
    // Files may have joined since the controller looked for the last time.
    if (run->preview || IsStopped() || !NextItem() || !StartController()) Finish();
}

bool Batch_End() {
    if (!run) return true;
    const HANDLE thread = run->thread.release();
    Batch_Stop();
    const bool hasEnded = WaitServingMessages(thread, LongestEnd) == WAIT_OBJECT_0;
    CloseHandle(thread);
    return hasEnded;
}

const BatchProgress& Batch_Progress() { return progress; }

/// Nobody may take a file for converted that was added just as the batch ended, and delete its source.
void Batch_OnFileWaits() {
    if (run || progress.text.empty()) return;
    progress.text.clear();
    NoteChange(CHANGE_BATCH);
}

void Batch_OnFileConverted() {
    if (run) ++run->convertedCount;
}

void Batch_OnProgress(LONG percentage) {
    progress.percentage = percentage;
    if (run && !run->preview) {
        progress.item = Queue_DoneCount();
        progress.count = static_cast<LONG>(MediaPool_Items().size());
    }
    NoteChange(CHANGE_BATCH);
}
