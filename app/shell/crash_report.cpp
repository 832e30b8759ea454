#include "app/shell/crash_report.h"

#include <cstring>

#include "app/program.h"
#include "app/shell/splash.h"
#include "kernel/ui/error_box.h"

namespace {

struct ReportText {
    explicit ReportText(const FaultRecord& fault) {
        QvErrorHandler_DumpExceptionRecord(text, sizeof text, fault.place, &fault, 0);
    }
    char text[4096]{};
};

}  // namespace

void CrashReport_Write(const FaultRecord& fault) {
    const ReportText report(fault);
    WriteCrashReport(report.text, std::strlen(report.text));
}

FaultAnswer App_ReportException(const FaultRecord& fault, void*) {
    CrashReport_Write(fault);
    // The box may fail as well. The program ends in either case.
    guarded("GUI", [&] {
        Splash_Close();
        QvErrorHandler_DetailsInit();
        QvErrorHandler_DetailsAddString(GuardedFault, "%s", PROGRAM_NAME);
        QvErrorHandler_DetailsAddString(GuardedFault, "%s", ReportText(fault).text);
        QvErrorHandler_MsgBox(program.frame, MB_ICONEXCLAMATION, QVOPERATION(0), GuardedFault, nullptr, FALSE);
        return S_OK;
    });
    return FaultAnswer::Take;
}
