#include "tests/kernel/fxchain/test_effects.h"

#include <cstring>

namespace {

const WAVEFORMATEX& FormatOf(const AM_MEDIA_TYPE& type) { return *reinterpret_cast<WAVEFORMATEX*>(type.pbFormat); }

/// With one number as its settings.
template <typename Base>
class Stored : public Base, public IPersistStream {
public:
    using Base::Base;
    HRESULT QueryInterface(REFIID iid, void** object) override { return Base::QueryInterface(iid, object); }
    ULONG AddRef() override { return Base::AddRef(); }
    ULONG Release() override { return Base::Release(); }
    HRESULT GetClassID(CLSID* clsid) override { return Base::GetClassID(clsid); }
    HRESULT IsDirty() override { return S_OK; }
    HRESULT Load(IStream* stream) override {
        ULONG read = 0;
        int value = 0;
        stream->Read(&value, sizeof value, &read);
        if (read != sizeof value || value < 0) return E_FAIL;
        setting = value;
        return S_OK;
    }
    HRESULT Save(IStream* stream, BOOL) override { return stream->Write(&setting, sizeof setting, nullptr); }
    HRESULT GetSizeMax(ULONGLONG* size) override { return *size = sizeof setting, S_OK; }
    int setting = 1;

protected:
    void* FindInterface(REFIID iid) override {
        return iid == IID_IPersistStream ? static_cast<IPersistStream*>(this) : Base::FindInterface(iid);
    }
};

class InPlaceEffect : public Stored<InPlaceFilter> {
public:
    using Accepts = bool (*)(const WAVEFORMATEX& format);
    InPlaceEffect(REFCLSID clsid, Accepts accepts) : Stored(clsid), accepts_(accepts) {}
    HRESULT CheckInputType(const AM_MEDIA_TYPE& type) override {
        return accepts_(FormatOf(type)) ? S_OK : E_INVALIDARG;
    }
    HRESULT Transform(IMediaSample& sample) override {
        SeenSizes().push_back(sample.GetActualDataLength());
        return S_OK;
    }

private:
    const Accepts accepts_;
};

struct AddOne final : InPlaceEffect {
    AddOne() : InPlaceEffect(AddOneClass, [](const WAVEFORMATEX& f) { return f.wBitsPerSample == 16; }) {}
    HRESULT Transform(IMediaSample& sample) override {
        BYTE* data = nullptr;
        sample.GetPointer(&data);
        for (LONG i = 0; i < sample.GetActualDataLength() / 2; ++i) reinterpret_cast<short*>(data)[i] += setting;
        return InPlaceEffect::Transform(sample);
    }
};
struct BytesOnly final : InPlaceEffect {
    BytesOnly() : InPlaceEffect(BytesOnlyClass, [](const WAVEFORMATEX& f) { return f.wBitsPerSample == 8; }) {}
};
struct Mono final : InPlaceEffect {
    Mono() : InPlaceEffect(MonoClass, [](const WAVEFORMATEX& f) { return f.nChannels == 1; }) {}
};
struct SlowRate final : InPlaceEffect {
    SlowRate() : InPlaceEffect(SlowRateClass, [](const WAVEFORMATEX& f) { return f.nSamplesPerSec == 22050; }) {}
};
struct Failing final : InPlaceEffect {
    Failing() : InPlaceEffect(FailingClass, [](const WAVEFORMATEX&) { return true; }) {}
    HRESULT Transform(IMediaSample&) override { return E_OUTOFMEMORY; }
};
struct NothingFits final : InPlaceEffect {
    NothingFits() : InPlaceEffect(NothingFitsClass, [](const WAVEFORMATEX&) { return false; }) {}
};

struct HoldBack final : InPlaceEffect {
    HoldBack() : InPlaceEffect(HoldBackClass, [](const WAVEFORMATEX&) { return true; }) {}
    HRESULT Receive(IMediaSample& sample) override {
        const ComPtr<IMediaSample> last = std::exchange(held_, ComPtr(&sample));
        return last ? Output().Deliver(*last.Get()) : S_OK;
    }
    HRESULT EndOfStream() override {
        if (held_) Output().Deliver(*held_.Get());
        held_.Reset();
        return InPlaceEffect::EndOfStream();
    }
    HRESULT StopStreaming() override { return held_.Reset(), S_OK; }

private:
    ComPtr<IMediaSample> held_;
};

struct HalfRate final : Stored<TransformFilter> {
    HalfRate() : Stored(HalfRateClass) {}
    HRESULT CheckInputType(const AM_MEDIA_TYPE& type) override {
        return FormatOf(type).nBlockAlign == 4 ? S_OK : E_INVALIDARG;
    }
    HRESULT CheckTransform(const AM_MEDIA_TYPE& in, const AM_MEDIA_TYPE& out) override {
        return FormatOf(out).nSamplesPerSec == FormatOf(in).nSamplesPerSec / 2 ? S_OK : E_INVALIDARG;
    }
    HRESULT GetMediaType(int position, MediaType* type) override {
        if (position > 0) return VFW_S_NO_MORE_ITEMS;
        *type = Input().CurrentType();
        reinterpret_cast<WAVEFORMATEX*>(type->Get().pbFormat)->nSamplesPerSec /= 2;
        return S_OK;
    }
    HRESULT DecideBufferSize(IMemAllocator& allocator, ALLOCATOR_PROPERTIES& request) override {
        ALLOCATOR_PROPERTIES actual;
        return allocator.SetProperties(&request, &actual);
    }
    HRESULT Transform(IMediaSample& in, IMediaSample& out) override {
        BYTE *from = nullptr, *to = nullptr;
        in.GetPointer(&from);
        out.GetPointer(&to);
        const LONG frames = in.GetActualDataLength() / 4 / 2;
        for (LONG i = 0; i < frames; ++i) std::memcpy(to + i * 4, from + i * 8, 4);
        return out.SetActualDataLength(frames * 4);
    }
};

}  // namespace

std::vector<LONG>& SeenSizes() {
    static std::vector<LONG> sizes;
    return sizes;
}

void RegisterTestEffects() {
    [[maybe_unused]] static const bool areRegistered =
        RegisterFilterClass<AddOne>(AddOneClass) && RegisterFilterClass<BytesOnly>(BytesOnlyClass) &&
        RegisterFilterClass<HalfRate>(HalfRateClass) && RegisterFilterClass<HoldBack>(HoldBackClass) &&
        RegisterFilterClass<Mono>(MonoClass) && RegisterFilterClass<Failing>(FailingClass) &&
        RegisterFilterClass<NothingFits>(NothingFitsClass) && RegisterFilterClass<SlowRate>(SlowRateClass);
}
