#include "plugins/effects/filters.h"

#include "plugins/effects/effect_filter.h"
#include "plugins/effects/pack_texts.h"

namespace {

// Presets: the first is what a new effect begins with, and isn't listed by the pages.

constexpr EffectPreset<DCOffsetParams> DCOffsetPresets[] = {
    {TEXT_DEFAULT, {1, 0, 0, 0}},
    {TEXT_DEFAULTALL, {1, 0, 0, 0}},
    {TEXT_DCOFFSETPRESETS, {1, 0, 0, 0}},
};

constexpr EffectPreset<NormalizeParams> NormalizePresets[] = {
    {TEXT_DEFAULT, {0, 0}},
    {TEXT_DEFAULTALL, {0, 0}},
    {TEXT_NORMALIZEPRESETS, {0, 0}},
    {TEXT_NORMALIZEPRESETS + 1, {1, -1600}},
    {TEXT_NORMALIZEPRESETS + 2, {1, -600}},
    {TEXT_NORMALIZEPRESETS + 3, {1, -1200}},
};

constexpr EffectPreset<ResampleParams> ResamplePresets[] = {
    {TEXT_DEFAULT, {44100, 2, 1, 0}},
    {TEXT_DEFAULTALL, {44100, 2, 1, 0}},
    {TEXT_RESAMPLEPRESETS, {8000, 2, 1, 0}},
    {TEXT_RESAMPLEPRESETS + 1, {11025, 2, 1, 0}},
    {TEXT_RESAMPLEPRESETS + 2, {22050, 2, 1, 0}},
    {TEXT_RESAMPLEPRESETS + 3, {32000, 2, 1, 0}},
    {TEXT_RESAMPLEPRESETS + 4, {44100, 2, 1, 0}},
    {TEXT_RESAMPLEPRESETS + 5, {48000, 2, 1, 0}},
    {TEXT_RESAMPLEPRESETS + 6, {96000, 2, 1, 0}},
};

constexpr EffectPreset<BitDepthParams> BitDepthPresets[] = {
    {TEXT_DEFAULT, {QVSAMPLE_PCM16, DITHER_TRIANGULAR, SHAPING_OFF}},
    {TEXT_DEFAULTALL, {QVSAMPLE_PCM16, DITHER_TRIANGULAR, SHAPING_OFF}},
    {TEXT_BITDEPTHPRESETS, {QVSAMPLE_PCM16, DITHER_TRIANGULAR, SHAPING_OFF}},
    {TEXT_BITDEPTHPRESETS + 1, {QVSAMPLE_PCM8, DITHER_TRIANGULAR, SHAPING_OFF}},
    {TEXT_BITDEPTHPRESETS + 2, {QVSAMPLE_PCM8, DITHER_TRIANGULAR, SHAPING_OFF}},
    {TEXT_BITDEPTHPRESETS + 3, {QVSAMPLE_PCM16, DITHER_HIGHPASS, SHAPING_LOUDNESS}},
    {TEXT_BITDEPTHPRESETS + 4, {QVSAMPLE_PCM8, DITHER_HIGHPASS, SHAPING_LOUDNESS}},
};

constexpr EffectPreset<ChannelConverterParams> ChannelConverterPresets[] = {
    {TEXT_DEFAULT, {100, 100, 100, 100, 0, 0, 0, 0}},
    {TEXT_DEFAULTALL, {100, 100, 100, 100, 0, 0, 0, 0}},
    {TEXT_CHANNELPRESETS, {100, 100, 100, 100, 1, 0, 0, 0}},
    {TEXT_CHANNELPRESETS + 1, {100, 100, 100, 100, 1, 0, 0, 1}},
    {TEXT_CHANNELPRESETS + 2, {50, 50, 50, 50, 1, 0, 0, 0}},
    {TEXT_CHANNELPRESETS + 3, {100, -100, 100, -100, 1, 0, 1, 0}},
    {TEXT_CHANNELPRESETS + 4, {50, 50, 50, 50, 0, 0, 0, 1}},
    {TEXT_CHANNELPRESETS + 5, {100, 100, 100, 100, 0, 0, 0, 0}},
    {TEXT_CHANNELPRESETS + 6, {50, 50, 50, 50, 0, 0, 0, 0}},
    {TEXT_CHANNELPRESETS + 7, {100, -100, 100, 100, 0, 0, 0, 0}},
    {TEXT_CHANNELPRESETS + 8, {50, 50, 50, 50, 1, 0, 1, 0}},
    {TEXT_CHANNELPRESETS + 9, {100, 100, 100, 100, 1, 0, 0, 0}},
    {TEXT_CHANNELPRESETS + 10, {50, 50, 50, 50, 1, 0, 0, 0}},
    {TEXT_CHANNELPRESETS + 11, {100, 0, 100, 0, 1, 0, 0, 0}},
    {TEXT_CHANNELPRESETS + 12, {0, 100, 0, 100, 1, 0, 0, 0}},
    {TEXT_CHANNELPRESETS + 13, {0, 100, 100, 0, 1, 0, 0, 0}},
    {TEXT_CHANNELPRESETS + 14, {100, -100, -100, 100, 1, 0, 0, 0}},
};

constexpr EffectPreset<AutoTrimCropParams> AutoTrimCropPresets[] = {
    {TEXT_DEFAULT, {TRIM_ENDS, 20, 20, -3000, -3000, 1, 0}},
    {TEXT_DEFAULTALL, {TRIM_ENDS, 20, 20, -3000, -3000, 1, 0}},
    {TEXT_TRIMPRESETS, {TRIM_PAUSES, 20, 20, -3000, -3200, 1, 0}},
    {TEXT_TRIMPRESETS + 1, {TRIM_PAUSES, 20, 20, -4000, -4200, 1, 0}},
    {TEXT_TRIMPRESETS + 2, {TRIM_ENDS, 20, 20, -3000, -3000, 1, 0}},
    {TEXT_TRIMPRESETS + 3, {TRIM_ENDS, 20, 20, -8000, -8000, 1, 0}},
    {TEXT_TRIMPRESETS + 4, {TRIM_LENGTH, 500, 500, -8000, -8000, 100, 5}},
};

// The filters

class CDCOffsetFilter final : public InPlaceEffect<DCOffsetCore, IQvDCOffsetParams> {
public:
    CDCOffsetFilter() : InPlaceEffect(CLSID_QvDCOffset, DCOffsetPresets) {}

    HRESULT GetMode(LONG* value) override { return GetField(&Params::mode, value); }
    HRESULT SetMode(LONG value) override { return SetField(&Params::mode, value); }
    HRESULT GetOffset8(LONG* value) override { return GetField(&Params::offset8, value); }
    HRESULT SetOffset8(LONG value) override { return SetField(&Params::offset8, value); }
    HRESULT GetOffset16(LONG* value) override { return GetField(&Params::offset16, value); }
    HRESULT SetOffset16(LONG value) override { return SetField(&Params::offset16, value); }
    HRESULT GetOffset(LONG* value) override { return GetField(&Params::offset, value); }
    HRESULT SetOffset(LONG value) override { return SetField(&Params::offset, value); }

private:
    /// Without any graph: in the place of a connection there is a format that the host names.
    class Track final : public IQvTrackPlugIn {
    public:
        explicit Track(CDCOffsetFilter& effect) : effect_(effect) {}

        HRESULT QueryInterface(REFIID iid, void** object) override { return effect_.QueryInterface(iid, object); }
        ULONG AddRef() override { return effect_.AddRef(); }
        ULONG Release() override { return effect_.Release(); }

        HRESULT Init(int channels, int rate) override {
            if (channels < 1 || channels > DCOffsetCore::MostChannels || rate < 1) return E_INVALIDARG;
            effect_.formats_[PINDIR_INPUT] =
                FormatOfSampleType(QVSAMPLE_FLOAT32, static_cast<WORD>(channels), static_cast<DWORD>(rate));
            return effect_.StartStreaming();
        }
        HRESULT Process(float* samples, int* frames, BOOL drain) override {
            if (!frames || (!samples && !drain)) return E_POINTER;
            if (drain) {
                *frames = 0;
                return S_FALSE;
            }
            const std::optional<WAVEFORMATEX>& format = effect_.formats_[PINDIR_INPUT];
            if (!format) return E_UNEXPECTED;
            const HRESULT hr = LoadSound(*format, samples, *frames, effect_.sound_);
            if (FAILED(hr)) return hr;
            effect_.Work(true);
            return StoreSound(*format, effect_.sound_.data(), *frames, samples);
        }
        HRESULT GetLatency(int* frames) override {
            if (!frames) return E_POINTER;
            *frames = 0;
            return S_FALSE;
        }
        HRESULT Stop() override { return effect_.StopStreaming(); }
        HRESULT IsChanged() override { return effect_.settings_.HasChanged() ? S_OK : S_FALSE; }
        HRESULT Prepare(BOOL reset) override {
            if (!effect_.formats_[PINDIR_INPUT]) return E_UNEXPECTED;
            return effect_.Prepare(!reset) || reset ? S_OK : S_FALSE;
        }

    private:
        CDCOffsetFilter& effect_;
    };

    void* FindInterface(REFIID iid) override {
        return iid == InterfaceId<IQvTrackPlugIn> ? static_cast<IQvTrackPlugIn*>(&track_)
                                                  : InPlaceEffect::FindInterface(iid);
    }

    Track track_{*this};
};

class CNormalizeFilter final : public InPlaceEffect<NormalizeCore, IQvNormalizeParams> {
public:
    CNormalizeFilter() : InPlaceEffect(CLSID_QvNormalize, NormalizePresets) {}

    HRESULT GetMode(LONG* value) override { return GetField(&Params::mode, value); }
    HRESULT SetMode(LONG value) override { return SetField(&Params::mode, value); }
    HRESULT GetLevel(LONG* value) override { return GetField(&Params::level, value); }
    HRESULT SetLevel(LONG value) override { return SetField(&Params::level, value); }
};

class CResampleFilter final : public TransformEffect<ResampleCore, IQvResampleParams> {
public:
    CResampleFilter() : TransformEffect(CLSID_QvResample, ResamplePresets) {}

    HRESULT GetRate(LONG* value) override { return GetField(&Params::rate, value); }
    HRESULT SetRate(LONG value) override { return SetField(&Params::rate, value); }
    HRESULT GetAccuracy(LONG* value) override { return GetField(&Params::accuracy, value); }
    HRESULT SetAccuracy(LONG value) override { return SetField(&Params::accuracy, value); }
    HRESULT GetAntiAlias(LONG* value) override { return GetField(&Params::antiAlias, value); }
    HRESULT SetAntiAlias(LONG value) override { return SetField(&Params::antiAlias, value); }
    HRESULT GetRateOnly(LONG* value) override { return GetField(&Params::rateOnly, value); }
    HRESULT SetRateOnly(LONG value) override { return SetField(&Params::rateOnly, value); }
    HRESULT GetInputRate(LONG* rate) override {
        if (!rate) return E_POINTER;
        WAVEFORMATEX format{};
        const HRESULT hr = GetFormat(&format, PINDIR_INPUT);
        *rate = SUCCEEDED(hr) ? static_cast<LONG>(format.nSamplesPerSec) : 44100;
        return SUCCEEDED(hr) ? S_OK : E_FAIL;
    }
};

class CBitDepthFilter final : public TransformEffect<BitDepthCore, IQvBitDepthParams> {
public:
    CBitDepthFilter() : TransformEffect(CLSID_QvBitDepth, BitDepthPresets) {}

    HRESULT GetSampleType(LONG* value) override { return GetField(&Params::sampleType, value); }
    HRESULT SetSampleType(LONG value) override { return SetField(&Params::sampleType, value); }
    HRESULT GetDither(LONG* value) override { return GetField(&Params::dither, value); }
    HRESULT SetDither(LONG value) override { return SetField(&Params::dither, value); }
    HRESULT GetNoiseShaping(LONG* value) override { return GetField(&Params::noiseShaping, value); }
    HRESULT SetNoiseShaping(LONG value) override { return SetField(&Params::noiseShaping, value); }
};

class CChannelConverterFilter final : public TransformEffect<ChannelConverterCore, IQvChannelConverterParams> {
public:
    CChannelConverterFilter() : TransformEffect(CLSID_QvChannelConverter, ChannelConverterPresets) {}

    HRESULT GetStereo(LONG* value) override { return GetField(&Params::stereo, value); }
    HRESULT SetStereo(LONG value) override { return SetField(&Params::stereo, value); }
    HRESULT GetInvertLeft(LONG* value) override { return GetField(&Params::invertLeft, value); }
    HRESULT SetInvertLeft(LONG value) override { return SetField(&Params::invertLeft, value); }
    HRESULT GetInvertRight(LONG* value) override { return GetField(&Params::invertRight, value); }
    HRESULT SetInvertRight(LONG value) override { return SetField(&Params::invertRight, value); }
    HRESULT GetNoMix(LONG* value) override { return GetField(&Params::noMix, value); }
    HRESULT SetNoMix(LONG value) override { return SetField(&Params::noMix, value); }
    HRESULT GetLeftFromLeft(LONG* value) override { return GetField(&Params::leftFromLeft, value); }
    HRESULT SetLeftFromLeft(LONG value) override { return SetField(&Params::leftFromLeft, value); }
    HRESULT GetLeftFromRight(LONG* value) override { return GetField(&Params::leftFromRight, value); }
    HRESULT SetLeftFromRight(LONG value) override { return SetField(&Params::leftFromRight, value); }
    HRESULT GetRightFromLeft(LONG* value) override { return GetField(&Params::rightFromLeft, value); }
    HRESULT SetRightFromLeft(LONG value) override { return SetField(&Params::rightFromLeft, value); }
    HRESULT GetRightFromRight(LONG* value) override { return GetField(&Params::rightFromRight, value); }
    HRESULT SetRightFromRight(LONG value) override { return SetField(&Params::rightFromRight, value); }
};

class CAutoTrimCropFilter final : public TransformEffect<AutoTrimCropCore, IQvAutoTrimCropParams>,
                                  public IQvKeepLength {
public:
    CAutoTrimCropFilter() : TransformEffect(CLSID_QvAutoTrimCrop, AutoTrimCropPresets) {}

    HRESULT QueryInterface(REFIID iid, void** object) override { return TransformEffect::QueryInterface(iid, object); }
    ULONG AddRef() override { return TransformEffect::AddRef(); }
    ULONG Release() override { return TransformEffect::Release(); }
    HRESULT SetKeepLength(BOOL keep) override {
        core_.KeepLength(keep);
        return S_OK;
    }

    HRESULT GetFunction(LONG* value) override { return GetField(&Params::function, value); }
    HRESULT SetFunction(LONG value) override { return SetField(&Params::function, value); }
    HRESULT GetFadeIn(LONG* value) override { return GetField(&Params::fadeIn, value); }
    HRESULT SetFadeIn(LONG value) override { return SetField(&Params::fadeIn, value); }
    HRESULT GetFadeOut(LONG* value) override { return GetField(&Params::fadeOut, value); }
    HRESULT SetFadeOut(LONG value) override { return SetField(&Params::fadeOut, value); }
    HRESULT GetAttack(LONG* value) override { return GetField(&Params::attack, value); }
    HRESULT SetAttack(LONG value) override { return SetField(&Params::attack, value); }
    HRESULT GetRelease(LONG* value) override { return GetField(&Params::release, value); }
    HRESULT SetRelease(LONG value) override { return SetField(&Params::release, value); }
    HRESULT GetSilence(LONG* value) override { return GetField(&Params::silence, value); }
    HRESULT SetSilence(LONG value) override { return SetField(&Params::silence, value); }
    HRESULT GetLength(LONG* value) override { return GetField(&Params::length, value); }
    HRESULT SetLength(LONG value) override { return SetField(&Params::length, value); }

private:
    void* FindInterface(REFIID iid) override {
        if (iid == InterfaceId<IQvKeepLength>) return static_cast<IQvKeepLength*>(this);
        return TransformEffect::FindInterface(iid);
    }
};

template <typename Effect>
IUnknown* Create() {
    return static_cast<IBaseFilter*>(new (std::nothrow) Effect);
}

}  // namespace

IUnknown* CreateDCOffset() { return Create<CDCOffsetFilter>(); }
IUnknown* CreateNormalize() { return Create<CNormalizeFilter>(); }
IUnknown* CreateResample() { return Create<CResampleFilter>(); }
IUnknown* CreateBitDepth() { return Create<CBitDepthFilter>(); }
IUnknown* CreateChannelConverter() { return Create<CChannelConverterFilter>(); }
IUnknown* CreateAutoTrimCrop() { return Create<CAutoTrimCropFilter>(); }
