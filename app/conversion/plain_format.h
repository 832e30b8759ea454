#pragma once

#include "kernel/audio/sample_types.h"

/// Samples that need no codec, in a record that doesn't contradict itself.
inline bool IsPlainFormat(const WAVEFORMATEX& format) {
    const WORD tag = format.wFormatTag;
    const bool isNative = tag == WAVE_FORMAT_PCM || tag == WAVE_FORMAT_IEEE_FLOAT ||
                          (tag >= QVWAVE_FORMAT_UNPACKED && tag <= QVWAVE_FORMAT_BIGENDIAN);
    return isNative && format.nBlockAlign != 0 && format.nBlockAlign == format.wBitsPerSample / 8 * format.nChannels;
}

/// The format itself when it is plain, else 16-bit samples of its rate and channels.
inline WAVEFORMATEX PlainFormat(WAVEFORMATEX format) {
    format.cbSize = 0;
    if (IsPlainFormat(format)) return format;
    format.wFormatTag = WAVE_FORMAT_PCM;
    format.wBitsPerSample = 16;
    format.nBlockAlign = static_cast<WORD>(format.nChannels * 2);
    format.nAvgBytesPerSec = format.nBlockAlign * format.nSamplesPerSec;
    return format;
}

/// The record of frames with samples of that type.
inline WAVEFORMATEX PlainFormat(QVSAMPLETYPE type, WORD channels, DWORD rate) {
    const LONG alignment = QvAudio_BytesFromSampleType(type) * channels;
    return {QvAudio_FormatTagFromSampleType(type),
            channels,
            rate,
            rate * static_cast<DWORD>(alignment),
            static_cast<WORD>(alignment),
            static_cast<WORD>(QvAudio_BitsFromSampleType(type)),
            0};
}
