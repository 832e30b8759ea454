#pragma once

#include <string>
#include <string_view>

#include "platform/base/types.h"

// Threads and processes.

using THREAD_START_ROUTINE = DWORD (*)(void* parameter);

constexpr int THREAD_PRIORITY_LOWEST = -2;
constexpr int THREAD_PRIORITY_BELOW_NORMAL = -1;
constexpr int THREAD_PRIORITY_NORMAL = 0;
constexpr int THREAD_PRIORITY_ABOVE_NORMAL = 1;
constexpr int THREAD_PRIORITY_HIGHEST = 2;

/// Runs at once, inside a fault guard. The handle becomes ready when the thread has ended.
HANDLE CreateThread(struct SECURITY_ATTRIBUTES* security, std::size_t stackSize, THREAD_START_ROUTINE start,
                    void* parameter, DWORD flags, DWORD* threadId);
DWORD GetCurrentThreadId();
HANDLE GetCurrentThread();
BOOL GetExitCodeThread(HANDLE thread, DWORD* code);
BOOL SetThreadPriority(HANDLE thread, int priority);

/// Gives a thread that a library started what our code relies on: an alternate signal stack, and the attach
/// and detach calls of the modules.
void AdoptCurrentThread();

struct STARTUPINFO {
    DWORD cb;
    LPSTR lpReserved;
    LPSTR lpDesktop;
    LPSTR lpTitle;
    DWORD dwX, dwY, dwXSize, dwYSize;
    DWORD dwXCountChars, dwYCountChars, dwFillAttribute;
    DWORD dwFlags;
    WORD wShowWindow;
    WORD cbReserved2;
    BYTE* lpReserved2;
    HANDLE hStdInput, hStdOutput, hStdError;
};

struct PROCESS_INFORMATION {
    HANDLE hProcess;
    HANDLE hThread;
    DWORD dwProcessId;
    DWORD dwThreadId;
};

/// The first token of the command line names the program; its arguments are split by quotes, never by a shell.
BOOL CreateProcess(LPCSTR application, LPSTR commandLine, struct SECURITY_ATTRIBUTES* process,
                   struct SECURITY_ATTRIBUTES* thread, BOOL inheritHandles, DWORD flags, void* environment,
                   LPCSTR directory, STARTUPINFO* startup, PROCESS_INFORMATION* information);
BOOL GetExitCodeProcess(HANDLE process, DWORD* code);
BOOL TerminateProcess(HANDLE process, UINT code);  ///< its exit code is that of a killed one, whatever is asked for
[[noreturn]] void ExitProcess(UINT code);

/// The process's command line, made anew from its arguments: paths are C:\... texts, also behind '@' and
/// behind the colon of a switch.
LPSTR GetCommandLine();
/// What GetCommandLine is made from. RunProgram sets it.
void SetCommandLineArguments(int argc, char** argv);
/// One argument as the command line shows it, without quotes.
std::string TranslateArgument(std::string_view argument);
