#include "kernel/runtime/riff.h"

#include <algorithm>
#include <cstring>
#include <string>

#include "kernel/runtime/chunks.h"
#include "platform/base/memory.h"

namespace {

constexpr DWORD IdRiff = FourCC("RIFF");
constexpr DWORD IdList = FourCC("LIST");
constexpr LONGLONG SizePosition = 4;
constexpr LONGLONG FirstChunkPosition = 12;
constexpr DWORD ListTypeBytes = 4;
constexpr DWORD CopyBlock = 4096;

/// Comes back to where the file stood, also on failure.
class KeepPosition {
public:
    explicit KeepPosition(HANDLE file) : file_(file), position_(SeekFile(file, 0, FILE_CURRENT)) {}
    ~KeepPosition() { SeekFile(file_, position_, FILE_BEGIN); }
    KeepPosition(const KeepPosition&) = delete;
    KeepPosition& operator=(const KeepPosition&) = delete;

private:
    HANDLE file_;
    LONGLONG position_;
};

HRESULT WriteWords(HANDLE file, std::initializer_list<DWORD> words) {
    return WriteWhole(file, words.begin(), static_cast<DWORD>(words.size() * sizeof(DWORD)));
}

/// `remaining`, when given, counts what is left of the region.
HRESULT StepOverChunk(HANDLE file, LONGLONG* remaining) {
    DWORD id = 0, size = 0;
    if (const HRESULT hr = riff_ReadChunkHeader(file, &id, &size); FAILED(hr)) return hr;
    const auto skipped = static_cast<LONGLONG>(SkipChunkData(file, size));
    if (remaining) *remaining -= ChunkHeaderBytes + skipped;
    return S_OK;
}

/// From the start of the file to its first chunk; the size of what follows.
HRESULT EnterRiff(HANDLE file, LONGLONG* bodySize) {
    DWORD size = 0;
    SeekFile(file, 0, FILE_BEGIN);
    const HRESULT hr = riff_ReadFileID(file, &size, nullptr);
    *bodySize = size;
    return hr;
}

}  // namespace

HRESULT riff_ReadFileID(HANDLE file, DWORD* size, DWORD* formType) {
    DWORD header[2]{};
    const HRESULT hr = ReadWhole(file, header, sizeof header);
    if (size) *size = header[1] - std::min(header[1], ListTypeBytes);
    if (FAILED(hr) || header[0] != IdRiff) return QV_E_NORIFF;
    DWORD type = 0;
    if (FAILED(ReadWhole(file, &type, sizeof type))) return QV_E_READ;
    if (formType) *formType = type;
    return S_OK;
}

HRESULT riff_SeekDataStart(HANDLE file) {
    SeekFile(file, FirstChunkPosition, FILE_BEGIN);
    return S_OK;
}

HRESULT riff_ReadChunkHeader(HANDLE file, DWORD* id, DWORD* size) {
    DWORD header[2];
    if (const HRESULT hr = ReadWhole(file, header, sizeof header); FAILED(hr)) return hr;
    *id = header[0];
    *size = header[1];
    return S_OK;
}

HRESULT riff_ReadListHeader(HANDLE file, DWORD* listType, DWORD* size) {
    DWORD id = 0;
    if (const HRESULT hr = riff_ReadChunkHeader(file, &id, size); FAILED(hr)) return hr;
    if (id != IdList) return QV_E_NOLIST;
    if (*size < ListTypeBytes) return QV_E_CHUNKSIZE;
    *size -= ListTypeBytes;
    return ReadWhole(file, listType, ListTypeBytes);
}

ULONGLONG riff_SkipChunk(HANDLE file, DWORD size) { return SkipChunkData(file, size); }

HRESULT riff_ReadData(HANDLE file, void* buffer, DWORD size) {
    const HRESULT hr = ReadWhole(file, buffer, size);
    if (SUCCEEDED(hr) && size & 1) SeekFile(file, 1, FILE_CURRENT);
    return hr;
}

HRESULT riff_ReadDataBounded(HANDLE file, void* buffer, DWORD chunkSize, DWORD bufferSize) {
    const DWORD wanted = std::min(chunkSize, bufferSize);
    const HRESULT hr = ReadWhole(file, buffer, wanted);
    if (SUCCEEDED(hr)) SeekFile(file, static_cast<LONGLONG>(PaddedSize(chunkSize) - wanted), FILE_CURRENT);
    return hr;
}

HRESULT riff_ReadDataAlloc(HANDLE file, QVRIFFDATA* data) {
    data->data = nullptr;
    if (data->size == 0) return S_OK;
    if (!IsInFile(file, data->size)) return QV_E_READ;
    void* block = GlobalAlloc(GPTR, data->size);
    if (!block) return E_OUTOFMEMORY;
    if (const HRESULT hr = riff_ReadData(file, block, data->size); FAILED(hr)) {
        GlobalFree(block);
        return hr;
    }
    data->data = block;
    return S_OK;
}

HRESULT riff_WriteChunkHeader(HANDLE file, DWORD id, DWORD size) { return WriteWords(file, {id, size}); }

HRESULT riff_WriteChunk(HANDLE file, DWORD id, const void* data, DWORD size, DWORD* written) {
    HRESULT hr = riff_WriteChunkHeader(file, id, size);
    if (SUCCEEDED(hr)) hr = WriteWhole(file, data, size);
    if (SUCCEEDED(hr) && size & 1) hr = WriteWhole(file, "", 1);
    if (written) *written = SUCCEEDED(hr) ? static_cast<DWORD>(PaddedSize(size) + ChunkHeaderBytes) : 0;
    return hr;
}

HRESULT riff_WriteListHeader(HANDLE file, DWORD listType, DWORD size) {
    return WriteWords(file, {IdList, size, listType});
}

HRESULT riff_WriteFileID(HANDLE file, DWORD formType, DWORD size) { return WriteWords(file, {IdRiff, size, formType}); }

HRESULT riff_SetRIFFSize(HANDLE file, DWORD size) {
    KeepPosition keep(file);
    SeekFile(file, SizePosition, FILE_BEGIN);
    return WriteWords(file, {size});
}

HRESULT riff_UpdateRIFFSize(HANDLE file, LONGLONG delta) {
    KeepPosition keep(file);
    DWORD size = 0;
    SeekFile(file, SizePosition, FILE_BEGIN);
    if (const HRESULT hr = ReadWhole(file, &size, sizeof size); FAILED(hr)) return hr;
    return riff_SetRIFFSize(file, static_cast<DWORD>(size + delta));
}

HRESULT riff_GetFileSize(HANDLE file, DWORD* size) {
    LONGLONG body = 0;
    const HRESULT hr = EnterRiff(file, &body);
    if (size) *size = static_cast<DWORD>(body + FirstChunkPosition);
    return hr;
}

HRESULT riff_SaveLocation(HANDLE file, LONGLONG* position) {
    *position = SeekFile(file, 0, FILE_CURRENT);
    return S_OK;
}

HRESULT riff_RestoreLocation(HANDLE file, LONGLONG position) {
    SeekFile(file, position, FILE_BEGIN);
    return S_OK;
}

HRESULT riff_ValidateChunkHeader(DWORD, DWORD size) {
    if (size & 0x80000000) return QV_E_CHUNKSIZE;
    return size == 0 ? QV_E_EMPTYCHUNK : S_OK;
}

HRESULT riff_FindChunkHeader(HANDLE file, DWORD id, DWORD* size, LONGLONG* remaining) {
    return FindChunk(file, id, size, remaining, riff_ReadChunkHeader);
}

HRESULT riff_FindChunkHeaderInRIFF(HANDLE file, DWORD id, DWORD* size, LONGLONG* remaining) {
    LONGLONG left = 0;
    HRESULT hr = EnterRiff(file, &left);
    if (SUCCEEDED(hr)) hr = riff_FindChunkHeader(file, id, size, &left);
    if (remaining) *remaining = left;
    return hr;
}

HRESULT riff_FindListChunk(HANDLE file, DWORD listType, DWORD* size, LONGLONG* remaining) {
    for (;;) {
        DWORD listSize = 0, type = 0;
        if (const HRESULT hr = riff_FindChunkHeader(file, IdList, &listSize, remaining); FAILED(hr)) return hr;
        if (remaining && *remaining < ListTypeBytes) return QV_E_NOTFOUND;
        if (const HRESULT hr = ReadWhole(file, &type, sizeof type); FAILED(hr)) return hr;
        if (remaining) *remaining -= ListTypeBytes;
        if (type == listType) {
            if (size) *size = listSize - std::min(listSize, ListTypeBytes);
            return S_OK;
        }
        // A list too short for a type ends before the bytes that were read as one.
        const LONGLONG rest = static_cast<LONGLONG>(PaddedSize(listSize)) - ListTypeBytes;
        SeekFile(file, rest, FILE_CURRENT);
        if (remaining) *remaining -= rest;
    }
}

HRESULT riff_FindListChunkFromStart(HANDLE file, DWORD listType, DWORD* size) {
    LONGLONG left = 0;
    const HRESULT hr = EnterRiff(file, &left);
    return FAILED(hr) ? hr : riff_FindListChunk(file, listType, size, &left);
}

HRESULT riff_GetNumListEntries(HANDLE file, LONG* count, LONGLONG* remaining) {
    KeepPosition keep(file);
    *count = 0;
    while (!remaining || *remaining >= ChunkHeaderBytes) {
        if (const HRESULT hr = StepOverChunk(file, remaining); FAILED(hr)) return hr;
        ++*count;
    }
    return S_OK;
}

HRESULT riff_SeekListEntry(HANDLE file, LONG index, LONGLONG* remaining) {
    for (LONG i = 0; i < index; ++i) {
        if (remaining && *remaining < ChunkHeaderBytes) return QV_E_NOTFOUND;
        if (const HRESULT hr = StepOverChunk(file, remaining); FAILED(hr)) return hr;
    }
    return S_OK;
}

HRESULT riff_DeleteChunk(HANDLE file, DWORD id, DWORD* removed, BOOL list) {
    if (removed) *removed = 0;
    LONGLONG left = 0;
    DWORD size = 0;
    HRESULT hr = EnterRiff(file, &left);
    if (FAILED(hr)) return QV_E_NORIFF;
    hr = list ? riff_FindListChunk(file, id, &size, &left) : riff_FindChunkHeader(file, id, &size, &left);
    if (FAILED(hr)) return hr;

    const LONGLONG data = SeekFile(file, 0, FILE_CURRENT);
    LONGLONG to = data - ChunkHeaderBytes - (list ? ListTypeBytes : 0);
    LONGLONG from = std::min<LONGLONG>(data + static_cast<LONGLONG>(PaddedSize(size)), GetFileSize64(file));
    const LONGLONG gone = from - to;
    BYTE block[CopyBlock];
    for (DWORD read = CopyBlock; read == CopyBlock;) {
        SeekFile(file, from, FILE_BEGIN);
        if (!ReadFile(file, block, CopyBlock, &read, nullptr)) return QV_E_READ;
        SeekFile(file, to, FILE_BEGIN);
        if (hr = WriteWhole(file, block, read); FAILED(hr)) return hr;
        from += read;
        to += read;
    }
    if (!SetEndOfFile(file)) return QV_E_WRITE;
    if (removed) *removed = static_cast<DWORD>(gone);
    return riff_UpdateRIFFSize(file, -gone);
}

HRESULT riff_WriteANSIString(HANDLE file, LPCSTR text, DWORD* written) {
    std::string padded(text);
    padded.resize(PaddedSize(static_cast<DWORD>(padded.size() + 1)));
    const HRESULT hr = WriteWhole(file, padded.data(), static_cast<DWORD>(padded.size()));
    if (written) *written = SUCCEEDED(hr) ? static_cast<DWORD>(padded.size()) : 0;
    return hr;
}

HRESULT riff_ReadANSIString(HANDLE file, LPSTR out, DWORD size, DWORD* chunkSize) {
    if (size == 0) return E_INVALIDARG;
    const DWORD bytes = std::min(size, *chunkSize);
    const HRESULT hr = ReadWhole(file, out, bytes);
    out[FAILED(hr) || bytes == 0 ? 0 : bytes - 1] = 0;
    if (FAILED(hr)) return hr;
    SeekFile(file, static_cast<LONGLONG>(PaddedSize(*chunkSize) - bytes), FILE_CURRENT);
    ++*chunkSize;
    return S_OK;
}
