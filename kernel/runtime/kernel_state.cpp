#include "kernel/runtime/kernel_state.h"

KernelState& StateOfKernel() {
    static KernelState state;
    return state;
}
