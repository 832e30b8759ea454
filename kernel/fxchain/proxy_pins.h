#pragma once

#include <optional>

#include "kernel/fxchain/format_converter.h"
#include "platform/filters/media_type.h"

// The two ends between which an effect of a chain runs: one feeds its input, the other takes its output. To the effect
// both look like filters.

/// What an effect's neighbours tell the chain.
struct ChainHost {
    virtual void TakeOutput(IMediaSample& sample) = 0;  ///< of the last effect
    virtual void NoteFailure(HRESULT hr) = 0;
    virtual void OnBypassEnded() = 0;
    virtual IReferenceClock* Clock() = 0;

protected:
    ~ChainHost() = default;
};

/// Where buffers come from, and how many frames one has.
struct ChainBuffers {
    std::shared_ptr<ChainPool> pool;
    LONG frames = 0;

    ComPtr<ChainAllocator> AllocatorFor(const WAVEFORMATEX& format) const {
        return pool->MakeAllocator(frames * format.nBlockAlign, format.nBlockAlign);
    }
};

/// Frames of one of the kernel's own layouts, whose sizes fit together.
bool IsPlainSound(const WAVEFORMATEX& format);
MediaType SoundType(const WAVEFORMATEX& format);
/// The first pin of a filter in that direction.
HRESULT FindEffectPin(IBaseFilter& filter, PIN_DIRECTION direction, ComPtr<IPin>& pin);

/// What both ends answer alike: as filters nearly nothing.
template <typename... More>
class ProxyPin : public ComObject<IBaseFilter, IPin, More...> {
public:
    HRESULT GetClassID(CLSID* clsid) override {
        if (!clsid) return E_POINTER;
        *clsid = GUID_NULL;
        return S_OK;
    }
    HRESULT Stop() override { return E_NOTIMPL; }
    HRESULT Pause() override { return E_NOTIMPL; }
    HRESULT Run(REFERENCE_TIME) override { return E_NOTIMPL; }
    HRESULT GetState(DWORD, FILTER_STATE*) override { return E_NOTIMPL; }
    HRESULT SetSyncSource(IReferenceClock*) override { return E_NOTIMPL; }
    HRESULT GetSyncSource(IReferenceClock**) override { return E_NOTIMPL; }
    HRESULT EnumPins(IEnumPins**) override { return E_NOTIMPL; }
    HRESULT FindPin(LPCWSTR, IPin**) override { return E_NOTIMPL; }
    HRESULT QueryFilterInfo(FILTER_INFO*) override { return E_NOTIMPL; }
    HRESULT JoinFilterGraph(IFilterGraph*, LPCWSTR) override { return E_NOTIMPL; }
    HRESULT QueryVendorInfo(LPWSTR*) override { return E_NOTIMPL; }
    HRESULT QueryInternalConnections(IPin**, ULONG*) override { return E_NOTIMPL; }

protected:
    void* FindInterface(REFIID iid) override {
        if (iid == InterfaceId<IMediaFilter>) return static_cast<IBaseFilter*>(this);
        return ComObject<IBaseFilter, IPin, More...>::FindInterface(iid);
    }
};

class SourceProxy;

/// Takes what the effect puts out.
class InputProxy final : public ProxyPin<IMemInputPin> {
public:
    explicit InputProxy(ChainHost* host) : host_(host) {}

    /// Connects the effect's output. `chain` came in and `fed` is what the effect got of it; in a chain with variable
    /// output the effect says what it gives.
    HRESULT ConnectEffect(IBaseFilter& effect, const WAVEFORMATEX& chain, const WAVEFORMATEX& fed, bool isVariable,
                          const ChainBuffers& buffers);
    void DisconnectEffect();

    /// To the next effect, or with NULL to the chain's end.
    void Link(SourceProxy* next);
    void Unlink();

    /// In place of the effect's output, in the format that it was fed.
    void Bypass(IMediaSample& sample);
    void SetBypass(bool isBypassed) { isBypassed_ = isBypassed; }

    const WAVEFORMATEX& OwnFormat() const { return own_; }
    const WAVEFORMATEX& LeavingFormat() const { return leaving_; }
    std::optional<WAVEFORMATEX> ConversionTarget() const;
    std::optional<WAVEFORMATEX> LinkTarget() const;

    HRESULT Connect(IPin* receiver, const AM_MEDIA_TYPE* type) override;
    HRESULT ReceiveConnection(IPin* connector, const AM_MEDIA_TYPE* type) override;
    HRESULT Disconnect() override;
    HRESULT ConnectedTo(IPin** pin) override;
    HRESULT ConnectionMediaType(AM_MEDIA_TYPE* type) override;
    HRESULT QueryPinInfo(PIN_INFO* information) override;
    HRESULT QueryDirection(PIN_DIRECTION* direction) override;
    HRESULT QueryId(LPWSTR* id) override;
    HRESULT QueryAccept(const AM_MEDIA_TYPE* type) override;
    HRESULT EnumMediaTypes(IEnumMediaTypes** types) override;
    HRESULT EndOfStream() override;
    HRESULT BeginFlush() override;
    HRESULT EndFlush() override;
    HRESULT NewSegment(REFERENCE_TIME, REFERENCE_TIME, double) override { return S_OK; }

    HRESULT GetAllocator(IMemAllocator** allocator) override;
    HRESULT NotifyAllocator(IMemAllocator* allocator, BOOL readOnly) override;
    HRESULT GetAllocatorRequirements(ALLOCATOR_PROPERTIES* properties) override;
    HRESULT Receive(IMediaSample* sample) override;
    HRESULT ReceiveMultiple(IMediaSample** samples, LONG count, LONG* processed) override;
    HRESULT ReceiveCanBlock() override { return E_NOTIMPL; }

private:
    HRESULT PassOn(IMediaSample& sample);
    const WAVEFORMATEX& Target() const;
    /// An effect may change its format in the middle of the sound. What leaves its place stays as it was promised.
    HRESULT TakeNewFormat(IMediaSample& sample);
    void KeepNewFormat();

    ChainHost* const host_;
    WAVEFORMATEX fed_{};
    WAVEFORMATEX own_{};
    WAVEFORMATEX leaving_{};  ///< what leaves the effect's place in the chain
    ChainBuffers buffers_;
    ComPtr<IPin> peer_;
    ComPtr<IPin> output_;            ///< the effect's
    ComPtr<IMemAllocator> offered_;  ///< to the effect; conversions have allocators of their own
    SourceProxy* next_ = nullptr;    ///< while linked
    std::unique_ptr<FormatConverter> converter_;
    std::unique_ptr<FormatConverter> newConverter_;  ///< since the effect changed its format
    std::unique_ptr<FormatConverter> bypassConverter_;
    std::atomic<bool> isBypassed_ = false;
    std::atomic<bool> isFlushing_ = false;
};

/// Feeds the effect.
class SourceProxy final : public ProxyPin<> {
public:
    SourceProxy(ChainHost* host, ComPtr<InputProxy> sink) : host_(host), sink_(std::move(sink)) {}

    void SetUp(const WAVEFORMATEX& format, const ChainBuffers& buffers);
    /// From the chain, in the format of SetUp.
    HRESULT Deliver(IMediaSample& sample);
    /// In the effect's format.
    HRESULT Feed(IMediaSample& sample);

    void SetBypass(bool isBypassed);
    bool IsBypassed() const { return isBypassed_; }

    const WAVEFORMATEX& OwnFormat() const { return own_; }
    const WAVEFORMATEX& FedFormat() const { return negotiated_ ? *negotiated_ : own_; }
    const std::optional<WAVEFORMATEX>& Negotiated() const { return negotiated_; }
    IMemAllocator* Allocator() const { return allocator_.Get(); }

    HRESULT Connect(IPin* receiver, const AM_MEDIA_TYPE* type) override;
    HRESULT ReceiveConnection(IPin*, const AM_MEDIA_TYPE*) override { return E_NOTIMPL; }
    HRESULT Disconnect() override;
    HRESULT ConnectedTo(IPin**) override { return E_NOTIMPL; }
    HRESULT ConnectionMediaType(AM_MEDIA_TYPE*) override { return E_NOTIMPL; }
    HRESULT QueryPinInfo(PIN_INFO*) override { return E_NOTIMPL; }
    HRESULT QueryDirection(PIN_DIRECTION* direction) override;
    HRESULT QueryId(LPWSTR*) override { return E_NOTIMPL; }
    HRESULT QueryAccept(const AM_MEDIA_TYPE*) override { return S_OK; }
    HRESULT EnumMediaTypes(IEnumMediaTypes** types) override;
    HRESULT EndOfStream() override;
    HRESULT BeginFlush() override { return E_NOTIMPL; }
    HRESULT EndFlush() override { return E_NOTIMPL; }
    HRESULT NewSegment(REFERENCE_TIME, REFERENCE_TIME, double) override { return E_NOTIMPL; }

private:
    ChainHost* const host_;
    const ComPtr<InputProxy> sink_;
    WAVEFORMATEX own_{};
    std::optional<WAVEFORMATEX> negotiated_;
    ChainBuffers buffers_;
    ComPtr<IMemAllocator> allocator_;  ///< for the format that the effect is fed
    ComPtr<IPin> peer_;
    ComPtr<IMemInputPin> receiver_;
    std::unique_ptr<FormatConverter> converter_;
    std::atomic<bool> isBypassed_ = false;
};
