#include "kernel/audio/format_text.h"

#include <algorithm>
#include <iterator>

#include "kernel/audio/sample_types.h"
#include "kernel/runtime/printf.h"
#include "kernel/runtime/strings.h"
#include "platform/base/text.h"

namespace {

constexpr UINT StringPcm = 4144;
constexpr UINT StringPcmFloat = 4145;
constexpr UINT StringPcmUnpacked = 4146;
constexpr UINT StringPcmSigned = 4147;
constexpr UINT StringPcmBigEndian = 4148;
constexpr UINT StringUnknown = 4150;
constexpr UINT StringMono = 4151;
constexpr UINT StringStereo = 4152;
constexpr UINT StringChannels = 4153;
constexpr UINT StringAttributes = 4154;
constexpr UINT StringFloatAttributes = 4155;

struct CodecName {
    WORD tag;
    const char* name;
};

constexpr CodecName Codecs[] = {
    {0x0002, "ADPCM"},
    {0x0006, "A-law"},
    {0x0007, "u-law"},
    {0x000A, "Windows Media Audio Voice"},
    {0x0011, "IMA ADPCM"},
    {0x0014, "G.723 ADPCM"},
    {0x0022, "TrueSpeech"},
    {0x0031, "GSM 6.10"},
    {0x0040, "G.721 ADPCM"},
    {0x0042, "G.723.1"},
    {0x0045, "G.726 ADPCM"},
    {0x0050, "MPEG Audio"},
    {0x0055, "MPEG Layer-3"},
    {0x0083, "G.729"},
    {0x0092, "AC-3 (S/PDIF)"},
    {0x00FF, "AAC"},
    {0x0130, "ACELP.net"},
    {0x0160, "Windows Media Audio 1"},
    {0x0161, "Windows Media Audio"},
    {0x0162, "Windows Media Audio Professional"},
    {0x0163, "Windows Media Audio Lossless"},
    {0x1600, "AAC (ADTS)"},
    {0x1610, "HE-AAC"},
    {0x2000, "AC-3"},
    {0x2001, "DTS"},
    {0x566F, "Vorbis"},
    {0xF1AC, "FLAC"},
};

const char* NameOfTag(WORD tag) {
    switch (tag) {
        case WAVE_FORMAT_PCM:
            return KernelText(StringPcm);
        case WAVE_FORMAT_IEEE_FLOAT:
            return KernelText(StringPcmFloat);
        case QVWAVE_FORMAT_UNPACKED:
            return KernelText(StringPcmUnpacked);
        case QVWAVE_FORMAT_SIGNED:
            return KernelText(StringPcmSigned);
        case QVWAVE_FORMAT_BIGENDIAN:
            return KernelText(StringPcmBigEndian);
    }
    const auto* codec = std::find_if(std::begin(Codecs), std::end(Codecs), [&](auto& row) { return row.tag == tag; });
    return codec == std::end(Codecs) ? nullptr : codec->name;
}

HRESULT Answer(const char* text, LPSTR buffer, LONG maxLength) {
    if (buffer && maxLength > 0) {
        lstrcpyn(buffer, text ? text : KernelText(StringUnknown), maxLength);
        buffer[maxLength - 1] = 0;
    }
    return text ? S_OK : E_FAIL;
}

}  // namespace

HRESULT QvAudio_GetTagText(WORD formatTag, LPSTR buffer, LONG maxLength) {
    return Answer(NameOfTag(formatTag), buffer, maxLength);
}

HRESULT QvAudio_GetAttribsText(const WAVEFORMATEX* format, LPSTR buffer, LONG maxLength) {
    const LONG channelCount = format->nChannels, bits = format->wBitsPerSample;
    const LONG rate = static_cast<LONG>(format->nSamplesPerSec);
    char channels[64], text[256];
    FormatText(channels, sizeof channels,
               KernelText(channelCount == 1   ? StringMono
                          : channelCount == 2 ? StringStereo
                                              : StringChannels),
               channelCount);

    if (!IsNativeFormatTag(format->wFormatTag)) {
        if (!NameOfTag(format->wFormatTag)) return Answer(nullptr, buffer, maxLength);
        const LONG kilobits = static_cast<LONG>((format->nAvgBytesPerSec * 8ULL + 500) / 1000);
        FormatText(text, sizeof text, "$d kbps$, $d Hz$, %s", kilobits, rate, channels);
        return Answer(text, buffer, maxLength);
    }
    if (format->nBlockAlign != channelCount * (bits / 8)) return Answer(nullptr, buffer, maxLength);
    const bool isFloat = format->wFormatTag == WAVE_FORMAT_IEEE_FLOAT;
    FormatText(text, sizeof text, KernelText(isFloat ? StringFloatAttributes : StringAttributes), rate, bits, channels);
    return Answer(text, buffer, maxLength);
}
