#include "app/conversion/script/fx_chain.h"

#include <algorithm>
#include <cstring>
#include <memory>

#include "app/conversion/script/installed_effects.h"
#include "app/conversion/script/record_reader.h"
#include "app/conversion/script/script_document.h"
#include "kernel/fxchain/graph_persistence.h"
#include "kernel/runtime/results.h"
#include "platform/base/fault.h"
#include "platform/base/text.h"
#include "platform/com/com.h"
#include "platform/com/persist.h"

namespace {

constexpr DWORD ReservedFlag = 1;
constexpr HRESULT SettingsNotLoaded = 0x0004E009;  // a success: the effect has its defaults

class WriteLock {
public:
    explicit WriteLock(ScriptDocument* document) : document_(document) { Script_Lock(document, TRUE); }
    ~WriteLock() { Script_Unlock(document_, TRUE); }
    WriteLock(const WriteLock&) = delete;
    WriteLock& operator=(const WriteLock&) = delete;

private:
    ScriptDocument* document_;
};

bool Has(const FxChain* chain, int index) {
    return chain && index >= 0 && static_cast<std::size_t>(index) < chain->entries.size();
}

/// Takes the interface that the effect has, the better one first.
HRESULT TakeEffect(IUnknown& object, FxChainEntry& entry) {
    if (SUCCEEDED(object.QueryInterface(InterfaceId<IQvTrackPlugIn>, entry.effect.OutVoid()))) return S_OK;
    return object.QueryInterface(InterfaceId<IBaseFilter>, entry.filter.OutVoid());
}

ComPtr<IPersistStream> SettingsOf(const FxChainEntry& entry) {
    return entry.effect ? entry.effect.As<IPersistStream>() : entry.filter.As<IPersistStream>();
}

/// An effect that fails hard while it goes leaves the chain all the same.
void Release(FxChainEntry& entry, const char* place) {
    guarded(place, [&] {
        entry.effect.Reset();
        entry.filter.Reset();
        return S_OK;
    });
    entry.effect.Detach();
    entry.filter.Detach();
}

/// Under the id that is stored, or another one by which the class is known; `clsid` becomes the one that worked.
HRESULT CreateStored(CLSID& clsid, ComPtr<IPersistStream>& effect) {
    const auto create = [&](const CLSID& id) { return MakeEffect(id, IID_IPersistStream, effect.OutVoid()); };
    HRESULT hr = create(clsid);
    if (SUCCEEDED(hr)) return hr;
    CLSID other = clsid;
    NormaliseEffectClass(&other);
    if (other != clsid && SUCCEEDED(create(other))) {
        clsid = other;
        return S_OK;
    }
    for (const auto map : {QvGraph_MapFxGUID_OriginalToCorradaVideo, QvGraph_MapFxGUID_CorradaVideoToOriginal}) {
        other = clsid;
        if (FAILED(map(&other))) continue;
        hr = create(other);
        if (FAILED(hr)) continue;
        clsid = other;
        return S_OK;
    }
    return hr;
}

}  // namespace

// ---- The chain

HRESULT FxChain_AddPlugin(ScriptDocument* document, FxChain* chain, REFCLSID clsid, int position) {
    if (!FxChain_CanAddPlugin(chain)) return FXCHAIN_FULL;
    FxChainEntry entry;
    entry.classId = clsid;
    HRESULT hr = MakeEffect(clsid, InterfaceId<IQvTrackPlugIn>, entry.effect.OutVoid());
    if (FAILED(hr)) hr = MakeEffect(clsid, InterfaceId<IBaseFilter>, entry.filter.OutVoid());
    if (FAILED(hr)) return hr;
    const WriteLock lock(document);
    const auto size = static_cast<int>(chain->entries.size());
    chain->entries.insert(chain->entries.begin() + std::clamp(position, 0, size), std::move(entry));
    chain->missing.clear();
    return S_OK;
}

HRESULT FxChain_AddPluginObject(ScriptDocument* document, FxChain* chain, IUnknown* plugIn, REFCLSID clsid,
                                BOOL bypassed, LPCSTR name) {
    FxChainEntry entry;
    if (!plugIn || !FxChain_CanAddPlugin(chain) || FAILED(TakeEffect(*plugIn, entry))) return S_FALSE;
    entry.classId = clsid;
    entry.flags = bypassed & 1 ? FXENTRY_BYPASSED : 0;
    if (name) entry.name = name;
    const WriteLock lock(document);
    chain->entries.push_back(std::move(entry));
    chain->missing.clear();
    return S_OK;
}

HRESULT FxChain_RemovePlugin(ScriptDocument* document, FxChain* chain, int index) {
    if (!Has(chain, index)) return S_FALSE;
    const WriteLock lock(document);
    Release(chain->entries[static_cast<std::size_t>(index)], "Remove Fx");
    chain->entries.erase(chain->entries.begin() + index);
    chain->missing.clear();
    return S_OK;
}

HRESULT FxChain_Clear(FxChain* chain) {
    if (!chain) return S_FALSE;
    chain->missing.clear();
    if (chain->entries.empty()) return S_FALSE;
    for (FxChainEntry& entry : chain->entries) Release(entry, "TrackFx");
    chain->entries.clear();
    return S_OK;
}

BOOL FxChain_CanAddPlugin(const FxChain* chain) { return chain && chain->entries.size() < FXCHAIN_MAXIMUM; }

BOOL FxChain_HasPlugins(const FxChain* chain) { return chain && !chain->entries.empty(); }

BOOL FxChain_IsPluginBypassed(const FxChain* chain, int index) {
    return Has(chain, index) && chain->entries[static_cast<std::size_t>(index)].flags & FXENTRY_BYPASSED;
}

void FxChain_SetPluginBypass(FxChain* chain, int index, BOOL bypassed) {
    if (!Has(chain, index)) return;
    DWORD& flags = chain->entries[static_cast<std::size_t>(index)].flags;
    flags = bypassed & 1 ? flags | FXENTRY_BYPASSED : flags & ~FXENTRY_BYPASSED;
}

BOOL FxChain_CanMovePlugin(const FxChain* chain, int index, BOOL up) {
    return Has(chain, index) && Has(chain, up ? index - 1 : index + 1);
}

void FxChain_MovePluginUpDown(FxChain* chain, int index, BOOL up) {
    if (FxChain_CanMovePlugin(chain, index, up)) FxChain_MovePlugin(chain, index, up ? index - 1 : index + 1);
}

HRESULT FxChain_MovePlugin(FxChain* chain, int from, int to) {
    if (!Has(chain, from) || !Has(chain, to)) return E_INVALIDARG;
    const WriteLock lock(chain->document);
    chain->missing.clear();
    const auto first = chain->entries.begin();
    if (from < to)
        std::rotate(first + from, first + from + 1, first + to + 1);
    else
        std::rotate(first + to, first + from, first + from + 1);
    return S_OK;
}

HRESULT FxChain_GetPluginClsid(const FxChain* chain, int index, CLSID* clsid) {
    if (!clsid) return E_POINTER;
    *clsid = GUID_NULL;
    if (!Has(chain, index)) return E_FAIL;
    *clsid = chain->entries[static_cast<std::size_t>(index)].classId;
    return S_OK;
}

ComPtr<IBaseFilter> FxChain_GetPluginFilter(const FxChain* chain, int index) {
    if (!Has(chain, index)) return nullptr;
    const FxChainEntry& entry = chain->entries[static_cast<std::size_t>(index)];
    return entry.effect ? entry.effect.As<IBaseFilter>() : entry.filter;
}

std::vector<FxCopy> FxChain_Copy(const FxChain* chain) {
    std::vector<FxCopy> copies;
    for (const FxChainEntry& entry : chain->entries) {
        FxCopy copy{entry.classId, (entry.flags & FXENTRY_BYPASSED) != 0, entry.name, {}};
        ComPtr<IStream> state;
        ULONGLONG size = 0;
        ULONG read = 0;
        copy.failure = guarded("Copy Fx", [&] { return FxChainEntry_SaveState(entry, state.Out()); });
        if (SUCCEEDED(copy.failure)) copy.failure = state->Seek(0, STREAM_SEEK_CUR, &size);
        if (SUCCEEDED(copy.failure)) {
            copy.settings.resize(size);
            state->Seek(0, STREAM_SEEK_SET, nullptr);
            copy.failure = state->Read(copy.settings.data(), static_cast<ULONG>(size), &read);
        }
        copies.push_back(std::move(copy));
    }
    return copies;
}

// ---- Entries in a script's file

HRESULT FxChainEntry_SaveState(const FxChainEntry& entry, IStream** state) {
    if (!state) return E_POINTER;
    *state = nullptr;
    const ComPtr<IPersistStream> settings = SettingsOf(entry);
    if (!settings) return entry.effect || entry.filter ? E_NOINTERFACE : E_INVALIDARG;
    ComPtr<IStream> stream;
    HRESULT hr = CreateStreamOnHGlobal(nullptr, TRUE, stream.Out());
    if (SUCCEEDED(hr)) hr = settings->Save(stream.Get(), TRUE);
    if (SUCCEEDED(hr)) *state = stream.Detach();
    return hr;
}

/// Two numbers, the second of which counts what follows; flags, class id, the registered name with its length before it
/// and a terminator behind, the size of the settings, and they themselves.
HRESULT FxChainEntry_Save(const FxChainEntry& entry, std::vector<BYTE>* record) {
    if (!record) return E_POINTER;
    record->clear();
    const ComPtr<IPersistStream> settings = SettingsOf(entry);
    if (!settings) return E_INVALIDARG;
    const auto put = [&](const void* data, std::size_t bytes) {
        const auto* from = static_cast<const BYTE*>(data);
        record->insert(record->end(), from, from + bytes);
    };
    const std::u16string name = ToWide(PlugInList_GetName(entry.classId));
    const DWORD header[2]{}, flags = entry.flags & ~ReservedFlag, length = static_cast<DWORD>(name.size());
    ULONGLONG largest = 0;
    settings->GetSizeMax(&largest);
    const auto announced = static_cast<DWORD>(largest);
    put(header, sizeof header);
    put(&flags, sizeof flags);
    put(&entry.classId, sizeof entry.classId);
    put(&length, sizeof length);
    put(name.c_str(), (name.size() + 1) * sizeof(WCHAR));
    put(&announced, sizeof announced);

    ComPtr<IStream> state;
    ULONGLONG size = 0;
    HRESULT hr = FxChainEntry_SaveState(entry, state.Out());
    if (SUCCEEDED(hr)) hr = state->Seek(0, STREAM_SEEK_CUR, &size);
    if (FAILED(hr)) return hr;
    const std::size_t before = record->size();
    record->resize(before + size);
    state->Seek(0, STREAM_SEEK_SET, nullptr);
    state->Read(record->data() + before, static_cast<ULONG>(size), nullptr);
    const auto behindHeader = static_cast<DWORD>(record->size() - sizeof header);
    std::memcpy(record->data() + sizeof(DWORD), &behindHeader, sizeof behindHeader);
    return S_OK;
}

HRESULT FxChainEntry_Load(FxChainEntry* entry, const BYTE* record, DWORD size, std::string* name) {
    if (!entry || !record) return E_POINTER;
    DWORD header[2], length = 0, ignored = 0;
    RecordReader whole(record, size);
    if (!whole.Get(header, sizeof header) || header[1] > whole.Left()) return QV_E_FORMAT;
    RecordReader reader(whole.Rest(), header[1]);
    if (!reader.Get(&entry->flags, sizeof entry->flags) || !reader.Get(&entry->classId, sizeof entry->classId) ||
        !reader.Get(&length, sizeof length) || length >= reader.Left() / sizeof(WCHAR))
        return QV_E_FORMAT;
    entry->flags &= ~ReservedFlag;
    std::u16string registered(length + 1, u'\0');
    reader.Get(registered.data(), registered.size() * sizeof(WCHAR));
    registered.resize(registered.find(u'\0') == std::u16string::npos ? length : registered.find(u'\0'));
    if (name) *name = FromWide(registered);
    if (!reader.Get(&ignored, sizeof ignored)) return QV_E_FORMAT;

    ComPtr<IPersistStream> effect;
    HRESULT hr = CreateStored(entry->classId, effect);
    if (SUCCEEDED(hr)) hr = TakeEffect(*effect.Get(), *entry);
    if (FAILED(hr)) return hr;
    ComPtr<IStream> settings;
    hr = StreamOf(reader.Rest(), reader.Left(), settings.Out());
    if (SUCCEEDED(hr)) hr = effect->Load(settings.Get());
    return FAILED(hr) ? SettingsNotLoaded : S_OK;
}
