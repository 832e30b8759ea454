#include "platform/base/module.h"
#include "kernel/kernel.h"

BOOL DllMain(HINSTANCE instance, DWORD reason, void* reserved) { return KernelMain(instance, reason, reserved); }
