#pragma once

// Internal to the core: SIGTERM is how a desktop without a session manager says that the session ends, and SIGHUP how a
// terminal says that it was closed.

/// From now on both signals ask the program's windows. A second SIGTERM ends the process at once.
void WatchForEndOfSession();
/// Until the windows are asked.
bool IsSessionEnding();
void NoteSessionIsAsked();
/// The program has refused: it may be asked again.
void ForgetEndOfSession();
/// Asks each window, and waits while one of them asks the user. From any thread, like the next two.
bool WindowsAgreeToEnd();
/// Some desktops hide the boxes of a minimised window with it.
void RestoreMinimisedWindows();
/// Doesn't return when the session really ends.
void TellWindowsOfEnd(bool isEnding);
/// Many desktops take their display away at the end of a session, with or without a signal before it.
[[noreturn]] void EndWithoutDisplay();
