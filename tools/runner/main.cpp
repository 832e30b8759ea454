#include <cstdio>
#include <cstdlib>

#include "platform/base/command_line.h"
#include "platform/base/file.h"
#include "platform/base/module.h"
#include "platform/base/thread.h"

// RunDLL32.exe <module>,<entry> <rest>: calls one function of a module in a process of its own, so that a crash of
// what it tries out ends nothing else.

namespace {

using Entry = LONG (*)(HWND window, HINSTANCE module, LPSTR commandLine, int show);

/// From _Name@16, as callers know the entry, to the name that the module exports.
std::string ExportedName(std::string name) {
    if (!name.starts_with('_') || name.find('@') == std::string::npos) return name;
    return name.substr(1, name.find('@') - 1);
}

int Fail(const char* what, const std::string& name) {
    std::fprintf(stderr, "%s: %s\n", what, ReadablePath(name).c_str());
    return EXIT_FAILURE;
}

int Run(HINSTANCE, LPSTR commandLine) {
    std::string_view rest = commandLine;
    const std::string target = TakeArgument(rest);
    const std::size_t comma = target.rfind(',');
    if (comma == std::string::npos) return Fail("Expected <module>,<entry>", target);

    const HMODULE module = LoadLibrary(target.substr(0, comma).c_str());
    if (!module) return Fail("The module can't be loaded", target);
    const auto entry = reinterpret_cast<Entry>(GetProcAddress(module, ExportedName(target.substr(comma + 1)).c_str()));
    if (!entry) return Fail("The module has no such entry", target);

    constexpr int ShowNormal = 1;
    entry(nullptr, module, std::string(rest).data(), ShowNormal);
    return EXIT_SUCCESS;
}

}  // namespace

int main(int argc, char** argv) { return RunProgram(argc, argv, Run); }
