#pragma once

#include "platform/com/stream.h"

// A flat RIFF file in a stream: chunks one after the other, which nothing pads to even sizes. Every step goes forward,
// and no size is believed that the stream doesn't have.

/// All bytes or QV_E_READ.
HRESULT RiffStream_Read(IStream* stream, void* data, DWORD size);
HRESULT RiffStream_Write(IStream* stream, const void* data, DWORD size);

HRESULT RiffStream_WriteFormHeader(IStream* stream, DWORD formType, DWORD size);
/// The form grows with it.
HRESULT RiffStream_WriteChunkHeader(IStream* stream, DWORD id, DWORD size);
HRESULT RiffStream_AddToFormSize(IStream* stream, DWORD delta);
/// For a chunk that was written before its size was known. The form grows, too. Scripts know theirs; files that are
/// written piece by piece need it.
HRESULT RiffStream_AddToChunkSize(IStream* stream, LONGLONG chunkStart, DWORD delta);
HRESULT RiffStream_AddToChunkSizeById(IStream* stream, DWORD id, DWORD delta);

/// QV_E_READ when the stream isn't RIFF, or ends before the form does.
HRESULT RiffStream_ReadFormHeader(IStream* stream, DWORD* formType, DWORD* size);
HRESULT RiffStream_ReadChunkHeader(IStream* stream, DWORD* id, DWORD* size);
/// The first chunk with that id, from the start; the stream then stands at its data. S_FALSE when there is none.
HRESULT RiffStream_FindChunk(IStream* stream, DWORD id, DWORD* size);
/// The same behind the chunk on whose header the stream stands.
HRESULT RiffStream_FindNextChunk(IStream* stream, DWORD id, DWORD* size);
/// Of the chunk whose header was just read or written; -1 when the stream can't tell its position.
LONGLONG RiffStream_ChunkStart(IStream* stream);
