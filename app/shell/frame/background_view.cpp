#include "app/shell/frame/background_view.h"

#include <algorithm>
#include <deque>
#include <string>
#include <utility>

#include "app/conversion/batch.h"
#include "app/program_texts.h"
#include "app/shell/frame/frame.h"
#include "app/shell/frame/status_bar.h"
#include "app/shell/main_loop.h"
#include "app/shell/splash.h"
#include "kernel/runtime/path.h"
#include "kernel/ui/error_box.h"
#include "kernel/ui/msgbox.h"
#include "platform/window/dialog.h"
#include "platform/window/last_press.h"

namespace {

constexpr UINT RefreshInterval = 250;
/// A disk that hangs, or a plug-in, may hold a file for ever: the program ends without it.
constexpr DWORD LongestCancel = 3000;
constexpr DWORD LongestPause = 3000;  ///< between two keys of somebody who is still typing

bool showsProgress = false;

struct Warning {
    std::string text;
    std::string details;
};
std::deque<Warning> warnings;
bool isTelling = false;    ///< the next one comes behind the box that is open
bool hasUserLeft = false;  ///< who has left would never close a box

void ApplyOverlay() {
    if (BgOp_Progress().needsOverlay)
        Frame_ShowBusyOverlay(program.frameState);
    else
        Frame_HideBusyOverlay(program.frameState);
}

/// What the second phase has come to.
struct Outcome {
    explicit Outcome(HRESULT hr) : result(hr), isPending(TakePendingError(&result)) {}
    HRESULT result;
    bool isPending;
};

/// The box has no owner, as a dialog that is open could end before it does.
void TellError(const BgOp& operation, const Outcome& outcome) {
    const std::string name = operation.Subject();
    const LPCSTR context = QVOPERATION(operation.errorContext);
    const LPCSTR argument = name.empty() ? nullptr : name.c_str();
    if (operation.details.empty()) {
        QvErrorHandler_MsgBox(nullptr, MB_ICONEXCLAMATION, context, outcome.result, argument, outcome.isPending);
        return;
    }
    QvErrorHandler_DetailsInit();
    warnings.push_back({std::string(outcome.isPending ? "Warning: " : "") +
                            QvErrorHandler_GetErrorMessage(context, outcome.result, argument),
                        operation.details});
    PostMessage(program.frame, FRM_BGOPWARNING, 0, 0);
}

/// What is to be seen of the end, and the error once.
void End(BgOp* operation, const Outcome& outcome) {
    const HRESULT hr = outcome.result;
    BgOp_LeaveOverlay(*operation);
    ApplyOverlay();
    Frame_FlushChanges((operation->flags & BGOP_COUNTED) != 0);
    if (hr != S_OK && hr != S_FALSE) TellError(*operation, outcome);
    if (BgOp_Progress().hasFailed) BgOp_Flush(SUCCEEDED(hr));
    ApplyOverlay();  // what was dropped doesn't need it either
    BgOp_Free(operation);
}

/// The worker waits, and leaves the counting to us.
void EndCounted(BgOp* operation, HRESULT hr) {
    const Outcome outcome(hr);
    BgOp_RecordResult(outcome.result);
    End(operation, outcome);
}

bool IsAtWork() { return BgOp_IsBusy() || Batch_IsRunning(); }

constexpr LONG WorkIsDone = 0;

/// What the user answers, unless the work is done before.
LONG AskToGiveUp(bool (*isAtWork)()) {
    constexpr UINT Question = MB_YESNO | MB_ICONQUESTION | MB_DEFBUTTON2;
    return QvMsgBoxWhile(isAtWork, program.frame, Question, ProgramText(TEXT_ASKCANCEL));
}

bool FinishWork() {
    if (Batch_IsRunning() && !Batch_IsPreview()) {  // for hours perhaps
        const LONG answer = AskToGiveUp(Batch_IsRunning);
        if (answer != IDYES && answer != WorkIsDone) return false;
    }
    Batch_End();
    if (!BgOp_IsBusy()) return true;
    // Work that shows a box ends only behind it, and we are called from within.
    if (!IsWindowEnabled(program.frame)) {
        BgOp_CancelAll();
        return true;
    }
    if (AskToGiveUp(BgOp_IsBusy) == IDYES) BgOp_CancelAll();
    BgOp_WaitAll();
    return true;
}

UINT ClosingText(HRESULT result) {
    if (SUCCEEDED(result)) return TEXT_DONE;
    return result == QV_E_CANCELLED ? TEXT_DONECANCELLED : TEXT_DONEFAILED;
}

}  // namespace

void BgOp_ShowWork() {
    ApplyOverlay();
    SetTimer(program.frame, BGOP_TIMER, RefreshInterval, nullptr);
}

void BgOp_RefreshProgress() {
    const BgProgress progress = BgOp_Progress();
    if (progress.isBusy) {
        if (Batch_IsRunning()) return;  // and shows its own
        showsProgress = true;
        StatusBar_ShowProgress(TRUE, progress.text.c_str());
        StatusBar_SetProgress(progress.queued ? progress.done * 100 / progress.queued : 0,
                              std::min(progress.done + 1, progress.queued), progress.queued);
        return;
    }
    if (std::exchange(showsProgress, false) && !Batch_IsRunning()) {
        // Failed films are looked at again behind the batch: whoever comes back reads what that has come to.
        std::string text = Batch_Progress().text;
        if (text.empty() && progress.lastDone)
            text = FormatProgramText(ProgramText(ClosingText(progress.lastResult)), progress.lastRunTime);
        StatusBar_ShowProgress(FALSE, text.c_str());
    }
    KillTimer(program.frame, BGOP_TIMER);
}

bool BgOp_ConfirmQuit() {
    if (!IsAtWork()) return true;
    // Work that ends meanwhile leaves the window open: nothing else tells what has failed.
    if (AskToGiveUp(IsAtWork) != IDYES) return false;
    BgOp_CancelAll();
    BgOp_WaitAll(LongestCancel);
    return true;
}

bool BgOp_FinishForLogOut() {
    const bool hadLeft = std::exchange(hasUserLeft, true);
    const bool mayEnd = FinishWork();
    hasUserLeft = hadLeft;
    PostMessage(program.frame, FRM_BGOPWARNING, 0, 0);  // the session may go on
    return mayEnd;
}

void BgOp_TellWarnings() {
    KillTimer(program.frame, BGOP_WARNINGTIMER);
    if (isTelling) return;
    isTelling = true;
    while (!warnings.empty() && !hasUserLeft) {
        // The next blank of a title that is being typed, or the next click, would close the box unread.
        if (const DWORD pause = TimeSincePress(); pause < LongestPause) {
            SetTimer(program.frame, BGOP_WARNINGTIMER, LongestPause - pause, nullptr);
            break;
        }
        const Warning warning = std::move(warnings.front());
        warnings.pop_front();
        QvMsgBox_Custom(nullptr, MB_ICONEXCLAMATION | QVMSGBOX_DETAILS, warning.details.c_str(), "%s",
                        warning.text.c_str());
    }
    isTelling = false;
}

void BgOp_OnDone(BgOp* operation) {
    if (operation) End(operation, Outcome(operation->Run(1)));
}

void BgOp_OnCounted(BgOp* operation) {
    if (operation) EndCounted(operation, operation->Run(1));
}

void BgOp_OnStep(BgOp* operation) {
    if (!operation) return;
    operation->result = operation->Run(1);
    if (SUCCEEDED(operation->result))
        BgOp_Requeue(operation);
    else
        EndCounted(operation, operation->result);
}
