#pragma once

#include <span>
#include <string>

#include "kernel/fileio/contract/host.h"
#include "kernel/runtime/lang.h"

// What a format plug-in is, and its texts in the user's language.

/// A file format of the plug-in. Class ids count as equal when their first 10 bytes are.
struct PlugInFormat {
    CLSID clsid;
    LPCSTR name;  ///< at most 63 bytes, or the host skips the format
    LPCSTR extensions;
    LPCSTR typeName;
    DWORD access;
    DWORD streamType;
    /// Makes the class object that speaks the interface, with one reference.
    HRESULT (*create)(REFIID iid, void** object);
};

/// Each plug-in defines it.
struct PlugIn {
    std::span<const PlugInFormat> formats;
    void (*onAttach)();  ///< or NULL
};
extern const PlugIn ThisPlugIn;

BOOL AttachPlugIn(HINSTANCE instance, void* reserved);
BOOL DetachPlugIn(void* reserved);
HINSTANCE PlugInModule();
HQVLANG PlugInLanguage();
/// Of the module's strings. The framework needs some itself: 70 and 71 for rates, and 462 to 466 for the about box.
std::string PlugInText(UINT id);
std::u16string WidePlugInText(UINT id);
/// Cut to `size` characters with the terminator.
void PutText(const std::u16string& text, LPWSTR out, LONG size);

/// The host's language becomes the plug-in's.
void TakeLanguageFrom(IUnknown* site);
