#pragma once

#include "platform/base/types.h"

// The times of files, films and streams count steps of 100 ns.

constexpr LONGLONG UnitsPerSecond = 10'000'000;
constexpr LONGLONG UnitsPerMs = UnitsPerSecond / 1000;

/// When so many pictures or samples have passed, to the nearest unit.
inline LONGLONG TimeOfCount(LONGLONG count, double rate) {
    return static_cast<LONGLONG>(static_cast<double>(count) / rate * UnitsPerSecond + 0.5);
}
