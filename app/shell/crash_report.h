#pragma once

#include "platform/base/fault.h"

// What happens when the program itself fails.

/// For SetCrashReporter.
void CrashReport_Write(const FaultRecord& fault);
/// The filter of the main thread: writes the report, tells the user, and lets the program end.
FaultAnswer App_ReportException(const FaultRecord& fault, void*);
