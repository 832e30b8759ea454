#include "kernel/fxchain/format_search.h"

#include "kernel/audio/sample_types.h"

namespace {

enum class Phase { SampleType, Channels, Rate };

// What the search has been through. The numbers are sums of these and decide what is varied next.
constexpr DWORD VariedChannels = 0x1;
constexpr DWORD VariedRate = 0x4;
constexpr DWORD AllSampleTypes = 0xA;

void SetSampleType(WAVEFORMATEX& format, WORD tag, WORD bits) {
    format.wFormatTag = tag;
    format.wBitsPerSample = bits;
}

/// False when every sample type has been tried.
bool NextSampleType(WAVEFORMATEX& format, const WAVEFORMATEX& start) {
    const WORD bits = format.wBitsPerSample;
    switch (format.wFormatTag) {
        case WAVE_FORMAT_PCM:
        case QVWAVE_FORMAT_SIGNED:
            if (bits == 8)
                SetSampleType(format, QVWAVE_FORMAT_UNPACKED, 32);
            else if (start.wBitsPerSample == 24 && bits != 16)
                format.wBitsPerSample = bits == 24 ? 32 : 16;  // nothing is lost in the wider ones
            else if (bits == 16 || bits == 24 || bits == 32)
                format.wBitsPerSample = bits - 8;
            return true;
        case WAVE_FORMAT_IEEE_FLOAT:
            if (bits == 64)
                format.wBitsPerSample = 32;
            else if (bits == 32)
                SetSampleType(format, WAVE_FORMAT_PCM, 32);
            return true;
        case QVWAVE_FORMAT_UNPACKED:
            if (start.wFormatTag == QVWAVE_FORMAT_UNPACKED) format.wFormatTag = WAVE_FORMAT_PCM;
            return start.wFormatTag == QVWAVE_FORMAT_UNPACKED;
        default:
            return true;
    }
}

/// The same rate when there is none below; 0 behind the lowest.
DWORD NextRate(DWORD rate) {
    switch (rate) {
        case 96000:
            return 48000;
        case 48000:
        case 32000:
            return 44100;
        case 44100:
            return 22050;
        case 22050:
            return 11025;
        case 11025:
            return 8000;
        case 8000:
            return 0;
        default:
            return rate;
    }
}

bool CanConvertChannels(WORD from, WORD to) { return from == to || from == 1 || to == 1; }

}  // namespace

std::optional<WAVEFORMATEX> FindAcceptedFormat(const WAVEFORMATEX& start,
                                               const std::function<bool(const WAVEFORMATEX&)>& accepts) {
    WAVEFORMATEX candidate = start;
    candidate.cbSize = 0;
    Phase phase = Phase::SampleType;
    for (DWORD flags = 0;;) {
        switch (flags) {
            case 0:
            case VariedChannels:
            case VariedChannels | VariedRate:
                phase = Phase::SampleType;
                break;
            case AllSampleTypes:
                phase = Phase::Channels;
                flags = 0;
                break;
            case AllSampleTypes | VariedChannels:
                phase = Phase::Rate;
                flags = 0;
                break;
            case AllSampleTypes | VariedRate:
                phase = Phase::Channels;
                flags = VariedRate;
                break;
            case AllSampleTypes | VariedChannels | VariedRate:
                return std::nullopt;
            default:
                break;
        }
        const WAVEFORMATEX before = candidate;
        if (phase == Phase::SampleType) {
            if (!NextSampleType(candidate, start)) {
                candidate = start;
                candidate.cbSize = 0;
                flags |= AllSampleTypes;
                continue;
            }
        } else if (phase == Phase::Channels) {
            candidate.nChannels = candidate.nChannels == 2 ? 1 : 2;
            flags |= VariedChannels;
        } else {
            flags |= VariedRate;
            candidate.nSamplesPerSec = NextRate(candidate.nSamplesPerSec);
            if (candidate.nSamplesPerSec == 0) {
                candidate = start;
                candidate.cbSize = 0;
                phase = Phase::SampleType;
                continue;
            }
        }
        candidate.nBlockAlign = static_cast<WORD>(candidate.wBitsPerSample / 8 * candidate.nChannels);
        candidate.nAvgBytesPerSec = candidate.nSamplesPerSec * candidate.nBlockAlign;
        if (QvAudio_IsEqualFormat(&candidate, &start) || QvAudio_IsEqualFormat(&candidate, &before))
            return std::nullopt;
        if (CanConvertChannels(start.nChannels, candidate.nChannels) && accepts(candidate)) return candidate;
    }
}
