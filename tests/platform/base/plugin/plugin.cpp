#include "platform/base/module.h"

// A module that asks the test for everything it does.

BOOL DllMain(HINSTANCE instance, DWORD reason, void* reserved) {
    using Observer = BOOL (*)(HINSTANCE, DWORD, void*);
    const auto observer = reinterpret_cast<Observer>(GetProcAddress(GetModuleHandle(nullptr), "OnModuleEvent"));
    return !observer || observer(instance, reason, reserved);
}

extern "C" int PluginAnswer() { return 42; }
