#pragma once

#include "kernel/runtime/results.h"
#include "platform/base/file.h"
#include "platform/media/wave_format.h"

// Big-endian IFF files, and what an AIFF file says of its sound. Codes have their first character in the
// highest byte.

struct QVIFFCHUNK {
    DWORD id;
    DWORD size;
};

#pragma pack(push, 1)
struct QVAIFFMARKER {
    WORD id;
    DWORD position;
    BYTE nameLength;
};
#pragma pack(pop)
static_assert(sizeof(QVAIFFMARKER) == 7);

extern "C" {
void iff_ByteSwap16(void* buffer, LONG count);
void iff_ByteSwap32(void* buffer, LONG count);
HRESULT iff_ReadChunkHdr(HANDLE file, QVIFFCHUNK* header);
HRESULT iff_ReadDWORD(HANDLE file, DWORD* value);
HRESULT iff_ReadWORD(HANDLE file, WORD* value);
HRESULT iff_WriteChunk(HANDLE file, const QVIFFCHUNK* header);
HRESULT iff_WriteDWORD(HANDLE file, DWORD value);
HRESULT iff_WriteWORD(HANDLE file, WORD value);
HRESULT iff_WriteFileID(HANDLE file, DWORD formType, DWORD size);
HRESULT iff_ReadFormType(HANDLE file, QVIFFCHUNK* header, DWORD* formType);
BOOL iff_IsAIFFFile(HANDLE file, DWORD* formSize);
ULONGLONG iff_SkipChunk(HANDLE file, DWORD size);  ///< the padded size
HRESULT iff_FindChunkHeader(HANDLE file, DWORD id, DWORD* size, LONGLONG* remaining);
HRESULT iff_SeekChunkHeader(HANDLE file, DWORD id, DWORD* size);
HRESULT iff_FindChunkFromStart(HANDLE file, DWORD id, DWORD* size);
HRESULT iff_FindMarker(HANDLE file, WORD id, QVAIFFMARKER* marker);
DWORD aiff_ConvertRate(const WORD* rate);
HRESULT iff_GetAIFFWfx(HANDLE file, WAVEFORMATEX* format, DWORD* frames, DWORD* dataStart);
}
