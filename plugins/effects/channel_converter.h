#pragma once

#include <vector>

#include "platform/media/wave_format.h"

struct ChannelConverterParams {
    // In percent.
    LONG leftFromLeft;
    LONG leftFromRight;
    LONG rightFromLeft;
    LONG rightFromRight;
    LONG stereo;  ///< the output has two channels
    LONG invertLeft;
    LONG invertRight;
    LONG noMix;  ///< only the number of channels changes

    void Limit();
    bool operator==(const ChannelConverterParams&) const = default;
};

/// Mixes one or two channels to one or two others.
class ChannelConverterCore {
public:
    using Params = ChannelConverterParams;

    /// What comes out for an input of this format, and the room that a block of it needs there.
    static WAVEFORMATEX OutputFormat(const WAVEFORMATEX& input, const Params& params);
    static LONG OutputBytes(LONG inputBytes, const WAVEFORMATEX& input, const Params& params);

    void Start(const WAVEFORMATEX& format, const Params& params);
    void Change(const Params& params);
    void Process(std::vector<double>& sound);

private:
    struct Mix {
        double fromLeft;
        double fromRight;
    };
    WORD inputs_ = 0;
    WORD outputs_ = 0;
    Mix mixes_[2]{};
    std::vector<double> mixed_;
};
