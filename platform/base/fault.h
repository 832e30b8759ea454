#pragma once

#include <type_traits>

#include "platform/base/processor.h"
#include "platform/base/types.h"

// One guard for everything that may fail hard: calls into plug-ins and the entries of threads.

constexpr DWORD EXCEPTION_DATATYPE_MISALIGNMENT = 0x80000002;
constexpr DWORD EXCEPTION_ACCESS_VIOLATION = 0xC0000005;
constexpr DWORD EXCEPTION_IN_PAGE_ERROR = 0xC0000006;
constexpr DWORD EXCEPTION_ILLEGAL_INSTRUCTION = 0xC000001D;
constexpr DWORD EXCEPTION_INT_DIVIDE_BY_ZERO = 0xC0000094;
constexpr DWORD EXCEPTION_STACK_OVERFLOW = 0xC00000FD;
constexpr DWORD EXCEPTION_CPP = 0xE06D7363;  ///< a C++ exception, with its text

/// "An exception has occurred": what a guarded call answers unless its place names another code.
constexpr HRESULT GuardedFault = MakeHresult(0x8004E017);
constexpr int CrashExitCode = 99;

struct FaultRecord {
    DWORD code = 0;
    DWORD threadId = 0;
    const char* place = "";  ///< the label of the guard that caught it
    const void* address = nullptr;
    DWORD parameterCount = 0;  ///< 2 for memory faults: {1 for a write, the address}
    std::uint64_t parameters[2]{};
    ProcessorRegister registers[MostRegisters]{};
    const void* frameAddress = nullptr;  ///< of the function that failed
    const void* stackAddress = nullptr;  ///< where the copied piece of stack lay
    std::uint32_t stackBytes = 0;
    BYTE stack[4096]{};
    char text[256]{};  ///< what() of a C++ exception
};

enum class FaultAnswer { Take, PassOn };
/// Runs in the guard, after the fault, with the locks given up. What nobody takes ends the process with
/// CrashExitCode.
using FaultFilter = FaultAnswer (*)(const FaultRecord& record, void* context);

using GuardedBody = void (*)(void* context);
/// True when the body ran to its end. The plain form under the template below.
bool RunGuarded(const char* place, GuardedBody body, void* bodyContext, FaultFilter filter, void* filterContext);

/// Calls `body`; its answer, or `onFault` when a fault was taken. Without a filter faults are taken and
/// written to the crash report.
template <typename Body, typename Result = std::invoke_result_t<Body&>>
Result guarded(const char* place, Body&& body, Result onFault = Result(GuardedFault), FaultFilter filter = nullptr,
               void* context = nullptr) {
    struct Call {
        std::remove_reference_t<Body>* body;
        Result* result;
    };
    Result result = onFault;
    Call call{&body, &result};
    const bool done = RunGuarded(
        place, [](void* data) { *static_cast<Call*>(data)->result = (*static_cast<Call*>(data)->body)(); }, &call,
        filter, context);
    return done ? result : onFault;
}

/// Writes the crash report for faults. The program sets its own; the layer's writes code, place and address.
using CrashReporter = void (*)(const FaultRecord& record);
void SetCrashReporter(CrashReporter reporter);
/// Appends to the crash report file below ConfigFolder() without touching the heap.
void WriteCrashReport(const char* text, std::size_t length);
