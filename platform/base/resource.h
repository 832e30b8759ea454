#pragma once

#include "platform/base/types.h"

// Each module carries one container of resources, found by type, name and language. Resource memory is
// writable, 4-byte aligned, and the same at every load while the module lives.

inline const LPCSTR RT_CURSOR = MAKEINTRESOURCE(1);
inline const LPCSTR RT_BITMAP = MAKEINTRESOURCE(2);
inline const LPCSTR RT_ICON = MAKEINTRESOURCE(3);
inline const LPCSTR RT_MENU = MAKEINTRESOURCE(4);
inline const LPCSTR RT_DIALOG = MAKEINTRESOURCE(5);
inline const LPCSTR RT_STRING = MAKEINTRESOURCE(6);
inline const LPCSTR RT_FONT = MAKEINTRESOURCE(8);
inline const LPCSTR RT_ACCELERATOR = MAKEINTRESOURCE(9);
inline const LPCSTR RT_RCDATA = MAKEINTRESOURCE(10);
inline const LPCSTR RT_GROUP_CURSOR = MAKEINTRESOURCE(12);
inline const LPCSTR RT_GROUP_ICON = MAKEINTRESOURCE(14);
inline const LPCSTR RT_VERSION = MAKEINTRESOURCE(16);

HRSRC FindResource(HMODULE module, LPCSTR name, LPCSTR type);  ///< in any language
HRSRC FindResourceEx(HMODULE module, LPCSTR type, LPCSTR name, LANGID language);
/// The handle knows its own data, whatever module comes with it.
HGLOBAL LoadResource(HMODULE module, HRSRC resource);
void* LockResource(HGLOBAL data);
DWORD SizeofResource(HMODULE module, HRSRC resource);

/// The same picture as the bitmap resource at this address, drawn anew for a larger scale; NULL when there is none.
HRSRC FindScaledBitmap(const void* bitmap, int scale);

using ENUMRESLANGPROC = BOOL (*)(HMODULE module, LPCSTR type, LPCSTR name, LANGID language, LONG_PTR data);
BOOL EnumResourceLanguages(HMODULE module, LPCSTR type, LPCSTR name, ENUMRESLANGPROC callback, LONG_PTR data);

int LoadString(HINSTANCE module, UINT id, LPSTR out, int size);
