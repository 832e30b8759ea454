#include "plugins/quicktime/render_class.h"

#include <algorithm>
#include <cstring>

#include "kernel/image/pixeltype.h"
#include "kernel/runtime/results.h"
#include "kernel/ui/about_box.h"
#include "platform/base/text.h"
#include "plugins/quicktime/class_ids.h"
#include "plugins/quicktime/install_notice.h"
#include "plugins/quicktime/page_ids.h"
#include "plugins/quicktime/pages.h"
#include "plugins/quicktime/params.h"
#include "plugins/quicktime/templates.h"
#include "plugins/quicktime/write_file.h"

namespace {

constexpr DWORD Caps = 0x127;
constexpr UINT UncompressedText = 430;
constexpr double UsualFrameRate = 15.0;

constexpr RenderTemplate Templates[QTTemplates] = {{418, 417}, {496, 497}, {498, 499}, {500, 501},
                                                   {502, 503}, {504, 505}, {506, 507}, {511, 512}};
constexpr DWORD SummaryFields[] = {FourCC("INAM"), FourCC("ICOP"), FourCC("IART"), FourCC("ICMT")};

constexpr PageMaker Pages[] = {NewPage<VideoPage>, NewPage<AudioPage>, NewPage<StreamingPage>};

constexpr RenderClassFacts Facts{.clsid = CLSID_QTRendererClass,
                                 .reader = CLSID_QTReaderClass,
                                 .streamType = QVSTREAM_AUDIO | QVSTREAM_VIDEO,
                                 .caps = Caps,
                                 .settingsVersion = QTSettingsVersion,
                                 .title = 413,
                                 .extensions = 109,
                                 .typeName = 414,
                                 .templates = Templates,
                                 .pages = Pages,
                                 .summaryFields = SummaryFields};

bool HasSize(const BITMAPINFOHEADER* picture) { return picture && picture->biWidth > 0 && picture->biHeight != 0; }

std::u16string SoundName(DWORD code) {
    const std::string name = NameOfSoundCode(code);
    return name.empty() ? WidePlugInText(UncompressedText) : ToWide(name);
}

}  // namespace

CQTRenderClass::CQTRenderClass() : RenderClassBase(Facts) {}

HRESULT CQTRenderClass::QueryInterface(REFIID iid, void** object) {
    if (iid == InterfaceId<IQvFioInstallWizard>)
        return HandOut(new (std::nothrow) CQTInstallNotice(Site()), iid, object);
    return RenderClassBase::QueryInterface(iid, object);
}

HRESULT CQTRenderClass::GetCaps(DWORD* caps) {
    RenderClassBase::GetCaps(caps);
    return session_.Result();
}

// ---- Settings

HRESULT CQTRenderClass::InitDefaults(HostSettings& defaults) {
    QVAUDIO_SETTINGS* const audio = defaults->audio;
    QVVIDEO_SETTINGS* const video = defaults->video;
    if (!audio || !video) return E_INVALIDARG;
    audio->value = video->value = video->secondValue = 1;
    audio->format = {WAVE_FORMAT_PCM, 2, 44100, 176400, 4, 16, 0};
    for (BITMAPINFOHEADER** header : {&video->format, &video->secondFormat}) {
        if (!*header) *header = static_cast<BITMAPINFOHEADER*>(defaults.Alloc(sizeof **header));
        if (!*header) return E_OUTOFMEMORY;
        **header = {.biSize = sizeof **header, .biPlanes = 1};
    }
    video->extra = video->secondExtra = {sizeof video->extra, -1, 0, -1, UsualFrameRate, 1.0, {}};
    return session_ ? FillTemplate(defaults, 0) : S_OK;
}

HRESULT CQTRenderClass::DeriveDefaults(HostSettings& defaults) {
    if (!defaults->audio || !defaults->video) return E_INVALIDARG;
    return session_.Result();
}

HRESULT CQTRenderClass::FillTemplate(HostSettings& settings, LONG index) {
    QVVIDEO_SETTINGS* const video = settings->video;
    if (index > 0 && video)
        video->extra = video->secondExtra = {sizeof video->extra, -1, 0, -1, TemplateFrameRate(index), 1.0, {}};
    if (!session_) return S_OK;
    HRESULT hr = ApplyAtoms(settings, TemplateAtoms(index));
    if (SUCCEEDED(hr) && index == 0) hr = FollowSource(settings);
    if (SUCCEEDED(hr)) LeaveOutWhatSourceLacks(settings);
    return hr;
}

/// Uncompressed, in the form that it has.
HRESULT CQTRenderClass::FollowSource(HostSettings& settings) {
    const QVRENDER_SETTINGS* const source = Defaults().get();
    if (!source || !source->audio || !source->video) return S_OK;
    const BITMAPINFOHEADER* const picture = source->video->format;
    if (picture && settings->video) {
        const QVPIXELTYPE type = QvGetPixelType(picture) == QVPIXEL_RGB24 ? QVPIXEL_RGB24 : QVPIXEL_RGB32;
        for (BITMAPINFOHEADER* header : {settings->video->format, settings->video->secondFormat})
            if (header)
                QvVideo_InitBitmapInfo(header, type, picture->biWidth, std::abs(picture->biHeight), nullptr, 0,
                                       nullptr);
        settings->video->value = settings->video->secondValue = source->video->value;
    }
    const WAVEFORMATEX& sound = source->audio->format;
    const auto block = static_cast<WORD>(sound.nChannels * 2);
    settings->audio->format = {
        WAVE_FORMAT_PCM, sound.nChannels, sound.nSamplesPerSec, sound.nSamplesPerSec * block, block, 16, 0};
    settings->audio->value = source->audio->value;
    return TakeFormatsIntoAtoms(settings);
}

/// A silent film stays one, and music needs no pictures. But where nothing would be left, the user is to hear why.
void CQTRenderClass::LeaveOutWhatSourceLacks(HostSettings& settings) {
    const QVRENDER_SETTINGS* const source = Defaults().get();
    if (!source || !source->audio || !source->video || !settings->audio || !settings->video) return;
    const bool hasSound = source->audio->value != 0, hasPictures = source->video->value != 0;
    if (settings->video->value && hasPictures && !hasSound) settings->audio->value = 0;
    if (settings->audio->value && hasSound && !hasPictures) settings->video->value = 0;
}

/// What the settings leave to each film is that of the present one.
void CQTRenderClass::TakeWhatSourceKeeps(HostSettings& settings) {
    const std::optional<SettingsAtoms> atoms = AtomsOf(settings.get());
    const QVRENDER_SETTINGS* const source = Defaults().get();
    if (!atoms || !source || !source->audio || !source->video || !settings->video) return;
    const QTVideoParams video = VideoParamsOf(*atoms);
    BITMAPINFOHEADER* const picture = settings->video->format;
    QVVIDEO_FORMAT_EXTRA& extra = settings->video->extra;
    if (video.keepsSize && picture) picture->biWidth = picture->biHeight = 0;  // filled like all that have none
    if (video.keepsSize && extra.pictureProperty <= 0) extra.pictureProperty = source->video->extra.pictureProperty;
    if (video.keepsRate) extra.frameRate = source->video->extra.frameRate;
    if (!SoundParamsOf(*atoms).keepsRate) return;
    WAVEFORMATEX& sound = settings->audio->format;
    sound.nChannels = std::min(sound.nChannels, source->audio->format.nChannels);
    sound.nSamplesPerSec = source->audio->format.nSamplesPerSec;
    sound.nBlockAlign = static_cast<WORD>(sound.wBitsPerSample / 8 * sound.nChannels);
    sound.nAvgBytesPerSec = sound.nSamplesPerSec * sound.nBlockAlign;
}

HRESULT CQTRenderClass::AfterLoad(HostSettings& settings) {
    TakeWhatSourceKeeps(settings);
    const HRESULT hr = RenderClassBase::AfterLoad(settings);
    if (SUCCEEDED(hr)) LeaveOutWhatSourceLacks(settings);
    return hr;
}

/// Pictures that the settings give another form would look squeezed, unless their pixels make up for it. Where somebody
/// chose the shape of the pixels, black borders do.
IQvRenderFile* CQTRenderClass::NewInstance(HostSettings settings) {
    const QVVIDEO_SETTINGS* const source = Defaults() ? Defaults()->video : nullptr;
    QVVIDEO_SETTINGS* const video = settings->video;
    const bool isChosen = video && video->extra.pixelAspect > 0 && video->extra.pixelAspect != 1;
    if (source && HasSize(source->format) && video && HasSize(video->format) && !isChosen) {
        const double pixel = source->extra.pixelAspect > 0 ? source->extra.pixelAspect : 1;
        const double shape = pixel * source->format->biWidth / std::abs(source->format->biHeight);
        video->extra.pixelAspect = shape * std::abs(video->format->biHeight) / video->format->biWidth;
    }
    return new CQTRenderFile(this, std::move(settings));
}

// ---- Texts

HRESULT CQTRenderClass::GetFormatText(const QVRENDER_SETTINGS* settings, LPWSTR out, LONG size, LONG kind) {
    PutText({}, out, size);
    const std::optional<QTCompression> compression = CompressionOf(settings);
    if (!compression) return E_FAIL;
    const auto& [sound, video, frameRate] = *compression;
    const auto put = [&](bool applies, const std::u16string& text) {
        if (applies) PutText(text, out, size);
        return applies ? S_OK : S_FALSE;
    };
    const auto rate = [](LONGLONG bits) { return BitRateText(static_cast<LONG>(bits / 1024)); };
    switch (kind) {
        case QVFORMATTEXT_AUDIOCODEC:
            return put(sound.isUsed, SoundName(sound.code));
        case QVFORMATTEXT_VIDEOCODEC:
            return put(video.isUsed, ToWide(NameOfPictureCode(video.code)));
        case QVFORMATTEXT_SIZEANDSOUND:
            return S_OK;
        case QVFORMATTEXT_AUDIORATE:
            return put(sound.isUsed, rate(SoundBitRate(sound)));
        case QVFORMATTEXT_VIDEORATE:
            return put(video.isUsed, rate(VideoBitRate(video, frameRate)));
        default:
            return S_FALSE;
    }
}

HRESULT CQTRenderClass::GetFormatValue(const QVRENDER_SETTINGS* settings, void* out, DWORD size, LONG kind) {
    const std::optional<QTCompression> compression = CompressionOf(settings);
    if (!compression) return E_FAIL;
    const auto& [sound, video, frameRate] = *compression;
    const auto put = [&](bool applies, auto value) { return PutFormatValue(applies, value, out, size); };
    switch (kind) {
        case QVFORMATVALUE_AUDIOCODEC:
            return put(sound.isUsed, sound.code);
        case QVFORMATVALUE_VIDEOCODEC:
            return put(video.isUsed, video.code);
        case QVFORMATVALUE_AUDIORATE:
            return put(sound.isUsed, SoundBitRate(sound));
        case QVFORMATVALUE_VIDEORATE:
            return put(video.isUsed, VideoBitRate(video, frameRate));
        default:
            return S_FALSE;
    }
}

HRESULT CQTRenderClass::ShowAbout(HWND parent) {
    const std::string name = PlugInText(420), comments = PlugInText(421), copyright = PlugInText(429),
                      version = PlugInText(419), webText = PlugInText(422), supportText = PlugInText(423),
                      webPage = PlugInText(424), supportPage = PlugInText(425);
    DWORD size = 0;
    auto* const picture = static_cast<BITMAPINFOHEADER*>(
        QvLoadResourceCustom(PlugInLanguage(), MAKEINTRESOURCE(MoviePicture), RT_BITMAP, &size));
    const QVABOUTBOXINFO information{.pages = QVABOUT_PLUGIN,
                                     .name = name.c_str(),
                                     .version = version.c_str(),
                                     .copyright = copyright.c_str(),
                                     .comments = comments.c_str(),
                                     .webText = webText.c_str(),
                                     .webPage = reinterpret_cast<UINT_PTR>(webPage.c_str()),
                                     .picture = picture,
                                     .secondWebText = supportText.c_str(),
                                     .secondWebPage = reinterpret_cast<UINT_PTR>(supportPage.c_str())};
    QvAboutBox(parent, &information, sizeof information);
    return S_OK;
}
