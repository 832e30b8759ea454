#pragma once

#include "kernel/runtime/lang.h"
#include "kernel/runtime/metric.h"

// What the kernel of a module keeps for all its parts, from its start to its end.

struct KernelState {
    HINSTANCE module = nullptr;
    HINSTANCE application = nullptr;
    HQVLANG language = nullptr;
    HQVMETRIC settings = nullptr;
};

/// For the kernel's start and end. Everybody else asks below.
KernelState& StateOfKernel();

inline HINSTANCE KernelModule() { return StateOfKernel().module; }
inline HINSTANCE ApplicationModule() { return StateOfKernel().application; }
inline HQVLANG KernelLanguage() { return StateOfKernel().language; }
inline HQVMETRIC KernelSettings() { return StateOfKernel().settings; }
