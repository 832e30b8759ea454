#pragma once

#include "kernel/audio/sample_types.h"

// Changes the sample rate of interleaved frames: as a stream, block after block, or a single block at once.

// Modes, the low four bits of the flags. Integer layouts are always interpolated linearly and never filtered.
constexpr DWORD QVRESAMPLE_LINEAR = 2;
constexpr DWORD QVRESAMPLE_SINC = 3;
// A low-pass at the lower of the two rates' limits, by its order.
constexpr DWORD QVRESAMPLE_FILTER2 = 0x10;
constexpr DWORD QVRESAMPLE_FILTER4 = 0x20;
constexpr DWORD QVRESAMPLE_FILTER6 = 0x30;
/// Blocks are counted in output frames instead of source frames.
constexpr DWORD QVRESAMPLE_OUTPUTDRIVEN = 0x1000;
/// No filter where it would have to run over the source.
constexpr DWORD QVRESAMPLE_KEEPSOURCE = 0x2000;

constexpr LONG QVRESAMPLE_MAXCHANNELS = 32;

struct tQVRESAMPLEINSTANCE;

extern "C" {
HRESULT QvAudio_ResampleOpen(tQVRESAMPLEINSTANCE** out, QVSAMPLETYPE type, LONG srcRate, LONG dstRate, LONG channels,
                             DWORD flags);
/// For any ratio of destination to source rate. Integer layouts know whole rates only, and stay at 1.
HRESULT QvAudio_ResampleOpenEx(tQVRESAMPLEINSTANCE** out, QVSAMPLETYPE type, LONG channels, double ratio, DWORD flags);
// What is 0 stays as it is. A full reset begins a new stream; otherwise the sound goes on at the new rate. When
// memory runs out the stream is closed.
HRESULT QvAudio_ResampleReset(tQVRESAMPLEINSTANCE* stream, QVSAMPLETYPE type, LONG srcRate, LONG dstRate, LONG channels,
                              BOOL full);
HRESULT QvAudio_ResampleResetEx(tQVRESAMPLEINSTANCE* stream, QVSAMPLETYPE type, double ratio, LONG channels, BOOL full);
LONG QvAudio_ResampleClose(tQVRESAMPLEINSTANCE* stream);

/// Converts the next block and answers the frames written: `count` times the ratio, and two more at most. In linear
/// mode both buffers may be the same when the rate rises. Sinc mode keeps the last 12 source frames back until more
/// sound follows; QvAudio_Resample_Sinc without source frames asks for the rest.
LONGLONG QvAudio_ResampleEx(tQVRESAMPLEINSTANCE* stream, void* dst, const void* src, LONG count);
/// The next block of a float or double stream in sinc mode, with room for `dstFrames`. What doesn't fit is lost.
LONGLONG QvAudio_Resample_Sinc(QVSAMPLETYPE type, LONG channels, void* dst, LONG dstFrames, const void* src,
                               LONG srcFrames, tQVRESAMPLEINSTANCE* stream);

/// Makes exactly `dstFrames` of a single block.
HRESULT QvAudio_Resample(const WAVEFORMATEX* format, void* dst, LONG dstFrames, const void* src, LONG srcFrames);
/// Spreads blocks of any length over blocks of any other. With 0 destination frames the source frame of that index
/// becomes the one before the next block. -1 for layouts that it doesn't take.
LONG QvAudio_ResampleStupid(tQVRESAMPLEINSTANCE* stream, void* dst, LONG dstFrames, const void* src, LONG srcFrames);

LONGLONG QvAudio_ResampleGetSrcFromDst(const tQVRESAMPLEINSTANCE* stream, LONGLONG dstFrames);
LONGLONG QvAudio_ResampleGetDstFromSrc(const tQVRESAMPLEINSTANCE* stream, LONGLONG srcFrames);

// Totals since the last reset, for the caller's books.
LONGLONG QvAudio_ResampleGetSrcPos(const tQVRESAMPLEINSTANCE* stream);
LONGLONG QvAudio_ResampleGetDstPos(const tQVRESAMPLEINSTANCE* stream);
void QvAudio_ResampleSetSrcPos(tQVRESAMPLEINSTANCE* stream, LONGLONG frames);
void QvAudio_ResampleSetDstPos(tQVRESAMPLEINSTANCE* stream, LONGLONG frames);
void QvAudio_ResampleSetSrcOffset(tQVRESAMPLEINSTANCE* stream, LONGLONG frames);
void QvAudio_ResampleSetDstOffset(tQVRESAMPLEINSTANCE* stream, LONGLONG frames);
/// Sets the frame before the next block, for two channels.
void QvAudio_ResampleStuffPrevSample(tQVRESAMPLEINSTANCE* stream, double first, double second);
}
