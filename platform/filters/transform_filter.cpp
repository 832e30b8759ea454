#include "platform/filters/transform_filter.h"

#include <mutex>

#include "platform/com/list_enumerator.h"

namespace {

bool IsPartial(const AM_MEDIA_TYPE& type) { return type.majortype == GUID_NULL || type.formattype == GUID_NULL; }

bool Fits(const AM_MEDIA_TYPE& type, const AM_MEDIA_TYPE& wanted) {
    return (wanted.majortype == GUID_NULL || wanted.majortype == type.majortype) &&
           (wanted.subtype == GUID_NULL || wanted.subtype == type.subtype) &&
           (wanted.formattype == GUID_NULL || wanted.formattype == type.formattype);
}

/// The types of a pin; the subtype says nothing here.
std::vector<MediaType> TypesOf(IPin* pin) {
    std::vector<MediaType> types;
    ComPtr<IEnumMediaTypes> list;
    if (!pin || FAILED(pin->EnumMediaTypes(list.Out())) || !list) return types;
    for (AM_MEDIA_TYPE* type = nullptr; list->Next(1, &type, nullptr) == S_OK && type; type = nullptr) {
        types.emplace_back(*type);
        FreeMediaType(type);
    }
    return types;
}

bool HaveSameFormat(const AM_MEDIA_TYPE& a, const AM_MEDIA_TYPE& b) {
    return a.majortype == b.majortype && a.formattype == b.formattype && a.cbFormat == b.cbFormat &&
           (a.cbFormat == 0 || std::memcmp(a.pbFormat, b.pbFormat, a.cbFormat) == 0);
}

HRESULT RefusalOr(HRESULT hr) { return FAILED(hr) ? hr : VFW_E_TYPE_NOT_ACCEPTED; }

}  // namespace

// Pins

TransformPin::TransformPin(TransformFilter& filter, PIN_DIRECTION direction, std::u16string name)
    : Pin(filter, direction, std::move(name)), filter_(filter), direction_(direction) {}

HRESULT TransformPin::Connect(IPin* receiver, const AM_MEDIA_TYPE* type) {
    if (!receiver) return E_POINTER;
    if (IsConnected()) return VFW_E_ALREADY_CONNECTED;
    if (!filter_.IsStopped()) return VFW_E_NOT_STOPPED;
    PIN_DIRECTION other = direction_;
    receiver->QueryDirection(&other);
    if (other == direction_) return VFW_E_INVALID_DIRECTION;
    if (type && !IsPartial(*type)) return TryType(*receiver, *type);
    const HRESULT hr = TryTypesOf(*receiver, *receiver, type);
    return SUCCEEDED(hr) ? hr : TryTypesOf(*this, *receiver, type);
}

HRESULT TransformPin::TryTypesOf(IPin& owner, IPin& receiver, const AM_MEDIA_TYPE* wanted) {
    HRESULT result = VFW_E_NO_ACCEPTABLE_TYPES;
    for (const MediaType& type : TypesOf(&owner)) {
        if (wanted && !Fits(type.Get(), *wanted)) continue;
        const HRESULT hr = TryType(receiver, type.Get());
        if (SUCCEEDED(hr)) return hr;
        if (hr != VFW_E_TYPE_NOT_ACCEPTED && hr != E_INVALIDARG) result = hr;
    }
    return result;
}

HRESULT TransformPin::TryType(IPin& receiver, const AM_MEDIA_TYPE& type) {
    HRESULT hr = CheckMediaType(type);
    if (hr != S_OK) return RefusalOr(hr);
    hr = filter_.SetMediaType(direction_, type);
    if (FAILED(hr)) return hr;
    Attach(receiver, type);
    hr = receiver.ReceiveConnection(this, &type);
    if (SUCCEEDED(hr)) {
        hr = CompleteConnect(receiver);
        if (SUCCEEDED(hr)) return S_OK;
        receiver.Disconnect();
    }
    Disconnect();
    return hr;
}

HRESULT TransformPin::ReceiveConnection(IPin* connector, const AM_MEDIA_TYPE* type) {
    if (!connector || !type) return E_POINTER;
    if (IsConnected()) return VFW_E_ALREADY_CONNECTED;
    if (!filter_.IsStopped()) return VFW_E_NOT_STOPPED;
    HRESULT hr = CheckMediaType(*type);
    if (hr != S_OK) return RefusalOr(hr);
    hr = filter_.SetMediaType(direction_, *type);
    if (FAILED(hr)) return hr;
    Attach(*connector, *type);
    hr = CompleteConnect(*connector);
    if (FAILED(hr)) Disconnect();
    return FAILED(hr) ? hr : S_OK;
}

HRESULT TransformPin::Disconnect() {
    if (!filter_.IsStopped()) return VFW_E_NOT_STOPPED;
    if (!IsConnected()) return S_FALSE;
    filter_.BreakConnect(direction_);
    return Pin::Disconnect();
}

HRESULT TransformPin::QueryId(LPWSTR* id) {
    if (!id) return E_POINTER;
    *id = CopiedText(direction_ == PINDIR_INPUT ? u"In" : u"Out");
    return *id ? S_OK : E_OUTOFMEMORY;
}

HRESULT TransformPin::QueryAccept(const AM_MEDIA_TYPE* type) {
    if (!type) return E_POINTER;
    return CheckMediaType(*type) == S_OK ? S_OK : S_FALSE;
}

HRESULT TransformPin::CompleteConnect(IPin& peer) { return filter_.CompleteConnect(direction_, peer); }

// The input

HRESULT TransformInputPin::CheckMediaType(const AM_MEDIA_TYPE& type) {
    const HRESULT hr = filter_.CheckInputType(type);
    if (hr != S_OK || !filter_.Output().IsConnected()) return hr;
    return filter_.CheckTransform(type, filter_.Output().CurrentType().Get());
}

HRESULT TransformInputPin::EndOfStream() {
    const std::lock_guard guard(filter_.StreamLock());
    if (!IsConnected() || !isActive_) return VFW_E_WRONG_STATE;
    return isFlushing_ ? S_FALSE : filter_.EndOfStream();
}

HRESULT TransformInputPin::BeginFlush() {
    if (!IsConnected()) return VFW_E_NOT_CONNECTED;
    isFlushing_ = true;
    return filter_.BeginFlush();
}

HRESULT TransformInputPin::EndFlush() {
    if (!IsConnected()) return VFW_E_NOT_CONNECTED;
    const std::lock_guard guard(filter_.StreamLock());
    const HRESULT hr = filter_.EndFlush();
    isFlushing_ = false;
    return hr;
}

HRESULT TransformInputPin::NewSegment(REFERENCE_TIME start, REFERENCE_TIME stop, double rate) {
    return filter_.NewSegment(start, stop, rate);
}

HRESULT TransformInputPin::GetAllocator(IMemAllocator** allocator) {
    if (!allocator) return E_POINTER;
    if (!allocator_) allocator_ = ComPtr<IMemAllocator>::Adopt(new MemoryAllocator);
    *allocator = ComPtr(allocator_).Detach();
    return S_OK;
}

HRESULT TransformInputPin::NotifyAllocator(IMemAllocator* allocator, BOOL) {
    if (!allocator) return E_POINTER;
    allocator_ = ComPtr(allocator);
    return S_OK;
}

HRESULT TransformInputPin::Receive(IMediaSample* sample) {
    if (!sample) return E_POINTER;
    const std::lock_guard guard(filter_.StreamLock());
    if (!IsConnected()) return VFW_E_NOT_CONNECTED;
    if (!isActive_) return VFW_E_WRONG_STATE;
    return isFlushing_ ? S_FALSE : filter_.Receive(*sample);
}

HRESULT TransformInputPin::Activate() {
    isFlushing_ = false;
    isActive_ = true;
    return S_OK;
}

HRESULT TransformInputPin::Inactivate() {
    isActive_ = false;
    return S_OK;
}

// The output

HRESULT TransformOutputPin::CheckMediaType(const AM_MEDIA_TYPE& type) {
    return filter_.Input().IsConnected() ? filter_.CheckTransform(filter_.Input().CurrentType().Get(), type)
                                         : E_INVALIDARG;
}

HRESULT TransformOutputPin::EnumMediaTypes(IEnumMediaTypes** types) {
    if (!types) return E_POINTER;
    std::vector<MediaType> list;
    for (MediaType type; filter_.GetMediaType(static_cast<int>(list.size()), &type) == S_OK; type = {})
        list.push_back(type);
    *types = new ListEnumerator<IEnumMediaTypes, AM_MEDIA_TYPE*, MediaType>(std::move(list));
    return S_OK;
}

HRESULT TransformOutputPin::CompleteConnect(IPin& peer) {
    HRESULT hr = TransformPin::CompleteConnect(peer);
    if (FAILED(hr)) return hr;
    receiver_ = ComPtr(&peer).As<IMemInputPin>();
    return receiver_ ? DecideAllocator(*receiver_.Get(), allocator_) : E_NOINTERFACE;
}

void TransformOutputPin::EndConnection() {
    receiver_.Reset();
    allocator_.Reset();
}

HRESULT TransformOutputPin::DecideAllocator(IMemInputPin& receiver, ComPtr<IMemAllocator>& allocator) {
    ALLOCATOR_PROPERTIES request{};
    receiver.GetAllocatorRequirements(&request);
    if (request.cbAlign <= 0) request.cbAlign = 1;
    if (FAILED(receiver.GetAllocator(allocator.Out())) || !allocator)
        allocator = ComPtr<IMemAllocator>::Adopt(new MemoryAllocator);
    const HRESULT hr = filter_.DecideBufferSize(*allocator.Get(), request);
    return FAILED(hr) ? hr : receiver.NotifyAllocator(allocator.Get(), FALSE);
}

HRESULT TransformOutputPin::GetDeliveryBuffer(IMediaSample** sample, const REFERENCE_TIME* start,
                                              const REFERENCE_TIME* end) {
    return allocator_ ? allocator_->GetBuffer(sample, start, end, 0) : VFW_E_NOT_CONNECTED;
}

HRESULT TransformOutputPin::Deliver(IMediaSample& sample) {
    return receiver_ ? receiver_->Receive(&sample) : VFW_E_NOT_CONNECTED;
}

HRESULT TransformOutputPin::Activate() { return allocator_ ? allocator_->Commit() : S_OK; }

HRESULT TransformOutputPin::Inactivate() { return allocator_ ? allocator_->Decommit() : S_OK; }

// The filter

TransformInputPin& TransformFilter::Input() {
    if (!input_) input_ = MakeInput();
    return *input_;
}

TransformOutputPin& TransformFilter::Output() {
    if (!output_) output_ = MakeOutput();
    return *output_;
}

HRESULT TransformFilter::GetClassID(CLSID* clsid) {
    if (!clsid) return E_POINTER;
    *clsid = clsid_;
    return S_OK;
}

HRESULT TransformFilter::GetState(DWORD, FILTER_STATE* state) {
    if (!state) return E_POINTER;
    *state = state_;
    return S_OK;
}

HRESULT TransformFilter::Pause() {
    const std::lock_guard guard(stateLock_);
    if (state_ == State_Stopped && Input().IsConnected() && Output().IsConnected()) {
        HRESULT hr = StartStreaming();
        if (FAILED(hr)) return hr;
        isStreaming_ = true;
        hr = Output().Activate();
        if (SUCCEEDED(hr)) hr = Input().Activate();
        if (FAILED(hr)) {
            Output().Inactivate();
            StopStreaming();
            isStreaming_ = false;
            return hr;
        }
    }
    state_ = State_Paused;
    return S_OK;
}

HRESULT TransformFilter::Run(REFERENCE_TIME) {
    const std::lock_guard guard(stateLock_);
    if (state_ == State_Stopped)
        if (const HRESULT hr = Pause(); FAILED(hr)) return hr;
    state_ = State_Running;
    return S_OK;
}

HRESULT TransformFilter::Stop() {
    const std::lock_guard guard(stateLock_);
    if (state_ == State_Stopped) return S_OK;
    HRESULT hr = S_OK;
    if (isStreaming_) {
        // Whoever waits for a buffer is let go first, and then what is worked on ends.
        Input().Inactivate();
        Output().Inactivate();
        const std::lock_guard streaming(streamLock_);
        hr = StopStreaming();
        isStreaming_ = false;
    }
    state_ = State_Stopped;
    return FAILED(hr) ? hr : S_OK;
}

HRESULT TransformFilter::Receive(IMediaSample& sample) {
    REFERENCE_TIME start = 0, end = 0;
    const bool hasTime = SUCCEEDED(sample.GetTime(&start, &end));
    ComPtr<IMediaSample> output;
    HRESULT hr = Output().GetDeliveryBuffer(output.Out(), hasTime ? &start : nullptr, hasTime ? &end : nullptr);
    if (FAILED(hr)) return hr;
    LONGLONG mediaStart = 0, mediaEnd = 0;
    if (SUCCEEDED(sample.GetMediaTime(&mediaStart, &mediaEnd))) output->SetMediaTime(&mediaStart, &mediaEnd);
    output->SetSyncPoint(sample.IsSyncPoint() == S_OK);
    output->SetDiscontinuity(sample.IsDiscontinuity() == S_OK);
    hr = Transform(sample, *output.Get());
    if (hr == S_FALSE) return S_OK;
    return FAILED(hr) ? hr : Output().Deliver(*output.Get());
}

HRESULT TransformFilter::EndOfStream() {
    return Output().IsConnected() ? Output().ConnectedPin()->EndOfStream() : S_OK;
}

HRESULT TransformFilter::BeginFlush() { return Output().IsConnected() ? Output().ConnectedPin()->BeginFlush() : S_OK; }

HRESULT TransformFilter::EndFlush() { return Output().IsConnected() ? Output().ConnectedPin()->EndFlush() : S_OK; }

HRESULT TransformFilter::NewSegment(REFERENCE_TIME start, REFERENCE_TIME stop, double rate) {
    return Output().IsConnected() ? Output().ConnectedPin()->NewSegment(start, stop, rate) : S_OK;
}

HRESULT TransformFilter::ReconnectPin(IPin& pin) { return Graph() ? Graph()->Reconnect(&pin) : VFW_E_NOT_IN_GRAPH; }

// In place

namespace {

class InPlaceInputPin final : public TransformInputPin {
public:
    using TransformInputPin::TransformInputPin;

    HRESULT EnumMediaTypes(IEnumMediaTypes** types) override {
        if (!types) return E_POINTER;
        *types =
            new ListEnumerator<IEnumMediaTypes, AM_MEDIA_TYPE*, MediaType>(TypesOf(filter_.Output().ConnectedPin()));
        return S_OK;
    }
    /// Another type is settled with the output's side once the input has it.
    HRESULT CheckMediaType(const AM_MEDIA_TYPE& type) override { return filter_.CheckInputType(type); }
    HRESULT GetAllocator(IMemAllocator** allocator) override {
        IMemInputPin* below = filter_.Output().Receiver();
        return below ? below->GetAllocator(allocator) : TransformInputPin::GetAllocator(allocator);
    }
    HRESULT NotifyAllocator(IMemAllocator* allocator, BOOL readOnly) override {
        if (readOnly) return E_FAIL;  // there would be nothing to write into
        const HRESULT hr = TransformInputPin::NotifyAllocator(allocator, readOnly);
        IMemInputPin* below = filter_.Output().Receiver();
        return SUCCEEDED(hr) && below ? below->NotifyAllocator(allocator, readOnly) : hr;
    }
};

class InPlaceOutputPin final : public TransformOutputPin {
public:
    using TransformOutputPin::TransformOutputPin;

private:
    HRESULT DecideAllocator(IMemInputPin& receiver, ComPtr<IMemAllocator>& allocator) override {
        allocator = ComPtr(filter_.Input().Allocator());
        return allocator ? receiver.NotifyAllocator(allocator.Get(), FALSE) : S_OK;
    }
};

}  // namespace

std::unique_ptr<TransformInputPin> InPlaceFilter::MakeInput() { return std::make_unique<InPlaceInputPin>(*this); }

std::unique_ptr<TransformOutputPin> InPlaceFilter::MakeOutput() { return std::make_unique<InPlaceOutputPin>(*this); }

HRESULT InPlaceFilter::CheckTransform(const AM_MEDIA_TYPE& input, const AM_MEDIA_TYPE& output) {
    return HaveSameFormat(input, output) ? S_OK : VFW_E_TYPE_NOT_ACCEPTED;
}

HRESULT InPlaceFilter::GetMediaType(int position, MediaType* type) {
    if (!Input().IsConnected()) return E_UNEXPECTED;
    if (position < 0) return E_INVALIDARG;
    std::vector<MediaType> types = TypesOf(Input().ConnectedPin());
    if (types.empty()) types.push_back(Input().CurrentType());
    if (static_cast<std::size_t>(position) >= types.size()) return VFW_S_NO_MORE_ITEMS;
    *type = std::move(types[static_cast<std::size_t>(position)]);
    return S_OK;
}

HRESULT InPlaceFilter::CompleteConnect(PIN_DIRECTION direction, IPin&) {
    // The side above may have a type, or memory, that suits the side below better.
    if (direction == PINDIR_OUTPUT) return Graph() ? ReconnectPin(Input()) : S_OK;
    const bool fits =
        !Output().IsConnected() || HaveSameFormat(Input().CurrentType().Get(), Output().CurrentType().Get());
    return fits ? S_OK : ReconnectPin(Output());
}

HRESULT InPlaceFilter::Receive(IMediaSample& sample) {
    const HRESULT hr = Transform(sample);
    if (hr == S_FALSE) return S_OK;
    return FAILED(hr) ? hr : Output().Deliver(sample);
}
