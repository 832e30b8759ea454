/*
 * Holds the entry points of a plug-in DLL, driven by the table ThisPlugIn. Windows calls DllMain,
 * which attaches the plug-in; COM then asks for a factory, which looks up its class in the table
 * and lets that entry create the object. Registration walks the same table.
 */
#include <atomic>
#include <cstring>
#include <new>

#include "kernel/fileio/plugin_registration.h"
#include "kernel/kernel.h"
#include "platform/base/module.h"
#include "plugins/framework/server.h"

// What a plug-in exports. Each is built with this file, and names its formats in ThisPlugIn.

namespace {

constexpr LANGID RegisteredLanguage = 1033;

std::atomic<LONG> serverLocks = 0;

// Compares the first 10 of 16 bytes, so ids that differ only in the last six count as the same
// class, and the first match in the table wins.
bool IsSameClass(REFCLSID a, REFCLSID b) { return std::memcmp(&a, &b, 10) == 0; }

class PlugInFactory final : public ComObject<IClassFactory> {
public:
    explicit PlugInFactory(REFCLSID clsid) : clsid_(clsid) {}

    HRESULT CreateInstance(IUnknown*, REFIID iid, void** object) override {
        *object = nullptr;
        for (const PlugInFormat& format : ThisPlugIn.formats)
            if (IsSameClass(format.clsid, clsid_)) return format.create(iid, object);
        // An unknown class shows up here, since DllGetClassObject makes a factory for any id.
        return E_NOINTERFACE;
    }
    HRESULT LockServer(BOOL lock) override {
        serverLocks += lock ? 1 : -1;
        return S_OK;
    }

private:
    CLSID clsid_;
};

}  // namespace

BOOL DllMain(HINSTANCE instance, DWORD reason, void* reserved) {
    if (reason == DLL_PROCESS_DETACH) return DetachPlugIn(reserved);
    if (reason != DLL_PROCESS_ATTACH) return KernelMain(instance, reason, reserved);
    // Returning FALSE makes Windows give up loading the DLL; onAttach runs only after attaching
    // has succeeded.
    if (!AttachPlugIn(instance, reserved)) return FALSE;
    if (ThisPlugIn.onAttach) ThisPlugIn.onAttach();
    return TRUE;
}

extern "C" {

HRESULT DllGetClassObject(REFCLSID clsid, REFIID iid, void** object) {
    return HandOut(new (std::nothrow) PlugInFactory(clsid), iid, object);
}

/// Objects of the plug-in live as long as the process.
HRESULT DllCanUnloadNow() { return S_FALSE; }

HRESULT DllRegisterServer() {
    for (const PlugInFormat& format : ThisPlugIn.formats) {
        const FILEFORMAT_REG registration{PlugInModule(),    format.clsid,  format.name,       format.extensions,
                                          format.typeName,   format.access, format.streamType, 0,
                                          RegisteredLanguage};
        // Stops at the first failure; formats registered before it stay registered.
        if (const HRESULT hr = QvFileFormat_Register(&registration); FAILED(hr)) return hr;
    }
    return S_OK;
}

HRESULT DllUnregisterServer() {
    // Results are ignored, so one format that fails doesn't keep the others registered.
    for (const PlugInFormat& format : ThisPlugIn.formats) QvFileFormat_Unregister(format.clsid);
    return S_OK;
}

void DllInitClasses(DWORD) {}
}
