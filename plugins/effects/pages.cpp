#include "plugins/effects/pages.h"

#include <cmath>

#include "kernel/audio/sample_types.h"
#include "kernel/controls/fader.h"
#include "kernel/controls/trackbar.h"
#include "kernel/runtime/numtext.h"
#include "plugins/effects/effect_page.h"
#include "plugins/effects/level_text.h"
#include "plugins/effects/pack.h"
#include "plugins/effects/pack_texts.h"
#include "plugins/effects/parameter_interfaces.h"

namespace {

constexpr LONG SilentLevel = -8000;

template <int InfinityLevel>
std::string LevelText(LONG value) {
    char text[64];
    QvFormatdBPercentEx(text, value, 2, 2, InfinityLevel, 0);
    return text;
}

/// "-50 %" and "(-6.0 dB)".
std::string ShareText(LONG percent) {
    if (percent == 0) return "0 %\n(-Inf. dB)";
    char share[32], level[32];
    QvLongToText(percent, share, TRUE);
    QvDoubleToText(level, std::trunc(200 * std::log10(std::abs(percent) * 0.01)) / 10, 1, FALSE);
    return std::string(share) + " %\n(" + level + " dB)";
}

class CDCOffsetPage final : public SettingsPage<IQvDCOffsetParams> {
    static constexpr DWORD Help[] = {1024, 36, 1025, 37, 1026, 38, 1027, 38, 1028, 39, 0};
    static constexpr int Edit = 1026, Spinner = 1027;

public:
    CDCOffsetPage() : SettingsPage(1001, 1000, CLSID_QvDCOffset, Help) {
        using I = IQvDCOffsetParams;
        Add<ChoiceButtons>(std::vector<ChoiceButtons::Button>{{1024, 1}, {1025, 0}}, Value(&I::GetMode, &I::SetMode));
        Add<NumberField>(NumberField::Setup{Edit, Spinner, -32768, 32767}, Value(&I::GetOffset, &I::SetOffset));
    }

private:
    void Adapt(HWND page) override { EnableRange(page, Edit, Spinner, Get(&IQvDCOffsetParams::GetMode) == 0); }
};

class CNormalizePage final : public SettingsPage<IQvNormalizeParams> {
    static constexpr DWORD Help[] = {2024, 26, 2025, 26, 2026, 27, 2027, 27, 0};

public:
    CNormalizePage() : SettingsPage(2001, 2000, CLSID_QvNormalize, Help) {
        using I = IQvNormalizeParams;
        Add<ChoiceButtons>(std::vector<ChoiceButtons::Button>{{2024, 0}, {2025, 1}}, Value(&I::GetMode, &I::SetMode));
        Add<ValueSlider>(ValueSlider::Setup{2026, 2027, -6000, 0, 0, 10, Fader_DefScrollProc, LevelText<0>},
                         Value(&I::GetLevel, &I::SetLevel));
    }
};

class CResamplePage final : public SettingsPage<IQvResampleParams> {
    static constexpr DWORD Help[] = {3028, 19,   3185, 21,   3186, 21,   3187, 22,   3188, 23, 3189,
                                     24,   3190, 24,   3191, 24,   3192, 24,   3193, 24,   0};

public:
    CResamplePage() : SettingsPage(3001, 3000, CLSID_QvResample, Help) {
        using I = IQvResampleParams;
        Add<NumberField>(NumberField::Setup{3186, 3185, 2000, 192000}, Value(&I::GetRate, &I::SetRate));
        Add<CheckButton>(3187, Value(&I::GetRateOnly, &I::SetRateOnly));
        Add<CheckButton>(3188, Value(&I::GetAntiAlias, &I::SetAntiAlias));
        Add<ValueSlider>(ValueSlider::Setup{3189, 3190, 1, 4, 1, 100, Trackbar_DefScrollProc,
                                            [](LONG value) { return std::to_string(value); }},
                         Value(&I::GetAccuracy, &I::SetAccuracy));
    }

private:
    void Adapt(HWND page) override { EnableRange(page, 3188, 3193, !Get(&IQvResampleParams::GetRateOnly)); }
};

class CBitDepthPage final : public SettingsPage<IQvBitDepthParams> {
    static constexpr DWORD Help[] = {3302, 40, 3303, 40, 3304, 41, 3305, 41, 3306, 42, 3307, 42, 0};

    /// Whose values count from 0.
    static std::vector<ChoiceList::Item> Items(UINT firstText, LONG count) {
        std::vector<ChoiceList::Item> items;
        for (LONG i = 0; i < count; ++i) items.push_back({firstText + static_cast<UINT>(i), i});
        return items;
    }

public:
    CBitDepthPage() : SettingsPage(3301, 3300, CLSID_QvBitDepth, Help) {
        using I = IQvBitDepthParams;
        Add<ChoiceList>(3303,
                        std::vector<ChoiceList::Item>{{TEXT_SAMPLETYPES, QVSAMPLE_PCM8},
                                                      {TEXT_SAMPLETYPES + 1, QVSAMPLE_PCM16},
                                                      {TEXT_SAMPLETYPES + 2, QVSAMPLE_PCM24},
                                                      {TEXT_SAMPLETYPES + 3, QVSAMPLE_FLOAT32},
                                                      {TEXT_SAMPLETYPES + 4, QVSAMPLE_PCM32},
                                                      {TEXT_SAMPLETYPES + 5, QVSAMPLE_FLOAT64}},
                        Value(&I::GetSampleType, &I::SetSampleType));
        Add<ChoiceList>(3305, Items(TEXT_DITHERS, DITHER_GAUSSIAN + 1), Value(&I::GetDither, &I::SetDither));
        Add<ChoiceList>(3307, Items(TEXT_NOISESHAPINGS, SHAPING_LOUDNESS + 1),
                        Value(&I::GetNoiseShaping, &I::SetNoiseShaping));
    }
};

class CChannelConverterPage final : public SettingsPage<IQvChannelConverterParams> {
    static constexpr DWORD Help[] = {3463, 9,    3464, 10,   3465, 10,   3466, 10,   3467, 11,   3468, 11,   3469,
                                     11,   3470, 12,   3471, 13,   3472, 14,   3473, 14,   3474, 14,   3475, 15,
                                     3476, 15,   3477, 15,   3478, 16,   3479, 17,   3480, 17,   3481, 18,   0};

public:
    CChannelConverterPage() : SettingsPage(3401, 3400, CLSID_QvChannelConverter, Help) {
        using I = IQvChannelConverterParams;
        Add<ChoiceButtons>(std::vector<ChoiceButtons::Button>{{3479, 0}, {3480, 1}},
                           Value(&I::GetStereo, &I::SetStereo));
        Add<CheckButton>(3481, Value(&I::GetNoMix, &I::SetNoMix));
        Add<CheckButton>(3471, Value(&I::GetInvertLeft, &I::SetInvertLeft));
        Add<CheckButton>(3463, Value(&I::GetInvertRight, &I::SetInvertRight));
        AddShare(3472, Value(&I::GetLeftFromLeft, &I::SetLeftFromLeft));
        AddShare(3475, Value(&I::GetLeftFromRight, &I::SetLeftFromRight));
        AddShare(3464, Value(&I::GetRightFromLeft, &I::SetRightFromLeft));
        AddShare(3467, Value(&I::GetRightFromRight, &I::SetRightFromRight));
    }

private:
    void AddShare(int fader, EffectValue value) {
        Add<ValueSlider>(ValueSlider::Setup{fader, fader + 1, -200, 200, 100, 10, Fader_DefScrollProc, ShareText},
                         std::move(value));
    }
    void Adapt(HWND page) override {
        const bool isMixed = !Get(&IQvChannelConverterParams::GetNoMix);
        const bool isStereo = Get(&IQvChannelConverterParams::GetStereo) != 0;
        EnableRange(page, 3471, 3478, isMixed);
        EnableRange(page, 3463, 3470, isMixed && isStereo);
        SetDlgItemText(page, 3478, isStereo ? "Ne&w left channel" : "Ne&w mono channel");
    }
};

class CAutoTrimCropPage final : public SettingsPage<IQvAutoTrimCropParams> {
    static constexpr DWORD Help[] = {1130, 29,   1131, 30,   1132, 31,   1133, 30,   1134, 31,   1135, 30,   1136,
                                     31,   1137, 32,   1138, 32,   1139, 32,   1140, 33,   1141, 34,   1142, 33,
                                     1143, 34,   1144, 33,   1145, 34,   1146, 35,   1147, 35,   0};
    static constexpr int SilenceSpinner = 1137, SilenceEdit = 1138, SilenceLabel = 1139;
    static constexpr int LengthSpinner = 1146, LengthEdit = 1147, LengthLabel = 1148;

public:
    CAutoTrimCropPage() : SettingsPage(1101, 1100, CLSID_QvAutoTrimCrop, Help) {
        using I = IQvAutoTrimCropParams;
        Add<ChoiceList>(1130,
                        std::vector<ChoiceList::Item>{
                            {TEXT_TRIMENDS, TRIM_ENDS}, {TEXT_TRIMPAUSES, TRIM_PAUSES}, {TEXT_TRIMLENGTH, TRIM_LENGTH}},
                        Value(&I::GetFunction, &I::SetFunction));
        Add<NumberField>(NumberField::Setup{1133, 1131, 0, 5000, 0, 0.001}, Value(&I::GetFadeIn, &I::SetFadeIn));
        Add<NumberField>(NumberField::Setup{1134, 1132, 0, 5000, 0, 0.001}, Value(&I::GetFadeOut, &I::SetFadeOut));
        AddLevel(1141, 1143, Value(&I::GetAttack, &I::SetAttack));
        AddLevel(1140, 1142, Value(&I::GetRelease, &I::SetRelease));
        Add<NumberField>(NumberField::Setup{SilenceEdit, SilenceSpinner, 1, 30, 1, 1},
                         Value(&I::GetSilence, &I::SetSilence));
        Add<NumberField>(NumberField::Setup{LengthEdit, LengthSpinner, 0, 48000, 0, 1},
                         Value(&I::GetLength, &I::SetLength));
    }

private:
    void AddLevel(int fader, int label, EffectValue value) {
        Add<ValueSlider>(
            ValueSlider::Setup{fader, label, SilentLevel, 0, 0, 10, Fader_DefScrollProc, LevelText<SilentLevel>},
            std::move(value));
    }
    void Adapt(HWND page) override {
        const LONG function = Get(&IQvAutoTrimCropParams::GetFunction);
        const bool limitsLength = function == TRIM_LENGTH;
        if (limitsLength && Get(&IQvAutoTrimCropParams::GetLength) == 0) params_->SetLength(1);
        SetSliderRange(page, SilenceSpinner, limitsLength ? 0 : 1, limitsLength ? 600 : 30);
        SetSliderRange(page, LengthSpinner, limitsLength ? 1 : 0, limitsLength ? 7200 : 48000);
        SetDlgItemText(page, SilenceLabel, PackText(limitsLength ? TEXT_CUTSTART : TEXT_LEASTPAUSE));
        SetDlgItemText(page, LengthLabel, PackText(limitsLength ? TEXT_MOSTLENGTH : TEXT_ANYLENGTH));
        EnableRange(page, SilenceSpinner, SilenceLabel, function != TRIM_ENDS);
        EnableRange(page, LengthSpinner, LengthLabel, limitsLength);
    }
};

template <typename Page>
IUnknown* Create() {
    return static_cast<IPropertyPage*>(new (std::nothrow) Page);
}

}  // namespace

IUnknown* CreateDCOffsetPage() { return Create<CDCOffsetPage>(); }
IUnknown* CreateNormalizePage() { return Create<CNormalizePage>(); }
IUnknown* CreateResamplePage() { return Create<CResamplePage>(); }
IUnknown* CreateBitDepthPage() { return Create<CBitDepthPage>(); }
IUnknown* CreateChannelConverterPage() { return Create<CChannelConverterPage>(); }
IUnknown* CreateAutoTrimCropPage() { return Create<CAutoTrimCropPage>(); }
