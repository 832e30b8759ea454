#pragma once

#include <ctime>

#include "platform/base/types.h"

// Every clock of the program is read here, and tests can set them all.

DWORD GetTickCount();  ///< milliseconds, wraps at 32 bits
/// The count that the others derive from: nanoseconds that setting the system's time doesn't move.
std::int64_t MonotonicNanoseconds();

union LARGE_INTEGER {
    struct {
        DWORD LowPart;
        LONG HighPart;
    };
    LONGLONG QuadPart;
};
BOOL QueryPerformanceCounter(LARGE_INTEGER* counter);
BOOL QueryPerformanceFrequency(LARGE_INTEGER* frequency);  ///< a whole number of MHz below 2^32

void GetLocalTime(SYSTEMTIME* time);
void GetSystemTimeAsFileTime(FILETIME* time);

// UTC becomes local time by the rules of that date, not of today.
BOOL FileTimeToLocalFileTime(const FILETIME* utc, FILETIME* local);
BOOL LocalFileTimeToFileTime(const FILETIME* local, FILETIME* utc);
BOOL FileTimeToSystemTime(const FILETIME* fileTime, SYSTEMTIME* systemTime);
BOOL SystemTimeToFileTime(const SYSTEMTIME* systemTime, FILETIME* fileTime);
BOOL FileTimeToDosDateTime(const FILETIME* fileTime, WORD* date, WORD* time);  ///< fails before 1980
BOOL DosDateTimeToFileTime(WORD date, WORD time, FILETIME* fileTime);
LONG CompareFileTime(const FILETIME* a, const FILETIME* b);
constexpr ULONGLONG FileTimeValue(FILETIME time) {
    return static_cast<ULONGLONG>(time.dwHighDateTime) << 32 | time.dwLowDateTime;
}
/// When a file was written to. Programs that bring files to other computers cut the fraction of the second off
/// afterwards: that changes nothing in the file.
struct WriteTime {
    ULONGLONG value = 0;
    constexpr bool operator==(const WriteTime& other) const {
        constexpr ULONGLONG Second = 10'000'000;
        const bool isCut = value % Second == 0 || other.value % Second == 0;
        return value == other.value || (isCut && value / Second == other.value / Second);
    }
};
constexpr FILETIME FileTimeOfValue(ULONGLONG value) {
    return {static_cast<DWORD>(value), static_cast<DWORD>(value >> 32)};
}

FILETIME FileTimeFromTimespec(const timespec& time);
timespec TimespecFromFileTime(FILETIME time);

void Sleep(DWORD milliseconds);  ///< 0 and 1 really let other threads run

/// For tests: from now on the time and the tick count stand still and move only by AdvanceClock. Window timers
/// follow them; Sleep and the time-outs of waits go on by real time.
void FreezeClock(const SYSTEMTIME& localTime);
void AdvanceClock(DWORD milliseconds);
void ReleaseClock();
bool IsClockFrozen();

/// 64-bit product, rounded to nearest, halves away from zero; -1 for a zero divisor or an overflow.
int MulDiv(int number, int numerator, int denominator);
