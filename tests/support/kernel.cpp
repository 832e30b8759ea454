#include "kernel/kernel.h"
#include "platform/base/module.h"
#include "platform/window/headless.h"

/// With the kernel built in the test program is a module like any plug-in. Its windows lie on a desktop without screen.
BOOL DllMain(HINSTANCE instance, DWORD reason, void* reserved) {
    if (reason == DLL_PROCESS_ATTACH) user::StartHeadless();
    return KernelMain(instance, reason, reserved);
}
