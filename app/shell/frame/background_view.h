#pragma once

#include "app/background.h"

// What the window shows of the background queue: progress, the busy overlay, and the boxes.

constexpr UINT_PTR BGOP_TIMER = 1;  ///< of the frame
constexpr UINT_PTR BGOP_WARNINGTIMER = 2;

/// When work has been queued: the overlay, and from now on the progress.
void BgOp_ShowWork();
void BgOp_RefreshProgress();
/// Asks before work is given up; false when the user wants it to go on, or hasn't answered before its end.
bool BgOp_ConfirmQuit();
/// When the session ends, the end of the work is an answer, too. False only for a conversion: other work is short, and
/// the log-out waits for it.
bool BgOp_FinishForLogOut();

// The frame's messages.
void BgOp_OnDone(BgOp* operation);
void BgOp_OnStep(BgOp* operation);
void BgOp_OnCounted(BgOp* operation);
/// What couldn't be opened. Other files go on being added behind the box: whoever has left wants them converted.
void BgOp_TellWarnings();
