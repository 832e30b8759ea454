#pragma once

#include <vector>

#include "platform/base/types.h"

constexpr double UsualEccentricity = 1.2;

/// Spreads a data rate over the pictures of a film, after what a first pass took for each. `eccentricity`: how much
/// more than the others those get that need more; 1 leaves it as it was. The beginning gets at least what it took.
std::vector<float> QtTwoPass_AllocateSizes(const std::vector<float>& sizes, double target, double eccentricity,
                                           double frameRate);
