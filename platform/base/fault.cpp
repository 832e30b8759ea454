#include "platform/base/fault.h"

#include <fcntl.h>
#include <pthread.h>
#include <sys/mman.h>
#include <ucontext.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <climits>
#include <csetjmp>
#include <csignal>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <exception>
#include <new>
#include <string_view>

#include "platform/base/fault_stack.h"
#include "platform/base/file.h"
#include "platform/base/held_locks.h"
#include "platform/base/memory.h"
#include "platform/base/native.h"
#include "platform/base/thread_state.h"

struct FaultGuard {
    const char* place;
    FaultFilter filter;
    void* filterContext;
    FaultGuard* outer;
    std::vector<HeldLock<CRITICAL_SECTION>> sections;
    std::vector<HeldLock<Mutex>> mutexes;
    sigjmp_buf returnPoint;
};

/// Lies behind the signal stack in one mapping, so that the handler finds everything in place.
struct FaultStack {
    void* mapping;
    std::size_t mappedBytes;
    std::uintptr_t threadStackEnd;  ///< the lowest address of the thread's own stack
    volatile bool isProbingHeap;    ///< for the handlers, which the compiler doesn't see coming
    bool isReporting;
    FaultRecord record;
};

namespace {

constexpr DWORD ExceptionAborted = 0xC0000025;  // "can't be continued"
constexpr DWORD ExceptionFloatDivideByZero = 0xC000008E;
constexpr DWORD ExceptionFloatInexact = 0xC000008F;
constexpr DWORD ExceptionFloatInvalid = 0xC0000090;
constexpr DWORD ExceptionFloatOverflow = 0xC0000091;
constexpr DWORD ExceptionFloatUnderflow = 0xC0000093;
constexpr int FaultSignals[] = {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGTRAP, SIGABRT};
constexpr std::size_t SignalStackBytes = 64 * 1024;
constexpr int HeapProbeSeconds = 2;
constexpr std::size_t HeapProbeBytes = 32 * 1024;  // more than the thread's own small cache can answer

std::atomic<CrashReporter> crashReporter = nullptr;
char crashReportPath[PATH_MAX];

// For threads that have no fault stack: nothing survives there, but the report is written.
FaultRecord lastRecord;

/// 4 KB on PCs, up to 64 KB on ARM.
std::size_t PageBytes() {
    static const auto bytes = static_cast<std::size_t>(sysconf(_SC_PAGESIZE));
    return bytes;
}

FaultRecord& CurrentRecord() { return threadState.faultStack ? threadState.faultStack->record : lastRecord; }

/// Text without the heap.
class ReportText {
public:
    void Add(std::string_view text) {
        const std::size_t count = std::min(text.size(), sizeof text_ - length_);
        std::memcpy(text_ + length_, text.data(), count);
        length_ += count;
    }
    void AddHex(std::uint64_t value) {
        char digits[16];
        std::size_t position = sizeof digits;
        do {
            digits[--position] = "0123456789ABCDEF"[value % 16];
            value /= 16;
        } while (value);
        Add("0x");
        Add({digits + position, sizeof digits - position});
    }
    const char* Data() const { return text_; }
    std::size_t Length() const { return length_; }

private:
    char text_[1024];
    std::size_t length_ = 0;
};

void WriteShortReport(const FaultRecord& record) {
    ReportText text;
    text.Add("Exception ");
    text.AddHex(record.code);
    if (record.parameterCount == 2) {
        text.Add(record.parameters[0] ? " WRITE:" : " READ:");
        text.AddHex(record.parameters[1]);
    }
    text.Add(" IP:");
    text.AddHex(reinterpret_cast<std::uintptr_t>(record.address));
    text.Add(" Thread:");
    text.AddHex(record.threadId);
    text.Add(" Place:");
    text.Add(record.place);
    if (record.text[0]) {
        text.Add(" Text:");
        text.Add(record.text);
    }
    text.Add("\n");
    WriteCrashReport(text.Data(), text.Length());
    WriteWhole(STDERR_FILENO, text.Data(), text.Length());
}

void Report(const FaultRecord& record) {
    const CrashReporter reporter = crashReporter;
    FaultStack* stack = threadState.faultStack;
    if (!reporter || !stack || stack->isReporting) return WriteShortReport(record);
    stack->isReporting = true;  // a fault in the reporter must not call it again
    reporter(record);
    stack->isReporting = false;
}

[[noreturn]] void EndProcess(const FaultRecord& record) {
    Report(record);
    _exit(CrashExitCode);
}

[[noreturn]] void EndProcessWithoutHeap(const FaultRecord& record) {
    WriteShortReport(record);
    _exit(CrashExitCode);
}

bool IsStackOverflow(const siginfo_t& info, std::uintptr_t stackPointer) {
    const FaultStack* stack = threadState.faultStack;
    if (!stack || info.si_signo != SIGSEGV) return false;
    // The pointer is about to leave the stack or has left it by a frame, and the access lies outside.
    constexpr std::uintptr_t LargestFrame = 64 * 1024 * 1024;
    const std::uintptr_t end = stack->threadStackEnd;
    return reinterpret_cast<std::uintptr_t>(info.si_addr) < end + PageBytes() && stackPointer < end + 2 * PageBytes() &&
           stackPointer > end - std::min(end, LargestFrame);
}

DWORD ArithmeticCode(int reason) {
    switch (reason) {
        case FPE_FLTDIV:
            return ExceptionFloatDivideByZero;
        case FPE_FLTRES:
            return ExceptionFloatInexact;
        case FPE_FLTINV:
            return ExceptionFloatInvalid;
        case FPE_FLTOVF:
            return ExceptionFloatOverflow;
        case FPE_FLTUND:
            return ExceptionFloatUnderflow;
        default:
            return EXCEPTION_INT_DIVIDE_BY_ZERO;
    }
}

DWORD CodeOf(const siginfo_t& info, std::uintptr_t stackPointer) {
    if (IsStackOverflow(info, stackPointer)) return EXCEPTION_STACK_OVERFLOW;
    switch (info.si_signo) {
        case SIGBUS:
            return info.si_code == BUS_ADRALN ? EXCEPTION_DATATYPE_MISALIGNMENT : EXCEPTION_IN_PAGE_ERROR;
        case SIGFPE:
            return ArithmeticCode(info.si_code);
        case SIGILL:
        case SIGTRAP:  // where the compiler ends a path that can't go on, some processors give this
            return EXCEPTION_ILLEGAL_INSTRUCTION;
        case SIGABRT:
            return ExceptionAborted;
        default:
            return EXCEPTION_ACCESS_VIOLATION;
    }
}

void FillRecord(FaultRecord& record, const siginfo_t& info, const ucontext_t& context) {
    const ProcessorFault fault = FaultOf(context);
    record.code = CodeOf(info, reinterpret_cast<std::uintptr_t>(fault.stack));
    record.threadId = CurrentThreadId();
    record.place = threadState.loading ? threadState.loading : threadState.guard ? threadState.guard->place : "";
    record.address = fault.instruction;
    std::ranges::copy(fault.registers, record.registers);
    record.text[0] = '\0';
    record.parameterCount = 0;
    if (info.si_signo == SIGSEGV || info.si_signo == SIGBUS) {
        record.parameterCount = 2;
        record.parameters[0] = fault.isWrite;
        record.parameters[1] = fault.hasAddress ? reinterpret_cast<std::uintptr_t>(info.si_addr) : ~std::uint64_t{0};
    }
    record.frameAddress = fault.frame;
    record.stackAddress = fault.stack;
    record.stackBytes =
        static_cast<std::uint32_t>(ReadMemorySafely(record.stackAddress, record.stack, sizeof record.stack));
}

void OnFault(int, siginfo_t* info, void* context) {
    FaultRecord& record = CurrentRecord();
    if (threadState.faultStack && threadState.faultStack->isProbingHeap) EndProcessWithoutHeap(record);
    FillRecord(record, *info, *static_cast<ucontext_t*>(context));
    const bool wasSent = info->si_code <= 0;  // by abort() or from outside: the place where it struck means nothing
    // The linker would stay locked, and every thread waits for it as it begins.
    if (!threadState.guard || wasSent || threadState.loading) EndProcessWithoutHeap(record);
    siglongjmp(threadState.guard->returnPoint, 1);
}

void OnAlarm(int) {
    if (threadState.faultStack && threadState.faultStack->isProbingHeap) EndProcessWithoutHeap(CurrentRecord());
}

sigset_t SetOfFaultSignals() {
    sigset_t set;
    sigemptyset(&set);
    for (const int signal : FaultSignals) sigaddset(&set, signal);
    sigaddset(&set, SIGALRM);
    return set;
}

// Threads of libraries may block everything, and the handler leaves its own signal blocked when it jumps.
void UnblockFaultSignals() {
    const sigset_t set = SetOfFaultSignals();
    pthread_sigmask(SIG_UNBLOCK, &set, nullptr);
}

bool InstallHandlers() {
    const std::string path = ConfigFolder() + "/crash.txt";
    if (path.size() < sizeof crashReportPath) std::memcpy(crashReportPath, path.c_str(), path.size() + 1);

    struct sigaction action {};
    action.sa_flags = SA_SIGINFO | SA_ONSTACK;
    action.sa_sigaction = OnFault;
    for (const int signal : FaultSignals) sigaction(signal, &action, nullptr);
    action.sa_flags = SA_ONSTACK | SA_RESTART;
    action.sa_handler = OnAlarm;
    return sigaction(SIGALRM, &action, nullptr) == 0;
}

std::uintptr_t EndOfOwnStack() {
    pthread_attr_t attributes;
    if (pthread_getattr_np(pthread_self(), &attributes) != 0) return 0;
    void* end = nullptr;
    std::size_t size = 0;
    pthread_attr_getstack(&attributes, &end, &size);
    pthread_attr_destroy(&attributes);
    return reinterpret_cast<std::uintptr_t>(end);
}

/// Strikes in the calling thread alone, since several may be in this place at once.
class HeapAlarm {
public:
    HeapAlarm() {
        sigevent event{};
        event.sigev_notify = SIGEV_THREAD_ID;
        event.sigev_signo = SIGALRM;
        event._sigev_un._tid = static_cast<pid_t>(CurrentThreadId());
        isSet_ = timer_create(CLOCK_MONOTONIC, &event, &timer_) == 0;
        const itimerspec time{{}, {HeapProbeSeconds, 0}};
        if (isSet_) timer_settime(timer_, 0, &time, nullptr);
    }
    ~HeapAlarm() {
        if (isSet_) timer_delete(timer_);
    }
    HeapAlarm(const HeapAlarm&) = delete;
    HeapAlarm& operator=(const HeapAlarm&) = delete;

private:
    timer_t timer_{};
    bool isSet_ = false;
};

/// The fault may have struck inside the allocator, or because of what it holds. Returns only when it works.
void ProbeHeap() {
    FaultStack* stack = threadState.faultStack;
    if (!stack) return;
    HeapAlarm alarm;
    stack->isProbingHeap = true;
    void* volatile block = std::malloc(HeapProbeBytes);
    std::free(block);
    stack->isProbingHeap = false;
}

FaultAnswer Ask(const FaultGuard& guard, const FaultRecord& record) {
    if (record.code == EXCEPTION_DATATYPE_MISALIGNMENT) return FaultAnswer::PassOn;
    if (guard.filter) return guard.filter(record, guard.filterContext);
    Report(record);
    return FaultAnswer::Take;
}

/// Returns when the guard takes the fault.
[[gnu::noinline]] void Answer(const FaultGuard& guard) {
    FaultRecord record = CurrentRecord();  // the filter may run guarded code that fails as well
    record.place = guard.place;
    if (Ask(guard, record) == FaultAnswer::Take) return;
    if (!guard.outer) EndProcess(record);
    CurrentRecord() = record;
    siglongjmp(guard.outer->returnPoint, 1);
}

void RecordException(const char* text) {
    FaultRecord& record = CurrentRecord();
    record = FaultRecord{.code = EXCEPTION_CPP, .threadId = CurrentThreadId()};
    std::strncpy(record.text, text, sizeof record.text - 1);
}

/// False when an exception ended it. Locks may lie in the frames that a fault skips, so these have to stay whole
/// until the guard has given the locks up: its own calls use the room that is left free here.
[[gnu::noinline]] bool RunBody(GuardedBody body, void* context) {
    char room[8 * 1024];
    asm volatile("" : : "r"(room) : "memory");
    try {
        body(context);
        return true;
    } catch (const std::exception& exception) {
        RecordException(exception.what());
    } catch (const char* text) {
        RecordException(text);
    } catch (...) {
        RecordException("");
    }
    return false;
}

}  // namespace

void AddFaultStack() {
    [[maybe_unused]] static const bool installed = InstallHandlers();
    const std::size_t bytes = PageBytes() + SignalStackBytes + sizeof(FaultStack);
    void* mapping = mmap(nullptr, bytes, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (mapping == MAP_FAILED) return;
    mprotect(mapping, PageBytes(), PROT_NONE);
    BYTE* const stack = static_cast<BYTE*>(mapping) + PageBytes();
    threadState.faultStack = new (stack + SignalStackBytes) FaultStack{mapping, bytes, EndOfOwnStack()};
    const stack_t signalStack{.ss_sp = stack, .ss_flags = 0, .ss_size = SignalStackBytes};
    sigaltstack(&signalStack, nullptr);
    UnblockFaultSignals();
}

void RemoveFaultStack() {
    FaultStack* const stack = std::exchange(threadState.faultStack, nullptr);
    if (!stack) return;
    const stack_t none{.ss_sp = nullptr, .ss_flags = SS_DISABLE, .ss_size = 0};
    sigaltstack(&none, nullptr);
    munmap(stack->mapping, stack->mappedBytes);
}

bool RunGuarded(const char* place, GuardedBody body, void* bodyContext, FaultFilter filter, void* filterContext) {
    FaultGuard guard{place, filter, filterContext, PreparedThread().guard, HeldSections(), OwnedMutexes()};
    if (sigsetjmp(guard.returnPoint, 0) == 0) {
        threadState.guard = &guard;
        if (RunBody(body, bodyContext)) {
            threadState.guard = guard.outer;
            return true;
        }
    }
    GiveUpSections(guard.sections);
    GiveUpMutexes(guard.mutexes);
    threadState.guard = guard.outer;
    UnblockFaultSignals();
    ResetFloatingPoint();
    ProbeHeap();
    Answer(guard);
    return false;
}

void SetCrashReporter(CrashReporter reporter) { crashReporter = reporter; }

void WriteCrashReport(const char* text, std::size_t length) {
    const Descriptor file(open(crashReportPath, O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0600));
    if (file) WriteWhole(file.Get(), text, length);
}
