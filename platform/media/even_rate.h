#pragma once

#include <algorithm>
#include <cmath>

/// The pictures a second that a film gets where it may have at most so many. Slower films keep their own: repeated
/// pictures only jerk. Of 50, 30 would make jerk what moves, too: every second one runs smoothly. A source whose rate
/// nobody knows has 0.
inline double EvenRate(double sourceRate, double highest) {
    if (sourceRate <= 0) return highest;
    constexpr double slowestSmooth = 23.9, smallestShare = 0.75;
    const double even = sourceRate / std::max(1.0, std::ceil(sourceRate / highest - 0.01));
    const bool isSmooth = even >= slowestSmooth && even > highest * smallestShare;
    return isSmooth || sourceRate <= highest ? even : highest;
}
