#pragma once

#include "kernel/image/dibcopy.h"

/// Copies through the exchange kernels what lies between whole pixels on either side.
void CopySubPixel(const QVDIBSUBPIXELPARAM& parameters);
