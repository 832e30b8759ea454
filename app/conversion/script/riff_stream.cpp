#include "app/conversion/script/riff_stream.h"

#include <algorithm>

#include "kernel/runtime/results.h"

namespace {

constexpr DWORD RiffId = FourCC("RIFF");
constexpr DWORD HeaderBytes = 8;

LONGLONG PositionOf(IStream* stream) {
    ULONGLONG position = 0;
    return SUCCEEDED(stream->Seek(0, STREAM_SEEK_CUR, &position)) ? static_cast<LONGLONG>(position) : -1;
}

HRESULT BytesLeft(IStream* stream, ULONGLONG* left) {
    const LONGLONG position = PositionOf(stream);
    ULONGLONG end = 0;
    HRESULT hr = position < 0 ? QV_E_READ : stream->Seek(0, STREAM_SEEK_END, &end);
    if (SUCCEEDED(hr)) hr = stream->Seek(position, STREAM_SEEK_SET, nullptr);
    *left = end - std::min<ULONGLONG>(static_cast<ULONGLONG>(position), end);
    return hr;
}

/// Searches from a chunk header on.
HRESULT WalkTo(IStream* stream, DWORD wanted, DWORD* size) {
    for (;;) {
        ULONGLONG left = 0;
        HRESULT hr = BytesLeft(stream, &left);
        if (SUCCEEDED(hr) && left < HeaderBytes) return S_FALSE;
        DWORD id = 0, dataSize = 0;
        if (SUCCEEDED(hr)) hr = RiffStream_ReadChunkHeader(stream, &id, &dataSize);
        if (FAILED(hr)) return hr;
        if (dataSize > left - HeaderBytes) return QV_E_READ;
        if (id == wanted) {
            if (size) *size = dataSize;
            return S_OK;
        }
        if (hr = stream->Seek(dataSize, STREAM_SEEK_CUR, nullptr); FAILED(hr)) return hr;
    }
}

/// Adds to the size in a header somewhere before, and comes back.
HRESULT AddToSize(IStream* stream, LONGLONG headerStart, DWORD delta) {
    const LONGLONG position = PositionOf(stream);
    if (position < 0 || headerStart < 0) return QV_E_READ;
    const LONGLONG place = headerStart + static_cast<LONGLONG>(sizeof(DWORD));
    DWORD size = 0;
    HRESULT hr = stream->Seek(place, STREAM_SEEK_SET, nullptr);
    if (SUCCEEDED(hr)) hr = RiffStream_Read(stream, &size, sizeof size);
    size += delta;
    if (SUCCEEDED(hr)) hr = stream->Seek(place, STREAM_SEEK_SET, nullptr);
    if (SUCCEEDED(hr)) hr = RiffStream_Write(stream, &size, sizeof size);
    const HRESULT back = stream->Seek(position, STREAM_SEEK_SET, nullptr);
    return FAILED(hr) ? hr : back;
}

}  // namespace

HRESULT RiffStream_Read(IStream* stream, void* data, DWORD size) {
    ULONG read = 0;
    const HRESULT hr = size ? stream->Read(data, size, &read) : S_OK;
    return FAILED(hr) ? hr : read == size ? S_OK : QV_E_READ;
}

HRESULT RiffStream_Write(IStream* stream, const void* data, DWORD size) {
    ULONG written = 0;
    const HRESULT hr = size ? stream->Write(data, size, &written) : S_OK;
    return FAILED(hr) ? hr : written == size ? S_OK : QV_E_WRITE;
}

HRESULT RiffStream_WriteFormHeader(IStream* stream, DWORD formType, DWORD size) {
    const DWORD header[]{RiffId, size + DWORD{sizeof formType}, formType};
    return RiffStream_Write(stream, header, sizeof header);
}

HRESULT RiffStream_WriteChunkHeader(IStream* stream, DWORD id, DWORD size) {
    const DWORD header[]{id, size};
    const HRESULT hr = RiffStream_Write(stream, header, sizeof header);
    return FAILED(hr) ? hr : RiffStream_AddToFormSize(stream, size + HeaderBytes);
}

HRESULT RiffStream_AddToFormSize(IStream* stream, DWORD delta) {
    const LONGLONG position = PositionOf(stream);
    DWORD id = 0;
    HRESULT hr = position < 0 ? QV_E_READ : stream->Seek(0, STREAM_SEEK_SET, nullptr);
    if (SUCCEEDED(hr)) hr = RiffStream_Read(stream, &id, sizeof id);
    if (SUCCEEDED(hr)) hr = stream->Seek(position, STREAM_SEEK_SET, nullptr);
    if (SUCCEEDED(hr) && id != RiffId) hr = QV_E_READ;
    return FAILED(hr) ? hr : AddToSize(stream, 0, delta);
}

HRESULT RiffStream_AddToChunkSize(IStream* stream, LONGLONG chunkStart, DWORD delta) {
    const HRESULT hr = AddToSize(stream, chunkStart, delta);
    return FAILED(hr) ? hr : RiffStream_AddToFormSize(stream, delta);
}

HRESULT RiffStream_AddToChunkSizeById(IStream* stream, DWORD id, DWORD delta) {
    const LONGLONG position = PositionOf(stream);
    HRESULT hr = position < 0 ? QV_E_READ : RiffStream_FindChunk(stream, id, nullptr);
    if (hr == S_OK) hr = RiffStream_AddToChunkSize(stream, RiffStream_ChunkStart(stream), delta);
    stream->Seek(position, STREAM_SEEK_SET, nullptr);
    return hr;
}

HRESULT RiffStream_ReadFormHeader(IStream* stream, DWORD* formType, DWORD* size) {
    DWORD id = 0;
    ULONGLONG left = 0;
    HRESULT hr = stream->Seek(0, STREAM_SEEK_SET, nullptr);
    if (SUCCEEDED(hr)) hr = RiffStream_ReadChunkHeader(stream, &id, size);
    if (SUCCEEDED(hr)) hr = BytesLeft(stream, &left);
    if (SUCCEEDED(hr) && (id != RiffId || *size > left)) hr = QV_E_READ;
    return FAILED(hr) ? hr : RiffStream_Read(stream, formType, sizeof *formType);
}

HRESULT RiffStream_ReadChunkHeader(IStream* stream, DWORD* id, DWORD* size) {
    DWORD header[2]{};
    const HRESULT hr = RiffStream_Read(stream, header, sizeof header);
    *id = header[0];
    *size = header[1];
    return hr;
}

HRESULT RiffStream_FindChunk(IStream* stream, DWORD id, DWORD* size) {
    DWORD formType = 0, formSize = 0;
    const HRESULT hr = RiffStream_ReadFormHeader(stream, &formType, &formSize);
    return FAILED(hr) ? hr : WalkTo(stream, id, size);
}

HRESULT RiffStream_FindNextChunk(IStream* stream, DWORD id, DWORD* size) {
    DWORD passedId = 0, passedSize = 0;
    HRESULT hr = RiffStream_ReadChunkHeader(stream, &passedId, &passedSize);
    if (SUCCEEDED(hr)) hr = stream->Seek(passedSize, STREAM_SEEK_CUR, nullptr);
    return FAILED(hr) ? hr : WalkTo(stream, id, size);
}

LONGLONG RiffStream_ChunkStart(IStream* stream) {
    const LONGLONG position = PositionOf(stream);
    return position < 0 ? -1 : position - HeaderBytes;
}
