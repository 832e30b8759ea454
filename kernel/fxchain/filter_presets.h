#pragma once

#include "platform/com/stream.h"

// The user's presets of an effect: its settings under a name, small ones in the registry, larger ones in files.
// `transform` picks the second store, which no effect of a chain uses.

extern "C" {
HRESULT QvDSFilter_SavePreset(IPersistStream* filter, LPCSTR name, BOOL transform);
HRESULT QvDSFilter_GetPresetCount(IPersistStream* filter, DWORD* count, BOOL transform);
/// `length`: the room, and the name's length afterwards.
HRESULT QvDSFilter_GetPresetName(IPersistStream* filter, DWORD index, LPSTR name, DWORD* length, BOOL transform);
HRESULT QvDSFilter_LoadPreset(IPersistStream* filter, LPCSTR name, BOOL transform);
HRESULT QvDSFilter_DeletePreset(IPersistStream* filter, LPCSTR name, BOOL transform);
HRESULT QvDSFilter_SetDefaultSavePath(LPCSTR folder, BOOL transform);
HRESULT QvDSFilter_GetDefaultSavePath(LPSTR folder, DWORD size, BOOL transform);
}
