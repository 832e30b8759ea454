#include "app/shell/effects/chain_rewrite.h"

#include "app/conversion/script/script_document.h"
#include "app/shell/chooser/dialog.h"
#include "app/shell/effects/guard.h"
#include "app/shell/effects/presets.h"

namespace {

/// Without rebuilding anything for each effect that joins.
HRESULT MakeGraph(const FxChain& chain, ComPtr<IQvAudioGraph>& graph) {
    constexpr BOOL Defers = TRUE;
    constexpr int Maximum = FXCHAIN_MAXIMUM;
    const WAVEFORMATEX format{WAVE_FORMAT_PCM, 2, 44100, 176400, 4, 16, 0};
    HRESULT hr = QvAudio_CreateGraphObject(graph.Out());
    if (FAILED(hr)) return hr;
    graph->SetProperty(QVGRAPHPROPERTY_DEFERREBUILD, &Defers);
    graph->SetProperty(QVGRAPHPROPERTY_MAXIMUM, &Maximum);
    hr = graph->SetInputFormat(&format, TRUE);
    for (int i = 0; SUCCEEDED(hr) && i < static_cast<int>(chain.entries.size()); ++i)
        hr = graph->AddFilter(FxChain_GetPluginFilter(&chain, i).Get());
    ComPtr<IQvEnumFilterWrappers> effects;
    if (SUCCEEDED(hr)) hr = graph->EnumPlugIns(effects.Out());
    if (FAILED(hr)) return hr;
    int index = 0;
    for (ComPtr<IQvFilterWrapper> effect; effects->Next(1, effect.Out(), nullptr) == S_OK; ++index)
        effect->SetBypass(FxChain_IsPluginBypassed(&chain, index));
    return S_OK;
}

/// All or nothing.
HRESULT TakeEntries(IQvAudioGraph& graph, FxChain& chain) {
    FxChain taken{chain.document, {}};
    ComPtr<IQvEnumFilterWrappers> effects;
    HRESULT hr = graph.EnumPlugIns(effects.Out());
    if (FAILED(hr)) return hr;
    for (ComPtr<IQvFilterWrapper> effect; effects->Next(1, effect.Out(), nullptr) == S_OK;) {
        ComPtr<IBaseFilter> filter;
        CLSID clsid{};
        hr = effect->QueryPlugIn(InterfaceId<IBaseFilter>, filter.OutVoid());
        if (SUCCEEDED(hr)) hr = effect->GetCLSID(&clsid);
        if (SUCCEEDED(hr))
            hr = FxChain_AddPluginObject(chain.document, &taken, filter.Get(), clsid, effect->IsBypassed() == S_OK,
                                         FxPreset_Find(*effect.Get()).c_str());
        if (hr != S_OK) return FAILED(hr) ? hr : E_FAIL;
    }
    Script_Lock(chain.document, TRUE);
    chain.entries.swap(taken.entries);
    chain.missing.clear();
    Script_Unlock(chain.document, TRUE);
    return S_OK;
}

}  // namespace

HRESULT FxChain_EditAll(HWND owner, FxChain& chain, int* selected) {
    ComPtr<IQvAudioGraph> graph;
    HRESULT hr = guarded(FxGuard, [&] { return MakeGraph(chain, graph); });
    ChooserRequest request{owner, graph.Get(), selected};
    if (SUCCEEDED(hr)) hr = graph->SaveToMemCallback(PlugInChooser_RunForGraph, &request, 0, 0);
    if (hr == S_OK) hr = guarded(FxGuard, [&] { return TakeEntries(*graph.Get(), chain); });
    IQvAudioGraph* const done = graph.Detach();
    if (done) guarded(FxGuard, [done] { return done->Release(), S_OK; });
    if (FAILED(hr)) QvErrorHandler_MsgBox(owner, MB_ICONEXCLAMATION, nullptr, hr, nullptr, FALSE);
    return hr;
}
