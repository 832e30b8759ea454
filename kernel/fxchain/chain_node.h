#pragma once

#include <string>
#include <vector>

#include "kernel/fxchain/audio_graph.h"
#include "kernel/fxchain/effect_interfaces.h"
#include "kernel/fxchain/proxy_pins.h"

/// One effect between its two proxies. To the effect it is the graph that it joined.
class ChainNode final : public ComObject<IFilterGraph> {
public:
    /// Without a host it only gives access to the effect's presets and pages.
    explicit ChainNode(ChainHost* host);

    HRESULT AddFilter(IBaseFilter* filter, LPCWSTR name) override;
    HRESULT RemoveFilter(IBaseFilter* filter) override;
    HRESULT EnumFilters(IEnumFilters** filters) override;
    HRESULT FindFilterByName(LPCWSTR, IBaseFilter**) override { return E_NOTIMPL; }
    HRESULT ConnectDirect(IPin*, IPin*, const AM_MEDIA_TYPE*) override { return E_NOTIMPL; }
    HRESULT Reconnect(IPin*) override { return S_OK; }
    HRESULT Disconnect(IPin*) override { return E_NOTIMPL; }
    HRESULT SetDefaultSyncSource() override { return E_NOTIMPL; }

    /// Connects the effect for sound of a format; `format` becomes that of what leaves it. The failure of an effect
    /// that can't work on any format near it.
    HRESULT HookUp(WAVEFORMATEX& format, bool isVariable, const ChainBuffers& buffers);
    void Unhook();
    void LinkTo(ChainNode* next);
    void Unlink();
    HRESULT Run();
    HRESULT Pause();
    void Stop();
    void RemoveEffect();

    IBaseFilter* Effect() const { return effect_.Get(); }
    IPersistStream* Persistence() const { return persistence_.Get(); }
    SourceProxy* Source() const { return source_.Get(); }
    InputProxy* Sink() const { return sink_.Get(); }
    const std::u16string& FilterName() const { return name_; }
    void SetSyncSource(IReferenceClock* clock);

    // The effect's own presets come first, then the user's.
    int PresetCount();
    bool PresetName(int index, LPWSTR name, int length);
    bool SelectPreset(int index);
    int CurrentPreset() const { return preset_; }
    void SetCurrentPreset(int index) { preset_ = index; }
    HRESULT SavePreset(LPCWSTR name);
    HRESULT DeletePreset(LPCWSTR name);

    std::vector<FxPageInfo>& Pages();
    bool ActivatePage(HWND parent, POINT origin, std::size_t index);

private:
    ~ChainNode() override;
    int OwnPresetCount();
    HRESULT CheckPresetName(LPCWSTR name, std::string& plain);
    void FreePages();

    ChainHost* const host_;
    ComPtr<InputProxy> sink_;
    ComPtr<SourceProxy> source_;
    ComPtr<IBaseFilter> effect_;
    ComPtr<IPin> input_;
    ComPtr<IQvPlugInPresets> presets_;
    ComPtr<IPersistStream> persistence_;
    std::u16string name_;
    int preset_ = -1;
    bool isHooked_ = false;
    bool hasPages_ = false;
    std::vector<FxPageInfo> pages_;
};
