#include "platform/base/processor.h"

#include <ucontext.h>

#ifdef __x86_64__
#include <cpuid.h>
#else
#include <asm/sigcontext.h>

#include <cfenv>
#endif

namespace {

const void* Pointer(std::uint64_t value) { return reinterpret_cast<const void*>(value); }

}  // namespace

#ifdef __x86_64__

int HighestCpuidLevel() { return static_cast<int>(__get_cpuid_max(0, nullptr)); }

CpuidAnswer AskCpuid(unsigned level) {
    CpuidAnswer answer;
    __get_cpuid(level, &answer.eax, &answer.ebx, &answer.ecx, &answer.edx);
    return answer;
}

void RestProcessor() { __builtin_ia32_pause(); }

void ResetFloatingPoint() {
    constexpr std::uint32_t DefaultControl = 0x1F80;  // all exceptions masked, rounding to nearest
    asm volatile("fninit\n\tldmxcsr %0" : : "m"(DefaultControl));
}

ProcessorFault FaultOf(const ucontext_t& context) {
    constexpr std::uint64_t WriteAccess = 2;
    constexpr std::uint64_t GeneralProtection = 13;  // the processor doesn't tell the address then
    const auto value = [&](int index) { return static_cast<std::uint64_t>(context.uc_mcontext.gregs[index]); };
    const auto segment = [&](int place) { return value(REG_CSGSFS) >> 16 * place & 0xFFFF; };
    const std::uint64_t rip = value(REG_RIP), rsp = value(REG_RSP), rbp = value(REG_RBP);
    return {.instruction = Pointer(rip),
            .stack = Pointer(rsp),
            .frame = Pointer(rbp),
            .isWrite = (value(REG_ERR) & WriteAccess) != 0,
            .hasAddress = value(REG_TRAPNO) != GeneralProtection,
            .registers = {{"RAX", 16, value(REG_RAX)},
                          {"CS", 4, segment(0)},
                          {"RIP", 16, rip},
                          {"EFLGS", 8, value(REG_EFL)},
                          {"RBX", 16, value(REG_RBX)},
                          {"SS", 4, segment(3)},
                          {"RSP", 16, rsp},
                          {"RBP", 16, rbp},
                          {"RCX", 16, value(REG_RCX)},
                          {"DS", 4, 0},
                          {"RSI", 16, value(REG_RSI)},
                          {"FS", 4, segment(2)},
                          {"RDX", 16, value(REG_RDX)},
                          {"ES", 4, 0},
                          {"RDI", 16, value(REG_RDI)},
                          {"GS", 4, segment(1)}}};
}

#else

int HighestCpuidLevel() { return -1; }

CpuidAnswer AskCpuid(unsigned) { return {}; }

void RestProcessor() { asm volatile("isb"); }

void ResetFloatingPoint() { std::fesetenv(FE_DFL_ENV); }

namespace {

/// The system adds the processor's own word about the fault, among others.
bool IsWrite(const mcontext_t& machine) {
    constexpr std::uint64_t WriteNotRead = 1 << 6;
    for (const unsigned char* next = machine.__reserved;;) {
        const auto* record = reinterpret_cast<const _aarch64_ctx*>(next);
        if (record->magic == ESR_MAGIC) return reinterpret_cast<const esr_context*>(record)->esr & WriteNotRead;
        if (record->magic == 0) return false;
        next += record->size;
    }
}

}  // namespace

ProcessorFault FaultOf(const ucontext_t& context) {
    const mcontext_t& machine = context.uc_mcontext;
    ProcessorFault fault{.instruction = Pointer(machine.pc),
                         .stack = Pointer(machine.sp),
                         .frame = Pointer(machine.regs[29]),
                         .isWrite = IsWrite(machine),
                         .hasAddress = true,
                         .registers = {}};
    ProcessorRegister* next = fault.registers;
    for (int i = 0; i < 31; ++i)
        *next++ = {{'X', static_cast<char>('0' + i / 10), static_cast<char>('0' + i % 10)}, 16, machine.regs[i]};
    *next++ = {"SP", 16, machine.sp};
    *next++ = {"PC", 16, machine.pc};
    *next++ = {"PSTATE", 8, machine.pstate};
    return fault;
}

#endif
