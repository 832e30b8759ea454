/*
 * Implements how pins connect, part and describe themselves, with helpers for task memory and
 * enumerators. An output pin leads: Connect offers its types to the other side's
 * ReceiveConnection, and each pin then records its peer and the type through Attach. Disconnect
 * clears one side only, so both ends have to be told.
 */
#include "platform/filters/filter.h"

#include <algorithm>

#include "platform/com/list_enumerator.h"

LPWSTR CopiedText(std::u16string_view text) {
    auto* copy = static_cast<LPWSTR>(CoTaskMemAlloc((text.size() + 1) * sizeof(WCHAR)));
    // The copy returns its length, which is where the terminator goes: "abc" takes 4 characters,
    // and copy[3] becomes 0.
    if (copy) copy[text.copy(copy, text.size())] = 0;
    return copy;
}

HRESULT MakePinEnumerator(std::vector<ComPtr<IPin>> pins, IEnumPins** out) {
    *out = new ListEnumerator<IEnumPins, IPin*, ComPtr<IPin>>(std::move(pins));
    return S_OK;
}

// `processed` is both index and result. It stops at anything but S_OK, even a success code such as
// S_FALSE: if the third of 5 samples is refused, it is 2.
HRESULT ReceiveEach(IMemInputPin& pin, IMediaSample** samples, LONG count, LONG* processed) {
    if (!samples || !processed) return E_POINTER;
    for (*processed = 0; *processed < count; ++*processed)
        if (const HRESULT hr = pin.Receive(samples[*processed]); hr != S_OK) return hr;
    return S_OK;
}

HRESULT Pin::QueryInterface(REFIID iid, void** object) {
    if (!object) return E_POINTER;
    *object = FindInterface(iid);
    if (!*object) return E_NOINTERFACE;
    AddRef();
    return S_OK;
}

HRESULT Pin::Connect(IPin* receiver, const AM_MEDIA_TYPE* type) {
    if (!receiver) return E_POINTER;
    if (direction_ != PINDIR_OUTPUT) return E_UNEXPECTED;
    if (peer_) return VFW_E_ALREADY_CONNECTED;
    HRESULT result = VFW_E_NO_ACCEPTABLE_TYPES;
    for (const MediaType& offered : Types()) {
        // A requested type only narrows the choice by major type and subtype; the connection uses
        // the full type that this pin offers.
        if (type && !(type->majortype == offered.Get().majortype && type->subtype == offered.Get().subtype)) continue;
        // The receiver goes first, so a refusal leaves this pin unconnected and free to offer its
        // next type.
        const HRESULT hr = receiver->ReceiveConnection(this, &offered.Get());
        if (SUCCEEDED(hr)) {
            Attach(*receiver, offered.Get());
            return S_OK;
        }
        // A refused type is expected while trying. Other errors are kept, the last one winning, so
        // that the caller learns the real reason.
        if (hr != VFW_E_TYPE_NOT_ACCEPTED) result = hr;
    }
    return result;
}

HRESULT Pin::ReceiveConnection(IPin* connector, const AM_MEDIA_TYPE* type) {
    if (!connector || !type) return E_POINTER;
    if (direction_ != PINDIR_INPUT) return E_UNEXPECTED;
    if (peer_) return VFW_E_ALREADY_CONNECTED;
    HRESULT hr = CheckType(*type);
    if (hr == S_OK) hr = BeginConnection(*connector);
    // S_FALSE is a refusal too, but Connect tests with SUCCEEDED and would take it for a
    // connection, so it becomes an error here.
    if (hr != S_OK) return FAILED(hr) ? hr : VFW_E_TYPE_NOT_ACCEPTED;
    Attach(*connector, *type);
    return S_OK;
}

HRESULT Pin::Disconnect() {
    if (!peer_) return S_FALSE;
    // Before Detach, so that derived pins can still use Peer() and Type().
    EndConnection();
    Detach();
    return S_OK;
}

void Pin::Attach(IPin& peer, const AM_MEDIA_TYPE& type) {
    // This reference counts for the peer's filter, so connected filters keep each other alive
    // until they are disconnected.
    peer_ = ComPtr(&peer);
    type_ = MediaType(type);
}

void Pin::Detach() {
    peer_.Reset();
    type_ = {};
}

HRESULT Pin::ConnectedTo(IPin** pin) {
    // The copy of the pointer brings a reference that the caller must release; without a
    // connection the result is NULL.
    if (!pin) return E_POINTER;
    *pin = ComPtr(peer_).Detach();
    return *pin ? S_OK : VFW_E_NOT_CONNECTED;
}

HRESULT Pin::ConnectionMediaType(AM_MEDIA_TYPE* type) {
    if (!type) return E_POINTER;
    *type = MediaType(type_).Detach();
    return peer_ ? S_OK : VFW_E_NOT_CONNECTED;
}

HRESULT Pin::QueryPinInfo(PIN_INFO* information) {
    if (!information) return E_POINTER;
    information->pFilter = ComPtr(&filter_).Detach();
    information->dir = direction_;
    lstrcpynW(information->achName, name_.c_str(), std::size(information->achName));
    return S_OK;
}

HRESULT Pin::QueryDirection(PIN_DIRECTION* direction) {
    if (!direction) return E_POINTER;
    *direction = direction_;
    return S_OK;
}

HRESULT Pin::QueryId(LPWSTR* id) {
    // The name serves as the id, and FindPin takes the first match, so the pins of a filter need
    // different names.
    if (!id) return E_POINTER;
    *id = CopiedText(name_);
    return *id ? S_OK : E_OUTOFMEMORY;
}

HRESULT Pin::QueryAccept(const AM_MEDIA_TYPE* type) {
    if (!type) return E_POINTER;
    // For an input pin, even an error from CheckType becomes a plain no.
    if (direction_ == PINDIR_INPUT) return CheckType(*type) == S_OK ? S_OK : S_FALSE;
    const std::vector<MediaType> types = Types();
    const bool isOffered = std::any_of(types.begin(), types.end(), [&](const MediaType& offered) {
        return offered.Get().majortype == type->majortype && offered.Get().subtype == type->subtype;
    });
    return isOffered ? S_OK : S_FALSE;
}

HRESULT Pin::EnumMediaTypes(IEnumMediaTypes** types) {
    if (!types) return E_POINTER;
    *types = new ListEnumerator<IEnumMediaTypes, AM_MEDIA_TYPE*, MediaType>(Types());
    return S_OK;
}
