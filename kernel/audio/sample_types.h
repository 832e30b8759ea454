#pragma once

#include "platform/media/wave_format.h"

// The sample layouts that the program works on, and how format records name them.

enum QVSAMPLETYPE : LONG {
    QVSAMPLE_NONE = 0,
    QVSAMPLE_PCM8 = 16,  ///< unsigned, silence is 128
    QVSAMPLE_PCM16 = 17,
    QVSAMPLE_PCM24 = 18,  ///< packed in 3 bytes
    QVSAMPLE_PCM32 = 19,
    QVSAMPLE_FLOAT32 = 32,
    QVSAMPLE_FLOAT64 = 33,
    QVSAMPLE_UNPACKED24 = 48,  ///< the low 24 bits of 32, with the sign in the rest
    QVSAMPLE_SIGNED8 = 49,
    QVSAMPLE_BIGENDIAN16 = 64,
    QVSAMPLE_BIGENDIAN24 = 65,
    QVSAMPLE_BIGENDIAN32 = 66,
};

// The system's private format tags.
constexpr WORD QVWAVE_FORMAT_UNPACKED = 0xFE00;
constexpr WORD QVWAVE_FORMAT_SIGNED = 0xFE01;
constexpr WORD QVWAVE_FORMAT_BIGENDIAN = 0xFE02;

extern "C" {
/// Full scale of a bit depth (not of a sample type); 1.0 for depths other than 8, 16, 24 and 32.
double QvAudio_GetNormalizeFactor(LONG bits);
WORD QvAudio_FormatTagFromSampleType(QVSAMPLETYPE type);
LONG QvAudio_BitsFromSampleType(QVSAMPLETYPE type);
LONG QvAudio_BytesFromSampleType(QVSAMPLETYPE type);
QVSAMPLETYPE QvAudio_GetSampleType(const WAVEFORMATEX* format);
/// Repairs a PCM record in place; 1 when anything changed.
BOOL QvAudio_FixBadWfx(WAVEFORMATEX* format);
/// Compares tag, channels, rate and bits, and nothing else.
BOOL QvAudio_IsEqualFormat(const WAVEFORMATEX* a, const WAVEFORMATEX* b);
HRESULT QvAudio_FillSilence(const WAVEFORMATEX* format, void* buffer, LONG frames);
}

/// True for tag 1, tag 3 and the private tags: the formats that need no codec.
inline bool IsNativeFormatTag(WORD tag) {
    return tag == WAVE_FORMAT_PCM || tag == WAVE_FORMAT_IEEE_FLOAT || tag == QVWAVE_FORMAT_UNPACKED ||
           tag == QVWAVE_FORMAT_SIGNED || tag == QVWAVE_FORMAT_BIGENDIAN;
}

/// Samples that need no codec, in a record that doesn't contradict itself.
inline bool IsPlainFormat(const WAVEFORMATEX& format) {
    return IsNativeFormatTag(format.wFormatTag) && format.nBlockAlign != 0 &&
           format.nBlockAlign == format.nChannels * (format.wBitsPerSample / 8);
}

/// A plain record for frames of the given layout.
inline WAVEFORMATEX FormatOfSampleType(QVSAMPLETYPE type, WORD channels, DWORD rate) {
    const WORD align = static_cast<WORD>(channels * QvAudio_BytesFromSampleType(type));
    const WORD bits = static_cast<WORD>(QvAudio_BitsFromSampleType(type));
    return {QvAudio_FormatTagFromSampleType(type), channels, rate, rate * align, align, bits, 0};
}
