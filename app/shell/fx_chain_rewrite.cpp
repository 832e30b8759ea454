#include "app/shell/fx_chain_rewrite.h"

#include <algorithm>

#include "app/conversion/script_document.h"
#include "kernel/fxchain/audio_graph.h"
#include "platform/base/text.h"

namespace {

constexpr int NameLength = 260;

using State = std::vector<BYTE>;

/// Empty when the effect can't tell it.
State SaveState(IPersistStream& effect) {
    ComPtr<IStream> stream;
    ULONGLONG size = 0;
    ULONG read = 0;
    if (FAILED(CreateStreamOnHGlobal(nullptr, TRUE, stream.Out())) || FAILED(effect.Save(stream.Get(), FALSE)) ||
        FAILED(stream->Seek(0, STREAM_SEEK_CUR, &size)))
        return {};
    State state(size);
    stream->Seek(0, STREAM_SEEK_SET, nullptr);
    stream->Read(state.data(), static_cast<ULONG>(size), &read);
    return state;
}

void LoadState(IPersistStream& effect, const State& state) {
    ComPtr<IStream> stream;
    if (FAILED(CreateStreamOnHGlobal(nullptr, TRUE, stream.Out()))) return;
    stream->Write(state.data(), static_cast<ULONG>(state.size()), nullptr);
    stream->Seek(0, STREAM_SEEK_SET, nullptr);
    effect.Load(stream.Get());
}

/// The preset that gives the effect the settings that it has; empty for none. The first one only stands for what the
/// effect begins with.
std::string PresetNameOf(IQvFilterWrapper& effect) {
    ComPtr<IPersistStream> settings;
    int count = 0;
    if (effect.GetPresetCount(&count) != S_OK || count < 2 ||
        FAILED(effect.QueryPlugIn(IID_IPersistStream, settings.OutVoid())))
        return {};
    const State state = SaveState(*settings.Get());
    if (state.empty()) return {};
    std::string found;
    for (int i = 1; i < count && found.empty(); ++i) {
        WCHAR name[NameLength]{};
        if (effect.SelectPreset(i) == S_OK && SaveState(*settings.Get()) == state &&
            effect.GetPresetName(i, name, NameLength) == S_OK)
            found = FromWide(name);
    }
    LoadState(*settings.Get(), state);
    return found;
}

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
                                         PresetNameOf(*effect.Get()).c_str());
        if (hr != S_OK) return FAILED(hr) ? hr : E_FAIL;
    }
    graph.RemoveAll();
    Script_Lock(chain.document, TRUE);
    chain.entries.swap(taken.entries);
    Script_Unlock(chain.document, TRUE);
    return S_OK;
}

}  // namespace

HRESULT FxChain_EditAll(HWND owner, FxChain& chain) {
    const std::vector<FxCopy> before = FxChain_Copy(&chain);
    ComPtr<IQvAudioGraph> graph;
    HRESULT hr = MakeGraph(chain, graph);
    if (FAILED(hr)) return hr;
    graph->ShowChooser(owner, nullptr, 0);
    hr = TakeEntries(*graph.Get(), chain);
    if (FAILED(hr)) return hr;
    return FxChain_Copy(&chain) == before ? S_FALSE : S_OK;
}

HRESULT FxChain_EditEntry(HWND owner, FxChain& chain, int index) {
    const auto place = static_cast<std::size_t>(index);
    if (index < 0 || place >= chain.entries.size()) return S_FALSE;
    const std::vector<FxCopy> before = FxChain_Copy(&chain);
    const FxChain single{chain.document, {chain.entries[place]}};
    ComPtr<IQvAudioGraph> graph;
    ComPtr<IQvEnumFilterWrappers> effects;
    ComPtr<IQvFilterWrapper> effect;
    HRESULT hr = MakeGraph(single, graph);
    if (SUCCEEDED(hr)) hr = graph->ShowChainDialog(0, owner, nullptr);
    if (SUCCEEDED(hr)) hr = graph->EnumPlugIns(effects.Out());
    if (FAILED(hr) || effects->Next(1, effect.Out(), nullptr) != S_OK) return hr;
    chain.entries[place].name = PresetNameOf(*effect.Get());
    FxChain_SetPluginBypass(&chain, index, effect->IsBypassed() == S_OK);
    effect.Reset();
    graph->RemoveAll();
    return FxChain_Copy(&chain) == before ? S_FALSE : S_OK;
}
