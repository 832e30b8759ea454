#pragma once

#include "platform/base/types.h"

// All that differs between the kinds of processors: x86-64 and 64-bit ARM.

struct ucontext_t;

/// What an x86 processor answers to its CPUID instruction.
struct CpuidAnswer {
    unsigned eax = 0, ebx = 0, ecx = 0, edx = 0;
};
int HighestCpuidLevel();  ///< -1 where there is no such instruction
CpuidAnswer AskCpuid(unsigned level);

/// For loops that look at a value until another thread changes it.
void RestProcessor();

/// Puts the units for floating point back to their defaults.
void ResetFloatingPoint();

constexpr int MostRegisters = 34;
struct ProcessorRegister {
    char name[8];
    int digits;
    std::uint64_t value;
};

/// What the system tells of a processor that has met a fault.
struct ProcessorFault {
    const void* instruction;
    const void* stack;
    const void* frame;
    bool isWrite;
    bool hasAddress;
    ProcessorRegister registers[MostRegisters];  ///< as crash reports show them; those behind the last have no name
};
ProcessorFault FaultOf(const ucontext_t& context);
