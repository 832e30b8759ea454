#pragma once

#include "platform/base/types.h"

// Recursive filters from analogue prototypes, run over interleaved frames of real numbers.

constexpr LONG QVIIR_MAXPOLES = 8;

// Response kinds. Every other value is a low-pass too.
constexpr LONG QVIIR_LOWPASS = 0;
constexpr LONG QVIIR_HIGHPASS = 1;
constexpr LONG QVIIR_BANDSTOP = 2;
constexpr LONG QVIIR_BANDPASS = 3;
constexpr LONG QVIIR_RESONATOR = 4;  ///< first-order band-pass, or a notch at QVIIR_NOTCHLEVEL
constexpr LONG QVIIR_LOWSHELF = 5;
constexpr LONG QVIIR_HIGHSHELF = 6;

// Prototypes. Every other value is a Butterworth.
constexpr LONG QVIIR_BUTTERWORTH = 0;
constexpr LONG QVIIR_CHEBYSHEV = 1;  ///< with 1 dB of ripple
constexpr LONG QVIIR_BESSEL = 2;

constexpr double QVIIR_NOTCHLEVEL = -100.0;

struct tQVIIRPARAM {
    LONG kind;
    LONG prototype;
    LONG order;
    double freq;   ///< corner or centre, as a fraction of the sample rate
    double width;  ///< in octaves, for bands
    double level;  ///< in dB, for shelves
};

/// One filter for one channel. All zeros is a fresh record; the owner clears `state` to start anew.
struct tQVIIRFILTER {
    double feedback[QVIIR_MAXPOLES];
    double feedforward[QVIIR_MAXPOLES];
    double state[QVIIR_MAXPOLES];  ///< newest first
    double feedforward0;
    LONG count;
    double gain;
    double direct;  ///< how much of the unfiltered input is added
};

extern "C" {
/// 0, or -1 for a design that doesn't fit the record, which then stays as it was. The state is always kept.
LONG QvIIR_Design(const tQVIIRPARAM* param, tQVIIRFILTER* filter);
// One filter record for each channel. The buffers may be the same.
void QvIIR_ProcessFloat(float* dst, const float* src, LONG frames, LONG channels, tQVIIRFILTER* filters);
void QvIIR_ProcessDouble(double* dst, const double* src, LONG frames, LONG channels, tQVIIRFILTER* filters);
}

/// Makes a filter go on as if it had heard nothing but this value for ever.
void SettleFilter(tQVIIRFILTER& filter, double value);
