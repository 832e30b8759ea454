#include "app/shell/main_loop.h"
#include "app/shell/start.h"
#include "platform/base/fault.h"
#include "platform/base/module.h"

namespace {

FaultAnswer PassOn(const FaultRecord&, void*) { return FaultAnswer::PassOn; }

int RunTarvex(HINSTANCE instance, LPSTR) {
    int exitCode = 1;
    if (App_Init(instance, SW_SHOWNORMAL)) exitCode = guarded("GUI", App_MessageLoop, CrashExitCode, PassOn);
    return App_Shutdown(exitCode);
}

}  // namespace

int main(int argc, char** argv) { return RunProgram(argc, argv, RunTarvex); }
