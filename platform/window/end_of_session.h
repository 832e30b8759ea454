#pragma once

// Internal to the core: the session ends, and the windows may object. SIGTERM is how a desktop without a session
// manager says so. From a terminal, SIGINT is Ctrl+C, and SIGHUP says that it was closed.

/// From now on the signal asks the program's windows. A second one ends the process at once, unless it is a SIGHUP.
void WatchForEndOfSession();
/// The same for those of the terminal, behind the other call. Without windows on a screen they end the process at once.
void WatchForEndOfTerminal();
/// A signal has come, and the windows haven't been asked yet.
bool IsSessionEnding();
/// Ends the process when all windows agree.
void AskToEndSession();

/// Asks each window, and waits while one of them asks the user. From any thread, like the next two.
bool WindowsAgreeToEnd();
/// Some desktops hide the boxes of a minimised window with it.
void RestoreMinimisedWindows();
/// Doesn't return when the session really ends.
void TellWindowsOfEnd(bool isReal);
/// Many desktops take their display away at the end of a session, with or without a signal before it.
[[noreturn]] void EndWithoutDisplay();
