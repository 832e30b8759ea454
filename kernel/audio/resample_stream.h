#pragma once

#include <vector>

#include "kernel/audio/iir.h"
#include "kernel/audio/resample.h"

// What a stream of resampled sound remembers from block to block.

struct tQVRESAMPLEINSTANCE {
    QVSAMPLETYPE type = QVSAMPLE_NONE;
    LONG channels = 0;
    LONG srcRate = 0;
    LONG dstRate = 0;
    DWORD mode = 0;
    LONG filterOrder = 0;  ///< 0 for none
    bool isOutputDriven = false;
    bool keepsSource = false;

    // Time is counted in whole parts of a source frame: a stream never drifts, and the size of its blocks leaves no
    // trace in the sound.
    LONGLONG unit = 1;      ///< parts of a source frame
    LONGLONG step = 1;      ///< from one output frame to the next
    LONGLONG position = 0;  ///< of the next output frame, counted from the next block's first source frame
    double ratio = 1;       ///< unit / step

    /// The last two source frames, the older one first: the next output frame may lie between them.
    double previous[2][QVRESAMPLE_MAXCHANNELS]{};
    tQVIIRFILTER filters[QVRESAMPLE_MAXCHANNELS]{};

    std::vector<BYTE> scratch;  ///< linear mode: the source, where it can't be read in place

    std::vector<double> history;       ///< sinc mode: the frames around `position`, channel after channel
    std::vector<double> phaseWeights;  ///< sinc mode: for each part of a source frame, where there are few
    LONG silentFrames = 0;             ///< sinc mode: what a flush has put behind the sound so far

    LONGLONG srcTotal = 0;
    LONGLONG dstTotal = 0;
    LONGLONG srcOffset = 0;
    LONGLONG dstOffset = 0;

    bool IsReal() const { return type == QVSAMPLE_FLOAT32 || type == QVSAMPLE_FLOAT64; }
    bool IsSinc() const { return mode == QVRESAMPLE_SINC && IsReal(); }
    bool IsFiltered() const { return filterOrder != 0 && IsReal(); }
    double Phase() const { return static_cast<double>(position) / static_cast<double>(unit); }
};

/// Runs a stream's low-pass over frames of its own layout, which must be real numbers.
void FilterFrames(tQVRESAMPLEINSTANCE& stream, void* dst, const void* src, LONG frames);
