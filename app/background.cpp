#include "app/background.h"

#include <utility>
#include <vector>

#include "app/program_texts.h"
#include "kernel/runtime/path.h"
#include "kernel/runtime/results.h"
#include "platform/base/clock.h"
#include "platform/base/fault.h"
#include "platform/base/thread.h"
#include "platform/com/com.h"
#include "platform/window/window.h"

namespace {

constexpr DWORD LongestEnd = 10'000;

struct BgQueue {
    tQVQHEAD pending{};  ///< its lock guards all of this
    tQVQHEAD held{};     ///< what waits for the end of a failed operation
    LONG queued = 0;     ///< of the current run, until nothing is left to do
    LONG done = 0;
    DWORD runTime = 0;
    LONG overlays = 0;
    std::atomic<bool> cancelsAll = false;
    bool hasFailed = false;
    bool isEnding = false;
    LONG failurePosition = 0;
    BgOp* running = nullptr;
    DWORD group = 0;
    LONG lastDone = 0;
    DWORD lastRunTime = 0;
    std::atomic<HRESULT> lastResult = S_OK;
    UniqueHandle worker;
};
BgQueue queue;

class QueueLock {
public:
    QueueLock() { EnterCriticalSection(&queue.pending.lock); }
    ~QueueLock() { LeaveCriticalSection(&queue.pending.lock); }
    QueueLock(const QueueLock&) = delete;
    QueueLock& operator=(const QueueLock&) = delete;
};

/// Under the queue's lock.
bool HasWork() { return queue.running || queue.queued != 0 || queue.hasFailed; }

struct QuitOperation final : BgOp {
    HRESULT Run(int) override { return S_OK; }
};

BgOp* TakeFirst(tQVQHEAD& head) { return static_cast<BgOp*>(QvQueueRemove(&head, 0)); }

/// Under the queue's lock.
void CountResult(HRESULT result) {
    if (!queue.running || !(queue.running->flags & BGOP_UNASKED)) queue.lastResult = result;
    queue.lastDone = ++queue.done;
    queue.lastRunTime = queue.runTime;
}

/// A failure holds back what was queued behind it, until the main thread has dealt with it. At the end nobody does.
void HoldPending() {
    if (queue.isEnding) return;
    queue.hasFailed = true;
    queue.failurePosition = queue.done + 1;
    while (BgOp* operation = TakeFirst(queue.pending)) QvQueueInsert(&queue.held, operation);
}

HRESULT RunOnWorker(BgOp* operation) {
    if (queue.cancelsAll) return QV_E_CANCELLED;
    const DWORD start = GetTickCount();
    const HRESULT hr = guarded("Background operation", [&] { return operation->Run(0); });
    const QueueLock lock;
    queue.runTime += GetTickCount() - start;
    return queue.cancelsAll && SUCCEEDED(hr) ? QV_E_CANCELLED : hr;
}

/// Hands an operation that has run to the main thread. The counted ones are waited for.
void Finish(BgOp* operation, HRESULT result) {
    const auto lParam = reinterpret_cast<LPARAM>(operation);
    {
        const QueueLock lock;
        operation->result = result;
        if (FAILED(result)) HoldPending();
        if (result != BGOP_AGAIN && !(operation->flags & BGOP_COUNTED)) {
            queue.running = nullptr;
            CountResult(result);
            if (!program.frame || !PostMessage(program.frame, FRM_BGOPDONE, 0, lParam)) delete operation;
            return;
        }
    }
    SendMessage(program.frame, result == BGOP_AGAIN ? FRM_BGOPSTEP : FRM_BGOPCOUNTED, 0, lParam);
    // Without a frame nobody has taken it.
    const QueueLock lock;
    delete std::exchange(queue.running, nullptr);
}

void GoIdle() {
    {
        const QueueLock lock;
        if (QvQueueWait(&queue.pending, 0)) return;
        queue.queued = queue.done = 0;
        queue.runTime = 0;
        if (!queue.hasFailed) queue.cancelsAll = false;  // a request that came too late
    }
    PostMessage(program.frame, FRM_BGQUEUEIDLE, 0, 0);
    QvQueueWait(&queue.pending, INFINITE);
}

DWORD Worker(void*) {
    CoInitialize(nullptr);
    for (;;) {
        BgOp* operation = nullptr;
        {
            const QueueLock lock;
            operation = queue.running = TakeFirst(queue.pending);
        }
        if (!operation) {
            GoIdle();
            continue;
        }
        if (dynamic_cast<QuitOperation*>(operation)) {
            BgOp_Free(operation);
            break;
        }
        Finish(operation, RunOnWorker(operation));
    }
    CoUninitialize();
    return 0;
}

}  // namespace

void BgOp::ComeTo(const std::string& file) {
    const QueueLock lock;
    path = file;
}

std::string BgOp::StatusText() const {
    if (!statusText) return {};
    return FormatProgramText(ProgramText(statusText), ReadablePath(QvGetFileNamePtrA(path.c_str())).c_str());
}

std::string BgOp::Subject() const { return ReadablePath(QvGetFileNamePtrA(path.c_str())); }

BOOL BgOp_Init() {
    if (!QvQueueInitialize(&queue.pending)) return FALSE;
    if (!QvQueueInitialize(&queue.held)) {
        QvQueueDelete(&queue.pending);
        return FALSE;
    }
    queue.worker.reset(CreateThread(nullptr, 0, Worker, nullptr, 0, nullptr));
    return queue.worker ? TRUE : FALSE;
}

bool BgOp_Shutdown() {
    if (!queue.worker) return true;
    BgOp_CancelAll();
    {
        const QueueLock lock;
        queue.isEnding = true;
        QvQueueInsert(&queue.pending, new QuitOperation);
    }
    if (WaitServingMessages(queue.worker.get(), LongestEnd) != WAIT_OBJECT_0) return false;
    queue.worker.reset();
    for (tQVQHEAD* head : {&queue.held, &queue.pending}) {
        while (BgOp* operation = TakeFirst(*head)) delete operation;
        QvQueueDelete(head);
    }
    queue.queued = queue.done = 0;
    queue.cancelsAll = queue.hasFailed = queue.isEnding = false;
    return true;
}

void BgOp_Enqueue(BgOp* operation) {
    bool isNewGroup = false;
    {
        const QueueLock lock;
        if (operation->flags & BGOP_NEWGROUP) {
            ++queue.group;
            isNewGroup = queue.hasFailed;
        }
        operation->group = queue.group;
    }
    if (isNewGroup) BgOp_Flush(false);
    {
        const QueueLock lock;
        if (operation->flags & BGOP_OVERLAY) ++queue.overlays;
        if (queue.running && queue.running->flags & BGOP_SUPERSEDED) queue.running->flags |= BGOP_CANCELLED;
        if (!queue.hasFailed) ++queue.queued;
        QvQueueInsert(queue.hasFailed ? &queue.held : &queue.pending, operation);
    }
    NoteChange(CHANGE_WORK);
}

bool BgOp_IsBusy() {
    const QueueLock lock;
    return HasWork();
}

/// Without work there is nothing to cancel, and what comes later isn't meant.
void BgOp_CancelAll() {
    const QueueLock lock;
    queue.cancelsAll = HasWork();
    if (queue.running) queue.running->flags |= BGOP_CANCELLED;
}

void BgOp_WaitAll(DWORD longest) {
    const DWORD start = GetTickCount();
    while (program.frame && BgOp_IsBusy() && GetTickCount() - start < longest) {
        MSG message;
        while (PeekMessage(&message, nullptr, 0, 0, PM_REMOVE)) {
            if (message.message == WM_QUIT) {
                // The main loop needs it, too.
                BgOp_CancelAll();
                PostQuitMessage(static_cast<int>(message.wParam));
                return;
            }
            TranslateMessage(&message);
            DispatchMessage(&message);
            const bool isEscape = message.message == WM_KEYDOWN && message.wParam == VK_ESCAPE;
            if (isEscape || message.message == WM_CANCELMODE) BgOp_CancelAll();
        }
        if (BgOp_IsBusy()) WaitMessage();
    }
    if (!program.frame) PostQuitMessage(BgOp_ExitCode());
}

int BgOp_ExitCode() {
    const HRESULT result = queue.lastResult;
    return SUCCEEDED(result) ? 0 : result == QV_E_CANCELLED ? 1 : 2;
}

void BgOp_Requeue(BgOp* operation) {
    const QueueLock lock;
    queue.running = nullptr;
    QvQueueInsertHead(&queue.pending, operation);
}

void BgOp_RecordResult(HRESULT result) {
    const QueueLock lock;
    CountResult(result);
}

void BgOp_LeaveOverlay(const BgOp& operation) {
    const QueueLock lock;
    if (operation.flags & BGOP_OVERLAY) --queue.overlays;
}

void BgOp_Flush(bool resume) {
    std::vector<BgOp*> dropped;
    {
        const QueueLock lock;
        // Without work to go on with, the worker may have gone idle already.
        if (resume && QvQueueWait(&queue.held, 0)) queue.queued = queue.done = queue.failurePosition;
        while (BgOp* operation = TakeFirst(queue.held)) {
            if (resume) {
                QvQueueInsert(&queue.pending, operation);
                ++queue.queued;
            } else {
                dropped.push_back(operation);
            }
        }
        queue.cancelsAll = queue.hasFailed = false;
        queue.failurePosition = 0;
    }
    for (BgOp* operation : dropped) {
        operation->result = QV_E_CANCELLED;
        operation->Run(1);
        BgOp_LeaveOverlay(*operation);
        BgOp_Free(operation);
    }
}

void BgOp_Free(BgOp* operation) {
    const QueueLock lock;
    if (queue.running == operation) queue.running = nullptr;
    delete operation;
}

BgProgress BgOp_Progress() {
    const QueueLock lock;
    return {.isBusy = HasWork(),
            .hasFailed = queue.hasFailed,
            .needsOverlay = queue.overlays > 0,
            .text = queue.running ? queue.running->StatusText() : std::string(),
            .done = queue.done,
            .queued = queue.queued,
            .lastDone = queue.lastDone,
            .lastRunTime = queue.lastRunTime,
            .lastResult = queue.lastResult};
}
