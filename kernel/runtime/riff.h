#pragma once

#include "kernel/runtime/results.h"
#include "platform/base/file.h"

// RIFF files through file handles. `remaining` counts the bytes left in the region that is searched; without
// it a search runs to the end of the file. Sizes from files are unsigned, and a skip only goes forward.

struct QVRIFFDATA {
    DWORD size;
    void* data;  ///< a locked global block that the caller frees
};

extern "C" {
HRESULT riff_ReadFileID(HANDLE file, DWORD* size, DWORD* formType);
HRESULT riff_SeekDataStart(HANDLE file);
HRESULT riff_ReadChunkHeader(HANDLE file, DWORD* id, DWORD* size);
HRESULT riff_ReadListHeader(HANDLE file, DWORD* listType, DWORD* size);
ULONGLONG riff_SkipChunk(HANDLE file, DWORD size);  ///< the padded size
HRESULT riff_ReadData(HANDLE file, void* buffer, DWORD size);
HRESULT riff_ReadDataBounded(HANDLE file, void* buffer, DWORD chunkSize, DWORD bufferSize);
HRESULT riff_ReadDataAlloc(HANDLE file, QVRIFFDATA* data);
HRESULT riff_WriteChunkHeader(HANDLE file, DWORD id, DWORD size);
HRESULT riff_WriteChunk(HANDLE file, DWORD id, const void* data, DWORD size, DWORD* written);
HRESULT riff_WriteListHeader(HANDLE file, DWORD listType, DWORD size);
HRESULT riff_WriteFileID(HANDLE file, DWORD formType, DWORD size);
HRESULT riff_SetRIFFSize(HANDLE file, DWORD size);
HRESULT riff_UpdateRIFFSize(HANDLE file, LONGLONG delta);
HRESULT riff_GetFileSize(HANDLE file, DWORD* size);
HRESULT riff_SaveLocation(HANDLE file, LONGLONG* position);
HRESULT riff_RestoreLocation(HANDLE file, LONGLONG position);
HRESULT riff_ValidateChunkHeader(DWORD id, DWORD size);
HRESULT riff_FindChunkHeader(HANDLE file, DWORD id, DWORD* size, LONGLONG* remaining);
HRESULT riff_FindChunkHeaderInRIFF(HANDLE file, DWORD id, DWORD* size, LONGLONG* remaining);
HRESULT riff_FindListChunk(HANDLE file, DWORD listType, DWORD* size, LONGLONG* remaining);
HRESULT riff_FindListChunkFromStart(HANDLE file, DWORD listType, DWORD* size);
HRESULT riff_GetNumListEntries(HANDLE file, LONG* count, LONGLONG* remaining);
HRESULT riff_SeekListEntry(HANDLE file, LONG index, LONGLONG* remaining);
HRESULT riff_DeleteChunk(HANDLE file, DWORD id, DWORD* removed, BOOL list);
HRESULT riff_WriteANSIString(HANDLE file, LPCSTR text, DWORD* written);
HRESULT riff_ReadANSIString(HANDLE file, LPSTR out, DWORD size, DWORD* chunkSize);
}
