#pragma once

#include <span>

#include "platform/com/class_table.h"
#include "platform/com/property_page.h"
#include "platform/filters/transform_filter.h"
#include "plugins/effects/effect_settings.h"
#include "plugins/effects/measurement.h"
#include "plugins/effects/pack.h"
#include "plugins/effects/parameter_interfaces.h"
#include "plugins/effects/sound_sample.h"

// What makes a filter of a signal core: settings and presets, streams of them, and sound that goes through.

template <typename Params>
struct EffectPreset {
    UINT name;  ///< of the pack's texts
    Params params;
};

template <typename Core>
concept MeasuringCore = requires {
    typename Core::Measurement;
};
template <typename Core>
concept DelayingCore = requires(Core core, std::vector<double> sound) {
    core.Drain(sound);
};

struct NoMeasurement {
    NoMeasurement(IUnknown&, const std::function<void()>&) {}
};
template <typename Core>
struct StateOfCore {
    using Type = NoMeasurement;
};
template <MeasuringCore Core>
struct StateOfCore<Core> {
    using Type = MeasuredState<typename Core::Measurement>;
};

/// `Base` is one of the two kinds of filters, `Interface` how the settings are reached.
template <typename Core, typename Interface, typename Base>
class EffectFilter : public Base,
                     public Interface,
                     public ISpecifyPropertyPages,
                     public IPersistStream,
                     public IQvPlugInPresets {
public:
    using Params = typename Core::Params;
    using Presets = std::span<const EffectPreset<Params>>;

    /// The first preset is what a new effect begins with.
    EffectFilter(REFCLSID clsid, Presets presets) : Base(clsid), presets_(presets) {
        settings_.Set(presets.front().params);
    }

    HRESULT QueryInterface(REFIID iid, void** object) override { return Base::QueryInterface(iid, object); }
    ULONG AddRef() override { return Base::AddRef(); }
    ULONG Release() override { return Base::Release(); }
    HRESULT GetClassID(CLSID* clsid) override { return Base::GetClassID(clsid); }
    const FILTERSETUP* GetSetupData() override { return SetupOfEffect(ClassId()); }

    // Settings

    HRESULT GetParams(Params* params) override {
        if (!params) return E_POINTER;
        *params = settings_.Get();
        return S_OK;
    }
    HRESULT SetParams(const Params* params) override {
        if (!params) return E_POINTER;
        settings_.Set(*params);
        return S_OK;
    }
    HRESULT RegisterNotify(HWND window, WORD id) override { return notices_.Register(window, id); }

    HRESULT GetPages(CAUUID* pages) override {
        if (!pages) return E_POINTER;
        *pages = {0, static_cast<GUID*>(CoTaskMemAlloc(sizeof(GUID)))};
        if (!pages->pElems) return E_OUTOFMEMORY;
        pages->cElems = 1;
        *pages->pElems = PageOfEffect(ClassId());
        return S_OK;
    }

    HRESULT IsDirty() override { return settings_.IsDirty() ? S_OK : S_FALSE; }
    HRESULT Load(IStream* stream) override {
        if (!stream) return E_POINTER;
        Header header{};
        HRESULT hr = ReadWhole(*stream, &header, sizeof header);
        if (FAILED(hr)) return hr;
        if (header.size != StoredBytes || header.parameters != InterfaceId<Interface>) return E_FAIL;
        Params params;
        hr = ReadWhole(*stream, &params, sizeof params);
        if (SUCCEEDED(hr)) settings_.Set(params);
        notices_.Post(EFFECTNOTICE_REPLACED);
        return hr;
    }
    HRESULT Save(IStream* stream, BOOL clearDirty) override {
        if (!stream) return E_POINTER;
        const Header header{StoredBytes, InterfaceId<Interface>};
        const Params params = settings_.Get();
        HRESULT hr = stream->Write(&header, sizeof header, nullptr);
        if (SUCCEEDED(hr)) hr = stream->Write(&params, sizeof params, nullptr);
        if (SUCCEEDED(hr)) settings_.SetDirty(!clearDirty);
        return hr;
    }
    HRESULT GetSizeMax(ULONGLONG* size) override {
        if (!size) return E_POINTER;
        *size = StoredBytes;
        return S_OK;
    }

    HRESULT GetCount(int* count) override {
        if (!count) return E_POINTER;
        *count = static_cast<int>(presets_.size());
        return S_OK;
    }
    HRESULT GetName(int index, LPWSTR name, int length) override {
        if (!name) return E_POINTER;
        if (!IsPreset(index)) return E_INVALIDARG;
        PutText(ToWide(PackText(presets_[index].name)), name, length);
        return S_OK;
    }
    HRESULT Select(int index) override {
        if (!IsPreset(index)) return E_INVALIDARG;
        settings_.Set(presets_[index].params);
        notices_.Post(EFFECTNOTICE_REPLACED);
        return S_OK;
    }

    // Connections

    HRESULT CheckInputType(const AM_MEDIA_TYPE& type) override { return IsEffectSound(type) ? S_OK : E_INVALIDARG; }
    HRESULT SetMediaType(PIN_DIRECTION direction, const AM_MEDIA_TYPE& type) override {
        formats_[direction] = SoundFormatOf(type);
        notices_.Post(direction == PINDIR_INPUT ? EFFECTNOTICE_INPUTTYPE : EFFECTNOTICE_OUTPUTTYPE);
        return Base::SetMediaType(direction, type);
    }
    HRESULT BreakConnect(PIN_DIRECTION direction) override {
        formats_[direction].reset();
        return Base::BreakConnect(direction);
    }

    // Sound

    HRESULT StartStreaming() override {
        hasWorked_ = mustDrain_ = false;
        marks_ = {};
        settings_.Take(params_);
        StartCore();
        return S_OK;
    }
    HRESULT StopStreaming() override {
        if constexpr (MeasuringCore<Core>) state_.Set(core_.Finish());
        return S_OK;
    }
    HRESULT EndOfStream() override {
        HRESULT hr = S_OK;
        if constexpr (DelayingCore<Core>)
            if (std::exchange(mustDrain_, false)) {
                core_.Drain(sound_);
                hr = DeliverSound();
            }
        const HRESULT ended = Base::EndOfStream();
        return FAILED(hr) ? hr : ended;
    }

protected:
    void* FindInterface(REFIID iid) override {
        if (iid == InterfaceId<Interface>) return static_cast<Interface*>(this);
        if (iid == IID_ISpecifyPropertyPages) return static_cast<ISpecifyPropertyPages*>(this);
        if (iid == IID_IPersistStream) return static_cast<IPersistStream*>(this);
        if (iid == InterfaceId<IQvPlugInPresets>) return static_cast<IQvPlugInPresets*>(this);
        if constexpr (MeasuringCore<Core>)
            if (iid == InterfaceId<IQvFilterState>) return &state_;
        return Base::FindInterface(iid);
    }

    HRESULT GetField(LONG Params::*field, LONG* value) const {
        if (!value) return E_POINTER;
        *value = settings_.Get().*field;
        return S_OK;
    }
    HRESULT SetField(LONG Params::*field, LONG value) {
        settings_.SetField(field, value);
        return S_OK;
    }
    HRESULT GetFormatOf(int direction, WAVEFORMATEX* format) const {
        if (!format) return E_POINTER;
        if (direction != PINDIR_INPUT && direction != PINDIR_OUTPUT) return VFW_E_NOT_CONNECTED;
        if (!formats_[direction]) return VFW_E_NOT_CONNECTED;
        *format = *formats_[direction];
        return S_OK;
    }

    /// Brings the core up to date with what was set. A gap in the sound begins it anew.
    bool Prepare(bool isContinuous) {
        const bool hasChanged = settings_.Take(params_), isAnew = !isContinuous && hasWorked_;
        if (isAnew)
            StartCore();
        else if (hasChanged)
            ChangeCore();
        return isAnew || hasChanged;
    }
    /// Works on `sound_`, in the input's format.
    void Work(bool isContinuous) {
        Prepare(isContinuous);
        hasWorked_ = true;
        if constexpr (MeasuringCore<Core>)
            if (state_.IsMeasuring()) return core_.Measure(sound_);
        mustDrain_ = true;
        core_.Process(sound_);
    }
    virtual HRESULT DeliverSound() { return E_UNEXPECTED; }  ///< what a core gives at the end

    std::optional<WAVEFORMATEX> formats_[2];  ///< by direction
    Params params_{};                         ///< by which the core works
    Core core_;
    std::vector<double> sound_;
    SampleMarks marks_;
    EffectSettings<Params> settings_;

private:
    struct [[gnu::packed]] Header {
        DWORD size;
        IID parameters;
    };
    static constexpr DWORD StoredBytes = sizeof(Header) + sizeof(Params);

    CLSID ClassId() {
        CLSID clsid{};
        GetClassID(&clsid);
        return clsid;
    }
    bool IsPreset(int index) const { return index >= 0 && static_cast<std::size_t>(index) < presets_.size(); }
    void StartCore() {
        if constexpr (MeasuringCore<Core>)
            core_.Start(*formats_[PINDIR_INPUT], params_, state_.Get());
        else
            core_.Start(*formats_[PINDIR_INPUT], params_);
    }
    void ChangeCore() {
        if constexpr (MeasuringCore<Core>)
            core_.Change(params_, state_.Get());
        else
            core_.Change(params_);
    }

    const ModuleReference reference_;
    const Presets presets_;
    EffectNotices notices_;
    typename StateOfCore<Core>::Type state_{static_cast<Interface&>(*this), [this] { settings_.MarkChanged(); }};
    bool hasWorked_ = false;
    bool mustDrain_ = false;
};

/// Works in the samples that come.
template <typename Core, typename Interface>
class InPlaceEffect : public EffectFilter<Core, Interface, InPlaceFilter> {
public:
    using EffectFilter<Core, Interface, InPlaceFilter>::EffectFilter;

    HRESULT GetFormat(WAVEFORMATEX* format) override { return this->GetFormatOf(PINDIR_INPUT, format); }

    HRESULT Transform(IMediaSample& sample) override {
        BYTE* data = nullptr;
        HRESULT hr = sample.GetPointer(&data);
        if (FAILED(hr)) return hr;
        const WAVEFORMATEX& format = *this->formats_[PINDIR_INPUT];
        hr = LoadSound(format, data, sample.GetActualDataLength() / format.nBlockAlign, this->sound_);
        if (FAILED(hr)) return hr;
        this->Work(sample.IsDiscontinuity() != S_OK);
        const auto frames = static_cast<LONG>(this->sound_.size() / format.nChannels);
        hr = StoreSound(format, this->sound_.data(), frames, data);
        if (SUCCEEDED(hr)) hr = sample.SetActualDataLength(frames * format.nBlockAlign);
        if (FAILED(hr)) return hr;
        return frames > 0 ? S_OK : S_FALSE;
    }

private:
    HRESULT DeliverSound() override {
        const WAVEFORMATEX& format = *this->formats_[PINDIR_INPUT];
        return DeliverPieces(this->Output(), format, this->sound_, [](IMediaSample&) {});
    }
};

/// Has samples of its own for what comes out.
template <typename Core, typename Interface>
class TransformEffect : public EffectFilter<Core, Interface, TransformFilter> {
public:
    using Effect = EffectFilter<Core, Interface, TransformFilter>;
    using Effect::Effect;

    HRESULT GetFormat(WAVEFORMATEX* format, int direction) override { return this->GetFormatOf(direction, format); }

    HRESULT GetMediaType(int position, MediaType* type) override {
        if (!this->Input().IsConnected()) return E_UNEXPECTED;
        if (position < 0) return E_INVALIDARG;
        if (position > 0) return VFW_S_NO_MORE_ITEMS;
        *type = OutputTypeFor(this->Input().CurrentType());
        return S_OK;
    }
    HRESULT CheckTransform(const AM_MEDIA_TYPE& input, const AM_MEDIA_TYPE& output) override {
        if (!HasSoundFormat(input) || !HasSoundFormat(output)) return E_INVALIDARG;
        const WAVEFORMATEX made = Core::OutputFormat(SoundFormatOf(input), this->settings_.Get()),
                           wanted = SoundFormatOf(output);
        return QvAudio_IsEqualFormat(&made, &wanted) ? S_OK : E_INVALIDARG;
    }
    HRESULT CompleteConnect(PIN_DIRECTION direction, IPin& peer) override {
        const bool fits = direction == PINDIR_OUTPUT || !this->Output().IsConnected() ||
                          CheckTransform(this->Input().CurrentType().Get(), this->Output().CurrentType().Get()) == S_OK;
        return fits ? Effect::CompleteConnect(direction, peer) : this->ReconnectPin(this->Output());
    }
    HRESULT DecideBufferSize(IMemAllocator& allocator, ALLOCATOR_PROPERTIES& request) override {
        ALLOCATOR_PROPERTIES wanted{}, actual{};
        if (IMemAllocator* input = this->Input().Allocator()) input->GetProperties(&wanted);
        const WAVEFORMATEX& from = *this->formats_[PINDIR_INPUT];
        wanted.cbBuffer = std::max(Core::OutputBytes(wanted.cbBuffer, from, this->settings_.Get()), LeastBuffer);
        wanted.cBuffers = std::max(wanted.cBuffers, 1);
        wanted.cbAlign = std::max(request.cbAlign, 1);
        const HRESULT hr = allocator.SetProperties(&wanted, &actual);
        if (FAILED(hr)) return hr;
        return actual.cbBuffer >= LeastBuffer ? S_OK : E_FAIL;
    }

    HRESULT Receive(IMediaSample& sample) override {
        BYTE* data = nullptr;
        HRESULT hr = sample.GetPointer(&data);
        if (FAILED(hr)) return hr;
        const WAVEFORMATEX& format = *this->formats_[PINDIR_INPUT];
        hr = LoadSound(format, data, sample.GetActualDataLength() / format.nBlockAlign, this->sound_);
        if (FAILED(hr)) return hr;
        this->Work(sample.IsDiscontinuity() != S_OK);
        this->marks_.Take(sample);
        return DeliverSound();
    }

    /// The type that comes out for an input of this one.
    MediaType OutputTypeFor(const MediaType& input) const {
        return WithSoundFormat(input, Core::OutputFormat(SoundFormatOf(input.Get()), this->settings_.Get()));
    }

protected:
    std::unique_ptr<TransformInputPin> MakeInput() override { return std::make_unique<InputPin>(*this); }

private:
    static constexpr LONG LeastBuffer = 512;

    /// Takes another type when the side below would take what becomes of it.
    class InputPin final : public TransformInputPin {
    public:
        explicit InputPin(TransformEffect& effect) : TransformInputPin(effect), effect_(effect) {}
        HRESULT CheckMediaType(const AM_MEDIA_TYPE& type) override {
            const HRESULT hr = TransformInputPin::CheckMediaType(type);
            if (hr == S_OK || effect_.CheckInputType(type) != S_OK || !effect_.Output().IsConnected()) return hr;
            const MediaType made = effect_.OutputTypeFor(MediaType(type));
            return effect_.Output().ConnectedPin()->QueryAccept(&made.Get()) == S_OK ? S_OK : hr;
        }

    private:
        TransformEffect& effect_;
    };

    HRESULT DeliverSound() override {
        const WAVEFORMATEX made = Core::OutputFormat(*this->formats_[PINDIR_INPUT], this->params_);
        return DeliverPieces(this->Output(), made, this->sound_, [this, &made](IMediaSample& sample) {
            this->marks_.Give(sample);
            std::optional<WAVEFORMATEX>& output = this->formats_[PINDIR_OUTPUT];
            if (QvAudio_IsEqualFormat(&made, &*output)) return;
            output = made;
            sample.SetMediaType(&WithSoundFormat(this->Input().CurrentType(), made).Get());
        });
    }
};
