#pragma once

#include "kernel/image/scale_kernels.h"

// Averages the source over each destination pixel along the axes that shrink. An axis that doesn't is interpolated
// by the filter.

void AverageBytes(const ScaleJob& job, ScaleFilter filter);
void AveragePlainBytes(const ScaleJob& job, ScaleFilter filter);  ///< three bytes a pixel
void AverageFloats(const ScaleJob& job, ScaleFilter filter);
