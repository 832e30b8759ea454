#include "kernel/runtime/iff.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>

#include "kernel/runtime/chunks.h"

namespace {

constexpr DWORD BigEndianCode(const char (&code)[5]) { return __builtin_bswap32(FourCC(code)); }

constexpr DWORD IdForm = BigEndianCode("FORM");
constexpr DWORD IdAiff = BigEndianCode("AIFF");
constexpr DWORD IdCommon = BigEndianCode("COMM");
constexpr DWORD IdSound = BigEndianCode("SSND");
constexpr DWORD IdMarkers = BigEndianCode("MARK");

constexpr WORD FormatSigned8 = 0xFE01;
constexpr WORD FormatBigEndian = 0xFE02;
constexpr DWORD FallbackRate = 44100;

#pragma pack(push, 1)
struct CommonChunk {
    WORD channels;
    DWORD frames;
    WORD sampleBits;
    WORD rate[5];
};
#pragma pack(pop)
static_assert(sizeof(CommonChunk) == 18);

HRESULT ReadHeader(HANDLE file, DWORD* id, DWORD* size) {
    QVIFFCHUNK header;
    const HRESULT hr = iff_ReadChunkHdr(file, &header);
    if (SUCCEEDED(hr)) {
        *id = header.id;
        *size = header.size;
    }
    return hr;
}

}  // namespace

void iff_ByteSwap16(void* buffer, LONG count) {
    auto* bytes = static_cast<BYTE*>(buffer);
    for (LONG i = 0; i < count; ++i, bytes += 2) std::swap(bytes[0], bytes[1]);
}

void iff_ByteSwap32(void* buffer, LONG count) {
    auto* bytes = static_cast<BYTE*>(buffer);
    for (LONG i = 0; i < count; ++i, bytes += 4) std::reverse(bytes, bytes + 4);
}

HRESULT iff_ReadDWORD(HANDLE file, DWORD* value) {
    const HRESULT hr = ReadWhole(file, value, sizeof *value);
    iff_ByteSwap32(value, 1);
    return hr;
}

HRESULT iff_ReadWORD(HANDLE file, WORD* value) {
    const HRESULT hr = ReadWhole(file, value, sizeof *value);
    iff_ByteSwap16(value, 1);
    return hr;
}

HRESULT iff_ReadChunkHdr(HANDLE file, QVIFFCHUNK* header) {
    const HRESULT hr = ReadWhole(file, header, sizeof *header);
    iff_ByteSwap32(header, 2);
    return hr;
}

HRESULT iff_WriteDWORD(HANDLE file, DWORD value) {
    iff_ByteSwap32(&value, 1);
    return WriteWhole(file, &value, sizeof value);
}

HRESULT iff_WriteWORD(HANDLE file, WORD value) {
    iff_ByteSwap16(&value, 1);
    return WriteWhole(file, &value, sizeof value);
}

HRESULT iff_WriteChunk(HANDLE file, const QVIFFCHUNK* header) {
    QVIFFCHUNK swapped = *header;
    iff_ByteSwap32(&swapped, 2);
    return WriteWhole(file, &swapped, sizeof swapped);
}

HRESULT iff_WriteFileID(HANDLE file, DWORD formType, DWORD size) {
    const QVIFFCHUNK header{IdForm, size};
    const HRESULT hr = iff_WriteChunk(file, &header);
    return FAILED(hr) ? hr : iff_WriteDWORD(file, formType);
}

HRESULT iff_ReadFormType(HANDLE file, QVIFFCHUNK* header, DWORD* formType) {
    if (const HRESULT hr = iff_ReadChunkHdr(file, header); FAILED(hr)) return hr;
    return header->id == IdForm ? iff_ReadDWORD(file, formType) : QV_E_FORMAT;
}

BOOL iff_IsAIFFFile(HANDLE file, DWORD* formSize) {
    QVIFFCHUNK header;
    DWORD type = 0;
    SeekFile(file, 0, FILE_BEGIN);
    if (FAILED(iff_ReadFormType(file, &header, &type)) || type != IdAiff) return FALSE;
    if (formSize) *formSize = header.size;
    return TRUE;
}

ULONGLONG iff_SkipChunk(HANDLE file, DWORD size) { return SkipChunkData(file, size); }

HRESULT iff_FindChunkHeader(HANDLE file, DWORD id, DWORD* size, LONGLONG* remaining) {
    return FindChunk(file, id, size, remaining, ReadHeader);
}

HRESULT iff_SeekChunkHeader(HANDLE file, DWORD id, DWORD* size) { return iff_FindChunkHeader(file, id, size, nullptr); }

HRESULT iff_FindChunkFromStart(HANDLE file, DWORD id, DWORD* size) {
    *size = 0;
    QVIFFCHUNK header;
    DWORD type = 0;
    SeekFile(file, 0, FILE_BEGIN);
    if (const HRESULT hr = iff_ReadChunkHdr(file, &header); FAILED(hr)) return hr;
    if (header.id != IdForm || FAILED(iff_ReadDWORD(file, &type))) return QV_E_NORIFF;
    return FAILED(iff_SeekChunkHeader(file, id, size)) ? QV_E_NOTFOUND : S_OK;
}

HRESULT iff_FindMarker(HANDLE file, WORD id, QVAIFFMARKER* marker) {
    DWORD size = 0;
    WORD count = 0;
    if (const HRESULT hr = iff_FindChunkFromStart(file, IdMarkers, &size); FAILED(hr)) return hr;
    if (const HRESULT hr = iff_ReadWORD(file, &count); FAILED(hr)) return hr;
    LONGLONG left = size;
    for (; count > 0 && left > 0; --count) {
        if (FAILED(ReadWhole(file, marker, sizeof *marker))) return QV_E_NORIFF;
        marker->id = __builtin_bswap16(marker->id);
        marker->position = __builtin_bswap32(marker->position);
        if (marker->id == id) return S_OK;
        // The count byte and the name together have an even length.
        const DWORD name = marker->nameLength | 1u;
        SeekFile(file, name, FILE_CURRENT);
        left -= static_cast<LONGLONG>(name + sizeof *marker);
    }
    return QV_E_NOTFOUND;
}

DWORD aiff_ConvertRate(const WORD* rate) {
    if (rate[0] & 0x8000) return FallbackRate;
    ULONGLONG mantissa = 0;
    for (int i = 1; i < 5; ++i) mantissa = mantissa << 16 | rate[i];
    const double value = std::ldexp(static_cast<double>(mantissa), (rate[0] & 0x7FFF) - 16383 - 63);
    return static_cast<DWORD>(std::min(value, 4294967295.0));
}

HRESULT iff_GetAIFFWfx(HANDLE file, WAVEFORMATEX* format, DWORD* frames, DWORD* dataStart) {
    DWORD formSize = 0, size = 0;
    if (!iff_IsAIFFFile(file, &formSize)) return QV_E_FORMAT;
    const LONGLONG firstChunk = SeekFile(file, 0, FILE_CURRENT);

    LONGLONG left = formSize;
    CommonChunk common;
    if (const HRESULT hr = iff_FindChunkHeader(file, IdCommon, &size, &left); FAILED(hr)) return hr;
    if (const HRESULT hr = ReadWhole(file, &common, sizeof common); FAILED(hr)) return hr;
    iff_ByteSwap16(&common.channels, 1);
    iff_ByteSwap32(&common.frames, 1);
    iff_ByteSwap16(&common.sampleBits, 6);

    WORD rate[5];
    std::memcpy(rate, common.rate, sizeof rate);
    const DWORD alignment = common.channels * ((common.sampleBits + 7u) / 8);
    const DWORD samplesPerSecond = aiff_ConvertRate(rate);
    const DWORD statedFrames = common.frames;
    if (alignment > 0xFFFF) return QV_E_FORMAT;
    if (format) {
        format->wFormatTag = common.sampleBits == 8 ? FormatSigned8 : FormatBigEndian;
        format->nChannels = common.channels;
        format->nSamplesPerSec = samplesPerSecond;
        format->nAvgBytesPerSec = alignment * samplesPerSecond;
        format->nBlockAlign = static_cast<WORD>(std::max<DWORD>(alignment, 1));
        format->wBitsPerSample = common.sampleBits;
    }

    SeekFile(file, firstChunk, FILE_BEGIN);
    left = formSize;
    DWORD offset = 0, blockSize = 0;
    if (const HRESULT hr = iff_FindChunkHeader(file, IdSound, &size, &left); FAILED(hr)) return hr;
    if (FAILED(iff_ReadDWORD(file, &offset)) || FAILED(iff_ReadDWORD(file, &blockSize))) return QV_E_READ;
    const ULONGLONG head = 8ull + offset;
    const DWORD dataSize = size > head ? static_cast<DWORD>(size - head) : 0;
    if (frames) *frames = std::min(dataSize / std::max<DWORD>(alignment, 1), statedFrames);
    if (dataStart) *dataStart = static_cast<DWORD>(SeekFile(file, 0, FILE_CURRENT) + offset);
    return S_OK;
}
