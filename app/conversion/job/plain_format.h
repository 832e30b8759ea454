#pragma once

#include "kernel/audio/sample_types.h"

/// The format itself when it is plain, else 16-bit samples of its rate and channels.
inline WAVEFORMATEX PlainFormat(WAVEFORMATEX format) {
    format.cbSize = 0;
    return IsPlainFormat(format) ? format : FormatOfSampleType(QVSAMPLE_PCM16, format.nChannels, format.nSamplesPerSec);
}
