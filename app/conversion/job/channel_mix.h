#pragma once

#include "platform/base/types.h"

/// Whether frames of so many channels can become frames of the others: one into any number, any number into one or two.
constexpr bool CanMixChannels(LONG from, LONG to) {
    return from > 0 && (from == to || from == 1 || to == 1 || to == 2);
}

void MixChannels(const double* from, LONG fromChannels, double* to, LONG toChannels, std::size_t frames);
