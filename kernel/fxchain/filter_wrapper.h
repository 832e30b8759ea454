#pragma once

#include "kernel/fxchain/chain_node.h"

class FilterWrapper;

/// An effect's place in a chain.
struct ChainEntry {
    CLSID classId{};
    std::u16string name;  ///< under which it was added
    int index = 0;        ///< how many there were when it was made
    ComPtr<ChainNode> node;
    ComPtr<FilterWrapper> wrapper;
};

/// Speaks for an entry as long as there is one.
class FilterWrapper final : public ComObject<IQvFilterWrapper> {
public:
    explicit FilterWrapper(ChainEntry* entry = nullptr) : entry_(entry) {}

    /// Its chain lets go of it.
    void LeaveEntry() { entry_ = nullptr; }
    ChainEntry* Entry() const { return entry_; }

    HRESULT Attach(IBaseFilter* filter) override;
    HRESULT QueryPlugIn(REFIID iid, void** object) override;
    HRESULT GetCLSID(CLSID* clsid) override;
    HRESULT Reserved1(DWORD_PTR, DWORD_PTR) override { return E_NOTIMPL; }
    HRESULT Reserved2(DWORD_PTR, DWORD_PTR) override { return E_NOTIMPL; }
    HRESULT GetInfo(DWORD id, void* out) override;
    HRESULT SetInfo(DWORD id, const void* value) override;
    HRESULT GetName(LPWSTR name) override;
    HRESULT Reserved3(DWORD_PTR, DWORD_PTR) override { return E_NOTIMPL; }
    HRESULT GetPropertyPages(FxPageInfo** pages, int* count) override;
    HRESULT GetPresetCount(int* count) override;
    HRESULT GetPresetName(int index, LPWSTR name, int length) override;
    HRESULT SelectPreset(int index) override;
    HRESULT GetCurrentPreset(int* index) override;
    HRESULT SavePreset(LPCWSTR name) override;
    HRESULT DeletePreset(LPCWSTR name) override;
    HRESULT SetBypass(BOOL bypass) override;
    HRESULT IsBypassed() override;

    /// Shows the page, or hides it, as its record says.
    bool ActivatePage(HWND parent, POINT origin, std::size_t index);
    /// All pages, inside another window. They end with it, or by their own buttons.
    HWND ShowPages(HWND parent);

private:
    ChainEntry* entry_;
    std::unique_ptr<ChainEntry> own_;  ///< of an effect in no chain
};
