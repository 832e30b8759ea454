#pragma once

// Internal to the core: SIGTERM is how a desktop without a session manager says that the session ends. From a terminal,
// SIGINT is Ctrl+C, and SIGHUP says that it was closed.

/// From now on the signal asks the program's windows. A second one ends the process at once, unless it is a SIGHUP.
void WatchForEndOfSession();
/// The same for those of the terminal, behind the other call. Without windows on a screen they end the process at once.
void WatchForEndOfTerminal();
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
