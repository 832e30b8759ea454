#pragma once

#include <memory>
#include <string>

#include "platform/base/registry.h"
#include "platform/com/object.h"

// Whole registry keys, registration of classes, and GUID texts without braces.

extern "C" {
LONG QvRegGetSubKeyCount(HKEY key, LPCSTR subKey, DWORD* longestName);
LONG QvRegDeleteKey(HKEY key, LPCSTR subKey);
BOOL QvIsPowerUser();
HRESULT QvRegisterServer(HINSTANCE module, REFCLSID clsid, LPCSTR description, BOOL enable);
HRESULT QvSelfRegister_IsSupported(LPCSTR path);
HRESULT QvSelfRegister_Register(LPCSTR path, BOOL unregister);
/// Lower case, without braces. The other form is StringFromGUID2; never mix them.
HRESULT QvGuidToString(const GUID* guid, LPSTR out, LONG size);
HRESULT QvGuidFromString(LPCSTR text, GUID* guid);
HRESULT QvDllCreateInstance(HMODULE module, REFCLSID clsid, IUnknown* outer, REFIID iid, void** object);
}

/// Upper case in braces, as registry keys are named.
std::string BracedGuid(REFGUID guid);

struct KeyCloser {
    using pointer = HKEY;
    void operator()(HKEY key) const { RegCloseKey(key); }
};
/// Owns an open key.
using UniqueKey = std::unique_ptr<RegistryKeyHandle, KeyCloser>;
inline UniqueKey OpenKey(HKEY root, const std::string& path) {
    HKEY key = nullptr;
    return UniqueKey(RegOpenKey(root, path.c_str(), &key) == ERROR_SUCCESS ? key : nullptr);
}
inline UniqueKey CreateKey(HKEY root, const std::string& path) {
    HKEY key = nullptr;
    return UniqueKey(RegCreateKey(root, path.c_str(), &key) == ERROR_SUCCESS ? key : nullptr);
}
LONG StoreText(HKEY key, LPCSTR name, const std::string& text);
std::string ReadText(HKEY key, LPCSTR name);  ///< empty when it isn't there
LONG StoreNumber(HKEY key, LPCSTR name, DWORD number);

/// ROOT\PRODUCT\5.0, below which a version of a product keeps what it stores.
std::string VersionKey(const std::string& root, LPCSTR product, DWORD version);
inline constexpr char ProductsKey[] = "Software\\Quorvane";

// What all our products and their plug-ins know of each other. Without a value the text is empty.
inline constexpr char SHARED_HELPFOLDER[] = "HelpFolder";
inline constexpr char SHARED_WEBSITE[] = "WebSite";
inline constexpr char SHARED_FEEDBACKADDRESS[] = "FeedbackAddress";
std::string SharedInformation(LPCSTR name);
void StoreSharedInformation(LPCSTR name, const std::string& text);
