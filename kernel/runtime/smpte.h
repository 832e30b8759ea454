#pragma once

#include "platform/base/types.h"

// Time codes: frame counts, times in 100-ns units, and texts.

constexpr DWORD QVSMPTE_ANYRATE = 0;  ///< hours, minutes, seconds and frames at a rate given elsewhere
constexpr DWORD QVSMPTE_30 = 1;
constexpr DWORD QVSMPTE_2997DROP = 2;
constexpr DWORD QVSMPTE_25 = 3;
constexpr DWORD QVSMPTE_24 = 4;
constexpr DWORD QVSMPTE_2997 = 5;

/// Positions are counted in 100-ns units.
constexpr double NanoUnits = 1e7;

struct _smpteval {
    DWORD type;
    DWORD hours;
    DWORD minutes;
    DWORD seconds;
    DWORD frames;
    DWORD reserved;
};

extern "C" {
DWORD QVSMPTE_SMPTEToFrameCount(const _smpteval* value);
_smpteval* QVSMPTE_FrameCountToSMPTE(_smpteval* value, DWORD frames);
_smpteval* QVSMPTE_AddSMPTE(_smpteval* a, const _smpteval* b);
_smpteval* QVSMPTE_SubtractSMPTE(_smpteval* a, const _smpteval* b);
_smpteval* QVSMPTE_NanoToSMPTE(LONGLONG time, _smpteval* value);
LONGLONG QVSMPTE_SMPTEToNanos(const _smpteval* value);
LONGLONG QVSMPTE_SmpteLikeToNanos(double rate, const _smpteval* value);
LONG QVSMPTE_TextToSMPTE(LPCSTR text, _smpteval* value);
LONG QVSMPTE_SMPTECompare(const _smpteval* a, const _smpteval* b);
void QVSMPTE_IncrementByFrame(_smpteval* value, DWORD reserved);
void QVSMPTE_DeccrementByFrame(_smpteval* value, DWORD reserved);
}
