#pragma once

#include <array>

#include "platform/base/types.h"

/// Noise for dither: the shift-register generator of Kirkpatrick and Stoll.
class Random {
public:
    explicit Random(DWORD seed);
    DWORD Draw();

private:
    static constexpr unsigned Size = 250;
    static constexpr unsigned Distance = 103;

    std::array<DWORD, Size> words_{};
    unsigned place_ = 0;
};
