#include "kernel/fileio/plugin_registration.h"

#include <string>

#include "kernel/fileio/plugin_registry.h"
#include "kernel/runtime/registry.h"
#include "platform/base/module.h"
#include "platform/base/text.h"

namespace {

constexpr LANGID RegisteredLanguage = 1033;

HRESULT ResultOf(LONG error) {
    return error == ERROR_SUCCESS ? S_OK : MakeHresult(0x80070000 | (static_cast<DWORD>(error) & 0xFFFF));
}

std::string KeyOf(REFCLSID clsid) { return std::string(PlugInRegistryKey) + '\\' + BracedGuid(clsid); }

}  // namespace

HRESULT QvFileFormat_Register(const FILEFORMAT_REG* registration) {
    const std::string path = ModulePath(registration->module);
    if (path.empty()) return ResultOf(static_cast<LONG>(GetLastError()));
    HKEY made = nullptr;
    const LONG error = RegCreateKey(HKEY_LOCAL_MACHINE, KeyOf(registration->clsid).c_str(), &made);
    const UniqueKey key(made);
    if (error != ERROR_SUCCESS) return ResultOf(error);
    return ResultOf(RegSetValues({TextValue(key.get(), "", registration->name), TextValue(key.get(), "Path", path),
                                  NumberValue(key.get(), "Access", registration->access),
                                  NumberValue(key.get(), "StreamType", registration->streamType)}));
}

HRESULT QvFileFormat_RegisterEx(HMODULE module, REFCLSID clsid, LPCSTR name, DWORD access, DWORD streamType) {
    const FILEFORMAT_REG registration{module, clsid, name, nullptr, nullptr, access, streamType, 0, RegisteredLanguage};
    return QvFileFormat_Register(&registration);
}

HRESULT QvFileFormat_Unregister(REFCLSID clsid) {
    QvDeleteRegKeyTree(HKEY_LOCAL_MACHINE, KeyOf(clsid).c_str());
    return S_OK;
}

HRESULT QvDeleteRegKeyTree(HKEY parent, LPCSTR name) {
    if (!name || !*name) return E_FAIL;
    const LONG error = QvRegDeleteKey(parent, name);
    return error == ERROR_FILE_NOT_FOUND ? S_OK : ResultOf(error);
}
