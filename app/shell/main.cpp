#include "app/shell/crash_report.h"
#include "app/shell/main_loop.h"
#include "app/shell/start.h"
#include "platform/base/module.h"
#include "platform/base/thread.h"

namespace {

int RunTarvex(HINSTANCE instance, LPSTR) {
    SetCrashReporter(CrashReport_Write);
    if (!App_Init(instance, SW_SHOWNORMAL)) return App_Shutdown(1);
    const int exitCode = guarded("GUI", App_MessageLoop, CrashExitCode, App_ReportException);
    // After a fault nothing in memory is worth storing.
    if (exitCode == CrashExitCode) ExitProcess(CrashExitCode);
    return App_Shutdown(exitCode);
}

}  // namespace

int main(int argc, char** argv) { return RunProgram(argc, argv, RunTarvex); }
