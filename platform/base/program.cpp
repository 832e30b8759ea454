#include <malloc.h>

#include <csignal>
#include <cstdio>
#include <cstdlib>

#include "platform/base/command_line.h"
#include "platform/base/fault.h"
#include "platform/base/module.h"
#include "platform/base/module_events.h"
#include "platform/base/thread.h"

namespace {

/// Behind the first token, which names the program.
LPSTR ArgumentsOf(LPSTR commandLine) {
    std::string_view rest = commandLine;
    TakeArgument(rest);
    return commandLine + (rest.data() - commandLine);
}

FaultAnswer PassOn(const FaultRecord&, void*) { return FaultAnswer::PassOn; }

}  // namespace

int RunProgram(int argc, char** argv, int (*body)(HINSTANCE instance, LPSTR commandLine)) {
    // Few heaps, since the library never gives back what is free at the end of each but the first. With a single one,
    // codecs that work side by side wait for each other at every packet.
    mallopt(M_ARENA_MAX, 4);
    std::signal(SIGXFSZ, SIG_IGN);  // a file that grows above the account's limit fails, not the program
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
