#pragma once

#include "app/conversion/script/script_document.h"

// Converting every waiting file, one after another, or a part of one as a preview. From the start of either to the
// handling of its code 9 nothing else runs, and nothing else changes the commands.

/// S_FALSE when no file waits.
HRESULT Batch_Start(ScriptDocument* script);

struct PreviewEnd {
    std::string error;      ///< why there is no film
    bool isPlayed = false;  ///< or else nobody could show it
};
struct PreviewRequest {
    DWORD cookie = 0;  ///< of a waiting item, which is as before in the end
    LONGLONG start = 0;
    LONGLONG length = 0;
    std::string path;                            ///< gets the format's extension
    bool (*play)(const std::string& film);       ///< on a thread of its own
    void (*tellEnd)(const PreviewEnd& preview);  ///< on the window's thread, unless it was stopped
};
/// What begins behind the end of the file shows its end.
HRESULT Batch_StartPreview(ScriptDocument* script, const PreviewRequest& request);

bool Batch_IsRunning();  ///< also for a preview
bool Batch_IsPreview();
void Batch_StopAfterFile();
void Batch_Stop();
/// What code 9 brings about.
void Batch_OnFinished();
/// Stops, and waits for the end while messages go on. False when it doesn't come.
bool Batch_End();

/// What the status bar says of it.
struct BatchProgress {
    std::string text;  ///< the closing text stays until another file waits
    LONG percentage = 0;
    LONG item = 0;
    LONG count = 0;
};
const BatchProgress& Batch_Progress();
void Batch_OnFileWaits();                ///< again, or a new one
void Batch_OnProgress(LONG percentage);  ///< of the running job
void Batch_OnFileConverted();
