#pragma once

#include "kernel/image/xchg_select.h"

// The operations that combine two pixels in the working form.

struct BlendKernels {
    QVXCHGKERNEL one;
    QVXCHGBLENDFOUR four;
    QVXCHGKERNEL keyMask, keySample;
};

constexpr LONG BlendOperations = 20;
constexpr LONG BlendMix = 3;

BlendKernels BlendKernelsOf(LONG operation, DWORD flags);
