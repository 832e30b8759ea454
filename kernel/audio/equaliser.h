#pragma once

#include "platform/media/wave_format.h"

// An equaliser of any number of bands for interleaved real numbers.

constexpr LONG QVEQ_LOWSHELF = 0;
constexpr LONG QVEQ_PEAK = 1;
constexpr LONG QVEQ_HIGHSHELF = 2;

struct tQVEQBAND {
    double level;  ///< in dB, -100 to 25
    double width;  ///< in octaves, 0.1 to 5, for peaks
    double freq;   ///< in Hz, from 1 to just below half the sample rate
    LONG kind;
    LONG enabled;
};

using HQVEQ = struct tQVEQ*;

extern "C" {
/// For float and double formats only. With `crossFade` new settings are faded in over 32 frames.
HRESULT QvEq_Init(HQVEQ* out, const WAVEFORMATEX* format, const tQVEQBAND* bands, LONG bandCount, BOOL crossFade);
/// Takes as many bands as the equaliser was opened with, and writes back the values that it uses.
void QvEq_Reset(HQVEQ equaliser, tQVEQBAND* bands, BOOL clearState);
// The buffers may be the same.
void QvEq_ProcessFloat(HQVEQ equaliser, float* dst, const float* src, DWORD frames);
void QvEq_ProcessDouble(HQVEQ equaliser, double* dst, const double* src, DWORD frames);
void QvEq_Close(HQVEQ equaliser);
}
