#include "app/conversion/job/channel_mix.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>
#include <vector>

namespace {

struct StereoShare {
    double left;
    double right;
};

constexpr double Half = 1 / std::numbers::sqrt2;
constexpr StereoShare Left{1, 0}, Right{0, 1}, Middle{Half, Half}, LeftSide{Half, 0}, RightSide{0, Half},
    Back{0.5, 0.5}, Bass{0, 0};

/// How loud each channel is heard left and right, by the usual order of so many channels.
std::vector<StereoShare> StereoShares(LONG channels) {
    std::vector<StereoShare> shares;
    switch (channels) {
        case 2:
            shares = {Left, Right};
            break;
        case 3:
            shares = {Left, Right, Middle};
            break;
        case 4:
            shares = {Left, Right, Middle, Back};
            break;
        case 5:
            shares = {Left, Right, Middle, LeftSide, RightSide};
            break;
        case 7:
            shares = {Left, Right, Middle, Bass, Middle, LeftSide, RightSide};
            break;
        default:
            shares = {Left, Right, Middle, Bass};
            while (shares.size() < static_cast<std::size_t>(channels))
                shares.push_back(shares.size() % 2 ? RightSide : LeftSide);
    }
    double loudest = 0;
    for (const StereoShare& share : shares) loudest += share.left;
    for (StereoShare& share : shares) share = {share.left / loudest, share.right / loudest};
    return shares;
}

/// Into two channels, or into one that is what both of them have together.
void MixDown(const double* from, LONG channels, double* to, LONG toChannels, std::size_t frames) {
    const std::vector<StereoShare> shares = StereoShares(channels);
    for (std::size_t frame = 0; frame < frames; ++frame, from += channels, to += toChannels) {
        double left = 0, right = 0;
        for (LONG channel = 0; channel < channels; ++channel) {
            left += from[channel] * shares[static_cast<std::size_t>(channel)].left;
            right += from[channel] * shares[static_cast<std::size_t>(channel)].right;
        }
        to[0] = toChannels == 1 ? (left + right) / 2 : left;
        if (toChannels == 2) to[1] = right;
    }
}

/// Whether each channel is the other one upside down.
bool AreOpposite(const double* stereo, std::size_t frames) {
    constexpr double Rounding = 1e-6;
    for (std::size_t frame = 0; frame < frames; ++frame, stereo += 2)
        if (std::abs(stereo[0] + stereo[1]) > Rounding) return false;
    return true;
}

}  // namespace

void MixChannels(const double* from, LONG fromChannels, double* to, LONG toChannels, std::size_t frames) {
    if (fromChannels == toChannels) {
        std::copy_n(from, frames * static_cast<std::size_t>(fromChannels), to);
    } else if (fromChannels == 1) {
        for (std::size_t frame = 0; frame < frames; ++frame, to += toChannels) std::fill_n(to, toChannels, from[frame]);
    } else if (fromChannels == 2 && toChannels == 1 && AreOpposite(from, frames)) {
        // Songs whose voice an effect has cut out are like that: their average would be silence.
        for (std::size_t frame = 0; frame < frames; ++frame) to[frame] = from[2 * frame];
    } else {
        MixDown(from, fromChannels, to, toChannels, frames);
    }
}
