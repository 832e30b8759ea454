#pragma once

#include <atomic>

#include "platform/base/sync.h"
#include "platform/filters/allocator.h"
#include "platform/filters/filter.h"

// Effects: filters with one input and one output that work on each sample as it comes, on the thread that brings it.

class TransformFilter;

/// What both pins have in common. Connections change only while the filter is stopped.
class TransformPin : public Pin {
public:
    TransformPin(TransformFilter& filter, PIN_DIRECTION direction, std::u16string name);
    virtual ~TransformPin() = default;

    /// With a major and a format type exactly that type is tried; else what either side offers and fits.
    HRESULT Connect(IPin* receiver, const AM_MEDIA_TYPE* type) override;
    HRESULT ReceiveConnection(IPin* connector, const AM_MEDIA_TYPE* type) override;
    HRESULT Disconnect() override;
    HRESULT QueryId(LPWSTR* id) override;
    HRESULT QueryAccept(const AM_MEDIA_TYPE* type) override;

    bool IsConnected() const { return Peer() != nullptr; }
    IPin* ConnectedPin() const { return Peer(); }
    const MediaType& CurrentType() const { return Type(); }

    virtual HRESULT CheckMediaType(const AM_MEDIA_TYPE& type) = 0;
    /// The filter begins or ends to stream.
    virtual HRESULT Activate() { return S_OK; }
    virtual HRESULT Inactivate() { return S_OK; }

protected:
    /// The last step of a connection, and a last chance to refuse it.
    virtual HRESULT CompleteConnect(IPin& peer);
    HRESULT TryType(IPin& receiver, const AM_MEDIA_TYPE& type);

    TransformFilter& filter_;
    const PIN_DIRECTION direction_;

private:
    HRESULT TryTypesOf(IPin& owner, IPin& receiver, const AM_MEDIA_TYPE* wanted);
};

class TransformInputPin : public TransformPin, public IMemInputPin {
public:
    explicit TransformInputPin(TransformFilter& filter) : TransformPin(filter, PINDIR_INPUT, u"Input") {}

    HRESULT QueryInterface(REFIID iid, void** object) override { return Pin::QueryInterface(iid, object); }
    ULONG AddRef() override { return Pin::AddRef(); }
    ULONG Release() override { return Pin::Release(); }

    HRESULT CheckMediaType(const AM_MEDIA_TYPE& type) override;
    HRESULT EndOfStream() override;
    HRESULT BeginFlush() override;
    HRESULT EndFlush() override;
    HRESULT NewSegment(REFERENCE_TIME start, REFERENCE_TIME stop, double rate) override;

    HRESULT GetAllocator(IMemAllocator** allocator) override;
    HRESULT NotifyAllocator(IMemAllocator* allocator, BOOL readOnly) override;
    HRESULT GetAllocatorRequirements(ALLOCATOR_PROPERTIES*) override { return E_NOTIMPL; }
    HRESULT Receive(IMediaSample* sample) override;
    HRESULT ReceiveMultiple(IMediaSample** samples, LONG count, LONG* processed) override {
        return ReceiveEach(*this, samples, count, processed);
    }
    HRESULT ReceiveCanBlock() override { return S_OK; }

    HRESULT Activate() override;
    HRESULT Inactivate() override;
    IMemAllocator* Allocator() const { return allocator_.Get(); }

protected:
    void* FindInterface(REFIID iid) override {
        return iid == InterfaceId<IMemInputPin> ? static_cast<IMemInputPin*>(this) : TransformPin::FindInterface(iid);
    }
    void EndConnection() override { allocator_.Reset(); }

private:
    ComPtr<IMemAllocator> allocator_;  ///< of the samples that come
    std::atomic<bool> isActive_ = false;
    std::atomic<bool> isFlushing_ = false;
};

class TransformOutputPin : public TransformPin {
public:
    explicit TransformOutputPin(TransformFilter& filter) : TransformPin(filter, PINDIR_OUTPUT, u"Output") {}

    HRESULT CheckMediaType(const AM_MEDIA_TYPE& type) override;
    HRESULT EnumMediaTypes(IEnumMediaTypes** types) override;

    HRESULT GetDeliveryBuffer(IMediaSample** sample, const REFERENCE_TIME* start, const REFERENCE_TIME* end);
    HRESULT Deliver(IMediaSample& sample);

    HRESULT Activate() override;
    HRESULT Inactivate() override;
    IMemInputPin* Receiver() const { return receiver_.Get(); }

protected:
    HRESULT CompleteConnect(IPin& peer) override;
    void EndConnection() override;
    /// Settles with the other side whose memory the samples are in.
    virtual HRESULT DecideAllocator(IMemInputPin& receiver, ComPtr<IMemAllocator>& allocator);

private:
    ComPtr<IMemInputPin> receiver_;
    ComPtr<IMemAllocator> allocator_;
};

/// An effect whose output has samples and a type of its own. What effects override has the names and the meaning that
/// they know.
class TransformFilter : public Filter<> {
public:
    explicit TransformFilter(REFCLSID clsid) : clsid_(clsid) {}

    HRESULT GetClassID(CLSID* clsid) override;
    HRESULT GetState(DWORD milliseconds, FILTER_STATE* state) override;
    HRESULT Pause() override;  ///< leaves Stopped
    HRESULT Run(REFERENCE_TIME start) override;
    HRESULT Stop() override;  ///< nothing when it is stopped already

    virtual const FILTERSETUP* GetSetupData() { return nullptr; }

    virtual HRESULT CheckInputType(const AM_MEDIA_TYPE& type) = 0;
    virtual HRESULT CheckTransform(const AM_MEDIA_TYPE& input, const AM_MEDIA_TYPE& output) = 0;
    /// The output's types, best first. VFW_S_NO_MORE_ITEMS behind the last.
    virtual HRESULT GetMediaType(int position, MediaType* type) = 0;
    virtual HRESULT DecideBufferSize(IMemAllocator& allocator, ALLOCATOR_PROPERTIES& request) = 0;
    virtual HRESULT SetMediaType(PIN_DIRECTION, const AM_MEDIA_TYPE&) { return S_OK; }
    virtual HRESULT CompleteConnect(PIN_DIRECTION, IPin&) { return S_OK; }
    virtual HRESULT BreakConnect(PIN_DIRECTION) { return S_OK; }

    virtual HRESULT StartStreaming() { return S_OK; }
    virtual HRESULT StopStreaming() { return S_OK; }
    /// Works on one sample and delivers what comes of it: by default with Transform, into one sample of the output.
    virtual HRESULT Receive(IMediaSample& sample);
    virtual HRESULT Transform(IMediaSample&, IMediaSample&) { return E_UNEXPECTED; }  ///< S_FALSE: nothing to deliver
    virtual HRESULT EndOfStream();
    virtual HRESULT BeginFlush();
    virtual HRESULT EndFlush();
    virtual HRESULT NewSegment(REFERENCE_TIME start, REFERENCE_TIME stop, double rate);

    /// Made when they are first asked for.
    TransformInputPin& Input();
    TransformOutputPin& Output();
    bool IsStopped() const { return state_ == State_Stopped; }
    /// Held while a sample is worked on.
    Lock& StreamLock() { return streamLock_; }

protected:
    // An effect with pins of its own makes them here.
    virtual std::unique_ptr<TransformInputPin> MakeInput() { return std::make_unique<TransformInputPin>(*this); }
    virtual std::unique_ptr<TransformOutputPin> MakeOutput() { return std::make_unique<TransformOutputPin>(*this); }
    std::vector<IPin*> Pins() override { return {&Input(), &Output()}; }
    /// Asks the graph to connect a pin anew; VFW_E_NOT_IN_GRAPH outside of one.
    HRESULT ReconnectPin(IPin& pin);

private:
    const CLSID clsid_;
    Lock stateLock_;
    Lock streamLock_;
    std::atomic<FILTER_STATE> state_ = State_Stopped;
    bool isStreaming_ = false;
    std::unique_ptr<TransformInputPin> input_;
    std::unique_ptr<TransformOutputPin> output_;
};

/// An effect that works in the samples that come. Both pins have one type, and the memory is that of the side above.
class InPlaceFilter : public TransformFilter {
public:
    using TransformFilter::TransformFilter;

    HRESULT CheckTransform(const AM_MEDIA_TYPE& input, const AM_MEDIA_TYPE& output) override;
    HRESULT GetMediaType(int position, MediaType* type) override;
    HRESULT DecideBufferSize(IMemAllocator&, ALLOCATOR_PROPERTIES&) override { return S_OK; }
    HRESULT CompleteConnect(PIN_DIRECTION direction, IPin& peer) override;
    HRESULT Receive(IMediaSample& sample) override;

    using TransformFilter::Transform;
    virtual HRESULT Transform(IMediaSample& sample) = 0;  ///< S_FALSE: the sample is dropped

protected:
    std::unique_ptr<TransformInputPin> MakeInput() override;
    std::unique_ptr<TransformOutputPin> MakeOutput() override;
};
