#include <cstdlib>

#include "platform/base/module.h"

// Tells which version of a system component is installed, as its own set-up library does.

BOOL DllMain(HINSTANCE, DWORD, void*) { return TRUE; }

extern "C" int DirectXSetupGetVersion(DWORD* version, DWORD* revision) {
    *version = 0x00040008;
    *revision = static_cast<DWORD>(std::atoi(getenv("TEST_REVISION")));
    return 1;
}
