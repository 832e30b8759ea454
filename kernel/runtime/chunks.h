#pragma once

#include "kernel/runtime/results.h"
#include "platform/base/file.h"

// What RIFF and IFF files share: chunks behind headers of 8 bytes, padded to even sizes. Sizes come from the
// file, so they are unsigned, and every step goes forward.

constexpr LONGLONG ChunkHeaderBytes = 8;

constexpr ULONGLONG PaddedSize(DWORD size) { return static_cast<ULONGLONG>(size) + (size & 1); }

inline HRESULT ReadWhole(HANDLE file, void* buffer, DWORD bytes) {
    DWORD read = 0;
    return ReadFile(file, buffer, bytes, &read, nullptr) && read == bytes ? S_OK : QV_E_READ;
}

inline HRESULT WriteWhole(HANDLE file, const void* buffer, DWORD bytes) {
    return WriteFile(file, buffer, bytes, nullptr, nullptr) ? S_OK : FileFailure(QV_E_WRITE);
}

inline ULONGLONG SkipChunkData(HANDLE file, DWORD size) {
    SeekFile(file, static_cast<LONGLONG>(PaddedSize(size)), FILE_CURRENT);
    return PaddedSize(size);
}

/// Whether so many bytes are left in the file. Ask before room is made for them.
inline bool IsInFile(HANDLE file, ULONGLONG bytes) {
    const LONGLONG left = GetFileSize64(file) - SeekFile(file, 0, FILE_CURRENT);
    return left >= 0 && bytes <= static_cast<ULONGLONG>(left);
}

/// Searches siblings from the current position and stops at the data of the one wanted. `remaining`, when
/// given, counts what is left of the region.
template <typename ReadHeader>
HRESULT FindChunk(HANDLE file, DWORD wanted, DWORD* size, LONGLONG* remaining, ReadHeader readHeader) {
    LONGLONG left = remaining ? *remaining : INT64_MAX;
    HRESULT hr = QV_E_NOTFOUND;
    while (left >= ChunkHeaderBytes) {
        DWORD id = 0, dataSize = 0;
        hr = readHeader(file, &id, &dataSize);
        if (FAILED(hr)) break;
        left -= ChunkHeaderBytes;
        if (id == wanted) {
            if (size) *size = dataSize;
            break;
        }
        left -= static_cast<LONGLONG>(SkipChunkData(file, dataSize));
        hr = QV_E_NOTFOUND;
    }
    if (remaining) *remaining = left;
    return hr;
}
