#pragma once

#include "platform/base/registry.h"
#include "platform/com/object.h"

// How a format plug-in makes itself known. Its texts reach the host through its classes.

struct FILEFORMAT_REG {
    HMODULE module;
    CLSID clsid;
    LPCSTR name;  ///< at most 63 bytes, or the host skips the entry
    LPCSTR extensions;
    LPCSTR typeName;
    DWORD access;
    DWORD streamType;
    DWORD reserved;
    LANGID language;
};

extern "C" {
HRESULT QvFileFormat_Register(const FILEFORMAT_REG* registration);
HRESULT QvFileFormat_RegisterEx(HMODULE module, REFCLSID clsid, LPCSTR name, DWORD access, DWORD streamType);
HRESULT QvFileFormat_Unregister(REFCLSID clsid);
HRESULT QvDeleteRegKeyTree(HKEY parent, LPCSTR name);
}
