#pragma once

#include <string>

#include "platform/base/types.h"

// Modules: the program, its libraries and plug-ins, and language modules, which are bare resource containers.

constexpr DWORD DLL_PROCESS_DETACH = 0;
constexpr DWORD DLL_PROCESS_ATTACH = 1;
constexpr DWORD DLL_THREAD_ATTACH = 2;
constexpr DWORD DLL_THREAD_DETACH = 3;

/// What every module exports. It is called after the module has been loaded, one call at a time; FALSE from
/// the attach fails the load. Static constructors do nothing: a fault in one ends the process.
extern "C" BOOL DllMain(HINSTANCE instance, DWORD reason, void* reserved);

constexpr DWORD LOAD_LIBRARY_AS_DATAFILE = 2;
constexpr DWORD LOAD_WITH_ALTERED_SEARCH_PATH = 8;
constexpr UINT SEM_NOOPENFILEERRORBOX = 0x8000;

HMODULE LoadLibrary(LPCSTR path);
HMODULE LoadLibraryEx(LPCSTR path, HANDLE file, DWORD flags);
BOOL FreeLibrary(HMODULE module);
FARPROC GetProcAddress(HMODULE module, LPCSTR name);
/// NULL names the program. System names such as "KERNEL32" and "USER32" are known without a file.
HMODULE GetModuleHandle(LPCSTR name);
DWORD GetModuleFileName(HMODULE module, LPSTR out, DWORD size);
std::string ModulePath(HMODULE module);  ///< empty, with the last error set, when there is no such module
/// The module whose code or data holds the address, NULL when none does.
HMODULE ModuleFromAddress(const void* address);
UINT SetErrorMode(UINT mode);

/// Makes a call findable by GetProcAddress under a system module's name ("KERNEL32", "USER32", ...).
void RegisterSystemCall(LPCSTR module, LPCSTR name, FARPROC call);

/// Every program of ours starts here: modules that it is linked against are attached before `body` runs and
/// detached after it, the arguments become the command line, and the main thread is guarded.
int RunProgram(int argc, char** argv, int (*body)(HINSTANCE instance, LPSTR commandLine));

// Version information, read from the file without loading it.
DWORD GetFileVersionInfoSize(LPCSTR path, DWORD* reserved);
BOOL GetFileVersionInfo(LPCSTR path, DWORD reserved, DWORD size, void* block);
BOOL VerQueryValue(const void* block, LPCSTR subBlock, void** value, UINT* length);
