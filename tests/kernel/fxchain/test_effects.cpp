#include "tests/kernel/fxchain/test_effects.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <stdexcept>

#include "platform/base/module.h"
#include "platform/base/thread.h"
#include "platform/controls/edit.h"
#include "platform/filters/dialog_page.h"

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

constexpr CLSID AddOnePageClass{0x11111112, 1, 1, {1}};

/// Shows the number, and takes what is typed.
class AddOnePage final : public DialogPage {
public:
    AddOnePage() : DialogPage(GetModuleHandle(nullptr), 700, 700) {}

private:
    HRESULT OnConnect(IUnknown& object) override {
        effect_ = ComPtr(&object).As<IPersistStream>();
        if (Window()) ShowNumber();
        return S_OK;
    }
    HRESULT OnDisconnect() override { return effect_.Reset(), S_OK; }
    HRESULT OnActivate() override { return ShowNumber(), S_OK; }
    void ShowNumber() {
        ComPtr<IStream> stream;
        UINT number = 0;
        CreateStreamOnHGlobal(nullptr, TRUE, stream.Out());
        effect_->Save(stream.Get(), FALSE);
        stream->Seek(0, STREAM_SEEK_SET, nullptr);
        stream->Read(&number, sizeof number, nullptr);
        SetDlgItemInt(Window(), 701, number, FALSE);
    }
    INT_PTR OnMessage(HWND dialog, UINT message, WPARAM wParam, LPARAM) override {
        if (message != WM_COMMAND || LOWORD(wParam) != 701 || HIWORD(wParam) != EN_CHANGE || !effect_) return FALSE;
        ComPtr<IStream> stream;
        const UINT number = GetDlgItemInt(dialog, 701, nullptr, FALSE);
        CreateStreamOnHGlobal(nullptr, TRUE, stream.Out());
        stream->Write(&number, sizeof number, nullptr);
        stream->Seek(0, STREAM_SEEK_SET, nullptr);
        effect_->Load(stream.Get());
        return TRUE;
    }
    ComPtr<IPersistStream> effect_;
};

struct AddOne final : InPlaceEffect, ISpecifyPropertyPages {
    HRESULT QueryInterface(REFIID iid, void** object) override { return InPlaceEffect::QueryInterface(iid, object); }
    ULONG AddRef() override { return InPlaceEffect::AddRef(); }
    ULONG Release() override { return InPlaceEffect::Release(); }
    void* FindInterface(REFIID iid) override {
        return iid == IID_ISpecifyPropertyPages ? static_cast<ISpecifyPropertyPages*>(this)
                                                : InPlaceEffect::FindInterface(iid);
    }
    HRESULT GetPages(CAUUID* pages) override {
        *pages = {1, static_cast<GUID*>(CoTaskMemAlloc(sizeof(GUID)))};
        *pages->pElems = AddOnePageClass;
        return S_OK;
    }
    AddOne() : InPlaceEffect(AddOneClass, [](const WAVEFORMATEX& f) { return f.wBitsPerSample == 16; }) {}
    HRESULT Transform(IMediaSample& sample) override {
        BYTE* data = nullptr;
        sample.GetPointer(&data);
        for (LONG i = 0; i < sample.GetActualDataLength() / 2; ++i) reinterpret_cast<short*>(data)[i] += setting;
        return InPlaceEffect::Transform(sample);
    }
};
struct TwoPages final : InPlaceEffect, ISpecifyPropertyPages {
    TwoPages() : InPlaceEffect(TwoPagesClass, [](const WAVEFORMATEX&) { return true; }) {}
    HRESULT QueryInterface(REFIID iid, void** object) override { return InPlaceEffect::QueryInterface(iid, object); }
    ULONG AddRef() override { return InPlaceEffect::AddRef(); }
    ULONG Release() override { return InPlaceEffect::Release(); }
    void* FindInterface(REFIID iid) override {
        return iid == IID_ISpecifyPropertyPages ? static_cast<ISpecifyPropertyPages*>(this)
                                                : InPlaceEffect::FindInterface(iid);
    }
    HRESULT GetPages(CAUUID* pages) override {
        *pages = {2, static_cast<GUID*>(CoTaskMemAlloc(2 * sizeof(GUID)))};
        pages->pElems[0] = pages->pElems[1] = AddOnePageClass;
        return S_OK;
    }
};
constexpr CLSID BrokenPageItselfClass{0x11111112, 1, 2, {1}};
struct BrokenPageItself final : DialogPage {
    BrokenPageItself() : DialogPage(GetModuleHandle(nullptr), 700, 700) {
        static auto* const known = new std::vector<BrokenPageItself*>;  // as below
        known->push_back(this);
    }
    HRESULT Activate(HWND, const RECT*, BOOL) override { throw std::runtime_error("broken"); }
};
struct BrokenPage final : InPlaceEffect, ISpecifyPropertyPages {
    BrokenPage() : InPlaceEffect(BrokenPageClass, [](const WAVEFORMATEX&) { return true; }) {}
    HRESULT QueryInterface(REFIID iid, void** object) override { return InPlaceEffect::QueryInterface(iid, object); }
    ULONG AddRef() override { return InPlaceEffect::AddRef(); }
    ULONG Release() override { return InPlaceEffect::Release(); }
    void* FindInterface(REFIID iid) override {
        return iid == IID_ISpecifyPropertyPages ? static_cast<ISpecifyPropertyPages*>(this)
                                                : InPlaceEffect::FindInterface(iid);
    }
    HRESULT GetPages(CAUUID* pages) override {
        *pages = {1, static_cast<GUID*>(CoTaskMemAlloc(sizeof(GUID)))};
        *pages->pElems = BrokenPageItselfClass;
        return S_OK;
    }
};
struct Unlicensed final : InPlaceEffect {
    Unlicensed() : InPlaceEffect(UnlicensedClass, [](const WAVEFORMATEX&) { return true; }) {
        throw std::runtime_error("no licence");
    }
};
struct BytesOnly final : InPlaceEffect {
    BytesOnly() : InPlaceEffect(BytesOnlyClass, [](const WAVEFORMATEX& f) { return f.wBitsPerSample == 8; }) {}
};
struct Mono final : InPlaceEffect {
    Mono() : InPlaceEffect(MonoClass, [](const WAVEFORMATEX& f) { return f.nChannels == 1; }) {}
};
struct TurnsMono final : InPlaceEffect {
    TurnsMono() : InPlaceEffect(TurnsMonoClass, [](const WAVEFORMATEX& f) { return f.nBlockAlign == 4; }) {}
    HRESULT Transform(IMediaSample& sample) override {
        if (++buffers_ < 3) return S_OK;
        BYTE* data = nullptr;
        sample.GetPointer(&data);
        const LONG frames = sample.GetActualDataLength() / 4;
        for (LONG i = 0; i < frames; ++i) std::memcpy(data + i * 2, data + i * 4, 2);
        if (buffers_ == 3) {
            MediaType mono = Input().CurrentType();
            auto& format = *reinterpret_cast<WAVEFORMATEX*>(mono.Get().pbFormat);
            format.nChannels = 1;
            format.nBlockAlign = 2;
            sample.SetMediaType(&mono.Get());
        }
        return sample.SetActualDataLength(frames * 2);
    }

private:
    int buffers_ = 0;
};
struct SlowRate final : InPlaceEffect {
    SlowRate() : InPlaceEffect(SlowRateClass, [](const WAVEFORMATEX& f) { return f.nSamplesPerSec == 22050; }) {}
};
struct Failing final : InPlaceEffect {
    Failing() : InPlaceEffect(FailingClass, [](const WAVEFORMATEX&) { return true; }) {}
    HRESULT Transform(IMediaSample&) override { return E_OUTOFMEMORY; }
};
struct FailsAtEnd final : InPlaceEffect {
    FailsAtEnd() : InPlaceEffect(FailsAtEndClass, [](const WAVEFORMATEX&) { return true; }) {}
    HRESULT EndOfStream() override { return E_OUTOFMEMORY; }
};
struct NothingFits final : InPlaceEffect {
    NothingFits() : InPlaceEffect(NothingFitsClass, [](const WAVEFORMATEX&) { return false; }) {}
};

struct Threaded final : InPlaceEffect {
    Threaded() : InPlaceEffect(ThreadedClass, [](const WAVEFORMATEX&) { return true; }) {}
    HRESULT StartStreaming() override {
        isStopping_ = false;
        thread_.reset(CreateThread(
            nullptr, 0, [](void* self) { return static_cast<Threaded*>(self)->Work(); }, this, 0, nullptr));
        return S_OK;
    }
    HRESULT StopStreaming() override {
        isStopping_ = true;
        SetEvent(hasSample_.get());
        WaitForSingleObject(thread_.get(), INFINITE);
        return S_OK;
    }
    HRESULT Receive(IMediaSample& sample) override {
        WaitForSingleObject(isFree_.get(), INFINITE);
        sample_ = ComPtr(&sample);
        SetEvent(hasSample_.get());
        return S_OK;
    }
    HRESULT EndOfStream() override {
        WaitForSingleObject(isFree_.get(), INFINITE);
        SetEvent(isFree_.get());
        return InPlaceEffect::EndOfStream();
    }

private:
    DWORD Work() {
        for (;;) {
            WaitForSingleObject(hasSample_.get(), INFINITE);
            if (isStopping_) return 0;
            Output().Deliver(*sample_.Get());
            sample_.Reset();
            SetEvent(isFree_.get());
        }
    }
    ComPtr<IMediaSample> sample_;
    std::atomic<bool> isStopping_ = false;
    UniqueHandle hasSample_{CreateEvent(nullptr, FALSE, FALSE, nullptr)};
    UniqueHandle isFree_{CreateEvent(nullptr, FALSE, TRUE, nullptr)};
    UniqueHandle thread_;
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

/// Measures the loudest sample and then brings it to full scale.
struct Loudest final : Stored<InPlaceFilter>, IQvFilterState {
    Loudest() : Stored(LoudestClass) {}
    HRESULT QueryInterface(REFIID iid, void** object) override { return Stored::QueryInterface(iid, object); }
    ULONG AddRef() override { return Stored::AddRef(); }
    ULONG Release() override { return Stored::Release(); }

    HRESULT SetScan(DWORD word) override { return isMeasuring_ = word != 0, S_OK; }
    HRESULT Load(IStream* stream) override {
        stream->Seek(0, STREAM_SEEK_SET, nullptr);
        return stream->Read(&loudest_, sizeof loudest_, nullptr);
    }
    HRESULT Save(IStream** stream) override {
        CreateStreamOnHGlobal(nullptr, TRUE, stream);
        return (*stream)->Write(&loudest_, sizeof loudest_, nullptr);
    }

    HRESULT CheckInputType(const AM_MEDIA_TYPE& type) override {
        return FormatOf(type).wFormatTag == WAVE_FORMAT_IEEE_FLOAT ? S_OK : E_INVALIDARG;
    }
    HRESULT StartStreaming() override { return heard_ = 0, S_OK; }
    HRESULT StopStreaming() override { return loudest_ = heard_, S_OK; }  // overwrites a measurement
    HRESULT Transform(IMediaSample& sample) override {
        BYTE* data = nullptr;
        sample.GetPointer(&data);
        auto* samples = reinterpret_cast<float*>(data);
        for (LONG i = 0; i < sample.GetActualDataLength() / 4; ++i) {
            heard_ = std::max(heard_, std::abs(samples[i]));
            if (!isMeasuring_) samples[i] /= loudest_;
        }
        return S_OK;
    }

private:
    void* FindInterface(REFIID iid) override {
        return iid == InterfaceId<IQvFilterState> ? static_cast<IQvFilterState*>(this) : Stored::FindInterface(iid);
    }
    bool isMeasuring_ = false;
    float heard_ = 0;
    float loudest_ = 1;
};

/// Fails hard where its settings say: 1 while it works, 2 when it goes, 3 when it is asked for them.
struct Crashing final : InPlaceEffect {
    Crashing() : InPlaceEffect(CrashingClass, [](const WAVEFORMATEX&) { return true; }) { Know(); }
    HRESULT Transform(IMediaSample& sample) override {
        if (setting == 1) throw std::runtime_error("broken");
        return InPlaceEffect::Transform(sample);
    }
    HRESULT JoinFilterGraph(IFilterGraph* graph, LPCWSTR name) override {
        if (setting == 2 && !graph) throw std::runtime_error("broken");
        return InPlaceEffect::JoinFilterGraph(graph, name);
    }
    HRESULT Save(IStream* stream, BOOL clear) override {
        if (setting == 3) throw std::runtime_error("broken");
        return InPlaceEffect::Save(stream, clear);
    }

private:
    /// What a crash strands can still be found, and is no leak.
    void Know() {
        static auto* const known = new std::vector<Crashing*>;
        known->push_back(this);
    }
};

struct HalfRate final : Stored<TransformFilter> {
    static constexpr LONG RoomInFront = 8;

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
        request.cbPrefix = RoomInFront;
        return allocator.SetProperties(&request, &actual);
    }
    HRESULT Transform(IMediaSample& in, IMediaSample& out) override {
        BYTE *from = nullptr, *to = nullptr;
        in.GetPointer(&from);
        out.GetPointer(&to);
        std::memset(to - RoomInFront, 0, RoomInFront);
        const LONG frames = in.GetActualDataLength() / 4 / 2;
        for (LONG i = 0; i < frames; ++i) std::memcpy(to + i * 4, from + i * 8, 4);
        return out.SetActualDataLength(frames * 4);
    }
};

}  // namespace

std::vector<LONG>& SeenSizes() {
    static thread_local std::vector<LONG> sizes;
    return sizes;
}

void RegisterTestEffects() {
    [[maybe_unused]] static const bool areRegistered =
        RegisterFilterClass<AddOne>(AddOneClass) && RegisterFilterClass<AddOnePage>(AddOnePageClass) &&
        RegisterFilterClass<BytesOnly>(BytesOnlyClass) && RegisterFilterClass<HalfRate>(HalfRateClass) &&
        RegisterFilterClass<HoldBack>(HoldBackClass) && RegisterFilterClass<Mono>(MonoClass) &&
        RegisterFilterClass<Failing>(FailingClass) && RegisterFilterClass<NothingFits>(NothingFitsClass) &&
        RegisterFilterClass<Threaded>(ThreadedClass) && RegisterFilterClass<Loudest>(LoudestClass) &&
        RegisterFilterClass<Crashing>(CrashingClass) && RegisterFilterClass<SlowRate>(SlowRateClass) &&
        RegisterFilterClass<TurnsMono>(TurnsMonoClass) && RegisterFilterClass<TwoPages>(TwoPagesClass) &&
        RegisterFilterClass<BrokenPage>(BrokenPageClass) && RegisterFilterClass<FailsAtEnd>(FailsAtEndClass) &&
        RegisterFilterClass<BrokenPageItself>(BrokenPageItselfClass) &&
        RegisterFilterClass<Unlicensed>(UnlicensedClass);
}
