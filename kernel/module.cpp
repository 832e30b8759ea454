#include "platform/base/module.h"
#include "kernel/runtime/kernel.h"

BOOL DllMain(HINSTANCE instance, DWORD reason, void* reserved) { return KernelMain(instance, reason, reserved); }
