#include "plugins/mpeg1/render_class.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "kernel/image/pixeltype.h"
#include "kernel/runtime/printf.h"
#include "kernel/runtime/results.h"
#include "platform/base/text.h"
#include "plugins/mpeg1/encode.h"
#include "plugins/mpeg1/pages.h"

namespace {

constexpr RenderTemplate TemplateTexts[] = {{482, 482}, {481, 481}, {483, 483}, {484, 484}, {485, 485}};
constexpr PageMaker Pages[] = {NewPage<MpegPage>, NewPage<SequencePage>, NewPage<AudioPage>, NewPage<BitratePage>};
constexpr RenderClassFacts Facts{.clsid = CLSID_MpegRendererClass,
                                 .reader = CLSID_MpegReaderClass,
                                 .streamType = QVSTREAM_AUDIO | QVSTREAM_VIDEO,
                                 .caps = 0x127,
                                 .settingsVersion = MpegSettingsVersion,
                                 .title = 413,
                                 .extensions = 109,
                                 .typeName = 414,
                                 .templates = TemplateTexts,
                                 .pages = Pages,
                                 .wrongTemplate = S_FALSE};

constexpr LONG LargestWidth = 720;
constexpr LONG LargestHeight = 576;
constexpr LONG SmallestSide = 32;
/// Pictures that are so near to a shape of screens were meant for it.
constexpr double ShapeTolerance = 0.05;
constexpr DWORD AudioRate = 44100;

struct VideoTemplate {
    LONG width, height;
    LONG frameRateCode;
    double pixelAspect, secondPixelAspect;
    DWORD fieldOrder;
    LONG streamType;
    LONG videoBitrate;
    LONG aspectCode;
    LONG videoFormat;
    LONG audioBitrateIndex;
    LONG averageBitrate, largestAverage, smallestAverage;
    LONG pelAspectCode;
};
constexpr VideoTemplate Templates[] = {
    {352, 240, 4, 10.0 / 11, 10.0 / 11, 0, 1, 1123000, 12, 2, 6, 1000000, 1200000, 800000, 12},
    {352, 288, 3, 1.0, 59.0 / 54, 0, 1, 1123000, 8, 1, 6, 1000000, 1200000, 800000, 8},
    {480, 480, 4, 4.0 / 3, 4.0 / 3, 2, 0, 2216000, 2, 2, 9, 2000000, 2200000, 1800000, 12},
    {480, 576, 3, 1.6, 1.6, 2, 0, 2216000, 2, 1, 9, 2000000, 2200000, 1800000, 8},
};

/// What all of our settings have in common.
QVMPEG_PARAMS UsualParams() {
    QVMPEG_PARAMS params{};
    params.video.nAnchorDistance = 3;
    params.video.nMotionQuality = 20;
    params.video.nProfile = 4;
    params.video.nLevel = 8;
    params.video.nAudioMode = 1;
    params.video.nAudioRate = AudioRate;
    params.video.nClosedGop = 1;
    params.video.nBitrateType = 1;
    params.video.nVbrMode = 1;
    return params;
}

HRESULT SetPictures(HostSettings& settings, LONG width, LONG height, double rate, double aspect, double secondAspect) {
    QVVIDEO_SETTINGS* const video = settings->video;
    if (!video) return E_INVALIDARG;
    HRESULT hr = settings.SetPictureSize(video->format, width, height);
    if (SUCCEEDED(hr)) hr = settings.SetPictureSize(video->secondFormat, width, height);
    video->extra.frameRate = video->secondExtra.frameRate = rate;
    video->extra.pixelAspect = aspect;
    video->secondExtra.pixelAspect = secondAspect;
    return hr;
}

void SetSound(QVAUDIO_SETTINGS& audio) {
    audio.format.nSamplesPerSec = AudioRate;
    audio.format.nAvgBytesPerSec = audio.format.nBlockAlign * AudioRate;
}

LONG WholeBlocks(LONG size, LONG largest) {
    return std::min((std::max<LONG>(size, SmallestSide) + 15) / 16 * 16, largest);
}

/// A size, and what its pixels and the whole picture look like.
struct Frame {
    LONG width, height;
    double pixelAspect;
    LONG aspectCode;
};

/// The source's size as far as there is room, in the shape that it is shown in.
Frame FrameFor(LONG width, LONG height, double pixelAspect) {
    const double shape = pixelAspect * width / height;
    for (const auto& [code, screen] : {std::pair{2, 4.0 / 3}, std::pair{3, 16.0 / 9}}) {
        if (std::abs(shape / screen - 1) > ShapeTolerance) continue;
        const LONG blocks = WholeBlocks(width, LargestWidth), lines = WholeBlocks(height, LargestHeight);
        return {blocks, lines, screen * lines / blocks, code};
    }
    // No code tells another shape: the picture has it itself, with square pixels.
    const double shown = width * pixelAspect;
    const double scale = std::min({1.0, LargestWidth / shown, static_cast<double>(LargestHeight) / height});
    const auto even = [&](double side, LONG largest) {
        return std::clamp(2 * std::lround(side * scale / 2), long{SmallestSide}, long{largest});
    };
    return {static_cast<LONG>(even(shown, LargestWidth)), static_cast<LONG>(even(height, LargestHeight)), 1.0, 1};
}

}  // namespace

CMpegRenderClass::CMpegRenderClass() : RenderClassBase(Facts) {}

HRESULT CMpegRenderClass::InitDefaults(HostSettings& defaults) {
    QVVIDEO_SETTINGS* const video = defaults->video;
    if (!video) return S_OK;
    for (BITMAPINFOHEADER** header : {&video->format, &video->secondFormat}) {
        if (*header) continue;
        *header = static_cast<BITMAPINFOHEADER*>(defaults.Alloc(sizeof **header));
        if (!*header) return E_OUTOFMEMORY;
        (*header)->biSize = sizeof **header;
        (*header)->biPlanes = 1;
    }
    return S_OK;
}

/// The source's frame rate and size, as near as MPEG-2 at the main level holds them.
HRESULT CMpegRenderClass::DeriveDefaults(HostSettings& defaults) {
    if (MpegParamsOf(defaults.get())) return S_OK;
    QVVIDEO_SETTINGS* const video = defaults->video;
    QVAUDIO_SETTINGS* const audio = defaults->audio;
    if (!video || !video->format || !audio) return E_INVALIDARG;

    const LONG sourceWidth = std::max<LONG>(video->format->biWidth, 1);
    const LONG sourceHeight = std::max<LONG>(std::abs(video->format->biHeight), 1);
    const double pixelAspect = video->extra.pixelAspect > 0 ? video->extra.pixelAspect : 1.0;
    const Frame frame = FrameFor(sourceWidth, sourceHeight, pixelAspect);

    QVMPEG_PARAMS params = UsualParams();
    params.video.nGopSize = 12;
    params.video.nFrameRateCode = CodeOfFrameRate(video->extra.frameRate);
    params.video.nVideoBitrate = params.video.nAvgBitrate = 1856000;
    params.video.nAspectCode = frame.aspectCode;
    params.video.nVideoFormat = 5;
    params.video.reserved1 = QVMPEG_FOLLOWSSOURCE;
    params.video.nAudioBitrateIndex = 6;
    params.video.nQuantScale = 4;
    const LONG order = video->extra.pictureProperty;
    if (order == 1 || order == 2) params.stream.nFieldOrder = static_cast<DWORD>(order);
    params.video.nMaxBitrate = 2400000;
    params.video.nMaxAvgBitrate = 2000000;
    params.video.nMinAvgBitrate = 1000000;
    params.nPelAspectCode = CodeOfPelAspect(1 / pixelAspect);
    params.dPixelAspect = 1 / PelAspectOfCode(static_cast<DWORD>(params.nPelAspectCode));
    QvMpeg_CheckLevelRate(params.video.nProfile, params.video.nLevel, frame.width, frame.height,
                          &params.video.nFrameRateCode);

    const double rate = FrameRateOfCode(params.video.nFrameRateCode).Value();
    if (const HRESULT hr = SetPictures(defaults, frame.width, frame.height, rate, frame.pixelAspect, frame.pixelAspect);
        FAILED(hr))
        return hr;
    SetSound(*audio);
    return defaults.SetOwnBlock(params);
}

/// The first one is the defaults.
HRESULT CMpegRenderClass::FillTemplate(HostSettings& settings, LONG index) {
    if (index == 0) return S_OK;
    const VideoTemplate& row = Templates[index - 1];
    QVMPEG_PARAMS params = UsualParams();
    params.stream.nFieldOrder = row.fieldOrder;
    params.video.nGopSize = 15;
    params.video.nStreamType = row.streamType;
    params.video.nFrameRateCode = row.frameRateCode;
    params.video.nVideoBitrate = params.video.nMaxBitrate = row.videoBitrate;
    params.video.nAspectCode = row.aspectCode;
    params.video.nVideoFormat = row.videoFormat;
    params.video.nAudioBitrateIndex = row.audioBitrateIndex;
    params.video.nQuantScale = 3;
    params.video.nAvgBitrate = row.averageBitrate;
    params.video.nMaxAvgBitrate = row.largestAverage;
    params.video.nMinAvgBitrate = row.smallestAverage;
    params.nPelAspectCode = row.pelAspectCode;
    params.dPixelAspect = 1 / PelAspectOfCode(static_cast<DWORD>(row.pelAspectCode));

    QVAUDIO_SETTINGS* const audio = settings->audio;
    QVVIDEO_SETTINGS* const video = settings->video;
    if (!audio || !video) return E_INVALIDARG;
    const double rate = FrameRateOfCode(row.frameRateCode).Value();
    const HRESULT hr = SetPictures(settings, row.width, row.height, rate, row.pixelAspect, row.secondPixelAspect);
    if (FAILED(hr)) return hr;
    video->value = video->secondValue = 1;
    video->extra.pictureProperty = video->secondExtra.pictureProperty = static_cast<LONG>(row.fieldOrder);
    audio->value = 1;
    audio->format = {WAVE_FORMAT_PCM, 2, AudioRate, AudioRate * 4, 4, 16, 0};
    return settings.SetOwnBlock(params);
}

/// Settings that were made from the defaults follow each film, whatever else was changed in them.
HRESULT CMpegRenderClass::AfterLoad(HostSettings& settings) {
    if (const HRESULT hr = RenderClassBase::AfterLoad(settings); FAILED(hr)) return hr;
    QVMPEG_PARAMS* const params = MpegParamsOf(settings.get());
    if (!params) return S_OK;
    QvMpeg_LimitParams(*params);
    const QVMPEG_PARAMS* const present = MpegParamsOf(Defaults().get());
    if (params->video.reserved1 != QVMPEG_FOLLOWSSOURCE || !present) return S_OK;
    QVVIDEO_SETTINGS* const video = settings->video;
    const QVVIDEO_SETTINGS* const source = Defaults()->video;
    if (!video || !source) return S_OK;
    settings->audio->value = Defaults()->audio->value;
    video->value = source->value;
    video->secondValue = source->secondValue;
    params->stream.nFieldOrder = present->stream.nFieldOrder;
    params->video.nFrameRateCode = present->video.nFrameRateCode;
    params->video.nAspectCode = present->video.nAspectCode;
    params->nPelAspectCode = present->nPelAspectCode;
    params->dPixelAspect = present->dPixelAspect;
    return SetPictures(settings, source->format->biWidth, source->format->biHeight, source->extra.frameRate,
                       source->extra.pixelAspect, source->secondExtra.pixelAspect);
}

IQvRenderFile* CMpegRenderClass::NewInstance(HostSettings settings) {
    return new CMpegRenderFile(this, std::move(settings));
}

HRESULT CMpegRenderClass::GetFormatText(const QVRENDER_SETTINGS* settings, LPWSTR out, LONG size, LONG kind) {
    PutText({}, out, size);
    const QVMPEG_PARAMS* const params = MpegParamsOf(settings);
    if (!params) return E_FAIL;
    const auto putRate = [&](LONG rate) {
        PutText(BitRateText(rate), out, size);
        return S_FALSE;
    };
    switch (kind) {
        case QVFORMATTEXT_AUDIOCODEC:
            PutText(u"MPEG", out, size);
            return S_OK;
        case QVFORMATTEXT_VIDEOCODEC:
            PutText(params->video.nStreamType == 1 ? u"MPEG 1" : u"MPEG 2", out, size);
            return S_OK;
        case QVFORMATTEXT_SIZEANDSOUND:
            return S_OK;
        case QVFORMATTEXT_AUDIORATE:
            return putRate(AudioBitrate(*params, settings->audio->format.nChannels == 1));
        case QVFORMATTEXT_VIDEORATE:
            return putRate(params->video.nVideoBitrate / 1000);
        default:
            return S_FALSE;
    }
}

HRESULT CMpegRenderClass::GetFormatValue(const QVRENDER_SETTINGS* settings, void* out, DWORD size, LONG kind) {
    const QVMPEG_PARAMS* const params = MpegParamsOf(settings);
    if (!params) return E_FAIL;
    const auto put = [&](auto value) { return PutFormatValue(true, value, out, size); };
    switch (kind) {
        case QVFORMATVALUE_AUDIOCODEC:
            return put(DWORD{0});
        case QVFORMATVALUE_VIDEOCODEC:
            return put(static_cast<DWORD>(params->video.nStreamType));
        case QVFORMATVALUE_AUDIORATE:
            return put(LONGLONG{1000} * AudioBitrate(*params, settings->audio->format.nChannels == 1));
        case QVFORMATVALUE_VIDEORATE:
            return put(LONGLONG{params->video.nVideoBitrate});
        default:
            return S_FALSE;
    }
}
