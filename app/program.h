#pragma once

#include <atomic>
#include <string>

#include "kernel/fileio/contract/host.h"
#include "kernel/runtime/lang.h"
#include "kernel/runtime/metric.h"
#include "kernel/runtime/strings.h"
#include "platform/base/sync.h"

// What the whole program shares. The main thread sets it up and takes it down; the other threads only read it.

struct ConversionEngine;
struct FrameState;
struct ScriptDocument;

constexpr char PROGRAM_SHORTNAME[] = "Tarvex";
constexpr char PROGRAM_NAME[] = "Quorvane Tarvex";
constexpr DWORD PROGRAM_VERSION = 0x5000075;
constexpr char PROGRAM_VERSIONTEXT[] = "Version 5.0 (Build 117)";
constexpr char PROGRAM_COPYRIGHT[] = "Copyright 2026 Quorvane";

// AppFlags
constexpr DWORD APP_STARTED = 0x1;
constexpr DWORD APP_FRAMEACTIVE = 0x2;
constexpr DWORD APP_ACTIVE = 0x4;
constexpr DWORD APP_POPUP = 0x8;
constexpr DWORD APP_NOWINDOW = 0x30;
constexpr DWORD APP_SHOWSPLASH = 0x40;
constexpr DWORD APP_SPLASHCHOSEN = 0x80;
constexpr DWORD APP_FRAMEDISABLED = 0x100;

struct Program {
    HINSTANCE instance = nullptr;
    DWORD mainThread = 0;
    DWORD flags = 0;  ///< AppFlags
    HQVMETRIC settings = nullptr;
    HQVMETRIC plugInSettings = nullptr;
    HQVLANG language = nullptr;
    HWND splash = nullptr;
    HWND frame = nullptr;
    FrameState* frameState = nullptr;  ///< what the frame owns, for the main thread alone
    IQvFileIOManager* fileIO = nullptr;
    ConversionEngine* engine = nullptr;
    ScriptDocument* script = nullptr;  ///< the current one
    std::string previewPath;
    UniqueHandle openMark;  ///< tells windows that start later of this one
    bool restarts = false;

    bool IsWithoutWindow() const { return (flags & APP_NOWINDOW) != 0; }
};
extern Program program;

/// Saves the preferences and ends the process: for a log-out, and for threads that don't end.
[[noreturn]] void App_EndAtOnce();

/// One of the program's texts in the user's language.
inline LPCSTR ProgramText(UINT id) { return QvGetString2(program.language, id); }

/// The kernel's printf, for texts of any length that fits its room. Outside text is always an argument of "%s".
std::string FormatProgramText(LPCSTR format, ...);
std::string DateTimeText(const SYSTEMTIME& time);
/// Of a length in 100-ns units: hours, minutes and the nearest second.
std::string LengthText(LONGLONG length);

/// An operation that went well may have left an error with the error handler: then `hr` becomes that, and the answer is
/// true.
bool TakePendingError(HRESULT* hr);

// Change bits: any thread adds them, the main loop hands them to the frame, and that to its panes.
constexpr DWORD CHANGE_ROWS = 0x2;  ///< what the rows of the list say
constexpr DWORD CHANGE_COMMANDS = 0x4;
constexpr DWORD CHANGE_FILES = 0x100;
constexpr DWORD CHANGE_BATCH = 0x200;   ///< the state of the conversion
constexpr DWORD CHANGE_DISK = 0x400;    ///< files are written, or the destination is another
constexpr DWORD CHANGE_WORK = 0x800;    ///< the queue of background work has more to do
constexpr DWORD CHANGE_ITEMS = 0x1000;  ///< the list has other rows: set by the frame
constexpr DWORD CHANGE_TITLE = 0x2000;
constexpr DWORD CHANGE_SCRIPTFOUND = 0x4000;  ///< among the paths that the user has named
inline constexpr DWORD CHANGE_ALL = 0xFFFFFFFF;
// Of the second word: what the current script says.
constexpr DWORD SCRIPTCHANGE_DOCUMENT = 0x3;  ///< another script, or all of it
constexpr DWORD SCRIPTCHANGE_METADATA = 0x4;  ///< which fields there are
constexpr DWORD SCRIPTCHANGE_NAMES = 0x8;     ///< what the installed effects are called is known now
constexpr DWORD SCRIPTCHANGE_FORMATS = 0x10;  ///< which formats it can choose
extern std::atomic<DWORD> changeWordA;
extern std::atomic<DWORD> changeWordB;
/// Adds bits and wakes the main loop.
void NoteChange(DWORD wordA, DWORD wordB = 0);
