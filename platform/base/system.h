#pragma once

#include <string>

#include "platform/base/types.h"

// Facts about the machine, periodic ticks and named sounds.

constexpr DWORD VER_PLATFORM_WIN32_WINDOWS = 1;
constexpr DWORD VER_PLATFORM_WIN32_NT = 2;
constexpr DWORD VER_PLATFORM_UNIX = 10;

struct OSVERSIONINFO {
    DWORD dwOSVersionInfoSize;
    DWORD dwMajorVersion;  ///< at least 4, or the program refuses to start
    DWORD dwMinorVersion;
    DWORD dwBuildNumber;
    DWORD dwPlatformId;  ///< neither of the two above: the program then claims no false system name
    char szCSDVersion[128];
};
BOOL GetVersionEx(OSVERSIONINFO* information);

constexpr DWORD PROCESSOR_INTEL_486 = 486;
constexpr DWORD PROCESSOR_INTEL_PENTIUM = 586;

std::string SystemName();     ///< of the distribution, with its version
std::string SystemRelease();  ///< of its kernel

struct SYSTEM_INFO {
    DWORD dwOemId;
    DWORD dwPageSize;
    void* lpMinimumApplicationAddress;
    void* lpMaximumApplicationAddress;
    DWORD_PTR dwActiveProcessorMask;
    DWORD dwNumberOfProcessors;
    DWORD dwProcessorType;
    DWORD dwAllocationGranularity;
    WORD wProcessorLevel;
    WORD wProcessorRevision;
};
void GetSystemInfo(SYSTEM_INFO* information);

struct MEMORYSTATUS {
    DWORD dwLength;
    DWORD dwMemoryLoad;  ///< percent of the physical memory
    ULONGLONG dwTotalPhys;
    ULONGLONG dwTotalPageFile;  ///< physical memory and swap space
    ULONGLONG dwTotalVirtual;
};
void GlobalMemoryStatus(MEMORYSTATUS* status);

constexpr UINT TIME_PERIODIC = 1;  ///< without it there is one tick
using TIMECALLBACK = void (*)(UINT id, UINT message, DWORD_PTR user, DWORD_PTR reserved1, DWORD_PTR reserved2);
/// Ticks on a thread of its own, by real time even while the clock is frozen. The id, or 0.
UINT timeSetEvent(UINT delay, UINT resolution, TIMECALLBACK callback, DWORD_PTR user, UINT flags);
/// 0 for a known id. After it returns no tick runs or starts, unless the call came from the tick itself.
UINT timeKillEvent(UINT id);

constexpr UINT SND_ASYNC = 0x0001;
constexpr UINT SND_NODEFAULT = 0x0002;
constexpr UINT SND_ALIAS = 0x00010000;
/// Starts one of the program's named sounds from the user's sound theme. Without a device nothing happens, and
/// nothing fails.
BOOL sndPlaySound(LPCSTR name, UINT flags);
