/*
 * Carries an object's stored state to and from a byte vector by way of a temporary memory stream.
 * As templates, the two functions accept any type with a matching Save or Load.
 */
#pragma once

#include <vector>

#include "platform/com/stream.h"

// What objects store of themselves, as bytes. `Persist` is one of the two interfaces for that.

/// It stands at its start.
inline HRESULT StreamOf(const void* bytes, std::size_t size, IStream** out) {
    ComPtr<IStream> stream;
    HRESULT hr = CreateStreamOnHGlobal(nullptr, TRUE, stream.Out());
    if (SUCCEEDED(hr)) hr = stream->Write(bytes, static_cast<ULONG>(size), nullptr);
    // Writing leaves the position at the end, where a reader would find nothing.
    if (SUCCEEDED(hr)) hr = stream->Seek(0, STREAM_SEEK_SET, nullptr);
    if (SUCCEEDED(hr)) *out = stream.Detach();
    return hr;
}

template <typename Persist>
HRESULT SaveToBytes(Persist& object, BOOL clearDirty, std::vector<BYTE>* bytes) {
    ComPtr<IStream> stream;
    ULONGLONG size = 0;
    HRESULT hr = CreateStreamOnHGlobal(nullptr, TRUE, stream.Out());
    if (SUCCEEDED(hr)) hr = object.Save(stream.Get(), clearDirty);
    // Moving by 0 only reports the position; where Save stopped is taken as the size. Until the
    // resize below, a failure leaves the caller's vector untouched.
    if (SUCCEEDED(hr)) hr = stream->Seek(0, STREAM_SEEK_CUR, &size);
    if (SUCCEEDED(hr)) hr = stream->Seek(0, STREAM_SEEK_SET, nullptr);
    if (FAILED(hr)) return hr;
    bytes->resize(size);
    return stream->Read(bytes->data(), static_cast<ULONG>(size), nullptr);
}

template <typename Persist>
HRESULT LoadFromBytes(Persist& object, const std::vector<BYTE>& bytes) {
    ComPtr<IStream> stream;
    const HRESULT hr = StreamOf(bytes.data(), bytes.size(), stream.Out());
    return FAILED(hr) ? hr : object.Load(stream.Get());
}
