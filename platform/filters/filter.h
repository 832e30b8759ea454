#pragma once

#include <string>
#include <vector>

#include "platform/base/text.h"
#include "platform/filters/media_type.h"

// What all filters and their pins have in common.

/// Ends of connections. Pins live as long as their filters and count references there.
class Pin : public IPin {
public:
    Pin(IBaseFilter& filter, PIN_DIRECTION direction, std::u16string name)
        : filter_(filter), direction_(direction), name_(std::move(name)) {}
    Pin(const Pin&) = delete;
    Pin& operator=(const Pin&) = delete;

    HRESULT QueryInterface(REFIID iid, void** object) override;
    ULONG AddRef() override { return filter_.AddRef(); }
    ULONG Release() override { return filter_.Release(); }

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
    HRESULT QueryInternalConnections(IPin**, ULONG*) override { return E_NOTIMPL; }
    HRESULT EndOfStream() override { return S_OK; }
    HRESULT BeginFlush() override { return S_OK; }
    HRESULT EndFlush() override { return S_OK; }
    HRESULT NewSegment(REFERENCE_TIME, REFERENCE_TIME, double) override { return S_OK; }

protected:
    ~Pin() = default;

    /// Pins with further interfaces extend this.
    virtual void* FindInterface(REFIID iid) { return iid == IID_IUnknown || iid == InterfaceId<IPin> ? this : nullptr; }
    /// What an output pin gives, best first.
    virtual std::vector<MediaType> Types() { return {}; }
    /// For input pins: whether they take it.
    virtual HRESULT CheckType(const AM_MEDIA_TYPE&) { return VFW_E_TYPE_NOT_ACCEPTED; }
    /// For input pins: before a connection is made, and a chance to refuse it.
    virtual HRESULT BeginConnection(IPin&) { return S_OK; }
    virtual void EndConnection() {}

    IPin* Peer() const { return peer_.Get(); }
    const MediaType& Type() const { return type_; }
    void Attach(IPin& peer, const AM_MEDIA_TYPE& type);
    void Detach();

private:
    IBaseFilter& filter_;
    const PIN_DIRECTION direction_;
    const std::u16string name_;
    ComPtr<IPin> peer_;
    MediaType type_;
};

/// In task memory.
LPWSTR CopiedText(std::u16string_view text);
HRESULT MakePinEnumerator(std::vector<ComPtr<IPin>> pins, IEnumPins** out);

/// Several samples for a pin that works on single ones.
HRESULT ReceiveEach(IMemInputPin& pin, IMediaSample** samples, LONG count, LONG* processed);

/// A filter with whatever further interfaces it has.
template <typename... More>
class Filter : public ComObject<IBaseFilter, More...> {
public:
    HRESULT Stop() override { return S_OK; }
    HRESULT Pause() override { return S_OK; }
    HRESULT Run(REFERENCE_TIME) override { return S_OK; }
    HRESULT GetClassID(CLSID*) override { return E_NOTIMPL; }
    HRESULT GetState(DWORD, FILTER_STATE*) override { return E_NOTIMPL; }
    /// The clock is held and never read: nothing here waits for a time.
    HRESULT SetSyncSource(IReferenceClock* clock) override {
        clock_ = ComPtr(clock);
        return S_OK;
    }
    HRESULT GetSyncSource(IReferenceClock** clock) override {
        if (!clock) return E_POINTER;
        *clock = ComPtr(clock_).Detach();
        return S_OK;
    }
    HRESULT EnumPins(IEnumPins** pins) override {
        std::vector<ComPtr<IPin>> list;
        for (IPin* pin : Pins()) list.emplace_back(pin);
        return MakePinEnumerator(std::move(list), pins);
    }
    HRESULT FindPin(LPCWSTR id, IPin** found) override {
        if (!id || !found) return E_POINTER;
        *found = nullptr;
        for (IPin* pin : Pins()) {
            LPWSTR own = nullptr;
            const bool isIt = pin->QueryId(&own) == S_OK && std::u16string_view(own) == id;
            CoTaskMemFree(own);
            if (!isIt) continue;
            *found = ComPtr(pin).Detach();
            return S_OK;
        }
        return VFW_E_NOT_FOUND;
    }
    HRESULT QueryFilterInfo(FILTER_INFO* information) override {
        lstrcpynW(information->achName, name_.c_str(), std::size(information->achName));
        information->pGraph = ComPtr(graph_).Detach();
        return S_OK;
    }
    HRESULT JoinFilterGraph(IFilterGraph* graph, LPCWSTR name) override {
        graph_ = graph;
        name_ = name ? name : u"";
        return S_OK;
    }
    HRESULT QueryVendorInfo(LPWSTR*) override { return E_NOTIMPL; }

protected:
    void* FindInterface(REFIID iid) override {
        const bool isInherited = iid == InterfaceId<IMediaFilter> || iid == InterfaceId<IPersist>;
        return isInherited ? static_cast<IBaseFilter*>(this) : ComObject<IBaseFilter, More...>::FindInterface(iid);
    }
    virtual std::vector<IPin*> Pins() = 0;
    IFilterGraph* Graph() const { return graph_; }

private:
    ComPtr<IReferenceClock> clock_;
    IFilterGraph* graph_ = nullptr;  ///< holds this filter, so there is no reference
    std::u16string name_;
};

/// Makes a class of the layer known for as long as the process lives.
template <typename Object>
bool RegisterFilterClass(REFCLSID clsid) {
    static auto* factory = new ClassFactory<Object>;
    RegisterLayerClass(clsid, factory);
    return true;
}
