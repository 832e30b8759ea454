#pragma once

#include "app/conversion/script_document.h"

// Converting every waiting file, one after another.

/// S_FALSE for an empty list.
HRESULT Batch_Start(ScriptDocument* script);
/// From the command to its code 9.
bool Batch_IsRunning();
void Batch_StopAfterFile();
void Batch_Stop();
/// Stops, and waits for the thread while messages go on. False when it doesn't end.
bool Batch_End();
/// Menu items and buttons for editing or for a running conversion.
void Batch_EnableCommands(BOOL running);
