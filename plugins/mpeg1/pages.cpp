#include "plugins/mpeg1/pages.h"

#include <algorithm>
#include <cmath>

#include "kernel/controls/trackbar.h"
#include "kernel/image/pixeltype.h"
#include "kernel/runtime/printf.h"
#include "platform/controls/button.h"
#include "platform/controls/combo_box.h"
#include "platform/controls/edit.h"

namespace {

constexpr DWORD RateStep = 400;
constexpr DWORD SmallestSide = 32;
constexpr DWORD LargestSide = 800;
constexpr PictureSize UsualSize{720, 480};
constexpr DWORD LongestGroup = 100;  ///< in P pictures, and in groups that share a header
constexpr DWORD MostBFrames = 15;
constexpr int HighestScale = 10;
constexpr int HighestQuality = 20;

constexpr DWORD Main = 4, High = 1;
constexpr DWORD LowLevel = 10, MainLevel = 8, High1440Level = 6, HighLevel = 4;

// In the lists of sizes, rates and shapes.
constexpr DWORD KeptFromFilm = 0, Custom = 1;
constexpr UINT KeptText = 497, CustomText = 498;

struct Item {
    const char* text;
    DWORD data;
};
constexpr Item Profiles[] = {{"Main Profile (default)", Main}, {"High Profile", High}};
constexpr Item Levels[] = {{"Main Level (default)", MainLevel},
                           {"Low Level", LowLevel},
                           {"High-1440 Level", High1440Level},
                           {"High Level", HighLevel}};
constexpr Item DisplayAspects[] = {{"Square Sample", 1}, {"4:3", 2}, {"16:9", 3}, {"2.21:1", 4}};
constexpr Item VideoFormats[] = {{"Component", 0}, {"PAL", 1}, {"NTSC", 2},
                                 {"SECAM", 3},     {"MAC", 4}, {"Unspecified (default)", 5}};
constexpr Item PictureRates[] = {{"23.97", 1}, {"24", 2}, {"25", 3}, {"29.97", 4}, {"30", 5}};
constexpr Item AudioModes[] = {{"Mono", 0}, {"Stereo", 1}, {"Dual-channel", 2}, {"Joint stereo", 3}};
constexpr Item Frequencies[] = {{"44100 (default)", 44100}, {"48000", 48000}};
/// Texts of the pixel aspects, by their codes from 1 on.
constexpr UINT PixelAspectTexts[] = {438, 439, 440, 441, 488, 442, 489, 490, 491, 492, 493, 494, 495, 496};
constexpr LONG VideoRates[] = {400000,   1856000,  3500000,  4000000,  4700000,  9800000,
                               15000000, 20000000, 50000000, 80000000, 100000000};

constexpr HelpRow MpegHelp[] = {{Mpeg1Button, 6},   {Mpeg2Button, 7}, {PixelAspectBox, 8},  {DisplayAspectBox, 9},
                                {ProfileBox, 10},   {LevelBox, 11},   {VideoFormatBox, 12}, {QualityBar, 13},
                                {SizeBox, 41},      {WidthEdit, 14},  {HeightEdit, 15},     {FrameRateBox, 16},
                                {SeparateCheck, 17}};
constexpr HelpRow SequenceHelp[] = {{PFramesEdit, 18},     {BFramesEdit, 19},      {AllOpenButton, 20},
                                    {AllClosedButton, 21}, {SomeClosedButton, 22}, {SomeClosedEdit, 22},
                                    {OneHeaderButton, 23}, {AllHeadersButton, 24}, {SomeHeadersButton, 25},
                                    {SomeHeadersEdit, 25}};
constexpr HelpRow AudioHelp[] = {{ModeBox, 26}, {AudioRateBox, 27}, {FrequencyBox, 28}};
constexpr HelpRow BitrateHelp[] = {{ConstantButton, 29},      {VariableButton, 30},    {MaximumBox, 31},
                                   {AverageModeButton, 32},   {AverageBox, 33},        {AverageVbvCheck, 34},
                                   {ScaleModeButton, 35},     {ScaleBar, 36},          {ScaleVbvCheck, 37},
                                   {OptimizedModeButton, 38}, {LargestAverageBox, 39}, {SmallestAverageBox, 40}};

LONG WholeBlocks(DWORD size, LONG largest) {
    return std::min(static_cast<LONG>((std::max(size, SmallestSide) + 15) / 16 * 16), largest);
}

/// No film has so few bits a second: "6" is meant in millions, and "6000" in thousands.
DWORD BitsOf(DWORD typed) {
    if (typed < 100) return typed * 1'000'000;
    return typed < 20'000 ? typed * 1000 : typed;
}

}  // namespace

MpegPage::MpegPage() : CMpegSettingsPage(MpegDialog, 425, MpegHelp) {}
SequencePage::SequencePage() : CMpegSettingsPage(SequenceDialog, 436, SequenceHelp) {}
AudioPage::AudioPage() : CMpegSettingsPage(AudioDialog, 437, AudioHelp) {}
BitratePage::BitratePage() : CMpegSettingsPage(BitrateDialog, 480, BitrateHelp) {}

// ---- What all share

HRESULT CMpegSettingsPage::OnReload() { return MpegParamsOf(Settings().get()) ? S_OK : E_INVALIDARG; }

HRESULT CMpegSettingsPage::OnApply() {
    QvMpeg_LimitParams(Params());
    return S_OK;
}

bool CMpegSettingsPage::IsChecked(int button) const { return IsDlgButtonChecked(Window(), button) != 0; }

void CMpegSettingsPage::Check(std::initializer_list<int> group, int checked) const {
    for (const int button : group) CheckDlgButton(Window(), button, button == checked);
}

void CMpegSettingsPage::ShowNumber(int edit, LONG number) const {
    BOOL isNumber = FALSE;
    const auto shown = static_cast<LONG>(GetDlgItemInt(Window(), edit, &isNumber, FALSE));
    if (!isNumber || shown != number) SetDlgItemInt(Window(), edit, static_cast<UINT>(number), FALSE);
}

// ---- MPEG

bool MpegPage::IsMpeg2() const { return IsChecked(Mpeg2Button); }

bool MpegPage::HasOwnSize() const { return ChosenData(SizeBox) == Custom; }

void MpegPage::Fill() {
    const GOMOTION_VIDEO_BLOCK& video = Params().video;
    const auto own = [&](LONG kept, LONG code) {
        return video.reserved1 & kept ? KeptFromFilm : static_cast<DWORD>(code);
    };
    for (const int box : {SizeBox, PixelAspectBox, DisplayAspectBox, ProfileBox, VideoFormatBox, FrameRateBox})
        EmptyBox(box);
    for (const int box : {SizeBox, PixelAspectBox, DisplayAspectBox, FrameRateBox})
        AddItem(box, PlugInText(KeptText), KeptFromFilm);
    AddItem(SizeBox, PlugInText(CustomText), Custom);
    for (DWORD code = 1; code <= std::size(PixelAspectTexts); ++code)
        AddItem(PixelAspectBox, PlugInText(PixelAspectTexts[code - 1]), code);
    for (const Item& item : DisplayAspects) AddItem(DisplayAspectBox, item.text, item.data);
    for (const Item& item : Profiles) AddItem(ProfileBox, item.text, item.data);
    for (const Item& item : VideoFormats) AddItem(VideoFormatBox, item.text, item.data);
    for (const Item& item : PictureRates) AddItem(FrameRateBox, item.text, item.data);
    // The codes of one type mean nothing in the other.
    const DWORD aspect = own(QVMPEG_KEEPSSHAPE, video.nAspectCode);
    ChooseData(PixelAspectBox, video.nStreamType != 0 ? aspect : KeptFromFilm);
    ChooseData(DisplayAspectBox, video.nStreamType == 0 ? aspect : KeptFromFilm);
    ChooseData(ProfileBox, static_cast<DWORD>(video.nProfile));
    FillLevels(static_cast<DWORD>(video.nLevel));
    ChooseData(VideoFormatBox, static_cast<DWORD>(video.nVideoFormat));
    ChooseData(FrameRateBox, own(QVMPEG_KEEPSRATE, video.nFrameRateCode));
    SendDlgItemMessage(Window(), QualityBar, QVTBM_SETRANGE, FALSE, MAKELPARAM(1, HighestQuality));
    SendDlgItemMessage(Window(), QualityBar, QVTBM_SETPOSITION, TRUE, video.nMotionQuality);
    ShowNumber(QualityText, video.nMotionQuality);
    CheckDlgButton(Window(), SeparateCheck, Params().bSeparateStreams != 0);
    Check({Mpeg1Button, Mpeg2Button}, video.nStreamType == 1 ? Mpeg1Button : video.nStreamType == 0 ? Mpeg2Button : 0);
    ChooseData(SizeBox, own(QVMPEG_KEEPSSIZE, Custom));
    if (const BITMAPINFOHEADER* const format = Settings()->video ? Settings()->video->format : nullptr)
        ShowSize({format->biWidth, std::abs(format->biHeight)});
    EnableControls();
}

/// Films that keep theirs have no numbers here.
void MpegPage::ShowSize(PictureSize size) const {
    for (const auto& [edit, side] : {std::pair{WidthEdit, size.width}, {HeightEdit, size.height}}) {
        if (HasOwnSize())
            ShowNumber(edit, WholeBlocks(static_cast<DWORD>(side), LargestSide));
        else
            SetDlgItemText(Window(), edit, "");
    }
}

/// The High profile has no Low level.
void MpegPage::FillLevels(DWORD level) {
    EmptyBox(LevelBox);
    for (const Item& item : Levels)
        if (item.data != LowLevel || ChosenData(ProfileBox) != High) AddItem(LevelBox, item.text, item.data);
    ChooseData(LevelBox, level);
}

void MpegPage::EnableControls() {
    const bool isMpeg2 = IsMpeg2();
    for (const int control : {DisplayAspectBox, ProfileBox, LevelBox, VideoFormatBox}) Enable(control, isMpeg2);
    Enable(PixelAspectBox, !isMpeg2);
    for (const int edit : {WidthEdit, HeightEdit}) Enable(edit, HasOwnSize());
}

void MpegPage::LimitSize() {
    if (!HasOwnSize()) return;
    const PictureSize largest = LargestPicture(static_cast<LONG>(ChosenData(LevelBox)));
    ShowNumber(WidthEdit, WholeBlocks(NumberOf(WidthEdit, 0, LargestSide), largest.width));
    ShowNumber(HeightEdit, WholeBlocks(NumberOf(HeightEdit, 0, LargestSide), largest.height));
    LimitFrameRate();
}

/// A level holds so many pixels a second.
void MpegPage::LimitFrameRate() {
    auto code = static_cast<LONG>(ChosenData(FrameRateBox));
    if (!IsMpeg2() || !HasOwnSize() || code == KeptFromFilm) return;
    if (QvMpeg_CheckLevelRate(static_cast<LONG>(ChosenData(ProfileBox)), static_cast<LONG>(ChosenData(LevelBox)),
                              static_cast<LONG>(NumberOf(WidthEdit, 0, LargestSide)),
                              static_cast<LONG>(NumberOf(HeightEdit, 0, LargestSide)), &code) == S_FALSE)
        ChooseData(FrameRateBox, static_cast<DWORD>(code));
}

HRESULT MpegPage::Read() {
    LimitSize();
    QVMPEG_PARAMS& params = Params();
    GOMOTION_VIDEO_BLOCK& video = params.video;
    QVVIDEO_SETTINGS* const pictures = Settings()->video;
    if (!pictures || !pictures->format || !pictures->secondFormat) return E_INVALIDARG;
    if (IsChecked(Mpeg1Button)) video.nStreamType = 1;
    if (IsChecked(Mpeg2Button)) video.nStreamType = 0;
    params.bSeparateStreams = IsChecked(SeparateCheck);
    if (video.nStreamType == 0) {
        video.nProfile = static_cast<LONG>(ChosenData(ProfileBox));
        video.nLevel = static_cast<LONG>(ChosenData(LevelBox));
        video.nVideoFormat = static_cast<LONG>(ChosenData(VideoFormatBox));
    }
    video.nMotionQuality = static_cast<LONG>(SendDlgItemMessage(Window(), QualityBar, QVTBM_GETPOSITION, 0, 0));

    video.reserved1 |= QVMPEG_KEEPSSIZE | QVMPEG_KEEPSSHAPE | QVMPEG_KEEPSRATE;
    const auto choose = [&](LONG kept, int box, LONG& code) {
        const DWORD chosen = ChosenData(box);
        if (chosen == KeptFromFilm) return;
        video.reserved1 &= ~kept;
        code = static_cast<LONG>(chosen);
    };
    choose(QVMPEG_KEEPSSHAPE, video.nStreamType != 0 ? PixelAspectBox : DisplayAspectBox, video.nAspectCode);
    choose(QVMPEG_KEEPSRATE, FrameRateBox, video.nFrameRateCode);
    if (HasOwnSize()) {
        video.reserved1 &= ~QVMPEG_KEEPSSIZE;
        const auto width = static_cast<LONG>(NumberOf(WidthEdit, SmallestSide, LargestSide));
        const auto height = static_cast<LONG>(NumberOf(HeightEdit, SmallestSide, LargestSide));
        for (BITMAPINFOHEADER* const format : {pictures->format, pictures->secondFormat})
            QvVideo_InitBitmapInfo(format, QVPIXEL_RGB24, width, height, nullptr, 0, nullptr);
    }
    pictures->extra.pixelAspect = pictures->secondExtra.pixelAspect =
        PixelAspectOf(video, {pictures->format->biWidth, pictures->format->biHeight});
    pictures->extra.frameRate = pictures->secondExtra.frameRate = FrameRateOfCode(video.nFrameRateCode).Value();
    return S_OK;
}

void MpegPage::OnCommand(WORD id, WORD notice) {
    if (notice == BN_CLICKED && (id == Mpeg1Button || id == Mpeg2Button)) {
        Check({Mpeg1Button, Mpeg2Button}, id);
        EnableControls();
        LimitFrameRate();
    } else if (notice == CBN_SELCHANGE && id == SizeBox) {
        ShowSize(UsualSize);
        EnableControls();
        LimitSize();
    } else if (notice == CBN_SELCHANGE && id == ProfileBox) {
        FillLevels(ChosenData(LevelBox));
        LimitSize();
    } else if ((notice == CBN_SELCHANGE && id == LevelBox) ||
               (notice == EN_KILLFOCUS && (id == WidthEdit || id == HeightEdit))) {
        LimitSize();
    } else if (notice == CBN_SELCHANGE && id == FrameRateBox) {
        LimitFrameRate();
    }
}

BOOL MpegPage::OnMessage(UINT message, WPARAM wParam, LPARAM lParam) {
    if (message != WM_HSCROLL) return FALSE;
    ShowNumber(QualityText, Trackbar_DefScrollProc(message, wParam, reinterpret_cast<HWND>(lParam), 1, 5));
    MarkChanged();
    return TRUE;
}

// ---- Sequence

struct SequencePage::Choice {
    int never, always, some, edit;
};
const SequencePage::Choice SequencePage::Closed{AllOpenButton, AllClosedButton, SomeClosedButton, SomeClosedEdit};
const SequencePage::Choice SequencePage::Headers{OneHeaderButton, AllHeadersButton, SomeHeadersButton, SomeHeadersEdit};

void SequencePage::Fill() {
    const GOMOTION_VIDEO_BLOCK& video = Params().video;
    if (video.nAnchorDistance > 0 && video.nGopSize > 0) {
        ShowNumber(PFramesEdit, (video.nGopSize - video.nAnchorDistance) / video.nAnchorDistance);
        ShowNumber(BFramesEdit, video.nAnchorDistance - 1);
    }
    ShowChoice(Closed, video.nClosedGop);
    ShowChoice(Headers, video.nSequenceHeaderPeriod);
}

void SequencePage::ShowChoice(const Choice& choice, LONG value) {
    const int checked = value == 0 ? choice.never : value == 1 ? choice.always : choice.some;
    Check({choice.never, choice.always, choice.some}, checked);
    SetDlgItemText(Window(), choice.edit, checked == choice.some ? std::to_string(value).c_str() : "");
    Enable(choice.edit, checked == choice.some);
}

void SequencePage::Take(const Choice& choice, LONG& value) {
    if (IsChecked(choice.never)) value = 0;
    if (IsChecked(choice.always)) value = 1;
    if (IsChecked(choice.some)) value = static_cast<LONG>(NumberOf(choice.edit, 2, LongestGroup));
}

HRESULT SequencePage::Read() {
    GOMOTION_VIDEO_BLOCK& video = Params().video;
    const auto anchor = static_cast<LONG>(NumberOf(BFramesEdit, 0, MostBFrames)) + 1;
    video.nGopSize = (static_cast<LONG>(NumberOf(PFramesEdit, 0, LongestGroup)) + 1) * anchor;
    video.nAnchorDistance = anchor;
    Take(Closed, video.nClosedGop);
    Take(Headers, video.nSequenceHeaderPeriod);
    return S_OK;
}

void SequencePage::OnCommand(WORD id, WORD notice) {
    if (notice != BN_CLICKED) return;
    for (const Choice& choice : {Closed, Headers}) {
        if (id == choice.never) ShowChoice(choice, 0);
        if (id == choice.always) ShowChoice(choice, 1);
        if (id == choice.some) ShowChoice(choice, 2);
    }
}

// ---- Audio

void AudioPage::Fill() {
    const GOMOTION_VIDEO_BLOCK& video = Params().video;
    EmptyBox(ModeBox);
    EmptyBox(FrequencyBox);
    for (const Item& item : AudioModes) AddItem(ModeBox, item.text, item.data);
    for (const Item& item : Frequencies) AddItem(FrequencyBox, item.text, item.data);
    ChooseData(ModeBox, static_cast<DWORD>(video.nAudioMode));
    ChooseData(FrequencyBox, static_cast<DWORD>(video.nAudioRate));
    FillRates();
    ChooseData(AudioRateBox, static_cast<DWORD>(video.nAudioBitrateIndex));
}

void AudioPage::FillRates() {
    constexpr UINT RateText = 477;
    EmptyBox(AudioRateBox);
    QVMPEG_PARAMS rates{};
    for (LONG index = 0; index <= 9; ++index) {
        rates.video.nAudioBitrateIndex = index;
        const LONG rate = AudioBitrate(rates, ChosenData(ModeBox) == 0);
        AddItem(AudioRateBox, Formatted(PlugInText(RateText).c_str(), rate), static_cast<DWORD>(index));
    }
}

HRESULT AudioPage::Read() {
    GOMOTION_VIDEO_BLOCK& video = Params().video;
    QVAUDIO_SETTINGS* const audio = Settings()->audio;
    video.nAudioMode = static_cast<LONG>(ChosenData(ModeBox));
    video.nAudioBitrateIndex = static_cast<LONG>(ChosenData(AudioRateBox));
    video.nAudioRate = static_cast<LONG>(ChosenData(FrequencyBox));
    for (WAVEFORMATEX* const format : {&audio->format, audio->codecFormat}) {
        if (!format) continue;
        format->nChannels = video.nAudioMode == 0 ? 1 : 2;
        format->nSamplesPerSec = static_cast<DWORD>(video.nAudioRate);
        format->nBlockAlign = static_cast<WORD>(format->wBitsPerSample * format->nChannels / 8);
        format->nAvgBytesPerSec = format->nBlockAlign * format->nSamplesPerSec;
    }
    return S_OK;
}

void AudioPage::OnCommand(WORD id, WORD notice) {
    if (id != ModeBox || notice != CBN_SELCHANGE) return;
    // In the same place mono has half of the rate, and sounds as good.
    const DWORD index = ChosenData(AudioRateBox);
    FillRates();
    ChooseData(AudioRateBox, index);
}

// ---- Bitrate Control

HRESULT BitratePage::OnActivate() {
    for (const int box : {MaximumBox, AverageBox, LargestAverageBox, SmallestAverageBox}) {
        const HWND field = GetWindow(GetDlgItem(Window(), box), GW_CHILD);
        SetWindowLong(field, GWL_STYLE, GetWindowLong(field, GWL_STYLE) | ES_NUMBER);
        SendMessage(field, EM_LIMITTEXT, 9, 0);
    }
    return S_OK;
}

void BitratePage::Fill() {
    const GOMOTION_VIDEO_BLOCK& video = Params().video;
    for (const int box : {MaximumBox, AverageBox, LargestAverageBox, SmallestAverageBox}) {
        EmptyBox(box);
        for (const LONG rate : VideoRates)
            if (rate <= QvMpeg_MaxBitrate(video.nProfile, video.nLevel, video.nStreamType))
                AddItem(box, std::to_string(rate), 0);
    }
    const bool isVariable = video.nBitrateType == 2;
    ShowNumber(MaximumBox, isVariable ? video.nMaxBitrate : video.nVideoBitrate);
    ShowNumber(AverageBox, video.nAvgBitrate);
    ShowNumber(LargestAverageBox, video.nMaxAvgBitrate);
    ShowNumber(SmallestAverageBox, video.nMinAvgBitrate);
    SendDlgItemMessage(Window(), ScaleBar, QVTBM_SETRANGE, FALSE, MAKELPARAM(1, HighestScale));
    SendDlgItemMessage(Window(), ScaleBar, QVTBM_SETPOSITION, TRUE, HighestScale + 1 - video.nQuantScale);
    ShowNumber(ScaleText, video.nQuantScale);

    const LONG mode = video.nVbrMode;
    const bool isScale = mode == 3 || mode == 4;
    Check({ConstantButton, VariableButton}, isVariable ? VariableButton : ConstantButton);
    Check({AverageModeButton, ScaleModeButton, OptimizedModeButton}, isScale     ? ScaleModeButton
                                                                     : mode == 5 ? OptimizedModeButton
                                                                                 : AverageModeButton);
    CheckDlgButton(Window(), AverageVbvCheck, mode != 2 && !isScale && mode != 5);
    CheckDlgButton(Window(), ScaleVbvCheck, mode == 4);
    EnableControls();
}

void BitratePage::EnableControls() {
    const bool isVariable = IsChecked(VariableButton);
    for (const int button : {AverageModeButton, ScaleModeButton, OptimizedModeButton}) Enable(button, isVariable);
    const auto enable = [&](int mode, std::initializer_list<int> options) {
        for (const int option : options) Enable(option, isVariable && IsChecked(mode));
    };
    enable(AverageModeButton, {AverageBox, AverageVbvCheck});
    enable(ScaleModeButton, {ScaleBar, ScaleVbvCheck});
    enable(OptimizedModeButton, {LargestAverageBox, SmallestAverageBox});
    // A scale alone takes whatever rate the pictures need.
    Enable(MaximumBox, !isVariable || !IsChecked(ScaleModeButton) || IsChecked(ScaleVbvCheck));
}

/// Each rate is a whole number of steps and, but for the first, lies below the one before it. An average that was just
/// chosen takes the highest rate along.
void BitratePage::LimitRates() {
    const GOMOTION_VIDEO_BLOCK& video = Params().video;
    const auto whole = [&](int box) {
        return static_cast<LONG>((BitsOf(NumberOf(box, 0, 100'000'000)) + RateStep - 1) / RateStep * RateStep);
    };
    const auto below = [&](int box, LONG limit) {
        const LONG rate = whole(box) < limit ? whole(box) : limit - static_cast<LONG>(RateStep);
        ShowNumber(box, rate);
        return rate;
    };
    const bool isAverage = lastChosen_ == AverageBox || lastChosen_ == LargestAverageBox;
    const LONG wanted = std::max(whole(MaximumBox), isAverage ? whole(lastChosen_) + static_cast<LONG>(RateStep) : 0);
    const LONG highest = QvMpeg_ClampBitrate(video.nProfile, video.nLevel, video.nStreamType, wanted);
    ShowNumber(MaximumBox, highest);
    below(AverageBox, highest);
    below(SmallestAverageBox, below(LargestAverageBox, highest));
}

HRESULT BitratePage::Read() {
    LimitRates();
    GOMOTION_VIDEO_BLOCK& video = Params().video;
    const auto rate = [&](int box) { return static_cast<LONG>(NumberOf(box, 0, 100'000'000)); };
    video.nVideoBitrate = video.nMaxBitrate = rate(MaximumBox);
    video.nAvgBitrate = rate(AverageBox);
    video.nMaxAvgBitrate = rate(LargestAverageBox);
    video.nMinAvgBitrate = rate(SmallestAverageBox);
    video.nQuantScale =
        HighestScale + 1 - static_cast<LONG>(SendDlgItemMessage(Window(), ScaleBar, QVTBM_GETPOSITION, 0, 0));
    const bool isVariable = IsChecked(VariableButton);
    video.nBitrateType = isVariable ? 2 : 1;
    video.nVbrMode = !isVariable                      ? 0
                     : IsChecked(OptimizedModeButton) ? 5
                     : IsChecked(ScaleModeButton)     ? (IsChecked(ScaleVbvCheck) ? 4 : 3)
                     : IsChecked(AverageVbvCheck)     ? 1
                                                      : 2;
    return S_OK;
}

void BitratePage::OnCommand(WORD id, WORD notice) {
    if (notice == BN_CLICKED) {
        if (id == ConstantButton || id == VariableButton) Check({ConstantButton, VariableButton}, id);
        if (id == AverageModeButton || id == ScaleModeButton || id == OptimizedModeButton)
            Check({AverageModeButton, ScaleModeButton, OptimizedModeButton}, id);
        EnableControls();
    } else if (notice == CBN_SELCHANGE || notice == CBN_EDITCHANGE) {
        lastChosen_ = id;
    } else if (notice == CBN_KILLFOCUS) {
        LimitRates();
    }
}

BOOL BitratePage::OnMessage(UINT message, WPARAM wParam, LPARAM lParam) {
    if (message != WM_HSCROLL) return FALSE;
    const LONG position = Trackbar_DefScrollProc(message, wParam, reinterpret_cast<HWND>(lParam), 1, 2);
    ShowNumber(ScaleText, HighestScale + 1 - position);
    MarkChanged();
    return TRUE;
}
