#include <cstdio>
#include <cstdlib>

#include "platform/base/command_line.h"
#include "platform/base/file.h"
#include "platform/base/module.h"
#include "platform/com/com.h"

// regsvr32 [/u] [/s] FILE registers a module or, with /u, takes its registration back; msiexec /z FILE does the latter
// alone. The exit code is 0 only when the module itself says that it has succeeded.

namespace {

int Fail(const char* what, const std::string& name) {
    std::fprintf(stderr, "%s: %s\n", what, ReadablePath(name).c_str());
    return EXIT_FAILURE;
}

int Register(const std::string& path, bool unregister) {
    const HMODULE module = LoadLibrary(path.c_str());
    if (!module) return Fail("The module can't be loaded", path);
    const auto call = reinterpret_cast<DLLREGISTERSERVER>(
        GetProcAddress(module, unregister ? "DllUnregisterServer" : "DllRegisterServer"));
    if (!call) return Fail("The module doesn't register itself", path);
    return SUCCEEDED(call()) ? EXIT_SUCCESS : Fail("The module reports a failure", path);
}

int Run(HINSTANCE, LPSTR commandLine) {
    constexpr std::string_view Switches = SWITCHES;
    std::string_view rest = commandLine;
    bool unregister = false;
    std::string argument = TakeArgument(rest);
    for (; argument.size() == 2 && argument[0] == '/'; argument = TakeArgument(rest)) {
        if (Switches.find(argument[1]) == std::string_view::npos) return Fail("Unknown switch", argument);
        unregister |= argument[1] != 's';
    }
    if (argument.empty() || (Switches == "z" && !unregister)) return Fail("Nothing to do", commandLine);
    OleInitialize(nullptr);
    const int result = Register(argument, unregister);
    OleUninitialize();
    return result;
}

}  // namespace

int main(int argc, char** argv) { return RunProgram(argc, argv, Run); }
