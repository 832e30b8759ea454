#include "app/conversion/batch.h"

#include <algorithm>

#include "app/conversion/engine.h"
#include "app/conversion/queue.h"
#include "app/preferences.h"
#include "kernel/runtime/path.h"
#include "kernel/ui/msgbox.h"
#include "platform/base/clock.h"
#include "platform/base/file.h"
#include "platform/base/sync.h"
#include "platform/base/text.h"
#include "platform/base/thread.h"
#include "platform/window/dialog.h"

namespace {

constexpr DWORD LongestEnd = 10'000;
constexpr DWORD StreamsAudio = 4;
constexpr DWORD StreamsVideo = 8;

struct Run {
    std::shared_ptr<const ScriptCopy> script;
    SYSTEMTIME start{};
    UniqueHandle jobEnd;
    UniqueHandle thread;
};
std::unique_ptr<Run> run;  ///< the window's thread makes and frees it
BatchProgress progress;

ULONGLONG SecondsOf(SYSTEMTIME time) {
    FILETIME fileTime;
    time.wMilliseconds = 0;
    SystemTimeToFileTime(&time, &fileTime);
    return FileTimeValue(fileTime) / 10'000'000;
}

std::string ElapsedText(const SYSTEMTIME& start, const SYSTEMTIME& end) {
    const auto elapsed = static_cast<int>(SecondsOf(end) - SecondsOf(start));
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
    if (IsFolder(folder)) return true;
    if (QvMsgBox(program.frame, MB_YESNO | MB_ICONQUESTION,
                 "The folder '%s' does not exist.\n\nWould you like to create it?", folder.c_str()) != IDYES)
        return false;
    QvCreateDirectory(folder.c_str(), nullptr);
    if (IsFolder(folder)) return true;
    QvMsgBox(program.frame, MB_OK, "The folder '%s' could not be created.", folder.c_str());
    return false;
}

ConversionItem* NextItem() {
    ConversionItem* next = nullptr;
    for (const auto& item : MediaPool_Items()) {
        if (!item->record || item->record->order == 0) continue;
        if (!next || item->record->order < next->record->order) next = item.get();
    }
    return next;
}

ConvertJobRequest RequestFor(const ConversionItem& item) {
    MediaFileRecord& record = *item.record;
    ConvertJobRequest request;
    if (MediaFile_FindStream(record, MEDIASTREAM_AUDIO)) request.streamKinds |= StreamsAudio;
    if (MediaFile_FindStream(record, MEDIASTREAM_VIDEO)) request.streamKinds |= StreamsVideo;
    request.cookie = item.cookie;
    request.source = record.path;
    request.start = record.rangeStart;
    request.length = record.rangeLength;
    request.doneEvent = run->jobEnd.get();
    request.script = run->script;
    return request;
}

/// Choosing and queuing are one step for who removes files or stops the batch.
bool QueueNextJob() {
    DWORD cookie = 0;
    WORD place = 0;
    {
        std::lock_guard list(ListLock());
        std::lock_guard jobs(Engine_JobLock(program.engine));
        const bool isStopped =
            Engine_GetControl(program.engine) & (ENGINE_CANCEL | ENGINE_SHUTDOWN | ENGINE_STOPAFTERFILE);
        if (const ConversionItem* item = isStopped ? nullptr : NextItem()) {
            cookie = item->cookie;
            place = Engine_QueueJob(program.engine, RequestFor(*item));
        }
    }
    if (cookie) Engine_TellQueued(program.engine, cookie, place);
    return cookie != 0;
}

DWORD ControllerThread(void*) {
    while (QueueNextJob()) WaitForSingleObject(run->jobEnd.get(), INFINITE);
    SendMessage(program.frame, ENGINE_MESSAGE, ENGINE_BATCHDONE, 0);
    return 0;
}

LONG RemainingItems() {
    const PoolItems& items = MediaPool_Items();
    return static_cast<LONG>(std::count_if(items.begin(), items.end(), [](const auto& item) {
        return item->status == ItemStatus::Error || (item->record && item->record->order != 0);
    }));
}

}  // namespace

HRESULT Batch_Start(ScriptDocument* script) {
    if (run || !program.engine) return E_FAIL;
    if (MediaPool_Items().empty()) return S_FALSE;
    if (!PrepareDestination(script)) return E_FAIL;
    Engine_SetControl(program.engine, 0, ENGINE_CANCEL | ENGINE_STOPAFTERFILE);
    Queue_CountDone();
    lstrcpyn(preferences.temporaryFolder, script->output.destinationFolder.c_str(), sizeof preferences.temporaryFolder);
    NoteChange(CHANGE_DISK);

    run = std::make_unique<Run>();
    run->script = Script_Copy(script);
    run->jobEnd.reset(CreateEvent(nullptr, FALSE, FALSE, nullptr));
    GetLocalTime(&run->start);
    progress = {FormatProgramText("Started: %s", DateTimeText(run->start).c_str()), 0, Queue_DoneCount() + 1,
                static_cast<LONG>(MediaPool_Items().size())};
    NoteChange(CHANGE_BATCH | CHANGE_COMMANDS);
    run->thread.reset(CreateThread(nullptr, 0, ControllerThread, nullptr, 0, nullptr));
    if (run->thread) return S_OK;
    Batch_OnFinished();
    return E_FAIL;
}

bool Batch_IsRunning() { return run != nullptr; }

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
    SYSTEMTIME end;
    GetLocalTime(&end);
    const std::string time = DateTimeText(end), elapsed = ElapsedText(run->start, end);
    const LONG remaining = RemainingItems();
    run.reset();
    progress.text = remaining
                        ? FormatProgramText("Processing stopped on %s. $d file(s) remaining. (Elapsed: %s)",
                                            time.c_str(), remaining, elapsed.c_str())
                        : FormatProgramText("All files processed on %s. (Elapsed: %s)", time.c_str(), elapsed.c_str());
    NoteChange(CHANGE_BATCH | CHANGE_COMMANDS);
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

void Batch_OnProgress(LONG percentage) {
    progress.percentage = percentage;
    progress.item = Queue_DoneCount();
    progress.count = static_cast<LONG>(MediaPool_Items().size());
    NoteChange(CHANGE_BATCH);
}
