#include "kernel/fxchain/filter_wrapper.h"

#include "kernel/fxchain/chain_dialogs.h"
#include "platform/base/text.h"

namespace {

HRESULT GiveFormat(const std::optional<WAVEFORMATEX>& format, void* out) {
    if (!format) return S_FALSE;
    *static_cast<WAVEFORMATEX*>(out) = *format;
    return S_OK;
}

}  // namespace

HRESULT FilterWrapper::Attach(IBaseFilter* filter) {
    if (!filter) return E_POINTER;
    auto entry = std::make_unique<ChainEntry>();
    entry->node = ComPtr<ChainNode>::Adopt(new ChainNode(nullptr));
    const HRESULT hr = entry->node->AddFilter(filter, nullptr);
    if (hr != S_OK) return hr;
    own_ = std::move(entry);
    entry_ = own_.get();
    return S_OK;
}

HRESULT FilterWrapper::QueryPlugIn(REFIID iid, void** object) {
    if (!object) return E_POINTER;
    *object = nullptr;
    return entry_ && entry_->node->Effect() ? entry_->node->Effect()->QueryInterface(iid, object) : E_UNEXPECTED;
}

HRESULT FilterWrapper::GetCLSID(CLSID* clsid) {
    if (!clsid) return E_INVALIDARG;
    if (!entry_) return E_UNEXPECTED;
    *clsid = entry_->classId;
    return S_OK;
}

HRESULT FilterWrapper::GetInfo(DWORD id, void* out) {
    if (!out) return E_POINTER;
    if (!entry_) return E_UNEXPECTED;
    const SourceProxy* source = entry_->node->Source();
    const InputProxy* sink = entry_->node->Sink();
    if (!source) return S_FALSE;
    switch (id) {
        case QVFILTERINFO_BYPASS:
            *static_cast<DWORD*>(out) = source->IsBypassed();
            return S_OK;
        case QVFILTERINFO_INPUTFORMAT:
            return GiveFormat(source->OwnFormat(), out);
        case QVFILTERINFO_INPUTNEGOTIATED:
            return GiveFormat(source->Negotiated(), out);
        case QVFILTERINFO_OUTPUTFORMAT:
            return GiveFormat(sink->OwnFormat(), out);
        case QVFILTERINFO_OUTPUTTARGET:
            return GiveFormat(sink->ConversionTarget(), out);
        case QVFILTERINFO_OUTPUTLINK:
            return GiveFormat(sink->LinkTarget(), out);
        default:  // candidates live only while formats are settled, and nothing feeds an input's link
            return S_FALSE;
    }
}

HRESULT FilterWrapper::SetInfo(DWORD id, const void* value) {
    if (!value) return E_POINTER;
    return id == QVFILTERINFO_BYPASS ? SetBypass(*static_cast<const DWORD*>(value) != 0) : S_FALSE;
}

HRESULT FilterWrapper::GetName(LPWSTR name) {
    if (!name) return E_POINTER;
    if (!entry_ || !entry_->node->Effect()) return E_UNEXPECTED;
    FILTER_INFO information{};
    const HRESULT hr = entry_->node->Effect()->QueryFilterInfo(&information);
    if (FAILED(hr)) return hr;
    if (information.pGraph) information.pGraph->Release();
    lstrcpynW(name, information.achName, std::size(information.achName));
    return S_OK;
}

HRESULT FilterWrapper::GetPropertyPages(FxPageInfo** pages, int* count) {
    if (!pages || !count) return E_POINTER;
    if (!entry_) return E_UNEXPECTED;
    std::vector<FxPageInfo>& list = entry_->node->Pages();
    *pages = list.empty() ? nullptr : list.data();
    *count = static_cast<int>(list.size());
    return S_OK;
}

bool FilterWrapper::ActivatePage(HWND parent, POINT origin, std::size_t index) {
    return entry_ && entry_->node->ActivatePage(parent, origin, index);
}

HWND FilterWrapper::ShowPages(HWND parent) { return entry_ ? CreateEmbeddedPages(parent, *this) : nullptr; }

HRESULT FilterWrapper::GetPresetCount(int* count) {
    if (!count) return E_POINTER;
    if (!entry_) return E_UNEXPECTED;
    *count = entry_->node->PresetCount();
    return S_OK;
}

HRESULT FilterWrapper::GetPresetName(int index, LPWSTR name, int length) {
    if (!entry_) return E_UNEXPECTED;
    return entry_->node->PresetName(index, name, length) ? S_OK : S_FALSE;
}

HRESULT FilterWrapper::SelectPreset(int index) {
    if (!entry_) return E_UNEXPECTED;
    return entry_->node->SelectPreset(index) ? S_OK : S_FALSE;
}

HRESULT FilterWrapper::GetCurrentPreset(int* index) {
    if (!index) return E_POINTER;
    if (!entry_) return E_UNEXPECTED;
    *index = entry_->node->CurrentPreset();
    return *index == -1 ? S_FALSE : S_OK;
}

HRESULT FilterWrapper::SavePreset(LPCWSTR name) { return entry_ ? entry_->node->SavePreset(name) : E_UNEXPECTED; }

HRESULT FilterWrapper::DeletePreset(LPCWSTR name) { return entry_ ? entry_->node->DeletePreset(name) : E_UNEXPECTED; }

HRESULT FilterWrapper::SetBypass(BOOL bypass) {
    if (!entry_) return E_UNEXPECTED;
    if (!entry_->node->Source()) return S_FALSE;
    entry_->node->Source()->SetBypass(bypass != FALSE);
    return S_OK;
}

HRESULT FilterWrapper::IsBypassed() {
    if (!entry_) return E_UNEXPECTED;
    const SourceProxy* source = entry_->node->Source();
    return source && source->IsBypassed() ? S_OK : S_FALSE;
}

HRESULT QvAudio_CreateFilterWrapper(IQvFilterWrapper** wrapper) {
    if (!wrapper) return E_POINTER;
    *wrapper = new FilterWrapper;
    return S_OK;
}
