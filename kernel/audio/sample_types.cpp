#include "kernel/audio/sample_types.h"

#include <cstring>

namespace {

struct SampleTypeRow {
    QVSAMPLETYPE type;
    WORD tag;
    BYTE bits;
    BYTE bytes;
};

constexpr SampleTypeRow SampleTypes[] = {
    {QVSAMPLE_PCM8, WAVE_FORMAT_PCM, 8, 1},
    {QVSAMPLE_PCM16, WAVE_FORMAT_PCM, 16, 2},
    {QVSAMPLE_PCM24, WAVE_FORMAT_PCM, 24, 3},
    {QVSAMPLE_PCM32, WAVE_FORMAT_PCM, 32, 4},
    {QVSAMPLE_FLOAT32, WAVE_FORMAT_IEEE_FLOAT, 32, 4},
    {QVSAMPLE_FLOAT64, WAVE_FORMAT_IEEE_FLOAT, 64, 8},
    {QVSAMPLE_UNPACKED24, QVWAVE_FORMAT_UNPACKED, 32, 4},
    {QVSAMPLE_SIGNED8, QVWAVE_FORMAT_SIGNED, 8, 1},
    {QVSAMPLE_BIGENDIAN16, QVWAVE_FORMAT_BIGENDIAN, 16, 2},
    {QVSAMPLE_BIGENDIAN24, QVWAVE_FORMAT_BIGENDIAN, 24, 3},
    {QVSAMPLE_BIGENDIAN32, QVWAVE_FORMAT_BIGENDIAN, 32, 4},
};

constexpr SampleTypeRow NoType{};

const SampleTypeRow& FindRow(QVSAMPLETYPE type) {
    for (const SampleTypeRow& row : SampleTypes)
        if (row.type == type) return row;
    return NoType;
}

// A record that was cut to its first 18 bytes has no sub-format behind it.
const WAVEFORMATEXTENSIBLE* ExtensiblePcm(const WAVEFORMATEX* format) {
    if (format->cbSize < sizeof(WAVEFORMATEXTENSIBLE) - sizeof(WAVEFORMATEX)) return nullptr;
    const auto* extensible = reinterpret_cast<const WAVEFORMATEXTENSIBLE*>(format);
    const GUID subFormat = extensible->SubFormat;
    return subFormat == KSDATAFORMAT_SUBTYPE_PCM ? extensible : nullptr;
}

QVSAMPLETYPE PcmType(WORD bits) {
    switch (bits) {
        case 8:
            return QVSAMPLE_PCM8;
        case 16:
            return QVSAMPLE_PCM16;
        case 24:
            return QVSAMPLE_PCM24;
        case 32:
            return QVSAMPLE_PCM32;
        default:
            return QVSAMPLE_NONE;
    }
}

QVSAMPLETYPE BigEndianType(WORD bits) {
    switch (bits) {
        case 8:
            return QVSAMPLE_PCM8;
        case 16:
            return QVSAMPLE_BIGENDIAN16;
        case 24:
            return QVSAMPLE_BIGENDIAN24;
        case 32:
            return QVSAMPLE_BIGENDIAN32;
        default:
            return QVSAMPLE_NONE;
    }
}

QVSAMPLETYPE ExtensibleType(const WAVEFORMATEX* format) {
    const WAVEFORMATEXTENSIBLE* pcm = ExtensiblePcm(format);
    if (!pcm) return QVSAMPLE_NONE;
    const bool plainWidth =
        format->wBitsPerSample != 32 || pcm->wValidBitsPerSample == 24 || pcm->wValidBitsPerSample == 32;
    return plainWidth ? PcmType(format->wBitsPerSample) : QVSAMPLE_NONE;
}

}  // namespace

double QvAudio_GetNormalizeFactor(LONG bits) {
    const bool isDepth = bits == 8 || bits == 16 || bits == 24 || bits == 32;
    return isDepth ? static_cast<double>(1LL << (bits - 1)) : 1.0;
}

WORD QvAudio_FormatTagFromSampleType(QVSAMPLETYPE type) { return FindRow(type).tag; }
LONG QvAudio_BitsFromSampleType(QVSAMPLETYPE type) { return FindRow(type).bits; }
LONG QvAudio_BytesFromSampleType(QVSAMPLETYPE type) { return FindRow(type).bytes; }

QVSAMPLETYPE QvAudio_GetSampleType(const WAVEFORMATEX* format) {
    const WORD bits = format->wBitsPerSample;
    switch (format->wFormatTag) {
        case WAVE_FORMAT_PCM:
            return PcmType(bits);
        case QVWAVE_FORMAT_SIGNED:
            return bits == 8 ? QVSAMPLE_SIGNED8 : PcmType(bits);
        case WAVE_FORMAT_IEEE_FLOAT:
            return bits == 32 ? QVSAMPLE_FLOAT32 : bits == 64 ? QVSAMPLE_FLOAT64 : QVSAMPLE_NONE;
        case QVWAVE_FORMAT_UNPACKED:
            return bits == 24 || bits == 32 ? QVSAMPLE_UNPACKED24 : QVSAMPLE_NONE;
        case QVWAVE_FORMAT_BIGENDIAN:
            return BigEndianType(bits);
        case WAVE_FORMAT_EXTENSIBLE:
            return ExtensibleType(format);
        default:
            return QVSAMPLE_NONE;
    }
}

BOOL QvAudio_FixBadWfx(WAVEFORMATEX* format) {
    if (format->wFormatTag != WAVE_FORMAT_PCM) return FALSE;
    const WORD bits = format->wBitsPerSample == 20 ? 24 : format->wBitsPerSample;
    const WORD align = static_cast<WORD>(format->nChannels * (bits / 8));
    if (bits == format->wBitsPerSample && align == format->nBlockAlign) return FALSE;
    format->wBitsPerSample = bits;
    format->nBlockAlign = align;
    return TRUE;
}

BOOL QvAudio_IsEqualFormat(const WAVEFORMATEX* a, const WAVEFORMATEX* b) {
    return a->wFormatTag == b->wFormatTag && a->nChannels == b->nChannels && a->nSamplesPerSec == b->nSamplesPerSec &&
           a->wBitsPerSample == b->wBitsPerSample;
}

HRESULT QvAudio_FillSilence(const WAVEFORMATEX* format, void* buffer, LONG frames) {
    if (frames <= 0 || format->nBlockAlign == 0) return S_OK;
    int silence = 0;
    switch (format->wFormatTag) {
        case WAVE_FORMAT_PCM:
        case QVWAVE_FORMAT_BIGENDIAN:
            silence = format->wBitsPerSample == 8 ? 0x80 : 0;
            break;
        case WAVE_FORMAT_EXTENSIBLE:
            if (!ExtensiblePcm(format)) return S_OK;
            silence = format->wBitsPerSample == 8 ? 0x80 : 0;
            break;
        case WAVE_FORMAT_IEEE_FLOAT:
        case QVWAVE_FORMAT_UNPACKED:
        case QVWAVE_FORMAT_SIGNED:
            break;
        default:
            return E_FAIL;
    }
    std::memset(buffer, silence, static_cast<std::size_t>(frames) * format->nBlockAlign);
    return S_OK;
}
