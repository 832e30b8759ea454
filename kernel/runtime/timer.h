#pragma once

#include "platform/base/types.h"

// Elapsed time. A start value is a counter value in the caller's memory.

extern "C" {
DWORD QvGetMillisec();
DWORD QvGetMicrosec();
DWORD QvGetMillisecEx(const LONGLONG* start);
DWORD QvGetMicrosecEx(const LONGLONG* start);
DWORD QvDeltaMillisecEx(LONGLONG* start);
DWORD QvDeltaMicrosecEx(LONGLONG* start);
DWORD QvTimer_LateInitialize();  ///< 0: the source of time stays as it was chosen
}

void StartTimer();
