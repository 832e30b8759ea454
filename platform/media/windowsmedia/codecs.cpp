#include "platform/media/windowsmedia/codecs.h"

#include <algorithm>
#include <array>
#include <new>
#include <span>

#include "platform/base/text.h"

namespace {

struct SoundFormat {
    DWORD rate;
    WORD channels;
    DWORD byteRate;
    WORD block;  ///< 0 leaves it to the encoder
};

constexpr SoundFormat NewerFormats[] = {
    {8000, 1, 1000, 64},    {11025, 1, 1249, 58},   {16000, 1, 2000, 64},  {22050, 1, 2503, 116},
    {22050, 2, 2503, 116},  {22050, 2, 4005, 185},  {44100, 2, 8005, 371}, {44100, 2, 12005, 557},
    {44100, 2, 16005, 743}, {44100, 2, 20004, 928}, {8000, 2, 3000, 0},    {11025, 2, 3000, 0},
    {16000, 2, 3000, 0},    {32000, 1, 5000, 0},    {32000, 2, 6000, 0},   {32000, 2, 8000, 0},
    {44100, 1, 8000, 0},    {48000, 1, 8000, 0},    {48000, 2, 12000, 0},  {48000, 2, 16000, 0},
    {48000, 2, 20000, 0},   {48000, 2, 24000, 0},
};
constexpr SoundFormat FirstFormats[] = {
    {22050, 2, 4000, 0}, {44100, 2, 8000, 0}, {44100, 2, 12000, 0}, {44100, 2, 16000, 0}, {44100, 2, 20000, 0},
    {8000, 1, 3000, 0},  {11025, 1, 3000, 0}, {16000, 1, 3000, 0},  {22050, 1, 3000, 0},  {32000, 1, 4000, 0},
    {32000, 2, 6000, 0}, {44100, 1, 8000, 0}, {48000, 2, 16000, 0},
};
constexpr SoundFormat SpeechFormats[] = {{8000, 1, 616, 39}, {8000, 1, 805, 51}};

struct SoundCodec {
    WORD tag;
    const char16_t* name;
    std::span<const SoundFormat> formats;
};
constexpr SoundCodec SoundCodecs[] = {
    {WAVE_FORMAT_WMAUDIO2, u"Windows Media Audio 2", NewerFormats},
    {WAVE_FORMAT_MSAUDIO1, u"Windows Media Audio 1", FirstFormats},
    {WAVE_FORMAT_ACELPNET, u"Windows Media Audio, speech", SpeechFormats},
};

struct VideoCodec {
    DWORD compression;
    const char16_t* name;
};
constexpr VideoCodec VideoCodecs[] = {
    {FourCC("WMV1"), u"Windows Media Video 7"},  {FourCC("WMV2"), u"Windows Media Video 8"},
    {FourCC("MP43"), u"MPEG-4 Video 3"},         {FourCC("MP42"), u"MPEG-4 Video 2"},
    {FourCC("WMV3"), u"Windows Media Video 9"},  {FourCC("WVC1"), u"Windows Media Video 9 Advanced Profile"},
    {FourCC("MSS1"), u"Windows Media Screen 7"}, {FourCC("MSS2"), u"Windows Media Screen 9"},
};
constexpr DWORD WrittenVideoCodecs = 4;  ///< the first ones

std::u16string Describe(const SoundFormat& format) {
    const DWORD bits = format.byteRate * 8;
    // Rates below 10 kbit/s lie close together.
    std::string rate = std::to_string(bits < 10000 ? bits / 100 : (bits + 500) / 1000);
    if (bits < 10000) rate.insert(rate.size() - 1, ".");
    return ToWide(rate + " kBits/s, " + std::to_string(format.rate) + " Hz, " +
                  (format.channels == 1 ? "Mono" : "Stereo"));
}

class ProfileManager final : public ComObject<IWMProfileManager, IWMCodecInfo> {
public:
    HRESULT CreateEmptyProfile(IWMProfile** profile) override { return CreateProfile(profile); }

    DWORD GetCodecInfoCount(WMCodecKind kind) override {
        return kind == WMCodecKind::Sound ? DWORD{std::size(SoundCodecs)} : WrittenVideoCodecs;
    }
    HRESULT GetCodecName(WMCodecKind kind, DWORD codec, std::u16string* name) override {
        if (codec >= GetCodecInfoCount(kind)) return E_INVALIDARG;
        *name = kind == WMCodecKind::Sound ? SoundCodecs[codec].name : VideoCodecs[codec].name;
        return S_OK;
    }
    DWORD GetCodecFormatCount(WMCodecKind kind, DWORD codec) override {
        if (codec >= GetCodecInfoCount(kind)) return 0;
        return kind == WMCodecKind::Sound ? static_cast<DWORD>(SoundCodecs[codec].formats.size()) : 1;
    }
    HRESULT GetCodecFormat(WMCodecKind kind, DWORD codec, DWORD format, WM_STREAM_CONFIG* stream,
                           std::u16string* description) override {
        if (format >= GetCodecFormatCount(kind, codec)) return E_INVALIDARG;
        *stream = {};
        if (kind == WMCodecKind::Video) {
            stream->compression = VideoCodecs[codec].compression;
            if (description) *description = VideoCodecs[codec].name;
            return S_OK;
        }
        const SoundFormat& found = SoundCodecs[codec].formats[format];
        stream->isSound = true;
        stream->bitrate = found.byteRate * 8;
        stream->sound = {SoundCodecs[codec].tag, found.channels, found.rate, found.byteRate, found.block, 16, 0};
        if (description) *description = Describe(found);
        return S_OK;
    }
};

}  // namespace

HRESULT WMCreateProfileManager(IWMProfileManager** manager) {
    *manager = new (std::nothrow) ProfileManager;
    return *manager ? S_OK : E_OUTOFMEMORY;
}

std::u16string NameOfSound(WORD tag) {
    for (const SoundCodec& codec : SoundCodecs)
        if (codec.tag == tag) return codec.name;
    switch (tag) {
        case 0x0162:
            return u"Windows Media Audio Professional";
        case 0x0163:
            return u"Windows Media Audio Lossless";
        case 0x000A:
            return u"Windows Media Voice";
        default:
            return u"Windows Media Audio";
    }
}

std::u16string NameOfVideo(DWORD compression) {
    for (const VideoCodec& codec : VideoCodecs)
        if (codec.compression == compression) return codec.name;
    return u"Windows Media Video";
}

ComPtr<IWMCodecInfo> InstalledCodecs() {
    ComPtr<IWMProfileManager> manager;
    WMCreateProfileManager(manager.Out());
    return manager.As<IWMCodecInfo>();
}
