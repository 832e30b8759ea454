#pragma once

// Internal to the core: SIGTERM is how the desktop says that the session ends.

/// From now on the signal asks the program's windows. A second one ends the process at once.
void WatchForEndOfSession();
/// Until the windows are asked.
bool IsSessionEnding();
void NoteSessionIsAsked();
/// The program has refused: it may be asked again.
void ForgetEndOfSession();
/// Many desktops take their display away at the end of a session, with or without a signal before it.
[[noreturn]] void EndWithoutDisplay();
