#include "plugins/windowsmedia/render_class.h"

#include <algorithm>
#include <cstring>

#include "kernel/image/pixeltype.h"
#include "kernel/runtime/printf.h"
#include "kernel/runtime/results.h"
#include "platform/base/text.h"
#include "plugins/windowsmedia/pages.h"
#include "plugins/windowsmedia/write_file.h"

namespace {

constexpr DWORD Caps = 0x64F;
constexpr LONG SummaryPreference = 10006;

constexpr RenderTemplate VideoTexts[] = {{501, 434}, {502, 417}, {503, 455}, {504, 457}, {505, 459}, {506, 438}};
constexpr RenderTemplate AudioTexts[] = {{511, 427}, {512, 461}, {513, 425}, {514, 448},
                                         {515, 450}, {516, 436}, {517, 452}};

constexpr DWORD SummaryFields[] = {FourCC("INAM"), FourCC("IART"), FourCC("IENG"), FourCC("ICOP"), FourCC("ISRC"),
                                   FourCC("IGNR"), FourCC("TRCK"), FourCC("TURL"), FourCC("ICMT"), FourCC("ISBJ")};

constexpr PageMaker VideoPages[] = {NewPage<AudioPage>, NewPage<VideoPage>, NewPage<BitratePage>, NewPage<SummaryPage>};
constexpr PageMaker AudioPages[] = {NewPage<AudioPage>, NewPage<SummaryPage>};

constexpr RenderClassFacts VideoFacts{.clsid = CLSID_WMVRendererClass,
                                      .reader = CLSID_WMReaderClass,
                                      .streamType = QVSTREAM_AUDIO | QVSTREAM_VIDEO,
                                      .caps = Caps,
                                      .settingsVersion = WMSettingsVersion,
                                      .title = 413,
                                      .extensions = 109,
                                      .typeName = 440,
                                      .templates = VideoTexts,
                                      .pages = VideoPages,
                                      .summaryFields = SummaryFields};
constexpr RenderClassFacts AudioFacts{.clsid = CLSID_WMARendererClass,
                                      .reader = CLSID_WMReaderClass,
                                      .streamType = QVSTREAM_AUDIO,
                                      .caps = Caps,
                                      .settingsVersion = WMSettingsVersion,
                                      .title = 413,
                                      .extensions = 110,
                                      .typeName = 414,
                                      .templates = AudioTexts,
                                      .pages = AudioPages,
                                      .summaryFields = SummaryFields};

constexpr DWORD UsualTotals[WMBands] = {22528, 32768, 65536, 131072, 512000};

struct Preset {
    std::size_t band;
    DWORD total;
    QVWMF_AUDIO_PART audio;
    // Of films.
    DWORD videoBitrate = 20000;
    DWORD sizeChoice = 4;
    DWORD framesPerSecond = 15;
    DWORD secondsPerKeyFrame = 3;
};
constexpr Preset VideoPresets[] = {
    {0, 22528, {4928, WAVE_FORMAT_ACELPNET, 8000, 1, 0}, 20000, 2, 15, 8},
    {1, 32768, {16000, WAVE_FORMAT_WMAUDIO2, 16000, 1, 0}, 30000, 2, 15, 8},
    {3, 81920, {16000, WAVE_FORMAT_WMAUDIO2, 16000, 1, 0}, 30000, 4, 15, 8},
    {3, 256000, {32024, WAVE_FORMAT_WMAUDIO2, 22050, 2, 0}, 20000, 4, 30, 4},
    {4, 512000, {64040, WAVE_FORMAT_WMAUDIO2, 44100, 2, 0}, 20000, 4, 30, 3},
    {4, 1048576, {64040, WAVE_FORMAT_WMAUDIO2, 44100, 2, 0}, 20000, 4, 30, 2},
};
constexpr Preset AudioPresets[] = {
    {0, 22528, {6440, WAVE_FORMAT_ACELPNET, 8000, 1, 0}},     {0, 22528, {20000, WAVE_FORMAT_WMAUDIO2, 22050, 1, 0}},
    {1, 32768, {32024, WAVE_FORMAT_WMAUDIO2, 22050, 2, 0}},   {2, 64000, {64024, WAVE_FORMAT_WMAUDIO2, 44100, 2, 0}},
    {2, 96000, {96024, WAVE_FORMAT_WMAUDIO2, 44100, 2, 0}},   {3, 131072, {128016, WAVE_FORMAT_WMAUDIO2, 44100, 2, 0}},
    {3, 163840, {160016, WAVE_FORMAT_WMAUDIO2, 44100, 2, 0}},
};

QVWMF_PARAMS ParamsOf(WMFormat format, LONG index) {
    const bool hasVideo = format == WMFormat::Video;
    const Preset& preset = (hasVideo ? VideoPresets : AudioPresets)[index];
    QVWMF_PARAMS params{.version = 1, .useVideo = hasVideo, .useAudio = 1, .hasIndex = 1};
    std::ranges::copy(UsualTotals, params.bandTotal);
    params.bandUsed[preset.band] = 1;
    params.bandTotal[preset.band] = preset.total;
    params.audio = preset.audio;
    const bool isSmall = preset.sizeChoice == 2;
    params.video = {.codec = FourCC("WMV1"),
                    .bitrate = preset.videoBitrate,
                    .hasOwnSize = 1,
                    .sizeChoice = preset.sizeChoice,
                    .width = DWORD(isSmall ? 176 : 320),
                    .height = DWORD(isSmall ? 144 : 240),
                    .framesPerSecond = preset.framesPerSecond,
                    .quality = DWORD(hasVideo ? 0 : 50),
                    .secondsPerKeyFrame = preset.secondsPerKeyFrame};
    return params;
}

}  // namespace

bool UsesSummaryTexts(IUnknown* site) {
    const auto preferences = ComPtr(site).As<IQvFileIOSite>();
    return !preferences || preferences->GetMetricBool(SummaryPreference, TRUE);
}

HRESULT SyncFormats(HostSettings& settings) {
    const QVWMF_PARAMS* const params = WMParamsOf(settings.get());
    if (!params) return E_INVALIDARG;
    WAVEFORMATEX& format = settings->audio->format;
    const auto channels = static_cast<WORD>(params->audio.channels);
    const auto block = static_cast<WORD>(channels * 2);
    format = {WAVE_FORMAT_PCM, channels, format.nSamplesPerSec, block * format.nSamplesPerSec, block, 16, 0};
    if (settings->audio->codecFormat) *settings->audio->codecFormat = format;
    QVVIDEO_SETTINGS* const video = settings->video;
    if (!video || !params->useVideo) return S_OK;
    const auto width = static_cast<LONG>(params->video.width), height = static_cast<LONG>(params->video.height);
    HRESULT hr = settings.SetPictureSize(video->format, width, height);
    if (SUCCEEDED(hr) && !video->secondFormat) hr = settings.SetPictureSize(video->secondFormat, width, height);
    video->extra.frameRate = video->secondExtra.frameRate = params->video.framesPerSecond;
    return hr;
}

CWMRenderClass::CWMRenderClass(WMFormat format)
    : RenderClassBase(format == WMFormat::Audio ? AudioFacts : VideoFacts), format_(format) {}

HRESULT CWMRenderClass::InitDefaults(HostSettings& defaults) {
    if (!defaults->audio) return E_INVALIDARG;
    defaults->audio->value = 1;
    defaults->audio->format = {WAVE_FORMAT_PCM, 2, 44100, 176400, 4, 16, 0};
    if (defaults->video) defaults->video->value = defaults->video->secondValue = format_ == WMFormat::Video;
    return FillTemplate(defaults, 0);
}

HRESULT CWMRenderClass::DeriveDefaults(HostSettings& defaults) {
    if (!defaults->audio) return E_INVALIDARG;
    return WMParamsOf(defaults.get()) ? S_OK : defaults.SetOwnBlock(ParamsOf(format_, 0));
}

/// The size of the settings, in the shape of the source that the defaults know.
HRESULT CWMRenderClass::SetPictures(HostSettings& settings) {
    QVWMF_PARAMS* const params = WMParamsOf(settings.get());
    QVVIDEO_SETTINGS* const video = settings->video;
    if (!video) return S_OK;
    if (!params->useVideo) {
        video->value = 0;
        return S_OK;
    }
    const QVVIDEO_SETTINGS* const source = Defaults() ? Defaults()->video : nullptr;
    const BITMAPINFOHEADER* const picture = source ? source->format : nullptr;
    double aspect = 1;
    if (picture && picture->biWidth > 0 && picture->biHeight != 0) {
        const auto width = static_cast<DWORD>(picture->biWidth),
                   height = static_cast<DWORD>(std::abs(picture->biHeight));
        if (params->video.sizeChoice == WMSizeKept) {
            params->video.width = width;
            params->video.height = height;
        }
        const double sourceAspect = source->extra.pixelAspect > 0 ? source->extra.pixelAspect : 1;
        aspect = sourceAspect * width / height * params->video.height / std::max<DWORD>(params->video.width, 1);
    }
    const HRESULT hr = SyncFormats(settings);
    for (QVVIDEO_FORMAT_EXTRA* const extra : {&video->extra, &video->secondExtra})
        *extra = {sizeof *extra, -1, 0, 0, static_cast<double>(params->video.framesPerSecond), aspect, {}};
    return hr;
}

/// What the source has stays as the defaults say: a silent film has no sound, and music no pictures.
HRESULT CWMRenderClass::FillTemplate(HostSettings& settings, LONG index) {
    if (const HRESULT hr = settings.SetOwnBlock(ParamsOf(format_, index)); FAILED(hr)) return hr;
    if (const HRESULT hr = SyncFormats(settings); FAILED(hr)) return hr;
    return SetPictures(settings);
}

HRESULT CWMRenderClass::AfterLoad(HostSettings& settings) {
    if (!WMParamsOf(settings.get())) return QV_E_FORMAT;
    if (const QVRENDER_SETTINGS* const source = Defaults().get()) {
        if (source->audio && !source->audio->value) settings->audio->value = 0;
        if (settings->video && source->video && !source->video->value) settings->video->value = 0;
    }
    return SetPictures(settings);
}

/// Where nothing of the source would be left, the user is to hear why.
IQvRenderFile* CWMRenderClass::NewInstance(HostSettings settings) {
    if (!settings->video || !settings->video->value) settings->audio->value = 1;
    return new CWMRenderFile(this, std::move(settings), {format_, UsesSummaryTexts(Site())});
}

LONG CWMRenderClass::PageCount() { return RenderClassBase::PageCount() - (UsesSummaryTexts(Site()) ? 0 : 1); }

HRESULT CWMRenderClass::GetFormatText(const QVRENDER_SETTINGS* settings, LPWSTR out, LONG size, LONG kind) {
    PutText({}, out, size);
    const QVWMF_PARAMS* const params = WMParamsOf(settings);
    if (!params) return E_FAIL;
    const bool hasVideo = params->useVideo && format_ == WMFormat::Video, hasAudio = params->useAudio != 0;
    const auto put = [&](bool applies, const std::u16string& text) {
        if (applies) PutText(text, out, size);
        return applies ? S_OK : S_FALSE;
    };
    const auto rate = [](DWORD bits) { return BitRateText(static_cast<LONG>(bits / 1024)); };
    switch (kind) {
        case QVFORMATTEXT_AUDIOCODEC: {
            // Speech is coded as music is.
            const auto tag = static_cast<WORD>(params->audio.tag);
            return put(hasAudio, NameOfSound(tag == WAVE_FORMAT_ACELPNET ? WAVE_FORMAT_WMAUDIO2 : tag));
        }
        case QVFORMATTEXT_VIDEOCODEC:
            return put(hasVideo, WmCodec_GetVideoName(params->video.codec));
        case QVFORMATTEXT_SIZEANDSOUND: {
            std::string text;
            if (params->useVideo && params->video.width && params->video.height)
                text = Formatted("%dx%d;", params->video.width, params->video.height);
            if (hasAudio) {
                const std::string channels = PlugInText(params->audio.channels == 1 ? 442 : 443);
                text += Formatted(PlugInText(441).c_str(), params->audio.sampleRate, channels.c_str());
            }
            return put(true, ToWide(text));
        }
        case QVFORMATTEXT_AUDIORATE:
            return put(hasAudio, rate(params->audio.bitrate));
        case QVFORMATTEXT_VIDEORATE:
            return put(hasVideo, rate(HighestVideoRate(*params)));
        default:
            return S_FALSE;
    }
}

HRESULT CWMRenderClass::GetFormatValue(const QVRENDER_SETTINGS* settings, void* out, DWORD size, LONG kind) {
    const QVWMF_PARAMS* const params = WMParamsOf(settings);
    if (!params) return E_FAIL;
    const bool hasVideo = params->useVideo && format_ == WMFormat::Video, hasAudio = params->useAudio != 0;
    const auto put = [&](bool applies, auto value) { return PutFormatValue(applies, value, out, size); };
    switch (kind) {
        case QVFORMATVALUE_AUDIOCODEC:
            return put(hasAudio, params->audio.tag);
        case QVFORMATVALUE_VIDEOCODEC:
            return put(hasVideo, params->video.codec);
        case QVFORMATVALUE_AUDIORATE:
            return put(hasAudio, LONGLONG{params->audio.bitrate});
        case QVFORMATVALUE_VIDEORATE:
            return put(hasVideo, LONGLONG{HighestVideoRate(*params)});
        default:
            return S_FALSE;
    }
}
