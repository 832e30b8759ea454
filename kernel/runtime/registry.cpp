#include "kernel/runtime/registry.h"

#include <algorithm>
#include <memory>
#include <string>

#include "kernel/runtime/file_version.h"
#include "platform/base/module.h"
#include "platform/base/system.h"
#include "platform/base/text.h"
#include "platform/com/com.h"

namespace {

struct LibraryDeleter {
    using pointer = HMODULE;
    void operator()(HMODULE module) const { FreeLibrary(module); }
};

}  // namespace

LONG QvRegGetSubKeyCount(HKEY key, LPCSTR subKey, DWORD* longestName) {
    if (longestName) *longestName = 1;
    HKEY opened = nullptr;
    if (RegOpenKeyEx(key, subKey, 0, KEY_READ, &opened) != ERROR_SUCCESS) return -1;
    DWORD count = 0, longest = 0;
    const LONG error = RegQueryInfoKey(opened, nullptr, nullptr, nullptr, &count, &longest, nullptr, nullptr, nullptr,
                                       nullptr, nullptr, nullptr);
    RegCloseKey(opened);
    if (error != ERROR_SUCCESS) return -1;
    if (longestName) *longestName = longest + 1;
    return static_cast<LONG>(count);
}

LONG QvRegDeleteKey(HKEY key, LPCSTR subKey) {
    HKEY opened = nullptr;
    if (const LONG error = RegOpenKey(key, subKey, &opened); error != ERROR_SUCCESS) return error;
    // Always the first one: the others move up when it has gone.
    LONG error = ERROR_SUCCESS;
    std::string name(256, 0);
    while (error == ERROR_SUCCESS) {
        const LONG found = RegEnumKey(opened, 0, name.data(), static_cast<DWORD>(name.size()));
        if (found == ERROR_NO_MORE_ITEMS) break;
        if (found == ERROR_MORE_DATA)
            name.resize(name.size() * 2);
        else
            error = found != ERROR_SUCCESS ? found : QvRegDeleteKey(opened, name.c_str());
    }
    RegCloseKey(opened);
    return error != ERROR_SUCCESS ? error : RegDeleteKey(key, subKey);
}

BOOL QvIsPowerUser() {
    static constexpr char Key[] = "SOFTWARE\\Microsoft\\Windows NT\\CurrentVersion\\~QvTestLoginPrivilege";
    HKEY key = nullptr;
    if (RegCreateKey(HKEY_LOCAL_MACHINE, Key, &key) != ERROR_SUCCESS) return FALSE;
    RegCloseKey(key);
    RegDeleteKey(HKEY_LOCAL_MACHINE, Key);
    return TRUE;
}

HRESULT QvRegisterServer(HINSTANCE module, REFCLSID clsid, LPCSTR description, BOOL enable) {
    const std::string id = BracedGuid(clsid);
    const UniqueKey classes = CreateKey(HKEY_CLASSES_ROOT, "CLSID");
    if (!classes) return E_FAIL;
    if (!enable) {
        QvRegDeleteKey(classes.get(), id.c_str());
        return S_OK;
    }
    const std::string path = ModulePath(module);
    if (path.empty()) return E_FAIL;
    const UniqueKey server = CreateKey(classes.get(), id + "\\InProcServer32"), key = OpenKey(classes.get(), id);
    const bool isStored =
        server && RegSetValues({TextValue(key.get(), "", description), TextValue(server.get(), "", path),
                                TextValue(server.get(), "ThreadingModel", "Both")}) == ERROR_SUCCESS;
    return isStored ? S_OK : E_FAIL;
}

HRESULT QvSelfRegister_IsSupported(LPCSTR path) {
    const FileVersion version(path);
    if (version.Data().empty()) return E_FAIL;
    return version.Text("OLESelfRegister") ? S_OK : E_NOTIMPL;
}

HRESULT QvSelfRegister_Register(LPCSTR path, BOOL unregister) {
    if (const HRESULT hr = QvSelfRegister_IsSupported(path); hr != S_OK) return hr;
    const UINT oldMode = SetErrorMode(SEM_NOOPENFILEERRORBOX);
    const std::unique_ptr<void, LibraryDeleter> module(LoadLibraryEx(path, nullptr, LOAD_WITH_ALTERED_SEARCH_PATH));
    SetErrorMode(oldMode);
    if (!module) return E_FAIL;
    const auto call = reinterpret_cast<DLLREGISTERSERVER>(
        GetProcAddress(module.get(), unregister ? "DllUnregisterServer" : "DllRegisterServer"));
    return call ? call() : E_NOTIMPL;
}

HRESULT QvGuidToString(const GUID* guid, LPSTR out, LONG size) {
    const BYTE* d = guid->Data4;
    FormatBounded(out, static_cast<std::size_t>(std::max<LONG>(size, 0)),
                  "%08x-%04x-%04x-%02x%02x-%02x%02x%02x%02x%02x%02x", guid->Data1, guid->Data2, guid->Data3, d[0], d[1],
                  d[2], d[3], d[4], d[5], d[6], d[7]);
    return S_OK;
}

HRESULT QvGuidFromString(LPCSTR text, GUID* guid) {
    DWORD v[10];
    if (ScanText(text, "%08x-%04x-%04x-%04x-%02x%02x%02x%02x%02x%02x", &v[0], &v[1], &v[2], &v[3], &v[4], &v[5], &v[6],
                 &v[7], &v[8], &v[9]) != 10)
        return E_FAIL;
    *guid = {v[0], static_cast<WORD>(v[1]), static_cast<WORD>(v[2]), {HIBYTE(v[3]), LOBYTE(v[3])}};
    for (int i = 0; i < 6; ++i) guid->Data4[i + 2] = LOBYTE(v[i + 4]);
    return S_OK;
}

HRESULT QvDllCreateInstance(HMODULE module, REFCLSID clsid, IUnknown* outer, REFIID iid, void** object) {
    *object = nullptr;
    const auto getClassObject = reinterpret_cast<DLLGETCLASSOBJECT>(GetProcAddress(module, "DllGetClassObject"));
    if (!getClassObject) return E_FAIL;
    ComPtr<IClassFactory> factory;
    if (const HRESULT hr = getClassObject(clsid, IID_IClassFactory, factory.OutVoid()); FAILED(hr)) return hr;
    return factory ? factory->CreateInstance(outer, iid, object) : E_FAIL;
}

std::string BracedGuid(REFGUID guid) {
    WCHAR text[40] = u"";
    StringFromGUID2(guid, text, 40);
    return FromWide(text);
}

LONG StoreNumber(HKEY key, LPCSTR name, DWORD number) {
    return RegSetValueEx(key, name, 0, REG_DWORD, reinterpret_cast<const BYTE*>(&number), sizeof number);
}

std::vector<std::string> ClassKeysIn(HKEY key) {
    std::vector<std::string> names;
    char name[40];
    for (DWORD i = 0;; ++i) {
        const LONG error = RegEnumKey(key, i, name, sizeof name);
        if (error == ERROR_MORE_DATA) continue;  // no class id is that long
        if (error != ERROR_SUCCESS) return names;
        names.emplace_back(name);
    }
}

std::string VersionKey(const std::string& root, LPCSTR product, DWORD version) {
    return root + '\\' + product + '\\' + std::to_string(version >> 24) + '.' + std::to_string(version >> 16 & 0xFF);
}
