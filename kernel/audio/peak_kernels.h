#pragma once

#include "kernel/audio/sample_types.h"

// A peak is the lowest and the highest sample of one channel over a block of frames, each in the layout of one sample
// type. Arrays hold one peak for each channel, block after block.

/// Stands for peaks of any layout.
struct tQVAUDIOPEAK_SAMPLESMINMAX;

/// Block sizes and positions count in parts of a frame, so that blocks can cover a length evenly.
constexpr DWORD QVAUDIOPEAK_FRAMEUNIT = 16384;

/// Folds frames into the running peaks, which are in the source's layout, until the block is full; then writes its
/// peaks and answers 1. 0 when the frames ran out before. The next block begins with the last frame of the one before.
using tQVAUDIOPEAKFUNC = LONG (*)(tQVAUDIOPEAK_SAMPLESMINMAX* peaks, LONG index, DWORD blockSize, const void** cursor,
                                  LONG* available, DWORD* position, LONG channels, tQVAUDIOPEAK_SAMPLESMINMAX* running);

extern "C" {
/// Peaks that any sample widens.
HRESULT QvAudioPeak_InitMinMaxArray(QVSAMPLETYPE type, LONG count, tQVAUDIOPEAK_SAMPLESMINMAX* peaks);
/// For 16-bit, signed 8-bit and float peaks; NULL for sources that have to be converted first.
tQVAUDIOPEAKFUNC QvAudioPeak_GetMinMaxFunction(QVSAMPLETYPE peakType, QVSAMPLETYPE sourceType);
LONG QvAudioPeak_CalcMinMax(QVSAMPLETYPE sourceType, QVSAMPLETYPE peakType, tQVAUDIOPEAK_SAMPLESMINMAX* peaks,
                            LONG index, DWORD blockSize, const void** cursor, LONG* available, DWORD* position,
                            LONG channels, tQVAUDIOPEAK_SAMPLESMINMAX* running);
/// Copies peaks and converts them.
HRESULT QvAudioPeak_PrimeMinMaxArray(QVSAMPLETYPE dstType, DWORD count, tQVAUDIOPEAK_SAMPLESMINMAX* dst,
                                     QVSAMPLETYPE srcType, const void* src);

using tQVAUDIOPEAKRESAMPLEFUNC = void (*)(void* dst, LONG outUnit, LONG inUnit, LONG startOffset, const void* src,
                                          LONG count, LONG channels);
/// NULL for peaks that would have to become finer.
tQVAUDIOPEAKRESAMPLEFUNC QvAudioPeak_GetPeakResampleFunction(QVSAMPLETYPE peakType, BOOL finer);
/// Each output peak covers outUnit / inUnit input peaks, and the zero line.
HRESULT QvAudioPeak_Resample(QVSAMPLETYPE peakType, void* dst, LONG outUnit, LONG inUnit, LONG startOffset,
                             const void* src, LONG count, LONG channels);
}

/// Turns samples into peaks of their own, in the same buffer.
HRESULT ExpandToPeaks(QVSAMPLETYPE peakType, void* samples, LONG count);
/// Widens peaks by those of another array.
HRESULT MergePeaks(QVSAMPLETYPE peakType, void* peaks, const void* others, LONG count);
