#pragma once

#include "kernel/runtime/smpte.h"

// Positions in time, in 100-ns units, as texts in many formats.

constexpr LONG QVPOS_SAMPLES = 0;
constexpr LONG QVPOS_TIME = 1;
constexpr LONG QVPOS_SECONDS = 2;
constexpr LONG QVPOS_TIMEFRAMES = 3;
constexpr LONG QVPOS_FRAMES = 4;
constexpr LONG QVPOS_MEASURES = 5;
constexpr LONG QVPOS_SMPTE2997 = 6;
constexpr LONG QVPOS_SMPTE30 = 7;
constexpr LONG QVPOS_SMPTE2997DROP = 8;
constexpr LONG QVPOS_SMPTE25 = 9;
constexpr LONG QVPOS_SMPTE24 = 10;
constexpr LONG QVPOS_NANOS = 11;
constexpr LONG QVPOS_MICROSECONDS = 12;
constexpr LONG QVPOS_MEASURES0 = 13;
constexpr LONG QVPOS_BEATS = 14;
constexpr LONG QVPOS_FEET40 = 15;
constexpr LONG QVPOS_FEET16 = 16;

struct _qvposfmt {
    LONG type;
    DWORD sampleRate;
    double frameRate;
    double tempo;
    LONGLONG origin;
    WORD reserved;
    WORD beatsPerMeasure;
    DWORD ticksPerBeat;
};

constexpr DWORD QVPOS_WITHOUTFRACTION = 1;
constexpr DWORD QVPOS_RAW = 2;  ///< ignores the origin: right for lengths
constexpr DWORD QVPOS_LIMITED = 4;

extern "C" {
LONG QvNanoTimeToTextFormat(LPSTR out, const _qvposfmt* format, LONGLONG time, LPCSTR text, DWORD flags);
LONG QvNanoTimeToTextEx(LPSTR out, const _qvposfmt* format, LONGLONG time, DWORD flags);
LONG QvNanoTimeToText(LPSTR out, const _qvposfmt* format, LONGLONG time, BOOL withoutFraction);
void QvNanoTimeToMeasures(LONGLONG time, const _qvposfmt* format, DWORD* measures, DWORD* beats, DWORD* ticks);
void QvNanoTimeToHMSF(LONGLONG time, _smpteval* value, double rate);
LONGLONG QvHMSFToNanoTime(const _smpteval* value, double rate);
LONGLONG QvTextToNanoTimeToken2(LPCSTR text, const _qvposfmt* format, LONGLONG fallback, LONGLONG minimum,
                                LONGLONG maximum, DWORD flags, LPCSTR* end);
LONGLONG QvTextToNanoTimeToken(LPCSTR text, const _qvposfmt* format, BOOL withoutFraction, LPCSTR* end);
LONGLONG QvTextToNanoTimeTokenEx(LPCSTR text, const _qvposfmt* format, BOOL withoutFraction, LONGLONG fallback,
                                 LONGLONG minimum, LONGLONG maximum, LPCSTR* end);
LONGLONG QvTextToTimeToken(LPCSTR text, const _qvposfmt* format, DWORD flags, LPCSTR* end);
LONGLONG QvTextToHMSFToken(LPCSTR text, const _qvposfmt* format, DWORD flags, LPCSTR* end);
LONGLONG QvTextToMusicTimeToken(LPCSTR text, const _qvposfmt* format, DWORD flags, LPCSTR* end);
LONGLONG QvTextToFeetAndFramesToken(LPCSTR text, const _qvposfmt* format, BOOL fortyFrames);
LONG QvTicksToText(LPSTR out, const _qvposfmt* format, LONGLONG ticks, LONG oneBased, BOOL withoutTicks, LONG unit);
LONGLONG QvTextToTicks(LPCSTR text, const _qvposfmt* format, LONG oneBased, LONG unit);
}
