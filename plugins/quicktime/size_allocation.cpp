#include "plugins/quicktime/size_allocation.h"

#include <algorithm>
#include <numeric>

namespace {

constexpr double LeastPart = 0.05;  ///< of the mean
constexpr double BeginSeconds = 0.8;

}  // namespace

std::vector<float> QtTwoPass_AllocateSizes(const std::vector<float>& sizes, double target, double eccentricity,
                                           double frameRate) {
    std::vector<float> allocated(sizes.size());
    const double mean = std::accumulate(sizes.begin(), sizes.end(), 0.0) / std::max<double>(sizes.size(), 1);
    if (mean <= 0) return allocated;
    std::ranges::transform(sizes, allocated.begin(), [&](float size) {
        const double wanted = mean + (size - mean) * eccentricity;
        return static_cast<float>(target / mean * std::max(LeastPart * mean, wanted));
    });
    const auto ramp = static_cast<std::size_t>(std::max(BeginSeconds * frameRate, 0.0));
    for (std::size_t i = 0; i < std::min(ramp, sizes.size()); ++i) {
        const float part = static_cast<float>(i) / static_cast<float>(ramp);
        allocated[i] = (1 - part) * std::max(sizes[i], allocated[i]) + part * allocated[i];
    }
    return allocated;
}
