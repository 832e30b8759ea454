#pragma once

#include "app/conversion/script_document.h"

// Converting every waiting file, one after another. From Batch_Start to the handling of its code 9 one batch runs, and
// nothing else changes the commands.

/// S_FALSE for an empty list.
HRESULT Batch_Start(ScriptDocument* script);
bool Batch_IsRunning();
void Batch_StopAfterFile();
void Batch_Stop();
/// What code 9 brings about.
void Batch_OnFinished();
/// Stops, and waits for the end while messages go on. False when it doesn't come.
bool Batch_End();

/// What the status bar says of it.
struct BatchProgress {
    std::string text;  ///< the closing text stays when nothing runs
    LONG percentage = 0;
    LONG item = 0;
    LONG count = 0;
};
const BatchProgress& Batch_Progress();
void Batch_OnProgress(LONG percentage);  ///< of the running job
