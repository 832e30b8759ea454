#pragma once

#include "kernel/audio/sample_types.h"

// Conversion between the sample layouts. To integers it truncates toward zero and clips; nothing dithers. With
// any gain other than 1.0 samples are scaled; at 1.0 integers are shifted, and nothing is lost that fits.

/// Converts single samples, frames times channels of them. Both buffers may be the same when it holds the wider
/// layout. No other overlap is allowed.
using tQVAUDIOCOPYFUNC = void (*)(void* dst, const void* src, LONG samples, float gain);

extern "C" {
/// NULL when there is no conversion between the two.
tQVAUDIOCOPYFUNC QvAudio_GetCopyFunction2(QVSAMPLETYPE dstType, QVSAMPLETYPE srcType);
tQVAUDIOCOPYFUNC QvAudio_GetCopyFunction(const WAVEFORMATEX* dst, const WAVEFORMATEX* src);
/// Whole frames. Both formats have the same number of channels. E_NOTIMPL when there is no conversion.
HRESULT QvAudio_Copy(const WAVEFORMATEX* dstFormat, void* dst, const WAVEFORMATEX* srcFormat, const void* src,
                     LONG frames, float gain);
}
