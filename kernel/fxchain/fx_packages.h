#pragma once

#include "kernel/fxchain/audio_graph.h"

// Effect packages: whole chains under a name, for each user.

struct IQvFXPackageEnum : IUnknown {
    virtual HRESULT Next(ULONG count, tQVFXPACKAGEINFO* packages, ULONG* fetched) = 0;
    virtual HRESULT Skip(ULONG count) = 0;
    virtual HRESULT Reset() = 0;
    virtual HRESULT Clone(IQvFXPackageEnum** enumerator) = 0;
};
template <>
inline constexpr IID InterfaceId<IQvFXPackageEnum>{
    0x7357A77B, 0xAC8D, 0x11D2, {0x87, 0x3C, 0x00, 0xC0, 0x4F, 0x8E, 0xF3, 0x5F}};

extern "C" {
LONG FXPackage_OpenPackageRegKey(GUID id, HKEY* key, BOOL create);
HRESULT FXPackage_BuildPath(GUID id, LPSTR path);
HRESULT FXPackage_SetDefaultSavePath(LPCSTR folder);
HRESULT FXPackage_GetDefaultSavePath(LPSTR folder, DWORD size);
HRESULT FXPackage_GetPackageInfo(GUID id, tQVFXPACKAGEINFO* information);
/// A package without an id gets one.
HRESULT FXPackage_SavePackage(IPersistStreamInit* graph, tQVFXPACKAGEINFO* information);
HRESULT FXPackage_SavePackageData(const void* data, DWORD size, tQVFXPACKAGEINFO* information, LPCSTR extension);
HRESULT FXPackage_LoadPackage(IPersistStreamInit* graph, tQVFXPACKAGEINFO* information, BOOL restoreOnFailure,
                              BOOL reportErrors);
HRESULT FXPackage_LoadPackageData(IStream* destination, tQVFXPACKAGEINFO* information);
HRESULT FXPackage_RenamePackage(const tQVFXPACKAGEINFO* information);
HRESULT FXPackage_DeletePackage(GUID id);
HRESULT FXPackage_GetPackageCount(DWORD_PTR reserved, DWORD* count);
HRESULT FXPackage_CreateEnumerator(IQvFXPackageEnum** enumerator);
}
