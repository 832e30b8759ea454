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

constexpr LONG SmallestSide = 32;
/// Pictures that are so near to a shape of screens were meant for it.
constexpr double ShapeTolerance = 0.05;
constexpr DWORD AudioRate = 44100;
constexpr LONG FieldLines = 288;  ///< that a television has at most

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
    params.video.nSequenceHeaderPeriod = 1;
    params.video.reserved1 = QVMPEG_SAYSEACH;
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

/// At its new rate 8-bit sound no longer fits into 8 bits: it would crackle.
void SetSound(QVAUDIO_SETTINGS& audio) {
    const auto block = static_cast<WORD>(audio.format.nChannels * 2);
    audio.format = {WAVE_FORMAT_PCM, audio.format.nChannels, AudioRate, AudioRate * block, block, 16, 0};
}

LONG WholeBlocks(LONG size, LONG largest) {
    return std::min((std::max<LONG>(size, SmallestSide) + 15) / 16 * 16, largest);
}

bool IsScreen(double shape) {
    return std::abs(shape * 3 / 4 - 1) <= ShapeTolerance || std::abs(shape * 9 / 16 - 1) <= ShapeTolerance;
}

/// The source's size as far as there is room.
PictureSize SizeFor(const MpegSource& source, PictureSize largest, bool isSquare) {
    if (!isSquare) return {WholeBlocks(source.width, largest.width), WholeBlocks(source.height, largest.height)};
    const double shown = source.height * source.shape;
    const double scale = std::min({1.0, largest.width / shown, static_cast<double>(largest.height) / source.height});
    const auto even = [&](double side, LONG most) {
        return static_cast<LONG>(std::clamp(2 * std::lround(side * scale / 2), long{SmallestSide}, long{most}));
    };
    return {even(shown, largest.width), even(source.height, largest.height)};
}

/// The code whose pictures of that size are nearest to the shape.
LONG AspectCodeFor(GOMOTION_VIDEO_BLOCK video, PictureSize size, double shape) {
    const double pixelAspect = shape * size.height / size.width;
    if (video.nStreamType != 0) return CodeOfPelAspect(1 / pixelAspect);
    const auto distance = [&](LONG code) {
        video.nAspectCode = code;
        return std::abs(std::log(PixelAspectOf(video, size) / pixelAspect));
    };
    // DVDs are 4:3 or 16:9. Their players would stretch all other films to one of these, which is right for tapes whose
    // shape nobody has stored: these stay whole.
    const bool isUnmarkedTape = std::abs(pixelAspect - 1) < 0.01;
    const bool isForDvd = !isUnmarkedTape && !(video.reserved1 & QVMPEG_KEEPSSIZE) &&
                          IsForDvd(size.width, size.height, video.nFrameRateCode);
    return isForDvd ? std::ranges::min({2, 3}, {}, distance) : std::ranges::min({2, 3, 4, 1}, {}, distance);
}

bool IsInLevel(const GOMOTION_VIDEO_BLOCK& video, PictureSize size) {
    LONG code = video.nFrameRateCode;
    const HRESULT hr = QvMpeg_CheckLevelRate(video.nProfile, video.nLevel, size.width, size.height, &code);
    return hr != S_FALSE && hr != E_FAIL;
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

HRESULT CMpegRenderClass::DeriveDefaults(HostSettings& defaults) {
    if (MpegParamsOf(defaults.get())) return S_OK;
    QVVIDEO_SETTINGS* const video = defaults->video;
    QVAUDIO_SETTINGS* const audio = defaults->audio;
    if (!video || !video->format || !audio) return E_INVALIDARG;

    const LONG width = std::max<LONG>(video->format->biWidth, 1);
    const LONG height = std::max<LONG>(std::abs(video->format->biHeight), 1);
    const double pixelAspect = video->extra.pixelAspect > 0 ? video->extra.pixelAspect : 1.0;
    source_ = {width, height, pixelAspect * width / height, video->extra.frameRate};

    QVMPEG_PARAMS params = UsualParams();
    params.video.nGopSize = 12;
    params.video.nVideoBitrate = params.video.nAvgBitrate = 1856000;
    params.video.nVideoFormat = 5;
    params.video.reserved1 |= QVMPEG_KEEPSALL;
    params.video.nAudioBitrateIndex = 6;
    params.video.nQuantScale = 4;
    const LONG order = video->extra.pictureProperty;
    if (order == 1 || order == 2) params.stream.nFieldOrder = static_cast<DWORD>(order);
    params.video.nMaxBitrate = 2400000;
    params.video.nMaxAvgBitrate = 2000000;
    params.video.nMinAvgBitrate = 1000000;
    params.nPelAspectCode = CodeOfPelAspect(1 / pixelAspect);
    params.dPixelAspect = 1 / PelAspectOfCode(static_cast<DWORD>(params.nPelAspectCode));
    SetSound(*audio);
    const HRESULT hr = defaults.SetOwnBlock(params);
    return FAILED(hr) ? hr : FollowSource(defaults);
}

/// What wasn't chosen for every film becomes that of the source, as near as the type and the level hold it.
HRESULT CMpegRenderClass::FollowSource(HostSettings& settings) const {
    GOMOTION_VIDEO_BLOCK& video = MpegParamsOf(settings.get())->video;
    const BITMAPINFOHEADER* const format = settings->video ? settings->video->format : nullptr;
    if (!format) return E_INVALIDARG;
    const auto keeps = [&](LONG what) { return (video.reserved1 & what) != 0; };
    const bool isMpeg2 = video.nStreamType == 0;
    if (keeps(QVMPEG_KEEPSRATE)) video.nFrameRateCode = CodeOfFrameRate(source_->frameRate);

    PictureSize size{format->biWidth, std::abs(format->biHeight)};
    if (keeps(QVMPEG_KEEPSSIZE)) {
        // No code tells any other shape than that of a screen: the picture has it itself, with square pixels.
        const bool isSquare = keeps(QVMPEG_KEEPSSHAPE) ? !IsScreen(source_->shape) : video.nAspectCode == 1;
        PictureSize largest = LargestPicture(video.nLevel);
        size = SizeFor(*source_, largest, isSquare);
        // The rate holds, and the picture gives way: without some of its pictures a film stutters.
        while (isMpeg2 && !IsInLevel(video, size) && largest.height > SmallestSide) {
            largest.height -= 16;
            size = SizeFor(*source_, largest, isSquare);
        }
    }
    if (isMpeg2 && keeps(QVMPEG_KEEPSRATE))
        QvMpeg_CheckLevelRate(video.nProfile, video.nLevel, size.width, size.height, &video.nFrameRateCode);
    if (keeps(QVMPEG_KEEPSSHAPE)) video.nAspectCode = AspectCodeFor(video, size, source_->shape);
    const double aspect = PixelAspectOf(video, size);
    return SetPictures(settings, size.width, size.height, FrameRateOfCode(video.nFrameRateCode).Value(), aspect,
                       aspect);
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

HRESULT CMpegRenderClass::AfterLoad(HostSettings& settings) {
    if (const HRESULT hr = RenderClassBase::AfterLoad(settings); FAILED(hr)) return hr;
    QVMPEG_PARAMS* const params = MpegParamsOf(settings.get());
    if (!params) return S_OK;
    QvMpeg_UpdateParams(*params);
    QvMpeg_LimitParams(*params);
    const QVMPEG_PARAMS* const present = MpegParamsOf(Defaults().get());
    const QVVIDEO_SETTINGS* const source = Defaults()->video;
    if (!source_ || !present || !source || !settings->video) return S_OK;
    if (params->video.reserved1 & QVMPEG_KEEPSSTREAMS) {
        settings->audio->value = Defaults()->audio->value;
        settings->video->value = source->value;
        settings->video->secondValue = source->secondValue;
        params->stream.nFieldOrder = present->stream.nFieldOrder;
    }
    const bool keepsPictures = params->video.reserved1 & (QVMPEG_KEEPSSIZE | QVMPEG_KEEPSRATE | QVMPEG_KEEPSSHAPE);
    return keepsPictures ? FollowSource(settings) : S_OK;
}

/// Whoever makes the pictures is told the shape that the film will say they have. Fields are written as they come: in
/// another order than that of their film, everything that moves would jump to and fro.
IQvRenderFile* CMpegRenderClass::NewInstance(HostSettings settings) {
    QVMPEG_PARAMS* const params = MpegParamsOf(settings.get());
    QVVIDEO_SETTINGS* const video = settings->video;
    if (params && video && video->format && video->format->biWidth > 0)
        video->extra.pixelAspect =
            PixelAspectOf(params->video, {video->format->biWidth, std::abs(video->format->biHeight)});
    const QVMPEG_PARAMS* const source = MpegParamsOf(Defaults().get());
    if (params && source && params->stream.nFieldOrder && source->stream.nFieldOrder)
        params->stream.nFieldOrder = source->stream.nFieldOrder;
    // Pictures no higher than a field are shown at once: those with two moments would have stripes.
    if (params && source_ && source_->height > FieldLines && video && video->format &&
        std::abs(video->format->biHeight) <= FieldLines)
        params->stream.nFieldOrder = 0;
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
