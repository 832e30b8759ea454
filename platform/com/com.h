#pragma once

#include "platform/com/object.h"

// Creating objects by class id, GUID texts and the heap that all modules share.

constexpr DWORD CLSCTX_INPROC_SERVER = 1;
constexpr DWORD CLSCTX_ALL = 23;

// Counted for each thread. Objects cross threads freely.
HRESULT CoInitialize(void* reserved);
void CoUninitialize();
HRESULT OleInitialize(void* reserved);
void OleUninitialize();

/// Classes of the layer first, then those that the registry names a module for.
HRESULT CoCreateInstance(REFCLSID clsid, IUnknown* outer, DWORD context, REFIID iid, void** object);
HRESULT CoGetClassObject(REFCLSID clsid, DWORD context, void* server, REFIID iid, void** object);
void CoFreeUnusedLibraries();

/// Adds a class of the layer itself. The factory lives as long as the process.
void RegisterLayerClass(REFCLSID clsid, IClassFactory* factory);

void* CoTaskMemAlloc(std::size_t bytes);
void CoTaskMemFree(void* block);

HRESULT CoCreateGuid(GUID* guid);
/// Upper case in braces: 38 characters and a terminator; 0 when the buffer is smaller.
int StringFromGUID2(REFGUID guid, LPWSTR out, int size);
HRESULT CLSIDFromString(LPCWSTR text, CLSID* clsid);

using DLLGETCLASSOBJECT = HRESULT (*)(REFCLSID clsid, REFIID iid, void** object);
using DLLREGISTERSERVER = HRESULT (*)();
