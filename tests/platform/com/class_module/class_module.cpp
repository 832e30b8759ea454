#include "tests/platform/com/class_module/class_module.h"

#include "platform/base/module.h"
#include "platform/com/stream.h"

// A module with one class, whose objects know nothing but their class id.

namespace {

class ModuleObject final : public ComObject<IPersist> {
public:
    HRESULT GetClassID(CLSID* clsid) override {
        *clsid = CLSID_ModuleObject;
        return S_OK;
    }
};

}  // namespace

BOOL DllMain(HINSTANCE, DWORD, void*) { return TRUE; }

extern "C" HRESULT DllGetClassObject(REFCLSID clsid, REFIID iid, void** object) {
    *object = nullptr;
    return clsid == CLSID_ModuleObject ? HandOut(new ClassFactory<ModuleObject>, iid, object)
                                       : CLASS_E_CLASSNOTAVAILABLE;
}
