#pragma once

#include "kernel/fxchain/audio_graph.h"

// Whole chains as blocks that tell what they are: in streams, in memory and in files.

extern "C" {
HRESULT QvGraph_SaveToStream(IQvAudioGraph* graph, IStream* stream);
HRESULT QvGraph_CreateFromStream(IQvAudioGraph** graph, IStream* stream, BOOL reportErrors);
/// The block is locked global memory, the caller's from then on.
HRESULT QvGraph_SaveToMem(IQvAudioGraph* graph, void** block, DWORD* size);
HRESULT QvGraph_CreateFromMem(IQvAudioGraph** graph, const void* block, DWORD_PTR reserved, BOOL reportErrors);
HRESULT QvGraph_SaveToFile(IQvAudioGraph* graph, HANDLE file, DWORD* written);
HRESULT QvGraph_CreateFromFile(IQvAudioGraph** graph, HANDLE file);
HRESULT QvGraph_GetNameFromMem(const void* block, DWORD_PTR reserved, LPSTR name, int size);
// E_NOINTERFACE for a class that has no other id.
HRESULT QvGraph_MapFxGUID_OriginalToCorradaVideo(GUID* clsid);
HRESULT QvGraph_MapFxGUID_CorradaVideoToOriginal(GUID* clsid);
/// The id under which the class of an old chain may be installed today.
void NormaliseEffectClass(GUID* clsid);
}
