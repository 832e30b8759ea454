#include "kernel/fxchain/proxy_pins.h"

#include <cstring>

#include "kernel/fxchain/enumerators.h"
#include "kernel/fxchain/format_search.h"
#include "platform/filters/filter.h"

namespace {

/// The format of a sound type, without extra bytes; nothing for other types.
std::optional<WAVEFORMATEX> FormatOf(const AM_MEDIA_TYPE& type) {
    constexpr std::size_t WithoutExtraSize = 16;
    if (type.majortype != MEDIATYPE_Audio || !type.pbFormat || type.cbFormat < WithoutExtraSize) return std::nullopt;
    WAVEFORMATEX format{};
    std::memcpy(&format, type.pbFormat, WithoutExtraSize);
    return IsPlainSound(format) ? std::optional(format) : std::nullopt;
}

std::optional<WAVEFORMATEX> FirstFormat(IPin& pin) {
    ComPtr<IEnumMediaTypes> types;
    AM_MEDIA_TYPE* type = nullptr;
    if (FAILED(pin.EnumMediaTypes(types.Out())) || !types || types->Next(1, &type, nullptr) != S_OK || !type)
        return std::nullopt;
    const std::optional<WAVEFORMATEX> format = FormatOf(*type);
    FreeMediaType(type);
    return format;
}

HRESULT EnumerateType(const WAVEFORMATEX& format, IEnumMediaTypes** types) {
    if (!types) return E_POINTER;
    *types = new ChainEnumerator<IEnumMediaTypes, AM_MEDIA_TYPE*, MediaType>({SoundType(format)});
    return S_OK;
}

bool Accepts(IPin& pin, const WAVEFORMATEX& format) { return pin.QueryAccept(&SoundType(format).Get()) == S_OK; }

/// `start` when the pin takes it, else a format near it.
std::optional<WAVEFORMATEX> Negotiate(IPin& pin, const WAVEFORMATEX& start) {
    if (Accepts(pin, start)) return start;
    return FindAcceptedFormat(start, [&pin](const WAVEFORMATEX& format) { return Accepts(pin, format); });
}

/// What leaves an effect that was fed `fed` in place of `chain` and gives `given`: what the effect changed stays, and
/// what was only changed for its sake is taken back.
WAVEFORMATEX WithoutNegotiation(const WAVEFORMATEX& chain, const WAVEFORMATEX& fed, const WAVEFORMATEX& given) {
    WAVEFORMATEX result = given;
    if (given.wFormatTag == fed.wFormatTag && given.wBitsPerSample == fed.wBitsPerSample) {
        result.wFormatTag = chain.wFormatTag;
        result.wBitsPerSample = chain.wBitsPerSample;
    }
    if (given.nChannels == fed.nChannels) result.nChannels = chain.nChannels;
    if (given.nSamplesPerSec == fed.nSamplesPerSec) result.nSamplesPerSec = chain.nSamplesPerSec;
    result.nBlockAlign = static_cast<WORD>(result.wBitsPerSample / 8 * result.nChannels);
    result.nAvgBytesPerSec = result.nSamplesPerSec * result.nBlockAlign;
    result.cbSize = 0;
    return result;
}

std::unique_ptr<FormatConverter> ConverterFor(const WAVEFORMATEX& from, const WAVEFORMATEX& to,
                                              const ChainBuffers& buffers) {
    if (QvAudio_IsEqualFormat(&from, &to)) return nullptr;
    return std::make_unique<FormatConverter>(from, to, buffers.AllocatorFor(to));
}

}  // namespace

bool IsPlainSound(const WAVEFORMATEX& format) {
    return QvAudio_GetSampleType(&format) != QVSAMPLE_NONE && format.nChannels > 0 && format.nSamplesPerSec > 0 &&
           format.nBlockAlign == format.wBitsPerSample / 8 * format.nChannels;
}

MediaType SoundType(const WAVEFORMATEX& format) {
    MediaType type(MEDIATYPE_Audio, GUID_NULL, FORMAT_WaveFormatEx, format);
    type.Get().bFixedSizeSamples = TRUE;
    type.Get().lSampleSize = format.nBlockAlign;
    return type;
}

HRESULT FindEffectPin(IBaseFilter& filter, PIN_DIRECTION wanted, ComPtr<IPin>& found) {
    ComPtr<IEnumPins> pins;
    const HRESULT hr = filter.EnumPins(pins.Out());
    if (FAILED(hr)) return hr;
    for (ComPtr<IPin> pin; pins->Next(1, pin.Out(), nullptr) == S_OK;) {
        PIN_DIRECTION direction;
        if (FAILED(pin->QueryDirection(&direction)) || direction != wanted) continue;
        found = std::move(pin);
        return S_OK;
    }
    return S_FALSE;
}

// Behind the effect

HRESULT InputProxy::ConnectEffect(IBaseFilter& effect, const WAVEFORMATEX& chain, const WAVEFORMATEX& fed,
                                  bool isVariable, const ChainBuffers& buffers) {
    ComPtr<IPin> output;
    HRESULT hr = FindEffectPin(effect, PINDIR_OUTPUT, output);
    if (hr != S_OK) return FAILED(hr) ? hr : VFW_E_NOT_FOUND;
    fed_ = own_ = fed;
    if (isVariable) own_ = FirstFormat(*output.Get()).value_or(fed);
    std::optional<WAVEFORMATEX> taken = own_;
    // What it was fed may be poorer than what it can give.
    if (!Accepts(*output.Get(), own_))
        taken = Negotiate(*output.Get(), QvAudio_IsEqualFormat(&fed, &chain) ? own_ : chain);
    if (!taken) taken = FirstFormat(*output.Get());  // higher rates aren't among those that are tried
    if (!taken) return VFW_E_NO_ACCEPTABLE_TYPES;
    own_ = *taken;
    leaving_ = isVariable ? WithoutNegotiation(chain, fed, own_) : chain;
    buffers_ = buffers;
    offered_ = ComPtr<IMemAllocator>(buffers.AllocatorFor(own_).Get());
    hr = output->Connect(this, &SoundType(own_).Get());
    if (FAILED(hr)) {
        Disconnect();
        return hr;
    }
    output_ = std::move(output);
    return S_OK;
}

void InputProxy::DisconnectEffect() {
    if (output_) output_->Disconnect();
    output_.Reset();
    Disconnect();
}

const WAVEFORMATEX& InputProxy::Target() const { return next_ ? next_->FedFormat() : leaving_; }

/// The effect doesn't tell again when the chain goes on.
void InputProxy::KeepNewFormat() {
    if (newConverter_) own_ = newConverter_->From();
    newConverter_.reset();
}

void InputProxy::Link(SourceProxy* next) {
    KeepNewFormat();
    next_ = next;
    converter_ = ConverterFor(own_, Target(), buffers_);
    // The effect may work in the buffers that it gets, so what goes round it is a copy.
    bypassConverter_ = std::make_unique<FormatConverter>(fed_, Target(), buffers_.AllocatorFor(Target()));
}

void InputProxy::Unlink() {
    KeepNewFormat();
    next_ = nullptr;
    converter_.reset();
    bypassConverter_.reset();
}

std::optional<WAVEFORMATEX> InputProxy::ConversionTarget() const {
    return QvAudio_IsEqualFormat(&own_, &leaving_) ? std::nullopt : std::optional(leaving_);
}

std::optional<WAVEFORMATEX> InputProxy::LinkTarget() const {
    return next_ && converter_ ? std::optional(converter_->To()) : std::nullopt;
}

HRESULT InputProxy::PassOn(IMediaSample& sample) {
    if (next_) return next_->Feed(sample);
    if (host_) host_->TakeOutput(sample);
    return S_OK;
}

void InputProxy::Bypass(IMediaSample& sample) {
    if (!bypassConverter_) return;
    const HRESULT hr = bypassConverter_->Convert(sample, [this](IMediaSample& copy) { return PassOn(copy); });
    if (FAILED(hr) && host_) host_->NoteFailure(hr);
}

HRESULT InputProxy::TakeNewFormat(IMediaSample& sample) {
    AM_MEDIA_TYPE* type = nullptr;
    if (sample.GetMediaType(&type) != S_OK || !type) return S_OK;
    const std::optional<WAVEFORMATEX> format = FormatOf(*type);
    FreeMediaType(type);
    sample.SetMediaType(nullptr);
    if (!format) return VFW_E_TYPE_NOT_ACCEPTED;
    newConverter_ = std::make_unique<FormatConverter>(*format, Target(), buffers_.AllocatorFor(Target()));
    return S_OK;
}

/// Effects don't all hand a failure back, so the chain hears of it by another way.
HRESULT InputProxy::Receive(IMediaSample* sample) {
    if (!sample) return E_POINTER;
    HRESULT hr = TakeNewFormat(*sample);
    if (SUCCEEDED(hr) && (isBypassed_ || isFlushing_)) return S_OK;
    FormatConverter* const converter = newConverter_ ? newConverter_.get() : converter_.get();
    if (SUCCEEDED(hr))
        hr = converter ? converter->Convert(*sample, [this](IMediaSample& converted) { return PassOn(converted); })
                       : PassOn(*sample);
    if (FAILED(hr) && host_) host_->NoteFailure(hr);
    return S_OK;
}

HRESULT InputProxy::ReceiveMultiple(IMediaSample** samples, LONG count, LONG* processed) {
    return ReceiveEach(*this, samples, count, processed);
}

HRESULT InputProxy::Connect(IPin* receiver, const AM_MEDIA_TYPE* type) {
    if (!receiver) return E_POINTER;
    if (peer_) return VFW_E_ALREADY_CONNECTED;
    const HRESULT hr = receiver->ReceiveConnection(this, type);
    if (SUCCEEDED(hr)) peer_ = ComPtr(receiver);
    return FAILED(hr) ? hr : S_OK;
}

HRESULT InputProxy::ReceiveConnection(IPin* connector, const AM_MEDIA_TYPE*) {
    if (!connector) return E_POINTER;
    if (peer_) return VFW_E_ALREADY_CONNECTED;
    peer_ = ComPtr(connector);
    return S_OK;
}

HRESULT InputProxy::Disconnect() {
    offered_.Reset();
    if (!peer_) return S_FALSE;
    peer_.Reset();
    return S_OK;
}

HRESULT InputProxy::ConnectedTo(IPin** pin) {
    if (!pin) return E_POINTER;
    *pin = ComPtr(peer_).Detach();
    return *pin ? S_OK : VFW_E_NOT_CONNECTED;
}

HRESULT InputProxy::ConnectionMediaType(AM_MEDIA_TYPE* type) {
    if (!type) return E_POINTER;
    *type = {};
    if (!peer_) return VFW_E_NOT_CONNECTED;
    *type = SoundType(own_).Detach();
    return S_OK;
}

HRESULT InputProxy::QueryPinInfo(PIN_INFO* information) {
    if (!information) return E_POINTER;
    *information = {nullptr, PINDIR_INPUT, u"Input"};
    return S_OK;
}

HRESULT InputProxy::QueryDirection(PIN_DIRECTION* direction) {
    if (!direction) return E_POINTER;
    *direction = PINDIR_INPUT;
    return S_OK;
}

HRESULT InputProxy::QueryId(LPWSTR* id) {
    if (!id) return E_POINTER;
    *id = CopiedText(u"0");
    return *id ? S_OK : E_OUTOFMEMORY;
}

/// The chain says itself what it gets; it isn't asked.
HRESULT InputProxy::QueryAccept(const AM_MEDIA_TYPE* type) { return type ? VFW_E_TYPE_NOT_ACCEPTED : S_OK; }

HRESULT InputProxy::EnumMediaTypes(IEnumMediaTypes** types) { return EnumerateType(own_, types); }

HRESULT InputProxy::EndOfStream() {
    if (next_) next_->EndOfStream();
    return S_OK;
}

HRESULT InputProxy::BeginFlush() {
    isFlushing_ = true;
    return S_OK;
}

HRESULT InputProxy::EndFlush() {
    isFlushing_ = false;
    return S_OK;
}

HRESULT InputProxy::GetAllocator(IMemAllocator** allocator) {
    if (!allocator) return E_POINTER;
    *allocator = ComPtr(offered_).Detach();
    return *allocator ? S_OK : E_FAIL;
}

HRESULT InputProxy::NotifyAllocator(IMemAllocator* allocator, BOOL) {
    if (!allocator) return E_POINTER;
    offered_ = ComPtr(allocator);
    return S_OK;
}

HRESULT InputProxy::GetAllocatorRequirements(ALLOCATOR_PROPERTIES* properties) {
    return offered_ ? offered_->GetProperties(properties) : E_FAIL;
}

// Before the effect

void SourceProxy::SetUp(const WAVEFORMATEX& format, const ChainBuffers& buffers) {
    own_ = format;
    buffers_ = buffers;
    negotiated_.reset();
    converter_.reset();
    allocator_ = ComPtr<IMemAllocator>(buffers.AllocatorFor(format).Get());
}

HRESULT SourceProxy::Connect(IPin* receiver, const AM_MEDIA_TYPE*) {
    if (!receiver) return E_POINTER;
    if (peer_) return VFW_E_ALREADY_CONNECTED;
    const std::optional<WAVEFORMATEX> taken = Negotiate(*receiver, own_);
    if (!taken) return S_FALSE;
    negotiated_ = QvAudio_IsEqualFormat(&*taken, &own_) ? std::nullopt : taken;
    const auto input = ComPtr(receiver).As<IMemInputPin>();
    if (!input) return E_NOINTERFACE;
    const HRESULT hr = receiver->ReceiveConnection(this, &SoundType(FedFormat()).Get());
    if (FAILED(hr)) return hr;
    peer_ = ComPtr(receiver);
    receiver_ = input;
    if (negotiated_) allocator_ = ComPtr<IMemAllocator>(buffers_.AllocatorFor(FedFormat()).Get());
    converter_ = ConverterFor(own_, FedFormat(), buffers_);
    ALLOCATOR_PROPERTIES requirements;
    if (FAILED(receiver_->GetAllocatorRequirements(&requirements))) receiver_->NotifyAllocator(allocator_.Get(), FALSE);
    return S_OK;
}

HRESULT SourceProxy::Disconnect() {
    if (!peer_) return S_FALSE;
    peer_->Disconnect();
    peer_.Reset();
    receiver_.Reset();
    converter_.reset();
    return S_OK;
}

HRESULT SourceProxy::QueryDirection(PIN_DIRECTION* direction) {
    if (!direction) return E_POINTER;
    *direction = PINDIR_OUTPUT;
    return S_OK;
}

HRESULT SourceProxy::EnumMediaTypes(IEnumMediaTypes** types) { return EnumerateType(FedFormat(), types); }

/// An effect that fails here keeps the end of the sound.
HRESULT SourceProxy::EndOfStream() {
    if (!peer_) return E_UNEXPECTED;
    const HRESULT hr = peer_->EndOfStream();
    if (FAILED(hr) && host_ && !isBypassed_) host_->NoteFailure(hr);
    return hr;
}

HRESULT SourceProxy::Deliver(IMediaSample& sample) {
    return converter_ ? converter_->Convert(sample, [this](IMediaSample& converted) { return Feed(converted); })
                      : Feed(sample);
}

/// An effect that is passed round gets the sound all the same, so that it is up to date when it is needed again.
HRESULT SourceProxy::Feed(IMediaSample& sample) {
    const bool isBypassed = isBypassed_;
    if (isBypassed) sink_->Bypass(sample);
    if (!receiver_) return S_OK;
    HRESULT hr = S_OK;
    const auto whole = ComPtr(&sample).As<IQvMediaSampleEx>();
    IMediaSample** pieces = nullptr;
    LONG count = 0;
    if (!whole || whole->Split(&pieces, &count) != S_OK) {
        hr = receiver_->Receive(&sample);
    } else {
        LONG processed = 0;
        hr = count == 1 ? receiver_->Receive(pieces[0]) : receiver_->ReceiveMultiple(pieces, count, &processed);
        for (LONG i = 0; i < count; ++i) pieces[i]->Release();
    }
    return FAILED(hr) && !isBypassed ? hr : S_OK;
}

void SourceProxy::SetBypass(bool isBypassed) {
    isBypassed_ = isBypassed;
    sink_->SetBypass(isBypassed);
    if (!isBypassed && host_) host_->OnBypassEnded();
}
