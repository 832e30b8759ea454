#include "plugins/effects/level_text.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <string>

#include "kernel/runtime/lang.h"

namespace {

constexpr double HighestPercent = 4294967295.0;

LONGLONG ScaleOf(int decimals) { return decimals > 0 ? std::llround(std::pow(10, decimals)) : 1; }

std::string Grouped(LONGLONG number) {
    std::string text = std::to_string(number);
    for (std::size_t place = text.size(); place > 3;) text.insert(place -= 3, Internationals().thousands);
    return text;
}

/// The separator and what stands behind it.
std::string Decimals(LONGLONG number, int decimals) {
    if (decimals <= 0) return {};
    const std::string digits = std::to_string(number % ScaleOf(decimals));
    return Internationals().decimal + std::string(static_cast<std::size_t>(decimals) - digits.size(), '0') + digits;
}

}  // namespace

int QvFormatdBPercentEx(char* buffer, int value, int percentDecimals, int dbDecimals, int infinityLevel,
                        unsigned long) {
    std::string text = "-Inf. dB\n(0 %)";
    if (infinityLevel >= 0 || value > infinityLevel) {
        const LONGLONG dbScale = ScaleOf(dbDecimals), percentScale = ScaleOf(percentDecimals);
        const double amplitude = std::pow(10, value / (static_cast<double>(dbScale) * 20));
        const auto percent =
            static_cast<LONGLONG>(std::min(amplitude * static_cast<double>(percentScale) * 100 + 0.5, HighestPercent));
        const LONGLONG level = std::abs(LONGLONG{value});
        text = (value < 0 ? "-" : "") + std::to_string(level / dbScale) + Decimals(level, dbDecimals) + " dB\n(" +
               Grouped(percent / percentScale) + Decimals(percent, percentDecimals) + " %)";
    }
    std::memcpy(buffer, text.c_str(), text.size() + 1);
    return static_cast<int>(text.size());
}
