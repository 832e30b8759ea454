#include "platform/base/module.h"
#include "kernel/kernel.h"
#include "kernel/runtime/registry.h"
#include "platform/base/text.h"
#include "plugins/effects/pack.h"

// What the pack exports.

namespace {

HRESULT RegisterClasses(BOOL enable) {
    for (const ClassTableRow& row : PackClasses()) {
        const HRESULT hr = QvRegisterServer(PlugInModule(), row.clsid, FromWide(row.name).c_str(), enable);
        if (FAILED(hr)) return hr;
    }
    return S_OK;
}

}  // namespace

BOOL DllMain(HINSTANCE instance, DWORD reason, void* reserved) {
    if (reason == DLL_PROCESS_ATTACH) {
        if (!AttachPlugIn(instance, reserved)) return FALSE;
        AttachPack();
        return TRUE;
    }
    if (reason != DLL_PROCESS_DETACH) return KernelMain(instance, reason, reserved);
    DetachPack();
    return DetachPlugIn(reserved);
}

extern "C" {

HRESULT DllGetClassObject(REFCLSID clsid, REFIID iid, void** object) {
    return GetTableClass(PackClasses(), clsid, iid, object);
}

HRESULT DllCanUnloadNow() { return CanUnloadModule(); }
HRESULT DllRegisterServer() { return RegisterClasses(TRUE); }
HRESULT DllUnregisterServer() { return RegisterClasses(FALSE); }
}
