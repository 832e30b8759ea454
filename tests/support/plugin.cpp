#include "platform/base/module.h"
#include "platform/window/headless.h"
#include "plugins/framework/server.h"

/// With the framework built in the test program is a format plug-in, with its texts and dialogs.
BOOL DllMain(HINSTANCE instance, DWORD reason, void* reserved) {
    if (reason == DLL_PROCESS_DETACH) return DetachPlugIn(reserved);
    if (reason != DLL_PROCESS_ATTACH) return TRUE;
    user::StartHeadless();
    return AttachPlugIn(instance, reserved);
}
