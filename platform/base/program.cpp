#include <cstdio>
#include <cstdlib>

#include "platform/base/fault.h"
#include "platform/base/module.h"
#include "platform/base/module_events.h"
#include "platform/base/thread.h"

namespace {

/// Behind the first token, which names the program and may stand in quotes.
LPSTR ArgumentsOf(LPSTR commandLine) {
    const char end = *commandLine == '"' ? '"' : ' ';
    LPSTR position = commandLine + (end == '"');
    while (*position && *position != end) ++position;
    if (*position) ++position;
    while (*position == ' ') ++position;
    return position;
}

FaultAnswer PassOn(const FaultRecord&, void*) { return FaultAnswer::PassOn; }

}  // namespace

int RunProgram(int argc, char** argv, int (*body)(HINSTANCE instance, LPSTR commandLine)) {
    SetCommandLineArguments(argc, argv);
    int result = EXIT_FAILURE;
    if (AttachLinkedModules()) {
        result = guarded(
            "Program", [&] { return body(GetModuleHandle(nullptr), ArgumentsOf(GetCommandLine())); }, CrashExitCode,
            PassOn);
    } else {
        std::fprintf(stderr, "A library of this program refuses to start.\n");
    }
    NotifyProcessEnd();
    return result;
}
