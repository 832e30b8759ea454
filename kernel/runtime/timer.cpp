#include "kernel/runtime/timer.h"

#include "platform/base/clock.h"

// The performance counter always exists here and counts whole megahertz, so no other source of time is needed.

namespace {

LONGLONG frequency = 0;
LONGLONG processStart = 0;

LONGLONG Now() {
    LARGE_INTEGER counter;
    QueryPerformanceCounter(&counter);
    return counter.QuadPart;
}

DWORD Milliseconds(LONGLONG ticks) { return static_cast<DWORD>(ticks / (frequency / 1000)); }
DWORD Microseconds(LONGLONG ticks) { return static_cast<DWORD>(ticks / (frequency / 1000000)); }

LONGLONG Restart(LONGLONG* start) {
    const LONGLONG now = Now();
    const LONGLONG ticks = now - *start;
    *start = now;
    return ticks;
}

}  // namespace

void StartTimer() {
    LARGE_INTEGER value;
    QueryPerformanceFrequency(&value);
    frequency = value.QuadPart;
    processStart = Now();
}

DWORD QvGetMillisec() { return QvGetMillisecEx(&processStart); }
DWORD QvGetMicrosec() { return QvGetMicrosecEx(&processStart); }
DWORD QvGetMillisecEx(const LONGLONG* start) { return Milliseconds(Now() - *start); }
DWORD QvGetMicrosecEx(const LONGLONG* start) { return Microseconds(Now() - *start); }
DWORD QvDeltaMillisecEx(LONGLONG* start) { return Milliseconds(Restart(start)); }
DWORD QvDeltaMicrosecEx(LONGLONG* start) { return Microseconds(Restart(start)); }
DWORD QvTimer_LateInitialize() { return 0; }
