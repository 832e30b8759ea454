#include <cstdlib>
#include <cstring>

#include "platform/base/module.h"
#include "platform/base/sync.h"

// A module that asks the test for everything it does.

[[maybe_unused]] static const bool isWhole = !std::getenv("PLUGIN_BREAKS") || (__builtin_trap(), false);

BOOL DllMain(HINSTANCE instance, DWORD reason, void* reserved) {
    using Observer = BOOL (*)(HINSTANCE, DWORD, void*);
    const auto observer = reinterpret_cast<Observer>(GetProcAddress(GetModuleHandle(nullptr), "OnModuleEvent"));
    return !observer || observer(instance, reason, reserved);
}

extern "C" int PluginAnswer() { return 42; }

/// For the runner: sets the event that the command line names, or fails hard.
extern "C" LONG PluginRun(HWND, HINSTANCE module, LPSTR commandLine, int) {
    if (std::strcmp(commandLine, "crash") == 0) __builtin_trap();
    char program[MAX_PATH];
    GetModuleFileName(nullptr, program, sizeof program);
    const bool isRunner = std::strstr(program, "\\RunDLL32.exe") && GetProcAddress(module, "PluginRun");
    if (isRunner) SetEvent(UniqueHandle(OpenEvent(0, FALSE, commandLine)).get());
    return 0;
}
