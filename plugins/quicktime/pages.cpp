#include "plugins/quicktime/pages.h"

#include <algorithm>
#include <cmath>

#include "kernel/controls/trackbar.h"
#include "kernel/runtime/numtext.h"
#include "kernel/runtime/printf.h"
#include "platform/base/text.h"
#include "platform/controls/button.h"
#include "platform/controls/combo_box.h"
#include "platform/controls/edit.h"
#include "plugins/quicktime/page_ids.h"

namespace {

using namespace QTAtom;

constexpr LONG SmallStep = 10;
constexpr LONG LargeStep = 1000;
constexpr DWORD HighestNumber = 32767;
constexpr DWORD UsualDataRate = 100;  ///< KB a second
constexpr UINT UncompressedText = 430;

constexpr UINT ProjectText = 459;
constexpr DWORD ProjectSize = 0;
constexpr DWORD CustomSize = 0xFFFFFFFE;
constexpr DWORD SizeOf(LONG width, LONG height) { return static_cast<DWORD>(height << 16 | width); }
constexpr struct {
    UINT text;
    LONG width, height;
} Sizes[] = {{450, 320, 240}, {451, 176, 144}, {452, 352, 240}, {453, 640, 480},
             {454, 720, 480}, {455, 720, 486}, {456, 768, 576}, {457, 720, 576}};
constexpr LONG SmallestSide = 8, LargestWidth = 800, LargestHeight = 600;
constexpr LONG UsualWidth = 720, UsualHeight = 480;

constexpr double LowestRate = 0.05, HighestRate = 100, UsualRate = 15;
constexpr UINT FirstRateText = 470;
/// The first one is that of each film.
constexpr double Rates[] = {0, 0.25, 12, 12.5, 15000.0 / 1001, 15, 24, 25, 30000.0 / 1001};

constexpr double Aspects[] = {1.0, 10.0 / 11, 40.0 / 33, 59.0 / 54, 118.0 / 81};
constexpr double LowestAspect = 0.5, HighestAspect = 2.0;
bool IsAspect(double aspect) { return aspect >= LowestAspect && aspect <= HighestAspect; }

constexpr UINT FirstOrderText = 490;
constexpr DWORD FieldOrders = 3;

constexpr DWORD SoundRates[] = {8000, 11025, 11127, 16000, 22255, 22050, 32000, 44100, 48000};
constexpr std::size_t HighestSoundRate = 2;  ///< among the values that the host gives

constexpr HelpRow VideoHelp[] = {{VideoCheck, 25},    {SizeLabel, 26},     {SizeBox, 26},         {WidthEdit, 4},
                                 {WidthLabel, 4},     {HeightEdit, 5},     {HeightLabel, 5},      {RateLabel, 6},
                                 {RateBox, 6},        {OrderBox, 7},       {OrderLabel, 7},       {AspectBox, 8},
                                 {AspectLabel, 8},    {VideoFormatBox, 9}, {VideoFormatLabel, 9}, {QualityBar, 11},
                                 {QualityText, 11},   {QualityLabel, 11},  {ControlBox, 12},      {ControlLabel, 12},
                                 {TargetEdit, 13},    {TargetLabel, 13},   {PeakEdit, 14},        {PeakCheck, 14},
                                 {KeyFrameCheck, 15}, {KeyFrameEdit, 15},  {AlphaCheck, 16}};
constexpr HelpRow AudioHelp[] = {{AudioCheck, 17},     {AudioFormatBox, 18}, {AudioFormatLabel, 18},
                                 {SoundRateLabel, 19}, {SoundRateBox, 19},   {BitsLabel, 20},
                                 {BitsBox, 20},        {ChannelsLabel, 21},  {ChannelsBox, 21}};
constexpr HelpRow StreamingHelp[] = {{StreamedCheck, 22}, {StyleBox, 23}, {StyleLabel, 23}, {ConfigureButton, 24}};

/// The clocks of old machines gave two rates that aren't whole.
DWORD SoundRateCode(DWORD rate) {
    if (rate == 11127) return 0x2B7745D1;
    return rate == 22255 ? 0x56EE8BA3 : Fixed16(rate);
}

/// 0 is the rate of each film; `otherwise` is for texts without a number.
double RateIn(const std::string& text, double otherwise) {
    const double rate = QvTextToDoubleTokenEx(WithOwnDecimals(text).c_str(), otherwise, 0, HighestRate, nullptr);
    return rate > 0 ? std::max(rate, LowestRate) : 0;
}

}  // namespace

VideoPage::VideoPage() : CQTSettingsPage(VideoDialog, 436, VideoHelp) {}
AudioPage::AudioPage() : CQTSettingsPage(AudioDialog, 437, AudioHelp) {}
StreamingPage::StreamingPage() : CQTSettingsPage(StreamingDialog, 443, StreamingHelp) {}

// ---- What all share

HRESULT CQTSettingsPage::OnActivate() {
    session_.emplace();
    return *session_ ? S_OK : E_UNEXPECTED;
}

HRESULT CQTSettingsPage::OnReload() {
    if (!Settings()->audio) return E_FAIL;
    atoms_ = AtomsOf(Settings().get()).value_or(SettingsAtoms());
    return S_OK;
}

// ---- Video

HRESULT VideoPage::OnActivate() {
    if (const HRESULT hr = CQTSettingsPage::OnActivate(); FAILED(hr)) return hr;
    for (const PictureCompressor& compressor : PictureCompressors())
        AddItem(VideoFormatBox, NameOfPictureCode(compressor.code), compressor.code);
    AddItem(SizeBox, PlugInText(ProjectText), ProjectSize);
    AddItem(SizeBox, PlugInText(458), CustomSize);
    for (const auto& size : Sizes)
        AddItem(SizeBox, Formatted(PlugInText(size.text).c_str(), size.width, size.height),
                SizeOf(size.width, size.height));
    AddItem(RateBox, PlugInText(ProjectText), 0);
    for (UINT i = 1; i < std::size(Rates); ++i)
        AddItem(RateBox, Formatted(PlugInText(FirstRateText + i - 1).c_str(), Rates[i]), i);
    for (DWORD i = 0; i < std::size(Aspects); ++i) AddItem(AspectBox, Formatted("%.3f", Aspects[i]), i);
    for (DWORD i = 0; i < FieldOrders; ++i) AddItem(OrderBox, PlugInText(FirstOrderText + i), i);
    SendDlgItemMessage(Window(), QualityBar, QVTBM_SETRANGE, 0, MAKELPARAM(0, HighestQuality));
    for (const int edit : {KeyFrameEdit, TargetEdit, PeakEdit}) LimitText(edit, 5);
    for (const int edit : {WidthEdit, HeightEdit}) LimitText(edit, 4);
    return S_OK;
}

const PictureCompressor& VideoPage::Compressor() const {
    const PictureCompressor* const found = FindPictureCompressor(ChosenData(VideoFormatBox));
    return found ? *found : PictureCompressors().front();
}

void VideoPage::FillRateModes() const {
    EmptyBox(ControlBox);
    AddItem(ControlBox, PlugInText(438), static_cast<DWORD>(QTRateMode::Unconstrained));
    if (Compressor().hasDataRate) AddItem(ControlBox, PlugInText(440), static_cast<DWORD>(QTRateMode::Basic));
    ChooseData(ControlBox, static_cast<DWORD>(wantsDataRate_ ? QTRateMode::Basic : QTRateMode::Unconstrained));
}

bool VideoPage::HasDataRate() const { return ChosenData(ControlBox) != static_cast<DWORD>(QTRateMode::Unconstrained); }

double VideoPage::ProjectRate() {
    const QVVIDEO_SETTINGS* const video = Settings()->video;
    const double rate = video ? video->secondExtra.frameRate : 0;
    return rate >= LowestRate && rate <= HighestRate ? rate : UsualRate;
}

void VideoPage::Fill() {
    const QTVideoParams params = VideoParamsOf(Atoms());
    const QVVIDEO_SETTINGS* const video = Settings()->video;
    const QVVIDEO_FORMAT_EXTRA extra = video ? video->extra : QVVIDEO_FORMAT_EXTRA{};
    CheckDlgButton(Window(), VideoCheck, params.isUsed && video);
    ChooseData(VideoFormatBox, params.code);
    CheckDlgButton(Window(), AlphaCheck, params.depth == 32);
    SendDlgItemMessage(Window(), QualityBar, QVTBM_SETPOSITION, TRUE, static_cast<LPARAM>(params.quality));
    CheckDlgButton(Window(), KeyFrameCheck, Compressor().hasKeyFrames && params.keyFrameRate > 0);
    SetDlgItemInt(Window(), KeyFrameEdit, params.keyFrameRate, FALSE);
    wantsDataRate_ = params.mode != QTRateMode::Unconstrained;
    FillRateModes();
    SetDlgItemInt(Window(), TargetEdit, params.dataRate ? params.dataRate / 1024 : UsualDataRate, FALSE);

    const DWORD size = SizeOf(params.width, params.height);
    const bool isListed = size == ProjectSize || std::ranges::any_of(Sizes, [&](const auto& listed) {
                              return size == SizeOf(listed.width, listed.height);
                          });
    ChooseData(SizeBox, isListed ? size : CustomSize);
    SetDlgItemInt(Window(), WidthEdit, static_cast<UINT>(params.width), FALSE);
    SetDlgItemInt(Window(), HeightEdit, static_cast<UINT>(params.height), FALSE);

    const bool hasRate = extra.frameRate >= LowestRate && extra.frameRate <= HighestRate;
    frameRate_ = params.keepsRate ? 0 : hasRate ? extra.frameRate : ProjectRate();
    const double projectAspect = video && IsAspect(video->secondExtra.pixelAspect) ? video->secondExtra.pixelAspect : 1;
    const double aspect = IsAspect(extra.pixelAspect) ? extra.pixelAspect : projectAspect;
    SetDlgItemText(Window(), AspectBox, Formatted("%.3f", aspect).c_str());
    ChooseData(OrderBox, static_cast<DWORD>(std::clamp<LONG>(extra.pictureProperty, 0, FieldOrders - 1)));
    ShowFrameRate();
    ShowQuality();
    ShowSize();
    EnableControls();
}

void VideoPage::ShowQuality() const {
    const LRESULT quality = SendDlgItemMessage(Window(), QualityBar, QVTBM_GETPOSITION, 0, 0);
    // In tenths of a percent.
    const auto share = static_cast<LONG>(std::lround(quality * 1000.0 / HighestQuality));
    SetDlgItemText(Window(), QualityText, Formatted("%.1z %%", share).c_str());
}

void VideoPage::ShowFrameRate() {
    shownRate_ = frameRate_;
    const auto listed = std::ranges::find_if(Rates, [&](double rate) { return std::abs(rate - frameRate_) < 0.0005; });
    const bool isListed = listed != std::end(Rates);
    const auto item = static_cast<WPARAM>(isListed ? listed - std::begin(Rates) : -1);
    SendDlgItemMessage(Window(), RateBox, CB_SETCURSEL, item, 0);
    if (!isListed) SetDlgItemText(Window(), RateBox, Formatted("%.6f", frameRate_).c_str());
}

SIZE VideoPage::ChosenSize() const {
    const DWORD size = ChosenData(SizeBox);
    if (size != CustomSize) return {static_cast<LONG>(size & 0xFFFF), static_cast<LONG>(size >> 16)};
    return {static_cast<LONG>(NumberOf(WidthEdit, SmallestSide, LargestWidth)),
            static_cast<LONG>(NumberOf(HeightEdit, SmallestSide, LargestHeight))};
}

void VideoPage::KeepNumbersInRange() const {
    KeepInRange(TargetEdit, 1, HighestNumber, UsualDataRate);
    KeepInRange(KeyFrameEdit, 0, HighestNumber, 0);
    if (ChosenData(SizeBox) != CustomSize) return;
    KeepInRange(WidthEdit, SmallestSide, LargestWidth, UsualWidth);
    KeepInRange(HeightEdit, SmallestSide, LargestHeight, UsualHeight);
}

void VideoPage::ShowSize() const {
    if (ChosenData(SizeBox) == CustomSize) return KeepNumbersInRange();
    const SIZE size = ChosenSize();
    const bool isKnown = size.cx > 0;
    SetDlgItemText(Window(), WidthEdit, isKnown ? std::to_string(size.cx).c_str() : "");
    SetDlgItemText(Window(), HeightEdit, isKnown ? std::to_string(size.cy).c_str() : "");
}

void VideoPage::EnableControls() const {
    const bool isUsed = IsDlgButtonChecked(Window(), VideoCheck);
    const PictureCompressor& compressor = Compressor();
    const bool isBound = HasDataRate();
    const bool isCustom = ChosenData(SizeBox) == CustomSize;
    for (const int control : {VideoFormatBox, VideoFormatLabel, SizeBox, SizeLabel, RateBox, RateLabel, AspectBox,
                              AspectLabel, OrderBox, OrderLabel})
        Enable(control, isUsed);
    // A data rate decides alone.
    for (const int control : {QualityBar, QualityLabel, QualityText}) Enable(control, isUsed && !isBound);
    for (const int control : {ControlBox, ControlLabel}) Enable(control, isUsed && compressor.hasDataRate);
    for (const int control : {TargetEdit, TargetLabel}) Enable(control, isUsed && compressor.hasDataRate && isBound);
    for (const int control : {WidthEdit, WidthLabel, HeightEdit, HeightLabel}) Enable(control, isUsed && isCustom);
    Enable(KeyFrameCheck, isUsed && compressor.hasKeyFrames);
    Enable(KeyFrameEdit, isUsed && compressor.hasKeyFrames && IsDlgButtonChecked(Window(), KeyFrameCheck));
    Enable(AlphaCheck, isUsed && compressor.hasAlpha);
    // Peaks belong to two passes, and no compressor has a dialog of its own.
    for (const int control : {PeakCheck, PeakEdit, ConfigureButton}) Enable(control, false);
}

HRESULT VideoPage::Read() {
    KeepNumbersInRange();  // Return leaves the focus where it is
    SettingsAtoms& atoms = Atoms();
    const PictureCompressor& compressor = Compressor();
    const auto quality = static_cast<DWORD>(SendDlgItemMessage(Window(), QualityBar, QVTBM_GETPOSITION, 0, 0));
    const bool hasAlpha = compressor.hasAlpha && IsDlgButtonChecked(Window(), AlphaCheck);
    const bool hasKeyFrames = compressor.hasKeyFrames && IsDlgButtonChecked(Window(), KeyFrameCheck);
    const bool isBound = HasDataRate();
    const DWORD target = NumberOf(TargetEdit, 1, HighestNumber);

    if (compressor.code != VideoParamsOf(atoms).code) atoms.Remove({Video, Private});
    atoms.SetNumber({HasVideo}, 1, IsDlgButtonChecked(Window(), VideoCheck) != 0);
    atoms.SetData({Video, Pictures},
                  NumberBytes().Add(4, compressor.code).Add(4, 0).Add(2, hasAlpha ? 32 : 24).Add(4, quality).Take());
    atoms.SetData({Video, KeyFrames}, NumberBytes()
                                          .Add(4, quality)
                                          .Add(4, static_cast<DWORD>(std::lround(frameRate_ * 65536)))
                                          .Add(4, hasKeyFrames ? NumberOf(KeyFrameEdit, 0, HighestNumber) : 0)
                                          .Take());
    atoms.Remove({Video, RateControl});
    atoms.Remove({Video, DataRate});
    if (compressor.code == MovieCode("SVQ1"))
        atoms.SetData(
            {Video, RateControl},
            NumberBytes().Add(4, 0).Add(4, ChosenData(ControlBox)).Add(4, isBound ? target : 0).Add(8, 0).Take());
    if (isBound) atoms.SetData({Video, DataRate}, NumberBytes().Add(4, target * 1024).Add(12, 0).Take());
    const SIZE size = ChosenSize();
    atoms.SetNumber({Video, Height}, 4, Fixed16(static_cast<DWORD>(size.cy)));
    atoms.SetNumber({Video, Width}, 4, Fixed16(static_cast<DWORD>(size.cx)));
    atoms.SetNumber({Video, KeepsSize}, 1, size.cx == 0);
    atoms.SetNumber({Video, KeepsRate}, 1, frameRate_ == 0);

    if (QVVIDEO_SETTINGS* const video = Settings()->video) {
        const double aspect = QvTextToDoubleToken(WithOwnDecimals(TextOf(AspectBox)).c_str(), nullptr);
        video->extra.frameRate = frameRate_;
        // A text has three places; the listed values have more.
        const auto listed =
            std::ranges::find_if(Aspects, [&](double each) { return std::abs(each - aspect) < 0.0006; });
        if (listed != std::end(Aspects))
            video->extra.pixelAspect = *listed;
        else if (IsAspect(aspect))
            video->extra.pixelAspect = aspect;
        video->extra.pictureProperty = static_cast<LONG>(ChosenData(OrderBox));
    }
    return S_OK;
}

void VideoPage::OnCommand(WORD id, WORD notice) {
    switch (id) {
        case VideoFormatBox:
            if (notice == CBN_SELCHANGE) FillRateModes();
            break;
        case ControlBox:
            if (notice == CBN_SELCHANGE) wantsDataRate_ = HasDataRate();
            break;
        case SizeBox:
            if (notice == CBN_SELCHANGE) ShowSize();
            break;
        case RateBox:
            if (notice == CBN_SELCHANGE)
                frameRate_ = shownRate_ = Rates[std::min<std::size_t>(ChosenData(RateBox), std::size(Rates) - 1)];
            if (notice == CBN_EDITCHANGE) frameRate_ = RateIn(TextOf(RateBox), shownRate_);
            if (notice == CBN_KILLFOCUS) ShowFrameRate();
            return;
        case WidthEdit:
        case HeightEdit:
        case TargetEdit:
        case KeyFrameEdit:
            if (notice == EN_KILLFOCUS) KeepNumbersInRange();
            return;
        case AspectBox:
            return;
        default:
            break;
    }
    EnableControls();
}

BOOL VideoPage::OnMessage(UINT message, WPARAM wParam, LPARAM lParam) {
    if (message != WM_HSCROLL) return FALSE;
    Trackbar_DefScrollProc(message, wParam, reinterpret_cast<HWND>(lParam), SmallStep, LargeStep);
    ShowQuality();
    MarkChanged();
    return TRUE;
}

// ---- Audio

HRESULT AudioPage::OnActivate() {
    if (const HRESULT hr = CQTSettingsPage::OnActivate(); FAILED(hr)) return hr;
    for (const SoundCompressor& compressor : SoundCompressors()) {
        const std::string name = NameOfSoundCode(compressor.code);
        AddItem(AudioFormatBox, name.empty() ? PlugInText(UncompressedText) : name, compressor.code);
    }
    AddItem(SoundRateBox, PlugInText(ProjectText), 0);
    for (const DWORD rate : SoundRates) {
        if (rate <= PageValue(HighestSoundRate)) AddItem(SoundRateBox, Formatted("$u", rate), rate);
    }
    return S_OK;
}

void AudioPage::Fill() {
    const QTSoundParams sound = SoundParamsOf(Atoms());
    CheckDlgButton(Window(), AudioCheck, sound.isUsed && Atoms().Has({Sound}));
    ChooseData(AudioFormatBox, sound.code);
    const DWORD rate = sound.sampleRate ? sound.sampleRate : Settings()->audio->format.nSamplesPerSec;
    const auto nearest =
        std::ranges::min_element(SoundRates, {}, [&](DWORD each) { return std::abs(static_cast<LONG>(each - rate)); });
    ChooseData(SoundRateBox, sound.keepsRate ? 0 : *nearest);
    FillForms(sound.bits, sound.channels);
    EnableControls();
}

void AudioPage::FillForms(DWORD bits, DWORD channels) const {
    const SoundCompressor* const compressor = FindSoundCompressor(ChosenData(AudioFormatBox));
    for (const int box : {BitsBox, ChannelsBox}) EmptyBox(box);
    AddItem(BitsBox, "16", 16);
    if (compressor && compressor->has8Bits) AddItem(BitsBox, "8", 8);
    AddItem(ChannelsBox, PlugInText(432), 1);
    AddItem(ChannelsBox, PlugInText(433), 2);
    ChooseData(BitsBox, bits);
    ChooseData(ChannelsBox, channels);
}

void AudioPage::EnableControls() const {
    const bool isUsed = IsDlgButtonChecked(Window(), AudioCheck);
    for (const int control : {AudioFormatBox, AudioFormatLabel, SoundRateBox, SoundRateLabel, BitsBox, BitsLabel,
                              ChannelsBox, ChannelsLabel})
        Enable(control, isUsed);
    Enable(ConfigureButton, false);  // no compressor has a dialog of its own
}

HRESULT AudioPage::Read() {
    SettingsAtoms& atoms = Atoms();
    const DWORD code = ChosenData(AudioFormatBox);
    // Templates can name a compressor that another one stands in for.
    if (code != SoundParamsOf(atoms).code || !atoms.Has({Sound, SoundCode})) {
        atoms.SetNumber({Sound, SoundCode}, 4, code);
        atoms.Remove({Sound, Private});
    }
    atoms.SetNumber({HasSound}, 1, IsDlgButtonChecked(Window(), AudioCheck) != 0);
    const DWORD rate = ChosenData(SoundRateBox);
    atoms.SetNumber({Sound, KeepsRate}, 1, rate == 0);
    if (rate) atoms.SetNumber({Sound, SoundRate}, 4, SoundRateCode(rate));
    atoms.SetNumber({Sound, SoundBits}, 2, ChosenData(BitsBox));
    atoms.SetNumber({Sound, SoundChannels}, 2, ChosenData(ChannelsBox));
    return S_OK;
}

void AudioPage::OnCommand(WORD id, WORD notice) {
    if (id == AudioFormatBox && notice == CBN_SELCHANGE) FillForms(ChosenData(BitsBox), ChosenData(ChannelsBox));
    if (id == AudioCheck) EnableControls();
}

// ---- Streaming

HRESULT StreamingPage::OnActivate() {
    if (const HRESULT hr = CQTSettingsPage::OnActivate(); FAILED(hr)) return hr;
    AddItem(StyleBox, PlugInText(495), QTStyleFastStart);
    AddItem(StyleBox, PlugInText(493), QTStyleCompressedHeader);
    AddItem(StyleBox, PlugInText(494), QTStyleHints);
    return S_OK;
}

void StreamingPage::Fill() {
    CheckDlgButton(Window(), StreamedCheck, Atoms().Number({Save, IsStreamed}, 0, 1, 0) != 0);
    ChooseData(StyleBox, Atoms().Number({Save, Style}, 0, 2, QTStyleFastStart));
    EnableControls();
}

void StreamingPage::EnableControls() {
    const bool isStreamed = IsDlgButtonChecked(Window(), StreamedCheck);
    for (const int control : {StyleBox, StyleLabel}) Enable(control, isStreamed);
    // Hints are made in one way only.
    for (const int control : {OptimizeCheck, ConfigureButton}) Enable(control, false);
    const bool wantsHints = isStreamed && ChosenData(StyleBox) == QTStyleHints;
    ShowWindow(GetDlgItem(Window(), NoHintsText), wantsHints && !CanHaveHints(Atoms()) ? SW_SHOW : SW_HIDE);
}

HRESULT StreamingPage::Read() {
    Atoms().SetNumber({Save, IsStreamed}, 1, IsDlgButtonChecked(Window(), StreamedCheck) != 0);
    Atoms().SetNumber({Save, Style}, 2, ChosenData(StyleBox));
    if (ChosenData(StyleBox) != QTStyleHints) Atoms().Remove({Save, MovieCode("hint")});
    return S_OK;
}

void StreamingPage::OnCommand(WORD, WORD) { EnableControls(); }
