#pragma once

#include <atomic>
#include <string>

#include "app/program.h"
#include "kernel/runtime/queue.h"

// Long work, one operation after the other on a thread of its own. Each has two phases: phase 0 runs there and never
// touches a window, phase 1 runs afterwards on the main thread.

// Flags of an operation.
constexpr DWORD BGOP_CANCELLED = 0x1;   ///< asked to stop: phase 0 tests it
constexpr DWORD BGOP_OVERLAY = 0x2;     ///< the frame takes no input meanwhile
constexpr DWORD BGOP_SUPERSEDED = 0x4;  ///< cancelled when another one is queued
constexpr DWORD BGOP_NEWGROUP = 0x8;    ///< what an earlier group's failure holds back is dropped
constexpr DWORD BGOP_COUNTED = 0x10;    ///< the worker waits for phase 1
constexpr DWORD BGOP_UNASKED = 0x40;    ///< a counted one of the program itself: no exit code comes of it

constexpr HRESULT BGOP_AGAIN = 0x0004E002;  ///< phase 1 now, and then phase 0 once more

/// From BgOp_Enqueue on the queue owns the operation.
struct BgOp : tQVQELM {
    BgOp() : tQVQELM{} {}
    virtual ~BgOp() = default;
    BgOp(const BgOp&) = delete;
    BgOp& operator=(const BgOp&) = delete;

    virtual HRESULT Run(int phase) = 0;
    /// Phase 0 names the next file while the main thread may be reading the last one.
    void ComeTo(const std::string& file);
    /// What the status bar shows meanwhile: the status text with the name of the file.
    virtual std::string StatusText() const;
    /// What a message about its failure names: the file.
    virtual std::string Subject() const;

    bool IsCancelled() const { return (flags & BGOP_CANCELLED) != 0; }

    std::atomic<DWORD> flags = 0;
    DWORD group = 0;
    HRESULT result = S_OK;
    UINT statusText = 0;
    DWORD errorContext = 0;  ///< an operation number of the error handler
    std::string path;        ///< of the file that it works on
    std::string details;     ///< of the message about its failure, where they are more than the error handler holds
};

BOOL BgOp_Init();
/// False when the worker doesn't end.
bool BgOp_Shutdown();
void BgOp_Enqueue(BgOp* operation);
bool BgOp_IsBusy();
/// Serves messages until nothing is left to do, or the time is over.
void BgOp_WaitAll(DWORD longest = INFINITE);
void BgOp_CancelAll();
int BgOp_ExitCode();

// The worker hands each operation that has run to the frame, by these messages with the operation in lParam.
constexpr UINT FRM_BGOPDONE = 1544;
constexpr UINT FRM_BGOPSTEP = 1545;     ///< it wants to run on: BGOP_AGAIN
constexpr UINT FRM_BGOPCOUNTED = 1546;  ///< the worker waits for the answer
constexpr UINT FRM_BGQUEUEIDLE = 1547;  ///< there is nothing left to do
constexpr UINT FRM_BGOPWARNING = 1548;  ///< from the main thread itself: an operation has left something to tell

// What the frame does with it on the main thread: phase 1, and then these.
void BgOp_Requeue(BgOp* operation);      ///< phase 0 once more
void BgOp_RecordResult(HRESULT result);  ///< of what the worker waits for
void BgOp_LeaveOverlay(const BgOp& operation);
void BgOp_Flush(bool resume);  ///< what a failure has held back runs on, or ends as cancelled
void BgOp_Free(BgOp* operation);

/// How far the queue is.
struct BgProgress {
    bool isBusy = false;
    bool hasFailed = false;  ///< and waits for BgOp_Flush
    bool needsOverlay = false;
    std::string text;  ///< of the running operation
    LONG done = 0;
    LONG queued = 0;
    // Of the run that has ended.
    LONG lastDone = 0;
    DWORD lastRunTime = 0;
    HRESULT lastResult = S_OK;
};
BgProgress BgOp_Progress();
