#pragma once

#include <mutex>
#include <optional>

#include "kernel/fxchain/filter_wrapper.h"

// The presets that every chain has.
constexpr int ChainPresetCount = 3;
std::u16string ChainPresetName(int id);

/// The chain itself. Sound goes in on one thread and may come out on those of its effects: whoever feeds an effect that
/// waits for its own thread must not hold what the output needs.
class ChainGraph final : public ComObject<IQvAudioGraph>, private ChainHost {
public:
    HRESULT GetClassID(CLSID* clsid) override;
    HRESULT IsDirty() override { return S_OK; }
    HRESULT Load(IStream* stream) override;
    HRESULT Save(IStream* stream, BOOL clearDirty) override;
    HRESULT GetSizeMax(ULONGLONG* size) override;
    HRESULT InitNew() override;
    HRESULT GetName(LPWSTR name) override;
    HRESULT GetAltName(LPWSTR name) override;
    HRESULT ShowChooser(HWND parent, IQvFilterWrapper** wrapper, DWORD_PTR reserved) override;
    HRESULT SaveToMemCallback(tQVGRAPHMEMORYCALLBACK callback, void* context, DWORD_PTR, DWORD_PTR) override;
    HRESULT SaveToMem(ChooserChain** chain) override;
    HRESULT LoadFromMem(const ChooserChain* chain) override;
    HRESULT ShowChainDialog(DWORD flags, HWND parent, HWND* dialog) override;
    HRESULT SetCallback(DWORD deliveryFlags, tQVGRAPHCALLBACK callback, void* context) override;
    HRESULT SetSyncSource(IReferenceClock* clock) override;
    HRESULT GetSyncSource(IReferenceClock** clock) override;
    HRESULT Connect() override;
    HRESULT Disconnect() override;
    HRESULT Run() override;
    HRESULT Pause() override;
    HRESULT Stop(BOOL sendEndOfStream) override;
    HRESULT SetInputFormat(const WAVEFORMATEX* format, BOOL variableOutput) override;
    HRESULT GetInputFormat(WAVEFORMATEX* format) override;
    HRESULT GetOutputFormat(WAVEFORMATEX* format) override;
    HRESULT SetProperty(DWORD id, const void* value) override;
    HRESULT GetProperty(DWORD id, void* value) override;
    HRESULT GetBuffer(BYTE** data, DWORD* bytes) override;
    HRESULT ReleaseBuffer(BYTE* data, IUnknown* cookie) override;
    HRESULT Deliver(BYTE* data, DWORD bytes, const LONGLONG* position, BOOL discontinuity) override;
    HRESULT Reserved(DWORD_PTR, void** out) override;
    HRESULT AddFilter(IBaseFilter* filter) override;
    HRESULT AddPlugIn(CLSID clsid, LPCWSTR name, IQvFilterWrapper** wrapper) override;
    HRESULT InsertPlugIn(CLSID clsid, LPCWSTR name, IQvFilterWrapper** wrapper, int position) override;
    HRESULT RemovePlugIn(IQvFilterWrapper* wrapper) override;
    HRESULT RemoveAll() override;
    HRESULT MovePlugIn(IQvFilterWrapper* wrapper, int delta) override;
    HRESULT SetBypassAll(BOOL bypass) override;
    HRESULT GetPresetCount(int* count) override;
    HRESULT GetPresetName(int id, LPWSTR name, UINT length) override;
    HRESULT SelectPreset(int id) override;
    HRESULT GetCurrentPreset(int* id) override;
    HRESULT GetPackageInfo(tQVFXPACKAGEINFO* information) override;
    HRESULT SetPackageInfo(const tQVFXPACKAGEINFO* information) override;
    HRESULT EnumPlugIns(IQvEnumFilterWrappers** enumerator) override;
    BOOL SetFailOnLoadError(BOOL fail) override { return std::exchange(failsOnLoadError_, fail); }
    BOOL SetReportLoadErrors(BOOL report) override { return std::exchange(reportsLoadErrors_, report); }

    bool IsConnected() const { return isConnected_; }
    /// The modeless dialog is gone.
    void OnDialogClosed();

private:
    /// The chain stands and is apart while it is changed, and afterwards as it was.
    class Change {
    public:
        explicit Change(ChainGraph& graph);
        ~Change();

    private:
        const std::lock_guard<Lock> guard_;
        ChainGraph& graph_;
        const bool wasRunning_;
        const bool wasConnected_;
    };

    ~ChainGraph() override;
    void* FindInterface(REFIID iid) override;

    void TakeOutput(IMediaSample& sample) override;
    void NoteFailure(HRESULT hr) override;
    void OnBypassEnded() override { isAllBypassed_ = FALSE; }
    IReferenceClock* Clock() override { return clock_.Get(); }

    HRESULT Rebuild();
    /// Connects every effect anew for the sound that it gets.
    HRESULT HookUpAll();
    HRESULT AddEntry(IBaseFilter* filter, CLSID clsid, LPCWSTR name, int position, IQvFilterWrapper** wrapper);
    HRESULT CreateEntry(CLSID clsid, LPCWSTR name, int position, IQvFilterWrapper** wrapper);
    void RemoveEntry(std::size_t index);
    void RemoveEntries();
    std::size_t IndexOf(IQvFilterWrapper* wrapper) const;
    HRESULT Send(ChainSample& sample);
    HRESULT DeliverCopies(const BYTE* data, DWORD bytes);
    void Tell(UINT event);
    LONG BufferFrames() const;
    HRESULT LoadEntry(class ChainReader& reader, bool hasBypass);

    DWORD version_ = 3;
    bool isConnected_ = false;
    bool isRunning_ = false;
    bool hasDialog_ = false;
    bool isLoaded_ = false;
    bool startsAnew_ = false;  ///< the next buffer is marked
    BOOL failsOnLoadError_ = TRUE;
    BOOL reportsLoadErrors_ = FALSE;
    bool defersRebuild_ = false;
    LONGLONG framesDelivered_ = 0;
    Lock lock_;        ///< for what goes in, and for changes
    Lock outputLock_;  ///< for what comes out, and the callback
    std::u16string name_;
    LONGLONG duration_ = 3000000;
    std::optional<WAVEFORMATEX> input_;
    WAVEFORMATEX output_{};
    std::shared_ptr<ChainPool> pool_;
    ComPtr<ChainAllocator> allocator_;
    std::vector<std::unique_ptr<ChainEntry>> entries_;
    int maximum_ = -1;
    DWORD deliveryFlags_ = 0;
    tQVGRAPHCALLBACK callback_ = nullptr;
    void* context_ = nullptr;
    BOOL isAllBypassed_ = FALSE;
    BOOL isVariable_ = FALSE;
    int currentPreset_ = -1;
    std::optional<tQVFXPACKAGEINFO> package_;
    ComPtr<IReferenceClock> clock_;
    HRESULT hookedUp_ = S_OK;              ///< the failure of an effect that takes none of the formats
    std::atomic<HRESULT> failure_ = S_OK;  ///< of an effect, since the start
};
