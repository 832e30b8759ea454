#include <cstdlib>

#include "platform/base/module.h"
#include "platform/com/object.h"

// An effect that ends whatever process tries to make it.

BOOL DllMain(HINSTANCE, DWORD, void*) { return TRUE; }

extern "C" HRESULT DllGetClassObject(REFCLSID, REFIID, void**) { std::_Exit(99); }
