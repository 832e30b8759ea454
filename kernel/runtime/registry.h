#pragma once

#include <memory>
#include <string>
#include <vector>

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
inline LONG StoreText(HKEY key, LPCSTR name, const std::string& text) {
    return RegSetValueEx(key, name, 0, REG_SZ, reinterpret_cast<const BYTE*>(text.c_str()),
                         static_cast<DWORD>(text.size() + 1));
}
/// Empty when it isn't there.
inline std::string LoadText(HKEY key, LPCSTR name) {
    DWORD type = REG_NONE, size = 0;
    if (RegQueryValueEx(key, name, nullptr, &type, nullptr, &size) != ERROR_SUCCESS || type != REG_SZ) return {};
    std::string text(size, '\0');
    if (RegQueryValueEx(key, name, nullptr, &type, reinterpret_cast<BYTE*>(text.data()), &size) != ERROR_SUCCESS)
        return {};
    return text.c_str();
}
inline std::string LoadText(HKEY root, const std::string& path, LPCSTR name) {
    const UniqueKey key = OpenKey(root, path);
    return key ? LoadText(key.get(), name) : std::string();
}
LONG StoreNumber(HKEY key, LPCSTR name, DWORD number);
/// The names of the sub-keys that can be those of classes.
std::vector<std::string> ClassKeysIn(HKEY key);

// For RegSetValues.
inline RegistryValue TextValue(HKEY key, LPCSTR name, const std::string& text) {
    return {key, name, REG_SZ, std::string(text.c_str(), text.size() + 1)};
}
inline RegistryValue NumberValue(HKEY key, LPCSTR name, DWORD number) {
    return {key, name, REG_DWORD, std::string(reinterpret_cast<const char*>(&number), sizeof number)};
}

/// ROOT\PRODUCT\5.0, below which a version of a product keeps what it stores.
std::string VersionKey(const std::string& root, LPCSTR product, DWORD version);
inline constexpr char ProductsKey[] = "Software\\Quorvane";

// What all our products and their plug-ins know of each other. Without a value the text is empty.
inline constexpr char SHARED_HELPFOLDER[] = "HelpFolder";
inline constexpr char SHARED_WEBSITE[] = "WebSite";
inline constexpr char SHARED_FEEDBACKADDRESS[] = "FeedbackAddress";
inline constexpr char SharedKey[] = "Software\\Quorvane\\Shared Information";
inline std::string SharedInformation(LPCSTR name) { return LoadText(HKEY_LOCAL_MACHINE, SharedKey, name); }
inline void StoreSharedInformation(LPCSTR name, const std::string& text) {
    if (const UniqueKey key = CreateKey(HKEY_LOCAL_MACHINE, SharedKey)) StoreText(key.get(), name, text);
}
