#pragma once

#include "platform/media/wave_format.h"

// Changes to the channels of interleaved frames. None of them changes the sample layout.

extern "C" {
HRESULT QvAudio_FillSilenceChannel(const WAVEFORMATEX* format, void* buffer, LONG channel, LONG frames);
/// One channel into many, or many into one: added up and clipped, or their average. E_FAIL for other pairs. The
/// buffers may be the same when it holds the larger frames.
HRESULT QvAudio_ChannelChange(void* dst, LONG dstChannels, const void* src, const WAVEFORMATEX* srcFormat, LONG frames);
HRESULT QvAudio_ChannelChangeAvg(void* dst, LONG dstChannels, const void* src, const WAVEFORMATEX* srcFormat,
                                 LONG frames);
/// Copies one channel into a buffer of its own.
HRESULT QvAudio_ExtractChannel(void* dst, LONG channel, const void* src, const WAVEFORMATEX* srcFormat, LONG frames);
/// Every channel becomes the average of all.
HRESULT QvAudio_MonoChannel(void* dst, const void* src, const WAVEFORMATEX* format, LONG frames);
}
