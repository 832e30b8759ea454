#include "plugins/quicktime/params.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "kernel/image/pixeltype.h"

namespace {

using namespace QTAtom;

constexpr DWORD QDesignMusic = MovieCode("QDM2");  ///< nobody can write it any more

/// What stands in front of the atoms in the renderer's own block.
struct BlockHeader {
    DWORD reserved[3];
    DWORD hasAtoms;
    DWORD bytes;
};
static_assert(sizeof(BlockHeader) == 20);

constexpr DWORD LeastStereoBitRate = 64000;

/// In the list of what the sound compressor was told: size, type and data of each.
DWORD BitRateIn(std::span<const BYTE> list) {
    constexpr std::size_t header = 8, place = 12;
    const auto numberAt = [&](std::size_t at) {
        return DWORD{list[at]} << 24 | DWORD{list[at + 1]} << 16 | DWORD{list[at + 2]} << 8 | list[at + 3];
    };
    while (list.size() >= header) {
        const std::size_t size = numberAt(0);
        if (size < header || size > list.size()) return 0;
        if (numberAt(4) == MovieCode("QDCA") && size >= header + place + 4) return numberAt(header + place);
        list = list.subspan(size);
    }
    return 0;
}

}  // namespace

QTVideoParams VideoParamsOf(const SettingsAtoms& atoms) {
    QTVideoParams video;
    video.isUsed = atoms.Number({HasVideo}, 0, 1, 0) != 0 && atoms.Has({Video});
    video.code = atoms.Number({Video, Pictures}, 0, 4, video.code);
    video.depth = atoms.Number({Video, Pictures}, 8, 2, video.depth);
    video.quality = std::min(atoms.Number({Video, Pictures}, 10, 4, video.quality), HighestQuality);
    video.keyFrameRate = std::min<DWORD>(atoms.Number({Video, KeyFrames}, 8, 4, video.keyFrameRate), 32767);
    video.keepsSize = atoms.Number({Video, KeepsSize}, 0, 1, 0) != 0;
    video.keepsRate = atoms.Number({Video, KeepsRate}, 0, 1, 0) != 0;
    if (!video.keepsSize) {
        video.width = static_cast<LONG>(atoms.Number({Video, Width}, 0, 2, 0));
        video.height = static_cast<LONG>(atoms.Number({Video, Height}, 0, 2, 0));
    }
    video.dataRate = atoms.Number({Video, DataRate}, 0, 4, 0);
    if (video.dataRate) video.mode = QTRateMode::Basic;
    if (const DWORD mode = atoms.Number({Video, RateControl}, 4, 4, 0); mode >= 1 && mode <= 5) {
        video.mode = static_cast<QTRateMode>(mode);
        video.dataRate = std::min<DWORD>(atoms.Number({Video, RateControl}, 8, 4, 0), 1 << 20) * 1024;
    }
    if (video.mode == QTRateMode::Unconstrained) video.dataRate = 0;
    return video;
}

QTSoundParams SoundParamsOf(const SettingsAtoms& atoms) {
    QTSoundParams sound;
    sound.isUsed = atoms.Number({HasSound}, 0, 1, 0) != 0;
    sound.code = atoms.Number({Sound, SoundCode}, 0, 4, sound.code);
    if (sound.code == QDesignMusic) sound.code = MovieCode(".mp3");
    sound.keepsRate = atoms.Number({Sound, KeepsRate}, 0, 1, 0) != 0;
    if (!sound.keepsRate) sound.sampleRate = atoms.Number({Sound, SoundRate}, 0, 4, 0) >> 16;
    const SoundCompressor* const compressor = FindSoundCompressor(sound.code);
    const bool isSmall = atoms.Number({Sound, SoundBits}, 0, 2, 16) == 8;
    sound.bits = isSmall && (!compressor || compressor->has8Bits) ? 8 : 16;
    sound.channels = atoms.Number({Sound, SoundChannels}, 0, 2, 1) >= 2 ? 2 : 1;
    sound.bitRate = BitRateIn(atoms.Data({Sound, Private}));
    // Templates of earlier versions have the rates of QDesign Music, at which stereo loses all above 8 KHz as MP3. No
    // page shows or changes them.
    if (sound.channels == 2 && sound.bitRate < LeastStereoBitRate) sound.bitRate *= 2;
    return sound;
}

bool CanHaveHints(const SettingsAtoms& atoms) {
    const QTVideoParams video = VideoParamsOf(atoms);
    const QTSoundParams sound = SoundParamsOf(atoms);
    const PictureCompressor* const pictures = FindPictureCompressor(video.code);
    const SoundCompressor* const tones = FindSoundCompressor(sound.code);
    return (!video.isUsed || (pictures && pictures->hasHints)) && (!sound.isUsed || (tones && tones->hasHints));
}

std::optional<SettingsAtoms> AtomsOf(const QVRENDER_SETTINGS* settings) {
    const QVAUDIO_SETTINGS* const audio = settings ? settings->audio : nullptr;
    BlockHeader header{};
    if (!audio || !audio->own || audio->ownSize < sizeof header) return {};
    std::memcpy(&header, audio->own, sizeof header);
    if (header.hasAtoms != 1 || header.bytes > audio->ownSize - sizeof header) return {};
    return SettingsAtoms::Parse({static_cast<const BYTE*>(audio->own) + sizeof header, header.bytes});
}

HRESULT StoreAtoms(HostSettings& settings, const SettingsAtoms& atoms) {
    const std::vector<BYTE> data = atoms.Bytes();
    const BlockHeader header{{}, 1, static_cast<DWORD>(data.size())};
    auto* const block = static_cast<BYTE*>(settings.ResizeOwnBlock(sizeof header + data.size()));
    if (!block) return E_OUTOFMEMORY;
    std::memcpy(block, &header, sizeof header);
    std::memcpy(block + sizeof header, data.data(), data.size());
    return S_OK;
}

HRESULT ApplyAtoms(HostSettings& settings, const SettingsAtoms& atoms) {
    const QTVideoParams video = VideoParamsOf(atoms);
    const QTSoundParams sound = SoundParamsOf(atoms);
    QVAUDIO_SETTINGS* const audio = settings->audio;
    if (!audio) return E_INVALIDARG;
    if (QVVIDEO_SETTINGS* const pictures = settings->video) {
        pictures->value = pictures->secondValue = video.isUsed;
        const QVPIXELTYPE type = video.depth == 32 ? QVPIXEL_RGB32 : QVPIXEL_RGB24;
        if (video.isUsed)
            for (BITMAPINFOHEADER** header : {&pictures->format, &pictures->secondFormat})
                if (const HRESULT hr = settings.SetPictureSize(*header, video.width, video.height, type); FAILED(hr))
                    return hr;
    }
    audio->value = sound.isUsed;
    if (sound.isUsed) {
        const auto block = static_cast<WORD>(sound.bits / 8 * sound.channels);
        // Settings that leave the rate to the source have it here.
        const DWORD rate = sound.sampleRate ? sound.sampleRate : audio->format.nSamplesPerSec;
        audio->format = {WAVE_FORMAT_PCM, sound.channels, rate, rate * block, block, sound.bits, 0};
        if (audio->codecFormat) settings.Free(std::exchange(audio->codecFormat, nullptr));
    }
    return StoreAtoms(settings, atoms);
}

HRESULT TakeFormatsIntoAtoms(HostSettings& settings) {
    std::optional<SettingsAtoms> atoms = AtomsOf(settings.get());
    if (!atoms) return E_INVALIDARG;
    const WAVEFORMATEX& sound = settings->audio->format;
    atoms->SetNumber({HasSound}, 1, 1);
    atoms->SetNumber({Sound, SoundCode}, 4, MovieCode("sowt"));
    // Higher ones have no room there; then the writer takes that of the source.
    if (sound.nSamplesPerSec <= 0xFFFF)
        atoms->SetNumber({Sound, SoundRate}, 4, Fixed16(sound.nSamplesPerSec));
    else
        atoms->Remove({Sound, SoundRate});
    atoms->SetNumber({Sound, SoundBits}, 2, sound.wBitsPerSample);
    atoms->SetNumber({Sound, SoundChannels}, 2, sound.nChannels);
    atoms->SetNumber({Sound, KeepsRate}, 1, 1);
    if (const QVVIDEO_SETTINGS* const video = settings->video; video && video->format) {
        const QTVideoParams old = VideoParamsOf(*atoms);
        const DWORD depth = QvGetPixelType(video->format) == QVPIXEL_RGB24 ? 24 : 32;
        atoms->SetNumber({HasVideo}, 1, video->value != 0);
        atoms->SetData({Video, Pictures},
                       NumberBytes().Add(4, old.code).Add(4, 0).Add(2, depth).Add(4, old.quality).Take());
        atoms->SetData({Video, KeyFrames}, NumberBytes()
                                               .Add(4, old.quality)
                                               .Add(4, static_cast<DWORD>(std::lround(video->extra.frameRate * 65536)))
                                               .Add(4, old.keyFrameRate)
                                               .Take());
        atoms->SetNumber({Video, Height}, 4, Fixed16(static_cast<DWORD>(std::abs(video->format->biHeight))));
        atoms->SetNumber({Video, Width}, 4, Fixed16(static_cast<DWORD>(video->format->biWidth)));
        for (const DWORD kept : {KeepsSize, KeepsRate}) atoms->SetNumber({Video, kept}, 1, 1);
    }
    return StoreAtoms(settings, *atoms);
}

std::optional<QTCompression> CompressionOf(const QVRENDER_SETTINGS* settings) {
    const std::optional<SettingsAtoms> atoms = AtomsOf(settings);
    if (!atoms) return {};
    QTCompression compression{SoundParamsOf(*atoms), VideoParamsOf(*atoms), 0};
    if (!compression.sound.sampleRate) compression.sound.sampleRate = settings->audio->format.nSamplesPerSec;
    const QVVIDEO_SETTINGS* const video = settings->video;
    if (!video) return compression;
    compression.frameRate = video->extra.frameRate;
    if (!compression.video.width && video->format) {
        compression.video.width = video->format->biWidth;
        compression.video.height = std::abs(video->format->biHeight);
    }
    return compression;
}

LONGLONG SoundBitRate(const QTSoundParams& sound) {
    const LONGLONG plain = LONGLONG{sound.sampleRate} * sound.bits * sound.channels;
    switch (sound.code) {
        case MovieCode("ulaw"):
        case MovieCode("alaw"):
            return plain / 2;
        case MovieCode("ima4"):
            return plain / 4;
        case MovieCode(".mp3"):
        case MovieCode("mp4a"):
            return sound.bitRate ? sound.bitRate : sound.channels == 1 ? 64000 : 128000;
        default:
            return plain;
    }
}

LONGLONG VideoBitRate(const QTVideoParams& video, double frameRate) {
    if (video.dataRate) return LONGLONG{video.dataRate} * 8;
    const PictureCompressor* const compressor = FindPictureCompressor(video.code);
    if (!compressor) return 0;
    const bool isPlain = video.code == MovieCode("raw ");
    // Half the quality takes about a fifth of the bits.
    const double part = static_cast<double>(video.quality) / HighestQuality;
    const double bits = isPlain ? (video.depth == 32 ? 32 : 24) : compressor->bitsPerPixel * std::pow(part, 2.3);
    return std::llround(bits * video.width * video.height * (frameRate > 0 ? frameRate : 15));
}
