#include "kernel/fxchain/chain_graph.h"
#include "kernel/runtime/kernel_state.h"
#include "kernel/runtime/strings.h"
#include "kernel/ui/msgbox.h"
#include "platform/base/fault.h"
#include "platform/base/memory.h"
#include "platform/base/text.h"
#include "platform/com/persist.h"
#include "platform/window/dialog.h"

// The form of a chain in memory, by which dialogs copy chains.

namespace {

constexpr UINT NotRegisteredText = 4287;
constexpr UINT NotLoadedText = 4288;

void FreeBlocks(const ChooserChainEntry& entry) {
    GlobalFree(entry.settings);
    GlobalFree(entry.flags);
}

void FreeChain(ChooserChain* chain) {
    for (LONG i = 0; chain->entries && i < chain->entries->count; ++i)
        FreeBlocks(*QvList_Record<ChooserChainEntry>(chain->entries, i));
    if (chain->entries) QvList_Destroy(chain->entries);
    GlobalFree(chain);
}

HRESULT Describe(const ChainEntry& entry, ChooserChainEntry& item) {
    item.classId = entry.classId;
    lstrcpyn(item.name, FromWide(entry.name).c_str(), sizeof item.name);
    std::vector<BYTE> settings;
    const HRESULT hr = guarded("Copy Fx", [&] { return SaveToBytes(*entry.node->Persistence(), FALSE, &settings); });
    if (FAILED(hr)) return hr;
    item.settingsSize = static_cast<DWORD>(settings.size());
    item.settings = GlobalAlloc(GMEM_MOVEABLE, settings.size());
    item.flagsSize = sizeof(DWORD);
    item.flags = static_cast<DWORD*>(GlobalAlloc(GMEM_FIXED, sizeof(DWORD)));
    if (!item.settings || !item.flags) return E_OUTOFMEMORY;
    std::copy(settings.begin(), settings.end(), static_cast<BYTE*>(item.settings));
    *item.flags = entry.wrapper->IsBypassed() == S_OK;
    return S_OK;
}

HRESULT LoadSettings(IQvFilterWrapper& wrapper, const ChooserChainEntry& item) {
    ComPtr<IPersistStream> effect;
    ComPtr<IStream> stream;
    HRESULT hr = wrapper.QueryPlugIn(IID_IPersistStream, effect.OutVoid());
    if (SUCCEEDED(hr)) hr = StreamOf(item.settings, item.settingsSize, stream.Out());
    return FAILED(hr) ? hr : effect->Load(stream.Get());
}

}  // namespace

HRESULT ChainGraph::SaveToMem(ChooserChain** out) {
    if (!out) return E_POINTER;
    *out = nullptr;
    auto* chain = static_cast<ChooserChain*>(GlobalAlloc(GPTR, sizeof(ChooserChain)));
    if (!chain) return E_OUTOFMEMORY;
    chain->maximum = maximum_;
    HRESULT hr = QvList_CreateExZ(&chain->entries, sizeof(ChooserChainEntry), 0, 8, QVLIST_ARRAY, 0, 0, 0);
    for (auto entry = entries_.begin(); SUCCEEDED(hr) && entry != entries_.end(); ++entry) {
        ChooserChainEntry item{};
        hr = Describe(**entry, item);
        if (SUCCEEDED(hr)) hr = QvList_InsertList(chain->entries, chain->count, &item, 1);
        if (FAILED(hr))
            FreeBlocks(item);
        else
            ++chain->count;
    }
    if (FAILED(hr))
        FreeChain(chain);
    else
        *out = chain;
    return hr;
}

HRESULT ChainGraph::SaveToMemCallback(tQVGRAPHMEMORYCALLBACK callback, void* context, DWORD_PTR, DWORD_PTR) {
    if (!callback) return E_POINTER;
    ChooserChain* chain = nullptr;
    HRESULT hr = SaveToMem(&chain);
    if (FAILED(hr)) return hr;
    hr = callback(context, chain);
    QvList_Destroy(chain->entries);
    GlobalFree(chain);
    return hr;
}

HRESULT ChainGraph::LoadFromMem(const ChooserChain* chain) {
    if (!chain || !chain->entries) return E_POINTER;
    RemoveAll();
    HRESULT result = S_OK;
    for (LONG i = 0; i < chain->entries->count; ++i) {
        const ChooserChainEntry& item = *QvList_Record<ChooserChainEntry>(chain->entries, i);
        ComPtr<IQvFilterWrapper> wrapper;
        HRESULT hr = AddPlugIn(item.classId, ToWide(item.name).c_str(), wrapper.Out());
        if (FAILED(hr))
            QvMsgBoxId(KernelLanguage(), nullptr, MB_ICONEXCLAMATION,
                       hr == REGDB_E_CLASSNOTREG ? NotRegisteredText : NotLoadedText, item.name);
        if (wrapper && item.settings) hr = LoadSettings(*wrapper.Get(), item);
        if (wrapper && item.flags) wrapper->SetBypass(*item.flags & 1);
        if (FAILED(hr)) result = hr;
    }
    return result;
}
