#include "platform/base/clock.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <climits>
#include <cstdlib>

#include "platform/base/native.h"

namespace {

using std::chrono::days;

constexpr std::int64_t StepsPerSecond = 10'000'000;
constexpr std::int64_t StepsPerMillisecond = StepsPerSecond / 1000;
constexpr std::int64_t StepsPerDay = 86400 * StepsPerSecond;
constexpr std::int64_t UnixEpoch = 116'444'736'000'000'000;  // 1970 in steps since 1601
constexpr auto FileTimeEpoch = std::chrono::sys_days(std::chrono::year(1601) / 1 / 1);

struct {
    std::atomic<bool> isFrozen;
    std::atomic<std::int64_t> monotonic;
    std::atomic<std::int64_t> fileTime;
} frozen;

std::int64_t RealMonotonic() {
    timespec now;
    clock_gettime(CLOCK_MONOTONIC, &now);
    return now.tv_sec * 1'000'000'000 + now.tv_nsec;
}

std::int64_t Steps(FILETIME time) { return static_cast<std::int64_t>(FileTimeValue(time)); }
FILETIME FromSteps(std::int64_t steps) {
    return FileTimeOfValue(static_cast<ULONGLONG>(std::max<std::int64_t>(steps, 0)));
}

std::int64_t FloorDivide(std::int64_t value, std::int64_t divisor) {
    return value / divisor - (value % divisor < 0 ? 1 : 0);
}

/// How far local time is ahead of UTC at a moment, by the rules of its date.
std::int64_t LocalOffset(std::int64_t utc) {
    const std::time_t seconds = FloorDivide(utc - UnixEpoch, StepsPerSecond);
    std::tm local{};
    tzset();  // localtime_r alone stays in the zone of the start, also when the user has travelled on
    return localtime_r(&seconds, &local) ? local.tm_gmtoff * StepsPerSecond : 0;
}

/// An hour that comes twice means its first pass, one that is left out the time that the old rule gives it.
std::int64_t LocalToUtc(std::int64_t local) {
    const std::int64_t before = LocalOffset(local - StepsPerDay);
    const std::int64_t after = LocalOffset(local + StepsPerDay);
    return LocalOffset(local - before) != before && LocalOffset(local - after) == after ? local - after
                                                                                        : local - before;
}

}  // namespace

std::int64_t MonotonicNanoseconds() { return frozen.isFrozen ? frozen.monotonic.load() : RealMonotonic(); }

DWORD GetTickCount() { return static_cast<DWORD>(MonotonicNanoseconds() / 1'000'000); }

BOOL QueryPerformanceCounter(LARGE_INTEGER* counter) {
    counter->QuadPart = MonotonicNanoseconds();
    return TRUE;
}

BOOL QueryPerformanceFrequency(LARGE_INTEGER* frequency) {
    frequency->QuadPart = 1'000'000'000;
    return TRUE;
}

void GetSystemTimeAsFileTime(FILETIME* time) {
    if (frozen.isFrozen) {
        *time = FromSteps(frozen.fileTime);
        return;
    }
    timespec now;
    clock_gettime(CLOCK_REALTIME, &now);
    *time = FileTimeFromTimespec(now);
}

void GetLocalTime(SYSTEMTIME* time) {
    FILETIME now, local;
    GetSystemTimeAsFileTime(&now);
    FileTimeToLocalFileTime(&now, &local);
    FileTimeToSystemTime(&local, time);
}

BOOL FileTimeToLocalFileTime(const FILETIME* utc, FILETIME* local) {
    const std::int64_t steps = Steps(*utc);
    *local = FromSteps(steps + LocalOffset(steps));
    return TRUE;
}

BOOL LocalFileTimeToFileTime(const FILETIME* local, FILETIME* utc) {
    *utc = FromSteps(LocalToUtc(Steps(*local)));
    return TRUE;
}

BOOL FileTimeToSystemTime(const FILETIME* fileTime, SYSTEMTIME* systemTime) {
    const std::int64_t steps = Steps(*fileTime);
    if (steps < 0) return Fail(ERROR_INVALID_PARAMETER);
    const auto day = FileTimeEpoch + days(steps / StepsPerDay);
    const std::chrono::year_month_day date(day);
    const std::int64_t milliseconds = steps % StepsPerDay / StepsPerMillisecond;
    const auto word = [](auto value) { return static_cast<WORD>(value); };
    *systemTime = {
        .wYear = word(int(date.year())),
        .wMonth = word(unsigned(date.month())),
        .wDayOfWeek = word(std::chrono::weekday(day).c_encoding()),
        .wDay = word(unsigned(date.day())),
        .wHour = word(milliseconds / 3'600'000),
        .wMinute = word(milliseconds / 60'000 % 60),
        .wSecond = word(milliseconds / 1000 % 60),
        .wMilliseconds = word(milliseconds % 1000),
    };
    return TRUE;
}

BOOL SystemTimeToFileTime(const SYSTEMTIME* systemTime, FILETIME* fileTime) {
    const std::chrono::year_month_day date(std::chrono::year(systemTime->wYear), std::chrono::month(systemTime->wMonth),
                                           std::chrono::day(systemTime->wDay));
    if (!date.ok() || systemTime->wYear < 1601 || systemTime->wHour > 23 || systemTime->wMinute > 59 ||
        systemTime->wSecond > 59 || systemTime->wMilliseconds > 999) {
        return Fail(ERROR_INVALID_PARAMETER);
    }
    const std::int64_t seconds = systemTime->wHour * 3600 + systemTime->wMinute * 60 + systemTime->wSecond;
    *fileTime = FromSteps((std::chrono::sys_days(date) - FileTimeEpoch).count() * StepsPerDay +
                          seconds * StepsPerSecond + systemTime->wMilliseconds * StepsPerMillisecond);
    return TRUE;
}

BOOL FileTimeToDosDateTime(const FILETIME* fileTime, WORD* date, WORD* time) {
    SYSTEMTIME parts;
    if (!FileTimeToSystemTime(fileTime, &parts)) return FALSE;
    if (parts.wYear < 1980 || parts.wYear > 2107) return Fail(ERROR_INVALID_PARAMETER);
    *date = static_cast<WORD>((parts.wYear - 1980) << 9 | parts.wMonth << 5 | parts.wDay);
    *time = static_cast<WORD>(parts.wHour << 11 | parts.wMinute << 5 | parts.wSecond / 2);
    return TRUE;
}

BOOL DosDateTimeToFileTime(WORD date, WORD time, FILETIME* fileTime) {
    const SYSTEMTIME parts{
        .wYear = static_cast<WORD>(1980 + (date >> 9)),
        .wMonth = static_cast<WORD>(date >> 5 & 15),
        .wDayOfWeek = 0,
        .wDay = static_cast<WORD>(date & 31),
        .wHour = static_cast<WORD>(time >> 11),
        .wMinute = static_cast<WORD>(time >> 5 & 63),
        .wSecond = static_cast<WORD>((time & 31) * 2),
        .wMilliseconds = 0,
    };
    return SystemTimeToFileTime(&parts, fileTime);
}

LONG CompareFileTime(const FILETIME* a, const FILETIME* b) {
    const ULONGLONG first = FileTimeValue(*a), second = FileTimeValue(*b);
    return first < second ? -1 : first > second ? 1 : 0;
}

FILETIME FileTimeFromTimespec(const timespec& time) {
    return FromSteps(time.tv_sec * StepsPerSecond + time.tv_nsec / 100 + UnixEpoch);
}

timespec TimespecFromFileTime(FILETIME time) {
    const std::int64_t steps = Steps(time) - UnixEpoch;
    const std::int64_t seconds = FloorDivide(steps, StepsPerSecond);
    return {seconds, (steps - seconds * StepsPerSecond) * 100};
}

void Sleep(DWORD milliseconds) {
    // Giving way alone would keep a thread of low priority waiting, so even the shortest sleep is one.
    const std::int64_t length = std::max<std::int64_t>(milliseconds * std::int64_t{1'000'000}, 50'000);
    const std::int64_t end = milliseconds == INFINITE ? LLONG_MAX : RealMonotonic() + length;
    const timespec wake{end / 1'000'000'000, end % 1'000'000'000};
    while (clock_nanosleep(CLOCK_MONOTONIC, TIMER_ABSTIME, &wake, nullptr) == EINTR) {
    }
}

void FreezeClock(const SYSTEMTIME& localTime) {
    FILETIME local{}, utc;
    SystemTimeToFileTime(&localTime, &local);
    LocalFileTimeToFileTime(&local, &utc);
    frozen.monotonic = MonotonicNanoseconds();
    frozen.fileTime = Steps(utc);
    frozen.isFrozen = true;
}

void AdvanceClock(DWORD milliseconds) {
    frozen.monotonic += milliseconds * std::int64_t{1'000'000};
    frozen.fileTime += milliseconds * StepsPerMillisecond;
}

void ReleaseClock() { frozen.isFrozen = false; }
bool IsClockFrozen() { return frozen.isFrozen; }

int MulDiv(int number, int numerator, int denominator) {
    if (denominator == 0) return -1;
    const std::int64_t product = std::int64_t{number} * numerator;
    const std::int64_t divisor = std::abs(std::int64_t{denominator});
    const std::int64_t size = (std::abs(product) + divisor / 2) / divisor;
    const std::int64_t result = (product < 0) == (denominator < 0) ? size : -size;
    return result < INT_MIN || result > INT_MAX ? -1 : static_cast<int>(result);
}
