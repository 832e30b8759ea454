#include "kernel/fxchain/chain_graph.h"

#include <algorithm>

#include "kernel/fxchain/chain_dialogs.h"
#include "kernel/fxchain/enumerators.h"
#include "kernel/runtime/strings.h"
#include "platform/base/fault.h"
#include "platform/base/text.h"
#include "platform/base/time_units.h"

namespace {

constexpr std::size_t NameLength = 256;
constexpr int LongestBuffer = 10;  ///< seconds
constexpr LONG LargestBuffer = 0x4000000;
constexpr WAVEFORMATEX UsualFormat{WAVE_FORMAT_PCM, 2, 44100, 176400, 4, 16, 0};

// The presets of every chain; their texts follow each other.
constexpr UINT FirstPresetText = 4283;
constexpr int BypassPreset = 2;

void CopyText(std::u16string_view text, LPWSTR out, std::size_t length) {
    lstrcpynW(out, std::u16string(text.substr(0, length - 1)).c_str(), static_cast<int>(length));
}

using WrapperEnumerator = ChainEnumerator<IQvEnumFilterWrappers, IQvFilterWrapper*, ComPtr<IQvFilterWrapper>>;

/// Skipping more effects than are left ends behind the last, and is no failure.
class EffectEnumerator final : public WrapperEnumerator {
public:
    using WrapperEnumerator::WrapperEnumerator;
    HRESULT Skip(ULONG count) override {
        while (count > 0 && WrapperEnumerator::Skip(1) == S_OK) --count;
        return S_OK;
    }
};

}  // namespace

std::u16string ChainPresetName(int id) { return ToWide(KernelText(FirstPresetText + static_cast<UINT>(id))); }

ChainGraph::Change::Change(ChainGraph& graph)
    : guard_(graph.lock_), graph_(graph), wasRunning_(graph.isRunning_), wasConnected_(graph.isConnected_) {
    if (wasRunning_) graph.Stop(FALSE);
    if (wasConnected_) graph.Disconnect();
}

/// A chain that can't be put together again stays still: it would hand the sound on as it came.
ChainGraph::Change::~Change() {
    if (wasConnected_ && FAILED(graph_.Connect())) return;
    if (wasRunning_) graph_.Run();
}

HRESULT QvAudio_CreateGraphObject(IQvAudioGraph** graph) {
    if (!graph) return E_POINTER;
    *graph = new ChainGraph;
    return S_OK;
}

ChainGraph::~ChainGraph() {
    Disconnect();
    RemoveEntries();
}

void* ChainGraph::FindInterface(REFIID iid) {
    const bool isInherited = iid == IID_IPersistStreamInit || iid == IID_IPersist;
    return isInherited ? static_cast<IQvAudioGraph*>(this) : ComObject::FindInterface(iid);
}

HRESULT ChainGraph::GetClassID(CLSID* clsid) {
    if (!clsid) return E_POINTER;
    *clsid = CLSID_QvAudioGraph;
    return S_OK;
}

// Formats and buffers

/// One frame at least: whoever fills buffers would never come to an end.
LONG ChainGraph::BufferFrames() const {
    const double rate = input_->nSamplesPerSec;
    const double frames = std::clamp(static_cast<double>(duration_) / UnitsPerSecond * rate + 0.5, 1.0,
                                     std::min(rate * LongestBuffer, static_cast<double>(LargestBuffer)));
    return std::max<LONG>(1, std::min(static_cast<LONG>(frames), LargestBuffer / input_->nBlockAlign));
}

HRESULT ChainGraph::Rebuild() {
    if (!pool_) pool_ = std::make_shared<ChainPool>();
    if (!input_) input_ = output_ = UsualFormat;
    if (currentPreset_ == -1) currentPreset_ = 0;
    const LONG size = BufferFrames() * input_->nBlockAlign;
    pool_->SetBufferSize(size);
    allocator_ = pool_->MakeAllocator(size, input_->nBlockAlign);
    return isConnected_ ? S_OK : HookUpAll();
}

HRESULT ChainGraph::HookUpAll() {
    WAVEFORMATEX format = *input_;
    const ChainBuffers buffers{pool_, BufferFrames()};
    hookedUp_ = S_OK;
    for (const auto& entry : entries_) {
        hookedUp_ = entry->node->HookUp(format, isVariable_ != FALSE, buffers);
        if (FAILED(hookedUp_)) return hookedUp_;
    }
    output_ = format;
    return S_OK;
}

HRESULT ChainGraph::InitNew() { return isLoaded_ ? E_UNEXPECTED : Rebuild(); }

HRESULT ChainGraph::SetInputFormat(const WAVEFORMATEX* format, BOOL variableOutput) {
    if (!format) return E_POINTER;
    defersRebuild_ = false;
    if (isConnected_) return S_FALSE;
    const bool isSame = input_ && QvAudio_IsEqualFormat(&*input_, format) && isVariable_ == variableOutput;
    if (isSame && pool_ && SUCCEEDED(hookedUp_)) return S_OK;
    if (!IsPlainSound(*format)) return E_INVALIDARG;
    isVariable_ = variableOutput;
    input_ = output_ = *format;
    input_->cbSize = output_.cbSize = 0;
    return Rebuild();
}

HRESULT ChainGraph::GetInputFormat(WAVEFORMATEX* format) {
    if (!format) return E_POINTER;
    if (!input_) return S_FALSE;
    *format = *input_;
    return S_OK;
}

HRESULT ChainGraph::GetOutputFormat(WAVEFORMATEX* format) {
    if (!format) return E_POINTER;
    if (!input_) return S_FALSE;
    *format = output_;
    return S_OK;
}

HRESULT ChainGraph::SetCallback(DWORD deliveryFlags, tQVGRAPHCALLBACK callback, void* context) {
    deliveryFlags_ = deliveryFlags;
    callback_ = callback;
    context_ = context;
    if (!isLoaded_) name_ = u"New Graph";
    const HRESULT hr = defersRebuild_ ? S_OK : Rebuild();
    Tell(QVGRAPHEVENT_CALLBACKSET);
    return hr;
}

void ChainGraph::Tell(UINT event) {
    if (callback_) callback_(this, event, context_, nullptr, nullptr, 0, 0);
}

HRESULT ChainGraph::SetSyncSource(IReferenceClock* clock) {
    clock_ = ComPtr(clock);
    for (const auto& entry : entries_) entry->node->SetSyncSource(clock);
    return S_OK;
}

HRESULT ChainGraph::GetSyncSource(IReferenceClock** clock) {
    if (!clock) return E_POINTER;
    *clock = ComPtr(clock_).Detach();
    return *clock ? S_OK : E_NOINTERFACE;
}

HRESULT ChainGraph::SetProperty(DWORD id, const void* value) {
    if (!value) return E_POINTER;
    switch (id) {
        case QVGRAPHPROPERTY_DURATION:
            duration_ = *static_cast<const LONGLONG*>(value);
            return input_ ? Rebuild() : S_OK;
        case QVGRAPHPROPERTY_MAXIMUM: {
            const int maximum = *static_cast<const int*>(value);
            if (maximum >= 0 && maximum < static_cast<int>(entries_.size())) return S_FALSE;
            maximum_ = std::max(maximum, -1);
            return S_OK;
        }
        case QVGRAPHPROPERTY_NAME: {
            const std::u16string_view name = static_cast<LPCWSTR>(value);
            name_ = name.substr(0, NameLength - 1);
            return S_OK;
        }
        case QVGRAPHPROPERTY_BYPASSALL:
            return SetBypassAll(*static_cast<const BOOL*>(value));
        case QVGRAPHPROPERTY_VARIABLEOUTPUT:
            isVariable_ = *static_cast<const BOOL*>(value);
            return S_OK;
        case QVGRAPHPROPERTY_DEFERREBUILD:
            defersRebuild_ = *static_cast<const BOOL*>(value) != FALSE;
            return S_OK;
        default:
            return E_NOTIMPL;
    }
}

HRESULT ChainGraph::GetProperty(DWORD id, void* value) {
    if (!value) return E_POINTER;
    switch (id) {
        case QVGRAPHPROPERTY_DURATION:
            *static_cast<LONGLONG*>(value) = duration_;
            return S_OK;
        case QVGRAPHPROPERTY_MAXIMUM:
            *static_cast<int*>(value) = maximum_;
            return S_OK;
        case QVGRAPHPROPERTY_COUNT:
            *static_cast<int*>(value) = static_cast<int>(entries_.size());
            return S_OK;
        case QVGRAPHPROPERTY_NAME:
            return GetName(static_cast<LPWSTR>(value));
        case QVGRAPHPROPERTY_BYPASSALL:
            *static_cast<BOOL*>(value) = isAllBypassed_;
            return S_OK;
        case QVGRAPHPROPERTY_VARIABLEOUTPUT:
            *static_cast<BOOL*>(value) = isVariable_;
            return S_OK;
        default:
            return E_NOTIMPL;
    }
}

HRESULT ChainGraph::GetName(LPWSTR name) {
    if (!name) return E_POINTER;
    CopyText(name_, name, NameLength);
    return S_OK;
}

HRESULT ChainGraph::GetAltName(LPWSTR name) {
    if (!name) return E_POINTER;
    *name = 0;
    return S_OK;
}

// Running

HRESULT ChainGraph::Connect() {
    if (isConnected_) return S_OK;
    if (entries_.empty()) return S_FALSE;
    if (!input_) Rebuild();
    if (FAILED(hookedUp_)) return hookedUp_;
    for (std::size_t i = 0; i < entries_.size(); ++i)
        entries_[i]->node->LinkTo(i + 1 < entries_.size() ? entries_[i + 1]->node.Get() : nullptr);
    isConnected_ = true;
    Tell(QVGRAPHEVENT_CONNECTED);
    return S_OK;
}

HRESULT ChainGraph::Disconnect() {
    const bool wasConnected = std::exchange(isConnected_, false);
    if (wasConnected)
        for (const auto& entry : entries_) entry->node->Unlink();
    if (pool_) pool_->Decommit();
    if (wasConnected) Tell(QVGRAPHEVENT_DISCONNECTED);
    return S_OK;
}

HRESULT ChainGraph::Run() {
    HRESULT hr = Pause();
    if (hr == S_FALSE) return hr;  // no memory for buffers
    for (auto entry = entries_.begin(); SUCCEEDED(hr) && entry != entries_.end(); ++entry) hr = (*entry)->node->Run();
    if (FAILED(hr)) {
        Stop(FALSE);
        return hr;
    }
    framesDelivered_ = 0;
    failure_ = S_OK;
    isRunning_ = startsAnew_ = true;
    return S_OK;
}

HRESULT ChainGraph::Pause() {
    if (!pool_)
        if (const HRESULT hr = Rebuild(); FAILED(hr)) return hr;
    const HRESULT hr = pool_->Commit();
    if (hr != S_OK) return hr;
    for (const auto& entry : entries_)
        if (const HRESULT paused = entry->node->Pause(); FAILED(paused)) return paused;
    return S_OK;
}

/// What an effect still holds back comes out at the end of the stream. When it fails there, the end of the sound is
/// missing.
HRESULT ChainGraph::Stop(BOOL sendEndOfStream) {
    HRESULT hr = S_OK;
    if (sendEndOfStream && isConnected_ && isRunning_) {
        hr = guarded("EndOfStream", [this] {
            entries_.front()->node->Source()->EndOfStream();
            return failure_.load();
        });
    }
    for (const auto& entry : entries_) entry->node->Stop();
    isRunning_ = false;
    return hr;
}

void ChainGraph::NoteFailure(HRESULT hr) {
    HRESULT none = S_OK;
    failure_.compare_exchange_strong(none, hr);
}

HRESULT ChainGraph::GetBuffer(BYTE** data, DWORD* bytes) {
    if (!data || !bytes) return E_POINTER;
    *data = nullptr;
    *bytes = 0;
    if (!allocator_) return S_FALSE;
    ComPtr<ChainSample> sample;
    const HRESULT hr = allocator_->Take(sample);
    if (FAILED(hr)) return hr;
    *bytes = static_cast<DWORD>(allocator_->Size());
    return sample.Detach()->GetPointer(data);
}

/// From any thread, and under the caller's locks: it takes none of the chain's.
HRESULT ChainGraph::ReleaseBuffer(BYTE* data, IUnknown* cookie) {
    if (!data || !cookie) return S_FALSE;
    cookie->Release();
    return S_OK;
}

HRESULT ChainGraph::Deliver(BYTE* data, DWORD bytes, const LONGLONG*, BOOL discontinuity) {
    if (!data) return E_POINTER;
    const std::lock_guard guard(lock_);
    // A buffer comes home whatever becomes of its sound.
    const auto sample = ComPtr<ChainSample>::Adopt(pool_ ? pool_->FindByData(data) : nullptr);
    if (!isRunning_) return E_UNEXPECTED;
    if (!sample) return deliveryFlags_ & 1 ? DeliverCopies(data, bytes) : E_INVALIDARG;
    if (bytes > static_cast<DWORD>(sample->GetSize())) return E_INVALIDARG;
    sample->SetDiscontinuity(std::exchange(startsAnew_, false) || discontinuity);
    const auto time = TimeOfCount(framesDelivered_, input_->nSamplesPerSec);
    sample->SetMediaTime(&time, &time);
    framesDelivered_ += bytes / input_->nBlockAlign;
    sample->SetActualDataLength(static_cast<LONG>(bytes));
    return Send(*sample.Get());
}

HRESULT ChainGraph::DeliverCopies(const BYTE* data, DWORD bytes) {
    HRESULT hr = S_OK;
    while (SUCCEEDED(hr) && bytes > 0) {
        ComPtr<ChainSample> sample;
        hr = allocator_->Take(sample);
        if (FAILED(hr)) return hr;
        const DWORD count = std::min(bytes, static_cast<DWORD>(sample->GetSize()));
        BYTE* copy = nullptr;
        sample->GetPointer(&copy);
        std::copy_n(data, count, copy);
        sample->SetActualDataLength(static_cast<LONG>(count));
        hr = Send(*sample.Get());
        data += count;
        bytes -= count;
    }
    return hr;
}

/// An effect that fails must not look as if it had worked.
HRESULT ChainGraph::Send(ChainSample& sample) {
    if (!isConnected_) {
        TakeOutput(sample);
        return S_OK;
    }
    const HRESULT hr = entries_.front()->node->Source()->Deliver(sample);
    if (FAILED(hr)) NoteFailure(hr);
    return failure_;
}

void ChainGraph::TakeOutput(IMediaSample& processed) {
    const std::lock_guard guard(outputLock_);
    if (!callback_) return;
    auto sample = ComPtr(&processed);
    if (!sample.As<IQvMediaSampleEx>()) {
        ComPtr<ChainSample> wrapper;
        if (const HRESULT hr = allocator_->Take(wrapper); FAILED(hr)) return NoteFailure(hr);
        wrapper->AttachInner(&processed);
        sample = ComPtr<IMediaSample>::Adopt(wrapper.Detach());
    }
    BYTE* data = nullptr;
    sample->GetPointer(&data);
    const auto bytes = static_cast<DWORD>(sample->GetActualDataLength());
    const DWORD flags = sample->IsDiscontinuity() == S_OK;
    callback_(this, QVGRAPHEVENT_OUTPUT, context_, sample.Detach(), data, bytes, flags);
}

HRESULT ChainGraph::Reserved(DWORD_PTR, void** out) {
    if (out) *out = nullptr;
    return E_NOTIMPL;
}

// Effects

HRESULT ChainGraph::AddEntry(IBaseFilter* filter, CLSID clsid, LPCWSTR name, int position, IQvFilterWrapper** wrapper) {
    auto entry = std::make_unique<ChainEntry>();
    entry->classId = clsid;
    entry->index = static_cast<int>(entries_.size());
    if (name) entry->name = std::u16string_view(name).substr(0, NameLength - 1);
    entry->node = ComPtr<ChainNode>::Adopt(new ChainNode(this));
    HRESULT hr = entry->node->AddFilter(filter, name);
    if (hr != S_OK) return hr;
    entry->wrapper = ComPtr<FilterWrapper>::Adopt(new FilterWrapper(entry.get()));
    const std::size_t index =
        position < 0 ? entries_.size() : std::min(static_cast<std::size_t>(position), entries_.size());
    const auto place = entries_.begin() + static_cast<std::ptrdiff_t>(index);
    const ChainEntry& added = **entries_.insert(place, std::move(entry));
    if (input_ && FAILED(Rebuild())) {
        RemoveEntry(index);
        Rebuild();
        return E_FAIL;
    }
    if (wrapper) *wrapper = ComPtr<IQvFilterWrapper>(added.wrapper.Get()).Detach();
    if (name) name_ = added.name;
    return S_OK;
}

HRESULT ChainGraph::CreateEntry(CLSID clsid, LPCWSTR name, int position, IQvFilterWrapper** wrapper) {
    if (wrapper) *wrapper = nullptr;
    if (maximum_ >= 0 && static_cast<int>(entries_.size()) >= maximum_) return S_FALSE;
    const Change change(*this);
    ResetFloatingPoint();
    ComPtr<IBaseFilter> filter;
    const HRESULT hr = MakeEffect(clsid, InterfaceId<IBaseFilter>, filter.OutVoid());
    if (!filter) return FAILED(hr) ? hr : E_NOINTERFACE;
    return AddEntry(filter.Get(), clsid, name, position, wrapper);
}

HRESULT ChainGraph::AddFilter(IBaseFilter* filter) {
    if (!filter) return E_POINTER;
    if (maximum_ >= 0 && static_cast<int>(entries_.size()) >= maximum_) return S_FALSE;
    const Change change(*this);
    CLSID clsid{};
    if (FAILED(filter->GetClassID(&clsid))) clsid = GUID_NULL;
    return AddEntry(filter, clsid, nullptr, -1, nullptr);
}

HRESULT ChainGraph::AddPlugIn(CLSID clsid, LPCWSTR name, IQvFilterWrapper** wrapper) {
    return CreateEntry(clsid, name, -1, wrapper);
}

HRESULT ChainGraph::InsertPlugIn(CLSID clsid, LPCWSTR name, IQvFilterWrapper** wrapper, int position) {
    return CreateEntry(clsid, name, position, wrapper);
}

std::size_t ChainGraph::IndexOf(IQvFilterWrapper* wrapper) const {
    const auto found = std::find_if(entries_.begin(), entries_.end(),
                                    [&](const auto& entry) { return entry->wrapper.Get() == wrapper; });
    return static_cast<std::size_t>(found - entries_.begin());
}

void ChainGraph::RemoveEntry(std::size_t index) {
    const std::unique_ptr<ChainEntry> entry = std::move(entries_[index]);
    entries_.erase(entries_.begin() + static_cast<std::ptrdiff_t>(index));
    entry->wrapper->LeaveEntry();
    entry->node->RemoveEffect();
}

void ChainGraph::RemoveEntries() {
    while (!entries_.empty()) RemoveEntry(entries_.size() - 1);
    hookedUp_ = S_OK;
}

HRESULT ChainGraph::RemovePlugIn(IQvFilterWrapper* wrapper) {
    const std::size_t index = IndexOf(wrapper);
    if (index == entries_.size()) return E_INVALIDARG;
    const Change change(*this);
    RemoveEntry(index);
    if (entries_.empty()) name_ = u"New Graph";
    return Rebuild();
}

HRESULT ChainGraph::RemoveAll() {
    const Change change(*this);
    RemoveEntries();
    if (input_) output_ = *input_;
    name_ = u"Empty Graph";
    return S_OK;
}

HRESULT ChainGraph::MovePlugIn(IQvFilterWrapper* wrapper, int delta) {
    if (entries_.size() < 2) return S_FALSE;
    const std::size_t from = IndexOf(wrapper);
    const LONGLONG to = static_cast<LONGLONG>(from) + delta;
    if (from == entries_.size() || to < 0 || to >= static_cast<LONGLONG>(entries_.size())) return E_INVALIDARG;
    const Change change(*this);
    std::unique_ptr<ChainEntry> moved = std::move(entries_[from]);
    entries_.erase(entries_.begin() + static_cast<std::ptrdiff_t>(from));
    entries_.insert(entries_.begin() + static_cast<std::ptrdiff_t>(to), std::move(moved));
    return input_ ? Rebuild() : S_OK;
}

HRESULT ChainGraph::SetBypassAll(BOOL bypass) {
    for (const auto& entry : entries_) {
        SourceProxy* source = entry->node->Source();
        if (source && source->IsBypassed() != (bypass != FALSE)) source->SetBypass(bypass != FALSE);
    }
    isAllBypassed_ = bypass;
    return S_OK;
}

HRESULT ChainGraph::EnumPlugIns(IQvEnumFilterWrappers** enumerator) {
    if (!enumerator) return E_POINTER;
    std::vector<ComPtr<IQvFilterWrapper>> wrappers;
    for (const auto& entry : entries_) wrappers.emplace_back(entry->wrapper.Get());
    *enumerator = new EffectEnumerator(std::move(wrappers));
    return S_OK;
}

// Presets and the package

HRESULT ChainGraph::GetPresetCount(int* count) {
    if (!count) return E_POINTER;
    *count = currentPreset_ == -1 ? 0 : ChainPresetCount;
    return S_OK;
}

HRESULT ChainGraph::GetPresetName(int id, LPWSTR name, UINT length) {
    if (!name) return E_POINTER;
    if (currentPreset_ == -1 || id < 0 || id >= ChainPresetCount) return S_FALSE;
    if (length > 0) CopyText(ChainPresetName(id), name, std::min<std::size_t>(length, NameLength));
    return S_OK;
}

HRESULT ChainGraph::SelectPreset(int id) {
    if (currentPreset_ == -1) return E_UNEXPECTED;
    if (id < 0 || id >= ChainPresetCount) return S_FALSE;
    if (id == currentPreset_) return S_OK;
    currentPreset_ = id;
    return SetBypassAll(id == BypassPreset);
}

HRESULT ChainGraph::GetCurrentPreset(int* id) {
    if (!id) return E_POINTER;
    *id = currentPreset_;
    return S_OK;
}

HRESULT ChainGraph::GetPackageInfo(tQVFXPACKAGEINFO* information) {
    if (!information) return E_POINTER;
    if (package_)
        *information = *package_;
    else
        information->id = GUID_NULL;
    return S_OK;
}

HRESULT ChainGraph::SetPackageInfo(const tQVFXPACKAGEINFO* information) {
    if (!information) return E_POINTER;
    package_ = *information;
    return S_OK;
}

// Dialogs

HRESULT ChainGraph::ShowChooser(HWND parent, IQvFilterWrapper** wrapper, DWORD_PTR) {
    if (wrapper) *wrapper = nullptr;
    if (hasDialog_) return S_FALSE;
    if (maximum_ != 1) {
        ShowChainOrganizer(parent, *this);
        return wrapper ? S_OK : S_FALSE;
    }
    ShowPlugInChooser(parent, *this);
    if (!wrapper || entries_.empty()) return S_FALSE;
    *wrapper = ComPtr<IQvFilterWrapper>(entries_.front()->wrapper.Get()).Detach();
    return S_OK;
}

HRESULT ChainGraph::ShowChainDialog(DWORD flags, HWND parent, HWND* dialog) {
    if (dialog) *dialog = nullptr;
    if (entries_.empty()) return S_FALSE;
    if (!(flags & 1)) {
        hasDialog_ = true;
        RunChainDialog(parent, *this);
        hasDialog_ = false;
        return S_OK;
    }
    const HWND made = CreateChainDialog(parent, *this);
    if (dialog) *dialog = made;
    if (!made) return S_FALSE;
    hasDialog_ = true;
    return S_OK;
}

void ChainGraph::OnDialogClosed() {
    hasDialog_ = false;
    Tell(QVGRAPHEVENT_DIALOGCLOSED);
}
