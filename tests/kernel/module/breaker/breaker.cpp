#include <unistd.h>

#include <cstdlib>

#include "platform/base/module.h"
#include "platform/com/object.h"

// An effect that ends whatever process tries to make it, and another one that is never done.

BOOL DllMain(HINSTANCE, DWORD, void*) { return TRUE; }

extern "C" HRESULT DllGetClassObject(REFCLSID clsid, REFIID, void**) {
    while (clsid.Data4[7] == 3) pause();
    std::_Exit(99);
}
