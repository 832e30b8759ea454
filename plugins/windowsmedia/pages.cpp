#include "plugins/windowsmedia/pages.h"

#include <algorithm>
#include <cmath>

#include "kernel/controls/trackbar.h"
#include "kernel/runtime/numtext.h"
#include "kernel/runtime/results.h"
#include "platform/base/text.h"
#include "platform/controls/button.h"
#include "platform/controls/combo_box.h"
#include "platform/controls/edit.h"
#include "plugins/windowsmedia/codec_lists.h"
#include "plugins/windowsmedia/render_class.h"

namespace {

constexpr DWORD Kilo = 1024;
constexpr DWORD Mega = Kilo * Kilo;
constexpr double LeastBits = 10000;  ///< of a film's second: a smaller number without its unit is meant in "K"
constexpr int RateTolerance = 250;
constexpr UINT FirstSizeText = 120;
constexpr DWORD LargestWidth = 800;
constexpr DWORD LargestHeight = 600;
constexpr DWORD MostFrames = 60;         ///< a second
constexpr DWORD LongestKeyFrame = 1000;  ///< in seconds, as the next one
constexpr DWORD LongestWindow = 30;

struct Band {
    int check;
    int edit;
};
constexpr Band Bands[WMBands] = {{ModemCheck, ModemEdit},
                                 {FastModemCheck, FastModemEdit},
                                 {IsdnCheck, IsdnEdit},
                                 {BroadbandCheck, BroadbandEdit},
                                 {LanCheck, LanEdit}};

/// The sizes of the list, from the second one on.
constexpr SIZE Sizes[] = {{246, 243}, {176, 144}, {160, 120}, {320, 240}};

constexpr WPARAM BytesOfDigit = 3;  ///< at most: those of some scripts have more than one

/// "22 K", "2 M", or the plain number.
std::string RateText(DWORD rate) {
    if (rate == 0) return {};
    const DWORD unit = rate % Mega == 0 ? Mega : rate % Kilo == 0 ? Kilo : 1;
    char text[32];
    QvDWordToText(rate / unit, text, TRUE);
    return text + std::string(unit == Mega ? " M" : unit == Kilo ? " K" : "");
}

/// "1,536 K" has thousands, and nobody means thousands of "M". The unit can be written out, as in "2 Mbps".
DWORD RateOf(std::string text) {
    text = WithPlainDigits(text);
    std::erase(text, ' ');
    const std::size_t unit = std::min(text.find_first_of("KkMm"), text.size());
    const bool isMega = text[unit] == 'M' || text[unit] == 'm';
    const std::string number = isMega ? text : WithoutThousands(text);
    double rate = std::max(QvTextToDoubleToken(WithOwnDecimals(number).c_str(), nullptr), 0.0);
    if (isMega)
        rate *= Mega;
    else if (unit < text.size() || rate < LeastBits)
        rate *= Kilo;
    return static_cast<DWORD>(std::min(std::ceil(rate), 2147483647.0));
}

/// Each band's total holds the sound, too. Where that leaves next to nothing, the pictures get all of the total: no
/// film can be written without.
void KeepRoomForPictures(QVWMF_PARAMS& params) {
    const DWORD sound = params.audio.bitrate;
    for (std::size_t i = 0; i < WMBands; ++i) {
        DWORD& total = params.bandTotal[i];
        if (params.bandUsed[i] && total < sound + LeastBits) total = sound + std::max<DWORD>(total, LeastBits);
    }
}

/// The pictures keep their rate beside another sound: what a better one leaves of the total can be a slide show.
void ChangeSound(QVWMF_PARAMS& params, const QVWMF_AUDIO_PART& sound) {
    for (std::size_t i = 0; i < WMBands; ++i) {
        DWORD& total = params.bandTotal[i];
        if (params.bandUsed[i] && total > params.audio.bitrate) total += sound.bitrate - params.audio.bitrate;
    }
    params.audio = sound;
    KeepRoomForPictures(params);
}

constexpr HelpRow AudioHelp[] = {{FormatBox, 30}, {AttributesBox, 35}};
constexpr HelpRow VideoHelp[] = {{FormatBox, 40},  {FramesEdit, 45}, {KeyFrameEdit, 50}, {BufferCheck, 55},
                                 {BufferEdit, 55}, {SizeBox, 60},    {WidthEdit, 65},    {HeightEdit, 70},
                                 {QualityBar, 75}, {QualityText, 75}};
constexpr HelpRow BitrateHelp[] = {{ModemCheck, 80},    {FastModemCheck, 80}, {IsdnCheck, 80},     {BroadbandCheck, 80},
                                   {LanCheck, 80},      {ModemEdit, 80},      {FastModemEdit, 80}, {IsdnEdit, 80},
                                   {BroadbandEdit, 80}, {LanEdit, 80}};
constexpr HelpRow SummaryHelp[] = {
    {TitleEdit, 85}, {AuthorEdit, 90}, {CopyrightEdit, 95}, {DescriptionEdit, 100}, {RatingEdit, 105}};

}  // namespace

AudioPage::AudioPage() : CWMSettingsPage(AudioDialog, 419, AudioHelp) {}
VideoPage::VideoPage() : CWMSettingsPage(VideoDialog, 422, VideoHelp) {}
BitratePage::BitratePage() : CWMSettingsPage(BitrateDialog, 423, BitrateHelp) {}
SummaryPage::SummaryPage() : CWMSettingsPage(SummaryDialog, 424, SummaryHelp) {}

// ---- What all share

HRESULT CWMSettingsPage::OnReload() { return WMParamsOf(Settings().get()) ? S_OK : E_INVALIDARG; }

/// The writer is given what the plain formats say.
HRESULT CWMSettingsPage::OnApply() {
    QVRENDER_SETTINGS& settings = *Settings().get();
    if (Params().useAudio) settings.audio->format.nSamplesPerSec = Params().audio.sampleRate;
    if (settings.video) settings.video->value = settings.video->secondValue = Params().useVideo ? 1 : 0;
    return SyncFormats(Settings());
}

// ---- Audio

void AudioPage::Fill() {
    WmCodec_FillCodecCombo(GetDlgItem(Window(), FormatBox), WMCodecKind::Sound);
    ChooseData(FormatBox, Params().audio.tag);
    wanted_ = Params().audio;
    FillAttributes();
}

void AudioPage::FillAttributes() {
    Params().audio.tag = ChosenData(FormatBox);
    formats_ = WmCodec_FillAudioFormatCombo(GetDlgItem(Window(), AttributesBox), static_cast<WORD>(Params().audio.tag));
    const auto chosen = std::ranges::find_if(formats_, [&](const WAVEFORMATEX& format) {
        const auto distance = static_cast<LONG>(format.nAvgBytesPerSec * 8 - wanted_.bitrate);
        // Each codec has blocks of its own.
        const bool hasBlock = !wanted_.block || wanted_.tag != format.wFormatTag || format.nBlockAlign == wanted_.block;
        return format.nSamplesPerSec == wanted_.sampleRate && format.nChannels == wanted_.channels &&
               std::abs(distance) < RateTolerance && hasBlock;
    });
    const auto item = chosen == formats_.end() ? 0 : chosen - formats_.begin();
    SendDlgItemMessage(Window(), AttributesBox, CB_SETCURSEL, static_cast<WPARAM>(item), 0);
}

QVWMF_AUDIO_PART AudioPage::Chosen() const {
    const auto item = static_cast<std::size_t>(SendDlgItemMessage(Window(), AttributesBox, CB_GETCURSEL, 0, 0));
    if (item >= formats_.size()) return wanted_;
    const WAVEFORMATEX& format = formats_[item];
    return {format.nAvgBytesPerSec * 8, format.wFormatTag, format.nSamplesPerSec, format.nChannels, format.nBlockAlign};
}

HRESULT AudioPage::Read() {
    ChangeSound(Params(), Chosen());
    return S_OK;
}

void AudioPage::OnCommand(WORD id, WORD notice) {
    if (notice != CBN_SELCHANGE) return;
    if (id == AttributesBox) wanted_ = Chosen();
    if (id == FormatBox) FillAttributes();
}

// ---- Video

HRESULT VideoPage::OnActivate() {
    LimitText(WidthEdit, 3);
    LimitText(HeightEdit, 3);
    LimitText(FramesEdit, 2);
    LimitText(KeyFrameEdit, 4);
    LimitText(BufferEdit, 2);
    WmCodec_FillCodecCombo(GetDlgItem(Window(), FormatBox), WMCodecKind::Video);
    for (DWORD i = 0; i <= WMSizeCustom; ++i) {
        const std::string text = PlugInText(FirstSizeText + i);
        SendDlgItemMessage(Window(), SizeBox, CB_ADDSTRING, 0, text.c_str());
        SendDlgItemMessage(Window(), SizeBox, CB_SETITEMDATA, i, static_cast<LPARAM>(i));
    }
    SendDlgItemMessage(Window(), QualityBar, QVTBM_SETRANGE, 0, MAKELPARAM(0, 100));
    return S_OK;
}

void VideoPage::Fill() {
    const QVWMF_VIDEO_PART& video = Params().video;
    ChooseData(FormatBox, video.codec);
    SetDlgItemInt(Window(), FramesEdit, video.framesPerSecond, FALSE);
    SetDlgItemInt(Window(), KeyFrameEdit, video.secondsPerKeyFrame, FALSE);
    ChooseData(SizeBox, video.sizeChoice);
    SendDlgItemMessage(Window(), QualityBar, QVTBM_SETPOSITION, TRUE, static_cast<LPARAM>(video.quality));
    const DWORD window = BufferWindowOf(Settings().get());
    const bool hasWindow = window != WM_DEFAULT_BUFFER, isUsed = Params().useVideo != 0;
    CheckDlgButton(Window(), BufferCheck, hasWindow);
    if (hasWindow) SetDlgItemInt(Window(), BufferEdit, window / 1000, FALSE);
    for (const int control : {FormatBox, FramesEdit, KeyFrameEdit, SizeBox, QualityBar, BufferCheck})
        Enable(control, isUsed);
    Enable(BufferEdit, isUsed && hasWindow);
    ShowQuality();
    ShowSize();
}

void VideoPage::ShowQuality() const {
    const LRESULT quality = SendDlgItemMessage(Window(), QualityBar, QVTBM_GETPOSITION, 0, 0);
    SetDlgItemText(Window(), QualityText, (std::to_string(quality) + " %").c_str());
}

void VideoPage::ShowSize() {
    const QVWMF_VIDEO_PART& video = Params().video;
    SetDlgItemInt(Window(), WidthEdit, video.width, FALSE);
    SetDlgItemInt(Window(), HeightEdit, video.height, FALSE);
    for (const int edit : {WidthEdit, HeightEdit}) Enable(edit, Params().useVideo && video.sizeChoice == WMSizeCustom);
}

/// An edit without a number has its last one back.
void VideoPage::KeepNumbersInRange() {
    const QVWMF_VIDEO_PART& video = Params().video;
    if (!Params().useVideo) return;
    KeepInRange(FramesEdit, 1, MostFrames, video.framesPerSecond);
    KeepInRange(KeyFrameEdit, 1, LongestKeyFrame, video.secondsPerKeyFrame);
    if (ChosenData(SizeBox) != WMSizeCustom) return;
    KeepInRange(WidthEdit, 1, LargestWidth, video.width);
    KeepInRange(HeightEdit, 1, LargestHeight, video.height);
}

HRESULT VideoPage::Read() {
    KeepNumbersInRange();  // Return leaves the focus where it is
    QVWMF_VIDEO_PART& video = Params().video;
    video.codec = ChosenData(FormatBox);
    const DWORD choice = ChosenData(SizeBox);
    const BITMAPINFOHEADER* const source = Settings()->video ? Settings()->video->secondFormat : nullptr;
    if (choice == WMSizeKept && source) {
        // Each film has its own size then; this is that of the one that is at hand.
        video.width = static_cast<DWORD>(source->biWidth);
        video.height = static_cast<DWORD>(std::abs(source->biHeight));
    } else if (choice == WMSizeCustom) {
        video.width = NumberOf(WidthEdit, 1, LargestWidth);
        video.height = NumberOf(HeightEdit, 1, LargestHeight);
    } else if (choice != WMSizeKept) {
        video.width = static_cast<DWORD>(Sizes[choice - 1].cx);
        video.height = static_cast<DWORD>(Sizes[choice - 1].cy);
    }
    video.sizeChoice = choice;
    video.hasOwnSize = choice != WMSizeKept;
    video.framesPerSecond = NumberOf(FramesEdit, 1, MostFrames);
    video.secondsPerKeyFrame = NumberOf(KeyFrameEdit, 1, LongestKeyFrame);
    video.quality = static_cast<DWORD>(SendDlgItemMessage(Window(), QualityBar, QVTBM_GETPOSITION, 0, 0));
    const DWORD seconds = NumberOf(BufferEdit, 0, LongestWindow);
    const bool hasWindow = IsDlgButtonChecked(Window(), BufferCheck) && seconds > 0;
    return SetBufferWindow(Settings(), hasWindow ? seconds * 1000 : WM_DEFAULT_BUFFER);
}

void VideoPage::OnCommand(WORD id, WORD notice) {
    if (id == BufferCheck) Enable(BufferEdit, IsDlgButtonChecked(Window(), BufferCheck));
    if (notice == EN_KILLFOCUS) KeepNumbersInRange();
    if (id != SizeBox || notice != CBN_SELCHANGE) return;
    Read();
    ShowSize();
}

BOOL VideoPage::OnMessage(UINT message, WPARAM wParam, LPARAM lParam) {
    if (message != WM_HSCROLL) return FALSE;
    Trackbar_DefScrollProc(message, wParam, reinterpret_cast<HWND>(lParam), 1, 10);
    ShowQuality();
    MarkChanged();
    return TRUE;
}

// ---- Bitrate

HRESULT BitratePage::OnActivate() {
    for (const Band& band : Bands) LimitText(band.edit, 7 * BytesOfDigit);
    return S_OK;
}

void BitratePage::Fill() {
    const QVWMF_PARAMS& params = Params();
    for (std::size_t i = 0; i < WMBands; ++i) {
        CheckDlgButton(Window(), Bands[i].check, params.bandUsed[i] != 0);
        SetDlgItemText(Window(), Bands[i].edit, RateText(params.bandTotal[i]).c_str());
        Enable(Bands[i].check, params.useVideo != 0);
        Enable(Bands[i].edit, params.useVideo && params.bandUsed[i]);
    }
}

HRESULT BitratePage::Read() {
    QVWMF_PARAMS& params = Params();
    for (std::size_t i = 0; i < WMBands; ++i) {
        params.bandUsed[i] = IsDlgButtonChecked(Window(), Bands[i].check) ? 1 : 0;
        // An emptied edit keeps its rate: no film can be written with none.
        const std::string text = TextOf(Bands[i].edit);
        if (!text.empty()) params.bandTotal[i] = RateOf(text);
    }
    KeepRoomForPictures(params);
    return S_OK;
}

/// The rates that count.
void BitratePage::ShowRates() {
    Read();
    for (std::size_t i = 0; i < WMBands; ++i) {
        const std::string rate = RateText(Params().bandTotal[i]);
        if (rate != TextOf(Bands[i].edit)) SetDlgItemText(Window(), Bands[i].edit, rate.c_str());
    }
}

/// One band there must be.
void BitratePage::OnCommand(WORD id, WORD notice) {
    if (notice == EN_KILLFOCUS) ShowRates();
    const auto band = std::ranges::find(Bands, id, &Band::check);
    if (band == std::end(Bands) || notice != BN_CLICKED) return;
    const bool hasAny =
        std::ranges::any_of(Bands, [&](const Band& each) { return IsDlgButtonChecked(Window(), each.check); });
    if (!hasAny) CheckDlgButton(Window(), id, TRUE);
    Enable(band->edit, IsDlgButtonChecked(Window(), id));
    ShowRates();
}

// ---- Summary

namespace {

struct Field {
    int edit;
    std::u16string WMSummaryTexts::*text;
};
constexpr Field Fields[] = {{TitleEdit, &WMSummaryTexts::title},
                            {AuthorEdit, &WMSummaryTexts::author},
                            {CopyrightEdit, &WMSummaryTexts::copyright},
                            {DescriptionEdit, &WMSummaryTexts::description},
                            {RatingEdit, &WMSummaryTexts::rating}};

}  // namespace

HRESULT SummaryPage::OnActivate() {
    for (const Field& field : Fields) LimitText(field.edit, 260);
    return S_OK;
}

void SummaryPage::Fill() {
    WMSummaryTexts texts;
    ReadSummaryTexts(Settings().get(), &texts);
    for (const Field& field : Fields) SetDlgItemText(Window(), field.edit, FromWide(texts.*field.text).c_str());
}

HRESULT SummaryPage::Read() {
    WMSummaryTexts texts;
    for (const Field& field : Fields) texts.*field.text = ToWide(TextOf(field.edit));
    return WriteSummaryTexts(Settings(), texts);
}
