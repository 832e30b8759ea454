#include "app/background.h"

#include <algorithm>
#include <mutex>

#include "app/program_texts.h"
#include "app/shell/frame.h"
#include "app/shell/main_loop.h"
#include "app/shell/splash.h"
#include "app/shell/status_bar.h"
#include "kernel/runtime/path.h"
#include "kernel/ui/error_box.h"
#include "kernel/ui/msgbox.h"
#include "platform/base/clock.h"
#include "platform/base/fault.h"
#include "platform/base/thread.h"
#include "platform/com/com.h"
#include "platform/window/dialog.h"

namespace {

constexpr DWORD LongestEnd = 10'000;
constexpr UINT RefreshInterval = 250;

struct BgQueue {
    tQVQHEAD pending{};  ///< its lock guards all of this
    tQVQHEAD held{};     ///< what waits for the end of a failed operation
    LONG queued = 0;     ///< of the current run, until nothing is left to do
    LONG done = 0;
    DWORD runTime = 0;
    LONG counted = 0;
    LONG overlays = 0;
    bool cancelsAll = false;
    bool hasFailed = false;
    LONG failurePosition = 0;
    BgOp* running = nullptr;
    DWORD group = 0;
    LONG lastDone = 0;
    DWORD lastRunTime = 0;
    HRESULT lastResult = S_OK;
    UniqueHandle worker;

    // The main thread's.
    UINT_PTR timer = 0;
    bool showsProgress = false;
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

void RecordResult(HRESULT result) {
    queue.lastResult = result;
    ++queue.done;
}

/// A failure holds back what was queued behind it, until the main thread has dealt with it.
void HoldPending() {
    queue.hasFailed = true;
    queue.failurePosition = queue.done + 1;
    while (BgOp* operation = TakeFirst(queue.pending)) QvQueueInsert(&queue.held, operation);
}

HRESULT RunOnWorker(BgOp* operation) {
    if (queue.cancelsAll) return QV_E_CANCELLED;
    const DWORD start = GetTickCount();
    HRESULT hr = guarded("Background operation", [&] { return operation->Run(0); });
    queue.runTime += GetTickCount() - start;
    if (queue.cancelsAll && SUCCEEDED(hr)) hr = QV_E_CANCELLED;
    return hr;
}

/// Hands an operation that has run to the main thread. The counted ones are waited for.
void Finish(BgOp* operation, HRESULT result) {
    UINT message = 0;
    {
        const QueueLock lock;
        operation->result = result;
        if (FAILED(result)) HoldPending();
        message = result == BGOP_AGAIN              ? FRM_BGOPSTEP
                  : operation->flags & BGOP_COUNTED ? FRM_BGOPCOUNTED
                                                    : FRM_BGOPDONE;
        if (message == FRM_BGOPDONE) {
            queue.running = nullptr;
            RecordResult(result);
        }
    }
    if (message == FRM_BGOPDONE) {
        PostMessage(program.frame, message, 0, reinterpret_cast<LPARAM>(operation));
    } else {
        SendMessage(program.frame, message, 0, reinterpret_cast<LPARAM>(operation));
    }
    const QueueLock lock;
    queue.running = nullptr;
    queue.lastDone = queue.done;
    queue.lastRunTime = queue.runTime;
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
            delete operation;
            break;
        }
        Finish(operation, RunOnWorker(operation));
    }
    CoUninitialize();
    return 0;
}

void LeaveOverlay(const BgOp& operation) {
    if (!(operation.flags & BGOP_OVERLAY)) return;
    if (queue.overlays > 0 && --queue.overlays == 0) Frame_HideBusyOverlay(program.frameState);
}

/// What a failure has held back runs on, or ends as cancelled.
void Release(bool resume) {
    const QueueLock lock;
    if (resume) queue.queued = queue.done = queue.failurePosition;
    while (BgOp* operation = TakeFirst(queue.held)) {
        if (resume) {
            QvQueueInsert(&queue.pending, operation);
            ++queue.queued;
            continue;
        }
        operation->result = QV_E_CANCELLED;
        operation->Run(1);
        LeaveOverlay(*operation);
        if (operation->flags & BGOP_COUNTED) --queue.counted;
        delete operation;
    }
    queue.cancelsAll = queue.hasFailed = false;
    queue.failurePosition = 0;
}

/// The end of an operation on the main thread: its second phase, and its error once.
void End(BgOp* operation, bool runsPhase) {
    HRESULT hr = runsPhase ? operation->Run(1) : operation->result;
    const bool isPending = TakePendingError(&hr);
    const bool isCounted = operation->flags & BGOP_COUNTED;
    if (isCounted) {
        const QueueLock lock;
        RecordResult(hr);
    }
    LeaveOverlay(*operation);
    if (isCounted) {
        Frame_FlushChanges(true);
        UpdateWindow(program.frame);
    }
    if (hr != S_OK && hr != S_FALSE) {
        Splash_Close();
        const char* const name = operation->path.empty() ? nullptr : QvGetFileNamePtrA(operation->path.c_str());
        QvErrorHandler_MsgBox(program.frame, MB_ICONEXCLAMATION, QVOPERATION(operation->errorContext), hr, name,
                              isPending);
    }
    if (queue.hasFailed) Release(SUCCEEDED(hr));
    if (isCounted) {
        const QueueLock lock;
        --queue.counted;
    }
    delete operation;
}

}  // namespace

void BgOp::ComeTo(const std::string& file) {
    const QueueLock lock;
    path = file;
}

std::string BgOp::StatusText() const {
    if (!statusText) return {};
    return FormatProgramText(ProgramText(statusText), QvGetFileNamePtrA(path.c_str()));
}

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
    QvQueueInsert(&queue.pending, new QuitOperation);
    if (WaitServingMessages(queue.worker.get(), LongestEnd) != WAIT_OBJECT_0) return false;
    queue.worker.reset();
    for (tQVQHEAD* head : {&queue.held, &queue.pending}) {
        while (BgOp* operation = TakeFirst(*head)) delete operation;
        QvQueueDelete(head);
    }
    return true;
}

void BgOp_Enqueue(BgOp* operation) {
    bool isNewGroup = false;
    {
        const QueueLock lock;
        if (operation->flags & BGOP_COUNTED) ++queue.counted;
        if (operation->flags & BGOP_NEWGROUP) {
            ++queue.group;
            isNewGroup = queue.hasFailed;
        }
        operation->group = queue.group;
    }
    if (isNewGroup) Release(false);
    if (operation->flags & BGOP_OVERLAY && ++queue.overlays == 1) Frame_ShowBusyOverlay(program.frameState);
    {
        const QueueLock lock;
        if (queue.running && queue.running->flags & BGOP_SUPERSEDED) queue.running->flags |= BGOP_CANCELLED;
        if (!queue.hasFailed) ++queue.queued;
        QvQueueInsert(queue.hasFailed ? &queue.held : &queue.pending, operation);
    }
    if (!queue.timer) queue.timer = SetTimer(program.frame, BGOP_TIMER, RefreshInterval, nullptr);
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

void BgOp_WaitAll() {
    const auto isLeft = [] {
        const QueueLock lock;
        return queue.counted != 0;
    };
    while (program.frame && (BgOp_IsBusy() || isLeft())) {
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
        if (BgOp_IsBusy() || isLeft()) WaitMessage();
    }
    if (!program.frame) PostQuitMessage(BgOp_ExitCode());
}

bool BgOp_ConfirmQuit() {
    if (!BgOp_IsBusy()) return true;
    Splash_Close();
    const LONG answer =
        QvMsgBox(program.frame, MB_YESNO | MB_ICONQUESTION | MB_DEFBUTTON2, ProgramText(TEXT_ASKCANCEL));
    if (answer != IDYES) return false;
    BgOp_CancelAll();
    BgOp_WaitAll();
    return true;
}

int BgOp_ExitCode() {
    const HRESULT result = queue.lastResult;
    return SUCCEEDED(result) ? 0 : result == QV_E_CANCELLED ? 1 : 2;
}

void BgOp_RefreshProgress() {
    std::string text;
    LONG done = 0, queued = 0;
    bool isBusy = false;
    {
        const QueueLock lock;
        isBusy = HasWork();
        done = queue.done;
        queued = queue.queued;
        if (queue.running) text = queue.running->StatusText();
    }
    if (isBusy) {
        if (StatusBar_IsProgressShown() && !queue.showsProgress) return;  // a conversion shows its own
        queue.showsProgress = true;
        StatusBar_ShowProgress(TRUE, text.c_str());
        StatusBar_SetProgress(queued ? done * 100 / queued : 0, std::min(done + 1, queued), queued);
        return;
    }
    if (queue.showsProgress) {
        const UINT result = SUCCEEDED(queue.lastResult)          ? TEXT_DONE
                            : queue.lastResult == QV_E_CANCELLED ? TEXT_DONECANCELLED
                                                                 : TEXT_DONEFAILED;
        if (queue.lastDone) text = FormatProgramText(ProgramText(result), queue.lastRunTime);
        StatusBar_ShowProgress(FALSE, text.c_str());
        queue.showsProgress = false;
    }
    if (queue.timer) KillTimer(program.frame, BGOP_TIMER);
    queue.timer = 0;
}

void BgOp_OnDone(BgOp* operation) {
    if (operation) End(operation, true);
}

void BgOp_OnCounted(BgOp* operation) {
    if (operation) End(operation, true);
}

void BgOp_OnStep(BgOp* operation) {
    if (!operation) return;
    operation->result = operation->Run(1);
    if (FAILED(operation->result)) {
        End(operation, false);
        return;
    }
    QvQueueInsertHead(&queue.pending, operation);
}
