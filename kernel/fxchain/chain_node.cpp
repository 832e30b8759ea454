#include "kernel/fxchain/chain_node.h"

#include "kernel/fxchain/enumerators.h"
#include "kernel/fxchain/filter_presets.h"
#include "kernel/runtime/strings.h"
#include "platform/base/text.h"
#include "platform/window/window.h"

namespace {

constexpr UINT UntitledText = 4281;
constexpr int PresetNameLength = 256;

std::string Untitled() { return KernelText(UntitledText); }

void CopyName(std::u16string_view name, LPWSTR out, int length) {
    if (length > 0) lstrcpynW(out, std::u16string(name).c_str(), length);
}

}  // namespace

ChainNode::ChainNode(ChainHost* host) : host_(host) {
    if (!host) return;
    sink_ = ComPtr<InputProxy>::Adopt(new InputProxy(host));
    source_ = ComPtr<SourceProxy>::Adopt(new SourceProxy(host, sink_));
}

ChainNode::~ChainNode() {
    FreePages();
    RemoveEffect();
}

HRESULT ChainNode::AddFilter(IBaseFilter* filter, LPCWSTR name) {
    if (!filter) return E_POINTER;
    HRESULT hr = filter->JoinFilterGraph(this, name);
    if (FAILED(hr)) return hr;
    hr = FindEffectPin(*filter, PINDIR_INPUT, input_);
    persistence_ = ComPtr(filter).As<IPersistStream>();
    if (hr == S_OK && !persistence_) hr = E_NOINTERFACE;
    if (hr != S_OK) {
        filter->JoinFilterGraph(nullptr, nullptr);
        input_.Reset();
        persistence_.Reset();
        return hr;
    }
    effect_ = ComPtr(filter);
    presets_ = effect_.As<IQvPlugInPresets>();
    if (host_ && host_->Clock()) filter->SetSyncSource(host_->Clock());
    FILTER_INFO information{};
    if (SUCCEEDED(filter->QueryFilterInfo(&information))) {
        if (information.pGraph) information.pGraph->Release();
        name_ = information.achName;
    }
    return S_OK;
}

HRESULT ChainNode::RemoveFilter(IBaseFilter* filter) {
    if (!filter || filter != effect_.Get()) return S_FALSE;
    RemoveEffect();
    return S_OK;
}

void ChainNode::RemoveEffect() {
    if (!effect_) return;
    Unhook();
    input_.Reset();
    presets_.Reset();
    persistence_.Reset();
    // Whatever it does now, it is gone from here.
    const ComPtr<IBaseFilter> effect = std::exchange(effect_, nullptr);
    effect->SetSyncSource(nullptr);
    effect->JoinFilterGraph(nullptr, nullptr);
}

HRESULT ChainNode::EnumFilters(IEnumFilters** filters) {
    if (!filters) return E_POINTER;
    std::vector<ComPtr<IBaseFilter>> list;
    if (effect_) list.push_back(effect_);
    *filters = new ChainEnumerator<IEnumFilters, IBaseFilter*, ComPtr<IBaseFilter>>(std::move(list));
    return S_OK;
}

void ChainNode::SetSyncSource(IReferenceClock* clock) {
    if (effect_) effect_->SetSyncSource(clock);
}

// In the chain

HRESULT ChainNode::HookUp(WAVEFORMATEX& format, bool isVariable, const ChainBuffers& buffers) {
    if (!effect_ || !source_) return E_UNEXPECTED;
    Unhook();
    source_->SetUp(format, buffers);
    HRESULT hr = source_->Connect(input_.Get(), nullptr);
    if (hr != S_OK) return FAILED(hr) ? hr : VFW_E_NO_ACCEPTABLE_TYPES;
    hr = sink_->ConnectEffect(*effect_.Get(), format, source_->FedFormat(), isVariable, buffers);
    if (SUCCEEDED(hr)) {
        const auto receiver = input_.As<IMemInputPin>();
        hr = receiver->NotifyAllocator(source_->Allocator(), FALSE);
        if (FAILED(hr)) sink_->DisconnectEffect();
    }
    if (FAILED(hr)) {
        source_->Disconnect();
        return hr;
    }
    isHooked_ = true;
    format = sink_->LeavingFormat();
    return S_OK;
}

void ChainNode::Unhook() {
    if (!isHooked_) return;
    isHooked_ = false;
    sink_->DisconnectEffect();
    source_->Disconnect();
}

void ChainNode::LinkTo(ChainNode* next) {
    if (sink_) sink_->Link(next ? next->Source() : nullptr);
}

void ChainNode::Unlink() {
    if (sink_) sink_->Unlink();
}

HRESULT ChainNode::Run() { return effect_ ? effect_->Run(0) : S_OK; }

HRESULT ChainNode::Pause() { return effect_ ? effect_->Pause() : S_OK; }

void ChainNode::Stop() {
    if (effect_) effect_->Stop();
}

// Presets

int ChainNode::OwnPresetCount() {
    int count = 0;
    for (WCHAR name[PresetNameLength]; presets_ && SUCCEEDED(presets_->GetName(count, name, PresetNameLength));)
        ++count;
    return count;
}

int ChainNode::PresetCount() {
    if (!persistence_) return 0;
    const int own = OwnPresetCount();
    DWORD stored = 0;
    if (QvDSFilter_GetPresetCount(persistence_.Get(), &stored, FALSE) != S_OK) stored = 0;
    if (own + static_cast<int>(stored) > 0) return own + static_cast<int>(stored);
    return QvDSFilter_SavePreset(persistence_.Get(), Untitled().c_str(), FALSE) == S_OK ? 1 : 0;
}

bool ChainNode::PresetName(int index, LPWSTR name, int length) {
    if (!name || length <= 0 || index < 0 || !persistence_) return false;
    const int own = OwnPresetCount();
    if (index < own) {
        if (index > 0) return SUCCEEDED(presets_->GetName(index, name, length));
        CopyName(ToWide(Untitled().c_str()), name, length);
        return true;
    }
    char stored[PresetNameLength] = "";
    DWORD size = sizeof stored, count = 0;
    const auto place = static_cast<DWORD>(index - own);
    if (QvDSFilter_GetPresetCount(persistence_.Get(), &count, FALSE) != S_OK || place >= count) return false;
    if (QvDSFilter_GetPresetName(persistence_.Get(), place, stored, &size, FALSE) != S_OK) return false;
    CopyName(ToWide(stored), name, length);
    return true;
}

bool ChainNode::SelectPreset(int index) {
    if (index < 0 || !persistence_) return false;
    if (index < OwnPresetCount()) {
        preset_ = index;
        return SUCCEEDED(presets_->Select(index));
    }
    WCHAR name[PresetNameLength];
    if (!PresetName(index, name, PresetNameLength)) return false;
    preset_ = index;
    return SUCCEEDED(QvDSFilter_LoadPreset(persistence_.Get(), FromWide(name).c_str(), FALSE));
}

/// The effect's own presets, and the one for what has no name, aren't the user's.
HRESULT ChainNode::CheckPresetName(LPCWSTR name, std::string& plain) {
    if (!name || !*name || !persistence_) return S_FALSE;
    plain = FromWide(name);
    if (plain == Untitled()) return E_ACCESSDENIED;
    const int own = OwnPresetCount();
    for (int i = 0; i < own; ++i) {
        WCHAR known[PresetNameLength] = u"";
        if (SUCCEEDED(presets_->GetName(i, known, PresetNameLength)) && std::u16string_view(known) == name)
            return E_ACCESSDENIED;
    }
    return S_OK;
}

HRESULT ChainNode::SavePreset(LPCWSTR name) {
    std::string plain;
    const HRESULT hr = CheckPresetName(name, plain);
    return hr == S_OK ? QvDSFilter_SavePreset(persistence_.Get(), plain.c_str(), FALSE) : hr;
}

HRESULT ChainNode::DeletePreset(LPCWSTR name) {
    std::string plain;
    const HRESULT hr = CheckPresetName(name, plain);
    return hr == S_OK ? QvDSFilter_DeletePreset(persistence_.Get(), plain.c_str(), FALSE) : hr;
}

// Pages

std::vector<FxPageInfo>& ChainNode::Pages() {
    if (std::exchange(hasPages_, true)) return pages_;
    const auto specify = effect_.As<ISpecifyPropertyPages>();
    CAUUID classes{};
    if (!specify || FAILED(specify->GetPages(&classes))) return pages_;
    for (ULONG i = 0; i < classes.cElems; ++i) {
        FxPageInfo page{};
        page.classId = classes.pElems[i];
        page.index = -1;
        page.plugIn = effect_.Get();
        ComPtr<IPropertyPage> made;
        if (FAILED(CoCreateInstance(page.classId, nullptr, CLSCTX_INPROC_SERVER, IID_IPropertyPage, made.OutVoid())))
            break;
        const auto site = ComPtr<PageSite>::Adopt(new PageSite);
        IUnknown* object = effect_.Get();
        made->SetPageSite(site.Get());
        made->SetObjects(1, &object);
        page.information.cb = sizeof page.information;
        made->GetPageInfo(&page.information);
        made->SetObjects(0, nullptr);
        made->SetPageSite(nullptr);
        pages_.push_back(page);
    }
    CoTaskMemFree(classes.pElems);
    return pages_;
}

/// Shows a page, or hides it when its record says so.
bool ChainNode::ActivatePage(HWND parent, POINT origin, std::size_t index) {
    if (index >= Pages().size()) return false;
    FxPageInfo& page = pages_[index];
    if (!page.isShown) {
        if (!page.page) return false;
        page.isActive = FALSE;
        return SUCCEEDED(page.page->Deactivate());
    }
    if (!page.page) {
        ComPtr<IPropertyPage> made;
        if (FAILED(CoCreateInstance(page.classId, nullptr, CLSCTX_INPROC_SERVER, IID_IPropertyPage, made.OutVoid())))
            return false;
        page.site = new PageSite;
        made->SetPageSite(page.site);
        made->SetObjects(1, &page.plugIn);
        page.page = made.Detach();
    }
    const SIZE size = page.information.size;
    const RECT place{origin.x, origin.y, origin.x + size.cx, origin.y + size.cy};
    if (FAILED(page.page->Activate(parent, &place, FALSE))) return false;
    page.isActive = TRUE;
    page.index = static_cast<int>(index);
    return SUCCEEDED(page.page->Show(SW_SHOW));
}

void ChainNode::FreePages() {
    for (FxPageInfo& page : pages_) {
        if (page.page) {
            if (page.isActive) page.page->Deactivate();
            page.page->SetObjects(0, nullptr);
            page.page->SetPageSite(nullptr);
            page.page->Release();
        }
        if (page.site) page.site->Release();
        for (LPWSTR text : {page.information.pszTitle, page.information.pszDocString, page.information.pszHelpFile})
            CoTaskMemFree(text);
    }
    pages_.clear();
}
